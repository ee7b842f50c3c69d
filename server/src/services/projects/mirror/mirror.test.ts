import { execFileSync } from 'node:child_process';
import {
  chmodSync,
  chownSync,
  cpSync,
  existsSync,
  mkdirSync,
  readdirSync,
  readFileSync,
  renameSync,
  rmSync,
  statSync,
  symlinkSync,
  truncateSync,
  utimesSync,
  writeFileSync,
} from 'node:fs';
import { dirname, join } from 'node:path';
import { setTimeout } from 'node:timers/promises';
import { OWNER_ID } from '@norv/shared/team/people';
import { afterEach, beforeEach, expect, onTestFinished, test, vi } from 'vitest';
import { shortTimeText } from '#base/time/berlin-time.ts';
import { testAgent, testTask } from '#db/store/testing.ts';
import { whenIdle } from '#engine/chats/queue.ts';
import type { NodeConnection } from '#services/node/hub/connection.ts';
import { type DeviceFolders, deviceFolders, writeFiles } from '#services/node/project-folders/testing.ts';
import { git } from '../testing.ts';
import { Mirror } from './index.ts';
import { PROJECT_ID as ID, mirroredProject } from './testing.ts';

let folders: DeviceFolders;
beforeEach(() => {
  folders = deviceFolders();
  vi.stubEnv('HOME', folders.home);
});
afterEach(() => {
  vi.unstubAllEnvs();
  folders.remove();
});

const mirrored = (files?: Record<string, string>) => mirroredProject(folders, files);

test('a repository is mirrored with its history, but without ignored files and credentials', async () => {
  const { app, sync, inMirror, mirrorHas, differences, mirror } = mirrored({
    '-notes.md': 'mine',
    'run.sh': 'echo hello',
    'build/out.txt': 'committed',
    '.gitignore': '.env\n',
    '.env': 'SECRET=1',
    ['__proto__']: 'a file',
  });
  chmodSync(join(app, 'run.sh'), 0o755);
  git(app, 'init', '-q', '-b', 'main');
  git(app, 'add', '.');
  git(app, 'commit', '-qm', 'first version');
  git(app, 'remote', 'add', 'origin', 'https://jonas:s3cr3t-token@git.example.test/app.git');
  git(app, 'config', 'http.https://jonas:s3cr3t-token@git.example.test/.extraHeader', 'Basic s3cr3t-token');
  git(app, 'config', 'credential.helper', '!echo s3cr3t-token');
  writeFileSync(join(app, '.git/logs/HEAD'), 'pull https://jonas:s3cr3t-token@git.example.test main\n', {
    flag: 'a',
  });

  expect(await sync()).toMatchObject({ pulled: 5, pushed: 0, conflicts: [] });
  expect(git(inMirror, 'log', '--format=%s')).toBe('first version');
  expect(git(inMirror, 'status', '--porcelain')).toBe('');
  expect(git(inMirror, 'remote', 'get-url', 'origin')).toBe('https://git.example.test/app.git');
  expect(statSync(join(inMirror, 'run.sh')).mode & 0o111).toBe(0o111);
  expect(mirrorHas('-notes.md')).toBe('mine');
  expect(execFileSync('sh', ['-c', 'grep -rl s3cr3t-token . || true'], { cwd: inMirror }).toString()).toBe(
    '',
  );
  expect(existsSync(join(inMirror, '.env'))).toBe(false);
  expect(differences()).toBe(`Only in ${app}: .env\n`);
  expect(mirror.status(ID)).toMatchObject({
    pending: 0,
    rejected: [],
    git: { branch: 'main', dirty: false },
  });

  // All changes that an agent makes in `.git` are undone.
  rmSync(join(inMirror, '.git/refs'), { recursive: true });
  symlinkSync(folders.home, join(inMirror, '.git/refs'));
  rmSync(join(inMirror, '.git/HEAD'));
  mkdirSync(join(inMirror, '.git/HEAD/x'), { recursive: true });
  writeFileSync(join(inMirror, '.git/hooks/post-checkout'), 'evil');
  await sync();
  expect(git(inMirror, 'log', '--format=%s')).toBe('first version');
  expect(existsSync(join(inMirror, '.git/hooks/post-checkout'))).toBe(false);
  expect(mirror.status(ID)?.rejected).toEqual([]);
});

test('changes on both sides are merged, and no version is lost', async () => {
  const { app, sync, mirror, inMirror, onDevice, mirrorHas, differences } = mirrored({
    'a.txt': 'a0',
    'b.txt': 'b0',
    'c.txt': 'c0',
    'both.txt': '0',
    'old/deep.txt': 'x',
  });
  await sync();
  const settle = async () => {
    const result = await sync();
    await sync();
    expect(differences()).toBe('');
    return result;
  };

  writeFiles(app, { 'a.txt': 'a by person', 'new/person.txt': 'new' });
  writeFiles(inMirror, { 'b.txt': 'b by agent', 'new/agent.txt': 'new' });
  rmSync(join(inMirror, 'old'), { recursive: true });
  expect(await settle()).toMatchObject({ pulled: 2, pushed: 3, deleted: 0, conflicts: [] });
  expect([mirrorHas('a.txt'), onDevice('b.txt'), existsSync(join(app, 'old'))]).toEqual([
    'a by person',
    'b by agent',
    false,
  ]);

  for (const round of ['1', '2']) {
    writeFiles(app, { 'both.txt': `person ${round}` });
    writeFiles(inMirror, { 'both.txt': `agent ${round}` });
    expect((await settle()).conflicts).toEqual(['both.txt']);
    expect(mirrorHas('both.txt')).toBe(`person ${round}`);
  }
  expect([onDevice('both.txt.conflict-norv'), onDevice('both.txt.2.conflict-norv')]).toEqual([
    'agent 1',
    'agent 2',
  ]);

  rmSync(join(app, 'a.txt'));
  writeFiles(inMirror, { 'a.txt': 'a by agent' });
  rmSync(join(inMirror, 'c.txt'));
  writeFiles(app, { 'c.txt': 'c by person' });
  await settle();
  expect([existsSync(join(app, 'a.txt')), onDevice('a.txt.conflict-norv'), onDevice('c.txt')]).toEqual([
    false,
    'a by agent',
    'c by person',
  ]);
  expect(mirror.status(ID)?.conflicts).toEqual(['both.txt', 'a.txt']);
  rmSync(join(app, 'a.txt.conflict-norv'));
  await settle();
  expect(mirror.status(ID)?.conflicts).toEqual(['both.txt']);

  // A folder becomes a file, and a file a folder.
  rmSync(join(app, 'new'), { recursive: true });
  writeFiles(app, { new: 'now a file' });
  rmSync(join(inMirror, 'b.txt'));
  writeFiles(inMirror, { 'b.txt/inner.txt': 'now a folder' });
  await settle();
  expect([mirrorHas('new'), onDevice('b.txt/inner.txt')]).toEqual(['now a file', 'now a folder']);
});

