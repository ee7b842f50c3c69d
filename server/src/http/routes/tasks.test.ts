/*
 * Checks the task routes by calling them as different people: who can see a task, what happens
 * when it is continued, paused, cancelled or renamed, and how late or repeated requests are
 * treated. Each test starts its own engine, puts agents and tasks straight into the store, and
 * then compares the answers with what the store holds. The tests that count starts replace
 * engine.tasks.start, so a task is not really run there.
 */
import type { Screen, Task } from '@norv/shared/records/task';
import { expect, test, vi } from 'vitest';
import { testAgent, testRound, testTask } from '#db/store/testing.ts';
import { startWithPeople } from '../../../../test/fakes/people.ts';

test('a task is returned with its messages and steps, to people who can see its chat', async () => {
  const { engine, owner, mia } = await startWithPeople();
  const { store } = engine;
  const { agent, chat } = testAgent(store);
  const taskId = testTask(store, agent.id, chat.id);
  const message = store.addMessage({ chatId: chat.id, author: 'agent', taskId, text: 'Fertig' });
  const runId = store.startRun({ kind: 'work', runtime: 'mock', agentId: agent.id, chatId: chat.id, taskId });
  const step = store.addStep({
    runId,
    taskId,
    tool: 'Read',
    effect: 'read',
    summary: 'Liest',
    decision: 'auto',
  });

  // The whole body is compared, so an additional field in the answer would fail the test as well
  // as a missing one.
  expect((await owner.api('GET', `/api/tasks/${taskId}`)).body).toEqual({
    task: store.task(taskId),
    messages: [message],
    steps: [step],
  });
  // Mia gets the same answer for a task that she may not see and for one that does not exist, so
  // the answer does not tell her which ids are in use. The owner's request gets as far as the
  // handler, which has its own message.
  const missing = (error: string) => ({ status: 404, body: { error } });
  expect(await mia.api('GET', `/api/tasks/${taskId}`)).toMatchObject(missing('Nicht gefunden'));
  expect(await mia.api('GET', '/api/tasks/tsk_none')).toMatchObject(missing('Nicht gefunden'));
  expect(await owner.api('GET', '/api/tasks/tsk_none')).toMatchObject(missing('Auftrag nicht gefunden'));
});

test('a task of a deleted agent is not continued', async () => {
  const { engine, owner } = await startWithPeople();
  const { store } = engine;
  const { agent } = testAgent(store);
  // The task belongs to a round, where the chat can stay open after the agent is gone. The refusal
  // therefore has to come from the check of the agent and not from that of the chat.
  const id = testTask(store, agent.id, testRound(store, owner.id, [], [agent.id]), { status: 'done' });
  store.archiveAgent(agent.id);

  const refused = { status: 410, body: { error: 'Dieser Agent wurde gelöscht.' } };
  expect(await owner.api('POST', `/api/tasks/${id}/resume`)).toMatchObject(refused);
  expect(await owner.api('POST', `/api/tasks/${id}/message`, { text: 'Noch mal' })).toMatchObject(refused);
  // The refusal must come before the text is stored. Otherwise the task would keep a message that
  // nobody answers.
  expect(store.messagesForTask(id)).toEqual([]);
});

test('a task that somebody else in its round has paused or cancelled names that person', async () => {
  const { engine, owner, mia } = await startWithPeople();
  const { store } = engine;
  const { agent, chat } = testAgent(store);
  // Mia started this round and the owner asked for the task, so the person who pauses it is not
  // the one who requested it. Only then does a name in the hint tell the requester something new.
  const inRound = testTask(store, agent.id, testRound(store, mia.id, [owner.id], [agent.id]), {
    status: 'waiting',
    requestedBy: owner.id,
  });
  // This task is in the owner's own chat, not in a round, and there the hint says "dir" instead of
  // a name.
  const own = testTask(store, agent.id, chat.id, { status: 'waiting' });
  const hint = async (person: typeof mia, id: string, action: string) =>
    (await person.api<Task>('POST', `/api/tasks/${id}/${action}`)).body.hint;

  expect(await hint(mia, inRound, 'pause')).toBe('Von Mia angehalten.');
  expect(await hint(mia, inRound, 'cancel')).toBe('Von Mia abgebrochen.');
  expect(await hint(owner, own, 'pause')).toBe('Von dir angehalten.');
});

test('an older wish from another device does not undo what was chosen since', async () => {
  const { engine, owner } = await startWithPeople();
  const { agent, chat } = testAgent(engine.store);
  const id = testTask(engine.store, agent.id, chat.id, { status: 'waiting' });
  // Sends an action as a wish that was made some minutes ago. The age is in milliseconds, so 30
  // minutes become 1,800,000, and the id differs for each pair of action and age used here.
  const steer = async (action: string, minutesAgo: number) => {
    const wish = { id: `${action}-${minutesAgo}`, until: Date.now() + 5000, age: minutesAgo * 60_000 };
    return (await owner.api('POST', `/api/tasks/${id}/${action}`, { wish })).status;
  };

  // The pause from 30 minutes ago is accepted. The resume from 60 minutes ago is older than that
  // and gets a 409, so the task stays paused, while the one from 20 minutes ago is newer and
  // counts.
  expect(await steer('pause', 30)).toBe(200);
  expect(await steer('resume', 60)).toBe(409);
  expect(engine.store.task(id)?.status).toBe('paused');
  expect(await steer('resume', 20)).toBe(200);
  // Both wishes are 25 minutes old and so older than the resume from 20 minutes ago. They are
  // refused whichever action they ask for, and only the cancel with age 0 gets through afterwards.
  expect([await steer('pause', 25), await steer('cancel', 25)]).toEqual([409, 409]);
  expect(await steer('cancel', 0)).toBe(200);
});

