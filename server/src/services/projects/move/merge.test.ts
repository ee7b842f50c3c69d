/*
 * Runs whole merges on real folders, git repositories and a store, from the plan to the archived
 * source. `scene` builds the same two projects for each test, which then merges, interrupts,
 * refuses or breaks the merge and compares files, rows and commits with what it expects. A plan is
 * always made before the merge that uses it, and tests that change a file, a limit or a task's
 * status put it back before the next case, since the cases within one test share one scene.
 */
import {
  appendFileSync,
  mkdirSync,
  readdirSync,
  readFileSync,
  rmSync,
  symlinkSync,
  writeFileSync,
} from 'node:fs';
import { join } from 'node:path';
import { OWNER_ID } from '@norv/shared/team/people';
import { expect, test, vi } from 'vitest';
import { machineName } from '#base/machine-name.ts';
import { testAgent, testRound } from '#db/store/testing.ts';
import { readRules, type StoredRule, saveRules } from '#services/live/rules/stored.ts';
import { commits, git } from '../testing.ts';
import { finishInterruptedMerges } from './merge-end.ts';
import { hashesOf, testMoves } from './testing.ts';

/**
 * Creates two projects: `alt` has a sub-project, ignored files, a link, a memory and a task, and the target `neu`
 * already contains an entry `alt`.
 */
async function scene() {
  // Each part of the scene triggers one rule of the plan or the merge. A change here shifts the
  // expected names, counts and commits in all tests below.
  const test = testMoves();
  const { add, write, task, projects, store, path, idle, agent } = test;
  const ben = testAgent(store, { name: 'Ben' }).agent;
  const from = add('alt', { name: 'Alt', lead: 'Ada', members: ['Ben'] }, 'Altes Briefing');
  const sub = add('alt/teil', { name: 'Teil' });
  add('alt/teil/tief', { name: 'Tief' });
  // Ben leads `neu` and is a member of `alt`, so Ada is the only new member that the merge brings.
  const to = add('neu', { name: 'Neu', lead: 'Ben' });
  // Occupies the name `alt` in the target, which makes the source's folder `alt-2`.
  write('neu/alt/x.txt', 'Schon da');
  // `.env` applies at every depth, `/build/` only at the top. The plan therefore lists three
  // `.env` files but one folder.
  write('alt/.gitignore', '.env\n/build/\n.norv/\n');
  write('alt/.env', 'GEHEIM=1');
  write('alt/build/out.bin', 'Gebaut');
  write('alt/teil/.env', 'GEHEIM=2');
  write('alt/teil/tief/x/.env', 'GEHEIM=3');
  write('alt/files/a.txt', 'A');
  // An ordinary file with the briefing's name. The project's own briefing has to move aside to
  // `BRIEFING-2.md`.
  write('alt/BRIEFING.md', 'Eigenes');
  write('alt/teil/t.txt', 'T');
  symlinkSync('/etc/hostname', path('alt/files/link'));
  // One comment, one new line and one line that `neu` already has. Only the new line may be added.
  write('alt/MEMORY.md', '<!-- Hinweis -->\n- Neu gemerkt\n- Beide wissen es\n');
  write('neu/MEMORY.md', '- Beide wissen es\n');
  // Belongs to the sub-project, so it is missing from the plan's `chats` and keeps its project.
  const chat = store.newChat(agent.id, sub, OWNER_ID);
  // One path for each way a card can refer to something: a file of the source, one in a
  // sub-project, the memory, the project file, a file in the run folder, a path that leads out,
  // and a missing file.
  const taskId = task(from, 'Bericht', [
    ...['files/a.txt', 'teil/t.txt', 'MEMORY.md', 'PROJECT.md', 'log.txt', '../x', 'fehlt.txt'],
  ]);
  const runDir = test.engine.tasks.folder(agent.id, taskId);
  mkdirSync(runDir, { recursive: true });
  writeFileSync(join(runDir, 'log.txt'), 'Lauf');
  // Gives both repositories a first commit, so that later logs show exactly what the merge adds.
  for (const id of [from, to]) await projects.commit(id, 'human', 'Anfang');
  await idle();
  return { ...test, from, to, sub, chat, taskId, ben };
}

