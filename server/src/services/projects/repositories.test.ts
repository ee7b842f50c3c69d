/*
 * Tests how projects are committed to git: edits found by polling, explicit commits, packing, and
 * cases in which the folder or the repository is in no state for a commit. Each test gets its own
 * `testProjects()` and works with real folders. Spies sit on `ProjectRepository.prototype`, which
 * all tests share, so each test that sets one also restores it. Background work has to be awaited
 * with `idle()` before its result is checked, and `commits` lists the newest commit first.
 */
import { existsSync, mkdirSync, readdirSync, renameSync } from 'node:fs';
import { rm } from 'node:fs/promises';
import { join } from 'node:path';
import { OWNER_ID } from '@norv/shared/team/people';
import { expect, test, vi } from 'vitest';
import { ProjectRepository } from '#base/git/project.ts';
import { git as runGit } from '#base/git/run.ts';
import { unfinishedDir } from '#services/installation/backups.ts';
import { projectDetails } from './page.ts';
import { commits, git, testProjects } from './testing.ts';

test('the commit of external edits contains only meta files, and later runs check only changed roots', async () => {
  const { projects, add, write, edit, path, idle } = testProjects();
  const asked = vi.spyOn(ProjectRepository.prototype, 'changed');
  for (const folder of ['a', 'a/b', 'a/c', 'z']) add(folder);
  write('a/MEMORY.md', '- Eins\n');
  write('a/files/entwurf.md', 'x');
  write('kaputt/PROJECT.md', 'kein Kopf');
  projects.poll();
  await idle();
  // The sub-projects `a/b` and `a/c` are committed in the repository of `a`. Four files changed,
  // and the message names three of them before the ellipsis.
  expect(commits(path('a'))).toEqual(['Editor: Im Editor geändert: MEMORY.md, PROJECT.md, b/PROJECT.md …']);
  expect(git(path('a'), 'status', '--porcelain')).toBe('?? files/');
  expect(existsSync(path('kaputt/.git'))).toBe(false);

  // Forgets the calls of the first poll, so that the count below covers only the edit in `z`. A
  // single call then shows that `a` was not checked again.
  asked.mockClear();
  edit('z/PROJECT.md', (text) => `${text}Mehr\n`);
  // A sync without a commit notices the edit first, as it happens after a change of the departments.
  projects.sync({ commitAs: null });
  projects.poll();
  await idle();
  expect(asked).toHaveBeenCalledOnce();
  expect(commits(path('z'))).toHaveLength(2);
  asked.mockRestore();
});

test('a change on the page keeps its author while a commit of external edits is running', async () => {
  const { projects, add, path, idle } = testProjects();
  await projects.commit(add('a'), 'norv', 'Start');
  projects.poll();
  // Deliberately not preceded by `idle()`, so the change arrives while the work of the poll is
  // still pending.
  projects.change('prj_a', { status: 'done' });
  await idle();
  expect(commits(path('a'))).toEqual(['Mensch: A: status geändert', 'Norvd: Start']);
});

test('a commit of selected files contains only the changed ones of the sub-project', async () => {
  const { projects, add, addExternal, write, path } = testProjects();
  add('a');
  await projects.commit(add('a/b'), 'norv', 'Start');
  for (const file of ['a/x.md', 'a/b/x.md', 'a/b/.norv/y']) write(file, 'x');
  // An empty list of files means nothing to commit, whereas a missing list means all changes.
  expect(await projects.commit('prj_a-b', 'Ada', 'Nichts', [])).toBeNull();
  // The paths are relative to the sub-project. The missing `nie.md` and the file in `.norv` are
  // left out without making the commit fail, and so is the NUL in the message, which could not be
  // passed to a process as an argument.
  const hash = await projects.commit('prj_a-b', 'Ada', 'Mit \0', ['x.md', 'nie.md', '.norv/y']);
  expect(git(path('a'), 'show', '--name-only', '--format=%H')).toBe(`${hash}\n\nb/x.md`);

  const own = addExternal('prj_own');
  expect(await projects.commit(own.id, 'Ada', 'Nie')).toBeNull();
  expect(readdirSync(own.folder)).toEqual(['.norv']);
});

test('objects are packed after a commit, but never while a backup reads them', async () => {
  const { projects, add, write, idle } = testProjects();
  const pack = vi.spyOn(ProjectRepository.prototype, 'pack').mockResolvedValue(false);
  // The mere existence of this folder counts as a running backup.
  const backup = unfinishedDir(projects.dataDir, 'now');
  mkdirSync(backup, { recursive: true });
  await projects.commit(add('a'), 'norv', 'Start');
  await idle();
  expect(pack).not.toHaveBeenCalled();
  await rm(backup, { recursive: true });
  write('a/x.md', 'x');
  await projects.commit('prj_a', 'norv', 'Weiter');
  await idle();
  expect(pack).toHaveBeenCalledOnce();
  pack.mockRestore();
});

