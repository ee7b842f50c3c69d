/*
 * Tests how waiting work reaches an agent, or ends with a line to people. `scene` builds a fresh
 * engine for each test; a test then adds orders (cause `trigger`), approved mails (cause `card`)
 * or a promise, and checks the notices, the entries left in the store and the runs. Two kinds of
 * time matter: ages and pauses follow `clock.now`, which only the tests move, while delayed starts
 * use `setTimeout` and need real or faked timers. A scripted runtime answers by itself; a held one
 * lets a test act in the middle of a turn.
 */
import { setTimeout as wait } from 'node:timers/promises';
import { OWNER_ID } from '@norv/shared/team/people';
import { describe, expect, it, vi } from 'vitest';
import { testAgent, testRound } from '#db/store/testing.ts';
import { approvalFilesKey } from '#services/approval/policy/planned-files.ts';
import { setMembers } from '#services/live/members.ts';
import { removeMember } from '#services/rounds/members.ts';
import { archiveAgent } from '../agents/archive-agent.ts';
import { stopChat } from '../chats/intake.ts';
import { endingWithAgent, lossesFor, pausingWithAgent } from '../chats/losses.ts';
import { whenIdle } from '../chats/queue.ts';
import { testEngine } from '../testing.ts';
import { DONE, heldRuntime, scripted } from '../turn/testing.ts';
import { createCommitment } from '../wake/commitments.ts';

const MINUTE = 60_000;
const HOUR = 60 * MINUTE;

/** An engine with Paula, her live page and an approved mail. */
function scene(runtime = scripted([DONE])) {
  const test = testEngine({ runtime });
  const { engine, clock } = test;
  const { store } = engine;
  // `approveMail` stamps its entries with the real time, so the engine's clock has to start there
  // too. Otherwise the ages computed from the two would be wrong.
  clock.now = new Date();
  const { agent, chat } = testAgent(store, { name: 'Paula' });
  const noticed: string[] = [];
  // Records the text of each push in order, so `noticed.at(-1)` is the newest line.
  Object.assign(engine, { push: { notice: ({ text }: { text: string }) => noticed.push(text) } });
  const page = {
    id: 'art_1',
    agentId: agent.id,
    chatId: chat.id,
    title: 'Bestellungen',
    path: '/1',
    bytes: 1,
  };
  store.createArtifact({ ...page, kind: 'html' });
  engine.live.enable('art_1', { datasets: { orders: {} } });
  // One transaction holds all orders, so none is offered before the last is stored. Numbering
  // starts at 0 in each call; the tests count matches in the prompts, not distinct orders.
  const order = (count: number) => {
    store.transaction(() => {
      for (let nr = 0; nr < count; nr++) {
        const place = { ref: 'art_1', agentId: agent.id, chatId: chat.id };
        engine.waiting.add({ ...place, cause: 'trigger', text: `Bestellung ${nr}` });
      }
    });
  };
  // Moves the clock in a single jump and ticks once, however long `ms` is. A jump of more than
  // five minutes therefore looks to the queue like a machine that has slept. It does not fire a
  // pending `setTimeout`, and it would hang while a held run is unanswered.
  const pass = async (ms: number) => {
    clock.now = new Date(clock.now.getTime() + ms);
    engine.heartbeat.tick();
    await whenIdle(engine);
  };
  return { ...test, store, agent, chat, noticed, order, pass, runtime };
}

it('a page whose agent has no quota says so once, and the orders then come in tens', async () => {
  const { engine, order, pass, noticed, runtime } = scene();
  const obstacle = vi.spyOn(engine, 'chatObstacle').mockReturnValue('Claude-Limit bis 12:30.');
  order(3);
  await pass(MINUTE);
  // These orders join a wait that already has a stored reason, so `#wait` tells nobody again and
  // the single line keeps its count of 3.
  order(20);
  await pass(MINUTE);
  expect(noticed).toEqual(['„Bestellungen“ wartet (3 Anstöße) — Claude-Limit bis 12:30']);
  obstacle.mockRestore();
  // Has to come before the tick, because the tick creates the timer that delays the start. Only
  // `setTimeout` is faked; advancing it by a second then fires the start without a real wait.
  vi.useFakeTimers({ toFake: ['setTimeout'] });
  await pass(MINUTE);
  await vi.advanceTimersByTimeAsync(1000);
  vi.useRealTimers();
  await whenIdle(engine);
  // 3 + 20 = 23 orders are waiting. A turn takes ten at most, and the end of each turn offers what
  // is left: 10, 10, 3.
  expect(runtime.runs.map(({ prompt }) => prompt.match(/Bestellung \d+/g)?.length)).toEqual([10, 10, 3]);
});

