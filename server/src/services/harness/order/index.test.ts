/*
 * Checks how `HarnessOrder` picks the harness and model of a run from the stored order, the quota
 * limits, the sign-ins and the person for whom the run is. `workforce` gives an engine with three
 * renamed mock runtimes and a clock that the tests set by hand, and expected times are computed
 * from the `now` it captured. Limits and the order are kept in the store's settings, so a second
 * `HarnessOrder` on the same engine acts as a restart. In many calls a boolean says whether the
 * run is for the owner; with `false`, only Claude comes into question.
 */
import type { Agent, Harness } from '@norv/shared/records/agent';
import { CEO_ID } from '@norv/shared/team/people';
import { afterEach, beforeEach, describe, expect, it, vi } from 'vitest';
import { DOCKER_NAME } from '#base/machine-name.ts';
import { untilText } from '#base/time/berlin-time.ts';
import { statement } from '#db/statements.ts';
import { testAgent } from '#db/store/testing.ts';
import { testEngine } from '#engine/testing.ts';
import type { RuntimeAdapter } from '#runtime/adapter.ts';
import { MockAdapter } from '#runtime/mock/index.ts';
import type { FakeComputers } from '../../../../../test/fakes/computers.ts';
import { computersFinding, SIGNED_IN } from '../../../../../test/fakes/logins.ts';
import { HarnessOrder } from './index.ts';

const HOUR = 3_600_000;

/**
 * A mock that passes for a real runtime by its name. `ownLogin` is what it answers when asked
 * whether it has a login of its own.
 */
const named = (name: RuntimeAdapter['name'], ownLogin = true) =>
  Object.assign(new MockAdapter(0), { name, hasOwnLogin: () => ownLogin }) as RuntimeAdapter;

/** Starts an engine with all three harnesses signed in. With `login: false`, Claude is not. */
async function workforce({ login = true } = {}) {
  const made = testEngine({
    runtime: named('claude-cli', login),
    with: {
      computer: computersFinding(...SIGNED_IN),
      moreRuntimes: { codex: named('codex-cli'), grok: named('grok-cli') },
    },
  });
  await made.engine.harness.status(true);
  const { engine } = made;
  // Taken once, so that expected ends stay fixed when a test moves the clock later.
  const now = made.clock.now.getTime();
  return {
    ...made,
    order: engine.harnessOrder,
    now,
    // The values are laid over the stored agent once more, so the returned record has exactly what
    // the test asked for.
    agent: (values: Partial<Agent> = {}) => ({ ...testAgent(engine.store, values).agent, ...values }),
    // The default for `resetAt` applies only if it is left out; an explicit null means that the
    // harness named no end. The kind `five_hour` stands for a limit of the whole harness, unlike
    // `seven_day_opus` below.
    exhaust: (harness: Harness, resetAt: number | null = now + HOUR) =>
      engine.harnessOrder.markExhausted(harness, { resetAt, kind: 'five_hour' }),
    audited: (action: string) =>
      statement<{ object: string; data: string }>(
        engine.store.db,
        'SELECT object, data FROM audit WHERE action = ?',
      ).all(action),
  };
}

beforeEach(() => {
  vi.spyOn(console, 'warn').mockImplementation(() => {});
});

afterEach(() => {
  vi.restoreAllMocks();
  // Needed after the test with fake timers, since other tests wait for a real `setImmediate`.
  vi.useRealTimers();
});

