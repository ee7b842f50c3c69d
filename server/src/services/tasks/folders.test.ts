/*
 * Checks where a task's files live, who may read them, and what a resumed session is told. The
 * folder tests build a scene on a real data folder, create tasks in different chats, then compare
 * the paths from `engine.tasks`, move folders with `followKey` and ask `classify` about single
 * paths. The later tests store messages, cards and steps and match the text that
 * `continuationContext` builds from them. Each test makes its own scene, so none depends on
 * another's state.
 */
import { existsSync, mkdirSync, symlinkSync, writeFileSync } from 'node:fs';
import { join, relative } from 'node:path';
import { OWNER_ID } from '@norv/shared/team/people';
import { describe, expect, test, vi } from 'vitest';
import { putMessage, testAgent, testProject, testRound, testTask } from '#db/store/testing.ts';
import { inviteUser } from '#engine/agents/people.ts';
import { classify } from '#services/approval/policy/classify.ts';
import { answerQuestion } from './cards/decide.ts';
import { followKey, readFolders } from './folders.ts';
import { continuationContext } from './prompts.ts';
import { taskScene } from './run/testing.ts';
import { addStep } from './status.ts';

/** A scene with a member and a project in the data folder. */
function folderScene() {
  const scene = taskScene();
  const { engine, store, agent } = scene;
  // Called without names, this returns the data folder itself, which the first test uses as the
  // base for relative paths.
  const data = (...names: string[]) => join(engine.daemonOptions.dataDir, ...names);
  const project = data('projects', 'haus');
  mkdirSync(project, { recursive: true });
  // These replacements ignore their arguments, so each project of the scene resolves to the same
  // `haus` folder. They must be in place before a test asks for a task's folders.
  Object.assign(engine.projects, {
    root: data('projects'),
    folder: () => project,
    tasksFolder: () => join(project, '.norv', 'tasks'),
  });
  const projectId = testProject(store, 'prj_haus');
  const mia = inviteUser(engine, 'Mia');
  const task = (chatId: string, values: { external?: boolean; inProject?: boolean } = {}) => {
    const { id } = store.createTask({
      workspaceId: agent.workspaceId,
      title: 'Auftrag',
      description: '',
      agentId: agent.id,
      chatId,
      projectId: values.inProject ? projectId : null,
    });
    // The external mark is a setting keyed by the task id, so it can only be written once the task
    // exists.
    if (values.external) store.writeSetting(`task:external:${id}`, '1');
    return id;
  };
  return { ...scene, data, project, mia, miaChat: store.newChat(agent.id, null, mia).id, task };
}

test('run folder and work folder follow person, round, project and origin', () => {
  const { engine, store, agent, chat, data, mia, miaChat, task } = folderScene();
  const round = testRound(store, OWNER_ID, [mia], [agent.id]);
  // Returns the run folder first and the work folder second, relative to the data folder.
  // Generated ids become T and A so that the expectations can be written as plain paths.
  const folders = (id: string) =>
    [engine.tasks.folder(agent.id, id), engine.tasks.base(agent.id, id)].map((folder) =>
      relative(data(), folder).replace(id, 'T').replace(agent.id, 'A'),
    );
  // For a task that does not work in a project folder, the work folder falls back to the run
  // folder, so both entries are equal.
  const both = (folder: string) => [folder, folder];

  expect(folders(task(chat.id))).toEqual(both('work/A/tasks/T'));
  expect(folders(task(miaChat))).toEqual(both(`members/${mia}/A/tasks/T`));
  expect(folders(task(round))).toEqual(both(`rounds/${round}/A/tasks/T`));
  // The project changes only the work folder. The run folder stays under the computer key, because
  // only containers of the same person or round mount it.
  expect(folders(task(chat.id, { inProject: true }))).toEqual(['work/A/tasks/T', 'projects/haus']);
  expect(folders(task(miaChat, { inProject: true }))).toEqual([`members/${mia}/A/tasks/T`, 'projects/haus']);
  // External origin wins over the project: `workFolder` treats the project as null, so both paths
  // end up in the outside area.
  expect(folders(task(chat.id, { inProject: true, external: true }))).toEqual(both('outside/A/tasks/T'));
});

