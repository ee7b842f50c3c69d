/** Projects that people and agents make, move and merge on a running daemon. */

import { existsSync, mkdirSync, readFileSync, writeFileSync } from 'node:fs';
import { join } from 'node:path';
import type { Agent } from '@norv/shared/records/agent';
import type { CardOf } from '@norv/shared/records/cards';
import type { Chat } from '@norv/shared/records/chat';
import type { Message } from '@norv/shared/records/message';
import type { Project, ProjectFolderCheck } from '@norv/shared/records/project';
import type { AppState } from '@norv/shared/records/state';
import { expect, test } from 'vitest';
import { commits, git } from '../../server/src/services/projects/testing.ts';
import { delegateStep, ownToolStep, toolStep } from '../fakes/steps.ts';
import { scratchFolder } from '../scratch-folder.ts';
import { answered, expectAnswer, Installation, invite, messagesOf, script } from './installation.ts';
import { hire, ok } from './requests.ts';
import type { TestDaemon } from './start.ts';

test("a person's repository becomes a project only for the owner, and comes back with its chats", async () => {
  const installation = new Installation();
  const home = scratchFolder('norv-own-');
  const macFolder = join(home, 'app');
  mkdirSync(macFolder);
  writeFileSync(join(macFolder, 'main.c'), 'int main;');
  // The folder is a repository with a commit of its own before the daemon hears of it, so the test
  // can tell later whether anything was added.
  git(macFolder, 'init', '-q', '-b', 'main');
  git(macFolder, 'add', '.');
  git(macFolder, 'commit', '-qm', 'first');
  const daemon = await installation.start();
  const { agent } = await hire(daemon, 'Ada', { level: 'L0' });
  const mia = (await invite(daemon, 'Mia')).at(daemon);
  // Mia is a member but not the owner. Both requests are refused, so she can't look at a folder on
  // this machine either.
  expect((await mia.api('POST', '/api/projects', { macFolder })).status).toBe(403);
  expect((await mia.api('POST', '/api/projects/check-folder', { path: macFolder })).status).toBe(403);

  const project = await ok<Project>(daemon, 'POST', '/api/projects', { macFolder, lead: agent.id });
  const chat = await ok<Chat>(daemon, 'POST', `/api/projects/${project.id}/chats`, { agentId: agent.id });
  // Taking the folder over leaves no file that git status would report and adds no commit to the
  // person's history.
  expect([git(macFolder, 'status', '--porcelain'), commits(macFolder)]).toEqual(['', ['Test: first']]);
  // The third path lies inside the project made above, so it overlaps with "app". The expression
  // accepts any of the four reasons for each path and doesn't tie one to the other.
  for (const path of ['/etc', installation.dataDir, join(macFolder, '.git'), '/usr/share']) {
    const refusal = await daemon.api<{ error: string }>('POST', '/api/projects', { macFolder: path });
    expect([refusal.status >= 400 && refusal.status < 500, refusal.body.error]).toEqual([
      true,
      expect.stringMatching(/zu weit oben|eigene Datenordner|Überschneidet sich mit „app“|Systemordner/),
    ]);
  }

  await ok(daemon, 'POST', `/api/projects/${project.id}/archive`, {});
  const check = { path: macFolder };
  const { existing } = await ok<ProjectFolderCheck>(daemon, 'POST', '/api/projects/check-folder', check);
  // The check also finds the archived project by its folder. `moves` is false because the folder
  // is still where it was.
  expect(existing).toEqual({ id: project.id, name: 'app', moves: false });
  // The same request that created the project now brings it back: the chat from before the
  // archiving is still attached to it.
  await ok<Project>(daemon, 'POST', '/api/projects', { macFolder });
  const { chats } = await ok<{ chats: Chat[] }>(daemon, 'GET', `/api/projects/${project.id}`);
  expect(chats.map(({ id }) => id)).toEqual([chat.id]);
});

