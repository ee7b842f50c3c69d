/** A remote tool server on 127.0.0.1, built on the official MCP SDK. A test may change its settings while it runs. */
import { randomUUID } from 'node:crypto';
import { once } from 'node:events';
import { createServer, type IncomingHttpHeaders, type IncomingMessage, type ServerResponse } from 'node:http';
import type { AddressInfo } from 'node:net';
import { text } from 'node:stream/consumers';
import { Server } from '@modelcontextprotocol/sdk/server/index.js';
import { StreamableHTTPServerTransport } from '@modelcontextprotocol/sdk/server/streamableHttp.js';
import {
  CallToolRequestSchema,
  type CallToolResult,
  ListToolsRequestSchema,
  type Tool,
} from '@modelcontextprotocol/sdk/types.js';

export interface FakeTool extends Partial<Tool> {
  name: string;
  /**
   * Runs the tool. A returned text becomes one text block, and a thrown error becomes a JSON-RPC error. By default
   * the tool returns its arguments.
   */
  run?(args: Record<string, unknown>): string | CallToolResult | Promise<string | CallToolResult>;
}

export interface ToolServerSettings {
  tools: FakeTool[];
  /** The bearer token that requests must carry, or a check of it. Without one the server is open to all. */
  token?: string | ((token: string) => boolean | Promise<boolean>);
  /** The `WWW-Authenticate` header of a 401. */
  challenge?: string;
  /** The number of tools per page of the listing. The default is one page. */
  pageSize?: number;
  /** How new sessions answer. The default is JSON. */
  answers?: 'json' | 'stream';
  /** Sees each request first, and returns true if it has answered it: for OAuth metadata, or for a failure that the test wants. */
  intercept?(request: IncomingMessage, response: ServerResponse): boolean;
}

export interface ToolServer extends ToolServerSettings {
  /** The endpoint, with the path `/mcp`. */
  url: string;
  /** Every tool call that arrived. */
  calls: { name: string; args: Record<string, unknown> }[];
  /** Every request that was not intercepted, also the refused ones. `rpc` is the JSON-RPC method. */
  requests: { method: string; url: string; headers: IncomingHttpHeaders; rpc?: string }[];
  /** The open sessions by id. Clearing the map acts like a restart: the old ids are answered with 404. */
  sessions: Map<string, StreamableHTTPServerTransport>;
  close(): Promise<void>;
}

export async function startToolServer(settings: Partial<ToolServerSettings> = {}): Promise<ToolServer> {
  const http = createServer((request, response) => {
    if (!fake.intercept?.(request, response)) handle(fake, request, response).catch(() => response.destroy());
  });
  await once(http.listen(0, '127.0.0.1'), 'listening');
  const fake: ToolServer = {
    tools: [{ name: 'echo', description: 'Gibt die Eingabe zurück.', annotations: { readOnlyHint: true } }],
    ...settings,
    url: `http://127.0.0.1:${(http.address() as AddressInfo).port}/mcp`,
    calls: [],
    requests: [],
    sessions: new Map(),
    async close() {
      await Promise.all([...fake.sessions.values()].map((session) => session.close()));
      await new Promise((resolve) => http.close(resolve).closeAllConnections());
    },
  };
  return fake;
}

async function handle(fake: ToolServer, request: IncomingMessage, response: ServerResponse): Promise<void> {
  const { method = '', url = '', headers } = request;
  const body = method === 'POST' ? JSON.parse(await text(request)) : undefined;
  fake.requests.push({ method, url, headers, rpc: body?.method });
  if (!(await isAuthorized(fake, headers))) {
    response.writeHead(401, { 'www-authenticate': fake.challenge ?? 'Bearer' }).end('invalid_token');
    return;
  }
  const sessionId = headers['mcp-session-id'];
  const session = sessionId ? fake.sessions.get(String(sessionId)) : await openSession(fake);
  if (session) await session.handleRequest(request, response, body);
  else response.writeHead(404).end('Session not found');
}

async function isAuthorized({ token }: ToolServer, headers: IncomingHttpHeaders): Promise<boolean> {
  if (token === undefined) return true;
  const sent = /^Bearer (.+)$/.exec(headers.authorization ?? '')?.[1];
  if (sent === undefined) return false;
  return typeof token === 'string' ? sent === token : token(sent);
}

async function openSession(fake: ToolServer): Promise<StreamableHTTPServerTransport> {
  const server = new Server({ name: 'tool-server', version: '1' }, { capabilities: { tools: {} } });
  server.setRequestHandler(ListToolsRequestSchema, ({ params }) => {
    const start = Number(params?.cursor ?? 0);
    const end = start + (fake.pageSize ?? fake.tools.length);
    return {
      tools: fake.tools
        .slice(start, end)
        .map(({ run: _run, ...tool }) => ({ inputSchema: { type: 'object' as const }, ...tool })),
      ...(end < fake.tools.length && { nextCursor: String(end) }),
    };
  });
  server.setRequestHandler(CallToolRequestSchema, async ({ params: { name, arguments: args = {} } }) => {
    fake.calls.push({ name, args });
    const tool = fake.tools.find((candidate) => candidate.name === name);
    if (!tool) throw new Error(`Unknown tool: ${name}`);
    const result = tool.run ? await tool.run(args) : JSON.stringify(args);
    return typeof result === 'string' ? { content: [{ type: 'text', text: result }] } : result;
  });

  const session: StreamableHTTPServerTransport = new StreamableHTTPServerTransport({
    sessionIdGenerator: randomUUID,
    enableJsonResponse: fake.answers !== 'stream',
    onsessioninitialized: (id) => void fake.sessions.set(id, session),
    onsessionclosed: (id) => void fake.sessions.delete(id),
  });
  await server.connect(session);
  return session;
}