test('a task that was done before its person continued it runs again only if they knew that', async () => {
  const { engine, owner } = await startWithPeople();
  const { agent, chat } = testAgent(engine.store);
  const id = testTask(engine.store, agent.id, chat.id, { status: 'done' });
  const start = vi.spyOn(engine.tasks, 'start').mockImplementation(() => {});
  const resume = (isDone: boolean) => owner.api<Task>('POST', `/api/tasks/${id}/resume`, { isDone });
  // With isDone false, the page says that it did not know the task was finished. The task comes
  // back as it is, with status 200 and without a new start.
  expect(await resume(false)).toMatchObject({ status: 200, body: { id, status: 'done' } });
  expect(start).not.toHaveBeenCalled();
  await resume(true);
  expect(start).toHaveBeenCalledOnce();
});

test('a new title is shortened, an empty one changes nothing, and both send an event', async () => {
  const { engine, owner, mia, tom } = await startWithPeople();
  const { store } = engine;
  const { agent } = testAgent(store);
  const round = testRound(store, owner.id, [mia.id, tom.id], [agent.id]);
  const id = testTask(store, agent.id, round, { requestedBy: mia.id });
  const emit = vi.spyOn(engine, 'emit');
  const rename = (person: typeof mia, body: object) => person.api<Task>('PATCH', `/api/tasks/${id}`, body);

  // The title has a space and 200 letters. The space is trimmed first, then the text is cut to
  // exactly 120 letters. The budget in the same body must have no effect, which the null in the
  // next answer shows.
  expect((await rename(mia, { title: ` ${'x'.repeat(200)}`, budgetEur: 5 })).body.title).toBe(
    'x'.repeat(120),
  );
  expect((await rename(owner, { title: '  ' })).body).toMatchObject({
    title: 'x'.repeat(120),
    budgetEur: null,
  });
  // Tom is in the round too, but he neither started it nor requested the task, so he may not
  // rename it.
  expect((await rename(tom, { title: 'Neu' })).status).toBe(403);
  // Exactly two events are expected, one for Mia's change and one for the owner's empty title.
  // Tom's refused request must not add a third.
  expect(emit.mock.calls).toMatchObject(
    [id, id].map((task) => [{ type: 'task.updated', task: { id: task } }]),
  );
});

test('people see the screenshots of their own tasks, no matter how many others there are', async () => {
  const { engine, owner, mia } = await startWithPeople();
  const { store } = engine;
  const { agent, chat } = testAgent(store);
  const shot = (taskId: string | null, title: string) =>
    store.addScreen({ taskId, agentId: agent.id, title, path: '/x.png' });
  const mias = testTask(store, agent.id, store.newChat(agent.id, null, mia.id).id);
  shot(mias, 'Mia 1');
  shot(mias, 'Mia 2');
  const olgas = testTask(store, agent.id, chat.id);
  // Makes 70 screenshots after Mia's two: those with an odd number belong to the owner's task,
  // those with an even number to no task.
  for (let i = 0; i < 70; i++) shot(i % 2 ? olgas : null, `${i}`);

  const titles = async (person: typeof mia, path: string) =>
    (await person.api<Screen[]>('GET', path)).body.map(({ title }) => title);
  // Mia's screenshots are older than the 70 others. If the list were limited before it is filtered
  // by person, they would be missing here.
  expect(await titles(mia, `/api/agents/${agent.id}/screens`)).toEqual(['Mia 1', 'Mia 2']);
  // The owner gets 60 of the 70, namely the newest, from "10" to "69", with the oldest of them
  // first.
  expect(await titles(owner, `/api/agents/${agent.id}/screens`)).toEqual(
    Array.from({ length: 60 }, (_, i) => `${i + 10}`),
  );
  expect(await titles(mia, `/api/tasks/${mias}/screens`)).toEqual(['Mia 1', 'Mia 2']);
});

test('a message that a page repeats after a restart reaches the task once', async () => {
  const { engine, owner } = await startWithPeople();
  const { store } = engine;
  const { agent, chat } = testAgent(store);
  const id = testTask(store, agent.id, chat.id, { status: 'waiting' });
  const start = vi.spyOn(engine.tasks, 'start').mockImplementation(() => {});
  // Both calls carry the same messageId, and that is how the second is recognised as a repetition.
  // The same text alone could also be a new message.
  const send = () =>
    owner.api('POST', `/api/tasks/${id}/message`, {
      text: 'Noch ein Zimmer',
      messageId: 'msg_0123456789abcdef',
    });
  const first = await send();
  // The repetition gets the stored message as a normal answer, so the page need not know that its
  // first request had arrived.
  expect(await send()).toMatchObject({ status: 200, body: first.body });
  expect(store.messagesForTask(id)).toEqual([first.body]);
  expect(start).toHaveBeenCalledOnce();
});
