import { COMPUTER_USE_MCP } from '@norv/shared/computer-use/tools';
import type { RuntimeTools } from './adapter.ts';

/** The time limit in seconds for tools that never wait for a person. */
const DEFAULT_TIMEOUT_SEC = 180;
/** The time limit in seconds for tools that wait for a person, if the run sets none. */
const PERSON_TIMEOUT_SEC = 600;

/** The address of a run's MCP server, and the time limit of its tools in seconds. */
export interface McpServer {
  url: string;
  timeout: number;
}

/**
 * The MCP servers for Codex and Grok, by name. Servers that are started by a command are left out. The addresses
 * contain the run's tokens.
 */
export function mcpServer(tools: RuntimeTools | undefined): Map<string, McpServer> {
  const { extraMcp = {}, appsMcpUrl, norvMcpUrl, toolTimeoutMs } = tools ?? {};
  const patient = toolTimeoutMs ? Math.ceil(toolTimeoutMs / 1000) : PERSON_TIMEOUT_SEC;
  const servers = new Map<string, McpServer>();
  const add = (name: string, url: string) =>
    servers.set(name, { url, timeout: waitsForHumans(name) ? patient : DEFAULT_TIMEOUT_SEC });
  for (const [name, server] of Object.entries(extraMcp)) {
    if (server.type === 'http') add(name, server.url);
  }
  if (appsMcpUrl) add('apps', appsMcpUrl);
  if (norvMcpUrl) add('norv', norvMcpUrl);
  return servers;
}

/** Whether tools of this server wait for a person's decision or use the person's computer. */
function waitsForHumans(name: string): boolean {
  return name === 'norv' || name === 'apps' || name === COMPUTER_USE_MCP;
}

/**
 * Formats a text as a TOML string. JSON uses the same format, except for the character DEL, which TOML requires to be
 * escaped.
 */
export function toml(text: string): string {
  return JSON.stringify(text.toWellFormed()).replaceAll('\x7f', '\\u007f');
}