describe('orders that wait for an agent that leaves', () => {
  /** Paula's page with three orders, and a time limit of the vendor that lifts at once. */
  async function waitingScene() {
    const test = scene();
    const { engine, store, agent, order, pass, runtime } = test;
    // While the limit holds, the tick can start nothing and stores the limit as the reason. The
    // orders are thus still untouched, but already announced, when the agent leaves.
    const limit = vi.spyOn(engine, 'chatObstacle').mockReturnValue('Claude-Limit bis 12:30.');
    order(3);
    await pass(MINUTE);
    limit.mockRestore();
    const emil = testAgent(store, { name: 'Emil' }).agent.id;
    /** Returns the chat in which each order was told. */
    const told = async () => {
      vi.useFakeTimers({ toFake: ['setTimeout'] });
      await pass(MINUTE);
      await vi.advanceTimersByTimeAsync(1000);
      vi.useRealTimers();
      await whenIdle(engine);
      // Gives one number per run so far: how many orders its prompt contains. `[3]` is one turn
      // with all three orders, `[]` means that no run has started.
      return runtime.runs.map(({ prompt }) => prompt.match(/Bestellung \d+/g)?.length);
    };
    const runsOf = (agentId: string) =>
      store.db.prepare('SELECT count(*) FROM runs WHERE agent_id = ?').pluck().get(agentId);
    const join = () => setMembers(engine.live, 'art_1', { add: [emil], remove: [] }, 'human');
    // Asks what people would lose if Paula left now, so call it before she is archived.
    const losses = () => {
      const ends = endingWithAgent(engine, agent.id);
      return lossesFor(engine, { ends, pauses: pausingWithAgent(engine, agent.id) }, OWNER_ID);
    };
    return { ...test, emil, told, runsOf, join, losses };
  }

  it('reach the colleague who takes over the page', async () => {
    const { store, agent, emil, told, runsOf, join, losses } = await waitingScene();
    join();
    expect(losses()).toEqual({ ends: [], pauses: [] });
    store.archiveAgent(agent.id);
    // The tick in `told` hands the orders over: `#passOn` asks the rule for heirs, writes the new
    // place into the entries and offers them again.
    expect(await told()).toEqual([3]);
    expect([runsOf(emil), store.waitingTurns()]).toEqual([1, []]);
  });

  it('wait for the next agent of the page, and people read whom they have to bring in', async () => {
    const { engine, noticed, emil, agent, told, runsOf, join, losses } = await waitingScene();
    expect(losses().pauses).toEqual([{ kind: 'order', count: 3, names: Array(3).fill('„Bestellungen“') }]);
    await archiveAgent(engine, agent.id);
    expect(await told()).toEqual([]);
    // A second line is possible because `release` clears the stored reason. While an entry of the
    // wait has one, `#wait` updates it silently.
    expect(noticed.at(-1)).toBe(
      '„Bestellungen“ wartet (3 Anstöße) — Paula wurde gelöscht; hol für „Bestellungen“ unter „Mitwirkende…“ jemand anderen dazu',
    );
    join();
    expect(await told()).toEqual([3]);
    expect(runsOf(emil)).toBe(1);
  });

  it('stay in the round', async () => {
    const { engine, store, agent, emil, told, runsOf, join } = await waitingScene();
    // A second colleague in the round who is not added to the page, so the single run has to be
    // Emil's.
    const other = testAgent(store, { name: 'Cem' }).agent.id;
    const round = testRound(store, OWNER_ID, [], [agent.id, emil, other]);
    store.moveArtifact('art_1', round);
    // Each entry carries its own chat id, so the orders are moved as well as the page.
    engine.waiting.move({ ref: 'art_1' }, round);
    join();
    removeMember(engine, round, agent.id);
    expect(await told()).toEqual([3]);
    expect([runsOf(emil), store.waitingTurns()]).toEqual([1, []]);
  });
});

it('what nobody could start for three days ends in one line', async () => {
  const { engine, order, pass, noticed, store } = scene();
  vi.spyOn(engine, 'chatObstacle').mockReturnValue('Claude ist abgemeldet.');
  order(3);
  // 73 hours is one more than three days. The last notice is checked because a line about the wait
  // can precede it.
  await pass(73 * HOUR);
  expect(noticed.at(-1)).toBe(
    '„Bestellungen“: 3 Anstöße blieben drei Tage liegen und werden nicht mehr bearbeitet. Die Daten stehen auf der Seite.',
  );
  expect(store.waitingTurns()).toEqual([]);
});

/**
 * Adds an approved mail, as after a person's click, and returns the id of its approval. `meanwhile` runs between the card
 * and the click.
 */
