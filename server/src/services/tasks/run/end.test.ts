/*
 * Drives scripted runs of tasks to their end and checks what remains: the task's status and hint,
 * the lines in the chat, the recorded run, the costs and the reported end. A table holds ways in
 * which a run can end, and one shared test plays each entry. The tests around it follow what spans
 * several events or runs, such as retries, answers, costs of a session and commits. Harnesses are
 * awaited by index in the order in which they start, and `tasks.idle()` lets the queues settle
 * before the stored state is read.
 */
import { join } from 'node:path';
import type { Task } from '@norv/shared/records/task';
import { OWNER_ID } from '@norv/shared/team/people';
import { describe, expect, test, vi } from 'vitest';
import { StorageError } from '#db/outage.ts';
import { testProject, testVault } from '#db/store/testing.ts';
import { DONE, NO_QUOTA } from '#engine/turn/testing.ts';
import { abortedEnd, type RunEvent } from '#runtime/adapter.ts';
import { updateBudgetSettings } from '#services/budget/settings.ts';
import { SIGN_IN_TO_CLAUDE } from '#services/budget/texts.ts';
import { answerQuestion } from '../cards/decide.ts';
import { pauseTask } from '../control.ts';
import { taskRunKey } from '../folders.ts';
import type { RunContext } from '../state.ts';
import { withLiveCost } from '../status.ts';
import { writeSupplements } from '../supplements/list.ts';
import { taskScene } from './testing.ts';

type Scene = ReturnType<typeof taskScene>;

const say = (delta: string): RunEvent => ({ type: 'text', delta });
const fails = (message: string): RunEvent => ({ type: 'error', message });
/** The end of a run that has spent this much and reached its cap. */
const capped = (usd: number): RunEvent => ({
  type: 'error',
  message: `Reached maximum budget ($${usd})`,
  usage: { ...DONE.usage, usd },
});
const PAUSED = 'Angehalten. „Fortsetzen“ macht an derselben Stelle weiter.';
/**
 * The hint and the chat line share this text. The hint adds how to continue, the chat line just
 * ends the sentence.
 */
const TIME_STOP = 'Nach 15 Minuten angehalten — so lange läuft ein Auftrag von außen höchstens am Stück';
/**
 * These describe the run, not its task. A task that is cancelled while its harness still delivers
 * `DONE` ends as `cancelled`, with a run that is `done`.
 */
const [FINISHED, ABORTED] = [
  { status: 'done', error: null },
  { status: 'cancelled', error: 'abgebrochen' },
];

/**
 * Writes into the live context of the run, to reach states without playing the tools or timers
 * that lead to them. It needs an active run and fails the test without one, so calling it before
 * `harness(0)` has resolved is an error.
 */
function setFlags({ engine }: Scene, taskId: string, flags: Partial<RunContext> = {}): void {
  Object.assign(engine.tasks.state.active.get(taskId)?.context ?? expect.fail('No active run'), flags);
}

/**
 * One way for a run to end. `flags` and `before` prepare the state, `events` are the last that the
 * harness sends, and the other fields are expectations.
 */
interface End {
  name: string;
  external?: boolean;
  flags?: Partial<RunContext>;
  before?(scene: Scene, taskId: string): unknown;
  events: RunEvent[];
  /**
   * Matched in part, so a field that is left out is not checked. The status also decides whether
   * an end must have been reported and which status the agent has afterwards.
   */
  task: Partial<Task>;
  /**
   * Leaving this out means that the chat must stay empty, not that its lines go unchecked.
   */
  lines?: unknown[];
  run: object;
  /** The prompt of the follow-up run, if there is one. */
  next?: string;
}

/**
 * The entries also fix which state wins. A cancellation and an open card outlast a delivered
 * result, while the result outlasts a lost machine, an exhausted quota, a crash and a reached cap.
 * An entry with `next` must lead to a second run, and one without it must leave exactly one
 * harness.
 */