test('a folder that an agent only empties stays on the device, and one that it removes does not', async () => {
  const { app, sync, inMirror } = mirrored({ 'Eingang/Post/scan.pdf': 'x', 'Alt/2025/a.txt': 'y' });
  await sync();
  mkdirSync(join(inMirror, 'Archiv'));
  renameSync(join(inMirror, 'Eingang/Post/scan.pdf'), join(inMirror, 'Archiv/scan.pdf'));
  rmSync(join(inMirror, 'Alt/2025'), { recursive: true });
  await sync();
  expect(readdirSync(app, { recursive: true }).sort()).toEqual([
    ...['Alt', 'Archiv', 'Archiv/scan.pdf', 'Eingang', 'Eingang/Post'],
  ]);
});

test.each([
  ['', false],
  [' of an earlier release', true],
])(
  'an agent’s empty folders reach a device%s once, so that the person can remove them',
  async (_, isEarlier) => {
    const { app, sync, inMirror, device, engine } = mirrored({ 'a.txt': 'x' });
    const { mirrorManifest } = device;
    device.mirrorManifest = async (path) => {
      const { emptyFolders, ...answer } = await mirrorManifest.call(device, path);
      return isEarlier ? answer : { ...answer, emptyFolders };
    };
    await sync();
    const { text = '' } = engine.projects.context(ID, OWNER_ID) ?? {};
    expect(text.includes('Leere Ordner von dort fehlen im Spiegel')).toBe(isEarlier);
    mkdirSync(join(inMirror, '2027/Januar'), { recursive: true });
    mkdirSync(join(inMirror, '2027/Februar'));
    mkdirSync(join(inMirror, 'node_modules/x'), { recursive: true });
    await sync();
    expect(readdirSync(app, { recursive: true }).sort()).toEqual([
      ...['2027', '2027/Februar', '2027/Januar', 'a.txt'],
    ]);
    await setTimeout(100);
    await sync();
    rmSync(join(app, '2027/Januar'), { recursive: true });
    await sync();
    expect(readdirSync(join(app, '2027'))).toEqual(['Februar']);
  },
);

test('agents can copy a template with its empty folders, and each side can rename and remove them', async () => {
  const { app, sync, inMirror, busy, differences } = mirrored({
    'Musterakte/Vollmacht/Vollmacht.docx': 'x',
    'Musterakte/Urkunden/.DS_Store': 'how the Finder shows it',
  });
  mkdirSync(join(app, 'Musterakte/Kosten'));
  mkdirSync(join(app, 'Musterakte/Post/Eingang'), { recursive: true });
  const settle = async () => {
    const result = await sync();
    const once = readdirSync(app, { recursive: true }).sort();
    await sync();
    expect(readdirSync(app, { recursive: true }).sort()).toEqual(once);
    expect(differences().replace(/^Only in .*: \.DS_Store\n/gm, '')).toBe('');
    return result;
  };
  expect(await settle()).toMatchObject({ pulled: 1, pushed: 0 });

  // The agent's task goes on while the person works in the same folder.
  busy.add('tsk_1');
  cpSync(join(inMirror, 'Musterakte'), join(inMirror, 'Müller'), { recursive: true });
  rmSync(join(inMirror, 'Musterakte/Urkunden'), { recursive: true });
  renameSync(join(app, 'Musterakte/Kosten'), join(app, 'Musterakte/Rechnungen'));
  await sync();
  expect(readdirSync(join(inMirror, 'Musterakte')).sort()).toEqual(['Post', 'Rechnungen', 'Vollmacht']);
  expect(existsSync(join(app, 'Müller'))).toBe(false);
  busy.clear();
  expect(await settle()).toMatchObject({ pushed: 1, removed: [], deleted: 0 });
  expect(readdirSync(join(app, 'Müller')).sort()).toEqual(['Kosten', 'Post', 'Urkunden', 'Vollmacht']);
  expect(readdirSync(join(app, 'Musterakte')).sort()).toEqual(['Post', 'Rechnungen', 'Vollmacht']);

  renameSync(join(inMirror, 'Müller'), join(inMirror, 'Meier'));
  renameSync(join(app, 'Musterakte'), join(app, 'Vorlage'));
  await settle();
  expect(readdirSync(app).sort()).toEqual(['Meier', 'Vorlage']);

  // A file that one side puts into a folder outlives the other side's removal.
  rmSync(join(inMirror, 'Meier/Kosten'), { recursive: true });
  writeFiles(app, { 'Meier/Kosten/Rechnung.pdf': 'x' });
  rmSync(join(app, 'Vorlage/Post'), { recursive: true });
  writeFiles(inMirror, { 'Vorlage/Post/Eingang/Brief.pdf': 'y' });
  await settle();
  expect(readdirSync(join(app, 'Meier/Kosten'))).toEqual(['Rechnung.pdf']);
  expect(readdirSync(join(app, 'Vorlage/Post/Eingang'))).toEqual(['Brief.pdf']);

  // A mirror without its folders was lost, and not tidied up by an agent.
  rmSync(inMirror, { recursive: true });
  await settle();
  expect(readdirSync(join(app, 'Meier')).sort()).toEqual(['Kosten', 'Post', 'Urkunden', 'Vollmacht']);
});

test.each([
  ['a document keeps its date when an agent moves it', false],
  ['in a repository, a moved file is new, so that builds notice it', true],
])('%s', async (_, isRepository) => {
  const { app, sync, inMirror } = mirrored({ 'scan.pdf': 'Rechnung', 'b.txt': 'b' });
  if (isRepository) git(app, 'init', '-q');
  const scanned = new Date('2026-03-05T10:00:00Z');
  utimesSync(join(app, 'scan.pdf'), scanned, scanned);
  await sync();
  mkdirSync(join(inMirror, 'März'));
  renameSync(join(inMirror, 'scan.pdf'), join(inMirror, 'März/scan.pdf'));
  await sync();
  const { mtime } = statSync(join(app, 'März/scan.pdf'));
  expect(mtime.toISOString() === scanned.toISOString()).toBe(!isRepository);
});