function approveMail(
  { engine, store, agent, chat }: ReturnType<typeof scene>,
  meanwhile: () => void = () => {},
  title = 'Mail an Krause',
): string {
  const call = {
    agentId: agent.id,
    tool: 'mcp__apps__post__send',
    input: {},
    effect: 'communicate',
  } as const;
  const approvalId = store.createApproval({ ...call, runId: null, taskId: null, chatId: chat.id });
  store.decideApproval(approvalId, 'approved');
  const card = {
    ...call,
    type: 'approval',
    approvalId,
    taskId: null,
    title,
    reason: '',
  } as const;
  // The id of this message becomes the entry's `ref`, which ties the waiting work to its card.
  const { id: ref } = store.addMessage({
    ...{ chatId: chat.id, author: 'agent', agentId: agent.id },
    card: { ...card, preview: { kind: 'text', text: '' }, status: 'approved' },
  });
  meanwhile();
  // By default `add` would use the engine's clock, which stands still until a test moves it. Read
  // after `meanwhile`, this is the time of the click.
  const created = new Date().toISOString();
  engine.waiting.add({
    cause: 'card',
    ref,
    agentId: agent.id,
    chatId: chat.id,
    text: 'Freigegeben',
    created,
  });
  return approvalId;
}

it('an approved mail that nobody signed in for says so after three days', async () => {
  const test = scene();
  // The missing sign-in lasts for the whole test, so no turn takes the mail and it grows too old.
  vi.spyOn(test.engine.apps, 'lacksSignIn').mockReturnValue({ name: 'Post', userId: null });
  approveMail(test);
  await test.pass(73 * HOUR);
  expect(test.noticed.at(-1)).toBe(
    '„Mail an Krause“ wurde nicht ausgeführt, weil bei Post drei Tage lang niemand angemeldet war.',
  );
});

it('an approved mail that its agent has not sent says so after an hour', async () => {
  const test = scene();
  approveMail(test);
  await whenIdle(test.engine);
  expect(test.runtime.runs).toHaveLength(1);
  // The agent answered without using the approval, so the entry stays with the time at which it
  // was told. It is valid for 60 minutes from then: 59 are silent, 59 + 2 = 61 end it as unused.
  await test.pass(59 * MINUTE);
  expect(test.noticed).toEqual([]);
  await test.pass(2 * MINUTE);
  expect(test.noticed).toEqual([
    'Freigegeben, aber nicht so ausgeführt: „Mail an Krause“. Frag Paula, ob das noch nötig ist.',
  ]);
});

it.each([
  ['Rechnung 12 neu.pdf', 0],
  ['Rechnung 13.pdf', 1],
])(
  'an approved mail with "Rechnung 12.pdf" is not missing if its agent has sent "%s" instead: %d notices',
  async (name, count) => {
    const test = scene();
    const approve = (file: string, title?: string) => {
      const id = approveMail(test, undefined, title);
      test.store.writeSetting(approvalFilesKey(id), JSON.stringify([{ name: file }]));
      return id;
    };
    approve('Rechnung 12.pdf', 'mit älterer Datei · Mail an Krause');
    await whenIdle(test.engine);
    // Only the second approval is marked as used. After 61 minutes the first is over, and the
    // planned file names decide whether the second mail counts as its replacement.
    test.store.approvalConsumed(approve(name));
    await test.pass(61 * MINUTE);
    expect(test.noticed).toHaveLength(count);
  },
);

it('an approved mail that its person has called off can no longer be sent', async () => {
  const { runtime, run } = heldRuntime();
  // `scene` expects the shape of `scripted`, including `runs`. With a held runtime, the tests
  // reach the turns through `run(n)` instead.
  const test = scene(Object.assign(runtime, { runs: [] }));
  const { engine, store, chat, noticed } = test;
  approveMail(test);
  const knowing = await run(0);
  // Times are stored in milliseconds. Without this pause, the "Halt!" could bear the same time as
  // the approval and not count as later.
  await wait(2);
  engine.sendMessage(chat.id, 'Halt!');
  // When a turn ends well, `told` asks `isCalledOff` before `staysValid`. So the approval ends
  // here instead of staying usable for another hour.
  knowing.answer();
  (await run(1)).answer();
  await whenIdle(engine);
  expect(store.waitingTurns()).toEqual([]);
  expect(store.messages(chat.id)[0]?.card).toMatchObject({ outcome: 'skipped' });
  expect(noticed.at(-1)).toContain('nicht so ausgeführt: „Mail an Krause“');
});

