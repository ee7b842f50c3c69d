/*
 * Runs the ways in which a project comes into being against real temporary folders and git
 * repositories: a new folder in the data folder, an existing folder on this machine, and a folder
 * on a connected device. Much of it is about identity, that is, whether a chosen folder continues
 * a known project, becomes a new one or is refused. folderInfo is the preview of that decision,
 * and a following create must act in line with it. Devices are fakes working on the same disk, so
 * a test plays both sides: it changes files as the person would, runs a sync and looks at both
 * copies. Every test gets new folders and a HOME that points into them.
 */
import {
  cpSync,
  existsSync,
  mkdirSync,
  readdirSync,
  readFileSync,
  renameSync,
  rmSync,
  symlinkSync,
  writeFileSync,
} from 'node:fs';
import { join } from 'node:path';
import { OWNER_ID } from '@norv/shared/team/people';
import { afterEach, beforeEach, expect, test, vi } from 'vitest';
import { machineName } from '#base/machine-name.ts';
import { testAgent } from '#db/store/testing.ts';
import type { NodeConnection } from '#services/node/hub/connection.ts';
import { type DeviceFolders, deviceFolders, writeFiles } from '#services/node/project-folders/testing.ts';
import { FakeComputers } from '../../../../../test/fakes/computers.ts';
import { FakeDevice } from '../../../../../test/fakes/device.ts';
import { projectDetails } from '../page.ts';
import { commits, git, testProjects } from '../testing.ts';
import type { NewProject } from '../types.ts';
import { createProjectOnDevice, listDeviceFolder } from './device-folder.ts';
import { checkMacFolder, createMacFolder, isSystemDir } from './folder-checks.ts';

let folders: DeviceFolders;
beforeEach(() => {
  folders = deviceFolders();
  // Paths with a tilde resolve against HOME, so the checks see the temporary home folder and not
  // that of the person who runs the tests.
  vi.stubEnv('HOME', folders.home);
});
afterEach(() => {
  // The variable is restored before the folder is removed, so HOME does not go on pointing to a
  // folder that no longer exists.
  vi.unstubAllEnvs();
  folders.remove();
});

/**
 * Matches an error by status and message together, since the same refusal with another status
 * would mean something else to the caller.
 */
const refused = (status: number, message: string) => expect.objectContaining({ status, message });

/**
 * Turns a thrown error into a return value, so that tables of cases can compare it. If the work
 * unexpectedly succeeds, its result is returned and the comparison fails.
 */
function attempt(work: () => unknown): unknown {
  try {
    return work();
  } catch (error) {
    return error;
  }
}

test('a project and its sub-project each get a folder and one commit in the root’s repository', async () => {
  const { projects, store, idle, path, read, eventsOf } = testProjects();
  const { agent } = testAgent(store, { name: 'Nora Klein' });
  const other = testAgent(store, { name: 'Emil' }).agent;
  // This agent is private to the owner. Naming it as lead further down must give the same answer
  // as a name that doesn't exist.
  testAgent(store, { name: 'Geheim', visibility: 'private' }, OWNER_ID);

  // The input is untidy on purpose: spaces around the name, a line break in the goal, and a member
  // list with the lead, an empty entry and one agent given both by name and by id. Only that one
  // agent remains as a member, once.
  const root = projects.create({
    name: ' Preise Q4 ',
    goal: 'Neue\nPreise  für alle',
    lead: agent.id,
    members: ['emil', agent.slug, '', other.id],
    briefing: ' \n ',
  });
  expect(root).toMatchObject({ name: 'Preise Q4', path: 'preise-q4', lead: agent.id, members: [other.id] });
  expect(read('preise-q4/PROJECT.md')).toContain('## Ziel\nNeue Preise für alle');
  // Creating a project announces it exactly once, although both the folder and the index are
  // written.
  expect(eventsOf('project.updated').map(({ project }) => project.id)).toEqual([root.id]);
  // The first commit has to be finished before the next file appears, otherwise the new file's
  // absence from the history would prove nothing.
  await idle();
  // This file plays the work of an agent in the root project. The sub-project's commit goes into
  // the same repository and must leave it untracked, as the status below shows.
  writeFileSync(path('preise-q4/files/notiz.txt'), 'Von einem Agenten');
  const sub = projects.create({ name: 'Flyer', parentId: root.id }, 'Nora');
  expect(sub).toMatchObject({ parentId: root.id, path: 'preise-q4/flyer', depth: 1 });
  await idle();
  // The newest commit comes first. The sub-project was created with an author, while the root was
  // created without one and falls back to "Mensch".
  expect(commits(path('preise-q4'))).toEqual([
    'Nora: Unterprojekt „Flyer“ angelegt',
    'Mensch: Projekt „Preise Q4“ angelegt',
  ]);
  expect(git(path('preise-q4'), 'status', '--porcelain')).toBe('?? files/notiz.txt');
  expect(git(path('preise-q4'), 'ls-files').split('\n')).toEqual([
    ...['.gitignore', 'MEMORY.md', 'PROJECT.md', 'files/.gitkeep', 'flyer/MEMORY.md', 'flyer/PROJECT.md'],
    ...['flyer/files/.gitkeep', 'flyer/results/.gitkeep', 'results/.gitkeep'],
  ]);

  // The listing from before the refused attempts is compared at the end, so a folder that was made
  // before a check failed would be noticed.
  const before = readdirSync(projects.root);
  const cases: [NewProject, number, string][] = [
    [{ name: ' ' }, 400, 'Name fehlt'],
    [{ name: 'x'.repeat(61) }, 400, 'Name: höchstens 60 Zeichen'],
    [{ name: 'a\u202Eb' }, 400, 'Name: keine Steuer-, Richtungs- oder unsichtbaren Zeichen.'],
    [{ name: 'A', departmentId: 'dep_x' }, 400, 'Abteilung „dep_x“ gibt es nicht'],
    [{ name: 'A', lead: 'Geheim' }, 400, 'Agent „Geheim“ nicht gefunden'],
    [{ name: 'A', members: ['niemand'] }, 400, 'Agent „niemand“ nicht gefunden'],
    [{ name: 'A', parentId: 'prj_x' }, 404, 'Projekt nicht gefunden'],
  ];
  for (const [values, status, message] of cases) {
    expect(attempt(() => projects.create(values))).toEqual(refused(status, message));
  }
  expect(readdirSync(projects.root)).toEqual(before);
});

