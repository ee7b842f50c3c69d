import {
  cpSync,
  existsSync,
  lstatSync,
  readdirSync,
  readFileSync,
  renameSync,
  rmSync,
  symlinkSync,
  utimesSync,
} from 'node:fs';
import { join } from 'node:path';
import { setTimeout as sleep } from 'node:timers/promises';
import { beforeEach, describe, expect, onTestFinished, test, vi } from 'vitest';
import { toStorageError } from '#db/outage.ts';
import { testAgent } from '#db/store/testing.ts';
import { NOT_UTF8 } from '#db/text-files.ts';
import { Projects } from './index.ts';
import { testProjects } from './testing.ts';

/** Makes one function of the file system fail with EMFILE for the paths that match. */
const fault = vi.hoisted(() => ({ call: '', path: /$^/ }));

vi.mock('node:fs', async (original) => {
  const fs = await original<typeof import('node:fs')>();
  const failing = (['readdirSync', 'lstatSync', 'openSync'] as const).map((call) => [
    call,
    (path: unknown, ...rest: unknown[]) => {
      if (fault.call === call && fault.path.test(String(path)))
        throw Object.assign(new Error(), { code: 'EMFILE' });
      return Reflect.apply(fs[call], fs, [path, ...rest]);
    },
  ]);
  return { ...fs, ...Object.fromEntries(failing) };
});

beforeEach(() => {
  fault.call = '';
  const warn = vi.spyOn(console, 'warn').mockImplementation(() => {});
  return () => warn.mockRestore();
});

function withProjects() {
  const test = testProjects();
  const { store, projects, events } = test;
  const sync = () => {
    events.length = 0;
    return projects.sync({ commitAs: null }).changed;
  };
  const tree = () => Object.fromEntries(store.projects().map(({ path, parentId }) => [path, parentId]));
  return { ...test, sync, tree };
}

test('only plain folders with a project file are projects, down to four levels', () => {
  const { write, path, sync, tree } = withProjects();
  const skipped = ['a/b/c/d/e', 'leer/x', 'a/files', 'node_modules', '.x', ':x', 'x#1', 'files/x'];
  for (const folder of ['a', 'a/b', 'a/b/c', 'a/b/c/d', ...skipped]) {
    write(`${folder}/PROJECT.md`, `---\nid: prj_${folder.replace(/\W/g, '')}\nname: A\n---\n`);
  }
  symlinkSync(path('leer/x'), path('link'));
  sync();
  expect(tree()).toEqual({ a: null, 'a/b': 'prj_a', 'a/b/c': 'prj_ab', 'a/b/c/d': 'prj_abc' });
  expect([existsSync(path('a/.gitignore')), existsSync(path('a/b/.gitignore'))]).toEqual([true, false]);
  expect(existsSync(path('a/.git'))).toBe(false);
});

test('a project is announced only when its texts, its place or its agents have changed', () => {
  const { store, add, write, edit, path, sync, eventsOf } = withProjects();
  add('a', { lead: 'Nora', members: ['nora', 'ada', 'niemand'] });
  add('b');
  add('b/c');
  write('neu/PROJECT.md', '---\nname: Neu\n---\n');
  expect(sync()).toEqual([expect.stringMatching(/^prj_[0-9a-f]{16}$/)]);
  edit('a/PROJECT.md', (text) => text);
  expect(sync()).toEqual([]);

  store.db.prepare("UPDATE projects SET updated = '2020'").run();
  write('b/MEMORY.md', '- Neu\n');
  expect(sync()).toEqual(['prj_b']);
  expect(eventsOf('project.updated').map(({ project }) => project.updated === '2020')).toEqual([false]);
  expect(store.project('prj_a')?.updated).toBe('2020');

  const [nora, ada] = ['Nora', 'Ada'].map((name) => testAgent(store, { name }).agent.id);
  expect(sync()).toEqual(['prj_a']);
  expect(store.project('prj_a')).toMatchObject({ lead: nora, members: [ada] });

  renameSync(path('a'), path('x'));
  renameSync(path('b'), path('a'));
  renameSync(path('x'), path('b'));
  expect(sync()).toEqual(['prj_b', 'prj_b-c', 'prj_a']);
  expect(store.projects().map(({ path }) => path)).toEqual(['a', 'a/c', 'b', 'neu']);
});

test('a start writes only the rows that differ from their files', () => {
  const { engine, store, add, edit, events, eventsOf } = withProjects();
  add('a');
  add('b');
  edit('b/PROJECT.md', (text) => text.replace('name: B', 'name: Anders'));
  store.db.prepare("UPDATE projects SET updated = '2020'").run();
  events.length = 0;
  new Projects(engine).init();
  expect(eventsOf('project.updated').map(({ project }) => project.name)).toEqual(['Anders']);
  expect(store.project('prj_a')?.updated).toBe('2020');
});