test('a text that an agent replaces in a folder on this machine comes back, also after a kill in the middle', async () => {
  const installation = new Installation();
  const macFolder = join(scratchFolder('norv-own-'), 'Roman');
  // Unlike in the test above, no repository is made here, so the old texts can't be recovered from
  // a history of the person's own.
  mkdirSync(macFolder);
  for (const name of ['1.txt', '2.txt']) writeFileSync(join(macFolder, name), `Kapitel ${name}`);
  const daemon = await installation.start();
  const { agent } = await hire(daemon, 'Ada');
  const project = await ok<Project>(daemon, 'POST', '/api/projects', { macFolder, lead: agent.id });
  const chat = await ok<Chat>(daemon, 'POST', `/api/projects/${project.id}/chats`, { agentId: agent.id });
  const write = (name: string) => toolStep('Write', { file_path: join(macFolder, name), content: 'neu' });
  // Tells whether the chat names a folder that holds the file as it was before. The expression
  // takes the path up to the colon and space after it: "/x/ersetzte-dateien/a: 1.txt" gives
  // "/x/ersetzte-dateien/a", to which the file name is added. A path that doesn't exist is left
  // out, so polling gets false and not an error.
  const isKept = async (at: TestDaemon, name: string) => {
    const texts = (await messagesOf(at, chat.id)).map(({ text }) => text);
    const places = texts.flatMap((text) => text.match(/\/\S+ersetzte-dateien\/\S+(?=: )/) ?? []);
    const files = places.map((place) => join(place, name)).filter((path) => existsSync(path));
    return files.some((path) => readFileSync(path, 'utf8') === `Kapitel ${name}`);
  };
  await ok(daemon, 'POST', `/api/chats/${chat.id}/messages`, script('Los', write('1.txt')));
  await expect.poll(() => isKept(daemon, '1.txt')).toBe(true);

  // The turn stops at this step after the write and is never released, so the kill surely hits it
  // before its end.
  const { step } = installation.pause('middle');
  await ok(daemon, 'POST', `/api/chats/${chat.id}/messages`, script('Weiter', write('2.txt'), step));
  // From here on the file itself has the new text, and the old one must come from the copy the
  // daemon made.
  await expect.poll(() => readFileSync(join(macFolder, '2.txt'), 'utf8')).toBe('neu');
  await daemon.kill('SIGKILL');
  const restarted = await installation.start();
  // 3.txt is new and replaces nothing, so a kept 2.txt can only stem from the turn that was
  // killed.
  await ok(restarted, 'POST', `/api/chats/${chat.id}/messages`, script('Noch mal', write('3.txt')));
  await expect.poll(() => isKept(restarted, '2.txt')).toBe(true);
});