const ENDS: End[] = [
  {
    name: 'a cancelled task stays cancelled, also with a result',
    flags: { result: true },
    // The harness of this test does not obey, so `DONE` still arrives after the cancellation and
    // must not turn the task into a finished one.
    before: ({ engine }, id) => engine.tasks.cancel(id),
    events: [DONE],
    task: { status: 'cancelled', hint: 'Von dir abgebrochen.' },
    run: FINISHED,
  },
  {
    name: 'a lost machine does not undo a delivered result',
    flags: { result: true, machine: { closed: true } as RunContext['machine'] },
    events: [fails('Mac-Verbindung getrennt')],
    task: { status: 'done', waitsFor: null },
    run: { status: 'error', error: 'Mac-Verbindung getrennt' },
  },
  {
    name: 'a quota that runs out at the closing sentence does not undo the result',
    flags: { result: true },
    events: [{ type: 'tool', name: 'mcp__norv__report_result', input: {} }, NO_QUOTA],
    task: { status: 'done', hint: null },
    run: { status: 'error', error: 'usage limit reached' },
  },
  {
    name: 'a harness that crashes after the result does not undo it',
    flags: { result: true },
    events: [],
    task: { status: 'done', hint: null },
    run: { status: 'error', error: 'ohne Ergebnis beendet' },
  },
  {
    name: 'an unlocked app starts a new run',
    flags: { restart: 'Gmail ist frei.', paused: true },
    events: [DONE],
    task: { status: 'running', step: 'macht mit den neuen Werkzeugen weiter' },
    run: FINISHED,
    next: 'Gmail ist frei. Mach mit dem Auftrag weiter.',
  },
  {
    name: 'a returned result is reworked',
    flags: { checkReturned: 'Preise fehlen.', supplementReturned: 'Nur zentral.' },
    events: [DONE],
    task: { status: 'running', step: 'bessert nach' },
    run: FINISHED,
    next: 'Preise fehlen.\n\nNur zentral.',
  },
  {
    name: 'an open supplement gets a run',
    // Stored directly and not sent as a message, so it is still open when the run ends. The
    // follow-up's prompt puts a sentence in front of it that settles contradictions in its favour.
    before: ({ store }, id) =>
      writeSupplements(store, id, [{ id: 's', text: 'Nur zentral', source: 'chat', via: '', at: '' }]),
    events: [DONE],
    task: { status: 'running', step: 'macht mit deiner Ergänzung weiter' },
    run: FINISHED,
    next: 'Der Nutzer ergänzt den Auftrag — es gilt zusätzlich; wo es dem Auftrag widerspricht, gilt die Ergänzung:\n\nNur zentral',
  },
  {
    name: 'an open card makes the task wait, also with a result',
    flags: { result: true },
    // Opens a question while the result is already there. The task has to wait for the answer, so
    // no end may be reported yet.
    before: ({ ask }, id) => ask(id),
    events: [DONE],
    task: { status: 'waiting', step: 'wartet auf dich' },
    run: FINISHED,
  },
  {
    name: 'a result completes the plan',
    flags: { result: true },
    // An unfinished item and a step are needed to see the effect: the result ticks the item and
    // clears the step.
    before: ({ store }, id) =>
      store.updateTask(id, { plan: [{ text: 'Suchen', done: false }], step: 'sucht' }),
    events: [say(' Fertig. '), DONE],
    task: { status: 'done', step: null, plan: [{ text: 'Suchen', done: true }] },
    lines: ['agent: Fertig.'],
    run: FINISHED,
  },
  {
    name: 'no result blocks the task',
    events: [DONE],
    task: {
      status: 'blocked',
      hint: 'Ohne Ergebnis beendet — sieh dir die letzte Nachricht an und antworte im Chat, um weiterzumachen.',
    },
    lines: ['system: „Hotels“ endete ohne Ergebnis.'],
    run: FINISHED,
  },
  {
    name: 'a task that has nothing to report ends without a word',
    events: [say('STILL'), DONE],
    task: { status: 'done', hint: null },
    lines: [],
    run: FINISHED,
  },
  {
    name: 'the time limit pauses it',
    external: true,
    flags: { timedOut: true },
    events: [abortedEnd()],
    task: { status: 'paused', hint: `${TIME_STOP}. „Fortsetzen“ macht an derselben Stelle weiter.` },
    lines: [`system: „Hotels“: ${TIME_STOP}.`],
    run: ABORTED,
  },
  {
    name: 'an enforced pause makes it wait',
    flags: { paused: true, pauseEnforced: true },
    events: [abortedEnd()],
    task: { status: 'waiting', step: 'wartet auf dich' },
    run: ABORTED,
  },
  {
    name: "a person's pause",
    // A pause first only asks the run to stop. The task is still `running` here and becomes
    // `paused` once the aborted end has come in.
    before: ({ engine }, id) => expect(engine.tasks.pause(id).status).toBe('running'),
    events: [abortedEnd()],
    task: { status: 'paused', hint: PAUSED },
    run: ABORTED,
  },
  {
    name: 'a pause by another person of the round',
    // The name in the last argument ends up in the hint, so the others in the round can see who
    // paused the task.
    before: ({ engine }, id) => pauseTask(engine, id, undefined, 'Mia'),
    events: [abortedEnd()],
    task: {
      status: 'paused',
      hint: 'Von Mia angehalten. „Fortsetzen“ macht an derselben Stelle weiter.',
    },
    run: ABORTED,
  },
  {
    name: "a mission's pause keeps its reason",
    // The hint and `waitsFor` that come with the pause must survive the end of the run, which
    // would otherwise leave the general text of a pause.
    before: ({ engine }, id) => engine.tasks.pause(id, { hint: 'Vorhaben angehalten.', waitsFor: 'mission' }),
    events: [abortedEnd()],
    task: { status: 'paused', hint: 'Vorhaben angehalten.', waitsFor: 'mission' },
    run: ABORTED,
  },
  {
    name: 'an exhausted quota after activity is not repeated',
    events: [{ type: 'tool', name: 'mcp__norv__set_plan', input: {} }, NO_QUOTA],
    task: {
      status: 'blocked',
      hint: expect.stringMatching(
        /^Claude-Limit, nächster Versuch ab .+ möglich\. „Fortsetzen“ läuft auf Codex weiter\.$/,
      ),
    },
    lines: [
      expect.stringMatching(
        /^system: „Hotels“ angehalten: Claude-Limit, nächster Versuch .+ läuft auf Codex weiter\.$/,
      ),
    ],
    run: { status: 'error', error: 'usage limit reached' },
  },
  {
    name: 'an exhausted quota without another harness',
    external: true,
    events: [NO_QUOTA],
    task: {
      status: 'blocked',
      hint: expect.stringMatching(/\. Kein Ersatz verfügbar — danach „Fortsetzen“\.$/),
    },
    lines: [expect.stringContaining('Kein Ersatz verfügbar')],
    run: { status: 'error', error: 'usage limit reached' },
  },
  {
    name: 'an error in the middle of a sentence is told, although the agent has said something',
    events: [say('Ich rufe jetzt die Preise ab.'), fails('Netz weg')],
    task: { status: 'blocked', hint: 'Fehler: Netz weg' },
    lines: ['agent: Ich rufe jetzt die Preise ab.', 'system: „Hotels“ ist hängen geblieben: Netz weg'],
    run: { status: 'error', error: 'Netz weg' },
  },
  {
    name: 'a stream without an end',
    events: [],
    task: { status: 'blocked', hint: 'Fehler: Lauf ohne Ergebnis beendet' },
    lines: ['system: „Hotels“ ist hängen geblieben: Lauf ohne Ergebnis beendet'],
    run: { status: 'error', error: 'ohne Ergebnis beendet' },
  },
  {
    name: 'a refused login, after a wait for the model',
    events: [
      { type: 'waiting', label: 'Claude ist überlastet, neuer Versuch in 40 s' },
      { type: 'error', message: 'Not logged in', fault: 'login' },
    ],
    task: { status: 'blocked', step: null, hint: SIGN_IN_TO_CLAUDE },
    lines: [`system: „Hotels“ ist hängen geblieben: ${SIGN_IN_TO_CLAUDE}`],
    run: { status: 'error', error: SIGN_IN_TO_CLAUDE },
  },
  {
    name: 'a task goes on after its cap while the month has more left',
    events: [say('Ich suche.'), capped(8)],
    task: { status: 'running', step: 'macht weiter' },
    lines: ['agent: Ich suche.'],
    run: { status: 'error' },
    next: 'Mach genau da weiter, wo du aufgehört hast.',
  },
  {
    name: 'a closing sentence that reaches the cap does not undo the result',
    flags: { result: true },
    events: [capped(8)],
    task: { status: 'done', hint: null },
    run: { status: 'error' },
  },
  {
    name: 'a task that waits for a person still waits after its cap',
    flags: { paused: true },
    events: [capped(8)],
    task: { status: 'waiting', step: 'wartet auf dich' },
    run: { status: 'error' },
  },
  {
    name: 'a task that was refused at its first request does not try again by itself',
    events: [capped(0)],
    task: { status: 'blocked' },
    lines: [expect.stringContaining('Rest der Kostengrenze erreicht')],
    run: { status: 'error' },
  },
  {
    name: "another error about a budget may be the vendor's",
    events: [{ ...capped(1), type: 'error', message: 'Your budget policy forbids this' }],
    task: { status: 'blocked' },
    lines: [expect.stringContaining('hängen geblieben')],
    run: { status: 'error' },
  },
  {
    name: 'a stop at the limit names no amount',
    events: [capped(12)],
    task: {
      status: 'blocked',
      hint: expect.stringMatching(
        /^Die Kostengrenze für \p{L}+ ist erreicht\. Erhöhe sie\. Danach oder ab \p{L}+ geht es mit „Fortsetzen“ weiter\.$/u,
      ),
    },
    lines: ['system: „Hotels“ ist hängen geblieben: Rest der Kostengrenze erreicht'],
    run: { status: 'error' },
  },
  {
    name: "a stop at an external task's share",
    external: true,
    events: [capped(1)],
    task: {
      status: 'blocked',
      hint: expect.stringMatching(/^Anteil am Rest .+ mit einem neuen Anteil weiter\.$/),
    },
    lines: [expect.stringContaining('hängen geblieben: Anteil am Rest der Kostengrenze erreicht')],
    run: { status: 'error' },
  },
];

