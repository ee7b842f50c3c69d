/** Describes how to start the MCP server with which agents control the browser of their computer. */

import { createRequire } from 'node:module';
import { dirname, join } from 'node:path';
import type { Execution, ExtraMcpServer } from '#runtime/adapter.ts';
import { assertRealFolder } from '#runtime/host-place.ts';
import type { Computers } from '../index.ts';

/** The server's own folder inside the run folder, for example for downloads. */
const BROWSER_FILES = '.browser';

type BrowserServer = Extract<ExtraMcpServer, { type: 'stdio' }>;

/**
 * Returns the start parameters of a harness's browser server. The server runs beside the browser if the harness runs
 * in the container, and otherwise on the host. Null if the computer has no address. Throws if the server's own folder
 * on the host was replaced by a link.
 */
export function browserServerFor(
  computer: Pick<Computers, 'cdpUrl' | 'cdpHeaders'> | undefined,
  run: { key: string; folder: string; execution?: Execution; mountRoots: readonly string[] },
): BrowserServer | null {
  const { key, folder, execution, mountRoots } = run;
  if (execution?.location === 'container') return playwrightInContainer(folder);
  const address = computer?.cdpUrl(key);
  if (!address) return null;
  // If this folder were a link, downloads would be written to its target.
  assertRealFolder(join(folder, BROWSER_FILES), mountRoots);
  return playwrightMcp(address, folder, computer?.cdpHeaders(key));
}

/** The server for a run inside the container, beside the browser. */
export function playwrightInContainer(folder: string): BrowserServer {
  return {
    type: 'stdio',
    command: 'playwright-mcp',
    args: ['--cdp-endpoint', 'http://127.0.0.1:9222', ...options(folder)],
  };
}

/**
 * The server for a run on the host, which connects to the browser from outside. The one header has the secret for
 * that. It is passed in the environment, because every process on the host can read arguments.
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

/** `--no-webmcp` turns off tools that web pages register themselves, because their texts are untrusted. */
function options(folder: string): string[] {
  return ['--output-dir', join(folder, BROWSER_FILES), '--timeout-navigation', '45000', '--no-webmcp'];
}

function serverEntry(): string {
  const manifest = createRequire(import.meta.url).resolve('@playwright/mcp/package.json');
  return join(dirname(manifest), 'cli.js');
}
