import type { IncomingMessage } from 'node:http';
import { safeEqual } from '#base/safe-equal.ts';
import { containerShellArmed } from '#engine/place/ownership.ts';
import type { HttpContext } from '../context.ts';
import { header } from '../request.ts';

/**
 * Paths whose answers contain secret addresses, such as a webhook's. Whoever reads one can write from outside, so the
 * write guard applies to these reads too, and in a round only its creator may make them.
 */
export const SECRET_ADDRESSES = /^\/api\/(artifacts\/[^/]+\/(hook|links)|routines\/[^/]+\/webhook)\/?$/;

/**
 * Requests that stop agents on the sender's own computer, or take away their access to it. People must be able to do
 * that wherever they are. The route of the controls asks `writeGuard` itself before it lets agents go on.
 */
const DISARM = /^(DELETE \/api\/agents\/[^/]+\/computer-use|POST \/api\/computer-use\/control)\/?$/;

/** Whether the write guard applies to a request. */
export function isGuarded(method: string, path: string): boolean {
  if (DISARM.test(`${method} ${path}`)) return false;
  const reads = method === 'GET' || method === 'HEAD' || method === 'OPTIONS';
  return reads ? SECRET_ADDRESSES.test(path) : path.startsWith('/api/');
}

/** Why a request may not write: for the log, and for the person. */
export interface WriteRefusal {
  reason: string;
  text: string;
}

const PAIRED_BROWSER: WriteRefusal = {
  reason: 'gekoppelter Browser',
  text: 'Solange ein Agent deinen Rechner bedienen darf, kannst du in deinen Browsern nur lesen. Ändern geht in der Norvd-App und per CLI. Zurücknehmen kannst du es auch hier: Profil des Agenten › „Mein Rechner“ › „Aus“.',
};
const LOCAL: WriteRefusal = {
  reason: 'lokal ohne Geheimnis der Norvd-App',
  text: 'Solange ein Agent deinen Rechner bedienen darf oder eine Shell hat, geht das nur in der Norvd-App, am Handy oder per CLI — nicht in einem lokalen Browser.',
};

/**
 * Why a request may not write now; null if it may. An agent that operates a person's computer could approve its own
 * cards in that person's browser there, and one with a shell in a container could do so on this machine. Only clients
 * that agents can't control may therefore write.
 */
export function writeGuard(
  { engine, options, accessOf, viewerOf }: HttpContext,
  request: IncomingMessage,
): WriteRefusal | null {
  if (process.env.NORV_BROWSER_WRITES === 'on') return null;
  const access = accessOf(request);
  // A later stage refuses the request, or it has a token of its own.
  if (!access) return null;
  const isOperated = () => engine.store.computerUseArmed(viewerOf(request));
  // An agent with only a shell can't use the token of a paired browser.
  if (access.kind === 'device')
    return access.device.platform === 'web' && isOperated() ? PAIRED_BROWSER : null;
  if (!isOperated() && !containerShellArmed(engine)) return null;
  // Without this secret, containers can't reach the daemon over loopback.
  if (!engine.uiSecret || safeEqual(header(request, 'x-norv-ui'), engine.uiSecret)) return null;
  const commandLine =
    !fromBrowser(request) && options.cliToken && safeEqual(header(request, 'x-norv-cli'), options.cliToken);
  return commandLine ? null : LOCAL;
}

/** Whether a browser sent the request. The command line's token is not accepted then, as an agent may have read it. */
function fromBrowser({ headers }: IncomingMessage): boolean {
  return Object.keys(headers).some((name) => name === 'origin' || name.startsWith('sec-fetch-'));
}
