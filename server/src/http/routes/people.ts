import type { IncomingMessage } from 'node:http';
import { fields } from '@norv/shared/json';
import { IMPORT_TEXT_MAX, isOwner } from '@norv/shared/people';
import type { OwnerProfile, User } from '@norv/shared/records/state';
import { HttpError } from '#base/http-error.ts';
import type { Engine } from '#engine/index.ts';
import { readUserProfile, updateUserProfile, userName, validUserName } from '#services/people/profile.ts';
import { readViewSettings, updateViewSettings } from '#services/people/view-settings.ts';
import { deviceOf, ownerOnly, usersList } from '../access.ts';
import { field, optionalText, picked } from '../body.ts';
import type { HttpContext } from '../context.ts';
import { buildInvitation } from '../invitation.ts';
import type { Route } from '../router.ts';

const NOBODY = 'Mensch nicht gefunden';

const IMPORTED_TEXT = {
  max: IMPORT_TEXT_MAX,
  status: 413,
  message: 'Zu lang — höchstens 60.000 Zeichen auf einmal',
};

/** The people, their own profiles and settings, and public links to files. */
export function register(route: Route, engine: Engine, http: HttpContext): void {
  registerPublicLinks(route, engine);
  registerOwnSettings(route, engine);
  registerPeople(route, engine, http);
}

function registerPublicLinks(route: Route, engine: Engine): void {
  const { publicLinks } = engine;

  route('GET', '/api/public-links', ({ user }) => publicLinks.status(isOwner(user)));

  route('PUT', '/api/public-links', ({ body, user }) => {
    ownerOnly(user);
    return publicLinks.update(fields(body));
  });

  route('PUT', '/api/public-links/enabled', ({ body, user }) => {
    ownerOnly(user);
    return publicLinks.setEnabled(field(body, 'enabled'));
  });

  route('POST', '/api/public-links/test', ({ user }) => {
    ownerOnly(user);
    return publicLinks.test();
  });

  route('POST', '/api/public-links/purge', ({ user }) => {
    ownerOnly(user);
    return publicLinks.purge();
  });

  route('POST', '/api/public-links/discard-stale', ({ user }) => {
    ownerOnly(user);
    return publicLinks.discardStale();
  });
}

function registerOwnSettings(route: Route, engine: Engine): void {
  const { store, memory } = engine;

  route('GET', '/api/view-settings', ({ user }) => readViewSettings(store, user));

  route('PUT', '/api/view-settings', ({ body, user }) => {
    const view = updateViewSettings(store, user, picked(body, 'tasks', 'costs'));
    engine.emit({ type: 'view.updated', view, userId: user });
    return view;
  });

  // The path dates from the time when only the owner had a profile.
  route('GET', '/api/owner', ({ user }) => readUserProfile(store, user));

  route('PUT', '/api/owner', ({ body, user }) => {
    const owner = rename(engine, user, body);
    if (!isOwner(user)) engine.emit({ type: 'users.updated' });
    return owner;
  });

  route('POST', '/api/memory/import/extract', ({ body, user }) =>
    memory.imports.extract(optionalText(body, 'text', IMPORTED_TEXT), user),
  );

  route('POST', '/api/memory/import/apply', ({ body, user }) =>
    memory.imports.apply(field(body, 'facts'), user),
  );
}

function registerPeople(route: Route, engine: Engine, http: HttpContext): void {
  const { store, devices } = engine;
  const invitation = (userId: string, req: IncomingMessage, body: unknown) =>
    buildInvitation(
      http,
      req,
      body,
      devices.generatePairingCode(userId, true, deviceOf(http.accessOf(req))?.id),
    );

  route('GET', '/api/users', ({ user }) => {
    ownerOnly(user);
    return usersList(engine);
  });

  // The names for lists in which a person is chosen. People's devices and costs are shown only to the owner.
  route('GET', '/api/people', () =>
    store.users().map(({ id, name }) => ({ id, name: isOwner(id) ? userName(store, id) : name })),
  );

  route('POST', '/api/users', async ({ req, body, user }) => {
    ownerOnly(user);
    const name = validUserName(store, field(body, 'name'));
    if (!name) throw new HttpError(400, 'Wie heißt der Mensch, den du einlädst?');
    const id = engine.inviteUser(name);
    return { user: listed(engine, id), code: await invitation(id, req, body) };
  });

  route('POST', '/api/users/:id/pairing-code', ({ params, req, body, user }) => {
    ownerOnly(user);
    if (!store.user(params.id)) throw new HttpError(404, NOBODY);
    return invitation(params.id, req, body);
  });

  route('PATCH', '/api/users/:id', ({ params, body, user }) => {
    if (!isOwner(user) && params.id !== user) throw new HttpError(404, NOBODY);
    rename(engine, params.id, body);
    engine.emit({ type: 'users.updated' });
    return listed(engine, params.id);
  });

  route('DELETE', '/api/users/:id', ({ params, user }) => {
    ownerOnly(user);
    engine.removeUser(params.id);
    return { ok: true };
  });

  route('PUT', '/api/task-budget', () => {
    throw new HttpError(
      410,
      'Gibt es nicht mehr — die Kostengrenze stellst du unter Einstellungen › Kosten ein',
    );
  });
}

function rename(engine: Engine, userId: string, body: unknown): OwnerProfile {
  const owner = updateUserProfile(engine.store, userId, picked(body, 'name'));
  engine.emit({ type: 'owner.updated', owner, userId });
  return owner;
}

function listed(engine: Engine, userId: string): User | null {
  return usersList(engine).find(({ id }) => id === userId) ?? null;
}
