/*
 * Checks how the vault stores, shows, versions, binds and logs secrets, with real encryption and a
 * database behind it. `store` and `vault` are replaced before each test, and both work on the same
 * database. Most steps use the vault's own methods. `store.db` serves to read audit entries and
 * stored versions, or to make the log fail. Values are read with `resolve`, which adds an access
 * entry, or with `peek`, which adds none, so the choice matters wherever a test inspects the log.
 */
import { mkdtempSync, rmSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { OWNER_ID } from '@norv/shared/team/people';
import { beforeEach, describe, expect, it, onTestFinished, vi } from 'vitest';
import { id } from '#db/store/core.ts';
import type { Store } from '#db/store/index.ts';
import { testStore } from '#db/store/testing.ts';
import { type AccessContext, normalizeKey, Vault } from './index.ts';

/**
 * Has no `actorType`, `path` or `taskId`: the vault derives the actor `agent` from `agentId` and
 * logs null for the other two.
 */
const BY: AccessContext = { consumerType: 'connection', consumerId: 'con_1', agentId: 'agt_1' };

let store: Store;
let vault: Vault;

beforeEach(() => {
  store = testStore();
  vault = openVault();
});

/**
 * Each call makes a new data directory and so a new master key, but the database stays that of
 * `store`. A second vault in one test therefore sees the rows of the first and can't decrypt their
 * values.
 */
function openVault(): Vault {
  const dataDir = mkdtempSync(join(tmpdir(), 'norv-vault-'));
  onTestFinished(() => rmSync(dataDir, { recursive: true, force: true }));
  return new Vault(store.db, store.bootstrap().workspace.id, dataDir);
}

/** A connection that secrets can be bound to. */
function connection(name: string): { type: 'connection'; id: string } {
  const connectionId = id('con');
  // The SELECT supplies the workspace's id and adds one row per workspace, so this relies on there
  // being just one. The row gives the target a name, which the refusal to delete a bound secret
  // quotes.
  store.db
    .prepare(
      `INSERT INTO connections (id, workspace_id, slug, name, transport, created, updated)
       SELECT ?, id, ?, ?, 'http', '', '' FROM workspaces`,
    )
    .run(connectionId, connectionId, name);
  return { type: 'connection', id: connectionId };
}

/**
 * Returns the parsed data of the audit entries for one action, in the order in which they were
 * written.
 */
function audited(action: string): unknown[] {
  const rows = store.db.prepare('SELECT data FROM audit WHERE action = ? ORDER BY rowid').pluck().all(action);
  return rows.map((data) => JSON.parse(String(data)));
}

describe('keys and values', () => {
  // The second case becomes `___A_B___` when each run of other characters turns into one
  // underscore, and then loses the underscores at both ends. 64 characters is the longest key
  // allowed.
  it.each([
    ['github token', 'GITHUB_TOKEN'],
    [' __a--b__ ', 'A_B'],
    ['X'.repeat(64), 'X'.repeat(64)],
  ])('%j becomes %s', (text, key) => expect(normalizeKey(text)).toBe(key));

  // A single X fails because a key needs at least two characters. `1PASSWORD` fails on its first
  // character, and `___` has nothing left after trimming.
  it.each(['X', '', '1PASSWORD', '___', 'X'.repeat(65)])('%j is no key', (text) => {
    expect(() => normalizeKey(text)).toThrow(expect.objectContaining({ status: 400 }));
  });

  it('removes only line breaks from the end of a value', () => {
    // Stripping goes backwards over `\n`, `\n` and `\r` and stops at the space, so that space, the
    // leading one and the inner line break survive.
    const { id } = vault.create({ key: 'PEM', value: ' eine\nzweite \r\n\n' });
    expect(vault.resolve(id, BY)).toBe(' eine\nzweite ');
  });

  // The second value is a lone space once its line break is gone, which counts as empty. The third
  // is one character over the limit.
  it.each([
    ['', 'Wert fehlt'],
    [' \n', 'Wert fehlt'],
    ['x'.repeat(16_001), 'Wert ist zu lang (max. 16 000 Zeichen)'],
  ])('refuses a value that is empty or too long', (value, message) => {
    expect(() => vault.create({ key: 'TOKEN', value })).toThrow(message);
    expect(vault.list(OWNER_ID)).toEqual([]);
  });
});

describe('visibility', () => {
  it('lists workspace secrets for the owner, personal ones for their person, and no values', () => {
    // Both secrets can have the key TOKEN, because a key has to be unique only per owner, and the
    // workspace counts as one.
    const ours = vault.create({ key: 'TOKEN', name: 'öffentlich', value: 'firmengeheimnis-1234' });
    const mias = vault.create({ key: 'TOKEN', name: 'Zebra', value: 'miasgeheimnis-5678', owner: 'usr_mia' });
    const owners = vault.create({ key: 'OWN', name: 'Alpha', value: 'eigenes-9999', owner: OWNER_ID });

    // Sorted by name, not by creation: Alpha comes before öffentlich. Mia's secret is missing even
    // for the owner of the workspace.
    expect(vault.list(OWNER_ID).map((secret) => secret.id)).toEqual([owners.id, ours.id]);
    expect(vault.list('usr_mia')).toEqual([mias]);
    expect(vault.list('usr_tom')).toEqual([]);
    expect(vault.visibleTo(mias.id, OWNER_ID)).toBe(false);
    expect(vault.visibleTo('sec_unknown', OWNER_ID)).toBe(false);
    expect(vault.visibleTo(mias.id, 'usr_mia')).toBe(true);
    expect(ours).toMatchObject({ hint: '…1234', version: 1, scope: 'workspace', usages: [] });
    // Two of the three values contain this word, so finding it would mean that a value was stored
    // in plain text.
    expect(JSON.stringify(store.db.prepare('SELECT * FROM secret_versions').all())).not.toContain(
      'geheimnis',
    );
  });

  it('does not list the passwords of web logins', () => {
    const login = vault.create({
      key: 'WEB_LOGIN_1',
      value: 'passwort1234',
      owner: 'usr_mia',
      hideHint: true,
    });
    // Mia owns this secret, yet she sees it neither in the list nor by id: for web logins,
    // ownership is not enough.
    vault.bind(login.id, { type: 'system', id: 'web-login:wlo_1' }, 'password');
    expect(login.hint).toBe('…');
    expect(vault.list('usr_mia')).toEqual([]);
    expect(vault.visibleTo(login.id, 'usr_mia')).toBe(false);
  });
});

describe('versions', () => {
  it('keeps all old versions, or as many as `keep` says', () => {
    const { id } = vault.create({ key: 'TOKEN', value: 'wert-1' });
    for (const n of [2, 3, 4, 5]) vault.setValue(id, `wert-${n}`);
    expect(vault.resolve(id, BY, 2)).toBe('wert-2');

    // With `keep: 3`, version 6 passes 6 - 3 = 3 as the limit, so versions up to 3 lose their
    // value and 4 to 6 stay readable.
    const info = vault.setValue(id, 'wert-6', 'system', { keep: 3, silent: true });
    expect(info.version).toBe(6);
    expect([3, 4, 5, 6, 'latest' as const].map((version) => vault.resolve(id, BY, version))).toEqual([
      null,
      'wert-4',
      'wert-5',
      'wert-6',
      'wert-6',
    ]);
    // Versions 2 to 5 give four entries. The silent change to version 6 adds none, and creation is
    // audited under another action.
    expect(audited('secret.rotated')).toHaveLength(4);
  });

  it('refuses a second secret with the same key until the first one is deleted', () => {
    const first = vault.create({ key: 'token', value: 'wert-1' });
    // `token` was normalised to TOKEN when it was created, so the two keys collide.
    expect(() => vault.create({ key: 'TOKEN', value: 'wert-2' })).toThrow('Es gibt schon ein Secret TOKEN.');
    vault.delete(first.id);
    expect(vault.create({ key: 'TOKEN', value: 'wert-2' }).id).not.toBe(first.id);

    // The deleted secret's id remains known to the log: the failed read is recorded as `missing`,
    // with the agent from `BY`.
    expect(vault.resolve(first.id, BY)).toBeNull();
    expect(vault.accesses(first.id)[0]).toMatchObject({
      result: 'missing',
      error: 'Secret existiert nicht (mehr)',
      agentId: 'agt_1',
    });
    expect(vault.peek(first.id)).toBeNull();
    expect(() => vault.setValue(first.id, 'neu')).toThrow(expect.objectContaining({ status: 404 }));
  });

  it('refuses to delete a secret in use, and names its users', () => {
    const { id } = vault.create({ key: 'TOKEN', value: 'wert-1' });
    const linear = connection('Linear');
    vault.bind(id, linear, 'header.Authorization');
    // A binding that is not required blocks deletion just like a required one.
    vault.bind(id, { type: 'system', id: 'claude-login' }, 'env.TOKEN', { required: false });
    expect(() => vault.delete(id)).toThrow('Wird noch verwendet: Linear, Claude-Login. Erst dort entfernen.');
    expect(vault.get(id)?.usages.map((usage) => usage.path)).toEqual(['header.Authorization', 'env.TOKEN']);
  });

  it('deletes all secrets of a removed person, even bound ones', () => {
    const mias = vault.create({ key: 'TOKEN', value: 'wert-mia', owner: 'usr_mia' });
    vault.bind(mias.id, connection('Linear'), 'env.TOKEN');
    const ours = vault.create({ key: 'TOKEN', value: 'wert-uns' });
    // Unlike `delete`, this unbinds each secret first, so the connection does not stop it. The
    // second call finds nothing and returns before the audit, which is why one entry is expected
    // below.
    expect(vault.removeOwner('usr_mia')).toBe(1);
    expect(vault.removeOwner('usr_mia')).toBe(0);
    expect(vault.resolve(mias.id, BY)).toBeNull();
    expect(vault.resolve(ours.id, BY)).toBe('wert-uns');
    expect(audited('secret.deleted')).toEqual([{ owner: 'usr_mia', count: 1 }]);
  });
});

describe('access log', () => {
  it('records each use, including the reuse of a value that a consumer already holds', () => {
    const { id } = vault.create({ key: 'TOKEN', value: 'wert-1' });
    vault.resolve(id, { ...BY, path: 'env.TOKEN', taskId: 'tsk_1' });
    vault.usage(id, BY);
    // An unknown id leaves no entry, whereas `logAccess` below records a refusal even without a
    // secret.
    vault.usage('sec_unknown', BY);
    vault.logAccess(
      null,
      { consumerType: 'system', consumerId: 'web-login', userId: 'usr_mia' },
      'no-access',
    );
    // Newest first: the reuse without a task comes before the read for `tsk_1`.
    expect(vault.accesses(id).map(({ result, taskId }) => [result, taskId])).toEqual([
      ['ok', null],
      ['ok', 'tsk_1'],
    ]);
    expect(vault.accesses(null, 1)).toMatchObject([
      { secretId: null, result: 'no-access', userId: 'usr_mia' },
    ]);
    expect(vault.get(id)?.lastUsed).not.toBeNull();
  });

  it('reports a value encrypted with another master key, and does not mask it', () => {
    const { id } = vault.create({ key: 'TOKEN', value: 'wert-1' });
    // Shares the database but has another master key, so it can read OTHER, which it encrypts
    // itself, but not TOKEN.
    const moved = openVault();
    moved.create({ key: 'OTHER', value: 'wert-2' });
    expect(moved.resolve(id, BY)).toBeNull();
    expect(moved.peek(id)).toBeNull();
    expect(moved.plainValues(null)).toEqual(['wert-2']);
    // The newest entry is still the one from `resolve`, because neither `peek` nor `plainValues`
    // records anything.
    expect(moved.accesses(id)[0]).toMatchObject({
      result: 'error',
      error: 'Secret wurde mit einem anderen Master-Key verschlüsselt.',
    });
  });

  it('returns no value when the access cannot be recorded', () => {
    const log = vi.spyOn(console, 'error').mockImplementation(() => {});
    onTestFinished(() => log.mockRestore());
    const { id } = vault.create({ key: 'TOKEN', value: 'wert-1' });
    // Makes every insert into the access log fail. The value itself can still be decrypted, but
    // recording its use throws, and `resolve` turns that into null.
    store.db.exec(
      "CREATE TRIGGER full BEFORE INSERT ON secret_accesses BEGIN SELECT RAISE(ABORT, 'voll'); END",
    );
    expect(vault.resolve(id, BY)).toBeNull();
  });
});

describe('system values', () => {
  it('updates an existing workspace secret with the same key instead of creating a second one', () => {
    const own = vault.create({ key: 'OPENAI_API_KEY', value: 'alter-wert' });
    // The target has no binding yet, so the secret is found by its key. No connection uses it, so
    // it gets version 2 and is bound to `speech`.
    vault.setSystem('speech', 'OPENAI_API_KEY', 'neuer-wert', 'OpenAI-API-Key (Sprache)');
    expect(vault.systemResolve('speech', 'OPENAI_API_KEY')).toBe('neuer-wert');
    expect(vault.list(OWNER_ID)).toMatchObject([{ id: own.id, version: 2 }]);
    expect(vault.accesses(own.id)).toMatchObject([{ consumerId: 'speech', path: 'env.OPENAI_API_KEY' }]);
  });

  it('leaves a secret alone that a connection uses', () => {
    const own = vault.create({ key: 'OPENAI_API_KEY', value: 'der App' });
    vault.bind(own.id, { type: 'connection', id: 'app_1' }, 'env.OPENAI_API_KEY');
    vault.setSystem('speech', 'OPENAI_API_KEY', 'der Sprache');
    // The first call created a separate secret under a free key and bound it. This one follows
    // that binding and changes its value, so the total stays at two.
    vault.setSystem('speech', 'OPENAI_API_KEY', 'der Sprache, neu');
    expect([vault.peek(own.id), vault.systemResolve('speech', 'OPENAI_API_KEY')]).toEqual([
      'der App',
      'der Sprache, neu',
    ]);
    expect(vault.list(OWNER_ID)).toHaveLength(2);
  });

  it('deletes a value shared by two targets only when the last one stops using it', () => {
    vault.setSystem('speech', 'OPENAI_API_KEY', 'gemeinsam');
    vault.setSystem('voice:openai', 'OPENAI_API_KEY', 'gemeinsam');
    // Removes the binding of `speech`, but the secret stays because `voice:openai` is still bound
    // to it.
    vault.setSystem('speech', 'OPENAI_API_KEY', null);
    expect(vault.systemSet('speech', 'OPENAI_API_KEY')).toBe(false);
    expect(vault.systemResolve('voice:openai', 'OPENAI_API_KEY')).toBe('gemeinsam');

    vault.setSystem('voice:openai', 'OPENAI_API_KEY', null);
    expect(vault.list(OWNER_ID)).toEqual([]);
    // Removing a value that is no longer set must do nothing and not throw.
    vault.setSystem('voice:openai', 'OPENAI_API_KEY', null);
  });

  it('removes only the value of the given key from a target with several', () => {
    vault.setSystem('speech', 'OPENAI_API_KEY', 'eins');
    vault.setSystem('speech', 'SECOND_KEY', 'zwei');
    // The key is part of the binding's path, so the binding for SECOND_KEY is not touched.
    vault.setSystem('speech', 'OPENAI_API_KEY', null);
    expect(vault.systemSet('speech', 'OPENAI_API_KEY')).toBe(false);
    expect(vault.systemResolve('speech', 'SECOND_KEY')).toBe('zwei');
  });

  it('stores a separate deploy key for each project', () => {
    const set = (project: string, value: string) =>
      vault.setSystem(`project-git:${project}`, 'DEPLOY_KEY', value);
    const get = (project: string) => vault.systemResolve(`project-git:${project}`, 'DEPLOY_KEY');
    // A deploy key is not looked up by its plain key, so this workspace secret keeps its value
    // although its key matches.
    const byHand = vault.create({ key: 'DEPLOY_KEY', value: 'von Hand' });
    set('prj_a', 'schlüssel a');
    set('prj_b', 'schlüssel b');
    set('prj_a', 'schlüssel a, neu');
    expect([get('prj_a'), get('prj_b'), vault.peek(byHand.id)]).toEqual([
      'schlüssel a, neu',
      'schlüssel b',
      'von Hand',
    ]);
    // The project's id becomes part of the key: `DEPLOY_KEY_prj_a` is normalised to this form. The
    // second `set` for the project raised the version to 2.
    expect(vault.perKey('DEPLOY_KEY_PRJ_A')?.version).toBe(2);

    // Earlier versions let two projects share one secret.
    vault.bind(byHand.id, { type: 'system', id: 'project-git:prj_a' }, 'env.DEPLOY_KEY');
    vault.bind(byHand.id, { type: 'system', id: 'project-git:prj_b' }, 'env.DEPLOY_KEY');
    // The shared secret also serves `prj_a`, so `prj_b` gets a new one instead of overwriting it.
    // DEPLOY_KEY_PRJ_B is still taken by the earlier secret, so another free key is used.
    set('prj_b', 'wieder eigener');
    expect([get('prj_a'), get('prj_b')]).toEqual(['von Hand', 'wieder eigener']);
  });

  it('finds the key that earlier versions bound to the target "sprache"', () => {
    const { id } = vault.create({ key: 'OPENAI_API_KEY', value: 'sprachschlüssel' });
    vault.bind(id, { type: 'system', id: 'sprache' }, 'env.OPENAI_API_KEY');
    // The target is renamed in the constructor, so a second vault has to be opened on the same
    // database. Its different master key doesn't matter, as `systemSet` looks only for the
    // binding.
    expect(openVault().systemSet('speech', 'OPENAI_API_KEY')).toBe(true);
  });
});
