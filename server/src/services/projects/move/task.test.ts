/*
 * Plans task moves with `movePlan`, carries them out with `moveTask`, and checks files, cards,
 * events and commits afterwards. A plan goes directly into the move, and the failure tests change
 * the disk or the store between the two, or while the rows are being stored. `hashes` taken before
 * and after show whether a refused or failed move left the project folders as they were. The last
 * test copies the data folder in the middle of a move and runs the start-up undo on that copy.
 */
import {
  closeSync,
  cpSync,
  mkdirSync,
  readdirSync,
  readFileSync,
  renameSync,
  rmSync,
  symlinkSync,
  truncateSync,
  writeFileSync,
} from 'node:fs';
import { join } from 'node:path';
import { expect, test, vi } from 'vitest';
import { machineName } from '#base/machine-name.ts';
import { testRound, testTask } from '#db/store/testing.ts';
import { openTaskFile } from '#services/tasks/files.ts';
import { commits, git } from '../testing.ts';
import { undoInterruptedMoves } from './staged-move.ts';
import { hashesOf, testMoves } from './testing.ts';

/**
 * Creates a task in the project `alt` with a run folder and results, one of which another task also uses. The target is
 * `neu/teil`.
 */
async function scene() {
  const test = testMoves();
  const { add, write, task, projects, idle } = test;
  const from = add('alt', { name: 'Alt' });
  add('neu', { name: 'Neu' });
  const to = add('neu/teil', { name: 'Teil' });
  write('alt/results/a.txt', 'A');
  write('alt/results/shared.txt', 'Für beide');
  // The same name with other content lies in the target, so the planned arrival has to become
  // `taken.tar-2.gz`. Both contents are checked after the move, which shows that neither replaced
  // the other.
  write('alt/results/taken.tar.gz', 'Meins');
  write('neu/teil/results/taken.tar.gz', 'Deins');
  // `results\A.txt` is a second spelling of `results/a.txt` and gets no plan entry of its own.
  // `log.txt` exists in the run folder, so it is not planned either and keeps its path on the
  // card.
  const taskId = task(
    from,
    'Bericht',
    ['results/a.txt', { name: 'Für alle', path: 'results/shared.txt' }, 'results\\A.txt'],
    ['results/taken.tar.gz', 'log.txt'],
  );
  // This makes `shared.txt` a shared file, which is copied and not moved. The `./` checks that
  // paths are compared in normalized form, and `null` and the numeric path check that unusable
  // card entries do no harm.
  task(from, 'Andere', ['./results/shared.txt', null, { path: 7 }]);
  const runDir = test.engine.tasks.folder(test.agent.id, taskId);
  mkdirSync(runDir, { recursive: true });
  writeFileSync(join(runDir, 'log.txt'), 'Lauf');
  for (const id of [from, to]) await projects.commit(id, 'human', 'Anfang');
  await idle();
  return { ...test, from, to, taskId, runDir };
}

