/**
 * A data folder in which several people have tasks in projects of each kind. Each task has written a file into its run
 * folder that only its own people may see.
 */

import { mkdirSync, writeFileSync } from 'node:fs';
import { join } from 'node:path';
import type { Chat } from '@norv/shared/records/chat';
import type { PairingCode } from '@norv/shared/records/pairing';
import type { Project, ProjectDetails } from '@norv/shared/records/project';
import type { Task } from '@norv/shared/records/task';
import { expect } from 'vitest';
import { git } from '../../server/src/services/projects/testing.ts';
import { TestMachine } from '../daemon/node-process.ts';
import { hire, ok } from '../daemon/requests.ts';
import {
  type Caller,
  callerAt,
  FROM_OUTSIDE,
  type StartOptions,
  startDaemon,
  WITH_COMMAND_LINE,
} from '../daemon/start.ts';
import { delegateStep, ownToolStep, toolStep } from '../fakes/steps.ts';
import { scratchFolder } from '../scratch-folder.ts';

/** The word in every private file, with the name of the person to whom the file belongs. */
export const SECRET = 'GEHEIM';

/**
 * Starts a daemon and a node just to fill the data folder, and kills both before it returns, so a
 * test can start its own daemon on the result. `kinds` limits the tasks, but all three projects
 * are created in any case. By default each of the 3 kinds gets a task from each of 3 people and
 * one from a group, which makes 12.
 */
