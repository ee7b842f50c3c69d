import type { ServerResponse } from 'node:http';
import { refuseSandboxFrame } from '@norv/shared/sandbox';
import { machineName } from '#base/machine-name.ts';
import { isServer, visibility } from '#base/mode.ts';
import type { Engine } from '#engine/index.ts';
import { json } from './answers.ts';
import type { Exchange, HttpContext, Taken } from './context.ts';
import { importData } from './data-import.ts';
import { migrateLegacyCookie } from './device-cookie.ts';
import { stackOf } from './failures.ts';
import { oauthReturn } from './oauth-page.ts';
import { pair } from './pairing.ts';
import { rawFiles } from './raw-files.ts';
import { fromContainer } from './request.ts';
import type { Router } from './router.ts';
import { serveShare, shareTarget } from './share.ts';
import { serveStatic } from './static-web.ts';
import { liveView } from './view/endpoints.ts';
import { receiveArtifactWebhook, receiveWebhook } from './webhooks.ts';
import { isGuarded, writeGuard } from './write-guard.ts';

/** A place on the way of a request. It answers those that fit, unless it lets them pass. */
export interface Stage {
  /** Any when missing. */
  method?: 'GET' | 'POST';
  path?: RegExp;
  /** Gets the groups of the path. */
  take(exchange: Exchange, ...parts: string[]): Taken;
}

/**
 * The way of a request, in this order: agents' tools, which bring a key of their own; then nothing more from
 * containers, and no writing that an agent could do in a browser; then what is open to outsiders with a key; and
 * behind the question who is asking, everything else.
 */
export function requestStages(http: HttpContext, router: Router): Stage[] {
  const { engine, options } = http;
  return [
    ...agentStages(engine),
    { take: refuseContainers },
    { take: (exchange) => refuseWrites(exchange, http) },

    {
      path: /^\/hook\/([\w-]+)\/([\w-]+)\/?$/,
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
      take: (exchange) => refuseStrangers(exchange, http),
    },
    // The same return page once more: the desktop app reaches a hidden server only below `/api/`.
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
    { path: /^\/api\//, take: (exchange) => taken(router.handle(exchange)) },
    {
      take: ({ response, path }) =>
        options.webDir ? taken(serveStatic(response, options.webDir, path)) : noInterface(response),
    },
  ];
}

/** The stages of a listener that only containers use. The Host header opens nothing else there. */
export function containerStages(engine: Engine): Stage[] {
  return [...agentStages(engine), { take: refuseAsContainer }];
}

/** The endpoints of running agents, which check the run's own token. */
function agentStages(engine: Engine): Stage[] {
  return [
    {
      path: /^\/mcp\/([\w-]+)$/,
      take: ({ request, response }, token = '') =>
        forAgents('mcp', response, () => engine.mcp.handle(request, response, token)),
    },
    {
      path: /^\/llm\/anthropic\//,
      take: ({ request, response }) =>
        forAgents('llm', response, () => engine.llm.handle(request, response, { hidden: isHidden() })),
    },
  ];
}

async function taken(answered: Promise<void>): Promise<true> {
  await answered;
  return true;
}

/** The endpoints of running agents. A reply that broke off is cut, so that nobody takes it for whole. */
async function forAgents(name: string, response: ServerResponse, handle: () => Promise<void>): Promise<true> {
  try {
    await handle();
  } catch (error) {
    console.error(`[norvd] ${name}`, stackOf(error));
    if (!response.headersSent) response.writeHead(500).end();
    else if (!response.writableEnded) response.destroy();
  }
  return true;
}

/** A hidden server doesn't tell strangers that there is a proxy. */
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

const NO_WRITES =
  'Solange ein Agent deinen Rechner bedienen darf oder eine Shell hat, geht das nur in der Norvd-App, am Handy oder per CLI — nicht in einem lokalen Browser.';

function refuseWrites({ request, response, path }: Exchange, http: HttpContext): boolean {
  const method = request.method ?? 'GET';
  const reason = isGuarded(method, path) && writeGuard(http, request);
  if (!reason) return false;
  console.warn(`[norvd] 403 Schreibsperre — ${reason} ${method} ${path}`);
  json(response, 403, { error: NO_WRITES });
  return true;
}

function refuseFrames({ request, response, path }: Exchange): boolean {
  const refusal = refuseSandboxFrame(request.headers, path);
  if (refusal) response.writeHead(refusal.status, refusal.headers).end(refusal.body);
  return refusal !== null;
}

/** The interface answers `pair` with its pairing screen. */
function refuseStrangers({ request, response }: Exchange, { accessOf }: HttpContext): boolean {
  const access = accessOf(request);
  if (access?.kind === 'device') migrateLegacyCookie(request, response);
  if (access) return false;
  const error = `Nicht gekoppelt. Am ${machineName()}: Einstellungen › Geräte › Handy oder Browser verbinden.`;
  json(response, 401, { error, pair: true });
  return true;
}

function noInterface(response: ServerResponse): true {
  response.writeHead(404).end('Web-App nicht gebaut. Bauen: npm run build — zum Entwickeln: npm run dev');
  return true;
}
