/** How the MCP server starts with which agents drive the browser of their computer. */

import { createRequire } from 'node:module';
import { dirname, join } from 'node:path';
import type { ExtraMcpServer } from '#runtime/adapter.ts';

/** Where it puts files of its own, below the run folder. */
export const BROWSER_FILES = '.browser';

type BrowserServer = Extract<ExtraMcpServer, { type: 'stdio' }>;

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