test('folder names are made unique, and there are at most four levels', () => {
  const { projects, add, addExternal, write } = testProjects();
  // The first two names both end up with the fallback "project", the second with a number. "Files"
  // becomes files-2 although no project has that name, so the plain form is not available to
  // projects. Umlauts are written as two letters, and the repeated name is numbered.
  const slugs = ['Agent', '***', 'Files', 'Äpfel & Öl', 'Äpfel & Öl'].map(
    (name) => projects.create({ name }).slug,
  );
  expect(slugs).toEqual(['project', 'project-2', 'files-2', 'aepfel-oel', 'aepfel-oel-2']);

  add('a');
  add('a/b');
  const third = add('a/b/c');
  const fourth = projects.create({ name: 'D', parentId: third });
  // Depth counts from 0, so 3 is the fourth and last level.
  expect(fourth.depth).toBe(3);
  expect(() => projects.create({ name: 'E', parentId: fourth.id })).toThrow(
    'Höchstens 4 Ebenen — „D“ ist schon ganz unten.',
  );
  expect(() => projects.create({ name: 'E', parentId: addExternal('prj_own').id })).toThrow(
    `„Code“ ist ein Ordner vom ${machineName()} — dort gibt es keine Unterprojekte.`,
  );
  write('a/PROJECT.md', '---\nid: prj_a\nname: [\n---\n');
  // The index still holds the valid header until a sync has read the damaged file. Without this
  // call, the refusal below would not be tested.
  projects.sync({ commitAs: null });
  expect(() => projects.create({ name: 'E', parentId: 'prj_a' })).toThrow(
    'PROJECT.md von „A“ ist fehlerhaft — erst reparieren.',
  );
});

test('a project that could not be stored leaves no folder behind', () => {
  const { projects, store } = testProjects();
  // Fails just the first write to the index, at a point where the folder already exists. The
  // creation has to take that folder back itself.
  vi.spyOn(store, 'projectIndex').mockImplementationOnce(() => {
    throw new Error('Platte voll');
  });
  expect(() => projects.create({ name: 'Preise' })).toThrow('Platte voll');
  expect(readdirSync(projects.root)).toEqual([]);
  // The second attempt gets the plain name and not preise-2, which shows that neither the folder
  // nor the index kept anything of the failed one.
  expect(projects.create({ name: 'Preise' }).path).toBe('preise');
});

