/*
 * Follows a server's tool listing into the stored catalogue, through connection checks, direct
 * syncs, changes by a person and a renewed classification. Each test builds its own scene with
 * `appScene` and then varies what the fake server lists or answers. States that the normal calls
 * would not produce at that moment are written straight into the database. A restart is imitated
 * by constructing a second `Apps` on the same store, after which the first instance reads the
 * results. The order of the steps matters, since a first listing is treated differently from later
 * ones.
 */
import { OWNER_ID } from '@norv/shared/team/people';
import { expect, onTestFinished, test, vi } from 'vitest';
import { startGoogle } from '../../../../../test/fakes/services/google.ts';
import { listConnectionTools } from '../connections/records.ts';
import { setAgentConnection } from '../gateway/enablements.ts';
import { Apps } from '../index.ts';
import { changeTool } from './change.ts';
import { checkConnection } from './check.ts';
import { syncCatalog } from './listing.ts';
import { appScene, DESTRUCTIVE, READING, signInAs, WRITING } from './testing.ts';

/**
 * Spreading another set of hints over one of these tools keeps its name but changes its declared
 * behaviour, as `{ ...READ, ...WRITING }` does below.
 */
const READ = { name: 'read', ...READING };
const WRITE = { name: 'write', ...WRITING };
const WIPE = { name: 'wipe', ...DESTRUCTIVE };

test('the first check activates a draft and quarantines destructive tools, later ones also new writing tools', async () => {
  // `wipe` is listed twice, the second time with reading hints. The message counts the 4 listed
  // entries, but only 3 tools are new, and the harmless duplicate does not lift the quarantine.
  const { apps, server, connectionId, tool, audited } = await appScene([
    READ,
    WRITE,
    WIPE,
    { ...WIPE, ...READING },
  ]);
  expect(await checkConnection(apps, connectionId)).toMatchObject({
    connection: { status: 'active', health: 'ok', healthMessage: '4 Werkzeuge, 1 in Quarantäne' },
    new: 3,
    quarantine: 1,
    removed: 0,
  });
  expect(tool('wipe')).toMatchObject({
    status: 'quarantined',
    quarantineReason: expect.stringMatching(/^Destruktiv/),
  });

  // `read` now has writing hints and `b` is a new writing tool, so these two are quarantined.
  // `write` changes only its description and `a` only reads, so both are active. `wipe` was in
  // quarantine before and is not counted again.
  server.tools = [
    { ...READ, ...WRITING },
    { ...WRITE, description: 'Neu' },
    WIPE,
    { name: 'a', ...READING },
    { name: 'b', ...WRITING },
  ];
  expect(await checkConnection(apps, connectionId)).toMatchObject({ new: 2, quarantine: 2, removed: 0 });
  expect(['read', 'write', 'a', 'b'].map((name) => [tool(name).status, tool(name).quarantineReason])).toEqual(
    [
      ['quarantined', 'Wirkung geändert (read → write). Prüfen und freigeben.'],
      ['active', null],
      ['active', null],
      ['quarantined', 'Neu seit der letzten Aktualisierung und mit Wirkung. Prüfen und freigeben.'],
    ],
  );
  // There is one quarantine entry per check, with that check's count. The activation appears once,
  // because the second check no longer starts from a draft.
  expect(audited('tool.quarantine')).toEqual([{ count: 1 }, { count: 2 }]);
  expect(audited('app.activated')).toHaveLength(1);
});

test('tools that are missing in a listing keep their settings, and disabled or quarantined ones stay so', async () => {
  const { apps, connectionId, tool } = await appScene([]);
  // The first sync gets only `read` and `off`. `write` therefore arrives in a later listing and is
  // quarantined as a new writing tool, which gives the test one tool in each state.
  const listing = [READ, { name: 'off', ...READING }, WRITE];
  syncCatalog(apps, connectionId, listing.slice(0, 2));
  syncCatalog(apps, connectionId, listing);
  changeTool(apps, tool('off').id, { status: 'disabled' }, OWNER_ID);
  const { id, firstSeen } = changeTool(apps, tool('read').id, { rule: 'ask', effect: 'money' }, OWNER_ID);

  // Three tools vanish, but only the active `read` counts as removed, and as new when it returns.
  // The disabled and the quarantined tool keep their status throughout.
  expect(syncCatalog(apps, connectionId, [])).toEqual({ new: 0, quarantine: 0, removed: 1 });
  expect(syncCatalog(apps, connectionId, listing)).toEqual({ new: 1, quarantine: 0, removed: 0 });
  expect([tool('off').status, tool('write').status]).toEqual(['disabled', 'quarantined']);
  // The same `id` and `firstSeen` show that the old record is revived rather than replaced, which
  // is why the person's rule and effect are still there.
  expect(tool('read')).toMatchObject({ id, firstSeen, status: 'active', rule: 'ask', effect: 'money' });
  // An effect of null drops the manual `money`, and the effect is derived from the tool's risk
  // again.
  expect(changeTool(apps, id, { effect: null }, OWNER_ID)).toMatchObject({
    effect: 'read',
    effectManual: false,
  });
});

