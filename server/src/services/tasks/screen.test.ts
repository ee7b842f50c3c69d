/*
 * Checks how tasks share an agent's screen with a person: takeover, hand-back, the stop of a
 * computer, refused calls, and the pictures in a task's timeline. In the scenes from
 * `runningTask`, the test ends the first run itself and so decides whether the screen comes back
 * while a call still waits or after the run was told to pause. In the first case the pending call
 * returns the answer. In the second, a new run gets it in its prompt, and the count of started
 * runs shows that no task was continued twice.
 */
import { existsSync, readdirSync, readFileSync } from 'node:fs';
import { join } from 'node:path';
import type { TaskWait } from '@norv/shared/records/task';
import { OWNER_ID } from '@norv/shared/team/people';
import { describe, expect, onTestFinished, test, vi } from 'vitest';
import { StorageError } from '#db/outage.ts';
import { testTask } from '#db/store/testing.ts';
import { inviteUser } from '#engine/agents/people.ts';
import { FakeComputers } from '../../../../test/fakes/computers.ts';
import { PAUSE } from './cards/texts.ts';
import { agentWithTasks } from './check/testing.ts';
import { taskRunKey } from './folders.ts';
import {
  endComputer,
  handBackScreen,
  saveScreen,
  screenFor,
  screenshotLater,
  takeOverScreen,
} from './screen.ts';
import { mustTask } from './status.ts';
import { type TaskSetUp, taskBench } from './tools/testing.ts';

/**
 * Both the answer to a waiting call and the prompt of a continued run begin with this sentence.
 * Only what follows it tells the two apart.
 */
const RETURNED = 'Der Nutzer hat den Bildschirm zurückgegeben.';
const CLICK = { tool_name: 'mcp__browser__browser_click', input: { element: 'Weiter', target: 'e1' } };
/**
 * With a wait of 1 ms, a call that needs the person gives up almost at once, so the test reaches
 * the state in which only a new run can continue the task.
 */
const NO_WAIT = { daemonOptions: { waitMs: 1 } };

/** A running task in a container. The test controls its harness. */
async function runningTask(setUp: TaskSetUp = {}) {
  const computers = new FakeComputers();
  // `with` comes after the spread, so a `with` inside `setUp` would be replaced as a whole.
  const bench = await taskBench({ ...setUp, with: { computer: computers } });
  const { engine, agent } = bench;
  const { store, tasks } = engine;
  // `suspendWaitingRuns` skips runs that are not in the container, so the tests that stop the
  // computer depend on this location. It is set before `begin` starts the run.
  vi.spyOn(engine, 'claudeLocation').mockReturnValue({ location: 'container', reason: null });
  engine.warned.add('llm-own-login');
  const { taskId, run } = await bench.begin();
  const key = taskRunKey(engine, agent.id, taskId);
  return {
    ...bench,
    store,
    tasks,
    computers,
    taskId,
    run,
    key,
    task: () => mustTask(engine, taskId),
    untilWaiting: () => vi.waitUntil(() => mustTask(engine, taskId).status === 'waiting', 10_000),
    /** Ends the next run and returns its prompt. Fails if another run follows. */
    async onlyNextPrompt() {
      const next = await bench.nextRun();
      await next.end();
      await tasks.idle();
      // The two are the run from `begin` and the one that followed. The count is read after
      // `idle`, so that a superfluous restart has had time to show up as a third.
      expect(bench.started).toHaveLength(2);
      return next.input.prompt;
    },
    // The callback has to end the person's control, as a real stop does. Otherwise
    // `restartWaitingTasks` would still find the screen in human hands and start nothing.
    stop: () => endComputer(engine, key, async () => void computers.handBack(key)),
  };
}

