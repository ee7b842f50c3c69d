/*
 * Runs connections through creation, change, sharing and removal, and checks what is left in the
 * store, the vault and the audit log. Each test builds its own scene with `connectionScene`, and a
 * call that names no person acts for the owner. Refusals are compared as text made of the HTTP
 * status and the message. Where a refusal must leave no trace, `stored()` is taken before and
 * after the call and both results must be equal.
 */
import { OWNER_ID } from '@norv/shared/team/people';
import { expect, test, vi } from 'vitest';
import { testAgent } from '#db/store/testing.ts';
import type { NewConnection } from './create.ts';
import { removeConnection } from './removal.ts';
import { connectionScene, MIA, refusal, TOM } from './testing.ts';

const URL = 'https://notiz.example/mcp';
/**
 * The default value ends in 1234 because the first test looks for these characters in the hint of
 * the stored secret.
 */
const linear = (value = 'lin-geheim-1234') => ({ appId: 'linear', secrets: { LINEAR_API_KEY: { value } } });

test('names are unique among the connections that a person sees, slugs and keys within their scope', () => {
  const { apps, vault } = connectionScene();
  const made = [
    apps.create(linear()),
    apps.create(linear()),
    apps.create({ ...linear(), name: ' Linear Büro ' }),
    apps.create(linear(), MIA),
    apps.create({ url: URL }),
    apps.create({ url: URL, name: '1Password', secrets: { TOKEN: { value: 'geheim' } } }),
    apps.create({
      url: URL,
      name: '1Password',
      auth: 'oauth',
      oauthClient: { clientId: 'a', clientSecret: 'b' },
    }),
    apps.create({ url: URL, name: 'Яндекс' }),
  ];
  // Mia does not see the owner's connections, so hers may also be called Linear. Slugs are counted
  // across people: `linear` and `linear-2` are taken, so she gets `linear-3`. A name without any
  // Latin letter or digit falls back to `app`.
  expect(made.map(({ name, slug }) => `${name}: ${slug}`)).toEqual([
    'Linear: linear',
    'Linear 2: linear-2',
    'Linear Büro: linear-buero',
    'Linear: linear-3',
    'notiz.example: notiz-example',
    '1Password: 1password',
    '1Password 2: 1password-2',
    'Яндекс: app',
  ]);
  const keys = (person: string) => vault.list(person).map(({ key, usages }) => `${key} ${usages[0]?.path}`);
  // Eight connections leave five secrets here: Mia's belongs to her own list, and two of the
  // owner's were created without any access value.
  expect(keys(OWNER_ID).sort()).toEqual([
    'APP_1PASSWORD_2_OAUTH_CLIENT_SECRET oauth.client_secret',
    'APP_1PASSWORD_TOKEN header.Authorization',
    'LINEAR_API_KEY header.Authorization',
    'LINEAR_API_KEY_2 header.Authorization',
    'LINEAR_API_KEY_3 header.Authorization',
  ]);
  // Keys are numbered per person, so Mia's has no suffix although the owner already holds three of
  // the same kind.
  expect(keys(MIA)).toEqual(['LINEAR_API_KEY header.Authorization']);
  expect(made[0]).toMatchObject({
    ...{ userId: OWNER_ID, status: 'draft', health: 'unchecked', auth: 'token', oauth: null },
    secrets: [{ secretName: 'Linear — Persönlicher API-Key', hint: expect.stringContaining('1234') }],
  });
  // The owner's three private Linear connections do not count for Mia.
  expect(apps.catalog(MIA).find(({ id }) => id === 'linear')?.connectionCount).toBe(1);
});

const oauth = (oauthClient: NewConnection['oauthClient']): NewConnection => ({
  url: URL,
  auth: 'oauth',
  oauthClient,
});

