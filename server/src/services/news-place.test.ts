/*
 * Checks where answers, reminders and task news end up when their conversation or project was
 * archived, or when several people share the chat. `scene` gives each test its own engine with one
 * scripted answer, and the tests compare the stored chats and messages with exact texts. Runs go
 * on in the background after a message or a tick, so a test waits with `whenIdle`, or with
 * `tasks.idle` for a task, before it reads their outcome. Several cases depend on whether the
 * archiving happens before or after that wait.
 */
import { setTimeout as wait } from 'node:timers/promises';
import { CEO_ID, OWNER_ID } from '@norv/shared/team/people';
import { expect, it } from 'vitest';
import { testAgent, testProject, testRound, testTask } from '#db/store/testing.ts';
import { setAgentPrivacy } from '#engine/agents/agents.ts';
import { whenIdle } from '#engine/chats/queue.ts';
import { testEngine } from '#engine/testing.ts';
import { DONE, scripted } from '#engine/turn/testing.ts';
import { createCommitment } from '#engine/wake/commitments.ts';
import { tellPeople } from './announce.ts';
import { ensureCeo } from './ceo/index.ts';

const MINUTE = 60_000;

function scene(answer = 'Denk an die Steuer.') {
  const test = testEngine({ runtime: scripted([{ type: 'text', delta: answer }, DONE]) });
  const { engine, clock } = test;
  const remind = async (agentId: string, chatId: string) => {
    const { store } = engine;
    // The due time is taken from the test clock before the clock moves. Adding the same minute to
    // the clock lands exactly on it, so the tick finds the reminder due without real waiting.
    const when = new Date(clock.now.getTime() + MINUTE).toISOString();
    createCommitment(engine, store.agent(agentId)!, store.chat(chatId)!, { what: 'Steuer', when }, 'agent');
    clock.now = new Date(clock.now.getTime() + MINUTE);
    engine.heartbeat.tick();
    await whenIdle(engine);
  };
  return { ...test, store: engine.store, remind };
}

// `archived` holds a text while the conversation is archived and null otherwise. The answer STILL
// has to leave that text in place.
it.each([
  ['Denk an die Steuer.', null],
  ['STILL', expect.any(String)],
])('a reminder brings its archived conversation back, unless it is %s', async (answer, archived) => {
  const { engine, store, remind } = scene(answer);
  ensureCeo(engine);
  const { chat } = store.newNorvChat(CEO_ID, OWNER_ID);
  store.addMessage({ chatId: chat.id, author: 'human', text: 'Erinner mich' });
  store.updateNorvChat(chat.id, { archived: true });
  await remind(CEO_ID, chat.id);
  expect(store.chat(chat.id)?.archived).toEqual(archived);
});

it('an answer brings the conversation back that was archived before it', async () => {
  const { engine, store } = scene('Acht Reifen.');
  ensureCeo(engine);
  const { chat } = store.newNorvChat(CEO_ID, OWNER_ID);
  engine.sendMessage(chat.id, 'Wie viele?');
  // Archived after the question was sent but before its run is awaited, so the answer meets a
  // conversation that is already archived.
  store.updateNorvChat(chat.id, { archived: true });
  await whenIdle(engine);
  expect(store.chat(chat.id)).toMatchObject({ archived: null, lastMessage: { text: 'Acht Reifen.' } });
});

it('an answer is quoted in the main chat if its project was archived before it', async () => {
  const { engine, store } = scene('Acht Reifen.');
  const { agent, chat } = testAgent(store);
  const project = testProject(store, 'prj_b', { name: 'Umbau' });
  const inProject = store.newChat(agent.id, project, OWNER_ID).id;
  engine.sendMessage(inProject, 'Wie viele?');
  store.archiveProject(project);
  await whenIdle(engine);
  await wait(2);
  // This question follows the archiving, so its answer is not quoted: the expected list keeps the
  // single line from the first question.
  engine.sendMessage(inProject, 'Sicher?');
  await whenIdle(engine);
  expect(store.messages(chat.id).map(({ text }) => text)).toEqual([
    'Projekt „Umbau“: Ada hat noch geantwortet: „Acht Reifen.“',
  ]);
});