describe('a takeover', () => {
  test.each([
    [' Code war 12 ', `${RETURNED} Notiz: Code war 12 Prüfe mit einem Snapshot, wo du stehst.`],
    ['  ', `${RETURNED} Prüfe mit einem Snapshot, wo du stehst.`],
  ])('answers the waiting call with the note "%s"', async (note, answer) => {
    const { engine, store, run, key, task, taskId, untilWaiting, started } = await runningTask();
    // Not awaited, because the call only returns once the screen is handed back further down.
    const asked = run.call('request_takeover', { reason: 'Bitte einloggen' });
    await untilWaiting();
    expect(task().step).toBe('braucht dich am Bildschirm: Bitte einloggen');
    const [card] = store.openCardsForTask(taskId);
    await takeOverScreen(engine, key, OWNER_ID);
    expect(await handBackScreen(engine, key, note)).toMatchObject({ control: 'agent' });
    expect(await asked).toBe(answer);
    // `toEqual` treats a key with the value undefined as absent, so the row with the blank note
    // expects a closed card without a note.
    expect(store.message(card!.id)?.card).toEqual({
      ...card!.card,
      status: 'done',
      note: note.trim() || undefined,
    });
    expect(task().status).toBe('running');
    await run.end();
    // The pending call has already delivered the answer, so the hand-back must not start a second
    // run as well.
    expect(started).toHaveLength(1);
  });

  test('that nobody asked for sends its note to the agent as a message, once', async () => {
    const { engine, store, key, agent } = await runningTask();
    const chat = store.chatForAgent(agent.id, OWNER_ID)!;
    await takeOverScreen(engine, key, OWNER_ID);
    await handBackScreen(engine, key, ' Lieber Mittwoch ');
    // The first hand-back ended the person's control, so `isUnasked` is false this time and the
    // note is not sent again.
    await handBackScreen(engine, key, ' Lieber Mittwoch ');
    expect(store.messages(chat.id).filter(({ text }) => text === 'Lieber Mittwoch')).toMatchObject([
      { author: 'human', userId: OWNER_ID },
    ]);
  });

  test('after its wait timed out, a task with two takeover cards is continued by one run', async () => {
    const { engine, store, run, key, taskId, chatId, agent, onlyNextPrompt } = await runningTask(NO_WAIT);
    expect(await run.call('request_takeover', { reason: 'Captcha' })).toBe(PAUSE);
    await run.end();
    const { card } = store.openCardsForTask(taskId)[0]!;
    // Stores a copy of the open card. One hand-back then closes two cards of the same task, which
    // must still lead to one start.
    store.addMessage({ chatId, author: 'agent', agentId: agent.id, taskId, card });
    await handBackScreen(engine, key, 'gelöst');
    await handBackScreen(engine, key, 'gelöst');
    // `restartWaitingTasks` would end the prompt with a separate sentence, "Mach weiter." The
    // ending here shows that closing the cards started the run, and that the restart afterwards
    // left the busy task alone.
    expect(await onlyNextPrompt()).toContain(
      `${RETURNED} Notiz: gelöst Prüfe mit einem Snapshot, wo du stehst, und mach weiter.`,
    );
  });

  test('does not continue a task that was stopped meanwhile, which reads of it later', async () => {
    const { engine, tasks, run, key, taskId, task, started, onlyNextPrompt } = await runningTask(NO_WAIT);
    expect(await run.call('request_takeover', { reason: 'Captcha' })).toBe(PAUSE);
    await run.end();
    await tasks.idle();
    tasks.pause(taskId);
    await handBackScreen(engine, key, 'gelöst');
    await tasks.idle();
    expect([task().status, started.length]).toEqual(['paused', 1]);
    tasks.resume(taskId);
    // The note must outlast the pause: no run received it at the hand-back, so the first prompt
    // after `resume` has to carry it.
    expect(await onlyNextPrompt()).toContain(`${RETURNED} Notiz: gelöst`);
  });

  test.each<[TaskSetUp, RegExp]>([
    [{ flags: { external: true } }, /^Dieser Auftrag kommt von außen/],
    [{ place: 'round' }, /in seinem eigenen Chat mit dir geben\.$/],
  ])('is refused without a card in %j', async (setUp, answer) => {
    const { run, store, taskId } = await runningTask(setUp);
    expect(await run.call('request_takeover', { reason: 'Login' })).toMatch(answer);
    expect(store.openCardsForTask(taskId)).toEqual([]);
    // The refusal is the tool's normal answer to the agent, and the timeline still records the
    // attempt as a blocked step.
    expect(store.steps(taskId).at(-1)).toMatchObject({ tool: 'takeover', decision: 'blocked' });
  });

  test("a hand-back does not continue other people's tasks or tasks that wait for something else", async () => {
    const { engine, store, tasks, agent, chat, queued } = agentWithTasks({
      with: { computer: new FakeComputers() },
    });
    const mia = inviteUser(engine, 'Mia');
    // Without `waitsFor`, the task waits for nothing specific. Among the owner's tasks here, only
    // that kind may be continued by a hand-back.
    const waiting = (requestedBy = OWNER_ID, waitsFor?: TaskWait) => {
      const taskId = testTask(store, agent.id, chat.id, { requestedBy });
      tasks.setStatus(taskId, 'waiting', { waitsFor });
      return taskId;
    };
    for (const waitsFor of ['mac', 'folder', 'budget'] as const) waiting(OWNER_ID, waitsFor);
    waiting(mia);
    const taskId = waiting(mia);
    const card = { type: 'takeover', taskId, agentId: agent.id, reason: 'Login', status: 'open' } as const;
    store.addMessage({ chatId: chat.id, author: 'agent', agentId: agent.id, taskId, card });
    waiting();
    // Sixty newer finished tasks push the waiting one far back, so a search through only the
    // latest few tasks would miss it.
    for (let newer = 0; newer < 60; newer++) testTask(store, agent.id, chat.id, { status: 'done' });

    await handBackScreen(engine, agent.id, '');
    // Of the six waiting tasks, three wait for something else and two belong to Mia, which leaves
    // one start. The note is empty, so the prompt has no "Notiz".
    expect(queued).toEqual([`${RETURNED} Mach weiter.`]);
    expect(store.openCardsForTask(taskId)).toHaveLength(1);
  });

  test('wakes a sleeping computer', async () => {
    const { engine, computers, key } = await runningTask();
    await computers.stop(key);
    await takeOverScreen(engine, key, OWNER_ID);
    // `takeOverScreen` does not wait for the computer to start, so its state has to be polled.
    await expect.poll(() => computers.info(key)).toMatchObject({ status: 'running', control: 'human' });
  });

  test('is refused while computers are off', async () => {
    const { engine, agent } = agentWithTasks();
    await expect(takeOverScreen(engine, agent.id)).rejects.toMatchObject({ status: 409 });
    await expect(handBackScreen(engine, agent.id, '')).rejects.toMatchObject({ status: 409 });
  });
});

