import { createServer, type IncomingMessage, type Server, type ServerResponse } from 'node:http';
import { keepIdleConnection } from '#base/idle-connection.ts';
import type { Engine } from '#engine/index.ts';
import { Addresses } from './access/addresses.ts';
import { accessDecisions } from './access/index.ts';
import { endWhenSilent } from './body.ts';
import { startInTurn, WebSocketOnlyRequest } from './connections.ts';
import type { HttpContext, ServerOptions } from './context.ts';
import { answerFailure } from './failures.ts';
import { SignedFiles } from './files/signed-files.ts';
import { Realtime } from './realtime/index.ts';
import { Upgrades } from './realtime/upgrades.ts';
import { type RegisteredRoute, Router } from './router.ts';
import { registerRoutes } from './routes/index.ts';
import { containerStages, requestStages, type Stage } from './stages.ts';
import { HandBacks } from './view/hand-back.ts';
import { ViewSessions } from './view/sessions.ts';

const routers = new WeakMap<object, Router>();

/** Creates the daemon's main server. The caller makes it listen. */
export function createNorvServer(engine: Engine, options: ServerOptions): Server {
  const decisions = accessDecisions(engine, options);
  const views = new ViewSessions(engine);
  const http: HttpContext = {
    engine,
    options,
    addresses: new Addresses(options.mesh ?? null),
    signed: new SignedFiles(engine, decisions.admit, views),
    views,
    handBacks: new HandBacks(),
    ...decisions,
  };
  const realtime = new Realtime(engine);
  const router = new Router(http, () => realtime.flush());
  registerRoutes(router.route, http);
  const stages = requestStages(http, router);
  const upgrades = new Upgrades(http, realtime);

  /** The response to the latest request of each connection. */
  const lastAnswers = new WeakMap<object, ServerResponse>();

  const server = createServer({ IncomingMessage: WebSocketOnlyRequest }, (request, response) => {
    lastAnswers.set(request.socket, response);
    startInTurn(request, response, () => {
      endWhenSilent(request, response);
      void answer(request, response, stages, http.signed);
    });
  });
  // Disable Node's limit of five minutes per request, which large uploads may exceed. As an option of the constructor,
  // this would also disable the limit for the headers.
  server.requestTimeout = 0;
  server.on('upgrade', (request, connection, head) => {
    // The previous request is still being answered. Its answer would be mixed with the frames of the WebSocket.
    if (lastAnswers.get(connection)?.writableEnded === false) connection.destroy();
    else upgrades.handleUpgrade({ request, connection, head });
  });
  server.on('close', () => realtime.close());
  routers.set(server, router);
  return server;
}

/** Creates a server for containers with only the tool endpoint and the model proxy. The caller makes it listen. */
export function createAgentServer(engine: Engine): Server {
  const stages = containerStages(engine);
  const server = createServer((request, response) => {
    if (!request.socket.writable) return;
    endWhenSilent(request, response);
    void answer(request, response, stages);
  });
  server.requestTimeout = 0;
  return server;
}

/** The routes of a server from `createNorvServer`, in the order in which they are tried. Empty for other servers. */
export function registeredRoutes(server: object): RegisteredRoute[] {
  return routers.get(server)?.routes ?? [];
}

async function answer(
  request: IncomingMessage,
  response: ServerResponse,
  stages: Stage[],
  signedFiles?: SignedFiles,
): Promise<void> {
  keepIdleConnection(response);
  const exchange = { request, response, path: '' };
  try {
    const signed = signedFiles?.rewriteFile(request);
    exchange.path = pathOf(request);
    // Check the parsed path as well, because `//x/file/…` and `/x/../file/…` also lead there.
    if (signed === 'rejected' || exchange.path.startsWith('/file/')) {
      response.writeHead(404).end();
      return;
    }
    for (const { method, path, take } of stages) {
      if (method && method !== request.method) continue;
      const parts = path ? path.exec(exchange.path) : [];
      if (parts && (await take(exchange, ...parts.slice(1)))) return;
    }
  } catch (error) {
    answerFailure(exchange, error);
  }
}

/** The parsed path. Using the original address anywhere could let a request bypass a stage. */
function pathOf({ url = '/' }: IncomingMessage): string {
  if (!URL.canParse(url, 'http://norvd')) throw new URIError('Unreadable address');
  return new URL(url, 'http://norvd').pathname;
}
