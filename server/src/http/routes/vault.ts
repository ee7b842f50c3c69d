/*
 * Answers HTTP requests for the vault's secrets and for logins to websites. Adding and changing
 * secrets is left to the owner, and an existing secret must also be visible to the caller before
 * anything happens to it. Web logins have no such check of the role: their routes hand the caller
 * to the service together with the id or the fields. Creating, updating and removing a login runs
 * inside withLoginChanges.
 */
import { fields } from '@norv/shared/json';
import { isOwner } from '@norv/shared/team/people';
import type { Engine } from '#engine/index.ts';
import { withLoginChanges } from '#services/announce.ts';
import { ownerOnly } from '../access/index.ts';
import { CHECKED_LATER, field, nullableText, SHORTENED, text } from '../body.ts';
import type { Route } from '../router.ts';

/** The vault's secrets, and logins for websites, which agents use on behalf of people. */
export function register(route: Route, engine: Engine): void {
  registerSecrets(route, engine);
  registerWebLogins(route, engine);
}

function registerSecrets(route: Route, engine: Engine): void {
  const { vault } = engine;

  // Everybody learns where the key comes from, but only the owner gets its path. Members get null
  // there.
  route('GET', '/api/vault', ({ user }) => ({
    secrets: vault.list(user),
    key: { source: vault.keySource, path: isOwner(user) ? vault.keyPath : null },
  }));

  route('POST', '/api/vault', ({ body, user }) => {
    ownerOnly(user);
    return vault.create({
      key: text(body, 'key'),
      value: text(body, 'value', CHECKED_LATER),
      ...secretTexts(body),
    });
  });

  // The check for the owner is not enough, because the owner cannot see the secrets of members.
  // For those, mustSee ends the request with a 404 before the change.
  route('PATCH', '/api/vault/:id', ({ params, body, user }) => {
    ownerOnly(user);
    vault.mustSee(params.id, user);
    return vault.change(params.id, secretTexts(body));
  });

  // The value has its own route. PATCH reads only the name and description, so a value sent there
  // has no effect.
  route('PUT', '/api/vault/:id/value', ({ params, body, user }) => {
    ownerOnly(user);
    vault.mustSee(params.id, user);
    return vault.setValue(params.id, text(body, 'value', CHECKED_LATER));
  });

  route('DELETE', '/api/vault/:id', ({ params, user }) => {
    ownerOnly(user);
    vault.mustSee(params.id, user);
    vault.delete(params.id);
    return { ok: true };
  });

  // Has no check for the owner, so members can read the accesses to their own secrets.
  route('GET', '/api/vault/:id/accesses', ({ params, user }) => {
    vault.mustSee(params.id, user);
    return vault.accesses(params.id);
  });
}

/** Stored logins for websites. Each person has their own. */
function registerWebLogins(route: Route, engine: Engine): void {
  const { webLogins } = engine;

  route('GET', '/api/web-logins', ({ user }) => webLogins.list(user));

  route('POST', '/api/web-logins', ({ body, user }) =>
    withLoginChanges(engine, () => webLogins.create(user, fields(body))),
  );

  route('PATCH', '/api/web-logins/:id', ({ params, body, user }) =>
    withLoginChanges(engine, () => webLogins.update(user, params.id, fields(body))),
  );

  route('PUT', '/api/web-logins/:id/password', ({ params, body, user }) =>
    webLogins.setPassword(user, params.id, field(body, 'password')),
  );

  route('DELETE', '/api/web-logins/:id', ({ params, user }) => {
    withLoginChanges(engine, () => webLogins.remove(user, params.id));
    return { ok: true };
  });

  // The log takes the id first and then the person, the reverse of the other calls here. Both are
  // strings, so the compiler would not notice a swap.
  route('GET', '/api/web-logins/:id/log', ({ params, user }) => ({
    entries: webLogins.log(params.id, user),
  }));
}

/**
 * Keeps a missing field apart from null: a missing one stays unchanged, null removes the value. A
 * change with only description null clears the description and keeps the name.
 */
function secretTexts(body: unknown): { name?: string | null; description?: string | null } {
  return { name: nullableText(body, 'name', SHORTENED), description: nullableText(body, 'description') };
}
