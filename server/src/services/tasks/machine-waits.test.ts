/*
 * Checks when a task whose run loses the laptop it works on waits for that laptop, and when it
 * goes on at the server or on another machine. `laptopScene` extends the task scene with a pretend
 * connection, which the tests open, settle and close by hand. A typical test closes the laptop
 * first, then ends the harness with `LOST`, and waits for `idle` before it reads the stored
 * status. Time moves only through `tick`, which also runs the heartbeat that picks up waiting
 * tasks. The first words of the next prompt then tell where the run goes on.
 */
import { setImmediate } from 'node:timers/promises';
import { OWNER_ID } from '@norv/shared/team/people';
import { expect, test, vi } from 'vitest';
import { testDevice } from '#db/store/testing.ts';
import { DONE } from '#engine/turn/testing.ts';
import { runBegins, runReturned } from '#services/node/hub/run-files.ts';
import { noteDocker } from '#services/node/lent-machines.ts';
import { ANNOUNCE_TOOL } from './browser-answers.ts';
import { answerQuestion } from './cards/decide.ts';
import { type SceneAgent, taskScene } from './run/testing.ts';
import type { RunContext } from './state.ts';
import { reportResultTool } from './tools/result.ts';

const LOST = {
  type: 'error',
  message: 'CLI konnte nicht gestartet werden: Mac-Verbindung getrennt',
} as const;
/**
 * Compared with `toMatchObject`, so other fields of the task may differ. The null hint is part of
 * the check: a wait for the laptop leaves no hint on the task.
 */
const WAITS = { status: 'waiting', step: 'wartet auf deinen Mac', waitsFor: 'mac', hint: null };

/** Calls the run's tool for results. */
const deliverResult = (engine: ReturnType<typeof taskScene>['engine'], run: RunContext) =>
  reportResultTool(engine, run).handler(
    { title: 'Hotels', content: 'Drei in Wien' },
    { signal: new AbortController().signal },
  );

/** An agent whose computer is on the owner's laptop while that is connected. */
function laptopScene(values?: SceneAgent) {
  const scene = taskScene(values);
  const { agent, clock, computers, engine, store } = scene;
  // Only agents at the default `server` are changed. A scene created with `location: 'mac'` keeps
  // that value, which the tests for “only Mac” need.
  store.db.prepare("UPDATE agents SET location = 'auto' WHERE location = 'server'").run();
  // The device is on record with Docker before it is ever opened, so its owner counts as a person
  // with such a machine even in a test that never calls `opens`.
  noteDocker(store, testDevice(store, 'dev_mac'), true);
  type Node = { closed: boolean; isSettled: boolean; ifAsleep(callback: () => void): void };
  let node: Node | null = null;
  // Callbacks that wait to hear that the laptop was already asleep. They run only if `closes` is
  // told so, and are dropped otherwise.
  let foundAsleep: (() => void)[] = [];
  return {
    ...scene,
    // With `isSettled` false the laptop is connected, but waiting tasks may not use it yet. Each
    // call builds a new connection and a new `hello` with Docker on, so an earlier `docker(false)`
    // does not outlast a reopening.
    opens(isSettled = true, deviceId = 'dev_mac', name = 'MacBook') {
      const opened: Node = {
        closed: false,
        isSettled,
        // Looks at `opened`, not at `node`: a callback belongs to the connection on which it was
        // registered, even if another one has been opened since. On a closed connection it runs at
        // once.
        ifAsleep(callback) {
          if (opened.closed) callback();
          else foundAsleep.push(callback);
        },
      };
      node = opened;
      const hello = { name, docker: true, modelCalls: true };
      // `Object.assign` extends and returns the same object, so a later change of `closed` or
      // `isSettled` through `node` is also seen by whoever took the connection from
      // `computers.nodes`.
      computers.nodes.push(Object.assign(node, { deviceId, hello }) as never);
      computers.onNodes.set(agent.id, name);
    },
    /** Docker ends or starts again while the laptop stays connected. */
    docker(isRunning: boolean) {
      computers.nodes.at(-1)!.hello.docker = isRunning;
    },
    /** The laptop is lost now. With `sleptAlready`, nothing has arrived from it for a while. */
    closes({ sleptAlready = false } = {}) {
      // `node` keeps pointing to the closed connection. That is why `harness` tests `closed` as
      // well as null before it records files on the laptop.
      if (node) node.closed = true;
      if (sleptAlready) for (const callback of foundAsleep) callback();
      foundAsleep = [];
      computers.nodes.pop();
      computers.onNodes.clear();
    },
    settles() {
      if (node) node.isSettled = true;
    },
    tick(minutes: number) {
      // The clock jumps in one step and the heartbeat beats once, however many minutes pass:
      // `tick(60)` is one beat an hour later, not sixty beats.
      clock.now = new Date(clock.now.getTime() + minutes * 60_000);
      engine.heartbeat.tick();
    },
    /** Waits until the run has started. From then on it has files on the laptop, if that is open. */
    async harness(index: number) {
      const harness = await scene.harness(index);
      // Takes the first running run that the database returns, so a scene should have just one
      // under way when this is called.
      const run = store.db.prepare("SELECT id FROM runs WHERE status = 'running'").pluck().get();
      if (node && !node.closed) runBegins(store, 'dev_mac', String(run), []);
      return harness;
    },
    /** Creates a task whose first run loses the laptop, and returns its id. */
    async losesLaptop() {
      this.opens();
      const id = scene.create();
      const harness = await this.harness(0);
      this.closes();
      harness.end(LOST);
      await engine.tasks.idle();
      return id;
    },
    /** The text with which a run that goes on begins. */
    async goesOn(run: number) {
      // The prompt is split at blank lines and its last paragraph returned, so the tests can match
      // the beginning of that text whatever stands before it.
      return (await scene.harness(run)).input.prompt.split('\n\n').at(-1);
    },
  };
}