describe('a folder under an earlier key', () => {
  type Scene = ReturnType<typeof folderScene>;
  // A round created with an empty people list stands for one that everybody left. Its task now
  // gets a personal key, while `area` still points to the folder under the round key.
  const inRound = ({ store, agent, data, task }: Scene, owner: string) => {
    const round = testRound(store, owner, [], [agent.id]);
    return { id: task(round), area: data('rounds', round, agent.id) };
  };
  // `below` inserts a subfolder before `tasks`. With 'outside' the earlier folder becomes
  // work/A/outside/tasks/T instead of work/A/tasks/T.
  const inWork = ({ agent, data }: Scene, id: string, ...below: string[]) => ({
    id,
    area: data('work', agent.id, ...below),
  });

  // The boolean says whether the folder may move. It is false where new readers could see files
  // not meant for them, such as a round's files going to a member. For an external task in a
  // project, only the interim area counts as an earlier place.
  test.each<[string, boolean, (scene: Scene) => { id: string; area: string }]>([
    ["of the owner's round that lost its people", true, (s) => inRound(s, OWNER_ID)],
    ["of a member's round that lost its people", false, (s) => inRound(s, s.mia)],
    ['of a round that gained people', false, (s) => inWork(s, s.task(testRound(s.store, OWNER_ID, [s.mia])))],
    ['of an old external task', true, (s) => inWork(s, s.task(s.chat.id, { external: true }))],
    [
      'of an external task in the interim area',
      true,
      (s) => inWork(s, s.task(s.chat.id, { external: true }), 'outside'),
    ],
    [
      'of an old external task in a project',
      false,
      (s) => inWork(s, s.task(s.chat.id, { external: true, inProject: true })),
    ],
  ])('%s moves: %s', (_, moves, arrange) => {
    const scene = folderScene();
    const { engine, agent } = scene;
    const { id, area } = arrange(scene);
    const earlier = join(area, 'tasks', id);
    mkdirSync(earlier, { recursive: true });
    writeFileSync(join(earlier, 'notiz.md'), '');

    // Even before the move, `folder` reports the earlier place if it qualifies, because the target
    // does not exist yet. Otherwise it already names the new place.
    expect(engine.tasks.folder(agent.id, id) === earlier).toBe(moves);
    const target = followKey(engine, agent.id, id);
    // A refused move must leave the old folder where it is and must not bring the note to the
    // target.
    expect([existsSync(join(target, 'notiz.md')), existsSync(earlier)]).toEqual([moves, !moves]);
    expect(engine.tasks.folder(agent.id, id)).toBe(target);
  });
});

test("the mount root is the deepest possible one, and never another agent's work folder", () => {
  const { engine, agent, data } = folderScene();
  const { tasks } = engine;
  // `eigen` lies inside the projects root, so a path in it has two possible roots and the deeper
  // one must win.
  engine.projects.externalFolders = () => [data('projects', 'eigen')];
  expect(tasks.mountRoot(agent.id, data('work', agent.id, 'tasks', 'a'))).toBe(data('work', agent.id));
  // The anchor found for this path belongs to another agent and is dropped. No other root contains
  // the path, so the result is null. With a null agent id, as in the next check, the owner of the
  // anchor does not matter.
  expect(tasks.mountRoot(agent.id, data('work', 'agt_other', 'a'))).toBeNull();
  expect(tasks.mountRoot(null, data('work', 'agt_other', 'a'))).toBe(data('work', 'agt_other'));
  expect(tasks.mountRoot(agent.id, data('projects', 'eigen', 'a'))).toBe(data('projects', 'eigen'));
  // `join` has already collapsed the dots, so this is a file directly in the data folder, above
  // the projects root.
  expect(tasks.mountRoot(agent.id, data('projects', '..', 'norv.db'))).toBeNull();
});