export async function severalPeople(
  kinds: readonly ('bau' | 'shop' | 'app')[] = ['bau', 'shop', 'app'],
  options: StartOptions = {},
) {
  const dataDir = scratchFolder('norv-people-');
  // Lies in a scratch folder of its own, outside the data folder. It becomes a repository with one
  // commit before the project refers to it.
  const shop = join(scratchFolder('norv-own-'), 'shop');
  mkdirSync(shop);
  writeFileSync(join(shop, 'index.ts'), '');
  git(shop, 'init', '-q');
  git(shop, 'add', '-A');
  git(shop, 'commit', '-q', '-m', 'Anfang');

  // The caller's variables come last and win over these defaults. In the next line the merged set
  // replaces `options.env`, while `dataDir` cannot be overridden.
  const env = { ...WITH_COMMAND_LINE, NORV_COMPUTER: 'on', NORV_CLAUDE_LOCATION: 'host', ...options.env };
  const daemon = await startDaemon({ ...options, dataDir, env });
  // The owner acts through the daemon object itself. The others join below with an invitation, and
  // each of them acts through a paired phone with its own token.
  const people: Record<string, { id: string; caller: Caller; token: string }> = {
    olga: { id: 'usr_owner', caller: daemon, token: '' },
  };
  for (const name of ['mia', 'tom']) {
    const invited = await ok<{ user: { id: string }; code: PairingCode }>(daemon, 'POST', '/api/users', {
      name,
    });
    const phone = await daemon.pair(invited.code);
    people[name] = { id: invited.user.id, caller: phone, token: phone.token };
  }
  const { agent: ada } = await hire(daemon, 'Ada', { level: 'L3' });
  const { agent: ben } = await hire(daemon, 'Ben', { level: 'L3' });

  const machine = new TestMachine();
  const app = join(machine.code, 'app');
  mkdirSync(app);
  writeFileSync(join(app, 'app.ts'), '');
  // The device must be paired first: its token starts the node, and its id ties the app project to
  // that machine.
  const mac = await daemon.pair(await ok<PairingCode>(daemon, 'POST', '/api/devices/pairing-code'));
  const node = await machine.startNode(daemon.url, { token: mac.token });
  // The app project names this device, so the test waits until the hub lists the node before it
  // creates the project.
  await expect.poll(async () => (await daemon.api<unknown[]>('GET', '/api/nodes')).body).toHaveLength(1);
  const create = (values: object) => ok<Project>(daemon, 'POST', '/api/projects', values);
  const projects = {
    bau: await create({ name: 'Bau' }),
    shop: await create({ name: 'Shop', macFolder: shop }),
    app: await create({ name: 'App', macFolder: app, deviceId: mac.device.id }),
  };
  // Gives the time of the last sync, or undefined while there is none. No task starts before the
  // app folder has been mirrored.
  const isSynced = async () =>
    (await ok<ProjectDetails>(daemon, 'GET', `/api/projects/${projects.app.id}`)).device?.mirror?.syncedAt;
  await expect.poll(isSynced).toBeTruthy();

  const tasks: { who: string; project: keyof typeof projects; id: string }[] = [];
  // Sends one message and waits until the task it causes is done. `order` wraps the brief into the
  // step that creates the task.
  const play = async (
    who: string,
    project: keyof typeof projects,
    path: string,
    order: (brief: string) => string,
  ) => {
    const caller = people[who === 'round' ? 'olga' : who]?.caller ?? daemon;
    // The new task is the one whose id is not in this list. That works only while one task is
    // created at a time, so the calls of `play` are awaited one after the other.
    const known = (await ok<Task[]>(caller, 'GET', '/api/tasks')).map(({ id }) => id);
    // These steps are for the agent that gets the task, not for Ada. The private word is written
    // to a note and to a result file, and only the result is reported.
    const brief = [
      toolStep('Write', { file_path: 'notizen.md', content: `${SECRET} ${who}` }),
      toolStep('Write', { file_path: 'outputs/ergebnis.txt', content: `${SECRET} ${who}` }),
      ownToolStep('report_result', { title: 'Fertig', content: 'Da.', files: ['outputs/ergebnis.txt'] }),
      '#say Fertig',
    ].join('\n');
    // The first line is the visible request, and the lines after `---` script Ada's turn. The
    // brief is nested in the first of them, so its steps run later, in the task.
    await ok(caller, 'POST', path, { text: `@Ada los\n---\n${order(brief)}\n#say Läuft` });
    const created = async () =>
      (await ok<Task[]>(caller, 'GET', '/api/tasks')).find(({ id }) => !known.includes(id));
    await expect.poll(created).toMatchObject({ status: 'done' });
    tasks.push({ who, project, id: (await created())?.id ?? '' });
  };
  for (const project of kinds) {
    const { id: projectId } = projects[project];
    // Each person gets a chat of their own, so the task is created in that person's name.
    for (const [who, { caller }] of Object.entries(people)) {
      const chat = await ok<Chat>(caller, 'POST', `/api/projects/${projectId}/chats`, { agentId: ada.id });
      const order = (brief: string) => delegateStep('Ben', `${who} in ${project}`, brief);
      await play(who, project, `/api/chats/${chat.id}/messages`, order);
    }
    // Olga creates the group and adds Tom, but not Mia. So the files of a round belong to two
    // people, and Mia can serve as the one who must not see them.
    const values = { title: project, memberIds: [ada.id], peopleIds: [people.tom?.id], projectId };
    const round = await ok<Chat>(daemon, 'POST', '/api/groups', values);
    const order = (description: string) => ownToolStep('create_task', { title: 'Runde', description });
    await play('round', project, `/api/chats/${round.id}/messages`, order);
  }
  // Both processes must be gone before another daemon opens the data folder.
  await node.kill();
  await daemon.kill();
  const id = (who: string) => people[who]?.id ?? '';
  // Pairs of a value that differs in each run and a fixed name, such as `mia-bau` for a task or
  // `/data` for the folder. `named` replaces them in this order. Olga is missing because her id is
  // the same in each run.
  const names: [string, string][] = [
    ...[ada, ben].map((agent): [string, string] => [agent.id, agent.name]),
    ...Object.entries(projects).map(([name, project]): [string, string] => [project.id, name]),
    ...tasks.map((task): [string, string] => [task.id, `${task.who}-${task.project}`]),
    ...['mia', 'tom'].map((name): [string, string] => [id(name), name]),
    [dataDir, '/data'],
    [shop, '/shop'],
  ];
  return {
    ...{ dataDir, shop, ada, ben, projects, tasks, id },
    /** The person at a daemon that was started on this data folder. */
    at: (url: string, who: string) =>
      callerAt(url, { ...FROM_OUTSIDE, authorization: `Bearer ${people[who]?.token}` }),
    token: (who: string) => people[who]?.token ?? '',
    /** Replaces the ids and folders of this run by names that a test can list. */
    named: (text: string) => names.reduce((named, [value, name]) => named.replaceAll(value, name), text),
  };
}
