/*
 * Checks what opening a database file does to files of earlier versions. A test typically writes a
 * file at some version with `writeOldDb`, fills it with rows, opens it through `openDb` and
 * compares the result. Opening runs the migrations up to the newest one, not just the one in the
 * test's title, so expected rows also reflect what later migrations do to them. Many tests call
 * `openInterrupted` first, to prove that a migration killed before its commit can run again from
 * the same data. `folder`, `path` and `backup` are set anew for each test.
 */
import { existsSync, mkdtempSync, readdirSync, readFileSync, rmSync, writeFileSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import Database from 'better-sqlite3';
import { afterEach, beforeEach, expect, test, vi } from 'vitest';
import { MIGRATIONS } from './migrations/index.ts';
import { type DB, openDb } from './open.ts';
import { writeOldDb } from './testing.ts';

let folder: string;
let path: string;
let backup: string;
beforeEach(() => {
  folder = mkdtempSync(join(tmpdir(), 'norv-db-'));
  // Nothing here creates the subfolder `data`. The first test opens this path directly, so
  // `openDb` has to create it.
  path = join(folder, 'data', 'norv.db');
  // The suffix names migration 31, not the version that the file had. A file that starts at
  // version 20 gets the same backup name as one that starts at 30.
  backup = `${path}.pre-31.bak`;
  vi.spyOn(console, 'log').mockReturnValue();
});
afterEach(() => {
  // This also takes the replaced `exec` off the prototype if `openInterrupted` fails before its
  // own restore. Otherwise the next tests could not commit.
  vi.restoreAllMocks();
  rmSync(folder, { recursive: true });
});

/** Opens the file as a start does, including migrations, and closes it after reading. */
const opened = <T>(read: (db: DB) => T) => closing(openDb(path), read);
/** Reads a file without migrating it. */
const asFound = <T>(file: string, read: (db: DB) => T) => closing(new Database(file), read);
/**
 * Closes the database even if an expectation inside `read` throws, so that the folder can be
 * removed and the file opened again. The connection is gone when this returns, so `read` must
 * return finished values such as rows, not a statement.
 */
function closing<T>(db: DB, read: (db: DB) => T): T {
  try {
    return read(db);
  } finally {
    db.close();
  }
}

/** Starts to migrate the file, and is killed before the commit. */
function openInterrupted(): void {
  // The real method is kept before the spy replaces it, because the replacement passes all other
  // statements on to it. The replacement is a `function`, not an arrow function, since it needs
  // the connection as `this`.
  const original = Database.prototype.exec;
  const exec = vi.spyOn(Database.prototype, 'exec').mockImplementation(function (this: DB, sql: string) {
    // This works only as long as `openDb` commits through `exec` with exactly this text. If it
    // committed in another way, nothing would be thrown and the expectation below would fail, so
    // the tests cannot pass without an interruption.
    if (sql === 'COMMIT') throw new Error('killed');
    return original.call(this, sql);
  });
  expect(() => openDb(path)).toThrow('killed');
  // The next start has to be able to commit, so the real method must be back before it.
  exec.mockRestore();
}

/**
 * Returns a function of the database, so that a query can be handed to `opened` or `asFound`
 * directly. `raw()` makes the row an array in the order of the selected columns.
 */
const first = (sql: string) => (db: DB) => db.prepare(sql).raw().get();
/**
 * If the highest version and the number of rows both equal the number of migrations, no migration
 * is missing from the table.
 */
const lastVersion = first('SELECT max(version), count(*) FROM _migrations');

test('a new database counts as fully migrated, and no backup is written', () => {
  const all = [MIGRATIONS.length, MIGRATIONS.length];
  expect(opened(lastVersion)).toEqual(all);
  // The second start finds a complete version table and must not add to it.
  expect(opened(lastVersion)).toEqual(all);
  // Comparing the whole folder also rules out a leftover temporary copy or journal.
  expect(readdirSync(join(folder, 'data'))).toEqual(['norv.db']);
});

/**
 * Rows for files from before migration 31, when tables and columns had German names. Tests use
 * them at versions 14, 18, 20 and 30, so the listed columns must exist in all of these. Adding a
 * column here that came later than version 14 would break the test of version 15. The chat and the
 * run share the session 'ses_1' on purpose, because migrating treats the two references
 * differently.
 */
const GERMAN_ROWS = `
  INSERT INTO workspaces VALUES ('ws_1', 'Privat');
  INSERT INTO agents (id, workspace_id, name, rolle, farbe, erstellt) VALUES ('agt_1', 'ws_1', 'Ada', '', '', '');
  INSERT INTO chats (id, workspace_id, typ, titel, session_ref, erstellt, aktualisiert)
    VALUES ('chat_1', 'ws_1', 'direkt', 'Ada', 'ses_1', '', '');
  INSERT INTO messages (id, chat_id, autor, text, erstellt) VALUES ('msg_1', 'chat_1', 'mensch', 'Hallo', '1');
  INSERT INTO runs (id, art, runtime, status, session_ref, start) VALUES ('run_1', 'kurz', '', 'läuft', 'ses_1', '');
`;

test('migrating a file of an old release keeps its rows under English names, and backs up the old file', () => {
  writeOldDb(path, 20, (db) =>
    db.exec(`${GERMAN_ROWS}
      INSERT INTO audit VALUES ('aud_1', 'mensch', 'Rechner.klick', NULL, '1', NULL),
        ('aud_2', 'agt_1', 'geraet.gekoppelt', NULL, '2', '{"einrichtung":true,"erste":false,"plattform":"ios"}'),
        ('aud_3', 'extern', 'eigenes.wort', NULL, '3', '{"erste":1}');
      INSERT INTO chunks (rowid, id, workspace_id, quelle_typ, quelle_id, kopf, text, hash, zeit)
        VALUES (7, 'chk_1', 'ws_1', 'erinnerung', 'fct_1', 'Küche', 'Spülmaschine', 'h', '');
    `),
  );

  opened((db) => {
    const row = (sql: string) => first(sql)(db);
    expect(lastVersion(db)).toEqual([MIGRATIONS.length, MIGRATIONS.length]);
    // The row was inserted without these three columns, so this covers values that came from
    // defaults or migrations, not from the insert.
    expect(row('SELECT status, created_by, effort FROM agents')).toEqual(['sleeping', 'human', 'medium']);
    // The chat loses its session reference, while the run below keeps the same one. The topic
    // stays null although the chat has a message, because the file starts at version 20, after the
    // migration that takes topics from messages.
    expect(row('SELECT type, session_ref, topic FROM chats')).toEqual(['direct', null, null]);
    expect(row('SELECT author, status, text FROM messages')).toEqual(['human', 'done', 'Hallo']);
    expect(row('SELECT kind, status, session_ref FROM runs')).toEqual(['short', 'running', 'ses_1']);
    // The first action shows that a known area is translated even if the rest of the name is not:
    // 'Rechner.klick' becomes 'computer_use.klick'. The third has an unknown action, so its data
    // stay as they are: 'erste' remains there, but becomes 'first' in the data of the second row.
    expect(db.prepare('SELECT actor, action, data FROM audit').raw().all()).toEqual([
      ['human', 'computer_use.klick', null],
      ['agt_1', 'device.paired', '{"setup":true,"first":false,"platform":"ios"}'],
      ['external', 'eigenes.wort', '{"erste":1}'],
    ]);
    // The search goes through the renamed column and finds 'Küche' without its umlaut. The result
    // must be 7, the rowid of the old row, because the search index refers to chunks by rowid. Had
    // the rows been numbered anew, hits would point to the wrong chunks.
    expect(row("SELECT rowid FROM chunks_fts WHERE chunks_fts MATCH 'heading:kuche'")).toEqual([7]);
    expect(row("SELECT rowid, source_type FROM chunks WHERE id = 'chk_1'")).toEqual([7, 'memory_entry']);
  });
  // The backup is read without `openDb`, which would migrate it. It still has version 20 and
  // German names, so it was copied before the first pending migration ran, not just before 31.
  asFound(backup, (db) => {
    // With a single `max()`, SQLite takes the plain column `zeit` from the row that holds the
    // maximum.
    expect(first('SELECT max(version), zeit FROM _migrationen')(db)).toEqual([
      20,
      '2025-01-01T00:00:00.000Z',
    ]);
    expect(first('SELECT typ, session_ref FROM chats')(db)).toEqual(['direkt', 'ses_1']);
    expect(first('SELECT rowid FROM chunks')(db)).toEqual([7]);
  });
});

test('a failed migration leaves the file unchanged, and the next start repeats it', () => {
  // The trigger aborts when version 31 is entered in the version table. By then the work of that
  // migration is done, so this shows that all of it is rolled back, not just its last statement.
  writeOldDb(path, 30, (db) =>
    db.exec(`${GERMAN_ROWS}
      UPDATE messages SET karte = '{"typ":"auftrag"}';
      CREATE TRIGGER last_statement BEFORE INSERT ON _migrationen WHEN new.version = 31
        BEGIN SELECT RAISE(ABORT, 'power cut'); END;
    `),
  );
  // A copy that was cut short must neither stop the next attempt nor be taken for the backup. The
  // check below expects it to be gone even though the migration itself fails.
  writeFileSync(`${backup}.tmp`, 'half a copy of an earlier attempt');
  expect(() => openDb(path)).toThrow('power cut');

  const copy = readFileSync(backup);
  expect(existsSync(`${backup}.tmp`)).toBe(false);
  asFound(path, (db) => {
    // The version table has its English name already, while `chats` still has `typ`. So that table
    // is renamed ahead of migration 31, and the new name outlives the rollback. SQLite moves a
    // trigger along with a renamed table, which is why it still fires.
    expect(first('SELECT max(version) FROM _migrations')(db)).toEqual([30]);
    // Each of the two tables has one row, so the join without a condition yields exactly one.
    expect(first('SELECT typ, karte FROM chats, messages')(db)).toEqual(['direkt', '{"typ":"auftrag"}']);
    // Without this the next start would be aborted in the same way.
    db.exec('DROP TRIGGER last_statement');
  });

  expect(opened(first('SELECT type, card FROM chats, messages'))).toEqual(['direct', '{"type":"task"}']);
  // The second start finds a backup and must leave it alone byte for byte, rather than replace it
  // with a copy of the file as the failed attempt left it.
  expect(readFileSync(backup).equals(copy)).toBe(true);
});

test('dangling references are logged and kept', () => {
  const warn = vi.spyOn(console, 'warn').mockReturnValue();
  writeOldDb(path, 30, (db) => db.exec(`${GERMAN_ROWS} UPDATE messages SET agent_id = 'agt_gone';`));
  opened((db) => {
    expect(first('SELECT agent_id FROM messages')(db)).toEqual(['agt_gone']);
    // SQLite keeps this setting per connection. It must be on once the migrations are done, even
    // though they let the dangling reference pass.
    expect(db.pragma('foreign_keys', { simple: true })).toBe(1);
  });
  // Only the arguments of the first warning are compared. The count is 1 because one message names
  // an agent that does not exist.
  expect(warn.mock.calls[0]).toEqual([
    '[db] Migration 31: 1 Verweise ohne Ziel (waren schon vorher da, bleiben erhalten)',
  ]);
});

test('a file of a newer release is not migrated, even if it also has the old version table', () => {
  opened((db) => {
    // The first start has created a complete database. This makes it look five versions ahead and
    // adds an empty table under the old name, which alone would mark a file as one from before
    // version 31.
    db.exec(`INSERT INTO _migrations VALUES (${MIGRATIONS.length + 5}, '');
      CREATE TABLE _migrationen (version INTEGER PRIMARY KEY, zeit TEXT NOT NULL);`);
  });
  expect(opened(first('SELECT max(version) FROM _migrations'))).toEqual([MIGRATIONS.length + 5]);
  // The old table must still be there and empty. Had the start treated the file as an old one, it
  // would have renamed or filled this table.
  expect(opened(first('SELECT count(*) FROM _migrationen'))).toEqual([0]);
});

test('version 15 makes the first message of a person the topic of the chat', () => {
  // The message from `GERMAN_ROWS` becomes a line feed and a space, so it has no text to use.
  // 'msg_0' is earlier but comes from an agent. 'msg_3' is inserted before 'msg_2' but was written
  // later, so the topic must come from 'msg_2', by time and not by place in the table.
  writeOldDb(path, 14, (db) =>
    db.exec(`${GERMAN_ROWS}
      UPDATE messages SET text = char(10) || ' ';
      INSERT INTO messages (id, chat_id, autor, text, erstellt) VALUES
        ('msg_3', 'chat_1', 'mensch', 'später', '3'),
        ('msg_2', 'chat_1', 'mensch', char(10) || 'Bitte' || char(13, 10) || 'die Blumen gießen, und zwar jeden Tag von Montag bis Freitag', '2'),
        ('msg_0', 'chat_1', 'agent', 'Willkommen', '0');
    `),
  );
  // The leading line feed is trimmed, and the carriage return and line feed after 'Bitte' become
  // one space each. The cut after 60 characters comes last, so the space after 'bis' remains.
  const topic = 'Bitte  die Blumen gießen, und zwar jeden Tag von Montag bis ';
  expect(opened(first('SELECT topic FROM chats'))).toEqual([topic]);
});

test('version 19 books only what a resumed session cost since its last report', () => {
  // 'run_1' has a session, 'run_2' has none. 'cst_2' is inserted before 'cst_1' but is later, so
  // reports have to be compared in order of time. 'cst_2' and 'cst_3' have the same time, so
  // something else must decide between them.
  writeOldDb(path, 18, (db) =>
    db.exec(`${GERMAN_ROWS}
      UPDATE runs SET runtime = 'claude-cli';
      INSERT INTO runs (id, art, runtime, status, start) VALUES ('run_2', 'kurz', 'claude-cli', 'fertig', '');
      INSERT INTO kosten (id, run_id, usd, eur, erstellt) VALUES
        ('cst_2', 'run_1', 0.25, 0.5, '1'), ('cst_1', 'run_1', 0.1, 0.2, '0'),
        ('cst_3', 'run_1', 0.2, 0.4, '1'), ('cst_4', 'run_2', 9, 9, '1');
    `),
  );
  const costs = opened((db) => db.prepare('SELECT usd, eur, usd_raw FROM costs ORDER BY id').raw().all());
  // 'cst_2' reported 0.25 after 0.1, so 0.15 is booked and 0.25 is kept in `usd_raw`. 'cst_3'
  // reported 0.2, less than the 0.25 before it, which cannot be a running total, so it is booked
  // in full. The run without a session keeps its 9 and gets no raw value.
  expect(costs).toEqual([
    [0.1, 0.2, 0.1],
    [expect.closeTo(0.15), expect.closeTo(0.3), 0.25],
    [0.2, 0.4, 0.2],
    [9, 9, null],
  ]);
});

test('later versions fill the columns that they add', () => {
  // Version 35 already has English names, so these rows are written with them. The card '{broken'
  // is there because SQLite's JSON functions raise an error on malformed text: a migration that
  // reads cards without checking them first would fail here.
  writeOldDb(path, 35, (db) =>
    db.exec(`
      INSERT INTO workspaces VALUES ('ws_1', 'Privat');
      INSERT INTO agents (id, workspace_id, name, role, color, created) VALUES ('agt_1', 'ws_1', 'Ada', '', '', '');
      INSERT INTO chats (id, workspace_id, type, title, created, updated)
        VALUES ('chat_1', 'ws_1', 'norv', '', '', ''), ('chat_2', 'ws_1', 'norv', '', '', '');
      INSERT INTO messages (id, chat_id, author, card, created) VALUES ('msg_1', 'chat_1', 'human', '{broken', ''),
        ('msg_2', 'chat_1', 'agent', '{"type":"approval","decidedBy":{"kind":"ceo"}}', ''),
        ('msg_3', 'chat_1', 'agent', '{"type":"approval","decidedBy":{"kind":"person"}}', '');
      INSERT INTO approvals (id, message_id, tool, input, effect, created)
        VALUES ('apr_1', 'msg_1', '', '', '', ''), ('apr_2', 'msg_2', '', '', '', ''), ('apr_3', 'msg_3', '', '', '', '');
      INSERT INTO tasks (id, workspace_id, title, status, created, updated) VALUES ('tsk_1', 'ws_1', '', 'new', '', '');
      INSERT INTO artifacts (id, agent_id, chat_id, title, kind, created, updated)
        VALUES ('art_1', 'agt_1', 'chat_1', '', 'html', '', '');
      INSERT INTO artifact_versions VALUES ('art_1', 1, NULL, 0, '', '');
      INSERT INTO skills (id, workspace_id, slug, name, source_type, created, updated)
        VALUES ('skl_1', 'ws_1', 's', '', 'custom', '', '');
      INSERT INTO skill_versions (id, skill_id, revision, files, created) VALUES ('skv_1', 'skl_1', 1, '', '');
      INSERT INTO memory_entries (id, workspace_id, scope, kind, text, source_type, valid_from, created)
        VALUES ('fct_1', 'ws_1', 'norv', 'fact', 'Der Garten', 'agent', '', '');
      INSERT INTO connections (id, workspace_id, slug, name, transport, created, updated)
        VALUES ('app_1', 'ws_1', 'a', '', 'http', '', '');
      INSERT INTO oauth_clients (id, workspace_id, issuer, redirect_uri, client_id, created)
        VALUES ('ocl_1', 'ws_1', 'i', 'r', 'c', '');
      INSERT INTO oauth_sessions (connection_id, workspace_id, issuer, token_endpoint, client_id, client_row_id, signed_in)
        VALUES ('app_1', 'ws_1', 'i', '', 'c', 'ocl_1', '');
    `),
  );
  opened((db) => {
    const rows = (sql: string) => db.prepare(sql).raw().all();
    expect(rows('SELECT agent_id FROM artifact_versions')).toEqual([['agt_1']]);
    expect(rows('SELECT author FROM skill_versions')).toEqual([['human']]);
    // Both chats have the same type, but only the first has messages. It gets a general topic, and
    // the empty one stays without.
    expect(rows('SELECT topic, topic_ai FROM chats')).toEqual([
      ['Bisheriges Gespräch', 1],
      [null, 0],
    ]);
    // The file has no users, so the owner must come from a migration. The rows below are then
    // assigned to this id.
    expect(rows('SELECT id, role FROM users')).toEqual([['usr_owner', 'owner']]);
    // Only the message written by a human gets a user. The two by an agent stay without one.
    expect(rows('SELECT user_id FROM messages')).toEqual([['usr_owner'], [null], [null]]);
    expect(rows('SELECT text, user_id, review FROM memory_entries')).toEqual([
      ['Der Garten', 'usr_owner', 1],
    ]);
    expect(rows('SELECT requested_by FROM tasks')).toEqual([['usr_owner']]);
    expect(rows('SELECT user_id FROM connections')).toEqual([['usr_owner']]);
    // Unlike the connection above, the client is not assigned to a person. The session must still
    // point to it afterwards.
    expect(rows('SELECT user_id FROM oauth_clients')).toEqual([[null]]);
    expect(rows('SELECT client_row_id FROM oauth_sessions')).toEqual([['ocl_1']]);
    // An approval decided by the kind 'ceo' gets that agent's id. A decision by a person and an
    // unreadable card both leave the column null.
    expect(rows('SELECT decided_by FROM approvals ORDER BY id')).toEqual([[null], ['agt_ceo'], [null]]);
  });
});

test("an approval from before version 64 gets its card's chat", () => {
  // The approval names only its message, so its chat has to be looked up through that message.
  writeOldDb(path, 63, (db) =>
    db.exec(`
      INSERT INTO workspaces (id, name) VALUES ('ws_1', 'Privat');
      INSERT INTO chats (id, workspace_id, type, title, created, updated)
        VALUES ('chat_1', 'ws_1', 'norv', '', '', '');
      INSERT INTO messages (id, chat_id, author, text, created) VALUES ('msg_1', 'chat_1', 'agent', '', '');
      INSERT INTO approvals (id, message_id, tool, input, effect, status, created)
        VALUES ('apr_1', 'msg_1', 'Write', '{}', 'internal', 'approved', '');
    `),
  );
  expect(opened(first('SELECT chat_id FROM approvals'))).toEqual(['chat_1']);
});

test('the texts of version 73 say for the last time what tasks, routines and rounds wait for', () => {
  // This repeats a text from the migration, which compares it as a whole. A single different
  // character, even in the dash or the quotation marks, would leave the task without 'mission'.
  const held =
    'Kostengrenze erreicht — geht weiter, sobald wieder Rest da ist und auf der Karte „Weiter“ getippt wird.';
  // Each entry serves as input and as expected row: the first three values are inserted, and all
  // five must come back, which also proves that `step` and `hint` are left unchanged. A text
  // counts only together with its status. The paused task is recognized by its hint although its
  // step names the Mac, and the running one has both texts but gets nothing.
  const texts: [status: string, step: string | null, hint: string | null, ...expected: (string | null)[]][] =
    [
      ['waiting', 'wartet auf deinen Mac', null, 'mac', null],
      ['waiting', 'wartet auf den Ordner auf deinem Mac', null, 'folder', null],
      [
        'waiting',
        'wartet, bis andere Läufe von außen fertig sind (Rest der Kostengrenze reserviert)',
        null,
        'budget',
        null,
      ],
      ['paused', 'wartet auf deinen Mac', held, 'mission', null],
      ['waiting', 'wartet auf dich', null, null, null],
      ['running', 'wartet auf deinen Mac', held, null, null],
      [
        'blocked',
        null,
        'Ohne Ergebnis beendet — sieh dir die letzte Nachricht an und antworte im Chat, um weiterzumachen.',
        null,
        'Ohne Ergebnis beendet.',
      ],
      [
        'blocked',
        null,
        'Ordner fehlt. Leg ihn hin. Danach „Fortsetzen“.',
        null,
        'Ordner fehlt. Leg ihn hin.',
      ],
      ['blocked', null, 'Fehler: kaputt', null, null],
    ];
  // The third hint contains 'Wartet: ' but does not begin with it, so its routine must stay null.
  // The second begins with 'Wartet seit ', which must not be taken for the first kind.
  const hints = [
    'Wartet: Kontingent erschöpft',
    'Wartet seit Mo., 10:00 auf den Chat',
    'Ausgefallen: Wartet: x',
  ];
  writeOldDb(path, 73, (db) => {
    db.exec("INSERT INTO workspaces (id, name) VALUES ('ws_1', 'Privat')");
    const task = db.prepare(
      "INSERT INTO tasks (id, workspace_id, title, status, step, hint, created, updated) VALUES (?, 'ws_1', '', ?, ?, ?, '', '')",
    );
    // The ids end in the index and are later sorted as text. With the nine entries here that keeps
    // their order, but an id 'tsk_10' would come before 'tsk_2' and break the comparison.
    for (const [i, [status, step, hint]] of texts.entries()) task.run(`tsk_${i}`, status, step, hint);
    const routine = db.prepare(
      "INSERT INTO routines (id, workspace_id, agent_id, chat_id, title, kind, text, schedule, hint, created) VALUES (?, 'ws_1', '', '', '', 'agent', '', '', ?, '')",
    );
    for (const [i, hint] of hints.entries()) routine.run(`rou_${i}`, hint);
    // Both rounds are idle, so only the text tells them apart.
    db.exec(`INSERT INTO group_cycles (id, chat_id, status, end_reason, created, updated) VALUES
      ('cyc_1', '', 'idle', 'Arbeitsrunde wartet auf 2 Aufträge — sie geht weiter, sobald einer fertig ist.', '', ''),
      ('cyc_2', '', 'idle', 'Keiner ist dran — die Runde ruht.', '', '')`);
  });
  opened((db) => {
    const rows = (sql: string) => db.prepare(sql).raw().all();
    expect(rows('SELECT status, step, hint, waits_for, obstacle FROM tasks ORDER BY id')).toEqual(texts);
    expect(rows('SELECT waits_for FROM routines ORDER BY id')).toEqual([['agent'], ['chat'], [null]]);
    expect(rows('SELECT waits_for_tasks FROM group_cycles ORDER BY id')).toEqual([[1], [0]]);
  });
});

test('version 75 knows locked tools and lost project folders without their texts', () => {
  // Within each pair the rows differ mainly in their text: both tools are destructive and
  // quarantined, and both projects have a configuration error. That shows that the flags come from
  // the wording and not from the state.
  writeOldDb(path, 74, (db) =>
    db.exec(`
      INSERT INTO workspaces (id, name) VALUES ('ws_1', 'Privat');
      INSERT INTO connections (id, workspace_id, slug, name, transport, created, updated)
        VALUES ('app_1', 'ws_1', 'a', '', 'http', '', '');
      INSERT INTO tools (id, connection_id, name, risk, effect, status, quarantine_reason, schema_hash, first_seen, last_seen)
        VALUES ('tol_1', 'app_1', 'a', 'destructive', '', 'quarantined', 'Destruktiv — beim ersten Auftauchen gesperrt.', '', '', ''),
          ('tol_2', 'app_1', 'b', 'destructive', '', 'quarantined', 'Wirkung geändert (write → destructive).', '', '', '');
      INSERT INTO projects (id, workspace_id, slug, name, path, config_error, created, updated)
        VALUES ('prj_1', 'ws_1', 'a', '', 'a', 'Ordner fehlt: /a', '', ''), ('prj_2', 'ws_1', 'b', '', 'b', 'Zeile 3', '', '');
    `),
  );
  opened((db) => {
    const flags = (sql: string) => db.prepare(sql).pluck().all();
    expect(flags('SELECT destructive_lock FROM tools ORDER BY id')).toEqual([1, 0]);
    expect(flags('SELECT folder_missing FROM projects ORDER BY id')).toEqual([1, 0]);
  });
});

test('from version 78 on, remembered permissions for an app name the account that is signed in', () => {
  // The slug 'gmail' is also the beginning of 'gmail-arbeit'. The grant of the second app shows
  // that a key must match up to the '__' after the slug. If only the beginning were compared, it
  // would get the account of the first app.
  writeOldDb(path, 77, (db) =>
    db.exec(`
      INSERT INTO workspaces (id, name) VALUES ('ws_1', 'Privat');
      INSERT INTO connections (id, workspace_id, slug, name, transport, created, updated)
        VALUES ('app_1', 'ws_1', 'gmail', '', 'http', '', ''), ('app_2', 'ws_1', 'gmail-arbeit', '', 'http', '', '');
      INSERT INTO oauth_sessions (connection_id, workspace_id, issuer, token_endpoint, client_id, auth_method, account, signed_in)
        VALUES ('app_1', 'ws_1', '', '', '', 'none', 'a@x.de', ''), ('app_2', 'ws_1', '', '', '', 'none', NULL, '2026-01-01');
      INSERT INTO tools (id, connection_id, name, risk, effect, rule, schema_hash, first_seen, last_seen)
        VALUES ('tol_1', 'app_1', 'a', 'write', '', 'allow', '', '', ''), ('tol_2', 'app_2', 'a', 'write', '', 'allow', '', '', '');
      INSERT INTO agent_grants (agent_id, key, label, created)
        VALUES ('agt_1', 'mcp__apps__gmail__send', 'Mail', ''), ('agt_1', '@usr_mia|mcp__apps__gmail__send', 'Mail', ''),
          ('agt_1', 'mcp__apps__gmail-arbeit__send', 'Mail', ''), ('agt_1', 'WebFetch', 'Netz', '');
    `),
  );
  opened((db) => {
    expect(db.prepare('SELECT key, label FROM agent_grants ORDER BY rowid').raw().all()).toEqual([
      ['mcp__apps__gmail__send|account:a@x.de', 'Mail (a@x.de)'],
      ['@usr_mia|mcp__apps__gmail__send|account:a@x.de', 'Mail (a@x.de)'],
      ['mcp__apps__gmail-arbeit__send', 'Mail'],
      ['WebFetch', 'Netz'],
    ]);
    // The time of the sign-in stands for an account without a name.
    const accounts = db.prepare('SELECT rule_account FROM tools ORDER BY id').pluck().all();
    expect(accounts).toEqual(['a@x.de', '2026-01-01']);
  });
});

test('version 81 knows which datasets people or a webhook have filled', () => {
  writeOldDb(path, 80, (db) => {
    const schema = {
      datasets: {
        cards: { writable: 'user' },
        done: {},
        orders: {},
        total: {},
        mails: { source: {} },
        typed: {},
      },
    };
    // This entry makes 'orders' the dataset that the webhook of 'art_1' fills, although the schema
    // does not say so.
    db.exec(
      `INSERT INTO heartbeat (key, value, time) VALUES ('artifact-hook:art_1', '{"hash":"x","dataset":"orders"}', '');`,
    );
    // The schema of the second artifact is not JSON. The migration has to get past it and still
    // decide about the dataset.
    db.prepare(
      `INSERT INTO artifacts (id, agent_id, chat_id, title, kind, live, schema, created, updated)
       VALUES ('art_1', 'agt_1', 'cht_1', '', 'html', 1, ?, '', ''), ('art_2', 'agt_1', 'cht_1', '', 'html', 1, 'kaputt', '', '')`,
    ).run(JSON.stringify(schema));
    // 'gone' and '~held:cards' are not in the schema, the others are.
    const names = ['cards', 'done', 'orders', 'total', 'mails', 'typed', 'gone', '~held:cards'];
    const insert = db.prepare(
      `INSERT INTO artifact_data (artifact_id, name, value, bytes, origin, updated) VALUES (?, ?, '[]', 2, 'agent', '')`,
    );
    for (const name of names) insert.run('art_1', name);
    insert.run('art_2', 'cards');
    // The current rows all have the origin 'agent', so only the history shows that a webhook once
    // wrote 'done' and a page wrote 'typed'.
    db.exec(`INSERT INTO artifact_data_history (artifact_id, name, value, origin, updated)
      VALUES ('art_1', 'done', '[]', 'webhook', ''), ('art_1', 'typed', '[]', 'page', '')`);
  });
  opened((db) => {
    const rows = db
      .prepare('SELECT name, entered_by FROM artifact_data ORDER BY artifact_id, rowid')
      .raw()
      .all();
    // 'cards' may be written by users, so it counts as filled by people. 'total' and 'mails' have
    // no sign of outside input and stay null. Where the schema does not know a name or cannot be
    // read, the answer is 'people', so a doubtful dataset is not taken for the agent's own work.
    expect(rows).toEqual([
      ['cards', 'people'],
      ['done', 'webhook'],
      ['orders', 'webhook'],
      ['total', null],
      ['mails', null],
      ['typed', 'people'],
      ['gone', 'people'],
      ['~held:cards', 'people'],
      ['cards', 'people'],
    ]);
  });
});

test('version 76 queues the messages that version 0.39 forgot when it was stopped', () => {
  const at = (second: number) => new Date(Date.UTC(2031, 0, 22, 12) + second * 1000).toISOString();
  writeOldDb(path, 75, (db) => {
    db.exec("INSERT INTO workspaces (id, name) VALUES ('ws_1', 'Privat')");
    // Builds an insert from the keys of the row. An array in a template string is joined with
    // commas, which gives both the column list and the list of named parameters.
    const add = (table: string, row: Record<string, unknown>) =>
      db
        .prepare(
          `INSERT INTO ${table} (${Object.keys(row)}) VALUES (${Object.keys(row).map((name) => `@${name}`)})`,
        )
        .run(row);
    /** Messages at these seconds. The turn for second 1 was running, with this text as its answer so far. */
    const chat = (id: string, type: string, asked: number[], text: string | null) => {
      add('chats', { id, workspace_id: 'ws_1', type, title: '', created: '', updated: '' });
      for (const second of asked) {
        add('messages', {
          id: `${id}-${second}`,
          chat_id: id,
          author: 'human',
          text: '',
          created: at(second),
        });
      }
      // The run was queued three milliseconds after second 1, so it belongs to the message of that
      // second and not to a later one. It started at second 5, so the start time would point to
      // the wrong message.
      const queued = Date.parse(at(1)) + 3;
      const run = { id, chat_id: id, kind: 'short', runtime: '', status: 'running', start: at(5) };
      add('runs', { ...run, queued_ms: queued });
      if (text === null) return;
      const answer = { id: `${id}-answer`, chat_id: id, author: 'agent', run_id: id, status: 'streaming' };
      add('messages', { ...answer, text, created: at(5) });
    };
    // The answer has text already, so the first message counts as dealt with. The messages of
    // seconds 2 and 6 came after the run was queued and are still waiting.
    chat('begun', 'direct', [1, 2, 6], 'Moment, ich');
    // An empty answer means that the message of second 1 has to be asked again. Its entry keeps
    // the id of the empty answer.
    chat('silent', 'norv', [1, 2], '');
    chat('working', 'direct', [1, 2], '');
    // The answer is empty here, too, but this entry says that the message of second 1 was already
    // taken up, so only second 2 is queued.
    add('heartbeat', { key: 'answered:working', value: 'working-1', time: '' });
    chat('quick', 'direct', [0.5, 1, 1.5], '');
    // The entry names an earlier message than the one being worked on, so it must not count for
    // second 1. That message is queued with its empty answer, and second 1.5 follows as a new one.
    add('heartbeat', { key: 'answered:quick', value: 'quick-0.5', time: '' });
    // A run without an answer message. Second 0.5 lies before the run was queued and is not asked
    // again, second 2 is.
    chat('woken', 'direct', [0.5, 2], null);
    // Messages in a group chat are not queued at all, so no 'round' entry is expected.
    chat('round', 'group', [1, 2], '');
  });
  // `waiting_turns` is created only by the next migration, so this checks the result of both
  // together.
  const waiting = 'SELECT ref, answer_id FROM waiting_turns ORDER BY ref';
  expect(opened((db) => db.prepare(waiting).raw().all())).toEqual([
    ['begun-2', null],
    ['begun-6', null],
    ['quick-1', 'quick-answer'],
    ['quick-1.5', null],
    ['silent-1', 'silent-answer'],
    ['silent-2', null],
    ['woken-2', null],
    ['working-2', null],
  ]);
});

test('version 77 moves what waits for agents into one table, also if the first try is interrupted', () => {
  // The times depend on the clock because the migration compares decisions with the current time.
  // With fixed dates, approvals would drop out of the hour.
  const at = (minutesAgo: number) => new Date(Date.now() - minutesAgo * 60_000).toISOString();
  writeOldDb(path, 76, (db) => {
    const card = (values: object) => JSON.stringify(values);
    const approval = (id: string) => card({ type: 'approval', approvalId: id, status: 'approved' });
    db.exec(`
      INSERT INTO workspaces (id, name) VALUES ('ws_1', 'Privat');
      INSERT INTO agents (id, workspace_id, slug, name, role, color, created) VALUES ('agt_1', 'ws_1', 'ada', 'Ada', '', '', '');
      INSERT INTO chats (id, workspace_id, type, title, agent_id, created, updated)
        VALUES ('chat_1', 'ws_1', 'direct', '', 'agt_1', '', '');`);
    const message = db.prepare(
      "INSERT INTO messages (id, chat_id, author, text, card, created) VALUES (?, 'chat_1', ?, '', ?, ?)",
    );
    message.run('msg_asked', 'human', null, at(90));
    message.run('msg_late', 'agent', approval('apr_late'), at(80));
    message.run('msg_known', 'agent', approval('apr_known'), at(70));
    message.run('msg_old', 'agent', approval('apr_old'), at(60));
    message.run('msg_app', 'agent', card({ type: 'app-request' }), at(50));
    message.run('msg_here', 'agent', card({ type: 'app-request' }), at(40));
    const approve = db.prepare(
      `INSERT INTO approvals (id, message_id, chat_id, agent_id, tool, input, effect, status, created, decided)
       VALUES (?, ?, 'chat_1', 'agt_1', 'send', '{}', 'communicate', 'approved', '', ?)`,
    );
    approve.run('apr_late', 'msg_late', at(30));
    approve.run('apr_known', 'msg_known', at(30));
    // This was decided 61 minutes ago, just outside the hour, and must get no entry. The two
    // others are 30 minutes old.
    approve.run('apr_old', 'msg_old', at(61));
    db.exec(`INSERT INTO commitments (id, workspace_id, agent_id, chat_id, text, trigger, created)
      VALUES ('cmt_1', 'ws_1', 'agt_1', 'chat_1', 'erinnern', 'time', '')`);
    const entry = db.prepare('INSERT INTO heartbeat (key, value, time) VALUES (?, ?, ?)');
    entry.run('chat:order:msg_asked', '{"artifactId":"art_1","starts":2,"responseId":"msg_answer"}', at(90));
    // There is no message with this id. The key must disappear without leaving an entry.
    entry.run('chat:order:msg_gone', '{}', at(90));
    // This approval is also recent and unused, so it matches two queries. It may appear only once,
    // with the text from here.
    entry.run('chat:card-prompt:msg_late', 'Freigegeben: Mail', at(30));
    // The key is the same as for an ordinary card, but the message holds an app request, so the
    // cause becomes 'app'.
    entry.run('chat:card-prompt:msg_here', 'Freigeschaltet: Notion', at(20));
    entry.run('app-request:wake:msg_app', 'agt_1', at(20));
    entry.run('wake:begun:cmt_1', null, at(10));
    entry.run('wake:told:cmt_1', null, at(10));
  });
  // The first attempt has already moved and deleted the entries when it is killed. Unless both are
  // rolled back together, the second start would find nothing to move.
  openInterrupted();
  opened((db) => {
    // `begun NOT NULL` yields 0 or 1, so the comparison does not depend on the clock. The order by
    // `nr` follows the steps of the migration: orders, card prompts, app wake-ups, promises, and
    // approvals at the end.
    const rows = db
      .prepare(
        'SELECT cause, ref, text, answer_id, starts, begun NOT NULL, told NOT NULL FROM waiting_turns ORDER BY nr',
      )
      .raw()
      .all();
    expect(rows).toEqual([
      ['message', 'msg_asked', '{"artifactId":"art_1"}', 'msg_answer', 2, 0, 0],
      ['card', 'msg_late', 'Freigegeben: Mail', null, 0, 0, 0],
      ['app', 'msg_here', 'Freigeschaltet: Notion', null, 0, 0, 0],
      ['app', 'msg_app', null, null, 0, 0, 0],
      ['commitment', 'cmt_1', null, null, 0, 1, 0],
      ['card', 'msg_known', null, null, 0, 0, 1],
    ]);
    // The pattern needs two colons, which keeps out entries such as 'memory:facts-file-outdated'
    // that a later migration adds. 'wake:told:cmt_1' is not among the moved kinds and must remain.
    const keys = db.prepare("SELECT key FROM heartbeat WHERE key LIKE '%:%:%' ORDER BY key").pluck().all();
    expect(keys).toEqual(['wake:told:cmt_1']);
  });
});

test('version 83 stores who has asked for a promise, also if the first try is interrupted', () => {
  writeOldDb(path, 82, (db) => {
    db.exec(`
      INSERT INTO workspaces (id, name) VALUES ('ws_1', 'Privat');
      INSERT INTO agents (id, workspace_id, slug, name, role, color, created) VALUES ('agt_1', 'ws_1', 'ada', 'Ada', '', '', '');
      INSERT INTO chats (id, workspace_id, type, title, user_id, created, updated) VALUES
        ('round', 'ws_1', 'group', '', 'usr_owner', '', ''), ('own', 'ws_1', 'direct', '', 'usr_tom', '', '');
      INSERT INTO messages (id, chat_id, author, agent_id, user_id, text, card, created) VALUES
        ('asked', 'round', 'human', NULL, 'usr_mia', '', NULL, '1'),
        ('answer', 'round', 'agent', 'agt_1', '', '', NULL, '2'),
        ('meanwhile', 'round', 'human', NULL, 'usr_owner', '', NULL, '3'),
        ('card', 'round', 'agent', 'agt_1', '', '', '{}', '4'),
        ('own_card', 'own', 'agent', 'agt_1', '', '', '{}', '4');
      INSERT INTO commitments (id, workspace_id, agent_id, chat_id, text, trigger, message_id, created) VALUES
        ('cmt_1', 'ws_1', 'agt_1', 'round', '', 'time', 'card', ''),
        ('cmt_2', 'ws_1', 'agt_1', 'round', '', 'time', 'gone', ''),
        ('cmt_3', 'ws_1', 'agt_1', 'own', '', 'time', 'own_card', '');
      INSERT INTO routines (id, workspace_id, agent_id, chat_id, title, kind, text, schedule, created) VALUES
        ('rou_1', 'ws_1', 'agt_1', 'round', '', 'agent', '', '', ''),
        ('rou_2', 'ws_1', 'agt_1', 'own', '', 'agent', '', '', '');`);
  });
  openInterrupted();
  opened((db) => {
    const of = (table: string) => db.prepare(`SELECT requested_by FROM ${table} ORDER BY id`).pluck().all();
    // 'usr_mia' wrote before the agent's answer, and 'usr_owner' wrote only between that answer
    // and the card. So the newest message before the card is not the right one. The message of the
    // second promise is gone, and a group does not reveal the person. In a direct chat the chat's
    // own user is taken.
    expect(of('commitments')).toEqual(['usr_mia', null, 'usr_tom']);
    // Nothing said who had asked for a round's routine.
    expect(of('routines')).toEqual([null, 'usr_tom']);
  });
});

test('version 84 queues the webhook calls that waited or were being worked on, also if the first try is interrupted', () => {
  // The position in this list sets the day of receipt, so the order matters: the calls of 'rou_1'
  // are listed from oldest to newest. The day is '2031-01-2' plus the index, which allows ten
  // calls at most.
  const calls: [id: string, routine: string, status: string][] = [
    ['evt_old', 'rou_1', 'processed'],
    ['evt_begun_1', 'rou_1', 'processed'],
    ['evt_begun_2', 'rou_1', 'processed'],
    ['evt_waits', 'rou_1', 'new'],
    ['evt_held', 'rou_held', 'new'],
    ['evt_over', 'rou_over', 'new'],
  ];
  writeOldDb(path, 83, (db) => {
    db.exec(`
      INSERT INTO workspaces (id, name) VALUES ('ws_1', 'Privat');
      INSERT INTO agents (id, workspace_id, slug, name, role, color, created) VALUES ('agt_1', 'ws_1', 'ada', 'Ada', '', '', '');
      INSERT INTO chats (id, workspace_id, type, title, agent_id, created, updated)
        VALUES ('chat_1', 'ws_1', 'direct', '', 'agt_1', '', '');
      INSERT INTO heartbeat (key, value, time) VALUES ('wake:begun:rou_1', '2', '2031-01-22');`);
    // The heartbeat entry above says that the agent was working on two calls of 'rou_1'. These are
    // the two newest that do not wait, so 'evt_old' is left out. 'evt_waits' is newer still, but
    // is already queued and must not take one of the two places.
    const routine = db.prepare(
      `INSERT INTO routines (id, workspace_id, agent_id, chat_id, title, kind, trigger, text, schedule, status, hint, created)
       VALUES (?, 'ws_1', 'agt_1', 'chat_1', '', 'agent', 'webhook', '', '', ?, ?, '')`,
    );
    routine.run('rou_1', 'active', 'Ereignisse warten: Kein Kontingent');
    // The hint of a routine that was held by the cost limit gives no reason, unlike 'Kein
    // Kontingent', which is kept without its prefix.
    const held = 'Den Rest der Kostengrenze haben gerade andere Läufe von außen reserviert — es geht weiter';
    routine.run('rou_held', 'paused', `Ereignisse warten: ${held}`);
    routine.run('rou_over', 'ended', 'Letzter Lauf fehlgeschlagen: Kaputt');
    const call = db.prepare(
      "INSERT INTO routine_events (id, routine_id, received, method, status) VALUES (?, ?, ?, 'POST', ?)",
    );
    calls.forEach(([id, of, status], index) => {
      call.run(id, of, `2031-01-2${index}`, status);
    });
  });
  openInterrupted();
  opened((db) => {
    const rows = (sql: string) => db.prepare(sql).raw().all();
    // 'evt_over' is missing because its routine has ended. Sorting by `text` sorts by the id of
    // the call.
    expect(rows('SELECT cause, ref, text, created, reason, begun FROM waiting_turns ORDER BY text')).toEqual([
      ['webhook', 'rou_1', 'evt_begun_1', '2031-01-21', null, '2031-01-22'],
      ['webhook', 'rou_1', 'evt_begun_2', '2031-01-22', null, '2031-01-22'],
      ['webhook', 'rou_held', 'evt_held', '2031-01-24', null, null],
      ['webhook', 'rou_1', 'evt_waits', '2031-01-23', 'Kein Kontingent', null],
    ]);
    // Only hints about waiting calls are cleared. The message about a failed run stays.
    expect(rows('SELECT hint FROM routines ORDER BY id')).toEqual([
      [null],
      [null],
      ['Letzter Lauf fehlgeschlagen: Kaputt'],
    ]);
    expect(rows("SELECT key FROM heartbeat WHERE key LIKE 'wake:%'")).toEqual([]);
  });
});

test('version 85 knows which orders no trigger has seen, also if the first try is interrupted', () => {
  writeOldDb(path, 84, (db) => {
    db.exec(`INSERT INTO artifacts (id, agent_id, chat_id, title, kind, created, updated)
      VALUES ('art_1', 'agt_1', 'cht_1', '', 'html', '', ''), ('art_2', 'agt_1', 'cht_1', '', 'html', '', '')`);
    const hook = db.prepare("INSERT INTO heartbeat (key, value, time) VALUES ('artifact-hook:' || ?, ?, '')");
    // `late` says that two entries of 'orders', from position 1 on, were not seen by a trigger.
    // Positions count from 0, so these are '{"nr":2}' and '"drei"'.
    hook.run('art_1', '{"hash":"x","dataset":"orders","late":{"dataset":"orders","first":1,"entries":2}}');
    hook.run('art_2', '{"hash":"x","dataset":"orders","late":null}');
    const insert = db.prepare(
      "INSERT INTO artifact_data (artifact_id, name, value, bytes, origin, updated) VALUES (?, ?, ?, 2, 'webhook', '')",
    );
    insert.run('art_1', 'orders', '[{"nr":1},{"nr":2},"drei",[4,"ä"]]');
    insert.run('art_1', '~held:orders', '{"nr":1}');
    insert.run('art_1', 'notes', '[1]');
    insert.run('art_2', 'orders', '[1]');
  });
  openInterrupted();
  // The first value is the list without the two late entries. The held row gets the text 'null',
  // which is JSON and differs from the SQL null of the rows that have nothing late.
  opened((db) =>
    expect(db.prepare('SELECT checked_value FROM artifact_data ORDER BY rowid').pluck().all()).toEqual([
      '[{"nr":1},[4,"ä"]]',
      'null',
      null,
      null,
    ]),
  );
});

test('since version 91 the oldest entries of full lists belong to them, also if the first try is interrupted', () => {
  writeOldDb(path, 90, (db) => {
    db.exec(`INSERT INTO artifacts (id, agent_id, chat_id, title, kind, created, updated)
      VALUES ('art_1', 'agt_1', 'cht_1', '', 'html', '', '')`);
    const insert = db.prepare(
      `INSERT INTO artifact_data (artifact_id, name, value, bytes, origin, updated, app_bound, entered_by)
       VALUES ('art_1', ?, ?, 2, 'webhook', '2031', ?, 'webhook')`,
    );
    insert.run('orders', '[{"nr":9}]', 0);
    // The entries cover the kinds of JSON values, with escaped quotes and an umlaut, because each
    // has to become a row of its own without changing its text.
    insert.run('~older:orders', '[{"nr":1},"zwei \\"ä\\"",3.5,true,null,[6]]', 0);
    insert.run('~held:notes', '["b"]', 0);
    // There is no list 'notes', only a held one. The older entry must go there, and the held row
    // takes over the 1 of `app_bound`.
    insert.run('~older:notes', '["a"]', 1);
    // A person had deleted the list, but not its older entries.
    insert.run('~older:gone', '[1]', 0);
    // This is not valid JSON. It yields no entries, but must not stop the migration.
    insert.run('~older:damaged', '[1', 0);
  });
  openInterrupted();
  opened((db) => {
    const rows = (sql: string) => db.prepare(sql).raw().all();
    // The lists 'gone' and 'damaged' had only older entries, so they are created empty to have
    // something the entries can belong to. No '~older:' row is left.
    expect(rows('SELECT name, value, app_bound FROM artifact_data ORDER BY name')).toEqual([
      ['damaged', '[]', 0],
      ['gone', '[]', 0],
      ['orders', '[{"nr":9}]', 0],
      ['~held:notes', '["b"]', 1],
    ]);
    // `bytes` counts UTF-8 and not characters: the entry with 'ä' has 12 characters and 13 bytes.
    // `moved` takes over the time of the old row.
    expect(rows('SELECT name, value, bytes, moved FROM artifact_older_entries ORDER BY name, nr')).toEqual([
      ['gone', '1', 1, '2031'],
      ['orders', '{"nr":1}', 8, '2031'],
      ['orders', '"zwei \\"ä\\""', 13, '2031'],
      ['orders', '3.5', 3, '2031'],
      ['orders', 'true', 4, '2031'],
      ['orders', 'null', 4, '2031'],
      ['orders', '[6]', 3, '2031'],
      ['~held:notes', '"a"', 3, '2031'],
    ]);
  });
});

test('in version 87 all messages count as seen to people who had a device, also if the first try is interrupted', () => {
  // 'usr_owner' can exist already, because an earlier migration creates it, hence `OR IGNORE`.
  // 'usr_new' has no device and must get no marker.
  writeOldDb(path, 86, (db) =>
    db.exec(`
      INSERT OR IGNORE INTO users (id, role, created) VALUES
        ('usr_owner', 'owner', ''), ('usr_mia', 'member', ''), ('usr_new', 'member', '');
      INSERT INTO devices (id, workspace_id, name, platform, token_hash, created, user_id)
        VALUES ('dev_1', '', '', '', 'x', '', 'usr_mia');
      INSERT INTO chats (id, workspace_id, type, title, created, updated, user_id) VALUES
        ('own', 'ws_1', 'direct', '', '', '', 'usr_mia'), ('round', 'ws_1', 'group', '', '', '', 'usr_owner');
      INSERT INTO messages (id, chat_id, author, task_id, text, created) VALUES
        ('wrote', 'own', 'human', NULL, '', '2'), ('to_task', 'own', 'human', 'tsk_1', '', '4'),
        ('in_round', 'round', 'human', NULL, '', '5'), ('last', 'own', 'agent', NULL, '', '6');`),
  );
  openInterrupted();
  // The marker with the empty name holds the time of the newest message, 6. For their own chat,
  // people get the time of their last message that belongs to no task: 2, not 4. The owner gets a
  // marker without a device, but none for the group.
  opened((db) =>
    expect(db.prepare('SELECT * FROM seen_markers').raw().all()).toEqual([
      ['usr_mia', '', '6'],
      ['usr_mia', 'notice:own', '2'],
      ['usr_owner', '', '6'],
    ]),
  );
});

test('version 88 hides what private agents remember from others, also if the first try is interrupted', () => {
  // The source 'harvest' is chosen so that the entry keeps its person. Migration 90 runs
  // afterwards and clears the person of entries that a private agent stored with 'remember', so
  // with that source this test would find nothing.
  writeOldDb(path, 87, (db) =>
    db.exec(`
      INSERT INTO agents (id, workspace_id, name, role, color, created, visibility, owner_user_id) VALUES
        ('agt_open', '', 'A', '', '', '', 'norv', NULL), ('agt_mine', '', 'B', '', '', '', 'private', 'usr_mia');
      INSERT INTO memory_entries
          (id, workspace_id, scope, agent_id, kind, text, source_type, valid_from, created, user_id) VALUES
        ('open', '', 'agent', 'agt_open', 'fact', '', 'remember', '', '', NULL),
        ('mine', '', 'agent', 'agt_mine', 'fact', '', 'harvest', '', '', NULL),
        ('all', '', 'norv', 'agt_mine', 'fact', '', 'remember', '', '', NULL);`),
  );
  openInterrupted();
  opened((db) => {
    const owned = db.prepare('SELECT id, user_id FROM memory_entries WHERE user_id IS NOT NULL').raw();
    // The private agent's entry in the scope 'norv' stays without a person, as does the entry of
    // the agent open to everyone.
    expect(owned.all()).toEqual([['mine', 'usr_mia']]);
    const outdated = db.prepare("SELECT count(*) FROM heartbeat WHERE key = 'memory:facts-file-outdated'");
    expect(outdated.pluck().get()).toBe(1);
  });
});

test('version 89 queues what waited for the agents of live pages, also if the first try is interrupted', () => {
  writeOldDb(path, 88, (db) => {
    db.exec(`INSERT INTO artifacts (id, agent_id, chat_id, title, kind, created, updated)
      VALUES ('art_1', 'agt_1', 'cht_1', '', 'html', '', '')`);
    const insert = db.prepare(
      "INSERT INTO artifact_triggers (artifact_id, name, last_fired, pending) VALUES ('art_1', ?, ?, ?)",
    );
    // The list `extras` is empty, yet this rule must still get one entry. The next one has two
    // extras and gets an entry for each.
    insert.run('neu', '2026-09-23', '{"reasons":["orders hat sich geändert"],"base":[{"nr":1}],"extras":[]}');
    insert.run('~u:hook', null, '{"reasons":["Webhook aufgerufen"],"extras":["Nr. 1","Nr. 2"]}');
    insert.run('~edits', null, '{"notes":"user","stock":"page"}');
    insert.run('ruhig', null, null);
  });
  openInterrupted();
  opened((db) => {
    const rows = db.prepare<[], { text: string }>('SELECT * FROM waiting_turns ORDER BY nr').all();
    const place = { ref: 'art_1', agent_id: null, chat_id: 'cht_1' };
    // The entries name the artifact's chat but leave `agent_id` null, although the artifact has an
    // agent. `toMatchObject` ignores the columns that are not listed.
    expect(rows).toMatchObject([
      { ...place, cause: 'trigger' },
      { ...place, cause: 'trigger' },
      { ...place, cause: 'trigger' },
      { ...place, cause: 'artifact' },
      { ...place, cause: 'artifact' },
    ]);
    // `last_fired` becomes `after`. The changes under '~edits' are split into one entry per
    // dataset.
    expect(rows.map(({ text }) => JSON.parse(text))).toMatchObject([
      { rule: 'neu', reasons: ['orders hat sich geändert'], base: [{ nr: 1 }], after: '2026-09-23' },
      { rule: '~u:hook', reasons: ['Webhook aufgerufen'], extra: 'Nr. 1' },
      { rule: '~u:hook', reasons: ['Webhook aufgerufen'], extra: 'Nr. 2' },
      { edits: { notes: 'user' } },
      { edits: { stock: 'page' } },
    ]);
    const names = db.prepare('SELECT name FROM artifact_triggers ORDER BY name').pluck().all();
    // Rules keep their rows even after their pending work is queued. '~edits' only held changes,
    // so its row is removed.
    expect(names).toEqual(['neu', 'ruhig', '~u:hook']);
  });
});

test('version 90 gives private agents what they remember, and their person keeps the rest', () => {
  // Only 'agents' meets all conditions. The other rows each miss at least one: 'heard' and
  // 'lesson' have another source, 'own' has another scope, 'other' belongs to something other than
  // the agent's person, and 'open' is from an agent that is not private.
  writeOldDb(path, 89, (db) =>
    db.exec(`
      INSERT INTO agents (id, workspace_id, name, role, color, created, visibility, owner_user_id) VALUES
        ('agt_open', '', 'A', '', '', '', 'norv', NULL), ('agt_mine', '', 'B', '', '', '', 'private', 'usr_mia');
      INSERT INTO memory_entries
          (id, workspace_id, scope, agent_id, kind, text, source_type, valid_from, created, user_id) VALUES
        ('agents', '', 'agent', 'agt_mine', 'fact', '', 'remember', '', '', 'usr_mia'),
        ('heard', '', 'agent', 'agt_mine', 'fact', '', 'agent', '', '', 'usr_mia'),
        ('lesson', '', 'agent', 'agt_mine', 'lesson', '', 'review', '', '', 'usr_mia'),
        ('own', '', 'norv', 'agt_mine', 'fact', '', 'remember', '', '', 'usr_mia'),
        ('other', '', 'agent', 'agt_mine', 'fact', '', 'remember', '', '', 'chat_round'),
        ('open', '', 'agent', 'agt_open', 'fact', '', 'remember', '', '', 'usr_mia');`),
  );
  openInterrupted();
  opened((db) => {
    expect(db.prepare('SELECT id FROM memory_entries WHERE user_id IS NULL').pluck().all()).toEqual([
      'agents',
    ]);
  });
});

test('since version 92 the lists show notices about tasks, but none from before', () => {
  // The rows combine the two conditions: 'routine' is a notice without a task, 'result' has a task
  // but is no notice. Only 'blocked' is both, so its value alone changes, from 1 to 3.
  writeOldDb(path, 91, (db) =>
    db.exec(`
      INSERT INTO chats (id, workspace_id, type, title, created, updated) VALUES ('cht_1', 'ws_1', 'direct', '', '', '');
      INSERT INTO messages (id, chat_id, author, task_id, text, created, notice) VALUES
        ('routine', 'cht_1', 'system', NULL, '', '1', 1), ('blocked', 'cht_1', 'system', 'tsk_1', '', '2', 1),
        ('result', 'cht_1', 'agent', 'tsk_1', '', '3', 0);`),
  );
  openInterrupted();
  opened((db) =>
    expect(db.prepare('SELECT id, notice FROM messages ORDER BY created').raw().all()).toEqual([
      ['routine', 1],
      ['blocked', 3],
      ['result', 0],
    ]),
  );
});