test("a task can read its own area and its project, but not other people's run folders or files behind links", () => {
  const { engine, agent, chat, data, project, miaChat, task } = folderScene();
  const owners = task(chat.id, { inProject: true });
  const mias = task(miaChat, { inProject: true });
  const external = task(miaChat, { inProject: true, external: true });
  const mayRead = (taskId: string, path: string) =>
    !classify('Read', { file_path: path }, engine.tasks.classContext(agent.id, taskId)).blocked;
  // Builds a path in the place inside the project where run folders used to be. The files are
  // never created, so the answers depend on the path and the task records.
  const runFile = (taskId: string) => join(project, '.norv', 'tasks', taskId, 'a.md');
  mkdirSync(data('work', 'agt_other'), { recursive: true });
  for (const file of ['geheim.txt', 'work/agt_other/a.md', 'projects/haus/a.md'])
    writeFileSync(data(file), '');
  // The link sits in the project but its target lies outside it, so a check of the written path
  // alone would let it through.
  symlinkSync(data('geheim.txt'), join(project, 'link.txt'));

  expect(mayRead(mias, runFile(mias))).toBe(true);
  expect(mayRead(mias, runFile(owners))).toBe(false);
  // On a file system that ignores case, this spelling reaches the same folder, so it must be
  // refused like the exact one.
  expect(mayRead(mias, join(project, '.NORV', 'Tasks', owners.toUpperCase(), 'a.md'))).toBe(false);
  // No record says whose task `tsk_gone` was, so only the owner's task may read its folder.
  expect([mayRead(mias, runFile('tsk_gone')), mayRead(owners, runFile('tsk_gone'))]).toEqual([false, true]);
  expect([mias, owners].map((id) => mayRead(id, data('work', 'agt_other', 'a.md')))).toEqual([false, true]);
  expect(mayRead(owners, join(project, 'link.txt'))).toBe(false);
  expect(mayRead(external, join(project, 'a.md'))).toBe(true);
  expect(mayRead(external, data('outside', agent.id, 'tasks', 'tsk_earlier', 'a.md'))).toBe(false);
  const write = { file_path: join(project, 'a.md'), content: '' };
  // The external task could read this same file above, but it must not change it.
  expect(classify('Write', write, engine.tasks.classContext(agent.id, external)).blocked).toBeTruthy();
});

test("a round's prompt names only the folders of its own agents", () => {
  const { engine, store, agent, data, mia } = folderScene();
  // Ben exists in the store but is not in the round. He must not be listed, since a round key
  // makes `readFolders` take the group members instead of the principal's agents.
  testAgent(store, { name: 'Ben' });
  const round = testRound(store, OWNER_ID, [mia], [agent.id]);
  expect(readFolders(engine, engine.workKey(agent.id, round), agent.id, round)).toEqual([
    { name: 'Ada', folder: data('rounds', round, agent.id), own: true },
  ]);
});

test('the summary for a lost session contains the plan, the last twelve steps and all mails', () => {
  const { engine, store, agent } = taskScene();
  const taskId = testTask(store, agent.id, null);
  store.updateTask(taskId, {
    plan: [
      { text: 'Suchen', done: true },
      { text: 'Buchen', done: false },
    ],
  });
  const runId = store.startRun({ agentId: agent.id, chatId: null, kind: 'work', runtime: 'mock', taskId });
  addStep(engine, { runId, taskId }, 'mail', 'communicate', 'Mail an Ott', 'auto');
  // With the mail there are 14 steps, so the last twelve are 2 to 13. The mail is older than those
  // and appears only because mails are kept regardless of age.
  for (let n = 1; n <= 13; n++) addStep(engine, { runId, taskId }, 'note', 'read', `Schritt ${n}`, 'auto');
  expect(continuationContext(engine, taskId)).toMatch(
    /Stand:\n\nPlan:\n1\. \[x\] Suchen\n2\. \[ \] Buchen\n\nLetzte Schritte:\n- Mail an Ott\n- Schritt 2\n.+- Schritt 13\n\nMach auf/s,
  );
});

test('the summary for a lost session contains what the person has said and decided, and the result', () => {
  const { engine, store, agent } = taskScene();
  const chatId = store.newChat(agent.id, null, OWNER_ID).id;
  const taskId = testTask(store, agent.id, chatId);
  const say = (values: Parameters<typeof putMessage>[2]) => putMessage(store, chatId, { taskId, ...values });
  const card = (values: object) => say({ author: 'agent', card: { taskId, ...values } });
  card({ type: 'question', question: 'Welches Konto?', status: 'answered', answer: 'Das in Bonn' });
  say({ text: 'Ohne Skonto bitte' });
  // A message marked this way must stay out of the summary although it belongs to the task, which
  // the last expectation checks.
  store.leaveOutRefused(chatId, [say({ text: 'Vom Anbieter abgelehnt' })]);
  card({ type: 'approval', tool: 'mail_send', title: 'Mail an Kern', status: 'approved' });
  // The outcome separates a mail that was sent from one that was merely approved, and the summary
  // words the two differently.
  card({ type: 'approval', tool: 'mail_send', title: 'Mail an Wolf', status: 'approved', outcome: 'done' });
  card({ type: 'approval', tool: 'mail_send', title: 'Mail an Lutz', status: 'rejected' });
  card({ type: 'app-request', service: 'Gmail', status: 'rejected', hint: 'Ich rufe an' });
  card({ type: 'result', title: 'Angebot', content: 'Summe: 1.250,50 €', files: [], links: [] });
  for (let n = 1; n <= 6; n++) putMessage(store, chatId, { text: `Anderes Thema ${n}` });
  const runId = store.startRun({ agentId: agent.id, chatId: null, kind: 'work', runtime: 'mock', taskId });
  addStep(engine, { runId, taskId }, 'crm', 'communicate', 'Kontakt angelegt', 'auto');

  // Some prompts cut the end of a long text, so hundreds of steps must not come before the person's words.
  const context = continuationContext(engine, taskId);
  // The pattern also fixes the order: the person's words and decisions, then the steps, then the
  // result with its exact amount.
  expect(context).toMatch(
    /„Welches Konto\?“: Das in Bonn.+Ohne Skonto.+Freigegeben: Mail an Kern.+ausgeführt: Mail an Wolf.+abgelehnt: Mail an Lutz.+Gmail nicht freischalten: Ich rufe an.+Kontakt angelegt.+„Angebot“.+1\.250,50 €/s,
  );
  expect(context).not.toContain('Vom Anbieter');
});