test('a project is merged into another one, and the archive keeps the files that are not copied', async () => {
  const {
    from,
    to,
    sub,
    chat,
    taskId,
    ben,
    agent,
    projects,
    store,
    read,
    path,
    paths,
    staged,
    eventsOf,
    owner,
  } = await scene();
  const plan = await projects.mergePlan(from, to);
  expect(plan).toEqual({
    sourceId: from,
    targetId: to,
    folder: 'alt-2',
    subprojects: [{ id: sub, from: 'teil', to: 'teil' }],
    tasks: [taskId],
    chats: [],
    people: [owner],
    files: ['alt-2/.gitignore', 'alt-2/BRIEFING.md', 'alt-2/files/a.txt'],
    links: ['files/link'],
    memory: 'append',
    briefing: 'alt-2/BRIEFING-2.md',
    ignored: ['.env', 'build/', 'teil/.env', 'teil/tief/x/.env'],
    newMembers: [agent.id],
  });
  expect(projects.mergePreview(plan)).toMatchObject({
    fromName: 'Alt',
    toName: 'Neu',
    files: 3,
    links: 1,
    ignored: 4,
    members: ['Ada'],
    unsafe: 0,
    check: expect.stringMatching(/^[0-9a-f]{32}$/),
  });

  // Rules refer to projects by id. After the merge, the source's rule has to point to the target,
  // while the sub-project's rule stays as it is.
  const rule = (project: string): StoredRule => ({ when: { task: { project } }, instruction: 'Schau nach' });
  saveRules(store, 'art_1', new Map([from, sub].map((project) => [project, rule(project)])), '2026');
  // Deliberately not awaited yet, so that the next lines see the state before the first wait.
  const merging = projects.merge(plan, 'CEO');
  expect([...readRules(store, 'art_1').values()]).toEqual([rule(to), rule(sub)]);
  // Everything but the commits and the archive is done before the first wait.
  expect(store.task(taskId)?.projectId).toBe(to);
  // Same id, new place: the sub-project moves from `alt/teil` to `neu/teil` and keeps its row.
  expect(store.project(sub)).toMatchObject({ path: 'neu/teil', parentId: to, depth: 1 });
  expect(eventsOf('project.updated').some(({ project }) => project.id === to)).toBe(true);
  const { commit, archive, hints } = await merging;
  // Reads the folders again, so that the project list below also has to agree with the disk.
  projects.sync();
  expect(hints).toEqual([]);
  expect(store.chatsInProject([sub], null).map(({ id }) => id)).toEqual([chat.id]);
  expect(projects.mustProject(to)).toMatchObject({ lead: ben.id, members: [agent.id] });
  expect(store.projects().map(({ path }) => path)).toEqual(['neu', 'neu/teil', 'neu/teil/tief']);
  // In the card's order: files of the source get the prefix `alt-2/`, the sub-project's file keeps
  // its path, `PROJECT.md` becomes the briefing, and the log goes to the task's folder. `../x`
  // stays untouched, and the missing file still gets the prefix.
  expect(paths(taskId)).toEqual([
    ...['alt-2/files/a.txt', 'teil/t.txt', 'MEMORY.md', 'alt-2/BRIEFING-2.md'],
    ...[`.norv/tasks/${taskId}/log.txt`, '../x', 'alt-2/fehlt.txt'],
  ]);
  expect(read('neu/MEMORY.md')).toBe('- Beide wissen es\n\n## Aus ‚Alt‘\n\n- Neu gemerkt\n');
  expect(read('neu/alt-2/BRIEFING-2.md')).toContain('Altes Briefing');

  // Excluded files and the link remain in the archive, even those from `teil`, whose folder itself
  // has moved to the target. `teil/t.txt` is gone from here because it moved along.
  const archived = hashesOf(archive ?? '');
  expect(Object.keys(archived).filter((name) => !name.endsWith('/'))).toEqual([
    ...['.env', '.gitignore', 'BRIEFING.md', 'MEMORY.md', 'PROJECT.md', 'build/out.bin', 'files/a.txt'],
    ...['files/link', 'teil/.env', 'teil/tief/x/.env'],
  ]);
  expect(readFileSync(join(archive ?? '', 'teil/.env'), 'utf8')).toBe('GEHEIM=2');
  expect(git(path('neu'), 'rev-parse', 'HEAD')).toBe(commit);
  expect(commits(path('neu'))).toEqual(['CEO: „Alt“ zusammengeführt', 'Mensch: Anfang']);
  // Searches every commit, so an excluded file would be found even if a later commit had removed
  // it.
  expect(git(path('neu'), 'log', '--all', '--name-only', '--format=')).not.toMatch(/\.env|link|build/);
  expect(git(path('neu'), 'status', '--porcelain')).toBe('');
  expect(staged()).toEqual([]);
});

