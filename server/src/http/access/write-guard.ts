import type { IncomingMessage } from 'node:http';
import { safeEqual } from '#base/safe-equal.ts';
import { computerUseArmed, containerShellArmed } from '#engine/place/ownership.ts';
import type { HttpContext } from '../context.ts';
import { header } from '../request.ts';

/**
 * Paths whose answers contain secret addresses, such as a webhook's. Whoever reads one can write from outside, so the
 * write guard applies to these reads too, and in a round only its creator may make them.
 */
export const SECRET_ADDRESSES = /^\/api\/(artifacts\/[^/]+\/(hook|links)|routines\/[^/]+\/webhook)\/?$/;

/** Whether the write guard applies to a request. */
export function isGuarded(method: string, path: string): boolean {
  const reads = method === 'GET' || method === 'HEAD' || method === 'OPTIONS';
  return reads ? SECRET_ADDRESSES.test(path) : path.startsWith('/api/');
}

/**
 * Why a request may not write now; null if it may. An agent that operates a computer, or has a shell in a container,
 * could approve its own cards in a browser there. Only clients that agents can't control may therefore write.
 */
export function writeGuard(
  { engine, options, accessOf }: HttpContext,
  request: IncomingMessage,
): string | null {
  if (process.env.NORV_BROWSER_WRITES === 'on') return null;
  const operated = computerUseArmed(engine);
  if (!operated && !containerShellArmed(engine)) return null;
  const access = accessOf(request);
  // A later stage refuses the request, or it has a token of its own.
  if (!access) return null;
  // An agent with only a shell can't use the token of a paired browser.
  if (access.kind === 'device') {
    return operated && access.device.platform === 'web' ? 'gekoppelter Browser' : null;
  }
  // Without this secret, containers can't reach the daemon over loopback.
  if (!engine.uiSecret || safeEqual(header(request, 'x-norv-ui'), engine.uiSecret)) return null;
  const commandLine =
    !fromBrowser(request) && options.cliToken && safeEqual(header(request, 'x-norv-cli'), options.cliToken);
  return commandLine ? null : 'lokal ohne Geheimnis der Norvd-App';
}

/** Whether a browser sent the request. The command line's token is not accepted then, as an agent may have read it. */
function fromBrowser({ headers }: IncomingMessage): boolean {
  return Object.keys(headers).some((name) => name === 'origin' || name.startsWith('sec-fetch-'));
}
