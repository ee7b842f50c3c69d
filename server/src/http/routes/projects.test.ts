/*
 * Exercises the project routes over HTTP, with several people signed in against one started
 * engine. Some tests first swap project operations for recorders, so they check what a route
 * passes on or refuses without creating anything. Others work on a real store and real git
 * commits, then compare what two people get from the same address. Recorders and fakes have to be
 * in place before the requests whose effect they observe, and the engine is shared by everybody
 * within one test.
 */
import { execFileSync } from 'node:child_process';
import { writeFileSync } from 'node:fs';
import { join } from 'node:path';
import type { FolderDevices } from '@norv/shared/api/projects';
import type { HistoryEntry } from '@norv/shared/records/agent';
import type { Chat } from '@norv/shared/records/chat';
import { HISTORY_SHOWN, type Project, type ProjectDetails } from '@norv/shared/records/project';
import type { Task } from '@norv/shared/records/task';
import { OWNER_ID } from '@norv/shared/team/people';
import { expect, onTestFinished, test, vi } from 'vitest';
import { testAgent, testProject } from '#db/store/testing.ts';
import type { Engine } from '#engine/index.ts';
import { FakeComputers } from '../../../../test/fakes/computers.ts';
import { type Person, startWithPeople } from '../../../../test/fakes/people.ts';

/** Replaces the service's operations with ones that record their calls and refuse nothing. */
function recordCalls({ projects }: Engine): unknown[][] {
  // Each entry is the operation's name followed by its arguments, so one assertion can check the
  // order and the values together.
  const calls: unknown[][] = [];
  for (const name of ['create', 'folderInfo', 'change'] as const) {
    // The routes look the operation up on this same object at each request, so replacing the
    // property after the server has started still takes effect.
    projects[name] = (...args: unknown[]) => {
      calls.push([name, ...args]);
      return {} as never;
    };
  }
  return calls;
}

test("only the owner can use the folders of the daemon's own machine", async () => {
  const { engine, owner, mia, devices } = await startWithPeople();
  const calls = recordCalls(engine);
  const secrets = { name: 'Schlüssel', macFolder: '~/.ssh' };
  // Each of these values has to count as "no device" and lead to the owner check. If 5 were taken
  // for a device id, the answer would be 409 from the ownership check instead of 403.
  for (const deviceId of [undefined, null, '', 5]) {
    expect((await mia.api('POST', '/api/projects', { ...secrets, deviceId })).status).toBe(403);
    const check = { path: '~/.ssh', deviceId };
    expect((await mia.api('POST', '/api/projects/check-folder', check)).status).toBe(403);
  }
  // An empty list proves that the refusal comes before the service is called, not after it has
  // already looked at the folder.
  expect(calls).toEqual([]);

  await owner.api('POST', '/api/projects', secrets);
  await owner.api('POST', '/api/projects/check-folder', { path: '~/.ssh' });
  // Members may use folders that their own devices offer, and create new ones.
  const deviceId = devices.add({ name: 'Laptop', platform: 'mac', userId: mia.id }).device.id;
  // Mia owns this device, so she passes the ownership check and gets as far as the connection. The
  // message therefore names the device, unlike the general one for devices of others. This request
  // leaves no 'create' entry below, because a folder on a device takes another path than
  // projects.create.
  expect(await mia.api('POST', '/api/projects', { ...secrets, deviceId })).toMatchObject({
    status: 409,
    body: { error: 'Laptop ist gerade nicht verbunden.' },
  });
  await mia.api('POST', '/api/projects/check-folder', { path: '~/Code', deviceId });
  // A folder of blanks counts as no folder, so a member may create this project without any
  // device, and the service receives undefined.
  await mia.api('POST', '/api/projects', { name: 'Fotos', macFolder: '  ' });
  expect(calls).toMatchObject([
    ['create', { name: 'Schlüssel', macFolder: '~/.ssh' }],
    ['folderInfo', '~/.ssh', null],
    ['folderInfo', '~/Code', deviceId],
    ['create', { name: 'Fotos', macFolder: undefined }],
  ]);
});

