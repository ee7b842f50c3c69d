/*
 * Drives the task controls of a daemon through a scene whose computers and harnesses the test
 * moves by hand, and checks what a pause, a cancellation, a resume, a stop and a restart leave
 * behind. A test creates a task, awaits a harness by its index, and then lets it send text or end.
 * The order of these steps matters, because a stop acts differently on a run that is still
 * preparing, one whose harness is running and one that waits in the queue. Harnesses are counted
 * from 0 again after a restart of the scene. What a run was told is read from the prompt of its
 * harness.
 */
import type { TaskWait } from '@norv/shared/records/task';
import { describe, expect, test, vi } from 'vitest';
import { actingAs } from '#base/acting-person.ts';
import { deferred } from '#base/async/deferred.ts';
import { testAgent, testTask } from '#db/store/testing.ts';
import { archiveAgent } from '#engine/agents/archive-agent.ts';
import { DONE } from '#engine/turn/testing.ts';
import { resumeInterruptedTasks } from './control.ts';
import { taskScene } from './run/testing.ts';

type Scene = ReturnType<typeof taskScene>;

/**
 * Written out in full instead of being built from the constants of control.ts, so that a change of
 * the wording there shows up here. Its second sentence starts the text for going on, which is why
 * other tests look for "Sieh nach".
 */
const RESTART =
  'norvd wurde neu gestartet und dein Lauf unterbrochen. Sieh nach, ob dein letzter Schritt noch getan wurde, und mach da weiter, wo du aufgehört hast. Was die Unterbrechung abgebrochen hat, hat niemand abgelehnt.';

/** Creates a task and waits until its computer is starting. `open` lets that start finish. */
async function preparingTask(scene: Scene): Promise<{ id: string; open(): void }> {
  // The hold must come before the task is created; otherwise the computer could be ready before
  // the test looks at it.
  const open = scene.computers.hold();
  const id = scene.create();
  // The run prepares asynchronously. Once this step is shown, a run exists but no harness is
  // active, which is the state in which a pause stores the status itself.
  await expect.poll(() => scene.store.task(id)?.step).toBe('Computer startet…');
  return { id, open };
}

describe('a run that is still preparing', () => {
  // Each row has a name, the way to stop the run and the status that the task must have right
  // afterwards. The chat stop returns the tasks it stopped, the agent stop only their number.
  test.each<[string, (scene: Scene, id: string) => unknown, string]>([
    ['a pause', ({ engine }, id) => engine.tasks.pause(id), 'paused'],
    [
      'a stop of its chat',
      ({ engine, chat }) => expect(engine.tasks.stopChat(chat.id)).toHaveLength(1),
      'paused',
    ],
    [
      'a stop of its agent',
      ({ engine, agent }) => expect(engine.tasks.stopAgent(agent.id)).toBe(1),
      'paused',
    ],
    ['a cancellation', ({ engine }, id) => engine.tasks.cancel(id), 'cancelled'],
    ['the deletion of its agent', ({ engine, agent }) => void archiveAgent(engine, agent.id), 'cancelled'],
  ])('starts no harness after %s', async (_, stop, status) => {
    const scene = taskScene();
    const { engine, store, agent, computers } = scene;
    const { id, open } = await preparingTask(scene);
    expect(store.agent(agent.id)?.status).toBe('working');
    // The stop of another chat matches no run, so the task must still be preparing when the real
    // stop follows.
    expect(engine.tasks.stopChat('cht_other')).toEqual([]);

    // Nothing is awaited before the next check: without an active harness, the new status has to
    // be stored within the call itself.
    stop(scene, id);
    expect(store.task(id)).toMatchObject({ status, step: null });
    // The engine becomes idle although the computer is still held, so a stopped run does not wait
    // for its computer.
    await engine.tasks.idle();
    // Now the start finishes too late. The computer has to be given back, and no harness may begin
    // on it.
    open();
    await expect.poll(() => computers.log).toContain(`free ${agent.id}`);
    expect(scene.harnesses).toEqual([]);
    expect(store.task(id)?.status).toBe(status);
    expect(scene.runs(id)).toEqual([{ status: 'cancelled', error: 'Von dir abgebrochen.' }]);
    // A pause is not an end, so only the two rows that cancel the task report one, and each does
    // so once.
    expect(scene.ended).toEqual(status === 'cancelled' ? [`cancelled ${id}`] : []);
    expect(store.agent(agent.id)?.status).toBe('sleeping');
  });

  test('starts one harness, with the chat context, after several pauses and resumes', async () => {
    const scene = taskScene();
    const { tasks } = scene.engine;
    const { id, open } = await preparingTask(scene);
    tasks.pause(id);
    tasks.resume(id);
    // The second resume finds the first one still under way or its prompt in the queue, and must
    // not add another run.
    tasks.resume(id);
    await expect
      .poll(() => scene.store.task(id))
      .toMatchObject({ status: 'running', step: 'Computer startet…' });
    // Here the new run is preparing and its stop signal is not aborted, so this resume does
    // nothing either.
    tasks.resume(id);
    open();
    const harness = await scene.harness(0);
    // The pause kept the prompt of the run that never reached a harness. The chat context
    // therefore comes first, and the text for going on follows after the separator.
    expect(harness.input.prompt).toMatch(/in Wien\n\n---\n\nSieh nach/);
    expect(scene.store.task(id)?.step).toBeNull();
    // The third case in which a resume does nothing: the harness is active.
    tasks.resume(id);
    harness.end(DONE);
    await tasks.idle();
    expect([scene.harnesses.length, scene.computers.inUse(scene.agent.id)]).toEqual([1, 0]);
  });
});

