/** How the MCP server starts with which agents drive the browser of their computer. */

import { createRequire } from 'node:module';
import { dirname, join } from 'node:path';
import type { Execution, ExtraMcpServer } from '#runtime/adapter.ts';
import { mustBeReal } from '#runtime/host-place.ts';
import type { Computers } from './index.ts';

/** Where it puts files of its own, below the run folder. */
export const BROWSER_FILES = '.browser';

type BrowserServer = Extract<ExtraMcpServer, { type: 'stdio' }>;

/**
 * The server through which a harness drives the browser: beside it in the container, or from the host. Null when the
 * computer has no address. Throws when a link stands in place of the folder for its files on the host.
 */
export function browserServerFor(
  computer: Pick<Computers, 'cdpUrl' | 'cdpHeaders'> | undefined,
  run: { key: string; folder: string; execution?: Execution; mountRoots: readonly string[] },
): BrowserServer | null {
  const { key, folder, execution, mountRoots } = run;
  if (execution?.location === 'container') return playwrightInContainer(folder);
  const address = computer?.cdpUrl(key);
  if (!address) return null;
  // Downloads would go wherever the link leads.
  mustBeReal(join(folder, BROWSER_FILES), mountRoots);
  return playwrightMcp(address, folder, computer?.cdpHeaders(key));
}

/** For a run inside the computer, beside its browser. */
export function playwrightInContainer(folder: string): BrowserServer {
  return {
    type: 'stdio',
    command: 'playwright-mcp',
    args: ['--cdp-endpoint', 'http://127.0.0.1:9222', ...options(folder)],
  };
}

/**
 * For a run on the host, connected to the browser from outside. The one header opens the way in; it travels in
 * the environment, since everybody on the host can read arguments.
 */
export function playwrightMcp(
  cdp: string,
  folder: string,
  headers: Record<string, string> = {},
): BrowserServer {
  const [header, ...others] = Object.entries(headers);
  if (others.length) throw new Error('Playwright-MCP: höchstens eine CDP-Kopfzeile');
  return {
    type: 'stdio',
    command: process.execPath,
    args: [serverEntry(), '--cdp-endpoint', cdp, ...options(folder)],
    ...(header && { env: { PLAYWRIGHT_MCP_CDP_HEADERS: header.join(': ') } }),
  };
}

/** Without the tools that a web page registers itself: their texts would come from the page. */
function options(folder: string): string[] {
  return ['--output-dir', join(folder, BROWSER_FILES), '--timeout-navigation', '45000', '--no-webmcp'];
}

function serverEntry(): string {
  const manifest = createRequire(import.meta.url).resolve('@playwright/mcp/package.json');
  return join(dirname(manifest), 'cli.js');
}