test('deletions in a folder are confirmed or undone only by the person whose device has it', async () => {
  const { engine, owner, mia, devices } = await startWithPeople({ with: { computer: new FakeComputers() } });
  const deviceId = devices.add({ name: 'Laptop', platform: 'mac', userId: mia.id }).device.id;
  // The folder is on Mia's laptop, so she decides about deletions there, even though the other
  // person is the owner of the whole installation.
  testProject(engine.store, 'prj_app', { location: 'external', deviceId, path: '/Users/mia/app' });
  const statusOf = async (person: Person, body: object) =>
    (await person.api('POST', '/api/projects/prj_app/sync', body)).status;
  for (const choice of ['allowDeletes', 'undoDeletes']) {
    // The array is built from left to right, so the owner is refused before Mia's request runs.
    // The expected pair has the same order.
    expect([await statusOf(owner, { [choice]: true }), await statusOf(mia, { [choice]: true })]).toEqual([
      403, 200,
    ]);
  }
  // Without one of the two choices, a sync decides nothing about deletions, so it's open to a
  // person who doesn't own the device.
  expect(await statusOf(owner, {})).toBe(200);
});

test("nobody lists, checks or shares the folders of another person's machine", async () => {
  const { engine, owner, mia, devices } = await startWithPeople({ with: { computer: new FakeComputers() } });
  const calls = recordCalls(engine);
  // The user's id doubles as the device's name, which keeps the two laptops apart.
  const laptopOf = (userId: string) => devices.add({ name: userId, platform: 'mac', userId }).device.id;
  const [ofOwner, ofMia] = [laptopOf(OWNER_ID), laptopOf(mia.id)];
  const nodes = ['local', ofOwner, ofMia].map((deviceId) => ({ deviceId, name: deviceId, folders: true }));
  Object.assign(engine.computer ?? {}, {
    nodeListFor: (owns: (id: string) => boolean) => nodes.filter(({ deviceId }) => owns(deviceId)),
  });
  const devicesOf = async (person: Person) => {
    const { body } = await person.api<FolderDevices>('GET', '/api/projects/folder-devices');
    return body.devices.map(({ deviceId }) => deviceId);
  };
  // The daemon's own machine, 'local', belongs to the owner. Mia gets just her laptop, and the
  // owner doesn't get hers.
  expect([await devicesOf(owner), await devicesOf(mia)]).toEqual([['local', ofOwner], [ofMia]]);
  // The last pair matters most: being the owner gives no access to a member's laptop.
  for (const [person, deviceId] of [
    [mia, 'local'],
    [mia, ofOwner],
    [owner, ofMia],
  ] as const) {
    // The empty string is the route that creates a project. One body serves all three routes
    // because it carries the folder both as path and as macFolder.
    for (const route of ['', '/check-folder', '/list-folder']) {
      const body = { name: 'Fremd', path: '~/Code', macFolder: '~/Code', deviceId };
      // Mia gets 409 for 'local' too, not 403: a device id is present, so the ownership check
      // answers and the owner check isn't reached.
      expect(await person.api('POST', `/api/projects${route}`, body)).toMatchObject({
        status: 409,
        body: { error: 'Das Gerät ist gerade nicht verbunden.' },
      });
    }
  }
  expect(calls).toEqual([]);
});

test("a server that only the relay can reach reports that devices can't offer folders", async () => {
  const { owner } = await startWithPeople();
  // The same running server is asked before and after the variables change, so the mode has to be
  // read for each request and not once at the start.
  const answer = () => owner.api('GET', '/api/projects/folder-devices');
  expect(await answer()).toMatchObject({ body: { isRelayOnly: false } });
  // Registered before the first variable is set, so the environment is restored even when the last
  // assertion fails.
  onTestFinished(() => void vi.unstubAllEnvs());
  vi.stubEnv('NORV_MODE', 'server');
  vi.stubEnv('NORV_VISIBILITY', 'invisible');
  expect(await answer()).toMatchObject({ body: { isRelayOnly: true } });
});

test('missing fields of a change stay unchanged, and null removes a value', async () => {
  const { engine, mia } = await startWithPeople();
  const calls = recordCalls(engine);
  // The bodies mix usable and unusable values. Members that aren't a list are dropped, an empty
  // department becomes null, the number 5 becomes '5', and deviceId is no part of a change.
  for (const body of [
    { goal: null, members: 'alle' },
    { departmentId: '', members: ['a', 5] },
    { departmentId: null },
    { departmentId: 'dep_1', deviceId: 'dev_1' },
  ]) {
    await mia.api('PATCH', '/api/projects/prj_1', body);
  }
  // A recorded call is name, project id, patch, so the third element is compared. The strict
  // comparison matters: a key that is present with the value undefined would fail here, although a
  // looser one would accept it.
  expect(calls.map(([, , patch]) => patch)).toStrictEqual([
    { goal: null },
    { departmentId: null, members: ['a', '5'] },
    { departmentId: null },
    { departmentId: 'dep_1' },
  ]);
});

