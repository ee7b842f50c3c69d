/*
 * Checks what is stored and sent when a task is created or gets a message, and which words of
 * people an agent still has to read. Most tests create tasks through the engine and then look at
 * the first prompt, the stored messages or the list of unread words. Some replace the start of a
 * run, either to look at the state at that moment or to make it fail. Where words have to count as
 * later than a task, they are dated 2999, so that the clock of the test plays no part.
 */
import { CEO_ID, OWNER_ID } from '@norv/shared/team/people';
import { expect, test, vi } from 'vitest';
import { putMessage, testAgent, testProject, testTask } from '#db/store/testing.ts';
import { setAgentPrivacy } from '#engine/agents/agents.ts';
import { inviteUser } from '#engine/agents/people.ts';
import { markCopy } from '#services/approval/handed-over.ts';
import { addTaskMessage, taskReachable } from './create.ts';
import { queuedPrompts } from './prompts.ts';
import { taskScene } from './run/testing.ts';
import { mustTask } from './status.ts';
import { unreadByTask } from './words.ts';

test('a new task has its card, its markers, its project and the attachments in its first prompt', async () => {
  const scene = taskScene();
  const { engine, store, agent } = scene;
  const chat = store.newChat(agent.id, testProject(store, 'prj_a'), 'usr_owner');
  const inTask = vi.spyOn(engine.attachments, 'inTask').mockReturnValue('- attachments/a.pdf');
  const origin = { chatId: 'cht_ceo', messageId: 'msg_1', text: 'Such Hotels' };
  const delegation = { by: CEO_ID, sourceChatId: 'cht_ceo', sourceMessage: 'msg_1', origin };
  const what = { title: ` @[Ida](agt_1) ${'x'.repeat(130)}`, description: ' Drei ' };
  const task = engine.tasks.create(agent, chat.id, what, null, 'Kontext', delegation, { call: true });
  const { id } = task;

  expect(task).toMatchObject({
    status: 'new',
    title: `@Ida ${'x'.repeat(115)}`,
    description: 'Drei',
    projectId: 'prj_a',
  });
  // The card is announced before the task itself, and each event is sent once.
  expect(scene.events.map(({ type }) => type)).toEqual(['message.new', 'chat.updated', 'task.updated']);
  expect(store.messages(chat.id)).toMatchObject([{ agentId: agent.id, card: { type: 'task', taskId: id } }]);
  const { tasks } = engine;
  expect([tasks.taskOrigin(id), tasks.foreignOrigin(id), tasks.externalOrigin(id)]).toEqual([
    origin,
    true,
    false,
  ]);
  // The files are looked up at the message that caused the task, in its own chat, and not in the
  // chat where the task was created. The text passed along is the shortened title with the trimmed
  // description.
  expect(inTask.mock.calls).toEqual([
    ['cht_ceo', 'msg_1', tasks.folder(agent.id, id), undefined, `${task.title}\nDrei`],
  ]);
  // The list of files comes after the context, separated by an empty line.
  expect((await scene.harness(0)).input.prompt).toBe(
    'Leg los.\n\nKontext aus dem Chat mit dem Nutzer:\nKontext\n\n- attachments/a.pdf',
  );
});

test('a new task has a stored prompt at every moment, also while its files are added to it', () => {
  const { engine, store, agent, chat } = taskScene();
  vi.spyOn(engine.attachments, 'inTask').mockReturnValue('- attachments/a.pdf');
  // Looks at the queue at the very moment of the start: the prompt with the context has to be
  // stored by then, or a crash at this point would leave a task without its request.
  vi.spyOn(engine.tasks, 'start').mockImplementation((id) => {
    expect(queuedPrompts(store, id)).toMatchObject([{ text: expect.stringContaining('Drei Hotels') }]);
  });
  engine.tasks.create(agent, chat.id, { title: 'Hotels' }, 'msg_1', 'Drei Hotels', null, {});
  // Without this check, the test would also pass if the expectation inside the replaced start
  // never ran.
  expect(engine.tasks.start).toHaveBeenCalledOnce();
});