test('a task shows why it waits for the model, and then its step again', async () => {
  const { engine, store, create, harness } = taskScene();
  const id = create();
  const { send, end } = await harness(0);
  const step = () => store.task(id)?.step;
  const earlier = step();
  // Two different labels show that a later wait replaces the label of an earlier one, and that the
  // step from before the first wait is still remembered afterwards.
  for (const seconds of [1, 2]) {
    const label = `Claude ist überlastet, neuer Versuch in ${seconds} s`;
    send({ type: 'waiting', label });
    await expect.poll(step).toBe(label);
  }
  // Any sign of work would do as an end of the wait; this one brings no text or step of its own
  // that could hide the return of the earlier step.
  send({ type: 'thinking' });
  await expect.poll(step).toBe(earlier);
  end(DONE);
  await engine.tasks.idle();
});

test('a task gets its instructions again after its conversation was summarised', async () => {
  const { engine, create, harness, write } = taskScene();
  const id = create();
  // The extra events of three runs. The summary in the first makes the second prompt carry the
  // instructions again. The second run has no summary, so the third prompt goes without them.
  const events: RunEvent[][] = [[{ type: 'compacted' }], [], []];
  const prompts: boolean[] = [];
  for (const [index, own] of events.entries()) {
    const { input, end } = await harness(index);
    prompts.push(input.prompt.includes('<norv_update>'));
    // The same session each time, so the later runs continue one conversation and have no other
    // reason to repeat the instructions.
    end({ type: 'session', sessionRef: 's1' }, ...own, DONE);
    await engine.tasks.idle();
    // Nothing is written after the last run, as that would start a fourth one that nobody ends.
    if (index < events.length - 1) write(id, 'Weiter');
  }
  expect(prompts).toEqual([false, true, false]);
});