test('a tool is changed only by the person who manages its connection, and only to valid values', async () => {
  const { apps, connectionId, tool, audited } = await appScene([]);
  syncCatalog(apps, connectionId, [WIPE]);
  // Returns a function, because `toThrow` has to make the call itself. Each call also asks for
  // `active` unless it overrides the status, so a refused change that was saved nevertheless would
  // release `wipe` from quarantine.
  const change =
    (values: object, by = OWNER_ID) =>
    () =>
      changeTool(apps, tool('wipe').id, { status: 'active', ...values }, by);
  // While the connection belongs to the owner, another person is told that the tool does not
  // exist. Once it is shared, the same call is refused with the reason instead.
  expect(change({}, 'usr_mia')).toThrow('Werkzeug nicht gefunden');
  apps.setShared(connectionId, true, OWNER_ID);
  expect(change({}, 'usr_mia')).toThrow('Verbindungen für alle verwaltet der Besitzer.');
  // An array with a valid rule inside must not pass as that rule.
  expect(change({ rule: ['ask'] })).toThrow('Ungültige Regel');
  expect(change({ status: 'removed' })).toThrow('Status: active oder disabled');
  // Only null means the automatic effect. An empty string is an invalid value.
  expect(change({ effect: '' })).toThrow('Ungültiger Effekt');
  expect(tool('wipe').status).toBe('quarantined');

  // The returned tool must equal the stored one. This single call leaves two audit entries, one
  // for the release from quarantine and one for the new rule.
  expect(change({ rule: 'ask' })()).toEqual(tool('wipe'));
  expect(tool('wipe')).toMatchObject({ status: 'active', quarantineReason: null, rule: 'ask' });
  expect([audited('tool.approved'), audited('tool.rule')]).toEqual([
    [{ name: 'wipe' }],
    [{ name: 'wipe', rule: 'ask' }],
  ]);
});

test('a draft that is disabled during its check stays disabled', async () => {
  const { apps, connectionId, engine } = await appScene([READ]);
  // The check is not awaited yet, so the update below takes effect before the check reaches its
  // last step, where a draft would become active.
  const checking = checkConnection(apps, connectionId);
  // Written directly, because `change` would also close the client and so fail the check.
  engine.store.db.prepare("UPDATE connections SET status = 'disabled'").run();
  // The check itself still succeeds, hence the health `ok`. Only the activation is left out.
  expect((await checking).connection).toMatchObject({ status: 'disabled', health: 'ok' });
});

test('if two checks overlap, the later one determines the result and the health', async () => {
  const { apps, connectionId } = await appScene([READ]);
  // The second check registers itself as the latest while the first is still waiting. The first
  // then returns the second one's promise instead of storing its own result.
  await Promise.all([checkConnection(apps, connectionId), checkConnection(apps, connectionId)]);
  expect(apps.connection(connectionId)).toMatchObject({ status: 'active', health: 'ok' });
});

test('a failed check stores its reason without the token, and keeps the tools', async () => {
  const { apps, server, connect, engine } = await appScene([READ]);
  const token = 'ganz-eigenes-wort';
  // The token is a plain phrase, so it cannot be recognised by its format. The first check
  // succeeds and stores one tool, which the failing check must leave alone.
  const id = connect('Mit Token', { secrets: { TOKEN: { value: token } } });
  await checkConnection(apps, id);
  // The server repeats the token in a long error body. `end` returns the response, which `Boolean`
  // turns into the `true` that marks the request as answered.
  server.intercept = (_request, response) =>
    Boolean(response.writeHead(500).end(`${token} ${'x '.repeat(900)}`));
  const { connection, ...counts } = await checkConnection(apps, id);
  expect(connection).toMatchObject({
    health: 'error',
    toolCount: 1,
    healthMessage: expect.stringContaining('•••'),
  });
  expect(counts).toEqual({ new: 0, quarantine: 0, removed: 0 });

  // From here on no request may reach the server. Both connections lack something that is checked
  // before any contact, and the last line compares the number of requests.
  const requests = server.requests.length;
  expect((await checkConnection(apps, connect('Mit Anmeldung', { auth: 'oauth' }))).connection).toMatchObject(
    {
      health: 'sign_in_required',
      healthMessage: 'Noch nicht angemeldet',
    },
  );
  // The reference names a secret id that this test never creates. As it is not optional, it counts
  // as missing, and its label appears in the message.
  const refs = [
    { key: 'A', label: 'Schlüssel', secretId: 'sec_gone', location: 'header', name: 'a', optional: false },
  ];
  engine.store.db
    .prepare('UPDATE connections SET secret_refs = ? WHERE id = ?')
    .run(JSON.stringify(refs), id);
  expect((await checkConnection(apps, id)).connection).toMatchObject({
    health: 'secret_missing',
    healthMessage: 'Es fehlt: Schlüssel',
  });
  expect(server.requests).toHaveLength(requests);
});