test('the runs of a task never overlap, and a pause also holds the message behind the run', async () => {
  const scene = taskScene();
  const { engine, store } = scene;
  const id = scene.create();
  const first = await scene.harness(0);
  first.send({ type: 'text', delta: 'Ich suche.' });
  // The first run is still going, so this message can only queue behind it.
  scene.write(id, 'Hotel B');
  // A second task takes harness 1, which shows that the message for the first task has not started
  // a run. The next harness of the first task is therefore number 2.
  scene.create();
  expect((await scene.harness(1)).input.prompt).toContain('Leg los.');
  engine.tasks.pause(id);
  await expect.poll(() => engine.tasks.busy(id)).toBe(false);
  expect([scene.harnesses.length, store.task(id)?.status]).toEqual([2, 'paused']);
  scene.write(id, 'Hotel C');
  // The held message was not lost: the next message starts one run that reads both, in the order
  // in which they were written.
  expect((await scene.harness(2)).input.prompt).toMatch(/Hotel B\n[\s\S]*Hotel C$/);
});

test('a message from before a pause does not continue the task, also while its harness is still ending', async () => {
  const scene = taskScene();
  const { engine, store } = scene;
  const id = scene.create();
  const first = await scene.harness(0);
  // This harness ignores the stop, so the task stays "running" after the pause until the test ends
  // the harness.
  first.obeys = false;
  // Does the work as the owner, with a wish that was made the given number of milliseconds ago, as
  // if the request had arrived late.
  const wanted = (ageMs: number, work: () => unknown) =>
    actingAs('usr_owner', { id: `wish-${ageMs}`, wanted: Date.now() - ageMs }, work);
  await wanted(30_000, () => engine.tasks.pause(id));
  expect(store.task(id)?.status).toBe('running');
  // The pause was wanted 30 s ago. Messages from 60 s and 31 s ago are older and are refused with
  // 409, while the one from 29 s ago is newer and continues the task.
  for (const age of [60_000, 31_000]) {
    await expect(wanted(age, () => scene.write(id, 'Hotel B'))).rejects.toMatchObject({ status: 409 });
  }
  await wanted(29_000, () => scene.write(id, 'Hotel C'));
  first.end(DONE);
  // With the s flag the dot also matches line breaks, so the lookahead rules out the refused
  // message anywhere in the prompt.
  expect((await scene.harness(1)).input.prompt).toMatch(/^(?!.*Hotel B).*Hotel C$/s);
});