test('a run that loses its laptop again and again goes on by itself, without a line in the chat', async () => {
  const { store, engine, ...scene } = laptopScene();
  scene.opens();
  const id = scene.create();
  for (let run = 0; run < 3; run++) {
    const harness = await scene.harness(run);
    scene.closes();
    harness.end({ type: 'text', delta: '' }, LOST);
    await engine.tasks.idle();
    expect(store.task(id)).toMatchObject(WAITS);
    // Back, but not settled: the beat that follows must start nothing. In the first round there is
    // still one harness after it, and the second starts only after `settles` and another beat.
    scene.opens(false);
    scene.tick(1);
    await engine.tasks.idle();
    expect(scene.harnesses).toHaveLength(run + 1);
    scene.settles();
    scene.tick(1);
    expect(await scene.goesOn(run + 1)).toMatch(/^Die Verbindung zu MacBook war unterbrochen/);
  }
  expect([scene.lines(), scene.ended]).toEqual([[], []]);
  expect(store.task(id)).toMatchObject({ status: 'running', step: null, waitsFor: null });
});

test('a run goes on on its laptop, although its agent has answered on the server meanwhile', async () => {
  const { agent, computers, store, engine, ...scene } = laptopScene();
  const id = await scene.losesLaptop();
  // Holds the agent's computer as an answer in a chat would, until `answered` is called. Clearing
  // `onNodes` below leaves the laptop connected while the agent's computer counts as being on the
  // server, so the task has to wait for the release.
  const answered = computers.use(agent.id);
  scene.opens();
  computers.onNodes.clear();
  scene.tick(1);
  await engine.tasks.idle();
  expect(store.task(id)).toMatchObject(WAITS);
  answered();
  scene.tick(1);
  expect(await scene.goesOn(1)).toMatch(/^Die Verbindung zu MacBook war unterbrochen/);
  expect(computers.onNode(agent.id)).toBe('MacBook');
});

test('a run whose laptop loses Docker waits for it, also after the laptop has restarted', async () => {
  const { store, engine, ...scene } = laptopScene();
  scene.opens();
  const id = scene.create();
  const harness = await scene.harness(0);
  scene.docker(false);
  // This message says nothing of a lost connection, and the laptop is still connected. The wait
  // can therefore only be explained by Docker being off.
  harness.end({ type: 'error', message: 'CLI beendet (Code 137) ohne Ergebnis.' });
  await engine.tasks.idle();
  expect(store.task(id)).toMatchObject(WAITS);
  scene.closes();
  scene.opens();
  // Needed again, because `opens` has just reported Docker as running.
  scene.docker(false);
  scene.tick(1);
  await engine.tasks.idle();
  expect(store.task(id)).toMatchObject(WAITS);
  scene.docker(true);
  scene.tick(1);
  expect(await scene.goesOn(1)).toMatch(/^Die Verbindung zu MacBook war unterbrochen/);
  expect(scene.lines()).toEqual([]);
});

test.each([
  ['auto', {}, { status: 'running' }],
  ['mac', { location: 'mac' }, WAITS],
] as const)(
  'with its files back and its laptop closed, a task of an agent for “%s” goes on or waits',
  async (_, values, expected) => {
    const { store, engine, ...scene } = laptopScene(values);
    scene.opens();
    const id = scene.create();
    const harness = await scene.harness(0);
    harness.end(DONE);
    await engine.tasks.idle();
    // Marks the files of each run as returned from the laptop. The run id is the fourth part of
    // the key: `node:run:dev_mac:abc` gives `abc`. With nothing left there, an `auto` agent may go
    // on elsewhere, while one for the Mac still waits.
    for (const key of store.heartbeatKeys('node:run:dev_mac:'))
      runReturned(store, 'dev_mac', key.split(':')[3]!);
    scene.closes();
    engine.tasks.start(id, 'Die Mail ist freigegeben.');
    await vi.waitFor(() => expect(store.task(id)).toMatchObject(expected));
  },
);