// Each row holds the values, a part of the expected answer and, if it is not the owner, the
// person. A blank value counts as missing, and a line break inside a value is refused, while the
// change test below shows that one at the end is cut off.
test.each<[NewConnection, string, string?]>([
  [{ appId: 'nichts' }, '404 App nicht im Katalog'],
  [{ appId: 'figma' }, '409 Figma lässt sich noch nicht verbinden: Figma lässt'],
  [{ appId: 'slack' }, '400 Slack braucht eine eigene OAuth-App: Client-ID fehlt.'],
  [linear(' '), '400 Persönlicher API-Key fehlt.'],
  [linear('a\nb'), '400 Persönlicher API-Key ungültig.'],
  [linear('x'.repeat(16_001)), '400 Wert ist zu lang'],
  [{ appId: 'linear', secrets: { LINEAR_API_KEY: { secretId: 'sec_x' } } }, '404 Secret für Persönlicher'],
  [{ appId: 'linear', secrets: { LINEAR_API_KEY: 'roh' } }, '400 secrets.LINEAR_API_KEY ungültig.'],
  [{ ...linear(), name: {} }, '400 name ungültig.'],
  [{ ...linear(), options: [] }, '400 options ungültig.'],
  [
    { appId: 'neon', secrets: { NEON_API_KEY: { value: 'x' } }, options: { read_only: 'ja' } },
    '400 options.read_only',
  ],
  [
    { appId: 'github', oauthClient: { clientId: 'a', clientSecret: 'b' }, options: { toolsets: '€' } },
    '400 Toolsets',
  ],
  [{ url: 'notiz' }, '400 Eigene App: gültige MCP-URL angeben'],
  [{ url: 5 }, '400 url ungültig.'],
  [{ url: 'http://notiz.example' }, '400 Nur https-URLs (oder localhost).'],
  [{ url: 'ftp://localhost' }, '400 Nur https-URLs (oder localhost).'],
  [{ url: 'https://a:b@notiz.example' }, '400 Zugangsdaten nicht in die URL'],
  [{ url: URL, authHeader: { name: 'X Key' } }, '400 authHeader.name ungültig.'],
  [{ url: URL, authHeader: { prefix: 'a\r\nHost: b' } }, '400 authHeader.prefix ungültig.'],
  [oauth({ clientId: 1, clientSecret: null }), '400 clientId ungültig.'],
  [oauth({ clientId: 'a', clientSecret: 'b' }), '403 Eine eigene OAuth-App mit Client-Secret', MIA],
  [{ url: 'https://127.0.0.1/mcp' }, '403 Server auf dem Rechner von norvd', MIA],
  [{ url: 'http://localhost/mcp' }, '403 Server auf dem Rechner von norvd', MIA],
  [{ command: { command: 'sh' } }, '403 Lokale MCP-Server', MIA],
])('refused creation %# leaves nothing behind', (values, answer, by) => {
  const { apps, stored } = connectionScene();
  const before = stored();
  expect(refusal(() => apps.create(values, by))).toContain(answer);
  // Comparing everything that is stored also catches a secret that was written before a later
  // check failed.
  expect(stored()).toEqual(before);
});

test('a secret of another person cannot be bound', () => {
  const { apps, vault } = connectionScene();
  const secrets = { LINEAR_API_KEY: { secretId: vault.create({ key: 'FIRMA', value: 'geheim' }).id } };
  expect(refusal(() => apps.create({ appId: 'linear', secrets }, MIA))).toContain('404 Secret für');
  const { id } = apps.create(linear(), MIA);
  // A change refuses with the vault's own message, because `changeConnection` asks `mustSee`
  // before it writes anything.
  expect(refusal(() => apps.change(id, { secrets }, MIA))).toBe('404 Secret nicht gefunden');
  // The same secret works for the owner, so the refusals above depend on the person and not on the
  // secret.
  expect(apps.create({ appId: 'linear', secrets }).secrets[0]?.secretName).toBe('FIRMA');
});