test('a file that the person saves again during a sync causes no conflict', async () => {
  const { app, sync, device, onDevice, mirrorHas, inMirror } = mirrored({ 'a.txt': 'v0', 'b.txt': 'v0' });
  await sync();
  writeFiles(app, { 'a.txt': 'v1' });
  writeFiles(inMirror, { 'b.txt': 'by agent' });
  let manifests = 0;
  device.beforeRequest = (request) => {
    if (request === 'mirrorManifest' && ++manifests === 2) {
      writeFiles(app, { 'a.txt': 'v2', 'b.txt': 'by agent, then person' });
    }
  };
  expect((await sync()).conflicts).toEqual([]);
  expect((await sync()).conflicts).toEqual([]);
  expect([mirrorHas('a.txt'), mirrorHas('b.txt')]).toEqual(['v2', 'by agent, then person']);
  expect(onDevice('b.txt')).toBe('by agent, then person');
  expect(readdirSync(app).sort()).toEqual(['a.txt', 'b.txt']);
});

test('a file that the person saves during a write-back is kept, with the agent’s version beside it', async () => {
  const { app, sync, device, inMirror, onDevice, mirrorHas } = mirrored({ 'a.txt': 'v0', 'gone.txt': 'v0' });
  chmodSync(join(app, 'a.txt'), 0o600);
  await sync();
  writeFiles(inMirror, { 'a.txt': 'agent' });
  rmSync(join(inMirror, 'gone.txt'));
  device.beforeRequest = (request) => {
    if (request === 'mirrorWrite') writeFiles(app, { 'a.txt': 'person', 'gone.txt': 'person' });
  };
  expect((await sync()).conflicts.sort()).toEqual(['a.txt', 'gone.txt']);
  expect([onDevice('a.txt'), mirrorHas('a.txt'), mirrorHas('gone.txt')]).toEqual([
    'person',
    'person',
    'person',
  ]);
  expect(onDevice('a.txt.conflict-norv')).toBe('agent');
  expect(statSync(join(app, 'a.txt.conflict-norv')).mode & 0o777).toBe(0o600);
});

test('an agent cannot reveal ignored files by changing the ignore rules', async () => {
  const { app, sync, inMirror, onDevice, mirrorHas } = mirrored({
    '.gitignore': '.env\n*.log\n',
    '.env': 'SECRET=1',
    'a.txt': 'a',
  });
  git(app, 'init', '-q');
  await sync();
  writeFileSync(join(inMirror, '.gitignore'), '*.log\n');
  writeFiles(inMirror, { 'sub/.gitignore': '!*.log\n' });
  expect((await sync()).conflicts).toEqual(['.gitignore']);
  expect(onDevice('.gitignore')).toBe('.env\n*.log\n');
  expect(onDevice('.gitignore.conflict-norv')).toBe('*.log\n');
  rmSync(join(inMirror, '.gitignore'));
  await sync();
  await sync();
  expect(mirrorHas('.gitignore')).toBe('.env\n*.log\n');
  expect(existsSync(join(inMirror, '.env'))).toBe(false);

  // Changed rules that reveal nothing are copied to the device.
  writeFileSync(join(inMirror, '.gitignore'), '.env*\n!.env.example\n');
  expect((await sync()).conflicts).toEqual([]);
  expect(onDevice('.gitignore')).toBe('.env*\n!.env.example\n');
  expect(onDevice('sub/.gitignore')).toBe('!*.log\n');
});

test('a secret stays on the laptop after a switch to a branch that does not ignore it yet', async () => {
  const { app, sync, inMirror, onDevice } = mirrored({ '.gitignore': '*.log\n', 'a.txt': 'a' });
  git(app, 'init', '-q', '-b', 'old');
  git(app, 'add', '.');
  git(app, 'commit', '-qm', 'first');
  git(app, 'switch', '-qc', 'main');
  writeFiles(app, { '.gitignore': '*.log\n.env\n', '.env': 'SECRET=1' });
  git(app, 'commit', '-qam', 'rules');
  await sync();
  git(app, 'switch', '-q', 'old');
  writeFiles(app, { 'new.txt': 'of the person' });
  await sync();
  const seen = () => readdirSync(inMirror).sort();
  expect(seen()).toEqual(['.git', '.gitignore', 'a.txt', 'new.txt']);

  writeFiles(inMirror, { '.gitignore': '!.env\n' });
  expect((await sync()).conflicts).toEqual(['.gitignore']);
  await sync();
  expect(seen()).not.toContain('.env');
  expect(onDevice('.env')).toBe('SECRET=1');
});

test('many deletions or an emptied folder need a confirmation', async () => {
  const files = Object.fromEntries(Array.from({ length: 52 }, (_, i) => [`${i}.txt`, String(i)]));
  const { sync, mirror, inMirror, app, device } = mirrored(files);
  await sync();
  for (let i = 0; i < 51; i++) rmSync(join(inMirror, `${i}.txt`));
  writeFiles(inMirror, { 'new.txt': 'x' });
  device.requests.length = 0;
  expect((await mirror.sync(ID)).error).toBe(
    '51 Dateien fehlen in der Kopie der Agenten und würden auch im Ordner auf MacBook gelöscht: 0.txt, 1.txt, 10.txt, 11.txt, 12.txt und 46 weitere. Zur Sicherheit angehalten: Auf der Projektseite bestätigst du das Löschen oder holst die Dateien zurück.',
  );
  expect(device.requests).toEqual(['gitManifest', 'mirrorManifest']);
  expect(mirror.status(ID)?.errorCode).toBe('too_many_deletes');
  expect(readdirSync(app)).toHaveLength(52);
  expect(await sync({ allowDeletes: true })).toMatchObject({ pushed: 52 });
  expect(mirror.status(ID)).toMatchObject({ errorCode: null, error: null });

  for (const name of readdirSync(inMirror)) rmSync(join(inMirror, name));
  writeFiles(app, { 'new.txt': 'person' });
  expect((await mirror.sync(ID)).error).toContain('1 Datei fehlt in der Kopie der Agenten');
  expect(readdirSync(app).sort()).toEqual(['51.txt', 'new.txt']);

  // A mirror that was deleted as a whole is filled again.
  rmSync(inMirror, { recursive: true });
  mkdirSync(inMirror);
  expect(await sync()).toMatchObject({ pulled: 2, pushed: 0 });

  // The person may have cleaned up the laptop, and the mirror then has the only copies.
  for (const name of readdirSync(app)) rmSync(join(app, name));
  expect((await mirror.sync(ID)).error).toContain('2 Dateien fehlen im Ordner auf MacBook');
  // Neither a lost connection nor a new file there answers the question.
  device.beforeRequest = () => device.close();
  await mirror.sync(ID);
  device.beforeRequest = null;
  device.closed = false;
  writeFiles(app, { 'later.txt': 'later' });
  expect((await mirror.sync(ID)).error).toContain('2 Dateien fehlen im Ordner auf MacBook');
  expect(readdirSync(inMirror)).toHaveLength(2);
  expect(await sync({ undoDeletes: true })).toMatchObject({ pushed: 2, deleted: 0 });
  expect(readdirSync(app)).toEqual(readdirSync(inMirror));
  for (const name of readdirSync(app)) rmSync(join(app, name));
  expect(await sync({ allowDeletes: true })).toMatchObject({ deleted: 3 });
});