test('unsafe folders cannot become projects', () => {
  const { projects, addExternal } = testProjects();
  const { home, code, top } = folders;
  const own = addExternal('prj_own').folder;
  const app = join(code, 'app');
  for (const folder of ['app/teil', '03:2026', 'taken/inner'])
    mkdirSync(join(code, folder), { recursive: true });
  writeFileSync(join(home, 'notiz.txt'), '');
  symlinkSync('/etc', join(code, 'link'));
  const linked = join(code, 'taken/inner');
  // Takes the inner folder for a project, so that the cases below can choose the same folder, its
  // parent and a folder inside it.
  projects.create({ macFolder: linked, name: 'Innen' });

  // Spaces around the path are dropped and the tilde is replaced by the home folder.
  expect([checkMacFolder(projects, ' ~/code/app ')]).toEqual([app]);
  const tooHigh = 'Dieser Ordner ist zu weit oben — wähl einen Projektordner, z. B. ~/Code/fenly-app.';
  const system = (path: string) =>
    `Systemordner gehen nicht (${path}) — wähl einen Projektordner, z. B. ~/Code/fenly-app.`;
  const dataFolder = 'Der eigene Datenordner von Norvd geht nicht — leg dafür ein normales Projekt an.';
  // Status 400 means that the path itself doesn't qualify, 409 that another project is in the way.
  // /etc is reported as too high up, while /etc/ssl counts as a system folder. The folder of the
  // external test project lies inside the data folder and is refused for that reason.
  const cases: [string, number, string][] = [
    ['code/app', 400, 'Gib einen absoluten Pfad an, z. B. ~/Code/fenly-app.'],
    ['~/fehlt', 400, 'Ordner nicht gefunden: ~/fehlt'],
    ['~/notiz.txt', 400, `Kein Ordner: ${home}/notiz.txt`],
    ['/', 400, tooHigh],
    ['/etc', 400, tooHigh],
    ['~', 400, tooHigh],
    [projects.root, 400, dataFolder],
    [own, 400, dataFolder],
    ['/usr/share', 400, system('/usr/share')],
    ['/etc/ssl', 400, system('/etc/ssl')],
    ['~/code/03:2026', 400, expect.stringContaining('Ordner mit „:“ im Pfad')],
    [linked, 409, '„Innen“ zeigt schon auf diesen Ordner.'],
    ['~/code', 409, `Überschneidet sich mit „Innen“ (${linked}).`],
  ];
  for (const [path, status, message] of cases) {
    // The path is passed as the message of the assertion, so a failing case can be told from the
    // others.
    expect(
      attempt(() => checkMacFolder(projects, path)),
      path,
    ).toEqual(refused(status, message));
  }

  // The platform and home are passed in, so the rules for a Mac are tested on any system.
  const mac = { platform: 'darwin' as const, home };
  const hidden = 'In ~/Library und versteckten Ordnern legt Norvd keine Projekte an.';
  const notInHome = expect.stringContaining('Neue Ordner legt Norvd nur in deinem Home-Ordner an');
  mkdirSync(join(home, 'Library'));
  // The link has a harmless name but leads to the Library folder. A check of the written path
  // alone would let it through, so the target has to be resolved.
  symlinkSync('Library', join(home, 'harmlos'));
  symlinkSync(top, join(home, 'hinaus'));
  // A folder directly in the home folder is refused as well; the accepted one below lies one level
  // deeper. A path that climbs out with two dots and a link that leads out get different messages.
  const newCases: [string, string][] = [
    ['', notInHome],
    ['~/Neu', notInHome],
    ['~/../x/y', notInHome],
    ['~/Library/Neu/x', hidden],
    ['~/code/.x/y', hidden],
    ['~/harmlos/Neu', hidden],
    ['~/hinaus/Neu', 'Der Ordner läge außerhalb deines Home-Ordners.'],
    ['~/Neu/Angebot 03:2026', expect.stringContaining('Ordner mit „:“ im Pfad')],
    ['~/code/taken/inner/Neu', `Überschneidet sich mit „Innen“ (${linked}).`],
  ];
  for (const [path, message] of newCases) {
    expect(
      attempt(() => createMacFolder(projects, path, mac)),
      path,
    ).toMatchObject({ message });
  }
  // "Neu" is missing from the list, so the refused attempts did not create even the parent folder.
  expect(readdirSync(home).sort()).toEqual(['Library', 'code', 'harmlos', 'hinaus', 'notiz.txt']);
  expect(createMacFolder(projects, '~/Neu/3D-Druck', mac)).toBe(join(home, 'Neu/3D-Druck'));
  // A second call with the same path returns the existing folder instead of failing, so repeating
  // the request does no harm.
  expect(createMacFolder(projects, '~/Neu/3D-Druck', mac)).toBe(join(home, 'Neu/3D-Druck'));

  // On a Mac the comparison ignores case, so the lower-case spelling of System counts too. The
  // same path is an ordinary folder on Linux.
  const systemDirs = ['/system/Library', '/private/var', '/private/VAR/db/x', '/run/media/stick', '/var/www'];
  expect(systemDirs.map((path) => isSystemDir(path, 'darwin'))).toEqual([true, true, true, false, false]);
  expect(isSystemDir('/system/Library', 'linux')).toBe(false);
});

test('a project on a folder of a Mac has the name that people and agents write', () => {
  const { projects } = testProjects();
  // Decomposed form stores the umlaut as a u followed by a combining mark, five code units instead
  // of four. The two spellings look alike but compare as unequal, so the name taken from the
  // folder has to be composed.
  const folder = join(folders.code, 'Büro'.normalize('NFD'));
  mkdirSync(folder);
  expect(projects.create({ macFolder: folder, name: '' }).name).toBe('Büro');
});