test('a sub-project can be merged within its own repository, and a long memory becomes a file', async () => {
  const { sub, to, projects, write, read, path, idle, from, store } = await scene();
  // 900 times five characters, enough to exceed `MEMORY_MAX`. The memory is then kept as a file
  // instead of being appended.
  write('alt/teil/MEMORY.md', `- ${'Lang '.repeat(900)}\n`);
  // The target is the source's own parent. `alt/teil` still exists while names are chosen, hence
  // `teil-2`, whereas `tief` is free directly below `alt`.
  const plan = await projects.mergePlan(sub, from);
  expect(plan).toMatchObject({
    folder: 'teil-2',
    subprojects: [{ from: 'tief', to: 'tief' }],
    memory: 'file',
    ignored: ['.env', 'tief/x/.env'],
  });
  await projects.merge(plan, 'CEO');
  await idle();
  expect(read('alt/teil-2/MEMORY.md')).toContain('Lang');
  expect(store.projects().map((project) => project.path)).toEqual(['alt', 'alt/tief', 'neu']);
  // Newest first. Source and target share a repository here, so archiving adds a commit of its own
  // after the merge.
  expect(commits(path('alt'))).toEqual([
    ...['CEO: Unterprojekt „Teil“ archiviert', 'CEO: „Teil“ zusammengeführt', 'Mensch: Anfang'],
  ]);
  expect(git(path('alt'), 'status', '--porcelain')).toBe('');
  expect(projects.mustProject(to).path).toBe('neu');
});

test('the next start finishes a merge that was interrupted during its commit', async () => {
  const { from, to, agent, projects, store, read, path, idle, add, task } = await scene();
  const third = add('dritt');
  const other = task(third, 'Anderes');
  const plan = await projects.mergePlan(from, to);
  // A commit that never settles stands in for a killed daemon: everything before it is done, and
  // the stored steps remain.
  vi.spyOn(projects, 'commit').mockReturnValueOnce(new Promise(() => {}));
  void projects.merge(plan, 'CEO');
  expect(store.projectArchived(from)).toBe(false);
  const isRefused = '„Alt“ wird gerade zusammengeführt';
  // The source is blocked in three roles: as the source of another merge, as a target, and as the
  // destination of a moved task.
  await expect(projects.mergePlan(from, third)).rejects.toThrow(isRefused);
  await expect(projects.mergePlan(third, from)).rejects.toThrow(isRefused);
  expect(() => projects.movePlan(other, from)).toThrow(isRefused);

  // The second pass must find nothing left to do. Memory, members and commits below would
  // otherwise show an addition twice.
  for (const _start of ['first', 'second']) await finishInterruptedMerges(projects);
  await idle();
  expect(store.projectArchived(from)).toBe(true);
  expect(commits(path('neu'))).toEqual(['CEO: „Alt“ zusammengeführt', 'Mensch: Anfang']);
  expect(git(path('neu'), 'status', '--porcelain')).toBe('');
  expect(read('neu/MEMORY.md')).toBe('- Beide wissen es\n\n## Aus ‚Alt‘\n\n- Neu gemerkt\n');
  expect(projects.mustProject(to).members).toEqual([agent.id]);
});

