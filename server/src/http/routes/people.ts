/*
 * Serves people's profiles, the list of people, invitations with pairing codes, and removal.
 * Managing others is for the owner, except that members may rename themselves and everybody gets
 * the plain list of names. An invitation creates the person first and then a pairing code for the
 * new id. Answers that contain a full user go through `listed`, so they have the same shape as the
 * entries in the owner's list.
 */
import type { IncomingMessage } from 'node:http';
import type { User } from '@norv/shared/records/state';
import { isOwner } from '@norv/shared/team/people';
import { HttpError } from '#base/http-error.ts';
import { partingFromTeam } from '#engine/agents/leave-round.ts';
import { inviteUser, removeUser, updateUser } from '#engine/agents/people.ts';
import { lossesFor } from '#engine/chats/losses.ts';
import type { Engine } from '#engine/index.ts';
import { validUserName } from '#services/people/names.ts';
import { readUserProfile, userName } from '#services/people/profile.ts';
import { listUsers } from '#services/people/users.ts';
import { deviceOf, ownerOnly } from '../access/index.ts';
import { buildInvitation } from '../access/invitation.ts';
import { field, picked } from '../body.ts';
import type { HttpContext } from '../context.ts';
import type { Route } from '../router.ts';

/**
 * Used both for an unknown id and for a person one may not change, so the two cannot be told
 * apart.
 */
const NOBODY = 'Mensch nicht gefunden';

/** The people and their profiles. */
export function register(route: Route, engine: Engine, http: HttpContext): void {
  registerProfile(route, engine);
  registerPeople(route, engine, http);
}

function registerProfile(route: Route, engine: Engine): void {
  const { store } = engine;

  // Despite the path, this reads the profile of whoever asks, not only the owner's.
  route('GET', '/api/owner', ({ user }) => readUserProfile(store, user));

  route('PUT', '/api/owner', ({ body, user }) => updateUser(engine, user, picked(body, 'name')));
}

function registerPeople(route: Route, engine: Engine, http: HttpContext): void {
  const { store, devices } = engine;
  // Generates a pairing code for the given person and builds the invitation around it. The id of
  // the requesting device is passed along, or undefined if the request has no device.
  const invitation = (userId: string, req: IncomingMessage, body: unknown) =>
    buildInvitation(
      http,
      req,
      body,
      devices.generatePairingCode(userId, true, deviceOf(http.accessOf(req))?.id),
    );

  route('GET', '/api/users', ({ user }) => {
    ownerOnly(user);
    return listUsers(engine);
  });

  // Only names, because people's devices and costs are shown only to the owner.
  route('GET', '/api/people', () =>
    store.users().map(({ id, name }) => ({ id, name: isOwner(id) ? userName(store, id) : name })),
  );

  route('POST', '/api/users', async ({ req, body, user }) => {
    ownerOnly(user);
    const name = validUserName(store, field(body, 'name'));
    // Catches null and names that are blank, which `validUserName` lets through as an empty
    // result. Nobody has been created at this point.
    if (!name) throw new HttpError(400, 'Wie heißt der Mensch, den du einlädst?');
    const id = inviteUser(engine, name);
    // The person is listed before the code is made, and both go back together, so the owner can
    // pass on the code at once.
    return { user: listed(engine, id), code: await invitation(id, req, body) };
  });

  route('POST', '/api/users/:id/pairing-code', ({ params, req, body, user }) => {
    ownerOnly(user);
    // Checked first so that no pairing code is generated for an id without a person.
    if (!store.user(params.id)) throw new HttpError(404, NOBODY);
    return invitation(params.id, req, body);
  });

  route('PATCH', '/api/users/:id', ({ params, body, user }) => {
    // Members reach only their own id. Any other id gets 404, whether or not it exists.
    if (!isOwner(user) && params.id !== user) throw new HttpError(404, NOBODY);
    updateUser(engine, params.id, picked(body, 'name'));
    return listed(engine, params.id);
  });

  route('GET', '/api/users/:id/losses', ({ params, user }) => {
    ownerOnly(user);
    return lossesFor(engine, partingFromTeam(engine, params.id), user);
  });

  route('DELETE', '/api/users/:id', ({ params, user }) => {
    ownerOnly(user);
    removeUser(engine, params.id);
    return { ok: true };
  });
}

/**
 * Picks one person out of the full list, with devices and costs, and throws 404 if the id is not
 * in it.
 */
function listed(engine: Engine, userId: string): User {
  const user = listUsers(engine).find(({ id }) => id === userId);
  if (!user) throw new HttpError(404, NOBODY);
  return user;
}