test('a task is moved with its results, its run folder stays, and all paths on its cards are updated', async () => {
  const {
    from,
    to,
    taskId,
    projects,
    store,
    engine,
    read,
    paths,
    path,
    staged,
    eventsOf,
    chat,
    write,
    runDir,
  } = await scene();
  // Left uncommitted so that the end of the test can show that the move's commit does not take in
  // unrelated changes of the target's repository.
  write('neu/offen.txt', 'Noch nicht versioniert');
  const moveInMemory = vi.spyOn(engine.memory, 'moveTask');
  const plan = projects.movePlan(taskId, to);
  expect(plan.files).toEqual([
    { from: 'results/a.txt', to: 'results/a.txt', copy: false },
    { from: 'results/shared.txt', to: 'results/shared.txt', copy: true },
    { from: 'results/taken.tar.gz', to: 'results/taken.tar-2.gz', copy: false },
  ]);

  // Not awaited yet: the expectations up to the `await` check what `moveTask` has done
  // synchronously.
  const moving = projects.moveTask(plan, 'CEO');
  // Everything but the commits is done before the first wait.
  expect(store.task(taskId)).toMatchObject({ projectId: to, chatId: chat.id });
  expect(moveInMemory).toHaveBeenCalledWith(taskId, to);
  // Of the five card paths only `results/taken.tar.gz` changes, so one message update is enough.
  expect(eventsOf('message.updated')).toHaveLength(1);
  expect(eventsOf('task.updated').at(-1)?.task.projectId).toBe(to);
  const { commit } = await moving;

  expect(paths(taskId)).toEqual([
    ...['results/a.txt', 'results/shared.txt', 'results\\A.txt', 'results/taken.tar-2.gz', 'log.txt'],
  ]);
  const files = ['a.txt', 'shared.txt', 'taken.tar-2.gz', 'taken.tar.gz'];
  expect(files.map((name) => read(`neu/teil/results/${name}`))).toEqual(['A', 'Für beide', 'Meins', 'Deins']);
  const opened = openTaskFile(engine, taskId, 'log.txt', 'usr_owner');
  closeSync(opened.fd);
  expect(opened.path).toBe(join(runDir, 'log.txt'));
  // `a.txt` and `taken.tar.gz` were moved away, while `shared.txt` stays for the other task.
  expect(readdirSync(path('alt/results'))).toEqual(['shared.txt']);
  expect(staged()).toEqual([]);

  expect(commits(path('alt'))).toEqual([`CEO: „${taskId}“ nach „Teil“ verschoben`, 'Mensch: Anfang']);
  expect(commits(path('neu'))[0]).toBe(`CEO: „${taskId}“ aus „Alt“ übernommen`);
  expect(git(path('neu'), 'rev-parse', 'HEAD')).toBe(commit);
  expect(git(path('neu'), 'status', '--porcelain')).toBe('?? offen.txt');
  expect(git(path('alt'), 'status', '--porcelain')).toBe('');
  expect(store.project(from)).not.toBeNull();
});

test('files that the project needs are not moved, and paths outside the project are ignored', async () => {
  const { add, task, write, projects, path, read } = testMoves();
  const from = add('alt');
  add('alt/teil');
  const to = add('neu');
  write('geheim.txt', 'Nicht im Projekt');
  write('alt/MEMORY.md', '- Gemerkt');
  write('alt/.gitignore', 'x');
  write('alt/files/project.MD', 'Nur eine Datei');
  write('alt/.norv/tasks/tsk_x/x.txt', 'Lauf eines anderen');
  // None of these may reach the plan: a path that climbs out, an absolute path, a git folder in
  // other letter case, a folder, a missing file, an empty path and a file below `.norv`.
  const outside = [
    '../geheim.txt',
    path('geheim.txt'),
    '.GIT/config',
    'files',
    'fehlt',
    '',
    '.norv/tasks/tsk_x/x.txt',
  ];
  const taskId = task(from, 'Ordnung', [
    ...outside,
    ...['teil/PROJECT.md', 'MEMORY.md', '.gitignore', 'files/project.MD', 'a\0b', 'x'.repeat(5000)],
  ]);
  const plan = projects.movePlan(taskId, to);
  // The first three are files that the project needs, so they are copied. `files/project.MD` has
  // no `PROJECT.md` beside it and is moved, but it is still renamed, because `uniqueName` treats
  // that name as taken in any letter case.
  expect(plan.files).toEqual([
    { from: 'teil/PROJECT.md', to: 'teil/PROJECT-2.md', copy: true },
    { from: 'MEMORY.md', to: 'MEMORY.md', copy: true },
    { from: '.gitignore', to: '.gitignore-2', copy: true },
    { from: 'files/project.MD', to: 'files/project-2.MD', copy: false },
  ]);
  await projects.moveTask(plan, 'CEO');
  projects.sync();
  // A copy still named `PROJECT.md` would carry this project's id into `neu`, and the sync would
  // find the id in two places.
  expect(projects.mustProject('prj_alt-teil').path).toBe('alt/teil');
  expect(read('alt/MEMORY.md')).toBe('- Gemerkt');
});

