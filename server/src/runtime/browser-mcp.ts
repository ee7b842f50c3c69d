/** The prefix that harnesses put before the names of the browser server's tools. */
export const BROWSER_PREFIX = 'mcp__browser__';

/** Tools that no agent is shown; the server can't switch them off. */
export const BROWSER_HIDDEN_TOOLS: readonly string[] = ['browser_run_code_unsafe'];

/** Variables from which the browser server reads what it may do: only the daemon sets them. */
export const PLAYWRIGHT_MCP_ENV = /^PLAYWRIGHT_MCP_/;
