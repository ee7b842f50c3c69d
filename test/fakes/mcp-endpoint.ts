/*
 * Runs a small JSON-RPC server over HTTP on a free local port and hands tool calls to the test's
 * own functions. A request's body is parsed, `reply` turns its method into a result or an error,
 * and the server wraps that with the request's id. Calls land in one shared array, which the test
 * can read while the server runs.
 */
import { once } from 'node:events';
import { createServer } from 'node:http';
import type { AddressInfo } from 'node:net';
import { text } from 'node:stream/consumers';

export type ToolHandler = (args: Record<string, unknown>, toolUseId?: string) => string | Promise<string>;

export interface McpEndpoint {
  url: string;
  /** Every tool call that arrived, also those that were never answered. */
  calls: { name: string; args: Record<string, unknown>; toolUseId?: string }[];
  close(): Promise<void>;
}

/** An MCP endpoint with just these tools, which answers like the daemon's own. */
export async function startMcpEndpoint(tools: Record<string, ToolHandler>): Promise<McpEndpoint> {
  const calls: McpEndpoint['calls'] = [];

  async function reply(method: string, params: CallParams): Promise<object> {
    // Tools are listed by name only, without a description or schema.
    if (method === 'tools/list') return { result: { tools: Object.keys(tools).map((name) => ({ name })) } };
    if (method !== 'tools/call') return { result: {} };
    const { name, arguments: args = {} } = params;
    const toolUseId = params._meta?.['claudecode/toolUseId'];
    // Recorded before the handler is looked up, so unknown tools and handlers that never finish
    // show up too.
    calls.push({ name, args, ...(toolUseId && { toolUseId }) });
    const handler = tools[name];
    if (!handler) return { error: { code: -32602, message: `Unbekanntes Werkzeug: ${name}` } };
    try {
      return { result: { content: [{ type: 'text', text: await handler(args, toolUseId) }] } };
    } catch (error) {
      const message = `Fehler: ${error instanceof Error ? error.message : error}`;
      // A handler that throws yields a normal result marked as an error, unlike an unknown tool,
      // which gets a JSON-RPC error.
      return { result: { content: [{ type: 'text', text: message }], isError: true } };
    }
  }

  const server = createServer(async (request, response) => {
    const { id, method, params } = JSON.parse(await text(request));
    response.setHeader('content-type', 'application/json');
    // A message without an id is a notification: it gets an empty 202 and never reaches `reply`.
    if (id === undefined) response.writeHead(202).end();
    else response.end(JSON.stringify({ jsonrpc: '2.0', id, ...(await reply(method, params ?? {})) }));
  });
  server.listen(0, '127.0.0.1');
  await once(server, 'listening');
  return {
    url: `http://127.0.0.1:${(server.address() as AddressInfo).port}/mcp/lauf`,
    calls,
    close: async () => {
      // Cuts connections that still wait for a handler, which would otherwise hold up the `close`
      // event.
      server.closeAllConnections();
      server.close();
      await once(server, 'close');
    },
  };
}

interface CallParams {
  name: string;
  arguments?: Record<string, unknown>;
  _meta?: { 'claudecode/toolUseId'?: string };
}
