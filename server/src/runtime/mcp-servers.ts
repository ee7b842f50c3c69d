import { COMPUTER_USE_MCP } from '@norv/shared/computer-use/tools';
import type { RuntimeTools } from './adapter.ts';

/** Seconds for a tool call that nobody has to decide. */
const USUAL_TIMEOUT = 180;
/** Seconds for the others, where the run names no limit. */
const PATIENT_TIMEOUT = 600;

/** The address of a run's MCP server, and for how many seconds its tools may be silent. */
export interface McpServer {
  url: string;
  timeout: number;
}

/**
 * The MCP servers that Codex and Grok are given, by name. Those that would start a command are left out. The
 * addresses hold the run's tokens.
 */
export function mcpServer(tools: RuntimeTools | undefined): Map<string, McpServer> {
  const { extraMcp = {}, appsMcpUrl, norvMcpUrl, toolTimeoutMs } = tools ?? {};
  const patient = toolTimeoutMs ? Math.ceil(toolTimeoutMs / 1000) : PATIENT_TIMEOUT;
  const servers = new Map<string, McpServer>();
  const add = (name: string, url: string) =>
    servers.set(name, { url, timeout: waitsForHumans(name) ? patient : USUAL_TIMEOUT });
  for (const [name, server] of Object.entries(extraMcp)) {
    if (server.type === 'http') add(name, server.url);
  }
  if (appsMcpUrl) add('apps', appsMcpUrl);
  if (norvMcpUrl) add('norv', norvMcpUrl);
  return servers;
}

/** Whether tools of this server wait for a person's decision, or for their computer. */
export function waitsForHumans(name: string): boolean {
  return name === 'norv' || name === 'apps' || name === COMPUTER_USE_MCP;
}

/** A text as a TOML string. JSON writes it the same way but for one character, which TOML wants escaped. */
export function toml(text: string): string {
  return JSON.stringify(text.toWellFormed()).replaceAll('\x7f', '\\u007f');
}