test('a person’s repository can become a project, and is restored with the same id after archiving', async () => {
  const { projects, store, idle } = testProjects();
  const { agent } = testAgent(store, { name: 'Nora' });
  const app = join(folders.code, 'app');
  writeFiles(app, { 'main.c': 'int main;' });
  git(app, 'init', '-q', '-b', 'main');
  git(app, 'add', '.');
  git(app, 'commit', '-qm', 'first');
  // Remembered to show that creating the project adds no commit to the person's own history.
  const head = git(app, 'rev-parse', 'HEAD');

  expect(await projects.folderInfo('~/code/app', null)).toEqual({
    path: app,
    name: 'app',
    deviceId: null,
    deviceName: null,
    git: { remote: null, branch: 'main', changes: 0 },
    existing: null,
  });
  expect(attempt(() => projects.create({ macFolder: app, name: 'x'.repeat(61) }))).toEqual(
    refused(400, 'Name: höchstens 60 Zeichen'),
  );
  // The name is checked before anything is written, so a refused request leaves the person's
  // folder as it was.
  expect(existsSync(join(app, '.norv'))).toBe(false);

  // A zero-width space looks empty, so it counts as no name, and the name of the folder is used.
  const project = projects.create({ macFolder: app, name: '\u200B', lead: 'Nora' });
  expect(project).toMatchObject({
    name: 'app',
    location: 'external',
    deviceId: null,
    path: app,
    lead: agent.id,
  });
  // The chat is the link to the project's past. If the project came back under another id, the
  // chat would no longer be found with it.
  const chat = store.newChat(agent.id, project.id, OWNER_ID);
  projects.sync();
  await idle();
  // The new .norv folder holds three files by now, yet git reports nothing, even when asked for
  // each untracked file.
  expect(git(app, 'status', '--porcelain', '-uall')).toBe('');
  expect(git(app, 'rev-parse', 'HEAD')).toBe(head);
  expect(readdirSync(join(app, '.norv')).sort()).toEqual(['.gitignore', 'MEMORY.md', 'PROJECT.md']);

  await projects.archive(project.id);
  const existing = { id: project.id, name: 'app', moves: false };
  expect(await projects.folderInfo(app, null)).toMatchObject({ existing });
  // The given name is ignored, because the folder still belongs to the archived project, which
  // returns with its own name and lead.
  const back = projects.create({ macFolder: app, name: 'Anders' });
  expect(back).toMatchObject({ id: project.id, name: 'app', lead: agent.id });
  expect(store.chatsInProject([back.id], null).map(({ id }) => id)).toEqual([chat.id]);

  // Git has removed the project's files while it was archived.
  await projects.archive(project.id);
  // The options also remove ignored files, so .norv disappears with its project id. The project
  // must then be recognised without it, and its lead must come from what the server kept.
  git(app, 'clean', '-fdxq');
  expect(projects.create({ macFolder: app })).toMatchObject({ id: project.id, lead: agent.id });
  // The person renames the folder and chooses it again.
  const renamed = join(folders.code, 'umbenannt');
  renameSync(app, renamed);
  projects.sync();
  // The id in the renamed folder leads to the project, whose recorded path no longer exists. So
  // the answer says that choosing the folder moves the project there.
  expect(await projects.folderInfo(renamed, null)).toMatchObject({ existing: { ...existing, moves: true } });
  expect(projects.create({ macFolder: renamed })).toMatchObject({ id: project.id, path: renamed });

  const copy = join(folders.code, 'copy');
  writeFiles(copy, { '.norv/PROJECT.md': '---\nname: [\n---\n' });
  // A damaged header is refused rather than overwritten, since the person's text would be lost.
  // The same status is expected when PROJECT.md is a link to another file.
  expect(attempt(() => projects.create({ macFolder: copy }))).toMatchObject({ status: 409 });
  rmSync(join(copy, '.norv/PROJECT.md'));
  symlinkSync('/etc/hostname', join(copy, '.norv/PROJECT.md'));
  expect(attempt(() => projects.create({ macFolder: copy }))).toMatchObject({ status: 409 });
});

test.each(['active', 'archived'])(
  'a copy of the folder of an %s project becomes a project of its own, with the same rules and memory',
  async (state) => {
    const { projects } = testProjects();
    const [old, copy] = [join(folders.code, 'Kunden 2026'), join(folders.code, 'Kunden 2027')];
    mkdirSync(old);
    const { id } = projects.create({ macFolder: old, briefing: 'Preise netto' });
    projects.addToMemory(id, 'Müller zahlt spät');
    // The copy includes .norv and with it the id of the original, so two folders now claim to be
    // the same project.
    cpSync(old, copy, { recursive: true });
    if (state === 'archived') await projects.archive(id);

    // The original folder still exists, so the copied id proves nothing, even if the project is
    // archived. The copy is offered as new and named after its own folder.
    expect(await projects.folderInfo(copy, null)).toMatchObject({ name: 'Kunden 2027', existing: null });
    const next = projects.create({ macFolder: copy });
    expect(next).toMatchObject({ name: 'Kunden 2027', path: copy });
    expect(projects.briefing(next)).toBe('Preise netto');
    expect(projects.memory(next.id)).toContain('Müller zahlt spät');
    // Restoring the archived original after its copy has become a project must still lead to the
    // old id. The two must not be mixed up.
    if (state === 'archived') projects.create({ macFolder: old });
    projects.sync();
    expect(projects.mustProject(id)).toMatchObject({ name: 'Kunden 2026', path: old });
  },
);

