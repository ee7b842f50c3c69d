import type { ServerResponse } from 'node:http';
import { refuseSandboxFrame } from '@norv/shared/sandbox';
import { machineName } from '#base/machine-name.ts';
import { isServer, visibility } from '#base/mode.ts';
import type { Engine } from '#engine/index.ts';
import { migrateLegacyCookie, renewDeviceCookie } from './access/device-cookie.ts';
import { pair } from './access/pairing.ts';
import { isGuarded, writeGuard } from './access/write-guard.ts';
import { json } from './answers.ts';
import type { Exchange, HttpContext, IsAnswered } from './context.ts';
import { stackOf } from './failures.ts';
import { importData } from './files/data-import.ts';
import { rawFiles } from './files/raw-files.ts';
import { serveStatic } from './files/static-web.ts';
import { oauthReturn } from './public/oauth-page.ts';
import { serveShare, shareTarget } from './public/share.ts';
import { receiveArtifactWebhook, receiveWebhook } from './public/webhooks.ts';
import { fromContainer } from './request.ts';
import type { Router } from './router.ts';
import { liveView } from './view/endpoints.ts';

/** A step through which requests pass. It answers a matching request or lets it continue. */
export interface Stage {
  /** Matches all methods if missing. */
  method?: 'GET' | 'POST';
  path?: RegExp;
  /** Gets the groups of `path`. Returns whether the request was answered. */
  take(exchange: Exchange, ...parts: string[]): IsAnswered;
}

/**
 * The stages of the main server, in this order: the endpoints of running agents, which check a token of their own; the
 * refusal of all other requests from containers, and of writes that an agent could make in a browser; what outsiders
 * may use with a secret address; and finally everything that requires a known sender.
 */
export function requestStages(http: HttpContext, router: Router): Stage[] {
  const { engine, options } = http;
  return [
    ...agentStages(engine),
    { take: refuseContainers },
    { take: (exchange) => refuseWrites(exchange, http) },

    // Addresses of webhooks that are cut off or masked belong here, too. The web interface would answer them with 200,
    // as if all was well.
    {
      path: /^\/hook(?:\/([^/]+)\/([^/]+)\/?$|\/|$)/,
      take: (exchange, id = '', token = '') =>
        (id.startsWith('art_') ? receiveArtifactWebhook : receiveWebhook)(exchange, http, id, token),
    },
    {
      path: /^\/share(-page\/|\/|$)/,
      take: (exchange) => serveShare(exchange, http, shareTarget(exchange.path)),
    },
    { take: refuseFrames },
    { method: 'GET', path: /^\/oauth\/callback$/, take: (exchange) => taken(oauthReturn(exchange, http)) },
    { method: 'POST', path: /^\/api\/devices\/pair$/, take: (exchange) => taken(pair(exchange, http)) },
    { method: 'POST', path: /^\/api\/data\/import$/, take: (exchange) => importData(exchange, http) },

    {
      path: /^\/(api(?!\/(health|version)$)|computer)\//,
      take: (exchange) => refuseUnknownSenders(exchange, http),
    },
    // The same page again under `/api/`, which is all that the desktop app can reach on a hidden server.
    {
      method: 'GET',
      path: /^\/api\/oauth\/callback$/,
      take: (exchange) => taken(oauthReturn(exchange, http)),
    },
    { take: (exchange) => rawFiles(exchange, http) },
    {
      path: /^\/computer\/([^/]+)\/(.*)$/,
      take: (exchange, agent = '', rest = '') => liveView(exchange, http, agent, rest),
    },
    { path: /^\/api\//, take: (exchange) => taken(router.handleApi(exchange)) },
    {
      take: ({ response, path }) =>
        options.webDir
          ? taken(serveStatic(response, options.webDir, path))
          : answerWithoutInterface(response),
    },
  ];
}

/** The stages of a server that only containers use. Every request counts as theirs, whatever its `Host` header says. */
export function containerStages(engine: Engine): Stage[] {
  return [...agentStages(engine), { take: refuseAsContainer }];
}

/** The endpoints of running agents. They check the token of the run themselves. */
function agentStages(engine: Engine): Stage[] {
  return [
    {
      path: /^\/mcp\/([\w-]+)$/,
      take: ({ request, response }, token = '') =>
        runAgentEndpoint('mcp', response, () => engine.mcp.handle(request, response, token)),
    },
    {
      path: /^\/llm\/anthropic\//,
      take: ({ request, response }) =>
        runAgentEndpoint('llm', response, () => engine.llm.handle(request, response, { hidden: isHidden() })),
    },
  ];
}

async function taken(answered: Promise<void>): Promise<true> {
  await answered;
  return true;
}

/** Runs an endpoint for agents. If it fails halfway, the connection is cut, so that no answer seems complete. */
async function runAgentEndpoint(
  name: string,
  response: ServerResponse,
  handle: () => Promise<void>,
): Promise<true> {
  try {
    await handle();
  } catch (error) {
    console.error(`[norvd] ${name}`, stackOf(error));
    if (!response.headersSent) response.writeHead(500).end();
    else if (!response.writableEnded) response.destroy();
  }
  return true;
}

/** Whether the model proxy must not reveal its existence to strangers, because the server is hidden. */
function isHidden(): boolean {
  return isServer() && visibility() !== 'open';
}

function refuseContainers(exchange: Exchange): boolean {
  return fromContainer(exchange.request) && refuseAsContainer(exchange);
}

function refuseAsContainer({ response }: Exchange): true {
  json(response, 403, { error: 'Nur für Norvd-Läufe' });
  return true;
}

function refuseWrites({ request, response, path }: Exchange, http: HttpContext): boolean {
  const method = request.method ?? 'GET';
  const refusal = isGuarded(method, path) ? writeGuard(http, request) : null;
  if (!refusal) return false;
  console.warn(`[norvd] 403 Schreibsperre — ${refusal.reason} ${method} ${path}`);
  json(response, 403, { error: refusal.text });
  return true;
}

function refuseFrames({ request, response, path }: Exchange): boolean {
  const refusal = refuseSandboxFrame(request.headers, path);
  if (refusal) response.writeHead(refusal.status, refusal.headers).end(refusal.body);
  return refusal !== null;
}

/** Refuses unknown senders. The interface shows its pairing screen if the answer contains `pair`. */
function refuseUnknownSenders({ request, response, path }: Exchange, { accessOf }: HttpContext): boolean {
  const access = accessOf(request);
  if (access?.kind === 'device') {
    migrateLegacyCookie(request, response);
    // The interface asks for its device whenever it loads. The desktop app sets its cookie itself, without storing it.
    if (path === '/api/devices/me' && access.device.platform === 'web') renewDeviceCookie(request, response);
  }
  if (access) return false;
  const error = `Nicht gekoppelt. Am ${machineName()}: Einstellungen › Geräte › Verbinden.`;
  json(response, 401, { error, pair: true });
  return true;
}

function answerWithoutInterface(response: ServerResponse): true {
  response.writeHead(404).end('Web-App nicht gebaut. Bauen: npm run build — zum Entwickeln: npm run dev');
  return true;
}
