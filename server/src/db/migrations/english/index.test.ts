/*
 * Runs the whole conversion of an old database once and checks the result table by table.
 * `beforeAll` fills a file with the old schema, including awkward rows such as broken JSON, names
 * like 'constructor' and pairs whose old and new names collide, and then opens it with `openDb`,
 * which converts it. The tests share that open database and only read from it, so their order does
 * not matter. The rows depend on each other across tables, so changing one fixture row can affect
 * several expectations.
 */
import { mkdtempSync, rmSync, symlinkSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { afterAll, beforeAll, expect, test, vi } from 'vitest';
import { type DB, openDb } from '../../open.ts';
import { writeOldDb } from '../../testing.ts';

/**
 * Two providers that differ in shape: the first has placeholders and an object as `format`, the
 * second has a plain text there. They cover both cases of the conversion.
 */
const CUSTOM_VOICES = [
  {
    art: 'vorlage',
    name: 'haus',
    url: 'https://haus/{{ stimme }}',
    methode: 'PUT',
    header: { stimme: '{{modell}}' },
    body: '{{sprache}}{{text}}',
    format: { art: 'pcm', rate: 8000 },
    preisPro1kZeichen: 1,
  },
  { art: 'openai-kompatibel', name: 'lokal', basisUrl: 'http://lokal', modell: 'm', format: 'wav' },
];

let folder: string;
let db: DB;
beforeAll(() => {
  vi.spyOn(console, 'log').mockReturnValue();
  folder = mkdtempSync(join(tmpdir(), 'norv-english-'));
  // Gives the folder a second path that leads back to itself. One stored path below goes through
  // `link`, so it is spelled differently from the folder of the database although it lies inside
  // it.
  symlinkSync(folder, join(folder, 'link'));
  const path = join(folder, 'norv.db');
  writeOldDb(path, 30, (old) => {
    // The journal tables are created here because the old schema does not contain them, whereas
    // the other tables are already there. `folder` is inserted into the stored paths so that they
    // lie beside the database.
    old.exec(`
      INSERT INTO workspaces VALUES ('ws_1', 'Privat');
      INSERT INTO agents (id, workspace_id, name, rolle, farbe, erstellt) VALUES ('agt_1', 'ws_1', 'Ada', '', '', '');
      INSERT INTO chats (id, workspace_id, typ, titel, session_ref, system_hash, erstellt, aktualisiert)
        VALUES ('chat_1', 'ws_1', 'direkt', 'Ada', 'ses_1', 'h', '', '');
      INSERT INTO auftraege (id, workspace_id, titel, status, schritt, plan, session_ref, system_hash, erstellt, aktualisiert)
        VALUES ('tsk_1', 'ws_1', '', 'wartet', 'Wartet auf dich', '[{"text":"a","erledigt":true}]', 'ses_2', 'h', '', ''),
          ('tsk_2', 'ws_1', '', 'wartet', 'Wartet auf dich', '[]', NULL, NULL, '', ''),
          ('tsk_3', 'ws_1', '', 'fertig', 'Fertig', '{}', NULL, NULL, '', '');
      INSERT INTO runs (id, auftrag_id, art, runtime, status, session_ref, start)
        VALUES ('run_1', 'tsk_1', 'arbeit', '', 'läuft', 'ses_2', '');
      INSERT INTO kosten (id, run_id, session_ref, erstellt) VALUES ('cst_1', 'run_1', 'ses_2', '');
      INSERT INTO steps VALUES ('stp_1', 'run_1', 'tsk_1', 'mcp__norv__schritt', 'intern', '', 'freigegeben', NULL, '');

      INSERT INTO freigaben (id, auftrag_id, werkzeug, eingabe, effekt, status, verbraucht, erstellt) VALUES
        ('apr_1', 'tsk_1', 'mcp__norv__zeigen', '', 'intern', 'offen', 0, ''),
        ('apr_2', 'tsk_2', 'mcp__rechner__klick', '', 'intern', 'freigegeben', 0, ''),
        ('apr_3', 'tsk_2', 'mcp__apps__mail__send', '', 'mitteilen', 'offen', 0, ''),
        ('apr_4', 'tsk_3', 'mcp__rechner__klick', '', 'intern', 'freigegeben', 1, ''),
        ('apr_5', 'tsk_3', 'mcp__norv__zeigen', '', 'intern', 'offen', 0, '');
      INSERT INTO messages (id, chat_id, autor, erstellt, karte, erinnerungen) VALUES
        ('msg_1', 'chat_1', 'agent', '', '{"typ":"freigabe","freigabeId":"apr_1","status":"offen"}', NULL),
        ('msg_2', 'chat_1', 'agent', '', '{"typ":"freigabe","freigabeId":"apr_2","status":"freigegeben"}', NULL),
        ('msg_3', 'chat_1', 'agent', '', '{"typ":"freigabe","freigabeId":"apr_3","status":"offen"}', NULL),
        ('msg_4', 'chat_1', 'agent', '', '{kaputt', '[{"quelleTyp":"auftrag","kopf":"k","link":"#/auftraege/tsk_1"}]'),
        ('msg_5', 'chat_1', 'agent', '', '{"type": "task", "__proto__": 1, "constructor": "offen"}', '{}'),
        ('msg_6', 'chat_1', 'agent', '', '{"typ":"constructor","status":"offen"}', '');

      INSERT INTO agent_grants VALUES
        ('agt_1', 'mcp__norv__show|target:a', 'neu', '2'), ('agt_1', 'mcp__norv__zeigen|ziel:a', 'alt', '1');
      INSERT INTO secrets (id, workspace_id, schluessel, name, erstellt, aktualisiert) VALUES ('sec_1', 'ws_1', 'K', '', '', '');
      INSERT INTO secret_bindungen (id, workspace_id, secret_id, ziel_typ, ziel_id, pfad, erstellt) VALUES
        ('b_1', 'ws_1', 'sec_1', 'system', 'stimme:vorlage:haus', 'key', ''),
        ('b_2', 'ws_1', 'sec_1', 'system', 'stimme:x', 'key', ''), ('b_3', 'ws_1', 'sec_1', 'system', 'voice:x', 'key', ''),
        ('b_4', 'ws_1', 'sec_1', 'verbindung', 'stimme:y', 'key', '');
      INSERT INTO verbindungen (id, workspace_id, slug, name, transport, konfig, secret_refs, erstellt, aktualisiert)
        VALUES ('con_1', 'ws_1', 'db', '', 'stdio', '{"url":"u","optionen":{"nur_lesen":true,"projekt":"p"}}',
          '[{"schluessel":"K","ort":"header","praefix":"Bearer "}]', '', '');
      INSERT INTO geraete (id, workspace_id, name, plattform, token_hash, push_einstellungen, erstellt)
        VALUES ('dev_1', 'ws_1', '', 'ios', 'h', '{"stufe":"entscheiden","inhalt":"kurz","ruhe":{"von":"22:00","bis":"07:00"}}', '');
      INSERT INTO skills (id, workspace_id, slug, name, quelle_typ, erstellt, aktualisiert)
        VALUES ('skl_1', 'ws_1', 's', '', 'eigen', '', '');
      INSERT INTO skill_versionen (id, skill_id, revision, dateien, erstellt)
        VALUES ('skv_1', 'skl_1', 1, '[{"pfad":"a.sh","inhalt":"offen","kodierung":"utf8","ausfuehrbar":true}]', '');
      INSERT INTO anhaenge (id, chat_id, name, mime, groesse, art, pfad, erstellt)
        VALUES ('att_1', 'chat_1', '', '', 0, 'datei', '${folder}/norv/anhaenge/f.pdf', '');
      INSERT INTO artefakte (id, agent_id, chat_id, titel, art, erstellt, aktualisiert)
        VALUES ('art_1', 'agt_1', 'chat_1', '', 'html', '', '');
      INSERT INTO artefakt_versionen VALUES ('art_1', 1, NULL, 0, '${folder}/link/arbeit/ada/artefakte/art_1/v1.html', ''),
        ('art_1', 2, NULL, 0, '/home/a/arbeit/x/seite.html', '');

      INSERT INTO herzschlag VALUES
        ('gedaechtnis:gewichte', '{"vektor":1,"teilwortNurFallback":true}', '1'), ('gedaechtnis:goldset', '{kaputt', '2'),
        ('gedaechtnis:nachlese', 'aus', '3'), ('task-budget:default', 'an', '4'), ('memory:model', 'neu', '5'),
        ('gedaechtnis:modell', 'alt', '6'), ('erinnerungen:chat:1', NULL, '7'), ('erinnert:an', 'an', '8'),
        ('stimmen:standard', 'vorlage:haus/v1', '9'), ('constructor', 'an', '10');

      CREATE TABLE journal (id TEXT PRIMARY KEY, hlc TEXT, geraet TEXT, tabelle TEXT, zeile TEXT, op TEXT, felder TEXT, epoche INTEGER);
      INSERT INTO journal (rowid, id, hlc, geraet, tabelle, zeile, op, felder, epoche) VALUES
        (5, 'j_1', '1', 'dev_1', 'auftraege', 'tsk_1', 'set', '{"titel":"titel","constructor":1}', 2),
        (7, 'j_2', '2', 'dev_1', 'fremd', 'x', 'set', '{kaputt', 0);
      CREATE TABLE journal_feld (tabelle TEXT, zeile TEXT, feld TEXT, hlc TEXT);
      INSERT INTO journal_feld VALUES ('auftraege', 'tsk_1', 'titel', '1'), ('agents', 'agt_1', 'rolle', '2');
      CREATE TABLE journal_grab (tabelle TEXT, zeile TEXT, hlc TEXT);
      INSERT INTO journal_grab VALUES ('freigaben', 'apr_9', '1');
    `);
    // Bound as a parameter, so the JSON needs no quoting inside the SQL text above.
    old
      .prepare("INSERT INTO herzschlag VALUES ('stimmen:eigene', ?, '11')")
      .run(JSON.stringify(CUSTOM_VOICES));
  });
  // The conversion happens in this call. It has to follow `writeOldDb`, which fills the file.
  db = openDb(path);
});
afterAll(() => {
  db.close();
  rmSync(folder, { recursive: true });
  vi.restoreAllMocks();
});

/**
 * `raw` returns each row as an array in the order of the selected columns, which is why the
 * expectations are lists.
 */
const rows = (sql: string) => db.prepare(sql).raw().all();
/**
 * Reads the first column of the first row only, so a query that matches several rows checks just
 * one of them.
 */
const json = (sql: string) => JSON.parse(db.prepare(sql).pluck().get() as string);

test('approvals with old arguments expire, and a task that waited only for them is resumed', () => {
  // 'apr_1' and 'apr_5' were open and 'apr_2' was approved but not yet used (`verbraucht` 0), so
  // all three expire and get a decision time. 'apr_4' was already used and stays approved. 'apr_3'
  // belongs to a tool under `mcp__apps__`, whose name does not change, and stays open.
  expect(rows('SELECT id, tool, status, decided IS NOT NULL FROM approvals')).toEqual([
    ['apr_1', 'mcp__norv__show', 'expired', 1],
    ['apr_2', 'mcp__computer_use__klick', 'expired', 1],
    ['apr_3', 'mcp__apps__mail__send', 'open', 0],
    ['apr_4', 'mcp__computer_use__klick', 'approved', 0],
    ['apr_5', 'mcp__norv__show', 'expired', 1],
  ]);
  // The cards in the chat must follow their approvals. The filter leaves out 'msg_4', whose broken
  // JSON would make `json_extract` fail.
  expect(rows("SELECT json_extract(card, '$.status') FROM messages WHERE id < 'msg_4'")).toEqual([
    ['expired'],
    ['expired'],
    ['open'],
  ]);
  // 'tsk_1' waited only for 'apr_1' and runs again, without its old step text. 'tsk_2' lost
  // 'apr_2' but still waits for 'apr_3'. 'tsk_3' was finished, so the expiry of 'apr_5' must not
  // restart it.
  expect(rows('SELECT id, status, step FROM tasks')).toEqual([
    ['tsk_1', 'running', null],
    ['tsk_2', 'waiting', 'Wartet auf dich'],
    ['tsk_3', 'done', 'Fertig'],
  ]);
});

test('sessions of chats and tasks are cleared, and those of runs and costs stay', () => {
  expect(rows('SELECT session_ref, system_hash FROM chats')).toEqual([[null, null]]);
  expect(rows("SELECT session_ref, system_hash FROM tasks WHERE id = 'tsk_1'")).toEqual([[null, null]]);
  // 'tsk_1' had the same session 'ses_2', so this shows that clearing it there leaves the records
  // of the run and its cost alone.
  expect(rows('SELECT r.session_ref, c.session_ref FROM runs r, costs c')).toEqual([['ses_2', 'ses_2']]);
});

test('unknown values stay unchanged', () => {
  // The first card cannot be parsed and keeps its exact text. The second loses only its spaces,
  // which shows that it was parsed and written again; its `__proto__` field would vanish if the
  // copy were built by plain assignment. In the third, 'constructor' must not be found as an
  // inherited property and taken for a known card type.
  expect(rows("SELECT card FROM messages WHERE id > 'msg_3'")).toEqual([
    ['{kaputt'],
    ['{"type":"task","__proto__":1,"constructor":"offen"}'],
    ['{"typ":"constructor","status":"offen"}'],
  ]);
  // A plan is normally a list. An object in its place is left as it is.
  expect(rows("SELECT plan FROM tasks WHERE id = 'tsk_3'")).toEqual([['{}']]);
});

test('stored paths point to the renamed folders', () => {
  // The path through `link` is converted but keeps its spelling. The last path lies outside the
  // folder of the database, so its `arbeit` is someone else's folder name and stays.
  expect(rows('SELECT path FROM attachments UNION ALL SELECT path FROM artifact_versions')).toEqual([
    [`${folder}/norv/attachments/f.pdf`],
    [`${folder}/link/work/ada/artifacts/art_1/v1.html`],
    ['/home/a/arbeit/x/seite.html'],
  ]);
});

test('plans, memories, settings, skills and connections have English fields', () => {
  expect(json('SELECT plan FROM tasks')).toEqual([{ text: 'a', done: true }]);
  expect(json("SELECT recalled FROM messages WHERE id = 'msg_4'")).toEqual([
    { sourceType: 'task', heading: 'k', link: '#/tasks/tsk_1' },
  ]);
  expect(json('SELECT push_settings FROM devices')).toEqual({
    level: 'decisions',
    content: 'short',
    quietHours: { from: '22:00', until: '07:00' },
  });
  // `inhalt` is the text of a file, so 'offen' is not translated there.
  expect(json('SELECT files FROM skill_versions')).toEqual([
    { path: 'a.sh', content: 'offen', encoding: 'utf8', executable: true },
  ]);
  expect(json('SELECT config FROM connections')).toEqual({
    url: 'u',
    options: { read_only: true, project: 'p' },
  });
  expect(json('SELECT secret_refs FROM connections')).toEqual([
    { key: 'K', location: 'header', prefix: 'Bearer ' },
  ]);
  expect(rows('SELECT tool FROM steps')).toEqual([['mcp__norv__report_step']]);
});

test('grants and voice keys survive, even if both the old and the new name exist', () => {
  // Both old rows end up with the same key. One remains, and it is the one that had the old name,
  // with its label 'alt' and time '1'.
  expect(rows('SELECT key, label, created FROM agent_grants')).toEqual([
    ['mcp__norv__show|target:a', 'alt', '1'],
  ]);
  // 'b_2' would become 'voice:x', which 'b_3' already holds for the same secret, so it keeps its
  // old name. 'b_4' is bound to a connection, not to the system, so its 'stimme:y' is no voice
  // key.
  expect(rows('SELECT id, target_id FROM secret_bindings ORDER BY id')).toEqual([
    ['b_1', 'voice:template:haus'],
    ['b_2', 'stimme:x'],
    ['b_3', 'voice:x'],
    ['b_4', 'stimme:y'],
  ]);
});

test('entries of the key-value table get new keys and values', () => {
  expect(
    rows("SELECT key, value FROM heartbeat WHERE key <> 'voices:custom' ORDER BY CAST(time AS INTEGER)"),
  ).toEqual([
    ['memory:weights', '{"vector":1,"substringOnlyFallback":true}'],
    ['memory:goldset', '{kaputt'],
    ['memory:harvest', 'off'],
    ['task-budget:default', 'on'],
    ['memory:model', 'alt'],
    ['recalled:chat:1', null],
    ['reminded:an', 'an'],
    ['voices:default', 'template:haus/v1'],
    ['constructor', 'an'],
  ]);
  // Placeholders are matched with or without inner spaces: `{{ stimme }}` becomes `{{voice}}`. The
  // header name `stimme` stays, and only its value changes.
  expect(json("SELECT value FROM heartbeat WHERE key = 'voices:custom'")).toEqual([
    {
      kind: 'template',
      name: 'haus',
      url: 'https://haus/{{voice}}',
      method: 'PUT',
      header: { stimme: '{{model}}' },
      body: '{{language}}{{text}}',
      format: { kind: 'pcm', rate: 8000 },
      pricePer1kChars: 1,
    },
    { kind: 'openai-compatible', name: 'lokal', baseUrl: 'http://lokal', model: 'm', format: 'wav' },
  ]);
});

test('the journal of changes refers to tables and columns by their new names', () => {
  // The rowids 5 and 7 leave gaps on purpose: a copy that numbered the rows afresh would give 1
  // and 2. In the fields, the name `titel` becomes `title`, but the value 'titel' stays. The
  // unknown table 'fremd' and its broken JSON pass through.
  expect(rows('SELECT rowid, id, device, table_name, row_id, fields, epoch FROM journal')).toEqual([
    [5, 'j_1', 'dev_1', 'tasks', 'tsk_1', '{"title":"titel","constructor":1}', 2],
    [7, 'j_2', 'dev_1', 'fremd', 'x', '{kaputt', 0],
  ]);
  // 'agents' already had its English name, so only its column changes here.
  expect(rows('SELECT table_name, field FROM journal_field ORDER BY hlc')).toEqual([
    ['tasks', 'title'],
    ['agents', 'role'],
  ]);
  expect(rows('SELECT * FROM journal_tombstone')).toEqual([['approvals', 'apr_9', '1']]);
  expect(
    rows("SELECT name FROM sqlite_master WHERE name IN ('journal_hlc', 'journal_feld', 'journal_grab')"),
  ).toEqual([['journal_hlc']]);
});
