import type { IncomingMessage } from 'node:http';
import type { Device } from '@norv/shared/records/devices';
import { isOwner, OWNER_ID } from '@norv/shared/team/people';
import { HttpError } from '#base/http-error.ts';
import { authOff, loopbackAllowed } from '#base/mode.ts';
import { safeEqual } from '#base/safe-equal.ts';
import type { Engine } from '#engine/index.ts';
import type { Access, HttpContext, ServerOptions } from '../context.ts';
import { cookieValue, forwarded, header, isLoopback, localHost, queryOf } from '../request.ts';
import { DEVICE_COOKIE, LEGACY_DEVICE_COOKIE } from './device-cookie.ts';

const REJECTED_LOG_MS = 60_000;

type AccessDecisions = Pick<HttpContext, 'accessOf' | 'viewerOf' | 'admit'>;

/** Determines who sends a request. The result is stored per request, so that all stages and handlers agree on it. */
export function accessDecisions(
  engine: Engine,
  { cliToken }: Pick<ServerOptions, 'cliToken'>,
): AccessDecisions {
  const decided = new WeakMap<IncomingMessage, Access | null>();

  function accessOf(request: IncomingMessage): Access | null {
    const known = decided.get(request);
    if (known !== undefined) return known;
    const access = decide(request);
    decided.set(request, access);
    return access;
  }

  function decide(request: IncomingMessage): Access | null {
    if (request.headers['x-norv-internal'] !== undefined) return relayAccess(engine, request);
    if (fromCommandLine(request) || isLocalPerson(request)) return { kind: 'local' };
    const device = engine.devices.check(tokenOf(request), 'direct');
    return device && { kind: 'device', device, route: 'direct' };
  }

  function fromCommandLine(request: IncomingMessage): boolean {
    return (
      Boolean(cliToken) && !forwarded(request) && safeEqual(header(request, 'x-norv-cli'), cliToken ?? '')
    );
  }

  return {
    accessOf,
    admit: (request, access) => void decided.set(request, access),
    viewerOf(request) {
      const access = accessOf(request);
      return access?.kind === 'device' ? personOf(access.device) : OWNER_ID;
    },
  };
}

/**
 * Whether the request comes from the person at this machine. A page on the internet can let its own host name point to
 * 127.0.0.1, so requests over loopback must also name a local host, even with authentication off.
 */
function isLocalPerson(request: IncomingMessage): boolean {
  if (authOff() && (localHost(request) || !isLoopback(request))) return true;
  return loopbackAllowed() && isLoopback(request) && !forwarded(request) && localHost(request);
}

/** Identifies a device whose request the relay bridge forwards. Such requests can log in in no other way. */
function relayAccess(engine: Engine, request: IncomingMessage): Access | null {
  if (forwarded(request)) return logInternalRejected('weitergeleitet');
  if (!safeEqual(header(request, 'x-norv-internal'), engine.internal))
    return logInternalRejected('geheimnis falsch');
  const device = engine.devices.device(header(request, 'x-norv-device'));
  if (!device) return logInternalRejected('gerät unbekannt');
  if (device.revoked) return logInternalRejected('gerät widerrufen');
  return { kind: 'device', device, route: 'nostr' };
}

/** When each reason was last logged, to log it at most once a minute. */
const rejectedLogged = new Map<string, number>();

function logInternalRejected(reason: string): null {
  const now = Date.now();
  if (now - (rejectedLogged.get(reason) ?? Number.NEGATIVE_INFINITY) >= REJECTED_LOG_MS) {
    rejectedLogged.set(reason, now);
    console.warn(`[norvd] Nostr-Brücke: interner Aufruf abgewiesen (${reason})`);
  }
  return null;
}

/**
 * The device token of a request. If there is a Bearer header, no other source is tried, even if the header is empty
 * (it then arrives without its trailing space). The query is for sockets, because pages can't set their headers.
 */
function tokenOf(request: IncomingMessage): string | null {
  const bearer = bearerToken(request);
  if (bearer !== null) return bearer;
  return (
    cookieValue(request, DEVICE_COOKIE) ??
    cookieValue(request, LEGACY_DEVICE_COOKIE) ??
    (queryOf(request).get('token') || null)
  );
}

/** The token in the Bearer header, which may be empty. Null without such a header. */
export function bearerToken(request: IncomingMessage): string | null {
  const bearer = /^Bearer(?: (.*))?$/.exec(header(request, 'authorization'));
  return bearer && (bearer[1] ?? '').trim();
}

function personOf(device: Device): string {
  return device.userId || OWNER_ID;
}

/** The device that sent the request; null if it came from this machine. */
export function deviceOf(access: Access | null): Device | null {
  return access?.kind === 'device' ? access.device : null;
}

/** The device that sent the request, as notifications tell devices apart: its id, or "local" for this machine. */
export function sourceOf(access: Access | null): string {
  return deviceOf(access)?.id ?? 'local';
}

// Checks that handlers call before they act.

/** Throws if the device has been revoked. Call this again after reading a body, because a slow upload takes time. */
export function mustBePaired(
  { engine, accessOf }: Pick<HttpContext, 'engine' | 'accessOf'>,
  request: IncomingMessage,
): void {
  const device = deviceOf(accessOf(request));
  if (device && engine.devices.device(device.id)?.revoked) {
    throw new HttpError(401, 'Dieses Gerät ist nicht mehr gekoppelt.');
  }
}

export function ownerOnly(user: string): void {
  if (!isOwner(user)) throw new HttpError(403, 'Das darf nur der Besitzer.');
}

/** Throws if the chat is a round that somebody else created. Other chats are always accepted. */
export function roundOwnerOnly({ store }: Pick<Engine, 'store'>, chatId: string, user: string): void {
  if (!store.isRound(chatId) || (store.chatOwner(chatId) || OWNER_ID) === user) return;
  throw new HttpError(403, 'Das darf nur, wer die Runde angelegt hat.');
}

/** Returns a device that this person may manage, even a revoked one. */
export function ownDevice({ devices }: Pick<Engine, 'devices'>, deviceId: string, user: string): Device {
  const device = devices.device(deviceId);
  if (!device || !(isOwner(user) || personOf(device) === user)) {
    throw new HttpError(404, 'Gerät nicht gefunden');
  }
  return device;
}