describe('the stored order', () => {
  // Unknown and repeated names are dropped and missing ones are added in the default order, so
  // `["x","grok","grok"]` becomes grok, claude, codex. If everything is switched off, the first of
  // the order is switched on again: with grok in front, only claude and codex stay disabled.
  it.each([
    ['nothing', null, ['claude', 'codex', 'grok'], []],
    ['no JSON', '{', ['claude', 'codex', 'grok'], []],
    ['another kind of value', '[1]', ['claude', 'codex', 'grok'], []],
    ['a part of it', '{"order":["codex"]}', ['codex', 'claude', 'grok'], []],
    [
      'unknown and repeated ones',
      '{"order":["x","grok","grok"],"disabled":["x","codex","codex"]}',
      ['grok', 'claude', 'codex'],
      ['codex'],
    ],
    [
      'all switched off',
      '{"order":["grok"],"disabled":["claude","codex","grok"]}',
      ['grok', 'claude', 'codex'],
      ['claude', 'codex'],
    ],
  ])('is complete after %s', (_case, value, order, disabled) => {
    const { engine } = testEngine();
    if (value !== null) engine.store.writeSetting('harness:order', value);
    expect(engine.harnessOrder.settings()).toEqual({ order, disabled });
  });

  it('changes the fields that were sent, and refuses invalid ones as a whole', () => {
    const { engine, eventsOf } = testEngine();
    const { harnessOrder } = engine;
    expect(harnessOrder.update({ order: ['grok', 'claude', 'codex'] })).toMatchObject({ first: 'grok' });
    // Only `disabled` is sent, so the order from the call before is kept. Claude becomes the first
    // because Grok, which leads the order, is now off.
    expect(harnessOrder.update({ disabled: ['grok', 'grok'] })).toMatchObject({
      order: ['grok', 'claude', 'codex'],
      disabled: ['grok'],
      first: 'claude',
      reasons: { grok: 'Grok ist abgeschaltet' },
    });
    const ORDER = 'order muss claude, codex und grok je einmal enthalten';
    // The case with a valid `order` and an invalid `disabled` matters most: the order must not be
    // saved either, as the check of the settings after the loop shows.
    for (const [body, message] of [
      [{ order: ['claude', 'codex'] }, ORDER],
      [{ order: ['claude', 'codex', 'codex'] }, ORDER],
      [{ order: ['claude', 'codex', 'grok', 'x'] }, ORDER],
      [{ order: null }, ORDER],
      [
        { order: ['claude', 'codex', 'grok'], disabled: ['x'] },
        'disabled darf nur claude, codex und grok enthalten',
      ],
      [{ disabled: ['claude', 'codex', 'grok'] }, 'Mindestens ein KI-Programm muss eingeschaltet bleiben.'],
    ] as const) {
      expect(() => harnessOrder.update(body)).toThrow(expect.objectContaining({ status: 400, message }));
    }
    expect(harnessOrder.settings()).toEqual({ order: ['grok', 'claude', 'codex'], disabled: ['grok'] });
    // One event for each of the two accepted updates, and none for the refused ones.
    expect(eventsOf('harness.updated')).toHaveLength(2);
  });
});