test("a task from outside gets the files of the message that caused it, and never the person's latest files", () => {
  const { engine, agent, chat, create } = taskScene();
  const inTask = vi.spyOn(engine.attachments, 'inTask');
  // Neither this task nor the next one names a message that caused it, the second despite its
  // delegation. No files may be looked up for them.
  create({ external: true });
  const delegation = { by: CEO_ID, sourceChatId: chat.id, sourceMessage: null };
  engine.tasks.create(agent, chat.id, { title: 'Hotels' }, null, '', delegation, { external: true });
  expect(inTask).not.toHaveBeenCalled();
  // The counterpart: with a message id, the files are looked up even though the task comes from
  // outside.
  engine.tasks.create(agent, chat.id, { title: 'Hotels' }, 'msg_1', '', null, { external: true });
  expect(inTask).toHaveBeenCalledOnce();
});

test("an agent reads before it acts how people have corrected a colleague's part of the work", () => {
  const { engine, store, agent, chat } = taskScene();
  const ben = testAgent(store, { name: 'Ben' });
  const delegation = { by: agent.id, sourceChatId: chat.id, sourceMessage: null };
  const part = engine.tasks.create(ben.agent, ben.chat.id, { title: 'Material' }, null, '', delegation, {});
  const card = { type: 'task', taskId: part.id };
  // The date is given by hand, because it decides whether a message lies before or after the
  // creation of a task.
  const say = (chatId: string, created: string, values: object) =>
    putMessage(store, chatId, { created, ...values });
  say(chat.id, '2020-01-01', { text: 'Mach ein Angebot, Ben rechnet das Material' });
  // This card in the chat of the first agent is what links the conversation to the task that Ben
  // works on.
  say(chat.id, '2020-01-02', { author: 'agent', agentId: agent.id, taskId: part.id, card });
  say(chat.id, '2020-01-03', { text: 'Schick es an Holm' });
  const offer = engine.tasks.create(agent, chat.id, { title: 'Angebot' }, null, '', null, {});
  say(ben.chat.id, '2999-01-01', { text: 'Doch Gold' });
  say(ben.chat.id, '2999-01-02', { text: '2 m²', taskId: part.id });
  // Both corrections were made with Ben, one in his chat and one inside his task, and yet the task
  // of the other agent lists them. The messages from 2020 are not among them.
  expect(unreadByTask(engine, offer.id)).toMatchObject([{ text: 'Doch Gold' }, { text: '2 m²' }]);
});

test('agents to whom work was given from one conversation read what people correct with one of them', () => {
  const { engine, store, agent, chat } = taskScene();
  // Creates a new agent with a task from the shared chat, and puts the card of that task there.
  // The date of the card can be set, since it helps decide which tasks belong to the same request.
  const give = (name: string, { incognito = false, created = new Date().toISOString() } = {}) => {
    const worker = testAgent(store, { name });
    if (incognito) store.setAgentIncognito(worker.agent.id, true);
    const delegation = { by: agent.id, sourceChatId: chat.id, sourceMessage: null };
    // Read again from the store, because the agent object from above was made before the incognito
    // flag was set.
    const to = store.agent(worker.agent.id) ?? worker.agent;
    const task = engine.tasks.create(to, worker.chat.id, { title: name }, null, '', delegation, {});
    const card = { type: 'task', taskId: task.id };
    putMessage(store, chat.id, { author: 'agent', agentId: agent.id, taskId: task.id, card, created });
    return {
      task,
      say: (text: string) => putMessage(store, worker.chat.id, { created: '2999-01-01', text }),
    };
  };
  const [plan, doctor, mail] = [give('Ben'), give('Doc', { incognito: true }), give('Mia')];
  plan.say('Erst Donnerstag');
  doctor.say('Unter uns');
  // What was said to the incognito agent stays with that agent, so only the words to Ben arrive
  // here.
  expect(unreadByTask(engine, mail.task.id)).toMatchObject([{ text: 'Erst Donnerstag' }]);
  mail.say('Nur 80 Euro');
  // It works in both directions: Ben's task lists its own correction and the one that was made
  // with Mia.
  expect(unreadByTask(engine, plan.task.id)).toMatchObject([
    { text: 'Erst Donnerstag' },
    { text: 'Nur 80 Euro' },
  ]);

  // This card is two hours later than the others and so counts as part of another request. Its
  // words stay out, and the list keeps its two entries.
  const created = new Date(Date.now() + 2 * 60 * 60_000).toISOString();
  give('Ida', { created }).say('Ganz was anderes');
  expect(unreadByTask(engine, plan.task.id), 'its request was another one').toHaveLength(2);
  // Privacy is judged when the words are read: as soon as Ben's agent is incognito, his words
  // disappear from Mia's list, although they were there before.
  setAgentPrivacy(engine, plan.task.agentId ?? '', { incognito: true }, OWNER_ID);
  expect(unreadByTask(engine, mail.task.id)).toMatchObject([{ text: 'Nur 80 Euro' }]);
});