test('a move that cannot be complete is refused before it begins', async () => {
  const { from, to, taskId, projects, store, path, addExternal, agent, engine, hashes } = await scene();
  const own = addExternal('prj_own').id;
  const device = addExternal('prj_dev', 'dev_1').id;
  const round = testRound(store, 'usr_owner', [], [agent.id]);
  const inRound = testTask(store, agent.id, round, { status: 'done' });
  const loose = testTask(store, agent.id, null, { status: 'done' });
  const running = testTask(store, agent.id, null);
  const before = hashes();
  // The case with the link has to stay last, because its preparation changes the folder and is
  // reverted only after the loop.
  const cases: [string, string, string, (() => unknown)?][] = [
    ['tsk_x', to, 'Auftrag nicht gefunden'],
    [inRound, to, 'gehört zu einer Runde'],
    [running, to, 'läuft gerade'],
    [loose, to, 'liegt in keinem Projekt'],
    [taskId, 'prj_x', 'Zielprojekt nicht gefunden'],
    [taskId, from, '„Bericht“ liegt schon in „Alt“.'],
    [taskId, own, `„Code“ ist ein Ordner vom ${machineName()} — Aufträge verschiebt Norvd nur`],
    [taskId, device, '„Code“ liegt auf Das Gerät — Aufträge'],
    [
      taskId,
      to,
      '„results/a.txt“ aus dem Ergebnis ist eine Verknüpfung',
      () => {
        renameSync(path('alt/results'), path('alt/echt'));
        symlinkSync('echt', path('alt/results'));
      },
    ],
  ];
  for (const [id, target, message, prepare] of cases) {
    prepare?.();
    expect(() => projects.movePlan(id, target), message).toThrow(message);
  }
  // Removes just the link; the real folder behind it then gets its name back, so the hashes can be
  // compared.
  rmSync(path('alt/results'));
  renameSync(path('alt/echt'), path('alt/results'));
  expect(hashes()).toEqual(before);

  // Grows the file to one byte over the limit, which is still allowed at exactly 256 MB. The limit
  // applies here because `shared.txt` is copied. This comes after the hash comparison, since it
  // changes the file.
  truncateSync(path('alt/results/shared.txt'), 256 * 1024 ** 2 + 1);
  expect(() => projects.movePlan(taskId, to)).toThrow('ist zum Kopieren zu groß (über 256 MB)');
  // The file is still too large, but the task itself is checked before its files, so this refusal
  // comes first.
  engine.tasks.busy = () => true;
  expect(() => projects.movePlan(taskId, to)).toThrow('läuft gerade');
});

test('if any step fails, all files and rows are restored', async () => {
  const { to, taskId, projects, store, path, hashes, staged, stranded } = await scene();
  // These are the three planned arrivals in plan order, so a failure can come with none, one or
  // two files already in the target.
  const blocked = [
    path('neu/teil/results/a.txt'),
    path('neu/teil/results/shared.txt'),
    path('neu/teil/results/taken.tar-2.gz'),
  ];
  const task = store.task(taskId);
  const plan = projects.movePlan(taskId, to);
  // The folders are created after planning, so the plan cannot avoid them. It can be used again in
  // each round because the failed move before it restored everything.
  for (const folder of blocked) {
    mkdirSync(folder, { recursive: true });
    const before = hashes();
    await expect(projects.moveTask(plan, 'CEO'), folder).rejects.toMatchObject({
      status: 409,
      message: expect.stringMatching(/ — nichts verschoben\.$/),
    });
    expect(hashes()).toEqual(before);
    rmSync(folder, { recursive: true });
  }
  const before = hashes();
  // Fails while the rows are stored, when the files are already in their new places, so the undo
  // has to bring back all of them.
  vi.spyOn(store, 'moveTaskToProject').mockImplementationOnce(() => {
    throw new Error('Platte voll');
  });
  await expect(projects.moveTask(plan, 'CEO')).rejects.toThrow('Platte voll');
  expect(hashes()).toEqual(before);
  expect(store.task(taskId)).toEqual(task);
  expect([staged(), stranded()]).toEqual([[], []]);
});

