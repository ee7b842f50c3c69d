import { createServer, type IncomingMessage, type Server, type ServerResponse } from 'node:http';
import type { Engine } from '#engine/index.ts';
import { accessDecisions } from './access.ts';
import { Addresses } from './addresses.ts';
import { endWhenSilent } from './body.ts';
import { startInTurn, WebSocketOnlyRequest } from './connections.ts';
import type { HttpContext, ServerOptions } from './context.ts';
import { answerFailure } from './failures.ts';
import { Realtime } from './realtime.ts';
import { type RegisteredRoute, Router } from './router.ts';
import { registerRoutes } from './routes/index.ts';
import { SignedFiles } from './signed-files.ts';
import { containerStages, requestStages, type Stage } from './stages.ts';
import { Upgrades } from './upgrades.ts';
import { HandBacks } from './view/hand-back.ts';
import { ViewSessions } from './view-sessions.ts';

const routers = new WeakMap<object, Router>();

/** The daemon's main server. It doesn't listen yet. */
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
  const router = new Router(http);
  registerRoutes(router.route, http);
  const stages = requestStages(http, router);
  const realtime = new Realtime(engine);
  const upgrades = new Upgrades(http, realtime);

  /** By connection, the answer to its last request. */
  const lastAnswers = new WeakMap<object, ServerResponse>();

  const server = createServer({ IncomingMessage: WebSocketOnlyRequest }, (request, response) => {
    lastAnswers.set(request.socket, response);
    startInTurn(request, response, () => {
      endWhenSilent(request, response);
      void answer(request, response, stages, http.signed);
    });
  });
  // Node would end each request whose body takes longer than five minutes. Set here and not in the constructor, where
  // it would switch off the limit for headers, too.
  server.requestTimeout = 0;
  server.on('upgrade', (request, connection, head) => {
    // Behind a request that is still open, its answer would land among the frames, and Node may never read on.
    if (lastAnswers.get(connection)?.writableEnded === false) connection.destroy();
    else upgrades.handleUpgrade({ request, connection, head });
  });
  server.on('close', () => realtime.close());
  routers.set(server, router);
  return server;
}

/** A server with only the tool endpoint and the model proxy, for containers. It doesn't listen yet. */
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

/** The routes of a server made here, in the order in which they are tried; none for anything else. */
export function registeredRoutes(server: object): RegisteredRoute[] {
  return routers.get(server)?.routes ?? [];
}

async function answer(
  request: IncomingMessage,
  response: ServerResponse,
  stages: Stage[],
  signedFiles?: SignedFiles,
): Promise<void> {
  const exchange = { request, response, path: '' };
  try {
    const signed = signedFiles?.rewriteFile(request);
    exchange.path = pathOf(request);
    // Once more on the parsed path, since `//x/file/…` and `/x/../file/…` lead there as well.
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

/** Parsed once: whoever looked at the address as it was sent could be led past a stage. */
function pathOf({ url = '/' }: IncomingMessage): string {
  if (!URL.canParse(url, 'http://norvd')) throw new URIError('Unreadable address');
  return new URL(url, 'http://norvd').pathname;
}
