/*
 * Takes tasks from creation up to the point where a harness would start, and checks what remains
 * when that does not happen: the task's status and hint, the chat's messages, the run records and
 * the released computer. A table covers one failed start per row with a shared test body. The
 * single tests after it cover starts that succeed late, change while they are under way or queue
 * behind others. They follow one pattern: change the scene first, then create the task, then wait
 * for `idle()` or for a harness by its index, because creating a task already sets its run going.
 */
import { existsSync, mkdirSync, readdirSync, renameSync, symlinkSync, writeFileSync } from 'node:fs';
import { dirname, join } from 'node:path';
import type { Task } from '@norv/shared/records/task';
import { OWNER_ID } from '@norv/shared/team/people';
import { describe, expect, onTestFinished, test, vi } from 'vitest';
import { actingAs } from '#base/acting-person.ts';
import { testDevice, testProject } from '#db/store/testing.ts';
import { DONE } from '#engine/turn/testing.ts';
import { updateBudgetSettings } from '#services/budget/settings.ts';
import { WAITING_FOR_BUDGET } from '#services/budget/texts.ts';
import { noteDocker } from '#services/node/lent-machines.ts';
import { RUN_DIR_TAMPERED } from '../folders.ts';
import { GO_ON_WHERE_CUT_OFF } from '../prompts.ts';
import { type SceneAgent, taskScene } from './testing.ts';

type Scene = ReturnType<typeof taskScene>;

/**
 * Replaces the whole list of disabled harnesses and keeps the other settings as they are at this
 * moment. The real settings are read before the spy is set, so later changes to them do not show.
 * A second call replaces the list of the first and does not add to it.
 */
const switchOff = ({ engine }: Scene, ...disabled: string[]) => {
  const { harnessOrder } = engine;
  const settings = harnessOrder.settings();
  vi.spyOn(harnessOrder, 'settings').mockReturnValue({
    ...settings,
    disabled: disabled as typeof settings.disabled,
  });
};
/**
 * Returns the spy, so that a test can lift the limit again with `mockRestore()`. As a row's
 * `arrange`, its result is not a string, so the task is created in the scene's own chat.
 */
const exhaustLimit = ({ engine }: Scene) => vi.spyOn(engine, 'norvRemaining').mockReturnValue(0);

/** Returns a chat in a project whose folder lies on a device. */
function deviceChat({ engine, store, agent }: Scene): string {
  // The chat line about waiting for the folder contains this name, so the row that expects
  // "MacBook" depends on it.
  engine.projects.deviceName = () => 'MacBook';
  const projectId = testProject(store, 'prj_a', { location: 'external', deviceId: 'dev_mac' });
  return store.newChat(agent.id, projectId, 'usr_owner').id;
}

/**
 * One row of the table. What a row leaves out is checked too: without `line` the chat must stay
 * without text, and without `run` no run record may exist.
 */
interface Obstacle {
  name: string;
  agent?: SceneAgent;
  external?: boolean;
  /** Prepares the obstacle. May return the chat in which the task is created. */
  arrange(scene: Scene): unknown;
  /**
   * Compared as a subset, so fields that are not named are not checked. The status also steers the
   * test: `waiting` makes it resume the task once more, and `blocked` makes it expect a report of
   * the task's end.
   */
  task: Partial<Task>;
  line?: RegExp;
  /**
   * The complete run record as the scene returns it, not a subset. Give it for obstacles that
   * appear after the run has been recorded, such as a refused computer.
   */
  run?: object;
}

/**
 * Rows whose name says "comes before" arrange two obstacles at once. The expected status and text
 * show which of them is checked first, so changing the order of the checks makes these rows fail.
 */
