import { execFileSync } from 'node:child_process';
import {
  existsSync,
  mkdtempSync,
  readdirSync,
  readFileSync,
  realpathSync,
  rmSync,
  statSync,
  symlinkSync,
  writeFileSync,
} from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import Database from 'better-sqlite3';
import { afterEach, beforeEach, expect, test } from 'vitest';
import { writeFiles } from '../import/testing.ts';
import { migrateAgentMd, migrateDepartmentsYaml, migrateProjectMd } from './headers.ts';
import { migrateDataDir } from './index.ts';

let folder = '';
let dataDir = '';
let log: string[] = [];

beforeEach(() => {
  folder = realpathSync(mkdtempSync(join(tmpdir(), 'norv-legacy-')));
  dataDir = join(folder, 'data');
  log = [];
});
afterEach(() => rmSync(folder, { recursive: true }));

const migrate = () => migrateDataDir(dataDir, (line) => log.push(line));
const read = (path: string) => readFileSync(join(dataDir, path), 'utf8');

const AGENT = `---
name: Ada
rolle: Texte aus dem Archiv
abteilung: text # id aus abteilungen.yaml
aufwand: mittel # niedrig · mittel · hoch
computer: keiner
mein_rechner: aus # aus · sehen · bedienen · voll — was der Agent auf deinem Rechner darf
connectoren: [mail, drive] # bleibt
modell_chat: null # für den Chat (null = wie modell)
herzschlag: alle 4h
stimme:
  anbieter: openai-kompatibel:Mein Dienst
  wunsch: { geschlecht: weiblich, charakter: [ruhig, hell] }
---

Rolle: aufwand: mittel
`;

test('an agent file gets the current names and keeps its comments, its order and its text', () => {
  const converted = migrateAgentMd(AGENT.replaceAll('\n', '\r\n'));
  expect(converted).toBe(`---
name: Ada
role: Texte aus dem Archiv
department: text # id aus departments.yaml
effort: medium # low · medium · high
computer: none
computer_use: off # off · see · operate · full — was der Agent auf deinem Rechner darf
connectors: [mail, drive] # bleibt
chat_model: null # für den Chat (null = wie model)
heartbeat: alle 4h
voice:
  provider: openai-compatible:Mein Dienst
  wish: {gender: female, character: [calm, bright]}
---

Rolle: aufwand: mittel
`);
  expect(migrateAgentMd(converted ?? '')).toBeNull();
});

test.each([
  ['no header', 'rolle: x\n'],
  ['a header that is not closed', '---\nrolle: x\n'],
  ['a header that is a list', '---\n- rolle: x\n---\n'],
  ['a header with an error', '---\nrolle: "x\n---\n'],
  ['both names', '---\nrolle: x\nrole: y\n---\n'],
  ['old words in the text only', '---\nrole: x\n---\nrolle: x\n'],
])('a file is left alone: %s', (_, text) => {
  expect(migrateAgentMd(text)).toBeNull();
});

test('the files of projects and departments are converted in the same way', () => {
  const project = '---\nziel: X\nstatus: aktiv # aktiv · pausiert · fertig\n---\nText';
  expect(migrateProjectMd(project)).toBe('---\ngoal: X\nstatus: active # active · paused · done\n---\nText');
  const hint = '# Zuordnung: `abteilung: <id>` in AGENT.md bzw. PROJEKT.md.\n';
  expect(migrateDepartmentsYaml(`${hint}- id: a\n- id: b\n  eltern: a # oben\n`)).toBe(
    '# Zuordnung: `department: <id>` in AGENT.md bzw. PROJECT.md.\n- id: a\n- id: b\n  parent: a # oben\n',
  );
});