describe('an exhausted quota', () => {
  // The numbers are offsets from now: the reset that the harness names, and how long it is really
  // kept out. A reset one hour ago counts like a missing one and gives an hour, and 30 days are
  // cut to 8.
  it.each([
    ['the time it names', 2 * HOUR, 2 * HOUR],
    ['an hour without one', null, HOUR],
    ['an hour when it is over already', -HOUR, HOUR],
    ['eight days at most', 30 * 24 * HOUR, 8 * 24 * HOUR],
  ])('keeps a harness out for %s', async (_case, reset, lasts) => {
    const { order, now, exhaust } = await workforce();
    exhaust('claude', reset === null ? null : now + reset);
    expect(order.exhaustedUntil('claude')).toBe(now + lasts);
    // The end itself no longer belongs to the limit: asked for exactly that moment, the harness is
    // free again.
    expect(order.exhaustedUntil('claude', now + lasts)).toBeNull();
  });

  it('has an end only if the harness names one', async () => {
    const { order, now, exhaust } = await workforce();
    const time = untilText(now + HOUR, now);
    // Both limits end at the same time, but only Claude named it. For Codex the hour is an
    // assumption, so its text promises just a next attempt.
    exhaust('claude');
    exhaust('codex', null);
    expect([order.reason('claude'), order.reason('codex')]).toEqual([
      `Claude-Limit bis ${time}`,
      `Codex-Limit, nächster Versuch ab ${time} möglich`,
    ]);
  });

  it('is marked once when two runs report it together, and is never shortened', async () => {
    const { order, now, clock, exhaust, audited, eventsOf } = await workforce();
    exhaust('codex', null);
    // Without a named end, the second report would last until `now + 40 + HOUR`. It counts as the
    // same limit, so the end stays at `now + HOUR`, and there is no second audit entry or event.
    clock.now = new Date(now + 40);
    exhaust('codex', null);
    // Half an hour is shorter than the limit already stored, so it is ignored; the two hours
    // further down are longer and do extend it.
    exhaust('codex', now + HOUR / 2);
    expect(order.exhaustedUntil('codex')).toBe(now + HOUR);
    expect(audited('harness.exhausted')).toEqual([
      {
        object: 'codex',
        data: JSON.stringify({ until: new Date(now + HOUR).toISOString(), kind: 'five_hour' }),
      },
    ]);
    expect(eventsOf('harness.updated')).toHaveLength(1);
    exhaust('codex', now + 2 * HOUR);
    expect(order.exhaustedUntil('codex')).toBe(now + 2 * HOUR);
  });

  it('of a single model leaves the harness to the other models, also for members', async () => {
    const { engine, order, now, agent } = await workforce();
    const ada = agent({ model: 'claude-opus-4-7', chatModel: null });
    const bo = agent({ name: 'Bo', model: 'sonnet' });
    // Asks for the effective agent again on each call, so the note reflects the limits at that
    // moment.
    const note = () => order.switchNote('chat_a', ada, order.effective(ada, false), false);
    order.markExhausted('claude', { resetAt: now + HOUR, kind: 'seven_day_opus' });
    // Claude stays the harness for members, who have no other one; just the model moves from Opus
    // to Sonnet.
    expect(order.effective(ada, false)).toEqual({ ...ada, model: 'sonnet' });
    // `toBe` demands the same object: an agent that isn't affected is returned without a copy.
    expect(order.effective(bo, false)).toBe(bo);
    const limit = `Opus-Limit bis ${untilText(now + HOUR, now)}`;
    expect([note(), note()]).toEqual([`${limit} — Ada antwortet über Sonnet.`, null]);
    // A new instance reads the limit from the store. It appears under `modelLimits` and not under
    // `exhausted`, so the harness as a whole has no reason against it.
    expect(new HarnessOrder(engine).state(true)).toMatchObject({
      exhausted: {},
      modelLimits: { claude: limit },
      reasons: { claude: null },
    });
    order.clear('claude');
    expect(order.effective(ada, false)).toBe(ada);
    expect(note()).toBe('Ada arbeitet wieder mit Opus.');

    // Earlier releases stored this limit as one of the whole harness.
    const mark = { until: now + HOUR, since: now, kind: 'seven_day_opus' };
    // Written past `markExhausted`, and picked up by the running instance without a restart. Bo on
    // Sonnet must not be held back by it.
    engine.store.writeSetting('harness:limits', JSON.stringify({ claude: mark }));
    expect([ada, bo].map((one) => order.effective(one, false).model)).toEqual(['sonnet', 'sonnet']);
    order.clear('claude');
    expect(order.effective(ada, false)).toBe(ada);
  });

  it('survives a restart, and ends when the owner clears it', async () => {
    const { engine, now, exhaust, eventsOf } = await workforce();
    exhaust('claude');
    const restarted = new HarnessOrder(engine);
    expect(restarted.state(true)).toMatchObject({
      exhausted: { claude: new Date(now + HOUR).toISOString() },
      reasons: { claude: `Claude-Limit bis ${untilText(now + HOUR, now)}`, codex: null },
      available: { claude: false, codex: true },
      first: 'codex',
    });
    // The second call finds nothing to clear and sends no event, so the two events are those of
    // `exhaust` and of the first `clear`.
    restarted.clear('claude');
    restarted.clear('claude');
    expect(restarted.state(true)).toMatchObject({ exhausted: {}, first: 'claude' });
    expect(eventsOf('harness.updated')).toHaveLength(2);
  });

  it('is reported to clients when it ends, and then starts the waiting jobs', async () => {
    const { engine, order, clock, now, exhaust, eventsOf } = await workforce();
    // Switched on only after the setup has been awaited, but before the limit is marked, so that
    // the timer for its end is a fake one. The engine's clock is separate and has to be moved as
    // well.
    vi.useFakeTimers();
    order.update({ disabled: ['codex', 'grok'] });
    exhaust('claude');
    const ran: string[] = [];
    // This job never runs: the later one with the same key takes its place, and keeps its position
    // before `topic:b`.
    order.later('topic:a', () => ran.push('replaced'));
    order.later('topic:b', () => {
      ran.push('b');
      // A job that throws must not break the timer that started it.
      throw new Error('kaputt');
    });
    order.later('topic:a', () => {
      ran.push('a');
      // Registered while the jobs are being run, so it has to wait for the next occasion.
      // Otherwise a job that puts itself off again could run endlessly.
      order.later('topic:a', () => ran.push('again'));
    });
    // An update alone doesn't release the jobs as long as no harness can run.
    engine.harnessOrder.update({ disabled: ['codex', 'grok'] });
    expect(ran).toEqual([]);

    const before = eventsOf('harness.updated').length;
    // The clock is already past the end, but nothing happens before the timer fires, one second
    // after the limit: at `HOUR + 999` ms the list is still empty, at `HOUR + 1000` both jobs have
    // run.
    clock.now = new Date(now + HOUR + 1000);
    await vi.advanceTimersByTimeAsync(HOUR + 999);
    expect(ran).toEqual([]);
    await vi.advanceTimersByTimeAsync(1);
    expect(ran).toEqual(['a', 'b']);
    expect(order.waitingCount).toBe(1);
    expect(eventsOf('harness.updated')).toHaveLength(before + 1);
  });

  it('no longer stops waiting jobs after a sign-in to another harness', async () => {
    const { engine, order, exhaust } = await workforce();
    order.update({ disabled: ['grok'] });
    // Codex is installed but not signed in, Grok is off and Claude gets exhausted, so the job has
    // no harness until the key is set.
    engine.computer = computersFinding('CODEX_VERSION=1.2.3');
    await engine.harness.status(true);
    exhaust('claude');
    const job = vi.fn();
    order.later('topic:a', job);
    engine.harness.setApiKey('codex', 'sk-123456');
    engine.emit({ type: 'harness.updated' });
    expect(job).toHaveBeenCalledOnce();
  });

  it('keeps at most 200 waiting jobs', () => {
    const { harnessOrder } = testEngine().engine;
    // One job more than the limit, and then a key from the beginning again. The test fixes the
    // number of waiting jobs, not which one is dropped.
    for (let i = 0; i < 201; i++) harnessOrder.later(`topic:${i}`, () => {});
    harnessOrder.later('topic:0', () => {});
    expect(harnessOrder.waitingCount).toBe(200);
  });
});