test('a folder that is also known under another path is not taken for a copy', async () => {
  const { projects } = testProjects();
  const [old, moved] = [join(folders.code, 'Kunden'), join(folders.code, 'Archiv/Kunden')];
  mkdirSync(old);
  const { id } = projects.create({ macFolder: old });
  mkdirSync(join(folders.code, 'Archiv'));
  renameSync(old, moved);
  // The old path now leads to the moved folder. The recorded path therefore still exists, and only
  // comparing real paths shows that both are one folder and not an original and its copy.
  symlinkSync(moved, old);
  const choose = () => projects.create({ macFolder: moved });
  expect(attempt(choose)).toEqual(refused(409, '„Kunden“ zeigt schon auf diesen Ordner.'));
  // Once the project is archived, it no longer blocks the folder, and choosing the folder brings
  // it back with its id.
  await projects.archive(id);
  expect(choose()).toMatchObject({ id });
});

/** Projects beside a connected device that has released `code`. */
function withDevice() {
  // The fake device reads the released folders from the roots file, so a folder outside them is
  // refused as it would be on a real computer.
  const device = new FakeDevice(folders.rootsFile);
  const computer = new FakeComputers();
  computer.nodes.push(device as unknown as NodeConnection);
  const test = testProjects({ with: { computer } });
  // Binds the device's id, so the tests name just a folder and, where needed, the values of the
  // new project.
  const create = (macFolder: string, values: NewProject = {}) =>
    createProjectOnDevice(test.projects, { ...values, macFolder, deviceId: device.deviceId });
  return { ...test, device, create };
}

test('a folder on a device is mirrored without being changed, and can belong to only one project', async () => {
  const { projects, engine, device, create, eventsOf } = withDevice();
  // The colon would be refused for a folder on this machine, but it is accepted for one on a
  // device.
  const app = join(folders.code, 'Angebot 03:2026');
  writeFiles(app, { 'a.txt': 'A' });
  // The device answers both requests at the same moment.
  const info = device.folderInfo(app);
  // Both calls receive the same promise and continue right after one another. The check for an
  // existing project must therefore be repeated after the wait; a check made before it would let
  // both through.
  device.folderInfo = () => info;
  const answers = await Promise.allSettled([create(app, { name: 'App', goal: 'Fertig' }), create(app)]);
  expect(answers).toMatchObject([{ status: 'fulfilled' }, { reason: { status: 409 } }]);
  // Removes the replacement from the object, so that later calls reach the original method again.
  Reflect.deleteProperty(device, 'folderInfo');

  const [project] = engine.store.projects();
  expect(project).toMatchObject({ name: 'App', goal: 'Fertig', deviceId: device.deviceId, path: app });
  // The refused second request must not have started a watch of its own, so the folder is listed
  // once.
  expect(device.watched).toEqual([app]);
  const mirrored = join(projects.folder(project!), 'a.txt');
  // The first transfer runs in the background after the project was created, so the file appears
  // at some later moment.
  await vi.waitFor(() => expect(existsSync(mirrored)).toBe(true));
  await engine.mirror.sync(project!.id);
  // Nothing was written into the device's folder, not even .norv. The project's own files stay on
  // the server.
  expect(readdirSync(app)).toEqual(['a.txt']);
  expect(eventsOf('project.updated')[0]?.project.id).toBe(project!.id);

  // The folder contains no project id, so its earlier project is found by device and path.
  await projects.archive(project!.id);
  expect(await projects.folderInfo(app, device.deviceId)).toMatchObject({
    name: 'App',
    deviceName: 'MacBook',
    existing: { id: project!.id, name: 'App', moves: false },
  });
  expect((await create(app, { name: 'Anders' })).id).toBe(project!.id);
  // A folder that was renamed is still the same one, whether its project was archived or not.
  renameSync(app, `${app} neu`);
  expect(await create(`${app} neu`)).toMatchObject({ id: project!.id, path: `${app} neu` });
  await projects.archive(project!.id);
  renameSync(`${app} neu`, app);
  expect(await create(app)).toMatchObject({ id: project!.id, path: app });
  await engine.mirror.sync(project!.id);

  // The first refusal comes from the device, which has not released that folder. The parent of a
  // mirrored folder counts as an overlap, and a device's folder can't become a sub-project.
  const cases: [() => Promise<unknown>, number, string][] = [
    [() => create('/etc/ssl'), 403, 'auf MacBook über „Wählen…“'],
    [() => create(join(folders.code, 'fehlt')), 400, 'Ordner nicht gefunden auf MacBook'],
    [() => listDeviceFolder(projects, 'dev_x', null), 409, 'Das Gerät ist gerade nicht verbunden.'],
    [() => create(folders.code), 409, 'Überschneidet sich mit „App“'],
    [() => create(app, { parentId: project!.id }), 400, 'Eigene Ordner gehen nur als eigenes Projekt'],
  ];
  for (const [answer, status, message] of cases) {
    await expect(answer()).rejects.toEqual(refused(status, expect.stringContaining(message)));
  }
  // The device is still registered but its connection is closed. That gives 502 with the device's
  // name, unlike the 409 for a device that isn't connected at all.
  device.closed = true;
  await expect(listDeviceFolder(projects, device.deviceId, '')).rejects.toEqual(
    refused(502, 'MacBook: Mac-Verbindung getrennt'),
  );
});