test('deleted files come back, but not the earlier places of moved ones', async () => {
  const programmes = Array.from({ length: 51 }, (_, i) => `programme/${i}.pdf`);
  const files = ['dvorak/stimme.pdf', 'elgar/stimme.pdf', 'scans/oboe.pdf', ...programmes];
  const { sync, mirror, app, inMirror, differences } = mirrored({
    ...Object.fromEntries(files.map((path) => [path, path])),
    'dvorak/leer.csv': 'template',
    'elgar/leer.csv': 'template',
  });
  await sync();
  rmSync(join(inMirror, 'programme'), { recursive: true });
  renameSync(join(inMirror, 'scans'), join(inMirror, 'mozart'));
  expect((await mirror.sync(ID)).error).toContain('51 Dateien fehlen in der Kopie');
  renameSync(join(app, 'dvorak'), join(app, 'janacek'));
  rmSync(join(app, 'elgar'), { recursive: true });
  await sync({ undoDeletes: true });
  expect(differences()).toBe('');
  expect(readdirSync(join(app, 'programme'))).toHaveLength(51);
  const others = readdirSync(app, { recursive: true })
    .map(String)
    .filter((path) => !path.startsWith('programme'));
  expect(others.filter((path) => path.includes('.')).sort()).toEqual([
    ...['elgar/leer.csv', 'elgar/stimme.pdf'],
    ...['janacek/leer.csv', 'janacek/stimme.pdf', 'mozart/oboe.pdf'],
  ]);
});

test('a file that the person takes out of the bin while it comes back is no conflict', async () => {
  const { sync, mirror, app, device } = mirrored({ 'a.jpg': 'photo' });
  await sync();
  rmSync(join(app, 'a.jpg'));
  expect((await mirror.sync(ID)).error).toContain('1 Datei fehlt im Ordner auf MacBook');
  device.beforeRequest = (request) => {
    if (request === 'mirrorWrite') writeFiles(app, { 'a.jpg': 'photo' });
  };
  expect(await sync({ undoDeletes: true })).toMatchObject({ conflicts: [] });
  expect(readdirSync(app)).toEqual(['a.jpg']);
});

test('a restored backup undoes nothing that the person has done since, and the agent’s waiting work arrives', async () => {
  const { app, engine, sync, inMirror, onDevice, differences, device } = mirrored({
    'angebot.txt': 'v0',
    'alt.txt': 'v0',
    'agent.txt': 'v0',
    README: 'v0',
    Readme: 'v0',
  });
  await sync();
  device.closed = true;
  writeFiles(inMirror, { 'agent.txt': 'by agent' });
  const home = join(engine.projects.deviceRoot, ID);
  const backup = join(folders.top, 'backup');
  // A backup cannot contain two names that are equal on a Mac.
  cpSync(home, backup, { recursive: true, filter: (path) => !path.endsWith('Readme') });
  rmSync(join(inMirror, 'agent.txt'));

  writeFiles(app, { 'angebot.txt': 'v1', 'neu.txt': 'v1' });
  rmSync(join(app, 'alt.txt'));
  device.closed = false;
  await sync({ allowDeletes: true });
  writeFiles(app, { 'agent.txt': 'v0' });

  rmSync(home, { recursive: true });
  cpSync(backup, home, { recursive: true });
  // The daemon has started before the device connects.
  const restarted = new Mirror(engine);
  device.closed = true;
  await restarted.sync(ID);
  device.closed = false;
  expect(await restarted.sync(ID)).toMatchObject({ error: null, conflicts: [], pushed: 1, deleted: 1 });
  expect(readdirSync(app).sort()).toEqual(['README', 'Readme', 'agent.txt', 'angebot.txt', 'neu.txt']);
  expect([onDevice('angebot.txt'), onDevice('agent.txt')]).toEqual(['v1', 'by agent']);
  expect(differences()).toBe('');
});

test('files that were renamed before the update from version 0.40 appear only once after it', async () => {
  const { app, sync, inMirror, stateFile, engine, differences } = mirrored({ a: 'a', b: 'b' });
  await sync();
  const { deviceId: _deviceId, ...stored } = JSON.parse(readFileSync(stateFile, 'utf8'));
  writeFileSync(stateFile, JSON.stringify(stored));
  renameSync(join(app, 'a'), join(app, 'by person'));
  renameSync(join(inMirror, 'b'), join(inMirror, 'by agent'));
  expect(await new Mirror(engine).sync(ID)).toMatchObject({ error: null });
  expect(readdirSync(app).sort()).toEqual(['by agent', 'by person']);
  expect(differences()).toBe('');

  // If the computer was paired again after the last sync, the person may have cleaned it up before.
  const syncedAt = '2026-01-01T00:00:00.000Z';
  const { deviceId: _later, ...beforePairing } = JSON.parse(readFileSync(stateFile, 'utf8'));
  writeFileSync(stateFile, JSON.stringify({ ...beforePairing, syncedAt }));
  rmSync(join(app, 'by person'));
  expect(await new Mirror(engine).sync(ID)).toMatchObject({ error: null, deleted: 0 });
  expect(readdirSync(app).sort()).toEqual(['by agent', 'by person']);
});