test('a listing with wrong types, a lone surrogate and a very deep schema can be stored repeatedly', async () => {
  const { apps, server, connectionId, tool } = await appScene([]);
  // The nested JSON is put together as text, so the test does not have to serialize an object
  // 50,000 levels deep.
  const deep = `${'{"a":'.repeat(50_000)}1${'}'.repeat(50_000)}`;
  // The first tool has a wrong type in each field but its name, and the second has half of a
  // surrogate pair in its name. The final 7 is no tool at all, so two new tools are expected.
  const tools = `[{"name":"update_a","title":5,"description":{},"inputSchema":[],"annotations":{"readOnlyHint":"true"}},
    {"name":"b\\ud800","inputSchema":${deep}}, 7]`;
  // One answer serves both the handshake and the listing, because it contains the protocol version
  // and the tools. It repeats the request's id, or sends 0 for a message without one.
  server.intercept = (request, response) => {
    request.once('data', (body) => {
      const result = `{"protocolVersion":"2025-06-18","tools":${tools}}`;
      const answer = `{"jsonrpc":"2.0","id":${JSON.parse(body).id ?? 0},"result":${result}}`;
      response.writeHead(200, { 'content-type': 'application/json' }).end(answer);
    });
    return true;
  };
  expect(await checkConnection(apps, connectionId)).toMatchObject({ connection: { health: 'ok' }, new: 2 });
  // The second check finds both tools again. If storing altered the odd name without the
  // comparison allowing for it, that tool would count as new and removed here.
  expect(await checkConnection(apps, connectionId)).toMatchObject({ new: 0, removed: 0 });
  // The hint is the string "true" and not a boolean, so it is ignored and the name decides that
  // the tool writes.
  expect(tool('update_a')).toMatchObject({ title: null, description: '', risk: 'write' });
});

test("a check stores a built-in server's account, unless there was a new sign-in meanwhile", async () => {
  const { apps, connect, engine } = await appScene([]);
  const google = await startGoogle();
  vi.stubEnv('NORV_GOOGLE_API_BASE', google.url);
  // Returning the promise of `close` makes the runner wait until the fake server has stopped.
  onTestFinished(() => {
    vi.unstubAllEnvs();
    return google.close();
  });
  vi.spyOn(apps.oauth, 'accessToken').mockResolvedValue('token');
  const id = connect('Gmail', { appId: 'gmail', oauthClient: { clientId: 'client' } });
  signInAs(engine, id, null);

  // The lookup remembers the time of the sign-in before it asks the server. The update changes
  // that time while the answer is pending, so the account found is discarded.
  const lookup = apps.resolveAccount(id);
  engine.store.db.prepare("UPDATE oauth_sessions SET signed_in = '2026-02-02T00:00:00Z'").run();
  await lookup;
  expect(apps.connection(id).oauth?.account).toBeNull();
  // The sign-in now stays the same during the check, and the session has no account yet, so the
  // check looks it up and stores it.
  expect((await checkConnection(apps, id)).connection).toMatchObject({
    health: 'ok',
    oauth: { account: google.account },
  });
});