test('a merge that would lose or hide something is refused before it begins', async () => {
  const { from, to, sub, taskId, projects, store, write, path, read, add, addExternal, hashes, agent, idle } =
    await scene();
  const own = addExternal('prj_own').id;
  add('neu/b');
  const deep = add('neu/b/c');
  // The message is also passed to `expect` as a label, so a failure names its case.
  const refused = async (source: string, target: string, message: string) =>
    expect(projects.mergePlan(source, target), message).rejects.toThrow(message);
  // Compared again after the refusals, to show that planning changes no files.
  const before = hashes();
  await refused('prj_x', to, 'Projekt nicht gefunden');
  await refused(from, 'prj_x', 'Zielprojekt nicht gefunden');
  await refused(from, from, '„Alt“ ist Quelle und Ziel zugleich');
  await refused(from, own, `„Code“ ist ein Ordner vom ${machineName()} — zusammenführen geht nur`);
  await refused(from, sub, '„Teil“ liegt in „Alt“ — ein Projekt kann nicht');
  // `alt` has two levels below it and `neu/b/c` has depth 2, which reaches the maximum of 4.
  await refused(from, deep, 'Zu tief: Unter „NEU/B/C“ hätten die Unterprojekte von „Alt“ mehr als 4 Ebenen');

  // The limits are lowered one at a time, and each is raised again so that the next case gets as
  // far as its own check.
  projects.mergeLimits.bytes = 3;
  await refused(from, to, '„Alt“ ist zum Zusammenführen zu groß (mehr als 3 Bytes)');
  projects.mergeLimits.bytes = 1000;
  projects.mergeLimits.entries = 0;
  await refused(from, to, 'In „Alt“ liegen mehr als 0 Aufträge');
  // The single task now passes, but `teil/.env` and `teil/tief/x/.env` are two entries.
  projects.mergeLimits.entries = 1;
  await refused(from, to, 'schließt die .gitignore mehr als 1 einzelne Einträge aus');
  projects.mergeLimits.entries = 100;

  store.updateTask(taskId, { status: 'running' });
  await refused(from, to, 'In „Alt“ läuft gerade ein Auftrag — erst anhalten');
  store.updateTask(taskId, { status: 'done' });

  const sound = read('alt/teil/tief/PROJECT.md');
  // Breaks a project two levels down, as the whole tree is checked and not just the source.
  write('alt/teil/tief/PROJECT.md', sound.replace('name: Tief', 'name: ['));
  await refused(from, to, 'PROJECT.md von „Tief“ ist fehlerhaft — erst reparieren.');
  write('alt/teil/tief/PROJECT.md', sound);
  const rules = read('alt/.gitignore');
  write('alt/.gitignore', 'tief/\n');
  // Ignore rules don't apply to tracked files, so the folder has to leave the index before git
  // reports it as excluded.
  git(path('alt'), 'rm', '-rq', '--cached', 'teil/tief');
  await refused(from, to, 'Die .gitignore von „Alt“ schließt das Unterprojekt „Tief“ ganz aus');
  write('alt/.gitignore', rules);
  appendFileSync(path('alt/.git/config'), '[core]\n\tfsmonitor = true\n');
  vi.spyOn(console, 'warn').mockImplementation(() => {});
  await refused(from, to, 'Die Git-Einstellungen von „Alt“ sind abgelehnt');
  expect(hashes()).toEqual(before);

  const mia = store.addUser('Mia');
  store.newChat(agent.id, deep, mia);
  const round = testRound(store, OWNER_ID, [mia], [agent.id]);
  // Puts the round into `neu/b` directly in the database. Mia's other chat lies in `neu/b/c`, so
  // it adds to `people` but not to `chats`.
  store.db.prepare('UPDATE chats SET project_id = ? WHERE id = ?').run('prj_neu-b', round);
  expect(await projects.mergePlan('prj_neu-b', to)).toMatchObject({
    people: [OWNER_ID, mia].sort(),
    chats: [round],
  });
  await idle();
});

test('if any step of a merge fails, all files and rows are restored', async () => {
  const { from, to, taskId, projects, store, path, write, hashes, staged, stranded } = await scene();
  // One plan serves all attempts. That works only if each failed merge leaves everything as it
  // was.
  const plan = await projects.mergePlan(from, to);
  const rows = [store.task(taskId), store.projects().map((project) => project.path)];
  const isUnchanged = async (before: Record<string, string>, message: string) => {
    // `hashes()` is evaluated in the call, before the merge starts, so each attempt is compared
    // with the state just before it.
    await expect(projects.merge(plan, 'CEO')).rejects.toThrow(message);
    expect(hashes()).toEqual(before);
  };
  // Both names were free when the plan was made and are taken now.
  for (const folder of ['neu/alt-2', 'neu/teil']) {
    mkdirSync(path(folder), { recursive: true });
    await isUnchanged(hashes(), 'nichts zusammengeführt');
    rmSync(path(folder), { recursive: true });
  }
  write('alt/files/b.txt', 'Spät');
  await isUnchanged(hashes(), 'Inzwischen geändert: die Dateien von „Alt“ — nichts zusammengeführt.');
  rmSync(path('alt/files/b.txt'));
  // The plan still lists this file, so the merge fails when it comes to that entry.
  rmSync(path('alt/teil/tief/x/.env'));
  await isUnchanged(hashes(), 'Das in „teil“ ausgeschlossene „tief/x/.env“ ließ sich nicht');
  write('alt/teil/tief/x/.env', 'GEHEIM=3');
  // Fails in the store, so this case also covers the database rows, which are compared below.
  vi.spyOn(store, 'mergeProjectInto').mockImplementationOnce(() => {
    throw new Error('Platte voll');
  });
  await isUnchanged(hashes(), 'Platte voll');
  expect([store.task(taskId), store.projects().map((project) => project.path)]).toEqual(rows);
  // No half-moved files may be left behind either.
  expect([staged(), stranded()]).toEqual([[], []]);
  expect(readdirSync(path('alt'))).toContain('teil');
});