describe('a browser click while the person controls the screen', () => {
  test.each([
    ['handBack', 'after'],
    ['handBack', 'before'],
    ['stop', 'after'],
    ['stop', 'before'],
  ])('that timed out is continued by one run after a %s %s the old run has ended', async (how, when) => {
    const { engine, store, taskId, run, key, stop, onlyNextPrompt } = await runningTask(NO_WAIT);
    await takeOverScreen(engine, key);
    expect(await run.call('request_approval', CLICK)).toContain('PAUSE');
    // The agent only wanted to click. The card exists because the person had the screen, so it
    // asks for nothing but the hand-back.
    expect(store.openCardsForTask(taskId)).toMatchObject([{ card: { type: 'takeover' } }]);
    if (when === 'after') await run.end();
    await (how === 'stop' ? stop() : handBackScreen(engine, key, ''));
    // The old run is still in the task's queue at the hand-back, so the restart has to wait until
    // that queue has ended.
    if (when === 'before') void run.end();
    expect(store.openCardsForTask(taskId)).toEqual([]);
    // The flag `i` accepts both endings, "und mach weiter." and "Mach weiter.", because the path
    // that starts the run differs between the rows.
    expect(await onlyNextPrompt()).toMatch(new RegExp(`${RETURNED}.* mach weiter\\.`, 'i'));
  });

  test('continues in a new run after the container was stopped', async () => {
    const { engine, run, key, stop, task, untilWaiting, onlyNextPrompt } = await runningTask();
    await takeOverScreen(engine, key);
    // The stop cancels the run in the middle of this call, so a rejection is as acceptable as an
    // answer, provided that the click is not allowed.
    const click = run.call('request_approval', CLICK).catch(() => '');
    await untilWaiting();
    expect(task().step).toBe('wartet: du steuerst gerade den Bildschirm');
    await stop();
    expect(run.isCancelled).toBe(true);
    expect(await click).not.toContain('allow');
    void run.end();
    expect(await onlyNextPrompt()).toContain(`${RETURNED} Mach weiter.`);
  });

  test('a stop keeps an open takeover card and its task waiting', async () => {
    const { engine, store, run, key, stop, task, taskId, untilWaiting, started } = await runningTask();
    const asked = run.call('request_takeover', { reason: 'Login' }).catch(() => '');
    await untilWaiting();
    await takeOverScreen(engine, key);
    await stop();
    await asked;
    await run.end();
    // Here the agent itself asked for the person, and a stop does not settle that. The card stays
    // open, so no new run may start.
    expect([task().status, store.openCardsForTask(taskId).length, started.length]).toEqual(['waiting', 1, 1]);
  });
});