it('a click that arrives after the "Halt!" that followed it approves nothing for later', async () => {
  const test = scene();
  const { engine, store, chat } = test;
  // The chat now holds the card, then the "Halt!", and only then does the entry arrive. The card
  // is still the first message.
  approveMail(test, () => engine.sendMessage(chat.id, 'Halt!'));
  await whenIdle(engine);
  expect(store.waitingTurns()).toEqual([]);
  expect(store.messages(chat.id)[0]?.card).toMatchObject({ outcome: 'skipped' });
});

it('an approved mail does not wait because of an earlier failure once the agent has answered again', async () => {
  const { runtime, run } = heldRuntime();
  const test = scene(Object.assign(runtime, { runs: [] }));
  const { engine, chat, noticed } = test;
  const waits = () => noticed.filter((text) => text.includes('noch nicht ausgeführt'));
  approveMail(test);
  (await run(0)).end({ type: 'error', message: 'Das Modell ist überlastet.' });
  await whenIdle(engine);
  expect(waits()).toHaveLength(1);
  // The clock does not move in this test, so the pause after the failure can't run out. Only the
  // good answer clears it, and the second mail then starts without another line.
  engine.sendMessage(chat.id, 'Geht es wieder?');
  (await run(1)).answer();
  await whenIdle(engine);
  approveMail(test);
  (await run(2)).answer();
  await whenIdle(engine);
  expect(waits()).toHaveLength(1);
});

it('a click on stop names the approved mails that it ends', async () => {
  const { runtime, run } = heldRuntime();
  const test = scene(Object.assign(runtime, { runs: [] }));
  const { engine, store, chat } = test;
  engine.sendMessage(chat.id, 'Such Hotels');
  await run(0);
  // The running turn began without this mail, so the entry is not among those it took. The stop
  // has to end it all the same.
  approveMail(test);
  stopChat(engine, chat.id);
  await whenIdle(engine);
  expect(store.messages(chat.id).map(({ text }) => text)).toContain(
    'Gestoppt. Nicht ausgeführt: „Mail an Krause“.',
  );
});

it('work after a decision that was stopped at its spending cap waits for the person', async () => {
  const { runtime, run } = heldRuntime();
  const { engine, agent, chat, store } = scene(Object.assign(runtime, { runs: [] }));
  const place = { ref: 'msg_1', agentId: agent.id, chatId: chat.id };
  engine.waiting.add({ ...place, cause: 'card', text: 'Der Nutzer hat den Bildschirm zurückgegeben.' });
  const { send, end } = await run(0);
  send({ type: 'text', delta: 'Ich trage die Daten ein' });
  // For this error `#settle` counts the entry as told. Postponed like another failure, the work
  // would start again without the person's word.
  end({ type: 'error', message: 'Reached maximum budget ($0.5)' });
  await whenIdle(engine);
  expect(store.messages(chat.id).at(-1)?.text).toContain('schreib „weiter“');
  expect(store.waitingTurns()).toEqual([]);
});

it('a stop names the orders that it ends, and the others follow', async () => {
  const { runtime, run } = heldRuntime();
  const { engine, chat, order, noticed } = scene(Object.assign(runtime, { runs: [] }));
  // The first turn takes 10 of the 12 orders. The stop ends and names those; the other 2 form the
  // next run and finish without a notice.
  order(12);
  await run(0);
  expect(stopChat(engine, chat.id)).toBe(true);
  expect(noticed).toEqual(['„Bestellungen“ wurde bei 10 Anstößen gestoppt. Sieh nach, was schon getan ist.']);
  (await run(1)).answer();
  await whenIdle(engine);
  expect([engine.store.waitingTurns(), noticed.length]).toEqual([[], 1]);
});

it('a promise that stands behind other work for two minutes is told', async () => {
  const { runtime, run } = heldRuntime();
  const { engine, agent, chat, clock, noticed } = scene(Object.assign(runtime, { runs: [] }));
  engine.sendMessage(chat.id, 'Fass die Akte zusammen');
  const work = await run(0);
  const when = new Date(clock.now.getTime() + MINUTE).toISOString();
  createCommitment(engine, agent, chat, { what: 'Termin um 9:45', when }, 'agent');
  // `pass` can't be used, since the chat is not idle while run 0 is held. The promise is due after
  // one minute and must then stand in the queue for two; later ticks find the same reason and stay
  // silent. Steps of one minute also never look like sleep.
  for (let minute = 0; minute < 5; minute++) {
    clock.now = new Date(clock.now.getTime() + MINUTE);
    engine.heartbeat.tick();
  }
  expect(noticed).toEqual(['Zusage wartet: „Termin um 9:45“ — Paula arbeitet gerade']);
  work.answer();
  (await run(1)).answer('Gleich ist der Termin.');
  await whenIdle(engine);
  expect(engine.store.waitingTurns()).toEqual([]);
});