test.each(ENDS)('the end of a run: $name', async (end) => {
  const scene = taskScene();
  const { engine, store, computers } = scene;
  const id = scene.create({ external: end.external });
  const harness = await scene.harness(0);
  // Without this, the harness could answer a cancellation or pause with an end of its own. Here
  // the entry's events alone decide how the stream ends.
  harness.obeys = false;
  // The order matters: flags and `before` need the active run, which is gone once the events have
  // ended it.
  setFlags(scene, id, end.flags);
  end.before?.(scene, id);
  harness.end(...end.events);

  // The second harness is never ended, so waiting for `idle()` would not return here. Its prompt
  // is compared instead.
  if (end.next) {
    expect((await scene.harness(1)).input.prompt).toBe(end.next);
  } else {
    await engine.tasks.idle();
    expect(scene.harnesses).toHaveLength(1);
    // The run must have given back its hold on the computer, however it ended.
    expect(computers.inUse(taskRunKey(engine, scene.agent.id, id))).toBe(0);
    expect(store.agent(scene.agent.id)?.status).toBe(end.task.status === 'waiting' ? 'waiting' : 'sleeping');
    expect(store.task(id)).toMatchObject(end.task);
  }
  // Looks among the sent events and not in the store, so it also holds for an entry with a
  // follow-up, whose stored task may have moved on by now.
  expect(scene.eventsOf('task.updated').map(({ task }) => task)).toContainEqual(
    expect.objectContaining(end.task),
  );
  expect(scene.lines()).toEqual(end.lines ?? []);
  expect(scene.runs(id)[0]).toMatchObject(end.run);
  // A task that is paused, waiting or running again has not ended, so nothing may be reported for
  // it. The three statuses listed here are reported exactly once.
  const isEnd = ['done', 'blocked', 'cancelled'].includes(end.task.status ?? '');
  expect(scene.ended).toEqual(isEnd ? [`${end.task.status} ${id}`] : []);
});