test('whether a file is executable is synced like its content', async () => {
  const { app, sync, inMirror, device, stateFile, engine, differences } = mirrored({
    a: 'a',
    b: 'b',
    c: 'c',
    text: 'v0',
  });
  await sync();
  const isExecutable = (path: string) => (statSync(path).mode & 0o100) !== 0;
  /** The executable files on the device and in the mirror. */
  const executable = () =>
    [app, inMirror].map((folder) =>
      readdirSync(folder)
        .filter((name) => isExecutable(join(folder, name)))
        .join(' '),
    );
  const staysQuiet = async (mirror = engine.mirror) => {
    for (let i = 0; i < 5; i++) {
      expect(await mirror.sync(ID)).toMatchObject({ pulled: 0, pushed: 0, conflicts: [], error: null });
    }
  };
  chmodSync(join(app, 'a'), 0o755);
  chmodSync(join(inMirror, 'b'), 0o755);
  // The access list for agents' containers sets only the group's bit.
  writeFiles(inMirror, { text: 'by agent' });
  chmodSync(join(inMirror, 'text'), 0o674);
  expect(await sync()).toMatchObject({ pulled: 1, pushed: 2, conflicts: [] });
  expect(executable()).toEqual(['a b', 'a b']);
  expect(statSync(join(app, 'text')).mode & 0o777).toBe(0o644);
  await staysQuiet();
  chmodSync(join(app, 'b'), 0o644);
  chmodSync(join(inMirror, 'a'), 0o644);
  expect(await sync()).toMatchObject({ pulled: 1, pushed: 1, conflicts: [] });
  expect(executable()).toEqual(['', '']);
  await staysQuiet();

  // The person changes the text of one file and only the mode of another one, and the agent does the opposite.
  writeFiles(app, { a: 'new text' });
  chmodSync(join(inMirror, 'a'), 0o755);
  chmodSync(join(app, 'b'), 0o755);
  writeFiles(inMirror, { b: 'new text' });
  rmSync(join(app, 'c'));
  chmodSync(join(inMirror, 'c'), 0o755);
  expect(await sync()).toMatchObject({ pulled: 1, pushed: 1, deleted: 1, conflicts: [] });
  await sync();
  expect(executable()).toEqual(['a b', 'a b']);
  expect(execFileSync('cat', ['a', 'b'], { cwd: app, encoding: 'utf8' })).toBe('new text'.repeat(2));
  expect(differences()).toBe('');
  await staysQuiet();
  for (const name of ['a', 'b']) chmodSync(join(app, name), 0o644);
  writeFiles(app, { c: 'c' });
  await sync();

  // An earlier release has stored hashes alone. With them, a change of the content on one side is no conflict.
  chmodSync(join(app, 'a'), 0o755);
  chmodSync(join(app, 'b'), 0o755);
  await sync();
  const { base, ...state } = JSON.parse(readFileSync(stateFile, 'utf8'));
  const hashes = Object.entries(base).map(([path, version]) => [path, String(version).slice(0, 64)]);
  writeFileSync(stateFile, JSON.stringify({ ...state, base: Object.fromEntries(hashes) }));
  writeFiles(app, { a: 'by person' });
  writeFiles(inMirror, { b: 'by agent' });
  chmodSync(join(app, 'c'), 0o755);
  const updated = new Mirror(engine);
  expect(await updated.sync(ID)).toMatchObject({ pulled: 2, pushed: 1, conflicts: [] });
  expect(executable()).toEqual(['a b c', 'a b c']);

  // Without a baseline, equal contents are no conflict either.
  writeFileSync(stateFile, JSON.stringify({ ...state, base: {} }));
  chmodSync(join(app, 'a'), 0o644);
  const first = new Mirror(engine);
  expect(await first.sync(ID)).toMatchObject({ pulled: 1, pushed: 0, conflicts: [] });
  expect(executable()).toEqual(['b c', 'b c']);

  // On a disk without execute bits, each file counts as executable.
  const { mirrorManifest } = device;
  device.mirrorManifest = async (path) => {
    const { files, ...answer } = await mirrorManifest.call(device, path);
    for (const [name, [size, time, hash]] of Object.entries(files)) files[name] = [size, time, hash, true];
    return { files, ...answer };
  };
  device.mirrorPack = async (_path, files) => {
    for (const name of files) chmodSync(join(app, name), 0o777);
    return execFileSync('tar', ['-cz', ...files], { cwd: app });
  };
  writeFiles(inMirror, { new: 'by agent' });
  expect(await sync()).toMatchObject({ pulled: 2, pushed: 1 });
  expect(await sync()).toMatchObject({ pulled: 1, pushed: 0 });
  await staysQuiet();
});

test.runIf(process.getuid?.() === 0)('agents can make the files of the computer executable', async () => {
  const { sync, inMirror, app, engine } = mirrored({ a: 'a', b: 'b' });
  await sync();
  /** Changes modes as the user of the containers does. */
  const chmod = (...args: string[]) => execFileSync('chmod', args, { cwd: inMirror, uid: 1000, gid: 1000 });
  chmod('+x', 'a');
  // A restore leaves all files to root.
  chownSync(join(inMirror, 'b'), 0, 0);
  const restarted = new Mirror(engine);
  await restarted.sync(ID);
  expect(statSync(join(app, 'a')).mode & 0o777).toBe(0o755);
  chmod('+x', 'b');
  chmod('-x', 'a');
  expect(await restarted.sync(ID)).toMatchObject({ pushed: 2 });
  expect([statSync(join(app, 'a')).mode & 0o777, statSync(join(app, 'b')).mode & 0o777]).toEqual([
    0o644, 0o755,
  ]);
});

test('a pipe in place of ignore rules blocks only one listing', async () => {
  const { app, sync, inMirror, mirrorHas, onDevice } = mirrored({ '.gitignore': 'x\n', 'sub/a.txt': 'v0' });
  git(app, 'init', '-q');
  await sync();
  rmSync(join(inMirror, '.gitignore'));
  for (const path of ['.gitignore', 'sub/.gitignore']) execFileSync('mkfifo', [join(inMirror, path)]);
  // The real git waits for a minute here until it is stopped.
  const bin = join(folders.top, 'bin');
  writeFiles(bin, {
    git: `#!/bin/sh
case "$*" in *ls-files*) [ -z "$(find . -name .gitignore -type p)" ] || kill -9 $$;; esac
PATH='${process.env.PATH}' exec git "$@"`,
  });
  chmodSync(join(bin, 'git'), 0o755);
  vi.stubEnv('PATH', `${bin}:${process.env.PATH}`);
  writeFiles(app, { 'sub/a.txt': 'v1' });
  expect(await sync()).toMatchObject({ pulled: 2, pushed: 0 });
  expect([mirrorHas('sub/a.txt'), mirrorHas('.gitignore'), onDevice('.gitignore')]).toEqual([
    'v1',
    'x\n',
    'x\n',
  ]);
  expect(existsSync(join(inMirror, 'sub/.gitignore'))).toBe(false);
});