test('a project whose own folder no longer exists can continue in the same folder on a device', async () => {
  const { projects, store, device, create } = withDevice();
  const app = join(folders.code, 'app');
  const here = join(folders.home, 'alt/app');
  mkdirSync(here, { recursive: true });
  const project = projects.create({ macFolder: here, name: 'App' });
  const { agent } = testAgent(store);
  const chat = store.newChat(agent.id, project.id, OWNER_ID);
  // The header carries the id of the existing project, as it would if the person had moved the
  // folder with its .norv to the other computer.
  const file = `---\nid: ${project.id}\nname: App\n---\nBriefing`;
  writeFiles(app, { '.norv/PROJECT.md': file, '.norv/MEMORY.md': '- Gemerkt\n' });

  // The old folder still exists, so the one on the device could be a copy and is not taken for the
  // project. Deleting the old folder is what changes the answer.
  expect((await projects.folderInfo(app, device.deviceId)).existing).toBeNull();
  rmSync(here, { recursive: true });
  expect(await projects.folderInfo(app, device.deviceId)).toMatchObject({ existing: { moves: true } });
  const moved = await create(app);
  expect(moved).toMatchObject({ id: project.id, deviceId: device.deviceId, path: app });
  expect(store.chatsInProject([moved.id], null).map(({ id }) => id)).toEqual([chat.id]);
  // The memory now comes from the file in the device's folder, which was written before the
  // project moved there.
  expect((await projectDetails(projects, moved.id)).memory).toBe('- Gemerkt\n');
  await projects.engine.mirror.sync(moved.id);
});

test('a copy of an own folder on a device becomes a project of its own, with the same rules and memory', async () => {
  const { projects, create } = withDevice();
  const [here, copy] = [join(folders.home, 'Shows/Hamlet'), join(folders.code, 'Hamlet')];
  mkdirSync(here, { recursive: true });
  const { id } = projects.create({ macFolder: here, briefing: 'Nur LED' });
  projects.addToMemory(id, 'Kanal 13 ist defekt');
  cpSync(here, copy, { recursive: true });
  const next = await create(copy, { name: 'Hamlet' });
  expect([projects.briefing(next), projects.memory(next.id)]).toEqual([
    'Nur LED',
    expect.stringContaining('Kanal 13 ist defekt'),
  ]);
  // Choosing the copy must not move the original, which still has its own folder.
  expect(projects.mustProject(id).path).toBe(here);
  await projects.engine.mirror.sync(next.id);
});

test('a folder that was moved to another disk is still the same project', async () => {
  const { projects, store, device, create } = withDevice();
  const app = join(folders.code, 'alt/app');
  const files = { 'a.txt': 'A', 'b.txt': 'B', 'c.txt': 'C' };
  writeFiles(app, files);
  const { id } = await create(app);
  await projects.engine.mirror.sync(id);
  // A copy has another identity, as on another disk.
  const moved = join(folders.code, 'neu/app');
  // Two of the three files are unchanged, which is meant to be enough to recognise the folder by
  // its contents.
  writeFiles(moved, { ...files, 'c.txt': 'changed' });
  const existing = async (path: string) => (await projects.folderInfo(path, device.deviceId)).existing;
  // While the old folder exists, equal contents point to a copy, so no project is offered.
  expect(await existing(moved)).toBeNull();
  rmSync(app, { recursive: true });
  const other = join(folders.code, 'anderer/app');
  // Only one file matches here. Such a resemblance could be chance, so this folder must not be
  // offered even after the old one is gone.
  writeFiles(other, { 'a.txt': 'A', 'b.txt': 'other' });
  expect(await existing(other)).toBeNull();
  expect(await existing(moved)).toEqual({ id, name: 'app', moves: true });
  await create(moved);
  expect(store.projects()).toMatchObject([{ id, path: moved }]);
  // The changed file and the new folder identity must not make the sync treat anything as deleted.
  expect(await projects.engine.mirror.sync(id)).toMatchObject({ error: null, deleted: 0 });
});

/** Projects beside a computer that `connect` pairs anew. */
function withPairing() {
  const computer = new FakeComputers();
  const test = testProjects({ with: { computer } });
  const { devices } = test.engine;
  // Every call yields a new device id, as when a person pairs a computer again. The public key is
  // what can link two pairings; null means that no such link exists.
  const connect = (pubkey: string | null, userId = OWNER_ID) => {
    const { secret } = devices.generatePairingCode(userId, true);
    const paired = devices.pair({
      secret,
      code: null,
      name: 'Mac',
      platform: 'darwin',
      pubkey,
      pushToken: null,
    });
    // Pairing may also answer that someone has to confirm it. That would be a mistake in the
    // setup, and the check narrows the type for the lines below.
    if ('waiting' in paired) throw new Error('Nobody has to confirm this');
    const device = new FakeDevice(folders.rootsFile, paired.device.id);
    // Replaces the connected computer, or adds the first one to the empty list, so at most one is
    // connected at a time.
    computer.nodes.splice(0, 1, device as unknown as NodeConnection);
    return paired.device.id;
  };
  return { ...test, connect };
}

