/*
 * Checks how the variables of own local servers are refused, stored, read back and bound to vault
 * secrets, and how entries of a desktop configuration are matched with existing connections. Each
 * test builds its own scene, makes connections through `apps.create` and then calls the functions
 * of `local.ts` on them directly. An expected error is compared as text that begins with its
 * status, so one assertion covers both status and message.
 */
import { OWNER_ID } from '@norv/shared/team/people';
import { expect, test } from 'vitest';
import { changeEnv, claudeEntries, envOf } from './local.ts';
import { connectionScene, MIA, refusal } from './testing.ts';

const TOKEN = { name: 'TOKEN', value: 'alt', secret: true };
const server = (env: unknown, args: string[] = []) => ({
  name: 'Notiz',
  command: { command: 'npx', args, env },
});

// Each row is appended to a valid `TOKEN`. That is why a second `TOKEN` is a duplicate, and why 50
// further variables make 51 and exceed the limit of 50.
test.each([
  [['roh'], '400 Ungültige Variable.'],
  [[{ name: 'path', value: '/tmp' }], '400 Umgebungsvariable „path“ ist nicht erlaubt.'],
  [[{ name: 'A', value: 1 }], '400 A: Wert muss Text sein.'],
  [[{ name: 'A', value: 'a\0b' }], '400 A: Wert ungültig.'],
  [[{ name: 'AB', value: 'x', secret: 'true' }], '400 secret ungültig.'],
  [[{ name: 'A', value: 'x'.repeat(5000) }], '400 A: Wert ist zu lang (max. 4000 Zeichen).'],
  [
    [{ name: 'AB', value: 'x'.repeat(16_001), secret: true }],
    '400 AB: Wert ist zu lang (max. 16 000 Zeichen).',
  ],
  [[{ name: '_1A', value: 'x', secret: true }], '400 Schlüssel: Großbuchstaben'],
  [[TOKEN], '400 TOKEN doppelt.'],
  [[{ name: 'A', secretId: 'sec_x' }], '404 Secret für A nicht gefunden'],
  [[{ name: 'AB', value: ' ', secret: true, required: true }], '400 AB fehlt.'],
  [
    Array.from({ length: 50 }, (_, index) => ({ name: `V${index}`, value: 'x' })),
    '400 Höchstens 50 Variablen.',
  ],
])('refused variables %# change nothing, for new and for existing connections', (further, answer) => {
  const { apps, stored } = connectionScene();
  const { id } = apps.create(server([TOKEN]));
  const before = stored();
  // The valid new value comes first, so code that wrote while it was still checking would leave
  // "neu" behind and fail the comparison with `before`.
  const env = [{ ...TOKEN, value: 'neu' }, ...further];
  expect(refusal(() => apps.create(server(env)))).toContain(answer);
  expect(refusal(() => changeEnv(apps, id, env, OWNER_ID))).toContain(answer);
  expect(stored()).toEqual(before);
});

test('the editor gets only plain values, including that of a variable named __proto__', () => {
  const { apps } = connectionScene();
  // `__proto__` needs care because a plain assignment under that key sets an object's prototype
  // instead of adding an entry, and the variable would vanish.
  const env = [
    { ...TOKEN, required: true },
    { name: '__proto__', value: 'x' },
    { name: 'LEER' },
    { name: 'SPAETER', secret: true },
  ];
  const made = apps.create(server(env, ['--token', 'abc123geheim', 'zwei Worte']));
  expect(made).toMatchObject({ env: ['__proto__'], target: 'npx --token ••• "zwei Worte"' });
  // The array match also checks the length: `LEER`, plain and without a value, was not stored,
  // while the secret `SPAETER` stays as an unbound entry. Plain variables come before secret ones,
  // whatever the order they were sent in.
  expect(envOf(apps, made.id, OWNER_ID)).toMatchObject([
    { name: '__proto__', value: 'x', secret: false },
    { name: 'TOKEN', value: null, secret: true, secretName: 'Notiz — TOKEN', required: true },
    { name: 'SPAETER', secret: true, secretId: null, required: false },
  ]);
  // Without `secret: true` the variable counts as plain, and its old secret value is not carried
  // over into readable text.
  expect(refusal(() => changeEnv(apps, made.id, [{ name: 'TOKEN' }], OWNER_ID))).toBe(
    '400 TOKEN: Wert fehlt.',
  );
});

