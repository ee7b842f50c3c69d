/*
 * Runs a task on a test harness and checks when the words and decisions of its person reach the
 * agent. A test first queues news with `write` or `decide`, then calls `check`, as a tool call
 * would, or `takeNews` directly, and looks at the answer. News that is still queued when a run
 * ends leads to a further entry in `harnesses`, so their number tells whether a run was started
 * for it.
 */
import type { CardOf } from '@norv/shared/records/cards';
import { OWNER_ID } from '@norv/shared/team/people';
import { expect, test, vi } from 'vitest';
import { actingAs } from '#base/acting-person.ts';
import { DONE } from '#engine/turn/testing.ts';
import { MAIL, SEND } from '../check/testing.ts';
import { taskScene } from '../run/testing.ts';
import { takeNews } from './news.ts';

const signal = new AbortController().signal;

/** A task with a running harness, whose calls wait only a moment for a card. */
async function working() {
  // With a wait of 1 ms, a check that needs an approval returns while its card is still open. A
  // later decision then finds no waiting call and becomes news.
  const scene = taskScene({ level: 'L3' }, { daemonOptions: { waitMs: 1 } });
  const { engine, store, agent } = scene;
  const { tasks } = engine;
  store.updateAgent(agent.id, { connectors: ['Mail'] });
  const id = scene.create();
  // Looks the context up anew on each call, so after `goOn` it is that of the new run. A context
  // kept in a variable would belong to the ended one.
  const run = () => tasks.state.active.get(id)?.context ?? expect.fail('No active run');
  const harness = await scene.harness(0);
  const decide = (messageId: string, decision: 'approve' | 'reject' = 'approve') =>
    tasks.decideApproval(messageId, { decision }, { kind: 'human', userId: OWNER_ID });
  const card = () => store.openCardsForTask(id)[0] ?? expect.fail('No open card');
  return {
    ...scene,
    ...{ tasks, id, run, harness, decide, card },
    check: (input: unknown = MAIL) => tasks.check(run(), SEND, input, signal),
    /** Ends the run, and begins the next one as "Fortsetzen" does. */
    async goOn(index: number) {
      // `index` is that of the run to begin, so the run to end is `index - 1`. The old run has to
      // be finished before `resume`, hence the wait for idle in between.
      scene.harnesses[index - 1]?.end(DONE);
      await tasks.idle();
      tasks.resume(id);
      return scene.harness(index);
    },
  };
}

test("the requester's words hold back the next action once, and start no further run", async () => {
  const { tasks, id, write, check, run, harness, harnesses } = await working();
  write(id, 'Halt, nichts verschicken!');
  const refused = await check();
  expect(refused).toMatchObject({ behavior: 'deny', instead: true });
  expect(refused).toMatchObject({
    message: expect.stringMatching(/^Der Nutzer ergänzt: „Halt, nichts verschicken!“/),
  });
  // The refusal has emptied the queue, so the same call now passes.
  expect(await check()).toMatchObject({ behavior: 'allow' });
  run().result = true;
  harness.end(DONE);
  await tasks.idle();
  expect(harnesses).toHaveLength(1);
});

test('a hint from a dead line comes with its age, and one that only waited for the agent does not', async () => {
  const { engine, id, write, run } = await working();
  const written = Date.now();
  // The first hint is written at minute 0 and arrives at minute 40, so it counts as delayed. It is
  // read at minute 50, which makes it 50 minutes old. The second is 10 minutes old by then, but
  // arrived at once and gets no age.
  const clock = vi.spyOn(engine, 'now').mockReturnValue(new Date(written + 40 * 60_000));
  await actingAs(OWNER_ID, { id: 'w1', wanted: written }, () => write(id, 'Nimm Hotel A'));
  write(id, 'Und Halbpension');
  clock.mockReturnValue(new Date(written + 50 * 60_000));
  const note = takeNews(engine, run(), signal);
  expect(note).toMatch(
    /^Der Nutzer ergänzt: „Nimm Hotel A“ \(.*, also 50 Minuten alt\. Ist sie überholt, .*\)$/m,
  );
  expect(note).toMatch(/^Der Nutzer ergänzt: „Und Halbpension“$/m);
});