test.each([
  { time: 'before its files are here', expected: WAITS },
  { time: 'before its person has decided', expected: { status: 'running' } },
  { time: 'a minute before its person has decided', expected: { status: 'running' } },
  { time: 'after its person has decided', expected: WAITS },
])('a task with a card whose laptop closes $time: $expected.status', async ({ time, expected }) => {
  const { computers, store, engine, ...scene } = laptopScene();
  scene.opens();
  const id = scene.create();
  const harness = await scene.harness(0);
  const card = scene.ask(id);
  const ended = new AbortController();
  const answer = engine.tasks.humanWait(engine.tasks.state.active.get(id)!.context, card.id, ended.signal);
  const decide = () => answerQuestion(engine, card.id, 'Das in Wien');
  // A closed laptop still counts as connected for more than a minute.
  const sleptAlready = time === 'a minute before its person has decided';
  // If the laptop slept already, the decision is made while it still looks connected, but `closes`
  // then reveals that it was gone before. The task may go on at the server, as if the decision had
  // come after the loss.
  const isDecided = sleptAlready || time === 'after its person has decided';
  // Gives the files time to arrive once the run waits for the person. The first case skips this,
  // so the laptop still has the newest state and the task must wait for it.
  if (time !== 'before its files are here') await setImmediate();
  if (isDecided) {
    decide();
    await answer;
  }
  scene.closes({ sleptAlready });
  // The end of the call arrives a moment after the end of the connection.
  await setImmediate();
  ended.abort();
  harness.end(LOST);
  await engine.tasks.idle();
  if (!isDecided) decide();
  scene.tick(1);
  await vi.waitFor(() => expect(store.task(id)).toMatchObject(expected));
});

test('an order that is approved with the laptop closed waits for the browser that has the cart', async () => {
  const { store, engine, ...scene } = laptopScene();
  scene.opens();
  const id = scene.create();
  const harness = await scene.harness(0);
  const order = { effect: 'money', title: 'Drucker kaufen', wording: 'Drucker für 199 €' };
  const ended = new AbortController();
  const run = engine.tasks.state.active.get(id)!.context;
  // Not awaited, because the call is held until the card is decided or the signal aborts. Awaiting
  // it here would block the test before it could close the laptop.
  void engine.tasks.check(run, ANNOUNCE_TOOL, order, ended.signal);
  const card = await vi.waitUntil(() => store.openCards(OWNER_ID, 'approval')[0]);
  await setImmediate();
  scene.closes();
  ended.abort();
  harness.end(LOST);
  await engine.tasks.idle();
  engine.tasks.decideApproval(card.id, { decision: 'approve' }, { kind: 'human', userId: OWNER_ID });
  await vi.waitFor(() => expect(store.task(id)).toMatchObject(WAITS));
  scene.opens();
  scene.tick(1);
  await scene.harness(1);
  expect(scene.harnesses[1]!.input.prompt).toContain('Drucker für 199 €');
});

test.each([
  { after: 'its result', tools: [], expected: { status: 'running' } },
  { after: 'its result, but before its files are here', tools: [], syncFails: true, expected: WAITS },
  { after: 'further work', tools: ['Write'], expected: WAITS },
])('a message to a task whose laptop closed right after $after: $expected.status', async (scenario) => {
  const { store, engine, computers, ...scene } = laptopScene();
  if (scenario.syncFails) vi.spyOn(computers, 'syncFiles').mockResolvedValue(false);
  scene.opens();
  const id = scene.create();
  const harness = await scene.harness(0);
  await deliverResult(engine, engine.tasks.state.active.get(id)!.context);
  // A tool call after the result means that the run may have changed files since they were
  // fetched, so a later message has to wait for the laptop. Without one, the fetched files are
  // enough.
  for (const name of scenario.tools) harness.send({ type: 'tool', name, input: {} });
  await setImmediate();
  scene.closes();
  harness.end(LOST);
  await engine.tasks.idle();
  expect(store.task(id)).toMatchObject({ status: 'done' });
  scene.write(id, 'Bitte noch die Preise dazu.');
  await vi.waitFor(() => expect(store.task(id)).toMatchObject(scenario.expected));
});