// Both ways to stop leave the question open and cut off the run. The agent could take the calls
// that broke off for refused ones, so the next prompt has to say that nobody refused them.
test.each<[string, (scene: Scene, id: string) => unknown]>([
  ['the daemon', (scene, id) => setFlags(scene, id, { paused: true, pauseEnforced: true })],
  ['a person', ({ engine }, id) => engine.tasks.pause(id)],
])(
  'after a run that %s has ended, an answer comes with a word about the calls that this cut off',
  async (_by, stop) => {
    const scene = taskScene();
    const id = scene.create();
    const { end } = await scene.harness(0);
    const { id: question } = scene.ask(id);
    // The question is asked before the stop and answered after `idle()`. The answer therefore
    // meets no active run and has to start a new one.
    stop(scene, id);
    end(abortedEnd());
    await scene.engine.tasks.idle();
    answerQuestion(scene.engine, question, 'Das rote');
    // The `s` flag lets the dot cross line breaks, so the note may stand in a paragraph before the
    // answer.
    expect((await scene.harness(1)).input.prompt).toMatch(/hat niemand abgelehnt\..*Das rote/s);
  },
);

test('a run without quota and without activity is repeated at most twice, with the same prompt', async () => {
  vi.spyOn(console, 'warn').mockImplementation(() => {});
  const scene = taskScene();
  const id = scene.create();
  // Each harness exists only after the one before has failed, so the loop also proves that the
  // retries happen one after another.
  for (const index of [0, 1, 2]) (await scene.harness(index)).end(NO_QUOTA);
  await scene.engine.tasks.idle();

  // The global match returns one entry per occurrence. One entry each means that the order is
  // neither lost nor doubled when the run is repeated.
  const prompts = scene.harnesses.map(({ input }) => input.prompt.match(/in Wien/g));
  expect(prompts).toEqual([['in Wien'], ['in Wien'], ['in Wien']]);
  expect(scene.runs(id)).toEqual(Array(3).fill({ status: 'error', error: 'usage limit reached' }));
  // Three runs leave two steps, because just the two changes to another harness are noted. The
  // third failure blocks the task instead.
  expect(scene.store.steps(id).map(({ summary }) => summary)).toEqual([
    expect.stringMatching(/^Claude-Limit, nächster Versuch .+ — läuft über Codex$/),
    expect.stringMatching(/ — läuft über Grok$/),
  ]);
  expect(scene.ended).toEqual([`blocked ${id}`]);
});

// Activity decides whether a prompt counts as delivered. Without any, the order comes again in
// front of the text for resuming, separated by a rule; after the agent has spoken, the new prompt
// starts with that text.
test.each([
  ['without activity keeps', [], /in Wien\n\n---\n\nSieh nach/],
  ['after activity has delivered', [say('Ich suche.')], /^Sieh nach/],
])('a run that fails %s its prompt', async (_, events, prompt) => {
  const scene = taskScene();
  const id = scene.create();
  (await scene.harness(0)).end(...events, fails('Netz weg'));
  await scene.engine.tasks.idle();
  scene.engine.tasks.resume(id);
  expect((await scene.harness(1)).input.prompt).toMatch(prompt);
});