test('after a failed move, a file whose old path is taken is kept, and all others are restored', async () => {
  const { to, taskId, projects, store, path, write, read, staged, stranded } = await scene();
  vi.spyOn(store, 'moveTaskToProject').mockImplementationOnce(() => {
    // Takes the old path of `a.txt` before the undo runs. `putInto` does not replace an entry, so
    // the moved file cannot return.
    write('alt/results/a.txt', 'Neu vom Agenten');
    throw new Error('Platte voll');
  });
  vi.spyOn(console, 'warn').mockImplementation(() => {});
  await expect(projects.moveTask(projects.movePlan(taskId, to), 'CEO')).rejects.toThrow('Platte voll');
  expect([read('alt/results/a.txt'), read('alt/results/taken.tar.gz')]).toEqual(['Neu vom Agenten', 'Meins']);
  // `a.txt` is gone from the target too: the undo takes an entry out into the staging folder
  // before it tries the old place.
  expect(readdirSync(path('neu/teil/results'))).toEqual(['taken.tar.gz']);
  const [kept = ''] = stranded();
  // `0` is the number of the journal step that moved `a.txt`, which is also its name in the
  // staging folder.
  expect(readFileSync(join(projects.dataDir, 'move-stranded', kept, '0'), 'utf8')).toBe('A');
  expect(staged()).toEqual([]);
  const actions = store.db
    .prepare("SELECT action FROM audit WHERE action LIKE 'task.move_%' ORDER BY rowid")
    .pluck();
  // `undo` reports the failed step first, then `close` finds the staging folder not empty and
  // reports what it keeps.
  expect(actions.all()).toEqual(['task.move_undo_failed', 'task.move_stranded']);
});

test('the next start undoes a move that was interrupted when the daemon ended, unless it was complete', async () => {
  const { to, taskId, projects, store, engine, hashes, path } = await scene();
  const before = hashes();
  const killed = `${projects.dataDir}-killed`;
  // Bound before the spy replaces the method, so that the mock can still store the rows.
  const write = store.moveTaskToProject.bind(store);
  vi.spyOn(store, 'moveTaskToProject').mockImplementationOnce((...args) => {
    write(...args);
    // Captures the disk as a kill at this moment would leave it: files in place, staging folder
    // and journal still there.
    cpSync(projects.dataDir, killed, { recursive: true, verbatimSymlinks: true });
  });
  vi.spyOn(console, 'log').mockImplementation(() => {});
  await projects.moveTask(projects.movePlan(taskId, to), 'CEO');

  const inCopy = (folder: string) => folder.replace(projects.dataDir, killed);
  const [staging = ''] = readdirSync(join(killed, '.tmp-sync'));
  // Runs the start-up undo on the copied folder but with the live store, where the finished move
  // has recorded the name of its staging folder.
  const restart = () =>
    undoInterruptedMoves({
      ...engine,
      now: () => new Date(),
      store,
      daemonOptions: { ...engine.daemonOptions, dataDir: killed },
    });
  try {
    // The database has recorded this move as complete.
    const moved = hashesOf(inCopy(projects.root));
    // The first restart removes the staging folder, so a second copy is kept for the next pass.
    cpSync(join(killed, '.tmp-sync'), `${killed}/again`, { recursive: true });
    restart();
    expect(hashesOf(inCopy(projects.root))).toEqual(moved);

    // Now the record belongs to another move, and the last entry is still in the staging folder.
    store.writeSetting('project-move', 'another');
    // The first restart left `.tmp-sync` empty, so the rename can take its place.
    renameSync(`${killed}/again`, join(killed, '.tmp-sync'));
    // Recreates a kill between taking the third entry out and putting it in: step 2 finds it in
    // the staging folder and puts it straight back, then steps 1 and 0 are undone.
    renameSync(inCopy(path('neu/teil/results/taken.tar-2.gz')), join(killed, '.tmp-sync', staging, '2'));
    restart();
    expect(hashesOf(inCopy(projects.root))).toEqual(before);
    expect(readdirSync(join(killed, '.tmp-sync'))).toEqual([]);
  } finally {
    rmSync(killed, { recursive: true });
  }
});