const OBSTACLES: Obstacle[] = [
  {
    name: "a mission's hold comes before a missing harness",
    arrange: (scene) => {
      switchOff(scene, 'claude', 'codex', 'grok');
      scene.engine.missions.holdStart = () => ({ hint: 'Vorhaben wartet.', waitsFor: 'mission' });
    },
    task: { status: 'paused', hint: 'Vorhaben wartet.', waitsFor: 'mission' },
  },
  {
    name: 'no harness',
    arrange: (scene) => switchOff(scene, 'claude', 'codex', 'grok'),
    task: {
      status: 'blocked',
      hint: expect.stringMatching(/^Claude ist abgeschaltet\. .+ Danach „Fortsetzen“\.$/),
    },
    line: /^„Hotels“ kann nicht starten: Claude ist abgeschaltet\./,
  },
  {
    name: 'an external task without Claude',
    agent: { harness: 'codex' },
    external: true,
    // Switches off Claude alone, although the agent itself uses Codex. The task is blocked all the
    // same, because a run from outside depends on Claude for its approvals.
    arrange: (scene) => switchOff(scene, 'claude'),
    task: {
      status: 'blocked',
      hint: expect.stringMatching(/Freigaben \(Claude ist abgeschaltet\)\. Danach/),
    },
    line: /^„Hotels“ kann nicht starten: Läufe von außen/,
  },
  {
    name: 'a missing Mac comes before the limit',
    agent: { location: 'mac' },
    // The exhausted limit alone would give `blocked`, as the next row shows. Expecting `waiting`
    // therefore proves that the missing Mac is noticed first.
    arrange(scene) {
      exhaustLimit(scene);
      noteDocker(scene.store, testDevice(scene.store, 'dev_mac'), true);
    },
    task: { status: 'waiting', step: 'wartet auf deinen Mac' },
    line: /^Ich lege mit „Hotels“ los, sobald dein Mac verbunden ist \(wach und mit offener Norvd-App\)\.$/,
  },
  {
    name: 'the limit',
    arrange: exhaustLimit,
    task: {
      status: 'blocked',
      hint: expect.stringMatching(
        /^Die Kostengrenze für \p{L}+ ist erreicht\. Erhöhe sie\. Danach oder ab \p{L}+ geht es mit „Fortsetzen“ weiter\.$/u,
      ),
    },
    line: /^„Hotels“ startet nicht: Die Kostengrenze für /,
  },
  {
    name: "a project's own folder that is missing, which must stay missing",
    arrange: ({ engine, store, agent }) => {
      const path = join(engine.daemonOptions.dataDir, 'moved');
      // Registered here because the shared test body does not know the path. It runs after the
      // test and fails if the start has created the missing folder, which would hide from people
      // that their folder was moved.
      onTestFinished(() => expect(existsSync(path)).toBe(false));
      return store.newChat(agent.id, testProject(store, 'prj_a', { location: 'external', path }), 'usr_owner')
        .id;
    },
    task: {
      status: 'blocked',
      hint: expect.stringMatching(/^Ordner fehlt: .+moved\. .+ Danach „Fortsetzen“\.$/),
    },
    line: /^„Hotels“ kann nicht starten: Ordner fehlt: /,
  },
  {
    name: 'a blocked mirror',
    arrange: (scene) => {
      scene.engine.mirror.beforeRun = async () => ({ block: 'Abgleich gescheitert.' });
      return deviceChat(scene);
    },
    task: { status: 'blocked', hint: 'Abgleich gescheitert. Danach „Fortsetzen“.', step: null },
    line: /^„Hotels“ kann nicht starten: Abgleich gescheitert\. Danach „Fortsetzen“\.$/,
  },
  {
    name: 'a folder that was never mirrored',
    arrange: (scene) => {
      scene.engine.mirror.beforeRun = async () => ({ wait: true });
      return deviceChat(scene);
    },
    task: { status: 'waiting', step: 'wartet auf den Ordner auf deinem Mac' },
    line: /sobald MacBook verbunden ist/,
  },
  {
    name: 'a refused computer',
    arrange: ({ computers }) => computers.refuse('Ordner verweigert.'),
    task: { status: 'blocked', hint: 'Ordner verweigert.', step: null },
    line: /^„Hotels“ startet nicht: Ordner verweigert\.$/,
    run: { status: 'error', error: 'Ordner verweigert.' },
  },
  {
    name: 'a new project whose folder the computer shows only after its other work',
    // The computer is already in use with its old folders, and the project is new. This is found
    // after the run was recorded, so the row expects a run record, unlike the row with the missing
    // folder.
    arrange: ({ computers, engine, store, agent }) => {
      computers.hasOldFolders = true;
      vi.spyOn(engine, 'claudeLocation').mockReturnValue({ location: 'container', reason: null });
      return store.newChat(agent.id, testProject(store, 'prj_a'), 'usr_owner').id;
    },
    task: {
      status: 'blocked',
      hint: expect.stringMatching(/^Der Computer von .+ zeigt .+ Danach „Fortsetzen“\.$/),
    },
    line: /^„Hotels“ kann nicht starten: Der Computer von Ada zeigt /,
    run: { status: 'error', error: expect.stringMatching(/^Der Computer von /) },
  },
  {
    name: 'an exception',
    arrange: ({ computers }) => {
      // `failedStart` logs the exception, and the spy keeps the expected error out of the test's
      // output.
      vi.spyOn(console, 'error').mockImplementation(() => {});
      // Throws in the middle of the start instead of returning an early end. The shared checks
      // then show that `runAttempt` releases the computer on this path too.
      computers.cdpUrl = () => {
        throw new Error('kaputt');
      };
    },
    task: { status: 'blocked', hint: 'Fehler: kaputt', step: null },
    line: /^„Hotels“ ist hängen geblieben: kaputt$/,
    run: { status: 'error', error: 'kaputt' },
  },
];