test('the next sync completes one that a lost connection or a restart interrupted', async () => {
  const { engine, sync, mirror, device, inMirror, app, differences } = mirrored({
    'a.txt': 'v0',
    'b.txt': 'moved',
  });
  await sync();
  const large = 'x'.repeat(20 * 1024 * 1024);
  writeFiles(inMirror, { '1.txt': large, '2.txt': `${large}2`, 'a.txt': 'agent' });
  renameSync(join(inMirror, 'b.txt'), join(inMirror, 'c.txt'));
  let writes = 0;
  device.beforeRequest = (request) => {
    if (request === 'mirrorWrite' && ++writes === 2) device.closed = true;
  };
  expect((await mirror.sync(ID)).error).toBe('Mac-Verbindung getrennt');
  expect(existsSync(join(app, '1.txt'))).toBe(true);

  expect(await mirror.sync(ID)).toMatchObject({ offline: true });
  expect(await mirror.afterRun(ID)).toBe(
    'MacBook ist offline — 3 Dateien warten und gehen beim nächsten Verbinden zurück.',
  );
  device.closed = false;
  mkdirSync(join(engine.projects.deviceRoot, ID, '.pull/x-left'), { recursive: true });
  const afterRestart = new Mirror(engine);
  expect(await afterRestart.afterRun(ID)).toContain('3 Dateien in MacBook zurückgeschrieben · ');
  expect(differences()).toBe('');
  expect(existsSync(join(engine.projects.deviceRoot, ID, '.pull/x-left'))).toBe(false);
});

test('a person’s moves and edits after an interrupted sync do not count as an agent’s', async () => {
  const { app, sync, mirror, device, onDevice, mirrorHas, differences } = mirrored({
    'dvorak/viola.pdf': 'v0',
    'leihliste.csv': 'v0',
  });
  await sync();
  renameSync(join(app, 'dvorak'), join(app, 'janacek'));
  writeFiles(app, { 'leihliste.csv': 'v1', 'scan.pdf': 'scan' });
  let lists = 0;
  device.beforeRequest = (request) => {
    if (request === 'mirrorManifest' && ++lists === 2) device.closed = true;
  };
  expect((await mirror.sync(ID)).error).toBe('Mac-Verbindung getrennt');
  expect(mirror.status(ID)).toMatchObject({ waiting: 0 });

  renameSync(join(app, 'janacek'), join(app, 'dvorak'));
  renameSync(join(app, 'scan.pdf'), join(app, 'oboe.pdf'));
  writeFiles(app, { 'leihliste.csv': 'v2' });
  device.closed = false;
  expect(await sync()).toMatchObject({ pushed: 0, conflicts: [] });
  expect(readdirSync(app).sort()).toEqual(['dvorak', 'leihliste.csv', 'oboe.pdf']);
  expect([onDevice('dvorak/viola.pdf'), onDevice('leihliste.csv'), differences()]).toEqual(['v0', 'v2', '']);

  // While the files of a renamed folder are on their way, and after a restart meanwhile, they are still here.
  renameSync(join(app, 'dvorak'), join(app, 'janacek'));
  device.beforeRequest = (request) => {
    if (request === 'mirrorPack') throw new Error(mirrorHas('dvorak/viola.pdf'));
  };
  expect((await mirror.sync(ID)).error).toBe('v0');
});

test('while a task runs, files that it has not changed are still updated within seconds', async () => {
  const { app, mirror, busy, inMirror, mirrorHas, onDevice, device, events, engine } = mirrored({
    'a.txt': 'v0',
    'b.txt': 'v0',
  });
  const { agent, chat } = testAgent(engine.store);
  const taskId = testTask(engine.store, agent.id, chat.id);
  onTestFinished(device.reportChanges((path) => mirror.macChanged(device.deviceId, path)));
  await mirror.nodeConnected(device as unknown as NodeConnection);
  expect(await mirror.beforeRun(ID, taskId)).toEqual({ text: null });
  busy.add(taskId);
  writeFiles(inMirror, { 'b.txt': 'agent' });
  writeFiles(app, { 'a.txt': 'person', 'b.txt': 'person' });
  await vi.waitFor(() => expect(mirrorHas('a.txt')).toBe('person'), { timeout: 5_000 });
  await mirror.sync(ID);
  expect([mirrorHas('b.txt'), onDevice('b.txt')]).toEqual(['agent', 'person']);

  expect(await mirror.afterRun(ID, taskId)).toBe(
    '1 Konflikt (die Fassung im Ordner bleibt, eine geänderte des Agenten liegt als ….conflict-norv daneben, zum Öffnen umbenennen, etwa in „Angebot 2.docx“): b.txt.',
  );
  expect(onDevice('b.txt.conflict-norv')).toBe('agent');
  expect(events.at(-1)).toMatchObject({ type: 'project.mirror', mirror: { syncing: false, online: true } });
});

test('a correction that was saved a moment ago is here before the file is sent', async () => {
  const { app, sync, mirror, inMirror, mirrorHas } = mirrored({ 'angebot.txt': '2.000 €' });
  await sync();
  writeFiles(app, { 'angebot.txt': '2.500 €' });
  writeFiles(inMirror, { 'mail.txt': 'by the agent' });
  await mirror.beforeSending(['/elsewhere/angebot.txt']);
  expect(mirrorHas('angebot.txt')).toBe('2.000 €');
  await mirror.beforeSending([join(inMirror, 'angebot.txt')]);
  expect(mirrorHas('angebot.txt')).toBe('2.500 €');
  // The chat still reads what the agent has changed.
  expect(await mirror.afterTurn(ID, 'cht_1')).toContain('1 Datei in MacBook zurückgeschrieben');
});