test.each([
  ['at once', false],
  ['after a kill', true],
])('a message is read %s if the run before it ended by itself despite the pause', async (_, isKilled) => {
  const scene = taskScene();
  const { engine } = scene;
  const id = scene.create();
  const first = await scene.harness(0);
  first.obeys = false;
  first.send({ type: 'text', delta: 'Ich suche.' });
  scene.write(id, 'Hotel B');
  engine.tasks.pause(id);
  // Swallows just the next start, as if the daemon had died between the end of the run and the
  // start of the one behind it. Later calls reach the real method again.
  if (isKilled) vi.spyOn(engine.tasks, 'start').mockImplementationOnce(() => {});
  first.end(DONE);
  if (isKilled) {
    await engine.tasks.idle();
    resumeInterruptedTasks(engine);
  }
  // An exact match: neither the first prompt, which the model had already answered, nor the text
  // about a restart may be added.
  expect((await scene.harness(1)).input.prompt).toBe('Hotel B');
});

test('a pause while the files of a run are stored also holds the run that would follow by itself', async () => {
  const scene = taskScene();
  const { engine, store } = scene;
  // Keeps the run in the gap between the end of its harness and the start of the next run, until
  // the test resolves it.
  const stored = deferred<void>();
  const changed = vi.spyOn(engine.media, 'changedOutputs').mockImplementation(async () => {
    await stored.promise;
    throw new Error('No outputs');
  });
  const id = scene.create();
  const first = await scene.harness(0);
  const usage = { ...DONE.usage, usd: 1 };
  // A run that ends at its budget limit goes on by itself, which the step "macht weiter" shows
  // below.
  first.end(
    { type: 'text', delta: 'Ich suche.' },
    { type: 'error', message: 'Reached maximum budget', usage },
  );
  await expect.poll(() => changed.mock.calls.length).toBe(1);
  expect(store.task(id)).toMatchObject({ status: 'running', step: 'macht weiter' });

  // The pause has to come before the files are released, or the following run could start first.
  engine.tasks.pause(id);
  stored.resolve();
  // The poll also ends if a second harness appears, so that a wrong start fails in the next line
  // and not by a timeout.
  await expect.poll(() => engine.tasks.busy(id) && scene.harnesses.length === 1).toBe(false);
  expect([scene.harnesses.length, store.task(id)?.status]).toEqual([1, 'paused']);
  engine.tasks.resume(id);
  // The prompt of the run that was held back is kept and comes before the text of the resume.
  expect((await scene.harness(1)).input.prompt).toMatch(/^Mach genau da weiter[\s\S]*Sieh nach/);
});

test('two conditional starts for the same wait cause only one run', async () => {
  const scene = taskScene();
  const { engine, store } = scene;
  const id = testTask(store, scene.agent.id, scene.chat.id);
  engine.tasks.setStatus(id, 'waiting', { waitsFor: 'mac' });
  // Each start uses its condition as its prompt, so the prompts tell which one got through.
  // "folder" does not match the wait, the first "mac" does, and the second comes when the wait is
  // already taken.
  for (const waitsFor of ['folder', 'mac', 'mac'] as const) {
    engine.tasks.start(id, waitsFor, { onlyIfWaitingFor: waitsFor });
  }
  const harness = await scene.harness(0);
  harness.end(DONE);
  await engine.tasks.idle();
  expect(scene.harnesses.map(({ input }) => input.prompt)).toEqual(['mac']);
});

test('a cancellation closes the cards, is final and is reported once', async () => {
  const scene = taskScene();
  const { engine, store } = scene;
  const { tasks } = engine;
  const id = scene.create();
  const harness = await scene.harness(0);
  const card = scene.ask(id);
  harness.end(DONE);
  await tasks.idle();

  // No run is under way here, so the cancellation reports the end itself. The second one finds the
  // task cancelled and reports nothing.
  tasks.cancel(id);
  tasks.cancel(id);
  // None of these three may bring the task back: a pause skips a cancelled task, the status is
  // final, and the message starts no harness.
  tasks.pause(id);
  tasks.setStatus(id, 'running');
  scene.write(id, 'Doch weiter');
  await tasks.idle();
  expect(store.task(id)).toMatchObject({ status: 'cancelled', hint: 'Von dir abgebrochen.' });
  expect(store.message(card.id)?.card).toMatchObject({ status: 'expired' });
  expect([scene.harnesses.length, scene.ended]).toEqual([1, [`cancelled ${id}`]]);
  expect(store.agent(scene.agent.id)?.status).toBe('sleeping');
  expect(() => tasks.cancel('tsk_unknown')).toThrow('Auftrag nicht gefunden');
});