test('the answer to an announcement that was approved late names the approved version', async () => {
  const { tasks, task } = agentWithTasks();
  const order = (price: string) => ({ effect: 'money', title: `Bestellung über ${price}`, wording: price });
  const shopping = task();
  // The tool is taken by its position, so `announce` has to be the first of the computer tools.
  const announce = (input: Record<string, unknown>) =>
    tasks.computerTools(shopping.run)[0]!.handler(input, { signal: new AbortController().signal });
  await shopping.decideLate('mcp__norv__announce', order('49,90 €'));
  expect(await announce(order('499 €'))).toMatch(
    /^Freigegeben ist nur diese Fassung: „Bestellung über 49,90 €“/,
  );
  await shopping.decideLate('mcp__norv__announce', order('499 €'));
  expect(await announce(order('499 €'))).toBe('freigegeben — führe genau das jetzt aus.');
});

describe('login', () => {
  // The first two rows also set `call`, which fixes the precedence: the reasons for external tasks
  // and for rounds win over the one for calls.
  test.each<[TaskSetUp, RegExp]>([
    [{ flags: { external: true, call: true } }, /^Dieser Auftrag kommt von außen/],
    [{ place: 'round', flags: { call: true } }, /^In Runden/],
    [{ flags: { call: true } }, /^Aus einem Anruf/],
    [{ flags: { handBack: true } }, /^Aus einem Anruf/],
  ])('is blocked in %j', async (setUp, reason) => {
    const { engine, run } = await runningTask(setUp);
    // Returns the reason that the caller passed in, so the test can read it as the tool's answer.
    // Without a block it would be "null".
    vi.spyOn(engine.webLogins, 'login').mockImplementation(async ({ blocked }) => String(blocked));
    expect(await run.call('login', { site: 'example.com' })).toMatch(reason);
  });

  test("waits while the task's person controls the screen", async () => {
    const { engine, run, key, task, untilWaiting } = await runningTask({ place: 'member' });
    // The parts are evaluated from left to right, so the status is read only after
    // `waitForControl` has resolved and the task must be running again.
    vi.spyOn(engine.webLogins, 'login').mockImplementation(
      async ({ userId, blocked, waitForControl }) =>
        `${key.endsWith(userId)} ${blocked} ${await waitForControl()} ${task().status}`,
    );
    await takeOverScreen(engine, key);
    const login = run.call('login', { site: 'example.com' });
    await untilWaiting();
    await handBackScreen(engine, key, '');
    expect(await login).toBe('true null ok running');
  });
});

