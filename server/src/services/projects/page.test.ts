import { closeSync, existsSync, symlinkSync, utimesSync } from 'node:fs';
import { join } from 'node:path';
import { OWNER_ID } from '@norv/shared/team/people';
import { expect, test } from 'vitest';
import { testAgent, testTask } from '#db/store/testing.ts';
import { openProjectFile, projectDetails, projectFiles, projectHistory } from './page.ts';
import { git, testProjects } from './testing.ts';

test('the file list omits hidden files, dependencies, links and sub-projects, and has the newest files', async () => {
  const { projects, add, write, path } = testProjects();
  const id = add('a');
  add('a/teil');
  const listed = ['1/2/3/4/5/6/x', 'b.md', 'out/MEMORY.md'];
  const hidden = ['MEMORY.md', '.norv/tasks/t/x', 'files/node_modules/x', 'teil/x', '1/2/3/4/5/6/7/x'];
  for (const [i, file] of [...listed, ...hidden].entries()) {
    write(`a/${file}`, 'xy');
    utimesSync(path('a', file), i, i);
  }
  symlinkSync(projects.dataDir, path('a/link'));
  expect((await projectFiles(projects, id)).map((file) => file.path)).toEqual(listed.toReversed());
  expect(await projectFiles(projects, id, 2)).toEqual([
    { path: 'out/MEMORY.md', size: 2, changed: '1970-01-01T00:00:02.000Z' },
    { path: 'b.md', size: 2, changed: '1970-01-01T00:00:01.000Z' },
  ]);
});

test('the details of a sub-project contain its parents, its texts and only its own history', async () => {
  const { projects, add, write, path } = testProjects();
  await projects.commit(add('a'), 'norv', 'Oben');
  const id = add('a/b', {}, 'Briefing');
  write('a/b/MEMORY.md', '- Eins\n');
  void projects.commit(id, 'human', 'Unten');
  expect(await projectDetails(projects, id)).toMatchObject({
    chain: [{ id: 'prj_a', name: 'A' }],
    projectMd: expect.stringContaining('id: prj_a-b'),
    briefing: 'Briefing',
    memory: '- Eins\n',
    folder: path('a/b'),
    device: null,
    history: [{ message: 'Unten', human: true }],
  });
});

test('the history of an external project is read from its own repository, if there is one', async () => {
  const { projects, addExternal } = testProjects();
  const own = addExternal('prj_own');
  expect(await projectHistory(projects, own.id)).toEqual([]);
  expect(existsSync(join(own.folder, '.git'))).toBe(false);
  git(own.folder, 'init', '-q');
  git(own.folder, 'commit', '--allow-empty', '-m', 'Meins');
  expect(await projectHistory(projects, own.id)).toMatchObject([{ message: 'Meins' }]);

  expect(await projectDetails(projects, addExternal('prj_far', 'dev_1').id)).toMatchObject({
    device: { id: 'dev_1', name: 'Das Gerät', online: false },
    files: [],
    history: [],
  });
});

test("only files inside the project can be opened, and none in another person's run folder", () => {
  const { projects, store, add, write, path } = testProjects();
  const { agent, chat } = testAgent(store);
  const mia = store.addUser('Mia');
  const run = `.norv/tasks/${testTask(store, agent.id, chat.id)}`;
  const id = add('a');
  add('b');
  for (const file of ['x.md', `${run}/x.md`, '.norv/tasks/unbekannt/x.md']) write(`a/${file}`, 'x');
  symlinkSync(run, path('a/lauf'));
  symlinkSync(path('b'), path('a/hinaus'));
  write('a/sub/.git/config', 'url = https://x:token@example.org/a.git');
  symlinkSync('sub/.git', path('a/repo'));
  symlinkSync('x.md', path('a/link.md'));
  const readers = (file: string) =>
    [OWNER_ID, mia].filter((person) => {
      try {
        closeSync(openProjectFile(projects, id, file, person).fd);
        return true;
      } catch (error) {
        expect(error).toMatchObject({ status: 404, message: 'Datei nicht gefunden' });
        return false;
      }
    });
  expect(readers('x.md')).toEqual([OWNER_ID, mia]);
  for (const file of [`${run}/x.md`, 'lauf/x.md', '.norv/tasks/unbekannt/x.md'])
    expect(readers(file)).toEqual([OWNER_ID]);
  for (const file of [
    '',
    '.norv',
    'link.md',
    'x\0',
    '../b/PROJECT.md',
    'hinaus/PROJECT.md',
    'sub/.git/config',
    'sub/.GIT/config',
    'repo/config',
    path('b/PROJECT.md'),
  ]) {
    expect(readers(file)).toEqual([]);
  }
});
