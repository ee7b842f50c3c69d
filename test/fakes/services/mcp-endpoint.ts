/*
 * Puts plain handler functions behind a real HTTP port, so that a client can call them as MCP
 * tools. Registering them yields one token, which goes both into the returned `url` and into each
 * `handle` call. The handlers run in this process, and `calls` grows while the client works.
 */
import { once } from 'node:events';
import { createServer } from 'node:http';
import type { AddressInfo } from 'node:net';
import { McpEndpoint as DaemonEndpoint } from '../../../server/src/base/mcp/index.ts';

export type ToolHandler = (args: Record<string, unknown>, toolUseId?: string) => string | Promise<string>;

export interface McpEndpoint {
  url: string;
  /** Every call of one of these tools, also those that were never answered. */
  calls: { name: string; args: Record<string, unknown>; toolUseId?: string }[];
  close(): Promise<void>;
}

/** Starts a server with the daemon's own MCP endpoint, which offers just these tools. */
export async function startMcpEndpoint(tools: Record<string, ToolHandler>): Promise<McpEndpoint> {
  const calls: McpEndpoint['calls'] = [];
  const endpoint = new DaemonEndpoint();
  const { token } = endpoint.register(
    Object.entries(tools).map(([name, handler]) => ({
      name,
      description: '',
      inputSchema: { type: 'object' },
      handler: async (args, { toolUseId }) => {
        // Recorded before the handler runs, so one that throws still leaves its entry. Without an
        // id the entry has no `toolUseId` key at all.
        calls.push({ name, args, ...(toolUseId && { toolUseId }) });
        return handler(args, toolUseId);
      },
    })),
  );

  const server = createServer((request, response) => void endpoint.handle(request, response, token));
  server.listen(0, '127.0.0.1');
  await once(server, 'listening');
  return {
    url: `http://127.0.0.1:${(server.address() as AddressInfo).port}/mcp/${token}`,
    calls,
    close: async () => {
      // The `close` event waits for open connections to end, so they are cut first.
      server.closeAllConnections();
      server.close();
      await once(server, 'close');
    },
  };
}