describe('pictures', () => {
  function withPictures() {
    const computers = Object.assign(new FakeComputers(), { picture: Buffer.from('jpeg') });
    const scene = agentWithTasks({ with: { computer: computers } });
    const { run } = scene.task();
    onTestFinished(() => void vi.useRealTimers());
    const files = () => readdirSync(join(scene.engine.daemonOptions.dataDir, 'screens', run.taskId));
    return { ...scene, run, files };
  }

  test('that are taken in the same millisecond get separate files', async () => {
    const { engine, store, run, files, eventsOf } = withPictures();
    // Only the clock is frozen, so all three pictures want the name `1000.jpg` while timers still
    // work. The exclusive `wx` write makes the later ones move on to "-2" and "-3".
    vi.useFakeTimers({ toFake: ['Date'], now: 1000 });
    const saved = await Promise.all(
      ['a', 'b', 'c'].map((text) => saveScreen(engine, run, Buffer.from(text), text)),
    );
    expect(saved.map((screen) => readFileSync(store.screenPath(screen!.id)!, 'utf8'))).toEqual([
      'a',
      'b',
      'c',
    ]);
    // "-" sorts before ".", which is why the plain name comes last.
    expect(files().sort()).toEqual(['1000-2.jpg', '1000-3.jpg', '1000.jpg']);
    expect(eventsOf('screen.new')).toHaveLength(3);
  });

  test('are taken after the browser call has ended, with a second attempt if the browser is busy', async () => {
    const { engine, store, run } = withPictures();
    const take = vi.spyOn(engine.computer!, 'screenshot').mockResolvedValueOnce(null);
    vi.useFakeTimers();
    let endCall = () => {};
    const ended = new Promise<void>((resolve) => {
      endCall = resolve;
    });
    screenshotLater(engine, run, 'Öffnet', ended);
    // Ten seconds are well past the delay of 1.2 seconds but below the limit of 50 seconds, so
    // only the unfinished call can be holding the picture back.
    await vi.advanceTimersByTimeAsync(10_000);
    expect(take).not.toHaveBeenCalled();
    endCall();
    await vi.advanceTimersByTimeAsync(0);
    vi.useRealTimers();
    await vi.waitUntil(() => store.screens({ taskId: run.taskId }, 10).length === 1, 30_000);
    expect(take).toHaveBeenCalledTimes(2);
  });

  test('beyond 300 are removed, except those of questions', async () => {
    const { engine, store, run } = withPictures();
    const question = await screenFor(engine, run, {});
    const oldest = (await saveScreen(engine, run, Buffer.from('x'), 'Klickt'))!;
    const oldestPath = store.screenPath(oldest.id)!;
    // Together with `oldest` these make exactly 300 rows, so the next picture exceeds the limit by
    // one. Their files need not exist, because none of these rows is removed.
    for (let more = 0; more < 299; more++)
      store.addScreen({ taskId: run.taskId, agentId: run.agentId, title: 'Klickt', path: '/nonexistent' });
    screenshotLater(engine, run, 'Öffnet');
    await vi.waitUntil(() => !store.screenPath(oldest.id), 30_000);
    // Can be checked without waiting, because `addScreenshot` deletes the file before the row.
    expect(existsSync(oldestPath)).toBe(false);
    expect(existsSync(store.screenPath(question!)!)).toBe(true);
    // 300 pictures of the timeline plus the one of the question, which does not count towards the
    // limit.
    expect(store.screens({ taskId: run.taskId }, 1000)).toHaveLength(301);
  });

  test('that cannot be stored leave no file and cause no error', async () => {
    const { engine, store, run, files } = withPictures();
    const addScreen = vi.spyOn(store, 'addScreen').mockImplementation(() => {
      // Passes the `instanceof` check in `screenshotLater` without running the constructor of the
      // error.
      throw Object.create(StorageError.prototype);
    });
    screenshotLater(engine, run, 'Klickt');
    // The order of the conditions matters: `files` throws while the folder is missing, and
    // `writePicture` has created it by the time `addScreen` is called.
    await vi.waitUntil(() => addScreen.mock.calls.length > 0 && files().length === 0, 30_000);
  });
});