test('a project goes on when the computer of a person who has left is paired again, also if it was archived', async () => {
  const { engine, projects, store, connect } = withPairing();
  const app = join(folders.code, 'app');
  writeFiles(app, { 'a.txt': 'A' });
  const [mia, tom] = [store.addUser('Mia'), store.addUser('Tom')];
  const { id } = await createProjectOnDevice(projects, { macFolder: app, deviceId: connect(null, mia) });
  await engine.mirror.sync(id);
  const known = async (deviceId: string) => (await projects.folderInfo(app, deviceId)).existing;
  // The first person is still in the team, so somebody else who has the same path isn't told about
  // the project.
  expect(await known(connect(null, tom))).toBeNull();

  engine.devices.revokeAllOf(mia);
  store.removeUser(mia);
  const deviceId = connect(null, tom);
  // With the former owner's devices revoked, the project has no computer left, and the folder at
  // the same path may carry it on.
  expect(await known(deviceId)).toEqual({ id, name: 'app', moves: true });
  await createProjectOnDevice(projects, { macFolder: app, deviceId });
  await engine.mirror.sync(id);

  await projects.archive(id);
  const next = connect(null, tom);
  // The device id is new once more, but the project was archived, so choosing the folder restores
  // it and does not count as a move.
  expect(await known(next)).toEqual({ id, name: 'app', moves: false });
  await createProjectOnDevice(projects, { macFolder: app, deviceId: next });
  expect(store.projects()).toMatchObject([{ id, deviceId: next, path: app }]);
  await engine.mirror.sync(id);
});

test('a project goes on in a colleague’s copy of its folder once its person has left', async () => {
  const { engine, projects, store, connect } = withPairing();
  const [app, copy] = [join(folders.code, 'mia/app'), join(folders.code, 'tom/app')];
  for (const folder of [app, copy]) writeFiles(folder, { 'a.txt': 'A' });
  const [mia, tom] = [store.addUser('Mia'), store.addUser('Tom')];
  const { id } = await createProjectOnDevice(projects, { macFolder: app, deviceId: connect(null, mia) });
  await engine.mirror.sync(id);
  // Written into the mirror after the last sync, so this file exists on the server alone. It must
  // reach the colleague's folder later.
  writeFiles(projects.folder(projects.mustProject(id)), { 'neu.txt': 'by agent' });
  const deviceId = connect(null, tom);
  expect((await projects.folderInfo(copy, deviceId)).existing).toBeNull();

  engine.devices.revokeAllOf(mia);
  store.removeUser(mia);
  // The path differs from the recorded one, so the folder is recognised by its contents, and only
  // after the person has left.
  expect((await projects.folderInfo(copy, deviceId)).existing).toEqual({ id, name: 'app', moves: true });
  await createProjectOnDevice(projects, { macFolder: copy, deviceId });
  await engine.mirror.sync(id);
  expect(readdirSync(copy)).toEqual(['a.txt', 'neu.txt']);
});

test('the projects on a computer stay when it is paired again', async () => {
  const { engine, projects, store, connect } = withPairing();
  const { devices } = engine;
  const app = join(folders.code, 'app');
  writeFiles(app, { 'a.txt': 'A', 'b.txt': 'B' });
  // A key of 64 characters identifies the computer across pairings.
  const first = connect('a'.repeat(64));
  const { id } = await createProjectOnDevice(projects, { macFolder: app, deviceId: first });
  await engine.mirror.sync(id);

  // The relay key shows that it is the same computer.
  rmSync(join(app, 'b.txt'));
  // The same key moves the project to the new device id by itself, without anyone choosing the
  // folder again.
  const second = connect('a'.repeat(64));
  expect(store.project(id)).toMatchObject({ deviceId: second, path: app });
  await engine.mirror.sync(id);
  // The file deleted before the new pairing is back. After a new pairing, a missing file is not
  // taken as the person's wish to delete it.
  expect(readdirSync(app)).toEqual(['a.txt', 'b.txt']);

  /** Pairs the computer anew and chooses the same folder. */
  const pairAgain = async (change: () => void) => {
    // The change happens before the pairing, so the callback can still read the old device id from
    // the project.
    change();
    const deviceId = connect(null);
    expect(await projects.folderInfo(app, deviceId)).toMatchObject({ existing: { id, moves: true } });
    await createProjectOnDevice(projects, { macFolder: app, deviceId });
    expect(store.projects()).toMatchObject([{ id, deviceId, path: app }]);
    // The mirror holds the state of the earlier pairing and must not be called current until a
    // sync has compared both sides.
    expect(engine.mirror.answer(id)?.isCurrent).toBe(false);
    expect(await engine.mirror.sync(id)).toMatchObject({ error: null, deleted: 0 });
  };
  // The person has cleaned up the computer meanwhile, so the server has the only copy.
  await pairAgain(() => {
    rmSync(join(app, 'a.txt'));
    writeFiles(app, { 'b.txt': 'by person' });
  });
  // The missing file comes back from the server, while the person's newer version of the other one
  // wins in the mirror.
  expect(readdirSync(app)).toEqual(['a.txt', 'b.txt']);
  expect(readFileSync(join(projects.folder(store.project(id)!), 'b.txt'), 'utf8')).toBe('by person');

  // In a folder that was made anew, perhaps on another computer, a missing file does not count as deleted.
  writeFiles(app, { 'c.txt': 'C' });
  await engine.mirror.sync(id);
  await pairAgain(() => {
    devices.revoked(store.project(id)?.deviceId ?? '');
    renameSync(app, `${app}-before`);
    // The mirror holds "by person" for this name, the new folder "B". With no common state,
    // neither may overwrite the other, so the second version is kept beside it with the ending
    // .conflict-norv. The two files that are missing here are simply restored.
    writeFiles(app, { 'b.txt': 'B' });
  });
  expect(readdirSync(app)).toEqual(['a.txt', 'b.txt', 'b.txt.conflict-norv', 'c.txt']);
});

