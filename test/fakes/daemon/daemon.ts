import { readFile } from 'node:fs/promises';
import { createServer, type IncomingMessage, type ServerResponse } from 'node:http';
import type { AddressInfo, Socket } from 'node:net';
import { extname, join, normalize } from 'node:path';
import { buffer } from 'node:stream/consumers';
import { type WebSocket, WebSocketServer } from 'ws';
import type { ServerEvent } from '../../../shared/src/events.ts';
import type { Attachment, Message } from '../../../shared/src/records/message.ts';
import type { AppState } from '../../../shared/src/records/state.ts';
import { anAppState } from '../records.ts';
import { Refusal } from './daemon-answers.ts';
import { remember } from './daemon-memory.ts';
import { defaultRoutes } from './daemon-routes.ts';

export { Refusal };

/**
 * The state from which the fake answers. Tests read and change it directly, but pages only learn of changes from
 * emitted events.
 */
export interface FakeState {
  app: AppState;
  needsYou: Message[];
  /** The messages by chat id, oldest first. */
  messages: Record<string, Message[]>;
  /** The files by attachment id, sent or not. */
  files: Record<string, { attachment: Attachment; bytes: Uint8Array }>;
}

export interface FakeRequest {
  method: string;
  path: string;
  query: URLSearchParams;
  /** The values in the path for the `:names` of the pattern. */
  params: Record<string, string>;
  headers: IncomingMessage['headers'];
  /** The parsed JSON, or the bytes of an upload. */
  body: unknown;
}

export type Handler = (request: FakeRequest, daemon: FakeDaemon) => unknown;

/** An answer that is held back until the test releases it. */
interface Held {
  /** Resolves when the request has arrived. Its answer shows the state at that moment. */
  arrived: Promise<FakeRequest>;
  release(): void;
}

/** A fake daemon for pages, which runs in the test's process and under its control. */
export interface FakeDaemon {
  url: string;
  state: FakeState;
  /** All requests to the interface so far. */
  requests: FakeRequest[];
  /** Answers a route such as `POST /api/chats/:id/messages`; the latest handler counts. */
  on(route: string, handler: Handler): void;
  /** Keeps back the answer to the next request of a route. */
  hold(route: string): Held;
  /** Applies an event to the state and sends it to every open page. */
  emit(event: ServerEvent): void;
  stop(): Promise<void>;
}

export interface FakeOptions {
  app?: Partial<AppState>;
  messages?: Record<string, Message[]>;
  needsYou?: Message[];
  /** A folder with the built interface, to open the address in a browser. */
  web?: string;
}

const running = new Set<FakeDaemon>();