test('only a few background commits run at the same time, and a failed one lets the next start', async () => {
  const { projects, add } = testProjects();
  let [running, most] = [0, 0];
  const commit = vi.spyOn(ProjectRepository.prototype, 'commit').mockImplementation(async () => {
    // Counted before the wait, which keeps each commit open for one turn of the event loop.
    // Without it, each call would end before the next one began, and `most` could never exceed 1.
    most = Math.max(most, ++running);
    await new Promise(setImmediate);
    running--;
    throw new Error('Voll');
  });
  const warn = vi.spyOn(console, 'warn').mockImplementation(() => {});
  const ids = Array.from({ length: 12 }, (_, i) => add(`p${i}`));
  await Promise.all(
    ids.map((id) => projects.commit(id, 'norv', 'Umbenannt', undefined, { inBackground: true })),
  );
  // All 12 commits ran although each one failed, so a failure frees its place. At most 2
  // overlapped.
  expect([commit.mock.calls.length, most]).toEqual([12, 2]);
  commit.mockRestore();
  warn.mockRestore();
});

test('git never recreates a deleted project folder, and its private copy is removed', async () => {
  const { projects, add, write, path, idle } = testProjects();
  await projects.commit(add('a'), 'norv', 'Start');
  write('a/x.md', 'x');
  // Not awaited, so the folder is moved away before the queued commit can finish.
  const queued = projects.commit('prj_a', 'Ada', 'Zu spät');
  renameSync(path('a'), join(projects.dataDir, 'weg'));
  expect(await queued).toBeNull();
  projects.sync();
  await idle();
  expect([readdirSync(projects.root), readdirSync(join(projects.dataDir, 'project-git'))]).toEqual([[], []]);

  const running = projects.commit(add('b'), 'Ada', 'Mittendrin');
  // Lets the commit get under way first, so this time the folder disappears in the middle of it.
  await new Promise(setImmediate);
  renameSync(path('b'), join(projects.dataDir, 'auch-weg'));
  expect(await running).toBeNull();
  expect(readdirSync(projects.root)).toEqual([]);
});

test('a commit during which the folder was missing is repeated before the next one', async () => {
  const { projects, add, write, path } = testProjects();
  await projects.commit(add('a'), 'norv', 'Start');
  write('a/x.md', 'x');
  const warn = vi.spyOn(console, 'warn').mockImplementation(() => {});
  const away = join(projects.dataDir, 'weg');
  // Runs real git while the folder is away, so the error is the one that git itself reports. The
  // folder is back before the caller sees the failure.
  vi.spyOn(ProjectRepository.prototype, 'commit').mockImplementationOnce(async () => {
    renameSync(path('a'), away);
    const repository = { folder: path('a'), gitDir: join(projects.dataDir, 'project-git', 'a') };
    return runGit(repository, { args: ['write-tree'] }).finally(() => renameSync(away, path('a')));
  });
  expect(await projects.commit('prj_a', 'Ada', 'Erster', ['x.md'])).toBeNull();
  expect(warn.mock.calls.join()).toContain('fehlte in diesem Moment');
  vi.restoreAllMocks();

  write('a/y.md', 'y');
  expect(await projects.commit('prj_a', 'Bea', 'Zweiter', ['y.md'])).not.toBeNull();
  // Ada's failed commit was made up for first, with her name and message, and Bea's follows as a
  // separate one.
  expect(commits(path('a'))).toEqual(['Bea: Zweiter', 'Ada: Erster', 'Norvd: Start']);
});

test('people and agents are warned of a nested repository until it is removed', async () => {
  const { projects, add, write, path } = testProjects();
  await projects.commit(add('a'), 'norv', 'Start');
  write('a/klon/x', 'x');
  git(path('a/klon'), 'init', '-q');
  expect(await projects.commit('prj_a', 'Ada', 'Geht nicht')).toBeNull();
  expect(await projectDetails(projects, 'prj_a')).toMatchObject({
    project: { gitWarning: expect.stringContaining('„klon“') },
    history: [{ message: 'Start' }],
  });
  // A function, because the context has to be built again after the nested repository is gone.
  const told = () => projects.context('prj_a', OWNER_ID)?.text.includes('keine frühere Fassung');
  expect(told()).toBe(true);
  await rm(path('a/klon/.git'), { recursive: true });
  expect((await projectDetails(projects, 'prj_a')).project.gitWarning).toBeNull();
  expect(told()).toBe(false);
});

test('commits wait while a conflict is open, and the project’s page says so', async () => {
  const { projects, store, add, write, path, idle } = testProjects();
  const id = add('a');
  await projects.commit(id, 'Ida', 'Stand');
  const agent = (...args: string[]) => git(path('a'), ...args);
  agent('switch', '-qc', 'side');
  write('a/x.txt', 'side');
  await projects.commit(id, 'Ida', 'Seite');
  agent('switch', '-q', 'main');
  write('a/x.txt', 'main');
  await projects.commit(id, 'Ida', 'Haupt');
  // Both branches added `x.txt` with different content, so the rebase stops at a conflict and git
  // exits with an error.
  expect(() => agent('rebase', 'side')).toThrow();
  write('a/bericht.md', 'fertig');
  expect(await projects.commit(id, 'Ida', 'Bericht')).toBeNull();
  expect(store.project(id)?.gitWarning).toContain('Rebase oder ein Konflikt');
  agent('rebase', '--abort');
  write('a/neu.md', 'neu');
  await projects.commit(id, 'Bea', 'Neues');
  await idle();
  expect(store.project(id)?.gitWarning).toBeNull();
  // Ida's postponed commit is repeated first. It named no files, so it also takes in `neu.md`, and
  // nothing is left for a commit by Bea.
  expect(commits(path('a')).slice(0, 2)).toEqual(['Ida: Bericht', 'Ida: Haupt']);
  expect(agent('status', '--porcelain')).toBe('');
});