describe('costs', () => {
  // An end that gives the running total of the whole session and not the cost of this one run.
  // What earlier runs of the session have booked must be subtracted from it.
  const total = (usd: number): RunEvent => ({
    ...DONE,
    sessionRef: 'ses',
    usage: { ...DONE.usage, usd, usdCumulative: true },
  });

  test("a paused run books its estimate, and the session's next total does not book it again", async () => {
    // At a rate of 1, the amounts in dollars and euros are the same and can be compared directly.
    const scene = taskScene({}, { daemonOptions: { usdEur: 1 } });
    const { engine, store } = scene;
    const id = scene.create();
    (await scene.harness(0)).end({ type: 'session', sessionRef: 'ses' }, total(1));
    await engine.tasks.idle();

    engine.tasks.resume(id);
    const deaf = await scene.harness(1);
    deaf.obeys = false;
    deaf.send({ type: 'cost', usd: 0.25 });
    // The first run booked 1, and the estimate of 0.25 is added just for display, which makes
    // 1.25.
    await expect.poll(() => withLiveCost(engine, store.task(id))?.costEur).toBe(1.25);
    engine.tasks.pause(id);
    // A new estimate replaces the one before. The pause books 1 + 0.5 = 1.5, not 1.75.
    deaf.end({ type: 'cost', usd: 0.5 }, abortedEnd());
    await engine.tasks.idle();
    expect(withLiveCost(engine, store.task(id))?.costEur).toBe(1.5);

    engine.tasks.resume(id);
    // The session's total is 2, of which 1.5 is booked, so this run adds 0.5. Without counting the
    // booked estimate, it would add 1 and end at 2.5.
    (await scene.harness(2)).end(total(2));
    await engine.tasks.idle();
    expect(store.task(id)?.costEur).toBe(2);
  });

  test('a run that is interrupted by a restart books its estimate once', async () => {
    const scene = taskScene({}, { daemonOptions: { usdEur: 1 } });
    const { engine, store } = scene;
    const id = scene.create();
    (await scene.harness(0)).send({ type: 'session', sessionRef: 'ses' }, { type: 'cost', usd: 0.5 });
    await expect.poll(() => withLiveCost(engine, store.task(id))?.costEur).toBe(0.5);

    scene.restart();
    // Read without the live costs, so the estimate has really been booked by the restart.
    expect(store.task(id)?.costEur).toBe(0.5);
    // The session's total of 2 contains the 0.5 from before the restart, so 1.5 is new. The
    // estimate of 1 gives way to the total.
    (await scene.harness(0)).end({ type: 'cost', usd: 1 }, total(2));
    await engine.tasks.idle();
    // A second restart finds no open estimate and must leave the amount at 2.
    scene.restart();
    expect(store.task(id)?.costEur).toBe(2);
  });

  test('many estimates within a second cause only one event', async () => {
    const scene = taskScene();
    // The clock stands still, so all 50 estimates fall within the same second however long the
    // loop takes.
    vi.spyOn(Date, 'now').mockReturnValue(1_800_000_000_000);
    scene.create();
    const harness = await scene.harness(0);
    // Drops the events from the start of the run, which would otherwise be counted too.
    scene.events.length = 0;
    for (let n = 1; n <= 50; n++) harness.send({ type: 'cost', usd: n }, say('Wort '));
    // The live amount is the last estimate and not a sum: 50 dollars at 0.86 are 43 euros. It
    // keeps up with the stream although just one event is sent.
    await expect.poll(() => [...scene.engine.tasks.state.liveCosts.values()][0]?.eur).toBe(50 * 0.86);
    expect(scene.events.map(({ type }) => type)).toEqual(['task.updated']);
  });

  test('the end of a run is stored once after a storage outage', async () => {
    const scene = taskScene({}, { daemonOptions: { usdEur: 1 } });
    const { engine, store } = scene;
    updateBudgetSettings(store, { enabled: false });
    const id = scene.create();
    const harness = await scene.harness(0);
    setFlags(scene, id, { result: true });
    const full = new StorageError({ kind: 'full', status: 507 } as StorageError['fault'], null);
    // Fails once while the end is being stored, and later calls reach the real method. The end is
    // then stored in a second attempt.
    vi.spyOn(store, 'audit').mockImplementationOnce(() => {
      throw full;
    });
    harness.end(say('Fertig.'), total(3));
    await engine.tasks.idle();
    // An attempt that had left something behind would show here as a cost of 6 or a second
    // message. The event is counted as well, because clients would display it twice.
    expect(store.task(id)).toMatchObject({ status: 'done', costEur: 3 });
    expect(scene.lines()).toEqual(['agent: Fertig.']);
    expect(scene.eventsOf('message.new').filter(({ message }) => message.text === 'Fertig.')).toHaveLength(1);
  });
});