describe('the harness of a run', () => {
  it('is the next one in the order, with models of the same tier, but only for the owner', async () => {
    const { order, now, exhaust, agent } = await workforce();
    const ada = agent({ model: 'opus', chatModel: 'haiku' });
    expect(order.effective(ada, true)).toBe(ada);

    exhaust('claude');
    const reason = `Claude-Limit bis ${untilText(now + HOUR, now)}`;
    // Both models are translated on their own: opus becomes `gpt-6-astra` and haiku `gpt-6-luna`.
    // An agent without a chat model doesn't get one by the change.
    const onCodex = { harness: 'codex', model: 'gpt-6-astra', chatModel: 'gpt-6-luna' };
    expect(order.resolve(ada, true)).toEqual({ ...onCodex, reason });
    expect(order.effective(ada, true)).toEqual({ ...ada, ...onCodex });
    expect(order.resolve({ ...ada, chatModel: null }, true).chatModel).toBeNull();

    expect(order.resolve(ada, false)).toEqual({
      harness: null,
      model: 'opus',
      chatModel: 'haiku',
      reason: null,
    });
    // `effective` returns the agent unchanged although `resolve` found no harness, so its result
    // alone doesn't tell whether the run is possible.
    expect(order.effective(ada, false)).toBe(ada);
    // The chain starts with the harness that was asked for and goes on with the others in their
    // order, each with its own reason.
    expect(order.chainReason('grok', false)).toBe(
      `Grok arbeitet bisher nur für den Besitzer; ${reason}; Codex arbeitet bisher nur für den Besitzer`,
    );
  });

  it('is Claude without a known login as a last resort, but never in place of Codex', async () => {
    const { order, exhaust, agent } = await workforce({ login: false });
    const claude = agent();
    const codex = agent({ name: 'Bo', harness: 'codex', model: 'gpt-6-sol' });
    // While another harness is signed in, Claude without a known login is passed over, even for an
    // agent of its own.
    expect(order.resolve(claude, true).harness).toBe('codex');
    expect(order.first(false)).toBe('claude');
    order.update({ disabled: ['codex', 'grok'] });
    // With nothing else left, Claude is tried anyway, and `resolve` gives no reason, although
    // `state` still reports it as unavailable.
    expect(order.resolve(claude, true)).toMatchObject({ harness: 'claude', reason: null });
    expect(order.resolve(codex, true).harness).toBeNull();
    expect(order.state(true)).toMatchObject({
      first: 'claude',
      available: { claude: false },
      reasons: { claude: 'Claude ist nicht angemeldet' },
    });
    exhaust('claude');
    // A used-up quota is certain, unlike a login that is just not known, so the last resort ends
    // here.
    expect(order.resolve(claude, true).harness).toBeNull();
  });

  it('has to be built in, installed and signed in', async () => {
    const { engine, order } = await workforce();
    const codex = () => order.reason('codex');
    expect(codex()).toBeNull();
    const { moreRuntimes } = engine;
    // From here on, the test takes away one condition after the other, and each time expects the
    // reason for that one.
    engine.moreRuntimes = {};
    expect(codex()).toBe('Codex ist in diesem norvd nicht eingebaut');
    engine.moreRuntimes = moreRuntimes;
    engine.computer = undefined;
    expect(codex()).toBe(
      `Codex läuft nur im eigenen Computer (${DOCKER_NAME}), und der ist gerade nicht verfügbar`,
    );
    engine.computer = computersFinding('CODEX_VERSION=1.2.3');
    // The findings of the new computer count only after the status has been read again.
    await engine.harness.status(true);
    expect(codex()).toBe('Codex ist noch nicht angemeldet');
    engine.computer = computersFinding('CODEX_VERSION=');
    await engine.harness.status(true);
    expect(codex()).toBe('Codex-CLI fehlt im Computer-Image');
  });
});