test('several approvals in a row do not each ask a slow laptop for its files', async () => {
  const { sync, mirror, inMirror, device } = mirrored({ 'angebot.txt': '2.000 €' });
  await sync();
  const requestsDuring = async (work: () => Promise<unknown>) => {
    const before = device.requests.length;
    await work();
    return device.requests.length - before;
  };
  const approve = () => mirror.beforeSending([join(inMirror, 'angebot.txt')]);
  const once = await requestsDuring(approve);
  expect(await requestsDuring(() => Promise.all([approve(), approve(), approve()]))).toBe(once);
  expect(mirror.answer(ID)?.delivery).toContain('gehen nach dem Lauf zurück');
});

test('an agent that answers in a chat reads what a colleague has just changed on a network drive', async () => {
  const { app, sync, mirror, engine, mirrorHas, device } = mirrored({ 'kosten.csv': '10' });
  vi.stubEnv('HOME', '/dev/shm');
  await sync();
  const { agent } = testAgent(engine.store);
  const chat = engine.store.newChat(agent.id, ID, OWNER_ID);
  // The drive was away for a moment.
  renameSync(app, `${app}-away`);
  expect((await mirror.sync(ID)).error).toContain('nicht gefunden');
  renameSync(`${app}-away`, app);
  writeFiles(app, { 'kosten.csv': '12' });
  const seen: unknown[] = [];
  device.beforeRequest = () => seen.push(mirror.answer(ID)?.isCurrent);
  engine.sendMessage(chat.id, 'Was kostet es jetzt?');
  await whenIdle(engine);
  expect([mirrorHas('kosten.csv'), seen[0], mirror.answer(ID)?.isCurrent]).toEqual(['12', false, true]);
  // A changed text would be sent with each message, together with all other instructions.
  const { text = '' } = engine.projects.context(ID, engine.store.principalOf(chat.id)) ?? {};
  expect(text).toMatch(/Der Spiegel ist abgeglichen\./);
  expect(text).not.toMatch(/\d:\d\d/);
});

test('an agent that answers in a chat reads a price that was saved just before, also while photos are copied', async () => {
  const { app, mirror, mirrorHas, device } = mirrored({ 'angebot.txt': '1.000 €' });
  const report = vi.fn((path: string, isOngoing?: boolean) =>
    mirror.macChanged(device.deviceId, path, isOngoing),
  );
  onTestFinished(device.reportChanges(report));
  await mirror.nodeConnected(device as unknown as NodeConnection);
  writeFiles(app, { 'angebot.txt': '1.100 €' });
  await vi.waitFor(() => expect(report).toHaveBeenCalledWith(app, true), { timeout: 20_000 });
  await mirror.beforeTurn(ID);
  expect(mirrorHas('angebot.txt')).toBe('1.100 €');
  let photos = 0;
  const copying = setInterval(() => writeFiles(app, { [`Fotos/${photos++}.jpg`]: 'x' }), 100);
  onTestFinished(() => clearInterval(copying));
  await vi.waitFor(() => expect(photos).toBeGreaterThan(20), { timeout: 20_000 });
  writeFiles(app, { 'angebot.txt': '1.250 €' });
  await mirror.beforeTurn(ID);
  expect(mirrorHas('angebot.txt')).toBe('1.250 €');
  expect(report).toHaveBeenLastCalledWith(app, true);
});

test('a chat reads that nothing has arrived because the agent has added more than fits into the mirror', async () => {
  const { sync, mirror, inMirror, onDevice } = mirrored({ 'a.txt': 'v0' });
  await sync();
  const photos = Array.from({ length: 9 }, (_, number) => join(inMirror, `${number}.tif`));
  for (const path of photos) {
    writeFileSync(path, '');
    truncateSync(path, 240 * 1024 ** 2);
  }
  writeFiles(inMirror, { 'angebot.txt': 'neu' });
  expect(await mirror.afterRun(ID)).toMatch(/ fehlgeschlagen: Mit den Dateien, die Agenten angelegt haben, /);
  for (const path of photos) rmSync(path);
  await sync();
  expect(onDevice('angebot.txt')).toBe('neu');
});

test('a chat reads what has not arrived because its name is unreadable, like an umlaut in a ZIP from Windows', async () => {
  const { sync, mirror, inMirror, onDevice } = mirrored();
  await sync();
  const pathOf = (name: string) => Buffer.from(`${inMirror}/${name}`, 'latin1');
  mkdirSync(pathOf('Röcke'));
  for (const name of ['Röcke/1.jpg', 'Maße.csv', 'Hosen.csv']) writeFileSync(pathOf(name), 'neu');
  expect(await mirror.afterRun(ID)).toMatch(
    /^1 Datei in MacBook zurückgeschrieben\. Nicht übernommen \(.*\): Ma\ufffde\.csv, R\ufffdcke\.$/,
  );
  expect(onDevice('Hosen.csv')).toBe('neu');
});

test('a chat reads that an agent could not tidy up because the laptop has no room for the old versions', async () => {
  const { sync, mirror, inMirror, onDevice } = mirrored({ 'alt.txt': 'v0', 'b.txt': 'b' });
  await sync();
  const full = join(dirname(folders.rootsFile), 'ersetzte-dateien', 'full');
  mkdirSync(dirname(full));
  writeFileSync(full, '');
  truncateSync(full, 5 * 1024 ** 3);
  rmSync(join(inMirror, 'alt.txt'));
  expect(await mirror.afterRun(ID)).toMatch(
    /^Nicht ersetzt oder gelöscht, weil auf MacBook der Platz fehlt, /,
  );
  expect(onDevice('alt.txt')).toBe('v0');
});

test('a chat promises a version beside the person’s only if the laptop has stored it', async () => {
  const name = `${'Sterbeurkunde '.repeat(17)}.txt`;
  const { engine, sync, mirror, app, inMirror, mirrorHas } = mirrored({ [name]: 'v0' });
  await sync();
  // With the ending of such a version, the name is too long for the disk.
  writeFiles(app, { [name]: 'person' });
  writeFiles(inMirror, { [name]: 'agent' });
  expect(await mirror.afterRun(ID)).toMatch(/^Nicht übernommen /);
  expect(mirrorHas(name)).toBe('agent');
  expect(engine.store.messages(engine.store.norvChat(null, OWNER_ID)?.id ?? '', 9)).toEqual([]);
});