test('a night with a closed lid and a restart of the daemon is told once, and ends by itself', async () => {
  const scene = laptopScene();
  const { store, engine } = scene;
  store.db.prepare("UPDATE agents SET location = 'auto'").run();
  scene.opens();
  const id = scene.create();
  await scene.harness(0);
  scene.closes();
  scene.restart();
  await scene.engine.tasks.idle();
  expect(store.task(id)).toMatchObject(WAITS);
  store.db.prepare("UPDATE tasks SET updated = '2026-09-23T10:00:00Z'").run();
  // Three beats an hour apart, yet one line in the chat: a long wait is announced once and not
  // repeated.
  for (let hour = 0; hour < 3; hour++) scene.tick(60);
  expect(scene.lines()).toEqual([
    'agent: Ich mache mit „Hotels“ weiter, sobald MacBook verbunden ist (wach und mit offener Norvd-App) und Docker dort läuft. Eilt es, öffne den Auftrag und klick auf „Auf dem Server weiter“.',
  ]);
  scene.opens();
  engine.tasks.resumeWaitingForMachines();
  (await scene.harness(0)).end(DONE);
  await engine.tasks.idle();
  expect(scene.lines().filter((line) => line.includes('verbunden ist'))).toHaveLength(1);
});

type Scene = ReturnType<typeof laptopScene>;
test.each([
  [
    'its laptop is revoked',
    ({ engine }: Scene) => engine.devices.revoked('dev_mac'),
    [expect.stringMatching(/^system: MacBook gehört nicht mehr dazu\./)],
  ],
  [
    'its person does not want to wait',
    ({ engine, store }: Scene) => engine.tasks.resume(store.tasks(null)[0]!.id),
    [],
  ],
  [
    'its agent works on the server from now on',
    ({ engine, store }: Scene) => {
      // The heartbeat is called directly, so the changed workplace alone lets the task go on,
      // without any time passing.
      store.db.prepare("UPDATE agents SET location = 'server'").run();
      engine.heartbeat.tick();
    },
    [],
  ],
] as const)('a waiting task goes on on the server when %s', async (_, change, lines) => {
  const scene = laptopScene();
  await scene.losesLaptop();
  change(scene);
  expect(await scene.goesOn(1)).toMatch(/^Du arbeitest jetzt auf dem Server weiter/);
  expect(scene.lines()).toEqual(lines);
});

test('a task that its person moves to the server stays there, although the laptop has just come back', async () => {
  const { agent, computers, engine, ...scene } = laptopScene();
  const id = await scene.losesLaptop();
  // The laptop is connected again but not settled when the person resumes the task. Their choice
  // of the server has to win, so the agent's computer must not be on a node afterwards.
  scene.opens(false);
  engine.tasks.resume(id);
  expect(await scene.goesOn(1)).toMatch(/^Du arbeitest jetzt auf dem Server weiter/);
  expect(computers.onNode(agent.id)).toBeNull();
});

test('a waiting task whose laptop is replaced by another one does not take that for the old one', async () => {
  const { engine, store, ...scene } = laptopScene({ location: 'mac' });
  await scene.losesLaptop();
  // The new machine has its own device id, so the prompt must name a change of place and not an
  // interrupted connection. As the agent is for the Mac, the server is no way out here.
  scene.opens(true, testDevice(store, 'dev_new'), 'Mac mini');
  engine.devices.revoked('dev_mac');
  expect(await scene.goesOn(1)).toMatch(/^Du arbeitest jetzt auf Mac mini weiter/);
});

test('an agent for the Mac first finishes what it does on the server, and then starts there', async () => {
  const { agent, computers, ...scene } = laptopScene({ location: 'mac' });
  computers.location = 'mac';
  const answered = computers.use(agent.id);
  scene.opens();
  computers.onNodes.clear();
  const id = scene.create();
  await scene.engine.tasks.idle();
  expect(scene.store.task(id)).toMatchObject(WAITS);
  // The laptop is open, so the line names the real obstacle, the busy computer on the server,
  // although the stored step is the same as for a missing laptop.
  expect(scene.lines()).toEqual([
    'agent: Ich lege mit „Hotels“ los, sobald mein Computer auf dem Server frei ist.',
  ]);
  answered();
  scene.tick(1);
  expect(await scene.goesOn(0)).toMatch(/MacBook/);
  expect(computers.onNode(agent.id)).toBe('MacBook');
});

test('“only Mac” holds only for people who have such a machine', async () => {
  const scene = laptopScene({ location: 'mac' });
  const { agent, engine, store } = scene;
  const mia = store.addUser('Mia');
  const own = scene.create();
  await engine.tasks.idle();
  expect(store.task(own)).toMatchObject(WAITS);
  expect(scene.lines()).toEqual([
    'agent: Ich lege mit „Hotels“ los, sobald dein Mac verbunden ist (wach und mit offener Norvd-App).',
  ]);
  // Mia has no machine on record, so her task with the same agent starts without one. It gets
  // harness 0, because the owner's waiting task has started none.
  const theirs = scene.create({}, store.newChat(agent.id, null, mia).id);
  await scene.harness(0);
  expect(store.task(theirs)).toMatchObject({ status: 'running' });
});