test("a task moves on the CEO's card with files that still open, and its project then becomes part of another", async () => {
  const installation = new Installation();
  const daemon = await installation.start();
  // An observer may not order anything.
  const employ = (name: string) =>
    ok<{ agent: Agent }>(daemon, 'POST', '/api/agents', { name, role: 'Hilft', level: 'L1' });
  const ada = await employ('Ada');
  // The awaits run in order, so "Alt" exists before "Neu". The task starts in the first and moves
  // to the second.
  const [from, to] = [
    await ok<Project>(daemon, 'POST', '/api/projects', { name: 'Alt', lead: ada.agent.id }),
    await ok<Project>(daemon, 'POST', '/api/projects', { name: 'Neu' }),
  ];
  const folder = (project: Project) => join(installation.dataDir, 'projects', project.path);
  // This file takes the name of one of Ben's results, so the move has to deal with a clash.
  writeFileSync(join(folder(to), 'results/b.md'), 'Schon da');

  // Ada gives the task to Ben, who writes two results into the project.
  await employ('Ben');
  const chat = await ok<Chat>(daemon, 'POST', `/api/projects/${from.id}/chats`, { agentId: ada.agent.id });
  // Each step must stay on one line, because the brief joins its steps with line breaks.
  // JSON.stringify escapes those inside the values.
  const write = (name: string) =>
    `#tool Write ${JSON.stringify({ file_path: join(folder(from), 'results', name), content: `Text ${name}` })}`;
  const files = ['results/a.md', 'results/b.md'];
  const report = { title: 'Fertig', content: 'Erledigt.', files };
  // Both writes come before the report, which lists the files by their path in the project.
  const brief = [write('a.md'), write('b.md'), ownToolStep('report_result', report)].join('\n');
  const ask = delegateStep('Ben', 'Bericht', brief);
  await ok(daemon, 'POST', `/api/chats/${chat.id}/messages`, script('Los', ask));
  // The task's commit shows that its results are in the history of the old project. The move
  // starts after the installation has come to rest, so no run can still write there.
  await expect.poll(() => commits(folder(from))[0]).toMatch(/^Ben: Ben · tsk_\w+$/);
  await installation.expectAtRest();

  const ceo = await ok<Chat>(daemon, 'POST', '/api/ceo/chats');
  // Has the CEO propose a change with a tool, then applies it as a person would, by deciding on
  // the card. It takes the newest card of the chat, so calls must follow one another.
  const decide = async (tool: string, args: object): Promise<CardOf<'setting'>> => {
    await expectAnswer(daemon, ceo.id, `Vorschlag ${tool}`, ownToolStep(tool, args));
    const card = (await messagesOf(daemon, ceo.id)).findLast((message) => message.card);
    const decided = await ok<Message>(daemon, 'POST', `/api/messages/${card?.id}/setting`, {
      decision: 'apply',
    });
    return decided.card as CardOf<'setting'>;
  };
  const moved = await decide('move_task', { task: 'Bericht', project: 'Neu' });
  expect(moved).toMatchObject({ status: 'applied', hint: 'Liegt jetzt in „Neu“ — 2 Dateien dort.' });
  // The card names the commit of the move, which must be the latest one in the target project.
  expect(moved.commit).toBe(git(folder(to), 'rev-parse', 'HEAD'));

  const { tasks } = await ok<AppState>(daemon, 'GET', '/api/state');
  const task = tasks.find(({ title }) => title === 'Bericht');
  const results = (await messagesOf(daemon, task?.chatId ?? '')).flatMap(({ card }) => {
    return card?.type === 'result' ? card.files : [];
  });
  const paths = results.map(({ path }) => path);
  // b.md was taken in the target, so the task's file became b-2.md, and the task's result card
  // follows the new name. a.md was free and keeps its name.
  expect(paths).toEqual(['results/a.md', 'results/b-2.md']);
  const download = (path: string) =>
    daemon.api('GET', `/api/tasks/${task?.id}/file?name=${encodeURIComponent(path)}`);
  // The downloads go through the task, not the project, and still give what Ben wrote: b-2.md
  // contains "Text b.md".
  expect((await Promise.all(paths.map(download))).map(({ body }) => body)).toEqual([
    'Text a.md',
    'Text b.md',
  ]);
  // The file that was there first is not overwritten.
  expect(readFileSync(join(folder(to), 'results/b.md'), 'utf8')).toBe('Schon da');

  // The merge goes the other way: "Neu", where the task now lies, becomes part of the project it
  // came from.
  const merged = await decide('merge_projects', { source: 'Neu', target: 'Alt' });
  expect(merged).toMatchObject({
    status: 'applied',
    hint: expect.stringContaining('„Neu“ ist jetzt Teil von „Alt“'),
  });
  // The files now lie in a subfolder named after the merged project, so results/a.md is
  // neu/results/a.md. The task must find them there.
  expect((await Promise.all(paths.map((path) => download(`neu/${path}`)))).map(({ body }) => body)).toEqual([
    ...['Text a.md', 'Text b.md'],
  ]);
  expect((await ok<Project[]>(daemon, 'GET', '/api/projects')).map(({ name }) => name)).toEqual(['Alt']);
  await answered(daemon, ceo.id, 'Vorschlag merge_projects');
});