test.each(OBSTACLES)('a run does not start: $name', async ({ agent, external, arrange, task, line, run }) => {
  const scene = taskScene(agent);
  const { engine, store } = scene;
  const arranged = arrange(scene);
  // A row that needs a special project returns its chat's id. Other results, such as a spy or
  // undefined, mean the scene's own chat.
  const chatId = typeof arranged === 'string' ? arranged : scene.chat.id;
  const id = scene.create({ external }, chatId);
  await engine.tasks.idle();
  if (task.status === 'waiting') {
    // Another start must not announce the same wait again.
    engine.tasks.resume(id);
    // The messages are compared after this second attempt, so a repeated announcement would appear
    // as a second line and fail the test.
    await engine.tasks.idle();
  }

  expect(store.task(id)).toMatchObject(task);
  // Messages with null or empty text are dropped, because `flatMap` flattens the empty array away:
  // the texts "a" and null become ["a"].
  expect(store.messages(chatId).flatMap(({ text }) => text || [])).toEqual(
    line ? [expect.stringMatching(line)] : [],
  );
  expect(scene.runs(id)).toEqual(run ? [run] : []);
  expect(scene.harnesses).toEqual([]);
  // `work` reports an end for `done`, `blocked` and `cancelled`. A task that is paused or waiting
  // has not ended, so nothing may be reported for it.
  expect(scene.ended).toEqual(task.status === 'blocked' ? [`blocked ${id}`] : []);
  expect(scene.computers.inUse(scene.agent.id)).toBe(0);
  expect(store.agent(scene.agent.id)?.status).not.toBe('working');
});

// The agent's location is the Mac, and none is connected. In the table this leads to waiting, but
// here the project's folder exists on the daemon's machine, so the harness must start.
test("a run in a project on the daemon's own machine does not wait for the Mac", async () => {
  const scene = taskScene({ location: 'mac' });
  const { store, agent } = scene;
  const path = join(scene.engine.daemonOptions.dataDir, 'app');
  mkdirSync(join(path, '.norv'), { recursive: true });
  const projectId = testProject(store, 'prj_a', { location: 'external', path });
  scene.create({}, store.newChat(agent.id, projectId, 'usr_owner').id);
  await scene.harness(0);
  expect(scene.computers.log).toContain(`pin ${agent.id}`);
});

test("a run whose project's own folder disappears begins anew, and people read why it cannot", async () => {
  const scene = taskScene();
  const { engine, store, agent } = scene;
  const path = join(engine.daemonOptions.dataDir, 'app');
  mkdirSync(join(path, '.norv'), { recursive: true });
  const chatId = store.newChat(
    agent.id,
    testProject(store, 'prj_a', { location: 'external', path }),
    'usr_owner',
  ).id;
  const id = scene.create({}, chatId);
  const harness = await scene.harness(0);
  // The folder is moved while the harness is running, and `sync` is what notices it. The running
  // harness is cancelled, and the new attempt then meets the missing folder as an obstacle.
  renameSync(path, `${path}-moved`);
  engine.projects.sync({ commitAs: null });
  await engine.tasks.idle();
  expect(harness.wasCancelled).toBe(true);
  expect(store.task(id)).toMatchObject({ status: 'blocked', hint: expect.stringMatching(/^Ordner fehlt: /) });
  expect(store.messages(chatId).at(-1)?.text).toMatch(/^„Hotels“ kann nicht starten: Ordner fehlt: /);
  // One entry proves that the cancelled first attempt did not report an end of its own.
  expect(scene.ended).toEqual([`blocked ${id}`]);
  await engine.ownFolders.idle();
});