test('the summary for a lost session contains what the person has changed in a mail that went out', () => {
  const { engine, store, agent, chat } = taskScene();
  const taskId = testTask(store, agent.id, chat.id);
  const call = { runId: null, taskId, agentId: agent.id, tool: 'mail_send', effect: 'communicate' } as const;
  const approvalId = store.createApproval({ ...call, input: { text: 'Es kostet 950 €' } });
  const inputChanged = { text: 'Es kostet 900 €' };
  store.decideApproval(approvalId, 'approved', { inputChanged });
  // The card holds only the title and a flag. The old and new wording are in the approval record,
  // found through `approvalId`.
  const card = {
    ...call,
    type: 'approval',
    approvalId,
    title: 'Mail an Ott',
    status: 'approved',
    changed: true,
  };
  // Both cards are created a day before the message but decided after it. Sorting by creation
  // would put them first, while the expected text starts with the message.
  const [asked, written] = ['2026-01-05T08:00:00.000Z', '2026-01-06T08:00:00.000Z'];
  putMessage(store, chat.id, { author: 'agent', taskId, card, created: asked });
  const question = {
    type: 'question',
    taskId,
    question: 'Wie viel?',
    options: [],
    freeText: true,
    status: 'open',
  };
  const questionId = putMessage(store, chat.id, { author: 'agent', taskId, card: question, created: asked });
  // The person decided on the cards after these words.
  putMessage(store, chat.id, { taskId, text: 'Doch 950 €', created: written });
  answerQuestion(engine, questionId, '900 €');
  expect(continuationContext(engine, taskId)).toMatch(
    /Doch 950 €.+Mail an Ott.+geändert:.+„Es kostet 900 €“ \(statt „Es.+„Wie viel\?“: 900 €/s,
  );
});

test('the summary for a lost session contains the conversation of the order and the place of its files', async () => {
  const scene = taskScene();
  const { engine, store, agent, chat } = scene;
  // Keeps the new task from starting a run, since the test only looks at stored data.
  vi.spyOn(engine.tasks, 'start').mockReturnValue();
  const { agent: asker, chat: here } = testAgent(store, { name: 'Mia' });
  const file = { name: 'liste.csv', mime: 'text/csv', voice: false, durationMs: null };
  const sent = await engine.attachments.upload(here.id, { ...file, data: Buffer.from('a;b') });
  const sourceMessage = putMessage(store, here.id, { text: 'Nur Betriebe in Bonn' });
  // The upload happens before the message exists, so the file has to be bound to it afterwards to
  // count as part of the order.
  engine.attachments.bind([sent], sourceMessage);
  const delegation = { by: asker.id, sourceChatId: here.id, sourceMessage };
  const { id: taskId } = engine.tasks.create(agent, chat.id, { title: 'Anrufen' }, null, '', delegation);
  const card = { type: 'task', taskId } as const;
  store.addMessage({ chatId: here.id, author: 'agent', agentId: asker.id, taskId, card });
  // This comes after the task card in the source chat, so it is not part of the conversation that
  // led to the order.
  putMessage(store, here.id, { text: 'Etwas anderes' });

  const context = continuationContext(engine, taskId);
  expect(context).toMatch(/aus dem der Auftrag kommt.+Nur Betriebe in Bonn.+unter attachments\//s);
  expect(context).not.toContain('Etwas anderes');
});
