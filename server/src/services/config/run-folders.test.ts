/*
 * Runs the move of run folders against real folders and a test store, and checks where each file
 * ends up. `scene` supplies the people, chats and helpers both tests share. Its `task` puts a run
 * folder inside a project, `move` runs `moveRunFolders` once, and the tests then compare the
 * project, the work folders and the archive. The second test needs a second file system and is
 * skipped where there is none.
 */
import {
  closeSync,
  cpSync,
  existsSync,
  mkdirSync,
  mkdtempSync,
  readdirSync,
  readFileSync,
  readlinkSync,
  renameSync,
  rmSync,
  statSync,
  symlinkSync,
  utimesSync,
  writeFileSync,
} from 'node:fs';
import { dirname, join } from 'node:path';
import { OWNER_ID } from '@norv/shared/team/people';
import { expect, it, onTestFinished } from 'vitest';
import { testAgent, testProject, testRound, testTask } from '#db/store/testing.ts';
import { testProjects } from '#services/projects/testing.ts';
import { openTaskFile } from '#services/tasks/files.ts';
import { followKey } from '#services/tasks/folders.ts';
import { moveRunFolders } from './run-folders.ts';

/** Tasks of several people with run folders in their projects, as older versions kept them. */
function scene() {
  const test = testProjects();
  const { store, engine, projects } = test;
  const { agent, chat } = testAgent(store);
  const mia = store.addUser('Mia');
  const chats = {
    olga: chat.id,
    mia: store.newChat(agent.id, null, mia).id,
    round: testRound(store, OWNER_ID, [mia], [agent.id]),
  };
  // Each file contains its own relative name, so a later check can tell from the content alone
  // which file arrived.
  const put = (folder: string, ...files: string[]) => {
    for (const file of files) {
      mkdirSync(dirname(join(folder, file)), { recursive: true });
      writeFileSync(join(folder, file), file);
    }
    return folder;
  };
  // The project is set directly in the table, and the files go where `moveRunFolders` looks for
  // them: the project's tasks folder, under the task's id.
  const task = (projectId: string, chatId: string, ...files: string[]) => {
    const id = testTask(store, agent.id, chatId, { status: 'waiting' });
    store.db.prepare('UPDATE tasks SET project_id = ? WHERE id = ?').run(projectId, id);
    const folder = join(projects.tasksFolder(projects.mustProject(projectId)), id);
    return { id, folder: put(folder, ...files) };
  };
  const logged: string[] = [];
  // Collects the messages instead of printing them, so that their text and order can be compared.
  const move = () => moveRunFolders(engine, (line) => logged.push(line));
  return { ...test, agent, mia, chats, put, task, move, logged };
}