test('a task for a part reads what people say where the request came from, and to its agent outside the project', () => {
  const { engine, store, agent, chat } = taskScene();
  const [doc, emil, ben] = [{ name: 'Doc' }, { name: 'Emil' }, { name: 'Ben' }].map((one) =>
    testAgent(store, one),
  );
  if (!doc || !emil || !ben) throw new Error('unreachable');
  // Set before the request is copied, so that one of the two copies goes to an incognito agent.
  store.setAgentIncognito(doc.agent.id, true);
  const sourceMessage = putMessage(store, chat.id, { text: 'Mach einen Termin' });
  // Marks the chats of Doc and Emil as places that got a copy of the request. What people say
  // there can then concern the task as well.
  markCopy(engine, sourceMessage, [doc.chat.id, emil.chat.id]);
  const delegation = { by: agent.id, sourceChatId: chat.id, sourceMessage };
  // The task lives in a project chat, while the words to Ben are written in his chat outside the
  // project.
  const inProject = store.newChat(ben.agent.id, testProject(store, 'prj_a'), OWNER_ID);
  const task = engine.tasks.create(ben.agent, inProject.id, { title: 'Plan' }, null, '', delegation, {});
  const words = [
    [doc, 'Unter uns'],
    [emil, 'Doch Montag'],
    [ben, 'Um 9'],
  ] as const;
  for (const [to, text] of words) putMessage(store, to.chat.id, { created: '2999-01-01', text });
  // Ben's words come first although they were written last, and all three have the same date, so
  // the order does not follow the writing. Doc's words are missing because he is incognito.
  expect(unreadByTask(engine, task.id).map(({ text }) => text)).toEqual(['Um 9', 'Doch Montag']);
  // Leaving out Doc's words is not enough: the task still counts as one with an incognito brief.
  expect(engine.memory.hasIncognitoBrief(task), 'it stays out of the archive').toBe(true);
});

test('a project chat without a topic is named after its first task', () => {
  const { engine, store, agent, chat } = taskScene();
  const inProject = store.newChat(agent.id, testProject(store, 'prj_a'), 'usr_owner');
  // Both titles go to both chats. The chat without a project keeps no topic, and the second title
  // does not replace the first in the project chat.
  for (const title of ['Hotels in Wien', 'Züge']) {
    for (const { id } of [chat, inProject]) engine.tasks.create(agent, id, { title }, null, '', null, {});
  }
  expect([chat, inProject].map(({ id }) => store.chat(id)?.topic)).toEqual([null, 'Hotels in Wien']);
});

test('a task whose card cannot be stored does not exist', () => {
  const { store, create, events } = taskScene();
  // The card is stored through this method, so its failure hits the creation halfway.
  vi.spyOn(store, 'addMessage').mockImplementation(() => {
    throw new Error('kaputt');
  });
  expect(() => create({ external: true })).toThrow('kaputt');
  // Neither a task nor an event may remain. An event that had already been sent would announce a
  // task that does not exist.
  expect([store.tasks(null), events]).toEqual([[], []]);
});

test('a marker counts whatever its value, including the marker of older versions', () => {
  const { engine, store, agent, chat } = taskScene();
  const id = testTask(store, agent.id, chat.id);
  // The stored value is null on purpose: the setting only has to exist, and a check of its value
  // would miss it.
  store.writeSetting(`task:cap:${id}`, null);
  expect(engine.tasks.externalOrigin(id)).toBe(true);
});