test('tool events are recorded as steps, without secrets from the vault', async () => {
  const scene = taskScene();
  const { store } = scene;
  const secret = 'geheim-1234567890';
  testVault(store, { '': secret });
  const id = scene.create();
  const harness = await scene.harness(0);
  // The secret has to be masked before the text is cut. 590 letters, three dots and six more
  // letters make 599 characters, and the ellipsis fills up to 600. Cutting first would leave the
  // start of the secret, which no longer matches the vault's value.
  harness.send(
    say(`${'a'.repeat(590)}${secret}${'b'.repeat(50)}`),
    { type: 'tool', name: 'mcp__norv__set_plan', input: {} },
    { type: 'tool', name: 'Read', input: { file_path: '/etc/passwd' } },
    { type: 'tool', name: 'Write', input: { file_path: `${harness.input.cwd}/a.md`, content: '' } },
    { type: 'tool', name: 'WebSearch', input: { query: `Hotel ${secret}` } },
  );
  // The search is the last event, so once its step shows, the ones before it have been handled.
  await expect.poll(() => store.task(id)?.step).toContain('Hotel •••');
  expect(store.steps(id).map(({ tool, summary }) => [tool, summary])).toEqual([
    ['note', `${'a'.repeat(590)}•••bbbbbb…`],
    ['WebSearch', store.task(id)?.step],
  ]);
  // The counter includes all four tool events, also the three that leave no recorded step.
  expect(scene.engine.tasks.state.active.get(id)?.context.toolSteps).toBe(4);
});

test('an exception during a run cancels the harness, books the costs and blocks the task', async () => {
  vi.spyOn(console, 'error').mockImplementation(() => {});
  const scene = taskScene({}, { daemonOptions: { usdEur: 1 } });
  const id = scene.create();
  const harness = await scene.harness(0);
  // Replaced after the run has started, so the exception strikes in the middle of its events.
  scene.engine.tasks.classContext = () => {
    throw new Error('kaputt');
  };
  // The cost comes first, so there is an estimate to book when the tool event fails.
  harness.send({ type: 'cost', usd: 2 }, { type: 'tool', name: 'Read', input: {} });
  await scene.engine.tasks.idle();
  // Nobody reads the stream after the exception, so the harness has to be stopped or it would go
  // on working and spending.
  expect(harness.wasCancelled).toBe(true);
  expect(scene.store.task(id)).toMatchObject({ status: 'blocked', hint: 'Fehler: kaputt', costEur: 2 });
  expect(scene.ended).toEqual([`blocked ${id}`]);
});

test('a cancelled run in a device project commits and writes back its files before it reports its end', async () => {
  const scene = taskScene({ location: 'mac' });
  const { engine, store, agent } = scene;
  const projectId = testProject(store, 'prj_a', { location: 'external', deviceId: 'dev_mac' });
  const folder = `${engine.daemonOptions.dataDir}/mirror`;
  const commit = vi.fn(() => 'abc');
  Object.assign(engine.projects, {
    deviceName: () => 'MacBook',
    context: () => ({ project: store.project(projectId), folder, chain: [], text: '' }),
    commit,
  });
  engine.mirror.beforeRun = async () => ({ text: 'Stand von gestern.' });
  // Reads the number of reported ends at the moment of the call. The `0` in the expected message
  // proves that writing back comes before the report.
  engine.mirror.afterRun = async () => `Zurückgeschrieben, ${scene.ended.length} gemeldet.`;
  const chat = store.newChat(agent.id, projectId, 'usr_owner');
  const id = scene.create({}, chat.id);
  // The run must have started before the cancellation, or there would be no work to commit and
  // write back.
  await scene.harness(0);
  expect(scene.computers.log).toContain(`pin ${agent.id}`);
  engine.tasks.cancel(id);
  await engine.tasks.idle();

  const message = `Ada · ${id} (cancelled)\n\nAuftrag ${id}`;
  expect(commit.mock.calls).toEqual([[projectId, 'Ada', message, undefined]]);
  expect(store.messages(chat.id).flatMap(({ text }) => text || [])).toEqual([
    'Stand von gestern.',
    'Zurückgeschrieben, 0 gemeldet.',
  ]);
  expect(scene.ended).toEqual([`cancelled ${id}`]);
});

