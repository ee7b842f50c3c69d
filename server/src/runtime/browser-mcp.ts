/** The prefix that harnesses put before the names of the browser server's tools. */
export const BROWSER_PREFIX = 'mcp__browser__';

/** Tools that are hidden from all agents, because the browser server has no option to disable them. */
export const BROWSER_HIDDEN_TOOLS: readonly string[] = ['browser_run_code_unsafe'];

/** The variables that configure the browser server's permissions. Only the daemon may set them. */
export const PLAYWRIGHT_MCP_ENV = /^PLAYWRIGHT_MCP_/;