test('a person who has tidied up a folder reads once that its sync waits for them', async () => {
  const files = Object.fromEntries(Array.from({ length: 60 }, (_, i) => [`${i}.jpg`, String(i)]));
  const { engine, sync, mirror, app, inMirror, device } = mirrored(files);
  await sync();
  for (let i = 0; i < 55; i++) {
    rmSync(join(app, `${i}.jpg`));
    if (i > 50) await mirror.sync(ID);
  }
  const main = engine.store.norvChat(null, OWNER_ID)?.id ?? '';
  expect(engine.store.messages(main, 9).map(({ text }) => text)).toEqual([
    expect.stringMatching(/^Projekt „.+“: 52 Dateien fehlen .* Auf der Projektseite bestätigst du /),
  ]);

  // In a chat whose changes wait, they read it there.
  await sync({ undoDeletes: true });
  const { agent, chat } = testAgent(engine.store);
  device.closed = true;
  writeFiles(inMirror, { 'neu.txt': 'x' });
  await mirror.afterRun(ID, testTask(engine.store, agent.id, chat.id));
  device.closed = false;
  for (let i = 0; i < 55; i++) rmSync(join(app, `${i}.jpg`));
  await mirror.sync(ID);
  expect(engine.store.messages(chat.id, 9).at(-1)?.text).toContain('55 Dateien fehlen');
  expect(engine.store.messages(main, 9)).toHaveLength(1);
});

test('a run waits for a folder that was never mirrored, and otherwise uses the last mirrored state', async () => {
  const { engine, mirror, device, app } = mirrored({ 'a.txt': 'v0' });
  device.closed = true;
  expect(await mirror.beforeRun(ID, 'tsk_1')).toEqual({ wait: true });
  device.hello.mirror = false;
  expect(await mirror.beforeRun(ID, 'tsk_1')).toEqual({
    block: 'Norvd auf MacBook ist zu alt für den Spiegel — App am Mac aktualisieren.',
  });
  Object.assign(device, { closed: false, hello: { ...device.hello, mirror: true } });
  renameSync(app, `${app}-moved`);
  expect(await mirror.beforeRun(ID, 'tsk_1')).toEqual({
    block: `Der Ordner auf MacBook ließ sich nicht spiegeln: Ordner nicht gefunden: ${app}. Auf der Projektseite „Jetzt abgleichen“.`,
  });
  renameSync(`${app}-moved`, app);

  const start = vi.spyOn(engine.tasks, 'start').mockReturnValue();
  engine.store.waitingTasks = () => [{ id: 'tsk_1', projectId: ID }] as never;
  await mirror.nodeConnected(device as unknown as NodeConnection);
  expect(device.watched).toEqual([app]);
  expect(start).toHaveBeenCalledWith('tsk_1', expect.stringContaining('jetzt gespiegelt'), expect.anything());
  // The project continues on a device that is already connected.
  mirror.projectAdded(ID);
  await expect.poll(() => start).toHaveBeenCalledTimes(2);

  // The device disconnects while the sync waits for an earlier one.
  device.beforeRequest = () => device.close();
  const first = mirror.sync(ID);
  const run = mirror.beforeRun(ID, 'tsk_1');
  expect((await first).error).toBe('Mac-Verbindung getrennt');
  const syncedAt = shortTimeText(new Date(mirror.status(ID)?.syncedAt ?? 0));
  expect((await run).text).toBe(`MacBook ist offline — gearbeitet wird auf dem Stand vom ${syncedAt}`);
});

test('neither an agent nor a device can reach other files on the daemon’s machine', async () => {
  const { app, sync, device, inMirror, mirror } = mirrored({
    'sub/a.txt': 'v0',
    'b.txt': 'v0',
    'c.txt': 'v0',
  });
  const host = join(folders.top, 'host');
  writeFiles(host, { 'a.txt': 'host', 'b.txt': 'host' });
  await sync();

  // An agent replaces a folder and a file by links, and blocks a third with a FIFO.
  rmSync(join(inMirror, 'sub'), { recursive: true });
  symlinkSync(host, join(inMirror, 'sub'));
  rmSync(join(inMirror, 'b.txt'));
  symlinkSync(join(host, 'b.txt'), join(inMirror, 'b.txt'));
  rmSync(join(inMirror, 'c.txt'));
  execFileSync('mkfifo', [join(inMirror, 'c.txt')]);
  expect(await sync()).toMatchObject({ pushed: 0, conflicts: [] });
  writeFiles(app, { 'sub/a.txt': 'person', 'b.txt': 'person', 'c.txt': 'person' });
  expect((await sync()).conflicts).toEqual([]);
  expect(mirror.status(ID)?.rejected.sort()).toEqual(['b.txt', 'c.txt', 'sub/a.txt']);
  expect(readdirSync(app, { recursive: true }).sort()).toEqual(['b.txt', 'c.txt', 'sub', 'sub/a.txt']);

  // A device names files outside the mirror, and sends links that lead out of the staging folder.
  const hash = '1'.repeat(64);
  const named = ['../../escaped', '.git/hooks/post-checkout', 'new/b.txt', '.norv/PROJECT.md'];
  device.mirrorManifest = async () => ({
    files: Object.fromEntries(named.map((path) => [path, [4, 1, hash, false] as const])),
    git: null,
  });
  const sent = join(folders.top, 'sent');
  writeFiles(sent, { '.git/hooks/post-checkout': 'evil' });
  symlinkSync(host, join(sent, 'new'));
  device.mirrorPack = async () => execFileSync('tar', ['-cz', '.'], { cwd: sent });
  await mirror.sync(ID, 'full', { allowDeletes: true });
  expect(existsSync(join(inMirror, '.git/hooks'))).toBe(false);
  expect(existsSync(join(inMirror, 'new'))).toBe(false);
  expect(readdirSync(host).sort()).toEqual(['a.txt', 'b.txt']);
  expect(readFileSync(join(host, 'a.txt'), 'utf8')).toBe('host');
});

test('a linked working tree without a repository of its own follows the same ignore rules', async () => {
  const { app, sync, inMirror, differences, onDevice } = mirrored();
  const origin = join(folders.top, 'origin');
  writeFiles(origin, { 'vendor/lib.js': 'v0', '.gitignore': '*.log\n' });
  git(origin, 'init', '-q');
  git(origin, 'add', '.');
  git(origin, 'commit', '-qm', 'first');
  rmSync(app, { recursive: true });
  git(origin, 'worktree', 'add', '-q', app);
  await sync();
  writeFiles(inMirror, { 'vendor/lib.js': 'agent', 'debug.log': 'x' });
  expect(await sync()).toMatchObject({ pushed: 1, conflicts: [] });
  expect(onDevice('vendor/lib.js')).toBe('agent');
  expect(differences()).toBe(`Only in ${inMirror}: debug.log\n`);
});
