import { fields } from '@norv/shared/json';
import type { Device } from '@norv/shared/records/devices';
import { isOwner } from '@norv/shared/team/people';
import { HttpError } from '#base/http-error.ts';
import type { Engine } from '#engine/index.ts';
import { ownsDevice } from '#engine/place/ownership.ts';
import { deviceOf, ownDevice } from '../access/index.ts';
import { buildInvitation, NOSTR_OFF } from '../access/invitation.ts';
import { asText, field, isTrue, picked, SHORTENED, text } from '../body.ts';
import type { Access, HttpContext } from '../context.ts';
import { missedEvents } from '../realtime/replay.ts';
import type { Route } from '../router.ts';

/** Paired devices, nodes, and the addresses under which they reach the daemon. */
export function register(route: Route, engine: Engine, http: HttpContext): void {
  const { devices } = engine;

  route('GET', '/api/devices', ({ req, user }) => {
    const access = http.accessOf(req);
    return devices.list(isOwner(user) ? null : user).map((device) => withThis(device, access));
  });

  route('GET', '/api/devices/me', ({ req }) => {
    const access = http.accessOf(req);
    if (access?.kind !== 'device') return { access: 'local', device: null, route: 'direct' };
    return { access: 'device', device: withThis(access.device, access), route: access.route };
  });

  route('PUT', '/api/devices/me', ({ req, body }) => {
    const { pushToken, pubkey, push } = picked(body, 'pushToken', 'pubkey', 'push');
    return devices.update(askingDevice(http.accessOf(req)).id, {
      ...(pushToken !== undefined && { pushToken: textUnlessNull(pushToken) }),
      ...(pubkey !== undefined && { pubkey: textUnlessNull(pubkey) }),
      ...(isObject(push) && { push }),
    });
  });

  route('POST', '/api/devices/me/push-test', ({ req }) =>
    pushTest(engine, askingDevice(http.accessOf(req)).id),
  );

  route('POST', '/api/devices/:id/push-test', ({ params, user }) =>
    pushTest(engine, ownDevice(engine, params.id, user).id),
  );

  route(
    'GET',
    '/api/nodes',
    ({ user }) => engine.computer?.nodeListFor((deviceId) => ownsDevice(engine, deviceId, user)) ?? [],
  );

  route('GET', '/api/push', () => ({ active: Boolean(engine.push), last: engine.push?.last() ?? null }));

  route('POST', '/api/devices/pairing-code', ({ req, body, user }) =>
    buildInvitation(
      http,
      req,
      body,
      devices.generatePairingCode(user, false, deviceOf(http.accessOf(req))?.id),
    ),
  );

  route('POST', '/api/devices/invitation-for', ({ req, body, user }) => {
    const device = deviceOf(http.accessOf(req));
    if (!device) throw new HttpError(403, 'Nur von einem gekoppelten Gerät');
    const [pubkey, name] = [text(body, 'pubkey'), text(body, 'name', SHORTENED)];
    const invitation = devices.invitationFor(pubkey, device.name, name, user, device.id);
    return buildInvitation(http, req, null, invitation);
  });

  route('GET', '/api/devices/requests', ({ user }) => devices.openRequests(user));

  route('POST', '/api/devices/requests/:id', ({ params, req, body, user }) => {
    const from = deviceOf(http.accessOf(req))?.name ?? 'local';
    return devices.decideRequest(params.id, isTrue(body, 'approve'), from, user);
  });

  route('PATCH', '/api/devices/:id', ({ params, body, user }) => {
    const device = ownDevice(engine, params.id, user);
    const push = field(body, 'push');
    const changed = isObject(push) ? devices.update(device.id, { push }) : device;
    if (isObject(push) && !Object.hasOwn(fields(body), 'name')) return changed;
    return devices.rename(device.id, text(body, 'name', SHORTENED));
  });

  route('DELETE', '/api/devices/:id', ({ params, user }) =>
    devices.revoked(ownDevice(engine, params.id, user).id),
  );

  // Clients without a WebSocket fetch the events that they have missed.
  route('GET', '/api/events', ({ query, user }) => {
    const { boot, current: seq } = engine.events;
    const missed = missedEvents(engine, query, user);
    return { boot, seq, reload: missed === null, events: missed ?? [] };
  });

  route('GET', '/api/nostr', () => engine.nostr?.status() ?? NOSTR_OFF);
}

function withThis(device: Device, access: Access | null): Device {
  return deviceOf(access)?.id === device.id ? { ...device, thisDevice: true } : device;
}

function askingDevice(access: Access | null): Device {
  const device = deviceOf(access);
  if (!device) throw new HttpError(400, 'Nur für gekoppelte Geräte');
  return device;
}

function pushTest({ push }: Engine, deviceId: string) {
  if (!push) throw new HttpError(409, 'Push ist in Norvd abgeschaltet (NORV_PUSH=off).');
  return push.test(deviceId);
}

function textUnlessNull(value: unknown): string | null {
  return value === null ? null : asText(value);
}

function isObject(value: unknown): value is object {
  return typeof value === 'object' && value !== null;
}