test('a data folder with all old names gets the current ones, and a second start does nothing', () => {
  const external = join(folder, 'eigener Ordner');
  writeFiles(external, {
    '.norv/PROJEKT.md': '---\nziel: Eigenes\n---\n',
    '.norv/auftraege/t/x': 'x',
    'dateien/mine': 'x',
  });
  writeFiles(dataDir, {
    'arbeit/ada/auftraege/t/x': 'task',
    'arbeit/ada/anhaenge/a/x': 'attachment',
    'arbeit/ada/artefakte/a/x': 'artifact',
    'norv/anhaenge/a/x': 'x',
    'projekte/a/PROJEKT.md': '---\nziel: Oben\n---\n',
    'projekte/a/dateien/x': 'x',
    'projekte/a/ergebnisse/x': 'x',
    'projekte/a/.norv/.gitignore': '# (PROJEKT.md/MEMORY.md darfst du committen)\nauftraege/\n',
    'projekte/1/2/3/4/5/6/PROJEKT.md': 'x',
    'projekte/1/2/3/4/5/6/7/PROJEKT.md': 'x',
    'projekte/a/node_modules/m/PROJEKT.md': 'x',
    'abteilungen.yaml': '- id: b\n  eltern: a\n',
    'gedaechtnis/fakten.jsonl': '{"ebene":"projekt","art":"fakt","text":"T"}\n\nkein JSON\n',
    'gedaechtnis/goldset.json': '[{"frage":"F?","erwartet":["f"],"bereich":"alles"}]',
    'archiv/projekte/p/x': 'x',
    'einrichtung.json': '{ "code": "C", "seit": "S" }',
    'update-verfuegbar.json': '{"kanal":"beta","geprueft":"G"}',
    'preise.json': '{"m":{"ein":1,"aus":2,"cache":3}}',
    '.master-key-gesichert': 'x',
    'agents/ada/AGENT.md': AGENT,
  });
  execFileSync('chmod', ['600', join(dataDir, 'einrichtung.json')]);
  const db = new Database(join(dataDir, 'norv.db'));
  db.exec('CREATE TABLE projekte (pfad TEXT, ort TEXT)');
  const addProject = db.prepare("INSERT INTO projekte VALUES (?, 'extern')");
  for (const path of [external, 'relative', join(folder, 'gone')]) addProject.run(path);
  db.close();

  const done = migrate();
  expect(done).toContain('arbeit → work');
  expect(done).toContain('agents/ada/AGENT.md: Kopf englisch');
  expect(log).toEqual([`Datenordner auf englische Namen umgestellt (${done.length} Schritte)`]);
  expect(readdirSync(dataDir).sort()).toEqual(
    [
      '.master-key-backed-up',
      'agents',
      'archive',
      'departments.yaml',
      'memory',
      'norv',
      'norv.db',
      'prices.json',
      'projects',
      'setup-code.json',
      'update-available.json',
      'work',
    ].sort(),
  );
  const files: [path: string, content: string][] = [
    ['work/ada/tasks/t/x', 'task'],
    ['work/ada/attachments/a/x', 'attachment'],
    ['work/ada/artifacts/a/x', 'artifact'],
    ['norv/attachments/a/x', 'x'],
    ['projects/a/PROJECT.md', '---\ngoal: Oben\n---\n'],
    ['projects/a/files/x', 'x'],
    ['projects/a/results/x', 'x'],
    ['projects/a/.norv/.gitignore', '# (PROJECT.md/MEMORY.md darfst du committen)\ntasks/\n'],
    ['projects/1/2/3/4/5/6/PROJECT.md', 'x'],
    ['projects/1/2/3/4/5/6/7/PROJEKT.md', 'x'],
    ['projects/a/node_modules/m/PROJEKT.md', 'x'],
    ['departments.yaml', '- id: b\n  parent: a\n'],
    ['memory/facts.jsonl', '{"scope":"project","kind":"fact","text":"T"}\n\nkein JSON\n'],
    ['archive/projects/p/x', 'x'],
    ['setup-code.json', '{"code":"C","since":"S"}'],
    ['update-available.json', '{"channel":"beta","checked":"G"}'],
  ];
  for (const [path, content] of files) expect([path, read(path)]).toEqual([path, content]);
  expect(JSON.parse(read('memory/goldset.json'))).toEqual([{ question: 'F?', expected: ['f'], area: 'all' }]);
  expect(JSON.parse(read('prices.json'))).toEqual({ m: { input: 1, output: 2, cache: 3 } });
  expect(statSync(join(dataDir, 'setup-code.json')).mode & 0o777).toBe(0o600);
  expect(readFileSync(join(external, '.norv/PROJECT.md'), 'utf8')).toBe('---\ngoal: Eigenes\n---\n');
  expect([existsSync(join(external, '.norv/tasks/t/x')), existsSync(join(external, 'dateien/mine'))]).toEqual(
    [true, true],
  );

  log = [];
  expect([migrate(), log]).toEqual([[], []]);
});

test('if both names exist nothing is overwritten, and an interrupted rename is completed', () => {
  writeFiles(dataDir, {
    'arbeit/x': 'old',
    'work/ada/auftraege/x': 'x',
    'einrichtung.json': '{"seit":1}',
    'setup-code.json': '{"since":1}',
    'update-verfuegbar.json': '{"kanal":1}',
    'update-available.json': '{"channel":2}',
    'preise.json': '{',
  });
  expect(migrate()).toEqual(['work/ada/auftraege → work/ada/tasks', 'preise.json → prices.json']);
  const both = (old: string, now: string) =>
    `Migration: ${old} und ${now} gibt es beide — ${old} bleibt, bitte von Hand zusammenführen`;
  expect(log).toEqual([
    both('arbeit', 'work'),
    both('update-verfuegbar.json', 'update-available.json'),
    'Migration: prices.json ist kein gültiges JSON — bleibt, wie es ist',
    'Datenordner auf englische Namen umgestellt (2 Schritte)',
  ]);
  expect(existsSync(join(dataDir, 'einrichtung.json'))).toBe(false);
});

test('links and special files that an agent has put into its folders are skipped', () => {
  const target = join(folder, 'outside.md');
  writeFileSync(target, '---\nziel: X\n---\n');
  writeFiles(folder, { 'elsewhere/auftraege/x': 'x' });
  writeFiles(dataDir, {
    'projects/link/keep': '',
    'projects/meta/PROJECT.md': '---\ngoal: X\n---\n',
    'projects/fifo/keep': '',
    'work/ada/keep': '',
  });
  symlinkSync(target, join(dataDir, 'projects/link/PROJECT.md'));
  symlinkSync(join(folder, 'elsewhere'), join(dataDir, 'projects/meta/.norv'));
  symlinkSync(join(folder, 'elsewhere'), join(dataDir, 'work/ada/auftraege'));
  execFileSync('mkfifo', [
    join(dataDir, 'projects/fifo/PROJECT.md'),
    join(dataDir, 'projects/link/PROJEKT.md'),
  ]);

  expect(migrate()).toEqual([]);
  expect(readFileSync(target, 'utf8')).toBe('---\nziel: X\n---\n');
  expect(existsSync(join(folder, 'elsewhere/auftraege/x'))).toBe(true);
});