test('a new value becomes a new version of the old secret only if nothing else uses that secret', () => {
  const { apps, vault } = connectionScene();
  const { id, secrets } = apps.create(server([TOKEN]));
  const save = (env: object[]) => changeEnv(apps, id, env, OWNER_ID).map(({ secretId }) => secretId ?? '');
  const first = secrets[0]?.secretId ?? '';
  expect(save([{ ...TOKEN, value: 'zwei' }])).toEqual([first]);

  // `VORHER` takes over the first secret in the same save, so "drei" must go into a new secret or
  // it would change the value of `VORHER` too.
  const [second = '', renamed] = save([
    { ...TOKEN, value: 'drei' },
    { name: 'VORHER', secretId: first },
  ]);
  expect([renamed, vault.peek(first), vault.peek(second)]).toEqual([first, 'zwei', 'drei']);

  // The second secret now also serves another connection, so "vier" needs a third one and the
  // other server keeps "drei".
  apps.create(server([{ name: 'ANDERS', secretId: second }]));
  const [third = ''] = save([{ ...TOKEN, value: 'vier' }]);
  expect([vault.peek(second), vault.peek(third)]).toEqual(['drei', 'vier']);
  // The last save left out `VORHER`. Its secret loses its last usage but remains in the vault; if
  // it were deleted, this would be undefined instead of an empty list.
  expect(vault.get(first)?.usages).toEqual([]);
});

test('only the owner can read and change variables, and only those of own local servers', () => {
  const { apps } = connectionScene();
  const { id } = apps.create(server([TOKEN]));
  // The lookup runs before the owner check, so a member gets the same 404 as for an unknown id
  // until the connection is shared. After that the answer is 403.
  expect(refusal(() => envOf(apps, id, MIA))).toContain('404');
  apps.setShared(id, true, OWNER_ID);
  for (const operation of [
    () => envOf(apps, id, MIA),
    () => changeEnv(apps, id, [], MIA),
    () => apps.change(id, {}, MIA),
  ]) {
    expect(refusal(operation)).toContain('403 Lokale MCP-Server');
  }
  const catalogued = apps.create({ appId: 'shopify-dev' });
  expect(refusal(() => envOf(apps, catalogued.id, OWNER_ID))).toContain('400 Variablen gibt es nur');
});

test('a server of the desktop configuration is marked as existing if its name or masked target is known', () => {
  const { apps } = connectionScene();
  apps.create({
    name: 'Notiz',
    command: { command: '/usr/bin/npx', args: ['notiz', '--token', 'abc123geheim'] },
  });
  apps.create({ url: 'https://a.example/mcp' });
  apps.create({ url: 'https://mia.example/mcp' }, MIA);
  // `NOTIZ` matches by name regardless of case, although its arguments differ. `gleich` matches by
  // target, because both tokens are masked to the same text. `fern` matches by address, and
  // `fremd` stays unmarked because the owner does not see Mia's unshared connection.
  const mcpServers = {
    NOTIZ: { command: '/usr/bin/npx', args: ['anders'] },
    gleich: { command: '/usr/bin/npx', args: ['notiz', '--token', 'xyz789geheim'] },
    fern: { url: 'https://a.example/mcp' },
    fremd: { url: 'https://mia.example/mcp' },
  };
  const entries = claudeEntries(apps, JSON.stringify({ mcpServers }), { gleich: '/usr/bin/npx' }, OWNER_ID);
  expect(entries.map(({ exists }) => exists)).toEqual([true, true, true, false]);
});