describe("an agent whose computer is on its person's Mac", () => {
  it('uses the next harness if its own is not signed in there, except for runs that need this machine', async () => {
    const { engine, order, agent } = await workforce();
    const ada = agent({ harness: 'codex', model: 'gpt-6-sol', location: 'mac' });
    const computers = engine.computer as FakeComputers;
    // Asks twice with a turn of the event loop between, because the answer for a node arrives
    // later than the first question.
    const on = async () => {
      // The first question starts the check on the node, and counts the harness as ready.
      order.resolve(ada, true);
      await new Promise(setImmediate);
      return order.resolve(ada, true);
    };
    expect((await on()).harness).toBe('codex');
    computers.onNodes.set(ada.id, 'Mias Mac');
    // The node has both programs, but its output shows no sign-in, so Codex needs a key there
    // although it is signed in on this machine.
    computers.nodeOutput = 'CODEX_VERSION=codex-cli 1.2.3\nGROK_VERSION=1.2.3\n';
    expect(await on()).toMatchObject({
      harness: 'claude',
      reason: 'Codex braucht auf „Mias Mac“ einen API-Key',
    });
    expect(order.resolve({ ...ada, location: 'server' }, true).harness).toBe('codex');

    // Without another harness to switch to, the missing key becomes an obstacle to the run instead
    // of a reason for a change.
    order.update({ disabled: ['claude', 'grok'] });
    expect(engine.runObstacle(ada, true)).toMatch(/^Codex braucht auf „Mias Mac“ einen API-Key\. /);
    engine.harness.setApiKey('codex', 'sk-123456');
    expect(engine.runObstacle(ada, true)).toBeNull();
  });
});

describe('the line on a change of harness', () => {
  it('appears once in each chat, and again when the first choice is back', async () => {
    const { order, now, exhaust, agent } = await workforce();
    const ada = agent({ connectors: ['Gmail', 'Notion'] });
    // What was last said is remembered for each chat, which is why `chat_b` gets the line again
    // after `chat_a` has had it.
    const note = (chat = 'chat_a') => order.switchNote(chat, ada, order.effective(ada, true), true);
    expect(note()).toBeNull();
    exhaust('claude');
    const line = `Claude-Limit bis ${untilText(now + HOUR, now)} — Ada antwortet über Codex. Diesmal ohne Gmail, Notion.`;
    expect([note(), note(), note('chat_b')]).toEqual([line, null, line]);
    // The move from Codex to Grok is a new change, so the chat gets a line although Claude is
    // still out.
    exhaust('codex');
    expect(note()).toContain('Ada antwortet über Grok.');
    order.clear('claude');
    expect([note(), note()]).toEqual(['Ada arbeitet wieder mit Claude.', null]);
  });

  it('is left out where the CEO always works with Claude', async () => {
    const { order, agent } = await workforce();
    const bo = agent({ name: 'Bo', harness: 'codex' });
    // Differs from Bo only in the id, so the missing line can only come from being the CEO.
    const ceo = { ...bo, id: CEO_ID };
    expect(order.switchNote('chat_a', ceo, order.effective(ceo, false), false)).toBeNull();
    expect(order.switchNote('chat_a', bo, order.effective(bo, false), false)).toBe(
      'Codex arbeitet bisher nur für den Besitzer — Bo antwortet über Claude.',
    );
  });
});