test("only a message of the task's requester can replace its open cards", () => {
  const { engine, store, agent, chat } = taskScene();
  const { tasks } = engine;
  const id = testTask(store, agent.id, chat.id);
  // Pretends that open cards were replaced whenever it is asked, so a message that still starts a
  // run was not allowed to replace them.
  vi.spyOn(tasks, 'replaceOpenCards').mockReturnValue(true);
  const start = vi.spyOn(tasks, 'start').mockImplementation(() => {});
  addTaskMessage(engine, id, 'Hotel A', 'usr_owner');
  addTaskMessage(engine, id, ' Hotel B ', inviteUser(engine, 'Mia'));
  // The owner's message is settled by the replaced cards and needs no start of its own. Mia is not
  // the requester, so hers starts a run, with its text trimmed.
  expect(start.mock.calls).toEqual([[id, 'Hotel B', { from: 'human' }]]);
  // An empty message is refused before anything is stored, which is why the list below has just
  // two entries.
  expect(() => addTaskMessage(engine, id, ' ', 'usr_owner')).toThrow('Leere Nachricht');
  expect(store.messagesForTask(id).map(({ text }) => text)).toEqual(['Hotel A', 'Hotel B']);
});

test("a person's message is stored only with the run that reads it", () => {
  const { engine, store, agent, chat } = taskScene();
  const id = testTask(store, agent.id, chat.id);
  vi.spyOn(engine.tasks, 'start').mockImplementation(() => {
    throw new Error('kaputt');
  });
  // The message and the start belong together: if the start fails, the message is gone too, and no
  // text remains that no run would read.
  expect(() => addTaskMessage(engine, id, 'Hotel A', 'usr_owner')).toThrow('kaputt');
  expect(store.messagesForTask(id)).toEqual([]);
});

// The same rules have to hold for the id of the CEO and for that of an ordinary agent.
test.each([CEO_ID, 'agt_mia'])(
  '%s can pass messages only to unfinished tasks that it delegated for the same person, except mission steps',
  (id) => {
    const { engine, store, agent, chat } = taskScene();
    const { tasks } = engine;
    vi.spyOn(tasks, 'start').mockImplementation(() => {});
    const { agent: delegator, chat: here } = testAgent(store, { id, name: 'Mia' });
    // Delegates a task whose card lies in the given chat, and also mentions it in the delegator's
    // own chat. All four tasks are thus visible there, and a mention alone must not make them
    // reachable.
    const delegate = (cardIn: string) => {
      const delegation = { by: delegator.id, sourceChatId: cardIn, sourceMessage: null };
      const { id } = tasks.create(agent, chat.id, { title: ' ' }, null, '', delegation);
      store.addMessage({
        chatId: cardIn,
        author: 'agent',
        agentId: delegator.id,
        taskId: id,
        card: { type: 'task', taskId: id },
      });
      store.addMessage({
        chatId: here.id,
        author: 'agent',
        agentId: delegator.id,
        taskId: id,
        text: 'Läuft.',
      });
      return mustTask(engine, id);
    };
    const chatWith = (person: string) => store.newChat(delegator.id, null, person).id;
    // One task for each rule: the first is the only one that may be found, the second was
    // delegated for another person, the third becomes a mission step and the fourth is finished.
    const [open, elsewhere, step, done] = [
      delegate(chatWith(OWNER_ID)),
      delegate(chatWith(inviteUser(engine, 'Ben'))),
      delegate(here.id),
      delegate(here.id),
    ];
    tasks.setStatus(done.id, 'done');
    engine.missions.stepOfTask = (id) => (id === step.id ? { missionId: 'm', stepId: 's' } : null);

    // The blank title has become "Auftrag". The card of this task lies in a different chat with
    // the same person, which is enough.
    expect(tasks.delegatedIn(delegator.id, here.id)).toMatchObject([{ id: open.id, title: 'Auftrag' }]);
    // The agent that does the work has delegated nothing itself, so its list is empty.
    expect(tasks.delegatedIn(agent.id, chat.id)).toEqual([]);
    // The same task gives two answers: its delegator can't reach it from a chat with another
    // person, but the agent that works on it can from the chat of the task.
    expect(taskReachable(engine, elsewhere, delegator.id, here.id)).toBe(false);
    expect(taskReachable(engine, elsewhere, agent.id, chat.id)).toBe(true);
  },
);
