/*
 * Runs whole imports against a temporary data folder and checks what is left on disk, in the
 * database and in the marker. Tests put a marker and a package into `import-pending`, call
 * applyPendingImport as a starting server would, and compare the outcome with a snapshot of the
 * folder or with rows of the restored database. Interrupted runs are imitated by aborting, by
 * writing an earlier marker back or by blocking the marker file. The last two tests cover one-time
 * codes and the relocation of stored paths, which need no package.
 */
import { mkdirSync, mkdtempSync, readdirSync, rmSync, writeFileSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import Database from 'better-sqlite3';
import { afterEach, beforeEach, expect, test } from 'vitest';
import { testStore } from '#db/store/testing.ts';
import { metadataPart, writePackage } from '../package/testing.ts';
import {
  applyPendingImport,
  consumeImportCode,
  createImportCode,
  lastImport,
  returningDevices,
  verifyImportCode,
} from './index.ts';
import { type ImportMarker, readMarker, writeMarker } from './marker.ts';
import { relocateStoredPaths } from './stored-paths.ts';
import { filesIn, newDatabase, newMasterKey, packageWith, writeFiles } from './testing.ts';

/**
 * Each test gets a fresh folder here, and the helpers below read the variable when they are
 * called, so they must not run before `beforeEach`.
 */
let dataDir = '';
beforeEach(() => {
  dataDir = mkdtempSync(join(tmpdir(), 'norv-import-'));
});
afterEach(() => rmSync(dataDir, { recursive: true }));

/**
 * Base for all markers. The device name has 90 characters, more than the 80 that the first test
 * expects to be stored.
 */
const MARKER: ImportMarker = {
  id: 'imp_1',
  at: '2026-03-01T08:00:00.000Z',
  sha256: '',
  packageVersion: '0.1.0',
  withKey: false,
  device: { name: 'n'.repeat(90), platform: 'mac', pubkey: null, tokenHash: 'new' },
  by: 'dev_1',
  state: 'staged',
};

/** The size of a page in SQLite's files. */
const PAGE_BYTES = 4096;

/**
 * The marker names no package file, so the package has to lie at exactly this path to be found.
 */
function stage(files: Record<string, string | Buffer>): void {
  writeMarker(dataDir, MARKER);
  const parts = Object.entries(files).map(([name, content]) => ({ name, content }));
  writePackage(join(dataDir, 'import-pending/package.tar.gz'), [...parts, metadataPart()]);
}

test('the device that sent the package is paired with the new data, and all devices in it are revoked', async () => {
  const store = testStore();
  store.db
    .prepare(
      "INSERT INTO devices (id, workspace_id, name, platform, token_hash, created) VALUES ('d', 'w', 'Alt', 'ios', 'old', '')",
    )
    .run();
  stage({
    'norv.db': store.db.serialize(),
    'relay/x': 'foreign',
    'secrets.env': 'foreign',
    'norvd.lock': 'foreign',
    'node/roots.json': 'foreign',
  });
  // `norvd.lock.1.tmp` is not in the package and must survive anyway, while `secrets.env` is only
  // in the package and must not appear. The names are sorted because the comparison below depends
  // on their order.
  const kept = ['node/roots.json', 'norvd.lock', 'norvd.lock.1.tmp', 'relay/x'];
  writeFiles(dataDir, Object.fromEntries(kept.map((name) => [name, 'own'])));
  const log: string[] = [];
  expect(await applyPendingImport(dataDir, (line) => log.push(line))).toBe('applied');

  const db = new Database(join(dataDir, 'norv.db'));
  expect(
    db.prepare('SELECT token_hash, revoked IS NULL AS valid, length(name) AS length FROM devices').all(),
  ).toEqual([
    { token_hash: 'old', valid: 0, length: 3 },
    { token_hash: 'new', valid: 1, length: 80 },
  ]);
  expect(db.prepare("SELECT actor FROM audit WHERE action = 'data.import_applied'").all()).toHaveLength(1);
  db.close();
  const own = filesIn(dataDir, ['norv.db', 'import-pending']);
  expect(Object.keys(own)).toEqual(kept);
  // A single distinct value means that every kept file still says 'own' and none took over
  // 'foreign'.
  expect(new Set(Object.values(own)).size).toBe(1);
  expect(log).toEqual([
    'Datenimport imp_1: spiele Paket ein…',
    expect.stringMatching(/eingespielt\. Vorheriger Stand: /),
  ]);
});

test('an import on the command line keeps out whoever was revoked, but not a computer that was paired again', async () => {
  type Row = [id: string, pubkey: string | null, revoked: string | null];
  const databaseWith = (rows: Row[]) => {
    const { db } = testStore();
    const add = db.prepare(
      "INSERT INTO devices (id, workspace_id, name, platform, token_hash, created, push_token, pubkey, revoked) VALUES (?, 'w', 'Gerät', 'ios', ?, '', 'push', ?, ?)",
    );
    // The id also serves as the token hash, which gives each row a different one.
    for (const [id, ...rest] of rows) add.run(id, id, ...rest);
    return db.serialize();
  };
  // All devices but `old` are active in the backup, so whatever else ends up revoked was revoked
  // because of the replaced state.
  const saved = databaseWith([
    ['phone', 'k1', null],
    ['browser', null, null],
    ['computer', 'k2', null],
    ['tablet', 'k3', null],
    ['old', null, 'long ago'],
    ['unknown', null, null],
  ]);
  // `phone` and `browser` are revoked under their own ids, and `browser` has no key to match by.
  // `tablet` is known only through its key k3, under another id. `computer` was revoked too, but
  // k2 is valid again as `computer2`, so it may stay. `unknown` is missing here, so nothing speaks
  // against it.
  const present = databaseWith([
    ['phone', 'k1', 'today'],
    ['browser', null, 'today'],
    ['computer', 'k2', 'today'],
    ['computer2', 'k2', null],
    ['tablet-of-another-installation', 'k3', 'today'],
    ['old', null, 'long ago'],
  ]);
  const file = join(dataDir, 'import-pending/saved.tar.gz');
  /** Restores the saved data over each of these states in turn. */
  const restore = async (...states: (string | Buffer)[]) => {
    for (const [hour, former] of states.entries()) {
      writeMarker(dataDir, { ...MARKER, device: null, by: 'cli', packageFile: file });
      packageWith(file, { 'norv.db': saved });
      // Overwrites what the previous round restored. With two states, the second import therefore
      // archives the empty database, and the revocations are found only in the archive of the
      // first.
      writeFileSync(join(dataDir, 'norv.db'), former);
      const now = new Date(Date.UTC(2026, 0, 5, hour));
      expect(await applyPendingImport(dataDir, () => {}, now)).toBe('applied');
    }
    const archive = lastImport(dataDir)?.archive ?? '';
    expect(readdirSync(archive)).toContain('norv.db');
    const db = new Database(join(dataDir, 'norv.db'));
    const active = db.prepare('SELECT id FROM devices WHERE revoked IS NULL ORDER BY id').pluck().all();
    const pushed = db.prepare('SELECT count(push_token) FROM devices').pluck().get();
    db.close();
    // Has to read the archive before the next line deletes it. The deletion keeps the states of
    // one call from influencing the next.
    const returning = returningDevices(dataDir, archive).map(({ id }) => id);
    rmSync(join(dataDir, 'archive'), { recursive: true });
    return { active, pushed, returning: returning.sort() };
  };
  // The count skips nulls: of six push tokens three are left, as `phone`, `browser` and `tablet`
  // are newly revoked.
  expect(await restore(present)).toEqual({
    active: ['computer', 'unknown'],
    pushed: 3,
    returning: ['unknown'],
  });
  // The replaced state comes from a backup that is older than all of these devices, which somebody has tried first.
  expect(await restore(present, databaseWith([]))).toMatchObject({ active: ['computer', 'unknown'] });
  const all = ['browser', 'computer', 'phone', 'tablet', 'unknown'];
  // An unreadable former database yields no revocations, so all five devices that were active in
  // the backup come back. `old` stays out because the backup itself has it revoked.
  expect(await restore('damaged')).toEqual({ active: all, pushed: 6, returning: all });
});

test('an interruption on the command line restores the previous state', async () => {
  writeFiles(dataDir, { 'norv.db': 'old', 'agents/a': 'x' });
  const before = filesIn(dataDir);
  const file = join(dataDir, 'import-pending/saved.tar.gz');
  const interruption = new AbortController();
  writeMarker(dataDir, { ...MARKER, device: null, by: 'cli', packageFile: file });
  packageWith(file, { 'norv.db': newDatabase() });
  const outcome = applyPendingImport(dataDir, () => {}, new Date(0), interruption.signal);
  // The call above has run only up to its first await, so the abort reaches an import that has
  // begun but not finished.
  interruption.abort();
  expect(await outcome).toBe('failed');
  expect(filesIn(dataDir, ['import-pending'])).toEqual(before);
  expect(lastImport(dataDir)?.error).toBe('Abgebrochen. Es wurde nichts eingespielt.');
});

// The first column is both the test's title and the exact message expected in the marker and in
// the last import. The last row overwrites bytes 36864 to 40959, the tenth page, and leaves the
// file header intact, so a check of the header alone would let it pass.
test.each<[error: string, files: Record<string, string | Buffer>]>([
  ['Paket ohne Workspace', { 'norv.db': testStoreWithoutWorkspace() }],
  [
    'master.key hat nicht das erwartete Format (32 Byte, base64 oder hex)',
    { 'norv.db': newDatabase(), 'master.key': 'x' },
  ],
  ['Das ist kein Norvd-Paket (norv.db fehlt).', { a: 'x' }],
  ['norv.db im Paket ist beschädigt oder nicht von Norvd', { 'norv.db': 'x' }],
  ['norv.db im Paket ist beschädigt oder nicht von Norvd', { 'norv.db': '' }],
  [
    'norv.db im Paket ist beschädigt oder nicht von Norvd',
    { 'norv.db': newDatabase().fill('x', 9 * PAGE_BYTES, 10 * PAGE_BYTES) },
  ],
])('the previous state comes back: %s', async (error, files) => {
  writeFiles(dataDir, { 'norv.db': 'old', 'master.key': newMasterKey(), 'agents/a': 'x' });
  const before = filesIn(dataDir);
  stage(files);
  expect(await applyPendingImport(dataDir)).toBe('failed');
  expect(filesIn(dataDir, ['import-pending', 'archive'])).toEqual(before);
  expect(lastImport(dataDir)).toMatchObject({ id: 'imp_1', error, archive: null });
  expect(readMarker(dataDir)).toMatchObject({ error });
  // The package is gone, but the marker stays with its error. That error is what makes the next
  // call return 'none'.
  expect(readdirSync(join(dataDir, 'import-pending')).sort()).toEqual(['last.json', 'marker.json']);
  // A failed import is not tried again.
  expect(await applyPendingImport(dataDir)).toBe('none');
});

test('a package named on the command line is not applied by a later start if the command was killed while reading it', async () => {
  const file = join(dataDir, 'import-pending/saved.tar.gz');
  writeMarker(dataDir, { ...MARKER, device: null, by: 'cli', packageFile: file });
  packageWith(file, { 'norv.db': newDatabase() });
  const applied = applyPendingImport(dataDir, () => {}, new Date(0));
  // Reads the marker without awaiting the import, and so gets the state that a kill during reading
  // would leave on disk.
  const whileReading = readMarker(dataDir);
  expect(await applied).toBe('applied');

  // Putting that marker back imitates the kill. The next call has no command line behind it and
  // must give up instead of importing.
  if (whileReading) writeMarker(dataDir, whileReading);
  expect(await applyPendingImport(dataDir)).toBe('failed');
});

test('after a failed rollback no start changes the folder until the marker is removed', async () => {
  stage({ 'norv.db': newDatabase() });
  const archive = join(dataDir, 'archive/before-import-1');
  writeMarker(dataDir, {
    ...MARKER,
    error: 'x',
    rollbackFailed: true,
    swap: { archive, phase: 'in', incoming: [], staging: '' },
  });
  // The snapshot leaves nothing out, so even a rewritten marker in `import-pending` would fail the
  // comparison.
  const before = filesIn(dataDir);
  const log: string[] = [];
  expect(await applyPendingImport(dataDir, (line) => log.push(line))).toBe('fatal');
  expect(log).toEqual([expect.stringMatching(`^D602: .* Vorheriger Stand: ${archive}\\. `)]);
  expect(filesIn(dataDir)).toEqual(before);
});

test('a rollback that cannot record its progress continues at the next start', async () => {
  stage({ 'norv.db': newDatabase() });
  const archive = join(dataDir, 'archive/before-import-1');
  writeFiles(archive, { 'norv.db': 'old' });
  // `as const` keeps the phase from widening to string, which the marker's type would not accept.
  const swap = {
    archive,
    phase: 'out' as const,
    incoming: [],
    staging: join(dataDir, 'import-pending/unpacked-1'),
  };
  writeMarker(dataDir, { ...MARKER, state: 'applying', swap });
  // A folder with the name of the marker's temporary file prevents writing the marker.
  const obstacle = join(dataDir, 'import-pending/marker.json.neu');
  mkdirSync(obstacle);
  writeFileSync(join(obstacle, 'x'), '');
  // The rollback stops without a final result, and the old marker still describes the swap. Once
  // the obstacle is gone, the second call continues from there and ends as 'failed', the normal
  // result of a completed rollback.
  expect(await applyPendingImport(dataDir)).toBe('interrupted');
  rmSync(obstacle, { recursive: true });
  expect(await applyPendingImport(dataDir)).toBe('failed');
  expect(filesIn(dataDir, ['import-pending'])).toMatchObject({ 'norv.db': expect.any(String) });
  expect(readdirSync(dataDir)).not.toContain('backups');
});

test('a one-time code stays valid after four wrong attempts and during a slow upload, but not after five or too late', () => {
  const now = new Date('2026-03-01T08:00:00Z');
  const later = new Date('2026-03-01T08:15:00Z');
  const wrong = (times: number) => {
    for (let i = 0; i < times; i++) expect(verifyImportCode(dataDir, 'XXXX', now)).toBe(false);
  };
  const { code, until } = createImportCode(dataDir, now);
  expect(until).toBe(later.toISOString());
  wrong(4);
  // Case and separators don't matter, because both sides are normalized before hashing. The four
  // wrong attempts have raised the counter to 4, one below the limit.
  expect(verifyImportCode(dataDir, code.toLowerCase().replaceAll('-', ' '), now)).toBe(true);
  // Consuming deletes the record, so the same code fails the second time.
  expect([consumeImportCode(dataDir, code), consumeImportCode(dataDir, code)]).toEqual([true, false]);

  const { code: second } = createImportCode(dataDir, now);
  // A new code starts again at 0 attempts. The fifth wrong one makes 4 + 1 = 5, which deletes the
  // record, and then even the right code is refused.
  wrong(5);
  expect(verifyImportCode(dataDir, second, now)).toBe(false);

  const { code: third } = createImportCode(dataDir, now);
  // `later` equals the end of validity to the millisecond. The code must end strictly after the
  // current time, so it has already expired at 08:15:00, and the check removes its file.
  expect(verifyImportCode(dataDir, third, later)).toBe(false);
  expect(readdirSync(dataDir)).toEqual([]);
});

test('stored paths follow a moved data folder, even if the database does not say where it was', () => {
  const store = testStore();
  const add = (id: string, path: string) =>
    store.db
      .prepare(
        "INSERT INTO attachments (id, chat_id, name, mime, size, kind, path, created) VALUES (?, 'c', 'n', 'm', 1, 'file', ?, '')",
      )
      .run(id, path);
  // Lets the rows name a chat that this test never creates.
  store.db.pragma('foreign_keys = OFF');
  // `arbeit` occurs twice, as a user's folder and inside the data folder, and only the second may
  // become `work`. This attachment has no file in the new folder, yet its path has to move like
  // that of `att_1`, whose file exists.
  add('gone', '/Users/arbeit/x/.norv/arbeit/ada/anhaenge/att_0/gone.txt');
  add('found', '/Users/arbeit/x/.norv/arbeit/ada/anhaenge/att_1/plan.txt');
  add('elsewhere', '/Users/other/plan.txt');
  writeFiles(dataDir, { 'work/ada/attachments/att_1/plan.txt': 'x' });
  const paths = () => store.db.prepare('SELECT path FROM attachments ORDER BY rowid').pluck().all();
  relocateStoredPaths(store, dataDir);
  const inside = ['work/ada/attachments/att_0/gone.txt', 'work/ada/attachments/att_1/plan.txt'];
  expect(paths()).toEqual([...inside.map((path) => join(dataDir, path)), '/Users/other/plan.txt']);
  // The second move starts from paths that already have the new folder names, and the test puts no
  // files at the target.
  relocateStoredPaths(store, '/srv/norv');
  expect(paths()).toEqual([...inside.map((path) => join('/srv/norv', path)), '/Users/other/plan.txt']);
});

/**
 * A function declaration, because the table of `test.each` calls it while the module loads, before
 * this point is reached. Foreign keys are off so that rows pointing to the workspace neither block
 * the deletion nor vanish with it.
 */
function testStoreWithoutWorkspace(): Buffer {
  const { db } = testStore();
  db.pragma('foreign_keys = OFF');
  db.exec('DELETE FROM workspaces');
  return db.serialize();
}