test('a stop of the chat also holds the tasks that wait, for example for a laptop or a sign-in', () => {
  const { engine, store, agent, chat } = taskScene();
  const ids = (['mac', undefined] as const).map((waitsFor) => {
    const id = testTask(store, agent.id, chat.id);
    engine.tasks.setStatus(id, 'waiting', { waitsFor });
    return id;
  });
  // Compared as sets, because the order of the returned tasks does not matter.
  expect(new Set(engine.tasks.stopChat(chat.id).map(({ id }) => id))).toEqual(new Set(ids));
  // The pause also clears what the task waited for, so that a laptop that connects later does not
  // continue it.
  expect(ids.map((id) => store.task(id))).toMatchObject([
    { status: 'paused', waitsFor: null },
    { status: 'paused' },
  ]);
});

describe('after a restart', () => {
  test('tasks are started unless a person or a later event will continue them', async () => {
    const scene = taskScene();
    const { engine, store, agent, chat } = scene;
    const task = (status: string, waitsFor: TaskWait | null = null, agentId = agent.id) => {
      const id = testTask(store, agentId, chat.id, { status });
      store.updateTask(id, { waitsFor });
      return id;
    };
    // A plain "waiting" task belongs here because it has neither an open card nor a missing
    // sign-in, so nothing else would continue it.
    const started = [task('running'), task('new'), task('waiting'), task('waiting', 'budget')];
    const gone = testAgent(store, { name: 'Ben' }).agent.id;
    const left = [
      ...['paused', 'blocked', 'done', 'cancelled'].map((status) => task(status)),
      task('waiting', 'mac'),
      task('waiting', 'folder'),
      task('new', null, gone),
    ];
    store.archiveAgent(gone);
    // The two exceptions to that: one task has an open card, and the other has an approved call to
    // an app whose sign-in is missing.
    const onCard = task('waiting');
    scene.ask(onCard);
    const onSignIn = task('waiting');
    const tool = 'mcp__apps__post__send';
    const call = { agentId: agent.id, taskId: onSignIn, runId: null, tool, input: {} };
    store.decideApproval(store.createApproval({ ...call, effect: 'communicate' }), 'approved');
    vi.spyOn(engine.apps, 'lacksSignIn').mockReturnValue({ name: 'Post', userId: null });

    scene.restart();
    // Checked directly after the restart, since the starts are made within it. The filter keeps
    // the order of the list, so the result can be compared with the started tasks.
    expect([...started, ...left, onCard, onSignIn].filter((id) => engine.tasks.busy(id))).toEqual(started);
    await scene.harness(3);
    // The harnesses may begin in any order, so each is found by its working folder, which ends
    // with the id of the task.
    const prompts = started.map(
      (id) => scene.harnesses.find(({ input }) => input.cwd.endsWith(id))?.input.prompt,
    );
    // The task that waited for its budget is started with an empty prompt and gets a text of its
    // own instead of the one about the restart.
    expect(prompts).toEqual([RESTART, RESTART, RESTART, expect.stringMatching(/^Du hast auf deinen Anteil/)]);
  });

  test('a finished task gets the messages whose runs were preparing and queued', async () => {
    const scene = taskScene();
    const { store, computers } = scene;
    // This promise is never resolved, so both runs stay in preparation until the restart.
    computers.ready = new Promise(() => {});
    const ids = ['Hotel B', 'Hotel C'].map((text) => {
      const id = testTask(store, scene.agent.id, scene.chat.id, { status: 'done' });
      scene.write(id, text);
      return id;
    });
    await expect.poll(() => ids.every((id) => scene.engine.tasks.running(id))).toBe(true);
    scene.write(ids[1] ?? '', 'Hotel D');
    // A message changes the status of a finished task only when its run has a record. A restart
    // therefore can't find these tasks by their status.
    expect(ids.map((id) => store.task(id)?.status)).toEqual(['done', 'done']);

    // Has to be replaced before the restart, or the new runs would hang on the same promise.
    computers.ready = Promise.resolve();
    scene.restart();
    await scene.harness(1);
    const [first, second] = ids.map(
      (id) => scene.harnesses.find(({ input }) => input.cwd.endsWith(id))?.input.prompt,
    );
    expect(first).toBe('Hotel B');
    expect(second).toMatch(/Hotel C\n[\s\S]*Hotel D$/);
  });

  test('a task that was paused while its run was preparing stays paused', async () => {
    const scene = taskScene();
    scene.computers.ready = new Promise(() => {});
    const id = testTask(scene.store, scene.agent.id, scene.chat.id, { status: 'done' });
    scene.write(id, 'Hotel B');
    await expect.poll(() => scene.engine.tasks.running(id)).toBe(true);
    // Pausing a run in preparation also removes the mark by which a restart would find it and
    // start it again.
    scene.engine.tasks.pause(id);
    scene.restart();
    expect(scene.engine.tasks.busy(id)).toBe(false);
  });

  test('a task whose harness had not yet obeyed the stop stays paused, until a person continues it', async () => {
    const scene = taskScene();
    const { engine, store } = scene;
    const id = scene.create();
    await scene.harness(0);
    engine.tasks.stopChat(scene.chat.id);
    // The status follows only when the harness has stopped. Until then, a stored mark is the only
    // sign of the stop, and the restart turns it into "paused".
    expect(store.task(id)?.status).toBe('running');
    scene.restart();
    expect([engine.tasks.busy(id), store.task(id)?.status]).toEqual([false, 'paused']);
    engine.tasks.resume(id);
    await scene.harness(0);
    // The second restart shows that the resume has removed the mark: the task now counts as
    // interrupted and is started.
    scene.restart();
    expect(engine.tasks.busy(id)).toBe(true);
  });

  test('the next prompt has what no model had read, and the message behind it, but only once', async () => {
    const scene = taskScene();
    const id = scene.create();
    await scene.harness(0);
    scene.write(id, 'Hotel B');
    scene.restart();
    const next = await scene.harness(0);
    // The first harness had sent nothing, so its prompt counts as unread and is repeated, followed
    // by the queued message and the text about the restart.
    expect(next.input.prompt).toBe(
      `Leg los.\n\nKontext aus dem Chat mit dem Nutzer:\nNutzer: in Wien\n\n---\n\nNachricht des Nutzers im Auftrag (kam, während du gewartet hast):\nHotel B\n\n---\n\n${RESTART}`,
    );
    // The first output proves that the model has read its prompt. The stored prompts are then
    // deleted, and the next restart has nothing to repeat.
    next.send({ type: 'text', delta: 'Gern' });
    await expect.poll(() => scene.store.readSetting(`task:budget-prompts:${id}`)).toBeNull();
    scene.restart();
    expect((await scene.harness(0)).input.prompt).toBe(RESTART);
  });
});

test('a decision that waits behind a run does not continue the task after a later pause', async () => {
  const scene = taskScene();
  const { engine, store } = scene;
  const id = scene.create();
  await scene.harness(0);
  // Queues the decision behind the running harness. The pause then keeps it for the next run
  // instead of letting it start one.
  engine.tasks.start(id, 'Freigegeben: Mail an Huber', { card: scene.ask(id).id });
  engine.tasks.pause(id);
  await engine.tasks.idle();
  expect([scene.harnesses.length, store.task(id)?.status]).toEqual([1, 'paused']);
  engine.tasks.resume(id);
  expect((await scene.harness(1)).input.prompt).toMatch(/Freigegeben: Mail an Huber[\s\S]*Sieh nach/);
});