test('a run waits until the running computers are adopted before it chooses where to run', async () => {
  const scene = taskScene();
  const { computers } = scene;
  computers.available = false;
  // `available` becomes true before `ready` resolves for those who await it. A run that chose its
  // place without awaiting `ready` would find no computer, and its context would have no browser.
  computers.ready = new Promise((resolve) => setTimeout(resolve, 20)).then(() => {
    computers.available = true;
  });
  const id = scene.create();
  await scene.harness(0);
  expect(scene.engine.tasks.state.active.get(id)?.context.browser).toBe(true);
});

test('messages written at the cost limit reach the harness once and with their day, even after a restart', async () => {
  const scene = taskScene();
  const { engine } = scene;
  const limit = exhaustLimit(scene);
  const id = scene.create();
  // The clock stands still at the moment of writing and is later moved from 31 January to 3
  // February, which gives the "3 Tage alt" in the expected prompt.
  const now = vi.spyOn(engine, 'now').mockReturnValue(new Date('2031-01-31T16:30:00+01:00'));
  scene.write(id, 'Ab morgen in Hotel B');
  await engine.tasks.idle();
  now.mockReturnValue(new Date('2031-02-03T16:30:00+01:00'));
  scene.restart();
  // The limit has to be lifted before `resume`, or the new attempt would be blocked again.
  limit.mockRestore();
  engine.tasks.resume(id);

  const harness = await scene.harness(0);
  expect(harness.input.prompt.split('\n\n---\n\n')).toEqual([
    'Leg los.\n\nKontext aus dem Chat mit dem Nutzer:\nNutzer: in Wien',
    'Nachricht des Nutzers im Auftrag (kam, während du gewartet hast):\nDiese Nachricht ist vom 31.01.31, 16:30, also 3 Tage alt. Ist sie überholt, frag nach, statt sie auszuführen.\nAb morgen in Hotel B',
    GO_ON_WHERE_CUT_OFF,
  ]);
  harness.end(DONE);
  scene.write(id, 'Danke');
  // The second run receives the new message alone, which proves that the earlier prompts were
  // removed once the first harness had read them.
  expect((await scene.harness(1)).input.prompt).toBe('Danke');
});

describe('links and files that replace the run folder', () => {
  test.each(['link', 'file'])(
    'stop the run before it creates anything, if a %s is above the folder',
    async (kind) => {
      const scene = taskScene();
      const { engine, agent } = scene;
      const [elsewhere, work] = [
        join(engine.daemonOptions.dataDir, 'elsewhere'),
        engine.config.keyWorkDir(agent.id),
      ];
      for (const folder of [elsewhere, work]) mkdirSync(folder, { recursive: true });
      // Replaces the parent of the run folder, not the run folder itself. With the link, creating
      // the run folder would write into `elsewhere`, which is why that folder must still be empty
      // at the end.
      if (kind === 'link') symlinkSync(elsewhere, join(work, 'tasks'));
      else writeFileSync(join(work, 'tasks'), '');
      const id = scene.create();
      await engine.tasks.idle();
      expect(scene.store.task(id)).toMatchObject({ status: 'blocked', hint: RUN_DIR_TAMPERED });
      expect([readdirSync(elsewhere), scene.runs(id), scene.lines()]).toEqual([[], [], []]);
    },
  );

  test('stop the run if they are created while the computer starts', async () => {
    const scene = taskScene();
    const { engine, computers } = scene;
    const open = computers.hold();
    const id = scene.create();
    // Waits until the computer's start has begun and is being held. By then the first check of the
    // folder has passed, so the swap below can be noticed only by a later check.
    await expect.poll(() => computers.log).toHaveLength(1);
    const runDir = engine.tasks.folder(scene.agent.id, id);
    expect(existsSync(join(runDir, 'outputs'))).toBe(true);
    renameSync(runDir, join(dirname(runDir), 'moved'));
    // The relative target is resolved from the link's own folder, so the path still leads to the
    // same content. Checking merely that the folder exists would not notice the change.
    symlinkSync('moved', runDir);
    open();
    await engine.tasks.idle();
    // Unlike in the test above, a run record exists, because the run had already got as far as
    // starting its computer.
    expect(scene.runs(id)).toEqual([{ status: 'error', error: RUN_DIR_TAMPERED }]);
    expect([scene.harnesses.length, computers.inUse(scene.agent.id)]).toEqual([0, 0]);
  });
});