// „STRASSE“ collides with „Straße“, so names are compared without regard to case and with ß equal
// to ss.
test.each([
  [{ name: 'STRASSE' }, '409 „STRASSE“ heißt schon eine andere Verbindung.'],
  [{ status: 'active' }, '409 Erst erfolgreich testen, dann aktivieren.'],
  [{ status: 'an' }, '400 Status: draft, active oder disabled'],
])('a change refused for %j keeps the old token', (patch, answer) => {
  const { apps, stored } = connectionScene();
  apps.create({ url: URL, name: 'Straße' });
  const { id } = apps.create(linear());
  const before = stored();
  // Every patch also carries a valid new key. It must not reach the vault, which holds only as
  // long as all checks run before the transaction.
  expect(refusal(() => apps.change(id, { ...patch, secrets: linear('neu').secrets }))).toBe(answer);
  expect(stored()).toEqual(before);
});

test('a change keeps the slug, merges the options with the stored ones and stores a new version of the secret', () => {
  const { apps, vault, audited } = connectionScene();
  const made = apps.create({ appId: 'neon', secrets: { NEON_API_KEY: { value: 'alt' } } });
  // Activation needs a passed test. The check reads the health from before the change, so the new
  // key in the same patch, which resets the health to unchecked, does not block it.
  apps.health(made.id, 'ok', null);
  // `JSON.parse` makes `__proto__` an ordinary own property, whereas an object literal would set
  // the prototype.
  const changed = apps.change(made.id, {
    ...{ name: 'Labor', status: 'active', secrets: { NEON_API_KEY: { value: 'neu\n' } } },
    options: JSON.parse('{"project": "p1", "fremd": 1, "__proto__": {"read_only": false}}'),
  });
  expect(changed).toMatchObject({ name: 'Labor', slug: 'neon', status: 'active' });
  // `read_only` was set at creation and survives the merge, and the unknown option is dropped.
  expect(changed.options).toEqual({ read_only: true, project: 'p1' });
  // The ID from creation already leads to the new value, so the secret was updated in place and
  // not replaced.
  expect(vault.peek(made.secrets[0]?.secretId ?? '')).toBe('neu');
  expect([audited('app.renamed'), audited('app.activated').length]).toEqual([
    [{ from: 'Neon', to: 'Labor' }],
    1,
  ]);
});

test('a new key for one of two accounts leaves the key of the other as it is', () => {
  const { apps, vault } = connectionScene();
  const first = apps.create({ ...linear(), name: 'Privat' });
  const shared = first.secrets[0]?.secretId ?? '';
  const second = apps.create({ appId: 'linear', secrets: { LINEAR_API_KEY: { secretId: shared } } });
  const before = vault.peek(shared);
  const set = (id: string, value: string) =>
    apps.change(id, { secrets: { LINEAR_API_KEY: { value } } }).secrets[0]?.secretId ?? '';
  // Both connections use `shared` at this point, so the new value goes into a secret of its own.
  const own = set(second.id, 'arbeit');
  expect([vault.peek(shared), vault.peek(own)]).toEqual([before, 'arbeit']);
  // From now on each key is used only once.
  expect([set(first.id, 'neu'), set(second.id, 'neuer')]).toEqual([shared, own]);
});

test('only an optional secret can be unbound', () => {
  const { apps, vault } = connectionScene();
  const unbind = (values: NewConnection) => {
    const { id, secrets } = apps.create(values);
    // For a required secret the null is ignored without an error and the old binding stays. That
    // is why the test counts usages instead of expecting a refusal.
    apps.change(id, { secrets: { [secrets[0]?.key ?? '']: { secretId: null } } });
    return vault.get(secrets[0]?.secretId ?? '')?.usages.length;
  };
  expect(unbind(linear())).toBe(1);
  expect(unbind({ url: URL, secrets: { TOKEN: { value: 'x' } } })).toBe(0);
});