test('the history of a project goes back to its first change, and names the files of each', async () => {
  const { engine, mia } = await startWithPeople();
  const { projects } = engine;
  const shop = projects.create({ name: 'Laden' });
  const { id } = projects.create({ name: 'Preise', parentId: shop.id });
  const folder = projects.folder(projects.mustProject(id));
  writeFileSync(join(folder, 'Müller.csv'), 'x');
  // This first commit goes through the service, which records Mia as its author. The ones in the
  // loop call git directly.
  await projects.commit(id, mia.id, 'Stand 0', ['Müller.csv']);
  // The name and address are given on the command line, so the commits don't depend on the git
  // settings of the machine. The list ends with -m because the message follows it.
  const git = ['-C', folder, '-c', 'user.name=Mia', '-c', 'user.email=mia@localhost', 'commit', '-q', '-m'];
  // Together with 'Stand 0' this makes HISTORY_SHOWN + 1 commits, so the first one falls just
  // outside the default answer.
  for (let i = 1; i <= HISTORY_SHOWN; i++) {
    // The content has to differ each time, because git refuses a commit without changes.
    writeFileSync(join(folder, 'Müller.csv'), `${i}`);
    execFileSync('git', [...git, `Stand ${i}`, '--', 'Müller.csv']);
  }
  const page = async (query: string) =>
    (await mia.api<HistoryEntry[]>('GET', `/api/projects/${id}/history${query}`)).body;
  // Asking for 100 finds the first commit only as long as HISTORY_SHOWN stays below 100.
  const first = (await page('?last=100')).find(({ message }) => message === 'Stand 0');
  // By default git prints names with letters such as ü in an escaped form. The answer must have
  // the readable name.
  expect(first).toMatchObject({ files: ['Müller.csv'], userId: mia.id });
  // A missing number, zero and a word all fall back to the default length instead of giving an
  // empty list or an error.
  for (const query of ['', '?last=0', '?last=x']) expect(await page(query)).toHaveLength(HISTORY_SHOWN);
});

test("a project's page shows the person's own chats, and their tasks in it and below it", async () => {
  const { engine, owner, mia } = await startWithPeople();
  const { store } = engine;
  const { agent } = testAgent(store);
  testProject(store, 'prj_top');
  testProject(store, 'prj_sub', { parentId: 'prj_top', path: 'prj_top/sub' });
  // Creates a chat of this person in the project and a task in that chat. The task itself names no
  // person, so who sees it follows from the chat.
  const work = (projectId: string, person: string) => {
    const chat = store.newChat(agent.id, projectId, person).id;
    const task = store.createTask({
      workspaceId: engine.workspaceId,
      title: 'Auftrag',
      description: '',
      agentId: agent.id,
      chatId: chat,
      projectId,
    });
    return { chat, task: task.id };
  };
  const [top, below, mias] = [work('prj_top', owner.id), work('prj_sub', owner.id), work('prj_top', mia.id)];
  const page = async (person: typeof mia) => {
    const { body } = await person.api<{ chats: Chat[]; tasks: Task[] }>('GET', '/api/projects/prj_top');
    // The tasks become a set because their order doesn't matter here, while chats stay a list.
    return { chats: body.chats.map(({ id }) => id), tasks: new Set(body.tasks.map(({ id }) => id)) };
  };
  // The owner's chat in the subproject is missing from the chats, but its task is listed: chats
  // come from this project alone, tasks from everything below it too.
  expect(await page(owner)).toEqual({ chats: [top.chat], tasks: new Set([top.task, below.task]) });
  expect(await page(mia)).toEqual({ chats: [mias.chat], tasks: new Set([mias.task]) });
});