test('an approval holds back no action, is told with the next answer, and is used by the equal call', async () => {
  const { engine, tasks, store, agent, id, check, card, decide, goOn, run, harnesses } = await working();
  store.updateAgent(agent.id, { level: 'L1' });
  await check();
  const first = card();
  await goOn(1);
  const other = { ...MAIL, subject: 'Zwei' };
  decide(first.id);
  // An approved card cannot forbid a tool, so the check does not stop at the news but goes on to a
  // card of its own.
  expect(await check(other)).toMatchObject({ message: expect.stringContaining('PAUSE') });
  run().paused = false;
  decide(card().id);
  expect(await check()).toMatchObject({ updatedInput: MAIL });
  // Without a tool name, `takeNews` does not ask whether the news could forbid an action, so it
  // also returns approvals.
  expect(takeNews(engine, run(), signal)).toMatch(/^Der Nutzer hat freigegeben: .*"subject":"Zwei"/s);
  expect(await check(other)).toMatchObject({ updatedInput: other });
  run().result = true;
  harnesses[1]?.end(DONE);
  await tasks.idle();
  expect([harnesses.length, store.task(id)?.status]).toEqual([2, 'done']);
});

test('a rejection holds back only its own tool', async () => {
  const { store, agent, check, card, decide, goOn, tasks, run } = await working();
  store.updateAgent(agent.id, { level: 'L1' });
  await check();
  const { id } = card();
  await goOn(1);
  decide(id, 'reject');
  // The rejected card names another tool, so `takeNews` returns before it takes anything, and the
  // rejection stays queued for the next check of that tool.
  expect(await tasks.check(run(), 'WebSearch', {}, signal)).toMatchObject({ behavior: 'allow' });
  expect(await check()).toMatchObject({ message: expect.stringContaining('Der Nutzer hat abgelehnt') });
  // The rejection was the whole answer: the held back call must not open a second card for the
  // same mail.
  expect(store.openCardsForTask(run().taskId)).toEqual([]);
});

test('a decision after the result gets a run of its own, and the task is done only after it', async () => {
  const { engine, store, id, check, card, decide, goOn, tasks, run, harnesses, ended, harness } =
    await working();
  store.updateAgent(store.task(id)?.agentId ?? '', { level: 'L1' });
  await check();
  const { id: cardId } = card();
  const second = await goOn(1);
  const result: CardOf<'result'> = {
    ...{ type: 'result', taskId: id, title: 'Hotels', content: '', files: [], links: [], status: 'new' },
  };
  store.addMessage({ chatId: store.task(id)?.chatId ?? '', author: 'agent', taskId: id, card: result });
  run().result = true;
  decide(cardId);
  // After the result, the run takes no more news. The approval stays queued and causes the third
  // harness below.
  expect(takeNews(engine, run(), signal)).toBeNull();
  second.end(DONE);
  await expect.poll(() => harnesses.length).toBe(3);
  expect(ended).toEqual([]);
  expect(await check()).toMatchObject({ updatedInput: MAIL });
  harnesses[2]?.end(DONE);
  await tasks.idle();
  expect(ended).toEqual([`done ${id}`]);
  expect(harness.wasCancelled).toBe(false);
});

test('words under a finished task start one run, which leaves its result as it is, and are found', async () => {
  const { engine, store, id, run, harness, harnesses, tasks, write, ended } = await working();
  const result: CardOf<'result'> = {
    ...{ type: 'result', taskId: id, title: 'Hotels', content: '', files: [], links: [], status: 'new' },
  };
  store.addMessage({ chatId: store.task(id)?.chatId ?? '', author: 'agent', taskId: id, card: result });
  run().result = true;
  harness.end(DONE);
  await tasks.idle();
  write(id, 'Danke, super! Die Auftragsnummer ist 4711');
  write(id, 'Geliefert wird im März');
  await expect.poll(() => harnesses.length).toBe(2);
  harnesses[1]?.end({ type: 'text', delta: 'Gern!' }, DONE);
  await tasks.idle();
  expect(store.task(id)).toMatchObject({ status: 'done', hint: null });
  // The second run must not report the task as done again.
  expect(ended).toEqual([`done ${id}`]);
  const hits = await engine.memory.search('4711', { userId: OWNER_ID, mode: 'keyword' });
  expect(hits.map(({ text }) => text)).toEqual([expect.stringMatching(/4711.*im März.*Gern!$/s)]);
});