test('a search finds what was asked in a cancelled task, but nothing that the vendor forbids', async () => {
  const { ask, chat, create, engine, harness, write } = taskScene();
  const id = create();
  write(id, 'Verboten');
  // Marks the message as refused by the vendor, which keeps it out of the search below.
  (await harness(0)).end({ type: 'error', message: 'Invalid prompt', fault: 'flagged', isRefused: true });
  await engine.tasks.idle();
  ask(id);
  engine.tasks.cancel(id);
  // The vendor may have refused the brief of a task in which nothing was said.
  engine.tasks.cancel(create());
  const search = () => engine.memory.search('Hotels', { userId: OWNER_ID, mode: 'keyword' });
  const found = await search();
  expect(found.map(({ text }) => text)).toEqual([expect.stringContaining('Rückfrage: Welches?')]);
  // Searches the whole serialised result, so the word can't hide in a field other than the text.
  expect(JSON.stringify(found)).not.toContain('Verboten');
  engine.memory.forgetChat(chat.id);
  expect(await search()).toEqual([]);
});

test('a task goes on after a message that the vendor forbids, without repeating it', async () => {
  const { chat, create, engine, harness, store, write } = taskScene();
  // Puts a long history in front of the task. The third run's context must still contain what the
  // agent said in it.
  for (let day = 1; day <= 60; day++) {
    store.addMessage({ chatId: chat.id, author: 'human', text: `Notiz von Tag ${day}` });
  }
  const id = create();
  const first = await harness(0);
  // Written while the first run is active, so it becomes the prompt of the second.
  write(id, 'Verboten');
  first.end(say('Ich fange an.'), DONE);
  const second = await harness(1);
  expect(second.input.prompt).toContain('Verboten');
  second.end({ type: 'error', message: 'Invalid prompt', fault: 'flagged', isRefused: true });
  await engine.tasks.idle();
  expect(store.task(id)).toMatchObject({ status: 'blocked' });

  write(id, 'Dann ohne das');
  const { prompt, contextWithoutSession } = (await harness(2)).input;
  // An exact comparison, since a run that fails without activity normally hands its prompt on to
  // the next. A refused message must not be, or the task would be refused again and again.
  expect(prompt).toBe('Dann ohne das');
  expect(contextWithoutSession).toContain('Ich fange an.');
  expect(contextWithoutSession).not.toContain('Verboten');
});

test("the project's history names each agent for its files, also for those that it writes while a task ends", async () => {
  const scene = taskScene();
  const { engine, store, agent } = scene;
  const { projects, chatRun } = engine;
  const projectId = testProject(store, 'prj_a', { path: 'a' });
  const commit = vi.spyOn(projects, 'commit').mockResolvedValue(null);
  const write = (file: string) => ({ file_path: join(projects.root, 'a', file) });
  const chat = store.newChat(agent.id, projectId, 'usr_owner');
  const ending = scene.create({}, chat.id);
  const first = await scene.harness(0);
  // A second task of the same agent in the same project, still at work when the first one ends.
  const working = scene.create({}, chat.id);
  const second = await scene.harness(1);
  second.send({ type: 'tool', name: 'Write', input: write('iban.md') });
  // The file must be noted for its task before the other task ends, or it would not be committed
  // under its own name.
  await expect.poll(() => engine.tasks.state.active.get(working)?.context.written.size).toBe(1);
  chatRun.noteTool(
    chatRun.gate(agent, chat, () => null),
    write('chat.md'),
    'Write',
  );
  first.end(DONE);
  await expect.poll(() => commit.mock.calls.length).toBe(3);
  // The ending task commits without a list of files, so it comes last. The chat and the working
  // task first commit the files that they wrote, each under its own name.
  expect(commit.mock.calls.map(([, , message, files]) => [message.split('\n')[0], files])).toEqual([
    ['Ada · im Chat', ['chat.md']],
    [`Ada · ${working}`, ['iban.md']],
    [`Ada · ${ending} (blocked)`, undefined],
  ]);
});