describe('external tasks', () => {
  test('use the outside computer one after the other, and a waiting task that is cancelled never starts', async () => {
    const scene = taskScene();
    const { engine, store, agent } = scene;
    const { tasks } = engine;
    const mounted = () => tasks.outsideRunDirs(`${agent.id}.outside`);
    // A run reads its output folder before it queues for the computer. Wait for each one, because the order would vary.
    const joinLine = async () => {
      const id = scene.create({ external: true });
      await expect.poll(() => store.task(id)?.step).toBe('wartet auf laufenden Auftrag von außen');
      return id;
    };
    const first = scene.create({ external: true });
    const harness = await scene.harness(0);
    const second = await joinLine();
    const third = await joinLine();
    expect(mounted()).toEqual([tasks.folder(agent.id, first)]);

    tasks.cancel(second);
    await expect.poll(() => scene.ended).toEqual([`cancelled ${second}`]);
    // The waiting task already has a run record, so its cancellation must close that record
    // although no harness was started.
    expect(scene.runs(second)).toEqual([{ status: 'cancelled', error: 'Von dir abgebrochen.' }]);
    expect(scene.harnesses).toHaveLength(1);

    harness.end(DONE);
    expect((await scene.harness(1)).input.cwd).toBe(tasks.folder(agent.id, third));
    expect(mounted()).toEqual([tasks.folder(agent.id, third)]);
    expect(store.steps(third).filter(({ summary }) => summary.startsWith('Wartet auf'))).toHaveLength(1);
  });

  test('block the next one until the computer has started, even if they are paused meanwhile', async () => {
    const scene = taskScene();
    const { engine, computers } = scene;
    const open = computers.hold();
    const first = scene.create({ external: true });
    await expect.poll(() => scene.store.task(first)?.step).toBe('Computer startet…');
    const second = scene.create({ external: true });
    await expect.poll(() => scene.store.task(second)?.step).toBe('wartet auf laufenden Auftrag von außen');
    expect(engine.tasks.pause(first).status).toBe('paused');
    // Gives pending callbacks a turn. If the pause had let the second task go ahead, the log would
    // now have a second entry.
    await new Promise((resolve) => setImmediate(resolve));
    expect(computers.log).toHaveLength(1);
    open();
    // The paused run stops after its computer has started and never gets a harness, so the first
    // harness belongs to the second task.
    expect((await scene.harness(0)).input.cwd).toContain(second);
  });

  test('wait for a share of the budget, and then start once with all messages written meanwhile', async () => {
    const scene = taskScene();
    const { engine, store } = scene;
    updateBudgetSettings(store, { enabled: true, monthlyEur: 1.5 });
    // Takes the share that this small budget has room for, so the task has to wait until `release`
    // gives it back.
    engine.externalBudget.reserve('other');
    const id = scene.create({ external: true });
    scene.write(id, 'Hotel B');
    await engine.tasks.idle();
    expect(store.task(id)).toMatchObject({ status: 'waiting', step: WAITING_FOR_BUDGET });

    engine.externalBudget.release('other');
    const harness = await scene.harness(0);
    // A dot does not match a line break, so the message must follow directly after its heading,
    // without a note about its age.
    expect(harness.input.prompt).toMatch(/in Wien\n\n---\n\n.+auf deinen Anteil gewartet hast\):\nHotel B$/);
    expect(engine.externalBudget.held).toBe(1);
    harness.end(DONE);
    await engine.tasks.idle();
    // Waiting for the share leaves no run record of its own, and the finished run has returned its
    // share.
    expect([scene.runs(id).length, engine.externalBudget.held]).toEqual([1, 0]);
  });
});

test('a message that waited for a connection reaches the harness with its age', async () => {
  const scene = taskScene();
  const id = scene.create();
  (await scene.harness(0)).end(DONE);
  await scene.engine.tasks.idle();
  vi.spyOn(scene.engine, 'now').mockImplementation(() => new Date());
  // 40 * 60,000 ms is 40 minutes. The message is written now but counts from the time it was
  // wanted, and the prompt states that age.
  const wish = { id: 'w1', wanted: Date.now() - 40 * 60_000 };
  await actingAs(OWNER_ID, wish, () => scene.write(id, 'Nimm Hotel B'));
  expect((await scene.harness(1)).input.prompt).toMatch(/also 40 Minuten alt\. .*\nNimm Hotel B$/);
});