it('every run folder leaves its project for the work folder of its person or round', () => {
  const { engine, store, projects, path, add, addExternal, agent, mia, chats, put, task, move, logged } =
    scene();
  const inData = add('bau');
  const own = addExternal('prj_own');
  const device = addExternal('prj_far', 'dev_1');
  const tasks = [
    task(inData, chats.olga, 'outputs/a.pdf'),
    task(inData, chats.mia, 'outputs/a.pdf', 'gehalt.md'),
    task(own.id, chats.round, 'outputs/a.pdf'),
    task(device.id, chats.mia, 'outputs/a.pdf', 'repo/src/x.ts'),
  ];
  // No task in the store has this id, so there is no home for the folder and its content goes to
  // the archive.
  const gone = put(path('bau/.norv/tasks/tsk_gone'), 'geheim.md');
  // A link is not a folder: it is logged and left alone, and what it points to is not touched.
  symlinkSync('/etc', path('bau/.norv/tasks/tsk_link'));

  // Four tasks plus `tsk_gone`; the link does not count.
  expect(move()).toBe(5);
  // In the order of `tasks`: the owner's work lies directly in `work`, a member's under `members`,
  // a round's under `rounds`.
  const places = [['work'], ['members', mia], ['rounds', chats.round], ['members', mia]];
  for (const [index, { id, folder }] of tasks.entries()) {
    const home = join(projects.dataDir, ...(places[index] ?? []), agent.id, 'tasks', id);
    expect(engine.tasks.folder(agent.id, id)).toBe(home);
    // The old name within the project and the short one must both open the moved file.
    for (const name of [`.norv/tasks/${id}/outputs/a.pdf`, 'outputs/a.pdf']) {
      const opened = openTaskFile(engine, id, name, OWNER_ID);
      closeSync(opened.fd);
      expect(opened.path).toBe(join(home, 'outputs/a.pdf'));
    }
    // Only the device project, at index 3, keeps its folder, because the clone in `repo` stays
    // there. The other folders are gone, which gives false.
    expect(existsSync(folder) && readdirSync(folder)).toEqual(index === 3 ? ['repo'] : false);
  }
  // The link keeps this tasks folder from being empty, so it is not removed, unlike that of `own`
  // below.
  expect(readdirSync(path('bau/.norv/tasks'))).toEqual(['tsk_link']);
  expect(existsSync(gone)).toBe(false);
  const [archived = ''] = readdirSync(join(projects.dataDir, 'archive'));
  expect(readdirSync(join(projects.dataDir, 'archive', archived))).toEqual(['geheim.md']);
  expect(existsSync(join(own.folder, '.norv/tasks'))).toBe(false);
  expect(logged).toEqual([
    expect.stringMatching(/tsk_link ist kein Ordner und bleibt, wo er ist$/),
    'Laufordner: 5 aus Projekten in die Arbeitsordner ihrer Menschen umgezogen',
  ]);
  // A second run finds only the link and a folder with nothing but the clone, and neither counts
  // as moved.
  expect(move()).toBe(0);

  // A project that somebody moves back from the archive brings its old run folders along.
  const old = task(inData, chats.mia, 'alt.md');
  // While the project is away, the first sync cannot reach the run folder. After the project
  // returns, the sync itself must move it, as `move` is not called here.
  renameSync(path('bau'), join(projects.dataDir, 'bau'));
  projects.sync({ commitAs: null });
  expect(existsSync(old.folder)).toBe(false);
  renameSync(join(projects.dataDir, 'bau'), path('bau'));
  projects.sync({ commitAs: null });
  expect([existsSync(old.folder), readdirSync(engine.tasks.folder(agent.id, old.id))]).toEqual([
    false,
    ['alt.md'],
  ]);

  // A disk that was missing at the start is back before the next run, which has begun a folder meanwhile.
  const late = task(own.id, chats.olga, 'notizen.md', 'outputs/alt.md');
  // The target exists already, so the folder cannot move as a whole. It is merged: `notizen.md`
  // moves by itself, and `outputs`, present on both sides, is merged one level down.
  const home = put(join(engine.config.workDir(agent.id), 'tasks', late.id), 'outputs/neu.md');
  expect(followKey(engine, agent.id, late.id)).toBe(home);
  expect(readdirSync(home, { recursive: true }).sort()).toEqual([
    ...['notizen.md', 'outputs', 'outputs/alt.md', 'outputs/neu.md'],
  ]);
  // Only the files move; the task still belongs to its project.
  expect(store.task(late.id)?.projectId).toBe(own.id);
});

/**
 * A rename cannot cross file systems, so different device numbers mean that the move has to copy.
 */
const OTHER_DISK = '/dev/shm';
const hasOtherDisk = existsSync(OTHER_DISK) && statSync(OTHER_DISK).dev !== statSync('/tmp').dev;

it.runIf(hasOtherDisk)(
  'a folder on another disk is copied whole, and a kill in between loses nothing',
  () => {
    const { engine, store, agent, chats, task, move, projects } = scene();
    const disk = mkdtempSync(join(OTHER_DISK, 'norv-run-folders-'));
    onTestFinished(() => rmSync(disk, { recursive: true, force: true }));
    const project = testProject(store, 'prj_disk', { location: 'external', path: disk });
    const { id, folder } = task(project, chats.mia, 'a.md', 'bin/lauf.sh');
    // The relative target shows whether the copy keeps the link's text as it is or resolves it.
    symlinkSync('../a.md', join(folder, 'bin/link'));
    // Takes seconds, while `mtimeMs` is in milliseconds: 1000 becomes 1,000,000.
    utimesSync(join(folder, 'a.md'), 1000, 1000);
    const before = join(disk, 'before');
    cpSync(folder, before, { recursive: true, verbatimSymlinks: true });

    expect(move()).toBe(1);
    const home = engine.tasks.folder(agent.id, id);
    const isWhole = () => {
      expect(readlinkSync(join(home, 'bin/link'))).toBe('../a.md');
      expect(statSync(join(home, 'a.md')).mtimeMs).toBe(1_000_000);
      expect(readFileSync(join(home, 'bin/lauf.sh'), 'utf8')).toBe('bin/lauf.sh');
      expect(existsSync(folder)).toBe(false);
    };
    isWhole();

    // The daemon was killed before it had removed all of the original.
    mkdirSync(join(folder, 'bin'), { recursive: true });
    // Only one file of the original is left, and the home already has it. The merge therefore
    // leaves it in place, and the rest goes to the archive. That still counts as a move, hence 1,
    // and the home must stay unchanged.
    cpSync(join(before, 'bin/lauf.sh'), join(folder, 'bin/lauf.sh'));
    expect(move()).toBe(1);
    isWhole();
    // Neither move may leave a partial copy behind.
    expect(readdirSync(join(projects.dataDir, '.tmp-sync'))).toEqual([]);
  },
);