test("a start classifies the stored tools of catalogue apps by this version's rules", async () => {
  const { apps, connect, engine, agent } = await appScene([]);
  const notion = connect('Notizen', { appId: 'notion', secrets: { NOTION_TOKEN: { value: 'n' } } });
  const names = ['API-post-search', 'API-patch-page', 'API-delete-a-block', 'API-get-self', 'API-post-page'];
  syncCatalog(
    apps,
    notion,
    names.map((name) => ({ name })),
  );
  // As an earlier version stored them, from the server's hints.
  engine.store.db
    .prepare(
      `UPDATE tools SET annotations = '{"destructiveHint":true}', risk = 'destructive', effect = 'delete',
         status = 'quarantined', destructive_lock = 1`,
    )
    .run();
  // The empty string stands for a tool that is not found, and a change with that id would throw.
  const idOf = (name: string) =>
    listConnectionTools(apps, notion).find((tool) => tool.name === name)?.id ?? '';
  // These two changes must survive the new classification: one tool stays disabled, and the other
  // keeps the effect `publish` while its risk falls to `write`.
  changeTool(apps, idOf('API-get-self'), { status: 'disabled' });
  changeTool(apps, idOf('API-post-page'), { effect: 'publish' });

  // Constructing `Apps` is what classifies the stored tools anew. The old instance sees the
  // outcome, because both use one store.
  const restarted = new Apps(engine.store, engine.workspaceId, engine.vault);
  onTestFinished(() => restarted.close());
  const found = listConnectionTools(apps, notion).map(({ name, risk, effect, status }) => [
    name,
    risk,
    effect,
    status,
  ]);
  // Sorting turns each row into text, so the rows are ordered by name. The stored hint still says
  // destructive, yet only the deleting tool remains so and stays in quarantine. The others are
  // released, except the one that a person disabled.
  expect(found.sort()).toEqual([
    ['API-delete-a-block', 'destructive', 'delete', 'quarantined'],
    ['API-get-self', 'read', 'read', 'disabled'],
    ['API-patch-page', 'write', 'modify-external', 'active'],
    ['API-post-page', 'write', 'publish', 'active'],
    ['API-post-search', 'read', 'read', 'active'],
  ]);

  // The classification of a call is asked for on behalf of an agent, so the connection is made
  // active and given to the agent first.
  apps.rows.update(notion, { status: 'active' });
  setAgentConnection(apps, agent.id, notion, 'all');
  const change = apps.classification(agent.id, 'notion-notizen__API-patch-page', {}, OWNER_ID);
  // The tool is known, but it can change many kinds of things.
  expect(change).toMatchObject({ effect: 'modify-external', uncertain: true });
});

test('a new rule also applies to the stored tools of own servers', async () => {
  const { apps, engine, connectionId } = await appScene([]);
  syncCatalog(apps, connectionId, [{ name: 'ueberweisen' }, { name: 'list_bestellungen' }]);
  // Both tools get the same outdated values. Neither has hints, so the restart has to tell them
  // apart by their names alone.
  engine.store.db.prepare("UPDATE tools SET risk = 'write', effect = 'modify-external'").run();
  const restarted = new Apps(engine.store, engine.workspaceId, engine.vault);
  onTestFinished(() => restarted.close());
  const found = listConnectionTools(apps, connectionId).map(({ name, risk, effect }) => [name, risk, effect]);
  expect(found.sort()).toEqual([
    ['list_bestellungen', 'read', 'read'],
    ['ueberweisen', 'write', 'money'],
  ]);
});

test('a tool that has counted as reading goes on doing so unless it certainly changes something', async () => {
  const { apps, engine, connectionId, tool } = await appScene([]);
  // The first three names are doubtful and keep counting as reading. `increase_balance` and
  // `send_list` certainly change something and lose it, and `hints_gone` is protected only by its
  // hint.
  const names = [
    'account_balance',
    'generate_image',
    'tag_list',
    'increase_balance',
    'send_list',
    'hints_gone',
  ];
  const listing = names.map((name) => ({ name }));
  syncCatalog(apps, connectionId, [...listing.slice(0, -1), { name: 'hints_gone', ...READING }]);
  // An earlier version of Norvd took all these tools for reading ones.
  engine.store.db.exec("UPDATE tools SET risk = 'read', effect = 'read'");
  // A different stored effect shows that a doubtful tool keeps its own effect and is not simply
  // set to `read`.
  engine.store.db.exec("UPDATE tools SET effect = 'internal' WHERE name = 'generate_image'");
  const restarted = new Apps(engine.store, engine.workspaceId, engine.vault);
  onTestFinished(() => restarted.close());
  const classified = () => names.map((name) => `${tool(name).risk} ${tool(name).effect}`);
  const kept = ['read read', 'read internal', 'read read', 'write modify-external', 'write communicate'];
  expect(classified()).toEqual([...kept, 'read read']);

  // The server has new descriptions, and no longer says that the last tool reads.
  syncCatalog(
    apps,
    connectionId,
    listing.map((one) => ({ ...one, description: 'Neu' })),
  );
  // The last tool's hints differ from the stored ones, so its earlier reading status no longer
  // counts and the name decides. That change of effect puts it in quarantine, whereas a new
  // description alone leaves `account_balance` active.
  expect(classified()).toEqual([...kept, 'write modify-external']);
  expect([tool('account_balance').status, tool('hints_gone').status]).toEqual(['active', 'quarantined']);
});
