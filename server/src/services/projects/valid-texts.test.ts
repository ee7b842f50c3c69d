/*
 * Exercises how an own folder's briefing and memory survive ordinary git commands, a missing
 * folder, a typo in the header and the rules of an earlier release. The tests change the disk
 * behind the service's back, let `sync` or `hideMetaFolders` look at it, and then compare what
 * agents would read with what git reports. Git is the real program, and a command that fails
 * throws and so ends the test.
 */
import {
  mkdirSync,
  mkdtempSync,
  readFileSync,
  realpathSync,
  renameSync,
  rmSync,
  writeFileSync,
} from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { OWNER_ID } from '@norv/shared/team/people';
import { expect, onTestFinished, test, vi } from 'vitest';
import { testAgent, testTask } from '#db/store/testing.ts';
import { EXTERNAL_GITIGNORE_EARLIER } from './templates.ts';
import { git, testProjects } from './testing.ts';
import { hideMetaFolders } from './valid-texts.ts';

const RULE = 'NIEMALS auf Produktion deployen';

test('ordinary git commands neither take the rules away from agents nor show anything of Norvd', async () => {
  const { projects, store } = testProjects();
  // The system's temp folder may be a symlink, as on macOS, so the real path gives the folder a
  // single spelling.
  const top = realpathSync(mkdtempSync(join(tmpdir(), 'norv-shop-')));
  onTestFinished(() => rmSync(top, { recursive: true }));
  const folder = join(top, 'shop');
  mkdirSync(folder);
  const run = (...args: string[]) => git(folder, ...args);
  writeFileSync(join(folder, 'a.txt'), '0');
  run('init', '-q', '-b', 'main');
  run('add', '.');
  run('commit', '-qm', 'first');
  const { id } = projects.create({ macFolder: folder, briefing: RULE });
  const note = projects.noteTool(id, testAgent(store).agent);
  await note.handler({ note: 'Kunde zahlt spät' }, { signal: new AbortController().signal });
  // The order matters: `.norv` is ignored, so `add -A` stages nothing and the commit needs
  // `--allow-empty`. `clean -fd` spares ignored files, while the final `clean -fdx` deletes them,
  // so the last round of checks relies on the kept texts.
  const commands = [
    ['switch', '-qc', 'side'],
    ['add', '-A'],
    ['commit', '-qm', 'all', '--allow-empty'],
    ['switch', '-q', 'main'],
    ['stash', '-u'],
    ['clean', '-fd'],
    ['reset', '-q', '--hard'],
    ['merge', '-q', 'side'],
    ['rebase', '-q', 'side'],
    ['checkout', '-q', '.'],
    ['clean', '-fdx'],
  ];
  for (const command of commands) {
    run(...command);
    projects.sync({ commitAs: null });
    expect(projects.context(id, OWNER_ID)?.text).toContain(RULE);
    expect(projects.context(id, OWNER_ID)?.text).toContain('Kunde zahlt spät');
    expect(run('status', '--porcelain')).toBe('');
    expect(run('ls-files')).toBe('a.txt');
  }

  // A note that an agent writes while `PROJECT.md` is missing outlives the next `git clean`.
  await note.handler({ note: 'Ruft nie an' }, { signal: new AbortController().signal });
  // This deletes the ignored `MEMORY.md` again, so the check below can only find the note in the
  // kept copy.
  run('clean', '-fdx');
  expect(projects.context(id, OWNER_ID)?.text).toContain('Ruft nie an');

  // The last command has removed the folder. Saving creates it again, and nothing is lost.
  expect(projects.mustProject(id).configError).toContain('fehlt');
  projects.change(id, { goal: 'Relaunch' });
  expect(projects.mustProject(id)).toMatchObject({ configError: null, goal: 'Relaunch' });
  await note.handler({ note: 'Mag Blau' }, { signal: new AbortController().signal });
  // The new file starts from the kept memory: both older notes come before the latest one, in the
  // order they were written.
  expect(readFileSync(join(folder, '.norv/MEMORY.md'), 'utf8')).toMatch(
    /Kunde zahlt spät\n- Ruft nie an\n- Mag Blau/,
  );
  expect(run('status', '--porcelain')).toBe('');
});

test.each(['is renamed', 'lies on a disk that is not mounted and leaves an empty folder'])(
  'agents write nothing in the place of an own folder that %s',
  (reason) => {
    const { engine, projects, store, addExternal } = testProjects();
    const { id, folder } = addExternal('prj_shop');
    renameSync(folder, `${folder}-weg`);
    // An empty folder at the old path, like an unused mount point, must count as missing too,
    // although the path exists.
    if (reason !== 'is renamed') mkdirSync(folder);
    expect(() => projects.writeFile(id, 'MEMORY.md', '- x')).toThrow('ist gerade nicht da');
    const taskId = testTask(store, null, null);
    // Replaces the store's lookup, so that the sync finds exactly this task in the project.
    store.taskIdsInProject = () => [taskId];
    const restart = vi.spyOn(engine.tasks, 'restart');
    projects.sync({ commitAs: null });
    expect(restart).toHaveBeenCalledWith(taskId, { hint: expect.stringContaining('Ordner fehlt') });
    expect(projects.protected(join(folder, 'a.txt'))).toContain('ist gerade nicht da');
    expect(engine.projectFolderMissing(id)).toContain('Ordner fehlt');
    expect(projects.externalFolders()).toEqual([]);

    // `force` is for the renamed case, where nothing lies at this path. The empty folder of the
    // other case must go before the real one can return.
    rmSync(folder, { recursive: true, force: true });
    renameSync(`${folder}-weg`, folder);
    projects.sync({ commitAs: null });
    expect([projects.mustProject(id).configError, projects.externalFolders()]).toEqual([null, [folder]]);
  },
);

test('with a typo in the header, agents keep the last valid briefing', () => {
  const { projects, add, edit } = testProjects();
  const id = add('a', { name: 'Shop' }, RULE);
  // The second colon breaks the header. The body changes as well, so finding `RULE` afterwards
  // proves that the kept text was used and not the file's.
  edit('a/PROJECT.md', (text) => text.replace('name: Shop', 'name: Shop: Relaunch').replace(RULE, 'Neu'));
  projects.sync({ commitAs: null });
  expect(projects.mustProject(id).configError).toBeTruthy();
  expect(projects.context(id, OWNER_ID)?.text).toContain(RULE);
});

test('a folder of an earlier release is hidden from git, unless the repository tracks its rules', async () => {
  const { projects, addExternal } = testProjects();
  const [hidden, tracked] = ['prj_a', 'prj_b'].map((id) => addExternal(id));
  for (const project of [hidden, tracked]) {
    writeFileSync(join(project?.meta ?? '', '.gitignore'), EXTERNAL_GITIGNORE_EARLIER);
    git(project?.folder ?? '', 'init', '-q');
  }
  // Staging is enough, because `ls-files` lists the index. The earlier rules ignore only `tasks/`,
  // so git accepts the `.gitignore` here.
  git(tracked?.folder ?? '', 'add', '.norv');
  await hideMetaFolders(projects);
  expect(git(hidden?.folder ?? '', 'status', '--porcelain')).toBe('');
  expect(readFileSync(join(tracked?.meta ?? '', '.gitignore'), 'utf8')).toBe(EXTERNAL_GITIGNORE_EARLIER);
  // A project whose folder has vanished must not make the next run reject.
  rmSync(hidden?.folder ?? '', { recursive: true });
  await hideMetaFolders(projects);
});