test('a start does not read files that are unchanged since the last start, but notices an edit of equal size', async () => {
  const { engine, store, add, edit, path } = withProjects();
  add('a');
  const restart = () => new Projects(engine).init();
  utimesSync(path('a/PROJECT.md'), 1e9, 1e9);
  const clock = vi.spyOn(Date, 'now').mockReturnValue(Date.now() + 60_000);
  onTestFinished(() => clock.mockRestore());
  restart();
  store.projectError('prj_a', 'veraltet');
  Object.assign(fault, { call: 'openSync', path: /\/a$/ });
  restart();
  fault.call = '';
  expect(store.project('prj_a')?.configError).toBeNull();

  // The file system stores coarse times, so wait until an edit gets a new one.
  await sleep(20);
  edit('a/PROJECT.md', (text) => text.replace('name: A', 'name: B'));
  utimesSync(path('a/PROJECT.md'), 1e9, 1e9);
  restart();
  expect(store.project('prj_a')?.name).toBe('B');
});

describe('an id', () => {
  test('is written back if somebody deleted its line, unless the project has moved', () => {
    const { add, edit, read, write, path, sync, store } = withProjects();
    add('a');
    edit('a/PROJECT.md', (text) => text.replace('id: prj_a\n', '# Meins\n'));
    sync();
    expect(read('a/PROJECT.md')).toMatch(/^---\n# Meins\nid: prj_a\nname: A\n/);

    renameSync(path('a'), path('z'));
    write('a/PROJECT.md', '---\nname: Neu\n---\n');
    sync();
    expect(store.projects().map(({ id, path }) => [path, id === 'prj_a'])).toEqual([
      ['a', false],
      ['z', true],
    ]);
    expect(read('a/MEMORY.md')).toContain('„Neu“');
  });

  test('stays with its folder while copies contain it too, and is never taken from an own folder', () => {
    const { add, addExternal, path, sync, tree } = withProjects();
    add('b');
    const own = addExternal('prj_own');
    for (const copy of ['a', 'C']) cpSync(path('b'), path(copy), { recursive: true });
    cpSync(own.meta, path('vorlage'), { recursive: true });
    sync();
    sync();
    expect(Object.keys(tree())).toEqual([own.folder, 'b']);
    expect(vi.mocked(console.warn).mock.calls).toEqual([
      ['[norvd] projects/a: id prj_b ist schon vergeben — Ordner wird ignoriert'],
      ['[norvd] projects/C: id prj_b ist schon vergeben — Ordner wird ignoriert'],
      ['[norvd] projects/vorlage: id prj_own ist schon vergeben — Ordner wird ignoriert'],
    ]);
  });

  test('is not written if the header would become invalid', () => {
    const { write, read, sync } = withProjects();
    const full = `---\nname: A\n#${'x'.repeat(15_985)}\n---\n`;
    write('a/PROJECT.md', full);
    expect([sync(), read('a/PROJECT.md')]).toEqual([[], full]);
    expect(console.warn).toHaveBeenCalledWith(expect.stringContaining('id nicht eingetragen'));
  });
});

test.each([
  [Buffer.from('---\nid: prj_a\nname: B\nstatus: x\n---\n'), 'Zeile 4: status: active, paused oder done'],
  [Buffer.from(''), 'Zeile 1: Der Kopf fehlt — die Datei muss mit „---“ beginnen.'],
  [Buffer.from('---\nname: Küche\n---\n', 'latin1'), NOT_UTF8],
])('with a broken file, the last valid values stay and the file is not changed (%#)', (bytes, error) => {
  const { add, write, read, path, sync, store, tree } = withProjects();
  add('a');
  add('a/b');
  const good = read('a/PROJECT.md');
  write('a/PROJECT.md', bytes);
  expect([sync(), sync()]).toEqual([['prj_a'], []]);
  expect(store.project('prj_a')).toMatchObject({
    name: 'A',
    configError: `projects/a/PROJECT.md — ${error}`,
  });
  expect(tree()).toEqual({ a: null, 'a/b': 'prj_a' });
  expect(readFileSync(path('a/PROJECT.md'))).toEqual(bytes);

  write('a/PROJECT.md', good);
  sync();
  expect(store.project('prj_a')?.configError).toBeNull();
});

test('a project is archived when its folder is gone or its file is a link or too large, and can return', () => {
  const { projects, add, write, path, sync, tree, eventsOf } = withProjects();
  for (const folder of ['a', 'a/b', 'gross', 'link']) add(folder);
  const away = join(projects.dataDir, 'away');
  renameSync(path('a'), away);
  renameSync(path('link/PROJECT.md'), path('link/echt.md'));
  symlinkSync('echt.md', path('link/PROJECT.md'));
  write('gross/PROJECT.md', `---\nid: prj_gross\nname: G\n---\n${'x'.repeat(4 * 1024 * 1024)}`);
  sync();
  expect(eventsOf('project.removed')).toMatchObject([
    { projectIds: ['prj_a', 'prj_a-b', 'prj_gross', 'prj_link'] },
  ]);

  renameSync(away, path('neu'));
  expect(sync()).toEqual(['prj_a', 'prj_a-b']);
  renameSync(projects.root, away);
  sync();
  expect(tree()).toEqual({ neu: null, 'neu/b': 'prj_a' });
});

test.each([
  ['readdirSync', /projects\/$/],
  ['readdirSync', /projects\/a$/],
  ['lstatSync', /projects\/a\/PROJECT.md$/],
  ['openSync', /\/a$/],
])('a failure of %s at %s archives nothing, and the next poll tries again', (call, path) => {
  const { projects, store, add, edit, tree } = withProjects();
  vi.spyOn(projects.repositories, 'commitEdits').mockReturnValue();
  add('a');
  add('a/b');
  edit('a/b/PROJECT.md', (text) => text.replace('name: A/B', 'name: Neu'));
  Object.assign(fault, { call, path });
  projects.poll();
  fault.call = '';
  expect(tree()).toEqual({ a: null, 'a/b': 'prj_a' });
  expect(store.project('prj_a-b')?.name).toBe('A/B');
  projects.poll();
  expect(store.project('prj_a-b')?.name).toBe('Neu');
});

test('a folder that is removed and restored between two polls is indexed again', async () => {
  const { projects, add, path, sync, tree } = withProjects();
  vi.spyOn(projects.repositories, 'commitEdits').mockReturnValue();
  const id = add('a');
  projects.poll();
  renameSync((await projects.archive(id)).archive, path('a'));
  projects.poll();
  expect(tree()).toEqual({ a: null });

  renameSync(path('a'), path('.a'));
  sync();
  renameSync(path('.a'), path('a'));
  projects.poll();
  expect(tree()).toEqual({ a: null });
});

test('a change that could not be stored is indexed by the next poll', () => {
  const { projects, store, add, write, events, eventsOf } = withProjects();
  vi.spyOn(projects.repositories, 'commitEdits').mockReturnValue();
  const logged = vi.spyOn(console, 'error').mockImplementationOnce(() => {});
  add('a');
  write('a/MEMORY.md', '- Neu\n');
  vi.spyOn(store, 'projectIndex').mockImplementationOnce(() => {
    throw toStorageError(Object.assign(new Error(), { code: 'SQLITE_FULL' }));
  });
  events.length = 0;
  projects.poll();
  expect(logged).toHaveBeenCalledWith(
    '[norvd] Abgleich der Projekte fehlgeschlagen',
    expect.stringContaining('voll'),
  );
  expect(events).toEqual([]);
  projects.poll();
  expect(eventsOf('project.updated')).toHaveLength(1);
});

test('own folders and device projects stay indexed while their files are missing, and show the reason', () => {
  const { projects, store, addExternal, sync } = withProjects();
  const own = addExternal('prj_own');
  const far = addExternal('prj_far', 'dev_1');
  expect(projects.externalFolders()).toEqual([far.folder, join(far.meta, 'tasks'), own.folder]);
  expect(readdirSync(far.meta)).toEqual(['PROJECT.md', 'mirror', 'tasks']);
  expect(projects.anchorOf(join(far.folder, 'a/b'))).toBe(far.folder);
  expect(projects.tasksFolder(projects.mustProject(far.id))).toBe(join(far.meta, 'tasks'));
  const errors = () => sync().map((id) => store.project(id)?.configError);

  renameSync(own.meta, join(own.folder, 'echt'));
  symlinkSync('echt', own.meta);
  rmSync(join(far.meta, 'PROJECT.md'));
  expect(errors()).toEqual([`${own.meta}/PROJECT.md ist eine Verknüpfung`, `${far.meta}/PROJECT.md fehlt`]);
  expect(projects.tryWriteMeta(join(own.meta, 'MEMORY.md'), 'x')).toBe(false);
  expect(lstatSync(join(own.folder, 'echt/MEMORY.md'), { throwIfNoEntry: false })).toBeUndefined();

  const errorAfter = (removed: string) => {
    rmSync(removed, { recursive: true });
    projects.poll();
    return store.project(own.id)?.configError;
  };
  expect(errorAfter(own.meta)).toBe(`${own.meta}/PROJECT.md fehlt`);
  expect(errorAfter(own.folder)).toBe(`Ordner fehlt: ${own.folder}`);
  expect(projects.externalFolders()).not.toContain(own.folder);
  expect(store.projects()).toHaveLength(2);
});
