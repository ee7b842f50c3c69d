import type { IncomingMessage } from 'node:http';
import { safeEqual } from '#base/safe-equal.ts';
import type { HttpContext } from './context.ts';
import { header } from './request.ts';

/** Addresses of webhooks and share links are keys: reading one lets an agent write from outside. */
const SHOWS_KEYS = /^\/api\/(artifacts\/[^/]+\/(hook|links)|routines\/[^/]+\/webhook)\/?$/;

/** Whether a request has to pass the write guard. */
export function isGuarded(method: string, path: string): boolean {
  const reads = method === 'GET' || method === 'HEAD' || method === 'OPTIONS';
  return reads ? SHOWS_KEYS.test(path) : path.startsWith('/api/');
}

/**
 * Why a request may not write now, or null. An agent that operates a computer, or has a shell in a container, could
 * approve its own cards in a browser there. While that is possible, only clients out of its reach may write.
 */
export function writeGuard(
  { engine, options, accessOf }: HttpContext,
  request: IncomingMessage,
): string | null {
  if (process.env.NORV_BROWSER_WRITES === 'on') return null;
  const operated = engine.computerUseArmed();
  if (!operated && !engine.containerShellArmed()) return null;
  const access = accessOf(request);
  // Refused later on, or let in by a key of its own.
  if (!access) return null;
  // A shell in a container doesn't reach a paired browser's token.
  if (access.kind === 'device') {
    return operated && access.device.platform === 'web' ? 'gekoppelter Browser' : null;
  }
  // Where there is no secret, containers don't reach the daemon over loopback.
  if (!engine.uiSecret || safeEqual(header(request, 'x-norv-ui'), engine.uiSecret)) return null;
  const commandLine =
    !fromBrowser(request) && options.cliToken && safeEqual(header(request, 'x-norv-cli'), options.cliToken);
  return commandLine ? null : 'lokal ohne Geheimnis der Norvd-App';
}

/** Browsers always say so. The command line's token may have been read in one. */
function fromBrowser({ headers }: IncomingMessage): boolean {
  return Object.keys(headers).some((name) => name === 'origin' || name.startsWith('sec-fetch-'));
}
