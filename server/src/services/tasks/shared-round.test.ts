/*
 * Checks how a round's tasks react when its members change. Each test builds a round with one
 * agent and a task, then calls `addPerson` or `removePerson` and reads the input that the next
 * harness run receives. Harness runs are fetched by index from 0, so `harness(1)` is the run that
 * replaces the first.
 */
import { existsSync } from 'node:fs';
import { OWNER_ID } from '@norv/shared/team/people';
import { expect, test } from 'vitest';
import { testRound, testTask } from '#db/store/testing.ts';
import { removePerson } from '#engine/agents/leave-round.ts';
import { addPerson } from '#services/rounds/members.ts';
import { takeoverCard } from './browser-answers.ts';
import { addTaskMessage } from './create.ts';
import { taskScene } from './run/testing.ts';
import { saveScreen } from './screen.ts';

test("a running task begins anew without its creator's accounts, session and pictures when somebody joins its round", async () => {
  const scene = taskScene();
  const { engine, store, agent } = scene;
  store.updateAgent(agent.id, { connectors: ['Mail'] });
  const round = testRound(store, OWNER_ID, [], [agent.id]);
  const id = scene.create({}, round);
  const alone = await scene.harness(0);
  alone.send({ type: 'session', sessionRef: 'private' }, { type: 'text', delta: 'Ich lese deine Mails.' });
  expect(alone.input.tools?.accountConnectors).toBe(true);
  await expect.poll(() => store.taskSessionRef(id)).toBe('private');
  // Written straight into the in-memory map, because `dropRoundGrants` finds the tasks of a round
  // by the keys of this map.
  engine.tasks.state.taskGrants.set(id, new Set(['send']));

  // Taken before the join, so that the late `saveScreen` below still acts for the old run.
  const context = engine.tasks.state.active.get(id)!.context;
  const picture = await saveScreen(engine, context, Buffer.from('jpeg'), 'Bank');
  const path = store.screenPath(picture!.id)!;
  expect(existsSync(path)).toBe(true);

  // The cancelled harness keeps its stream open until `end` is called, which leaves time to test
  // what the old run can still do.
  alone.obeys = false;
  addPerson(engine, round, store.addUser('Mia'));
  expect(store.screens({ taskId: id })).toEqual([]);
  // The rows are gone at once, but `restartForRound` does not await the removal of the pictures,
  // so the file needs polling.
  await expect.poll(() => existsSync(path)).toBe(false);
  expect(await saveScreen(engine, context, Buffer.from('jpeg'), 'Zu spät')).toBeNull();
  expect([alone.wasCancelled, engine.tasks.state.taskGrants.has(id)]).toEqual([true, false]);
  // The old run reports its session again while ending. The next run must still start with
  // `sessionRef: null`.
  alone.end({ type: 'session', sessionRef: 'private' });

  const shared = await scene.harness(1);
  expect(shared.input).toMatchObject({
    sessionRef: null,
    prompt: expect.stringMatching(/Bisheriger Stand:.*Zu der Runde ist ein weiterer Mensch gekommen/s),
  });
  expect(shared.input.tools?.accountConnectors).toBeUndefined();
  expect(store.task(id)?.status).toBe('running');
});

test('a task that waits for a person at its screen goes on without them when somebody joins its round', async () => {
  const { engine, store, agent, harness } = taskScene();
  const round = testRound(store, OWNER_ID, [], [agent.id]);
  // The task is only stored and has no entry in `runs`, so the restart loop passes over it.
  // `endRoundTakeovers` has to find it through its open card.
  const id = testTask(store, agent.id, round, { status: 'waiting' });
  const card = takeoverCard(agent.id, id, 'Bitte einloggen');
  store.addMessage({ chatId: round, author: 'agent', agentId: agent.id, taskId: id, card });

  addPerson(engine, round, store.addUser('Mia'));
  expect(store.openCards(null)).toEqual([]);
  const { input } = await harness(0);
  expect(input.prompt).toContain('Zu der Runde ist ein weiterer Mensch gekommen');
});

test("a round's task no longer has the accounts of a person who has left", async () => {
  const scene = taskScene();
  const { engine, store, agent } = scene;
  store.updateAgent(agent.id, { connectors: ['Mail'] });
  const mia = store.addUser('Mia');
  const round = testRound(store, mia, [OWNER_ID], [agent.id]);
  // The person who leaves requested the task, while Mia created the round and sends the message
  // that starts the new run.
  const id = testTask(store, agent.id, round, { status: 'done', requestedBy: OWNER_ID });

  removePerson(engine, round, OWNER_ID);
  addTaskMessage(engine, id, 'Lies die neuesten Mails vor', mia);
  const { input } = await scene.harness(0);
  expect(input.prompt).toContain('Lies die neuesten Mails vor');
  // The agent still has its `Mail` connector, so the missing accounts result from who takes part,
  // not from the agent's settings.
  expect(input.tools?.accountConnectors).toBeUndefined();
});