test('the history tells nobody else what a person has ordered in a private chat, or from which private agent', async () => {
  const { engine, owner, mia } = await startWithPeople({ git: true });
  const { store, projects, workspaceId } = engine;
  const { agent } = testAgent(store, { name: 'Ben' });
  const { id: projectId } = (await owner.api<Project>('POST', '/api/projects', { name: 'Büro' })).body;
  const order = { workspaceId, agentId: agent.id, projectId, description: '' };
  const chatId = store.newChat(agent.id, projectId, owner.id).id;
  // The title is the secret here. The task belongs to the owner's chat, so Mia must not read it
  // anywhere in the project's history.
  const { id } = store.createTask({ ...order, chatId, title: 'Mias Kündigung' });
  writeFileSync(join(projects.folder(projects.mustProject(projectId)), 'results/liste.txt'), 'Alle');
  // The first line of the message carries the title, and the last one the task's id, which links
  // the commit to the task and so to the chat.
  await projects.commit(projectId, 'Ben', `Ben · Mias Kündigung\n\nAuftrag ${id}`);

  const newest = async (person: Person) =>
    (await person.api<ProjectDetails>('GET', `/api/projects/${projectId}`)).body.history[0];
  const files = ['results/liste.txt'];
  expect(await newest(owner)).toMatchObject({ message: 'Ben · Mias Kündigung', files });
  // Only the title is replaced. Mia still sees that there was a change and which files it touched.
  expect(await newest(mia)).toMatchObject({ message: 'Ben · privater Auftrag', files });

  // Newer commits don't have the title. Tasks of old versions have kept their ids.
  store.db.prepare("UPDATE tasks SET id = 'auf_1a' WHERE id = ?").run(id);
  writeFileSync(join(projects.folder(projects.mustProject(projectId)), 'results/liste.txt'), 'Keiner');
  // The message now has just the id, so the title that the owner reads has to come from the task's
  // record. For Mia, the id is replaced as well.
  await projects.commit(projectId, 'Ben', 'Ben · auf_1a\n\nAuftrag auf_1a');
  expect(await newest(owner)).toMatchObject({ message: 'Ben · Mias Kündigung', files });
  expect(await newest(mia)).toMatchObject({ message: 'Ben · privater Auftrag', files });

  // Several people work with the same agent, so its name alone doesn't say who has changed a file.
  expect([(await newest(owner))?.author, (await newest(mia))?.author]).toEqual([
    'Ben für dich',
    'Ben für den Besitzer',
  ]);

  writeFileSync(join(projects.folder(projects.mustProject(projectId)), 'results/liste.txt'), 'Zwei');
  // This commit belongs to no task, so the person comes from requestedBy. The undefined before it
  // stands in the place of the list of files.
  await projects.commit(projectId, 'Ben', 'Ben · im Chat', undefined, { requestedBy: mia.id });
  expect(await newest(owner)).toMatchObject({ author: 'Ben für Mia', message: 'Ben · im Chat' });

  const { id: privateAgent } = testAgent(store, { name: 'Scheidung', visibility: 'private' }, owner.id).agent;
  writeFileSync(join(projects.folder(projects.mustProject(projectId)), 'results/liste.txt'), 'Einer');
  await projects.commit(projectId, 'Scheidung', 'Scheidung · im Chat', undefined, { requestedBy: owner.id });
  expect(await newest(owner)).toMatchObject({ author: 'Scheidung für dich', message: 'Scheidung · im Chat' });
  const seen = await newest(mia);
  // For a private agent, its name has to disappear from the author and also from the start of the
  // message.
  expect(seen).toMatchObject({ author: 'privater Agent', message: 'privater Agent · im Chat' });
  // Searches the whole entry, because the owner's id could otherwise slip through in a field that
  // the comparison above doesn't look at.
  expect(JSON.stringify(seen)).not.toContain(owner.id);
  // The commit still says 'Scheidung' while the agent is now called 'Karla'. Mia's answer has to
  // stay the same, so hiding the name can't depend on finding the agent's present name in the
  // message.
  store.db.prepare("UPDATE agents SET name = 'Karla' WHERE id = ?").run(privateAgent);
  expect(await newest(mia)).toEqual(seen);
});

test('the folder dialog opens only for a person at this machine', async () => {
  let opened = 0;
  // The first opening gives a path, the second gives null, as when no folder was chosen.
  const chooseFolder = async () => (++opened === 1 ? '/Users/olga/Fotos' : null);
  const { owner, machine } = await startWithPeople({ server: { chooseFolder } });
  const choose = async (person: Pick<typeof owner, 'api'>) =>
    (await person.api('POST', '/api/projects/choose-folder', {})).body;
  // Even the owner gets no dialog from elsewhere. What counts is where the request comes from, not
  // who sends it.
  expect(await choose(owner)).toEqual({ path: null, available: false });
  expect(opened).toBe(0);
  expect(await choose(machine)).toEqual({ path: '/Users/olga/Fotos', available: true });
  // A null path with available: true means that the dialog was shown but gave nothing. That
  // differs from the answer to the owner above, where it can't be shown at all.
  expect(await choose(machine)).toEqual({ path: null, available: true });
});