it("a task's last words bring the conversation back that was archived before them", async () => {
  const { engine, store } = scene('Welches Hotel?');
  ensureCeo(engine);
  const { chat } = store.newNorvChat(CEO_ID, OWNER_ID);
  engine.tasks.create(store.agent(CEO_ID)!, chat.id, { title: 'Hotels' }, null, '');
  store.updateNorvChat(chat.id, { archived: true });
  await engine.tasks.idle();
  expect(store.chat(chat.id)).toMatchObject({ archived: null, lastMessage: { text: 'Welches Hotel?' } });
});

it('news of an archived project come to the main chat and name the project', async () => {
  const { engine, store, remind } = scene();
  const { agent, chat } = testAgent(store);
  const project = testProject(store, 'prj_b', { name: 'Umbau' });
  const inProject = store.newChat(agent.id, project, OWNER_ID).id;
  // From here on `newsPlace` returns the agent's main chat and the name Umbau, so both the
  // reminder and the notice land there, each with its own prefix.
  store.archiveProject(project);
  await remind(agent.id, inProject);
  tellPeople(engine, inProject, 'Die Frist ist vorbei.');
  expect(store.messages(chat.id).map(({ text }) => text)).toEqual([
    'Zum archivierten Projekt „Umbau“: Denk an die Steuer.',
    'Projekt „Umbau“: Die Frist ist vorbei.',
  ]);
});

it('late news of a task count as new for its person alone, and those of a blocked one stand with the task', () => {
  const { engine, store } = scene();
  ensureCeo(engine);
  const { agent, chat } = testAgent(store);
  const mia = store.addUser('Mia');
  const miasOwn = store.newNorvChat(CEO_ID, mia).chat.id;
  const alone = testRound(store, OWNER_ID, [], [agent.id]);
  const shared = testRound(store, OWNER_ID, [mia], [agent.id]);
  // Six calls leave three notices, because the blocked ones add none. In the round shared with Mia
  // a notice would count as new for the owner too, so it goes to Mia's conversation with the CEO,
  // with the round's name in front.
  for (const chatId of [chat.id, alone, shared]) {
    const taskId = testTask(store, agent.id, chatId, { requestedBy: mia });
    tellPeople(engine, chatId, 'Nachgetragen: 1 Konflikt', { taskId });
    tellPeople(engine, chatId, 'Hängen geblieben', { taskId, isBlocked: true });
  }
  const notices = (id: string) => store.chat(id)?.notices?.map(({ text }) => text);
  expect([chat.id, alone, shared, miasOwn].map(notices)).toEqual([
    ['Nachgetragen: 1 Konflikt'],
    ['Nachgetragen: 1 Konflikt'],
    undefined,
    ['Runde „Runde“: Nachgetragen: 1 Konflikt'],
  ]);
});

it('the CEO does not read what an incognito agent does for a person in a round', () => {
  const { engine, store } = scene();
  ensureCeo(engine);
  const { agent } = testAgent(store, { name: 'Ada' });
  const mia = store.addUser('Mia');
  const ceoChat = store.newNorvChat(CEO_ID, mia).chat.id;
  const round = testRound(store, OWNER_ID, [mia], [agent.id]);
  const taskId = testTask(store, agent.id, round, { requestedBy: mia });
  // Once the agent is incognito, the text about „Kredit“ is replaced by a neutral line that names
  // only the agent.
  setAgentPrivacy(engine, agent.id, { incognito: true }, OWNER_ID);
  tellPeople(engine, round, '„Kredit“ wartet', { taskId });
  expect(store.messages(ceoChat).map(({ text }) => text)).toEqual([
    'Runde „Runde“: Neues zum Auftrag an Ada.',
  ]);
});