test('sharing needs the owner and a name that nobody else uses', () => {
  const { apps, audited } = connectionScene();
  const [own, mias] = [apps.create(linear()), apps.create(linear(), MIA)];
  expect(refusal(() => apps.setShared(mias.id, true, MIA))).toContain('403');
  // The owner does not see Mia's private connection, hence 404 and not 403.
  expect(refusal(() => apps.setShared(mias.id, true, OWNER_ID))).toContain('404');
  expect(refusal(() => apps.setShared(own.id, true, OWNER_ID))).toContain('409 „Linear“ heißt schon');
  apps.change(own.id, { name: 'Team' });
  // Sharing twice is allowed, but only the first call changes something and writes an audit entry.
  for (const _ of [1, 2]) expect(apps.setShared(own.id, true, OWNER_ID).userId).toBeNull();
  expect(audited('app.shared')).toEqual([{ name: 'Team' }]);
  expect(apps.connections('chat_round').map(({ id }) => id)).toEqual([own.id]);
  // Mia now sees the shared connection, so its name is taken for her too, in any case.
  expect(refusal(() => apps.change(mias.id, { name: 'team' }, MIA))).toContain('409');
  expect(apps.setShared(own.id, false, OWNER_ID).userId).toBe(OWNER_ID);
  expect(apps.connections(TOM)).toEqual([]);
});

test('removing a connection deletes all grants for exactly its slug, but no workspace secret', async () => {
  const { apps, store, vault } = connectionScene();
  const { agent } = testAgent(store);
  const { id, secrets } = apps.create(linear());
  // These keys must survive a match that is too loose: one slug merely starts with `linear`, and
  // `linearxxsave` would match if the underscores acted as SQL `LIKE` wildcards.
  const kept = ['mcp__apps__linear-2__save', 'mcp__apps__linearxxsave', 'Bash'];
  for (const key of ['mcp__apps__linear__save', `@${MIA}|mcp__apps__linear__save`, ...kept]) {
    store.addGrant(agent.id, key, key);
  }
  apps.watcher = { removed: vi.fn(), signedIn: vi.fn(), signInRequired: vi.fn(), grantsEnded: vi.fn() };
  removeConnection(apps, id);
  expect(store.grants(agent.id).map(({ key }) => key)).toEqual(kept);
  // An empty list also proves that the secret still exists, since a deleted one would give
  // undefined.
  expect(vault.get(secrets[0]?.secretId ?? '')?.usages).toEqual([]);
  expect(apps.watcher.removed).toHaveBeenCalledWith(expect.objectContaining({ id, appId: 'linear' }));
  // The slug is free again after the removal, which is why no old grant may remain for it.
  expect(apps.create(linear()).slug).toBe('linear');
});

test("a member's secret is deleted with the last connection that uses it", async () => {
  const { apps, vault } = connectionScene();
  const first = apps.create(linear(), MIA);
  const secretId = first.secrets[0]?.secretId ?? '';
  // Both connections use one secret, so the first removal must leave it and the second must delete
  // it.
  const second = apps.create({ url: URL, secrets: { TOKEN: { secretId } } }, MIA);
  removeConnection(apps, first.id);
  expect(vault.get(secretId)).not.toBeNull();
  removeConnection(apps, second.id);
  expect(vault.get(secretId)).toBeNull();
});

test('removing a person synchronously deletes their connections and secrets, but none of the owner', async () => {
  const { apps, vault } = connectionScene();
  const shared = apps.setShared(apps.create({ ...linear(), name: 'Team' }).id, true, OWNER_ID);
  const own = apps.create(linear());
  apps.create(linear(), MIA);
  vault.create({ key: 'LOSE', value: 'x', owner: MIA });
  // The promises are not awaited yet, so the checks below see only what happened synchronously.
  // The call for the owner must delete nothing.
  const done = [apps.removeUserConnections(MIA), apps.removeUserConnections(OWNER_ID)];
  expect(apps.connections().map(({ id }) => id)).toEqual([shared.id, own.id]);
  // Mia's secret `LOSE` was never bound to a connection and is deleted as well. The owner keeps
  // one for each of the two connections.
  expect([vault.list(MIA).length, vault.list(OWNER_ID).length]).toEqual([0, 2]);
  await Promise.all(done);
});