test('a project goes on in the folder on a new computer whose home folder has another name', async () => {
  const { engine, projects, store, connect } = withPairing();
  const app = join(folders.code, 'anna/app');
  const files = { 'a.txt': 'A', 'b.txt': 'B', 'c.txt': 'C' };
  writeFiles(app, files);
  const old = connect(null);
  const { id } = await createProjectOnDevice(projects, { macFolder: app, deviceId: old });
  await engine.mirror.sync(id);
  // The agent changes one known file and adds another, and neither is synced before the old
  // computer goes. The new folder still has the old version of the first.
  writeFiles(projects.folder(projects.mustProject(id)), { 'a.txt': 'by agent', 'neu.txt': 'by agent' });

  const copy = join(folders.code, 'a.berg/app');
  writeFiles(copy, { ...files, 'c.txt': 'newer' });
  const known = async (deviceId: string) => (await projects.folderInfo(copy, deviceId)).existing;
  // The old computer is still registered, so its project isn't taken over. The answer mentions it
  // under elsewhere, so that the person can decide.
  const check = await projects.folderInfo(copy, connect(null));
  expect(check).toMatchObject({ existing: null, elsewhere: { name: 'app' } });
  engine.devices.revoked(old);
  const someoneElse = await projects.folderInfo(copy, connect(null, store.addUser('Mia')));
  // Another user gets neither an offer nor the hint, because the project sits on someone else's
  // computer.
  expect([someoneElse.existing, someoneElse.elsewhere]).toEqual([null, undefined]);
  const current = connect(null);
  expect(await known(current)).toEqual({ id, name: 'app', moves: true });
  await createProjectOnDevice(projects, { macFolder: copy, deviceId: current });
  expect(await engine.mirror.sync(id)).toMatchObject({ error: null, deleted: 0, removed: [] });
  const read = (name: string) => readFileSync(join(copy, name), 'utf8');
  // The agent's new file arrives, and the person's newer file isn't replaced by the server's older
  // one.
  expect(['neu.txt', 'c.txt'].map(read)).toEqual(['by agent', 'newer']);
  // This file differs between the agent's version and the folder, so both are kept.
  expect(readdirSync(copy)).toContain('a.txt.conflict-norv');
});

test('a new computer is told of the project on the one that it replaces, and gets it once that one is removed', async () => {
  const { engine, projects, store, connect } = withPairing();
  const app = join(folders.code, 'app');
  writeFiles(app, { 'a.txt': 'A' });
  const old = connect(null);
  const { id } = await createProjectOnDevice(projects, { macFolder: app, deviceId: old });
  await engine.mirror.sync(id);
  // The new folder has the same path and contents but another identity, as on a replacement
  // computer that was set up from a copy.
  renameSync(app, `${app}-before`);
  writeFiles(app, { 'a.txt': 'A' });

  const deviceId = connect(null);
  const check = await projects.folderInfo(app, deviceId);
  expect(check).toMatchObject({ existing: null, elsewhere: { name: 'app', deviceName: 'Mac' } });
  // The hint doesn't prevent a new project. The person may start one in the folder although the
  // old computer still has its own.
  const second = await createProjectOnDevice(projects, { macFolder: app, deviceId });
  await engine.mirror.sync(second.id);
  await projects.archive(second.id);
  engine.devices.revoked(old);
  // Two projects now fit this path: the archived second one and the first, whose computer has been
  // removed. The first one is offered, as a move.
  expect((await projects.folderInfo(app, deviceId)).existing).toEqual({ id, name: 'app', moves: true });
  const someoneElse = connect(null, store.addUser('Mia'));
  expect(await projects.folderInfo(app, someoneElse)).not.toHaveProperty('elsewhere');
});