export async function startFakeDaemon(options: FakeOptions = {}): Promise<FakeDaemon> {
  const state: FakeState = {
    app: anAppState(options.app),
    needsYou: options.needsYou ?? [],
    messages: options.messages ?? {},
    files: {},
  };
  const routes: { method: string; pattern: string[]; handler: Handler }[] = [];
  const holds: { route: string; arrive(request: FakeRequest): void; released: Promise<void> }[] = [];
  const connections = new Set<Socket>();
  const pages = new Set<WebSocket>();
  let seq = 0;

  const server = createServer((request, response) => {
    answer(request, response).catch((error: unknown) => {
      const refusal = error instanceof Refusal ? error : new Refusal(500, String(error));
      sendJson(response, refusal.status, { error: refusal.message, ...refusal.more });
    });
  });
  server.on('connection', (socket) => {
    connections.add(socket);
    socket.on('close', () => connections.delete(socket));
  });
  new WebSocketServer({ server, path: '/ws' }).on('connection', (page) => {
    page.send(JSON.stringify({ type: 'hello', version: '0.39.0', boot: 'fake', seq }));
    pages.add(page);
    page.on('close', () => pages.delete(page));
  });

  async function answer(incoming: IncomingMessage, response: ServerResponse): Promise<void> {
    const url = new URL(incoming.url ?? '/', 'http://fake');
    const method = incoming.method ?? 'GET';
    if (!url.pathname.startsWith('/api/')) return sendFile(response, options.web, url.pathname);
    const route = match(method, url.pathname);
    const request: FakeRequest = {
      method,
      path: url.pathname,
      query: url.searchParams,
      params: route?.params ?? {},
      headers: incoming.headers,
      body: await readBody(incoming),
    };
    daemon.requests.push(request);
    if (!route) throw new Refusal(404, `Der Ersatz-Daemon kennt ${method} ${url.pathname} nicht.`);
    // Serialise the answer at once. Changes that happen while it is held back must not appear in it.
    const result = (await route.handler(request, daemon)) ?? {};
    const body = JSON.stringify(result);
    const held = holds.findIndex((hold) => hold.route === route.name);
    if (held >= 0) {
      const [hold] = holds.splice(held, 1);
      hold?.arrive(request);
      await hold?.released;
    }
    response.writeHead(200, { 'content-type': 'application/json' }).end(body);
  }

  function match(method: string, path: string) {
    const parts = path.split('/');
    for (const route of routes.toReversed()) {
      if (route.method !== method || route.pattern.length !== parts.length) continue;
      const params: Record<string, string> = {};
      const fits = route.pattern.every((part, index) => {
        if (!part.startsWith(':')) return part === parts[index];
        params[part.slice(1)] = decodeURIComponent(parts[index] ?? '');
        return true;
      });
      if (fits) return { handler: route.handler, params, name: `${method} ${route.pattern.join('/')}` };
    }
    return undefined;
  }

  const daemon: FakeDaemon = {
    url: '',
    state,
    requests: [],
    on(route, handler) {
      const [method = '', pattern = ''] = route.split(' ');
      routes.push({ method, pattern: pattern.split('/'), handler });
    },
    hold(route) {
      let arrive: (request: FakeRequest) => void = () => {};
      let release: () => void = () => {};
      const arrived = new Promise<FakeRequest>((resolve) => {
        arrive = resolve;
      });
      const released = new Promise<void>((resolve) => {
        release = resolve;
      });
      holds.push({ route, arrive, released });
      return { arrived, release };
    },
    emit(event) {
      remember(state, event);
      seq += 1;
      const frame = JSON.stringify({ ...event, seq });
      for (const page of pages) page.send(frame);
    },
    async stop() {
      const closed = new Promise((resolve) => server.close(resolve));
      for (const socket of connections) socket.destroy();
      await closed;
    },
  };
  for (const [route, handler] of Object.entries(defaultRoutes)) daemon.on(route, handler);
  await new Promise<void>((resolve) => server.listen(0, '127.0.0.1', resolve));
  daemon.url = `http://127.0.0.1:${(server.address() as AddressInfo).port}`;
  running.add(daemon);
  return daemon;
}

/** Stops all fakes that this process started; call it after each test. */
export async function stopFakeDaemons(): Promise<void> {
  const left = [...running];
  running.clear();
  await Promise.all(left.map((daemon) => daemon.stop()));
}

async function readBody(request: IncomingMessage): Promise<unknown> {
  const bytes = await buffer(request);
  const json = request.headers['content-type'] === 'application/json';
  return json ? JSON.parse(bytes.toString()) : bytes.length > 0 ? bytes : undefined;
}

function sendJson(response: ServerResponse, status: number, body: object): void {
  response.writeHead(status, { 'content-type': 'application/json' }).end(JSON.stringify(body));
}

const TYPES: Record<string, string> = {
  '.html': 'text/html; charset=utf-8',
  '.js': 'text/javascript',
  '.css': 'text/css',
  '.svg': 'image/svg+xml',
  '.webp': 'image/webp',
  '.woff2': 'font/woff2',
};

async function sendFile(response: ServerResponse, web: string | undefined, path: string): Promise<void> {
  const name = path === '/' ? '/index.html' : normalize(path);
  const file = web && (await readFile(join(web, name)).catch(() => undefined));
  if (file) response.writeHead(200, { 'content-type': TYPES[extname(name)] ?? 'application/octet-stream' });
  else response.writeHead(404);
  response.end(file);
}
