/*
 * Checks how the store records approvals, from the request through the decision to its use, and
 * who may read the result. Each test gets a fresh store and a clock that stands still until
 * `later` moves it, so timestamps, and with them the sort order, are exact. Approvals are usually
 * created by `ask` and decided through `decideApproval`, then read back through the lookups for
 * tasks, chats, people and the log. The groups cover what is masked in the stored input, which
 * approvals can still be used, and which log entries a person sees.
 */
import { CEO_ID, OWNER_ID } from '@norv/shared/team/people';
import { afterEach, beforeEach, describe, expect, test, vi } from 'vitest';
import type { NewApproval } from './approvals.ts';
import type { Store } from './index.ts';
import { putMessage, testAgent, testRound, testStore, testTask } from './testing.ts';

let store: Store;

beforeEach(() => {
  // Only `Date` is faked, so real timers and promises keep working. Records written without a call
  // of `later` in between share a timestamp, and queries then fall back on the rowid.
  vi.useFakeTimers({ toFake: ['Date'], now: new Date('2026-03-15T12:00:00Z') });
  store = testStore();
});

afterEach(() => vi.useRealTimers());

const later = () => vi.advanceTimersByTime(1000);

/**
 * Each approval is created one second after the previous step, so creation times differ. The
 * spread lets a caller override a default even with `undefined`.
 */
function ask(values: Partial<NewApproval> = {}): string {
  later();
  return store.createApproval({
    runId: null,
    taskId: null,
    agentId: null,
    tool: 'mcp__apps__send',
    input: { to: 'a@b.de' },
    effect: 'communicate',
    ...values,
  });
}

describe('the input that runs', () => {
  const signature = 'ab'.repeat(32);

  // The mask hides 4711 for everyone but "geheim" only for the owner, so a masked "geheim" proves
  // that the store worked out whose chat the call belongs to.
  beforeEach(() => {
    store.ownSignature = (found) => found === signature;
    store.secretMask = (text, person) =>
      text.replaceAll('4711', '***').replaceAll('geheim', person === OWNER_ID ? '***' : 'geheim');
  });

  test('is the one on the card, and stays valid JSON when a secret looks like a number', () => {
    const { chat } = testAgent(store);
    // 4711 appears as a number and as a key. Replacing it in the finished JSON text would give
    // `"pin":***`, which no longer parses.
    const input = { pin: 4711, rows: [[1, 4711], [{ z: true, a: 'geheim' }]], 4711: 'x', b: '', a: 0.5 };
    const approval = ask({ input, chatId: chat.id });
    const message = store.addMessage({
      chatId: chat.id,
      author: 'agent',
      card: {
        type: 'approval',
        approvalId: approval,
        taskId: null,
        effect: 'communicate',
        title: 'Senden',
        tool: 'mcp__apps__send',
        input,
        preview: { kind: 'text', text: '' },
        reason: '',
        status: 'open',
      },
    });

    const runs = JSON.stringify(store.approval(approval)?.input);
    // Comparing strings instead of objects also checks the order of the keys, which `toEqual`
    // would ignore. Only the text "geheim" differs from what was asked.
    expect(runs).toBe(JSON.stringify(input).replace('geheim', '***'));
    expect(JSON.stringify(message.card?.type === 'approval' && message.card.input)).toBe(runs);
  });

  test("is stored without its person's secrets and the signatures of the daemon's own links", () => {
    const { agent, chat } = testAgent(store);
    const link = (end: string) => `https://x.de/?X-Amz-Signature=${end}`;
    const input = { text: 'geheim 4711', links: [link(signature), link('cd'.repeat(32))] };
    // No chat is passed, so the person whose secrets are masked has to be found through the task.
    const approval = ask({ input, taskId: testTask(store, agent.id, chat.id) });
    expect(store.approval(approval)?.input).toEqual({
      text: '*** ***',
      links: [link('…'), link('cd'.repeat(32))],
    });

    // A person's own edit keeps "geheim", because deciding redacts only signatures. The number 3
    // has to pass through unchanged.
    const inputChanged = { text: 'geheim', links: [link(signature), 3] };
    store.decideApproval(approval, 'approved', { inputChanged });
    expect(store.approval(approval)?.inputChanged).toEqual({ text: 'geheim', links: [link('…'), 3] });
  });

  test('is an empty object when the tool got none', () => {
    expect(store.approval(ask({ input: undefined }))?.input).toEqual({});
  });
});

test('an approved action of a task runs once, the latest decision first', () => {
  const { agent, chat } = testAgent(store);
  const taskId = testTask(store, agent.id, chat.id);
  const [first, second, rejected, other] = [
    ask({ taskId }),
    ask({ taskId }),
    ask({ taskId }),
    ask({ taskId, tool: 'Bash' }),
  ];
  // The rule is needed only for its id, which the entry logged below refers to.
  const { id: ruleId } = store.saveApprovalRule({
    userId: OWNER_ID,
    agentId: null,
    effect: null,
    target: 'b.de',
    action: 'trust',
    note: '',
  });
  const unused = () => store.taskApprovals(taskId, 'mcp__apps__send', 'approved');
  // All four are still open, so none counts as approved.
  expect(unused()).toEqual([]);

  // `second` is decided before `first`, so the expected order can come only from the decision
  // time, not from the creation.
  for (const approval of [second, first, other]) {
    later();
    store.decideApproval(approval, 'approved', { decidedBy: OWNER_ID, scope: 'once' });
  }
  later();
  store.decideApproval(rejected, 'rejected', { decidedBy: OWNER_ID, rationale: 'Nein' });
  later();
  const values = {
    runId: null,
    agentId: agent.id,
    tool: 'mcp__apps__send',
    input: {},
    effect: 'communicate',
  } as const;
  // This is the latest approved entry for the tool, yet it must not turn up below, because rule
  // entries are stored as already consumed.
  store.logRuleApproval({ ...values, taskId, ruleId, targets: 'b.de' });

  // Takes an approval the way a call would: the first one found is consumed, so the next lookup
  // skips it.
  const next = () => {
    const [found] = unused();
    if (found) store.approvalConsumed(found.id);
    return found?.id;
  };
  expect([next(), next(), next()]).toEqual([first, second, undefined]);
});

test('an approved action of a chat is found by its card', () => {
  const { agent, chat } = testAgent(store);
  const elsewhere = testAgent(store).chat;
  const approve = (chatId: string, values: Partial<NewApproval> = {}, card = true) => {
    const approval = ask({ agentId: agent.id, chatId, ...values });
    if (card) store.setApprovalMessage(approval, putMessage(store, chatId, { card: { type: 'approval' } }));
    store.decideApproval(approval, 'approved');
    return approval;
  };
  const first = approve(chat.id);
  const second = approve(chat.id);
  // Each of the next four differs from the first two in one respect: the chat, the tool, a task,
  // or the missing card. The lookup joins the card's message, so an approval without one is not
  // found.
  approve(elsewhere.id);
  approve(chat.id, { tool: 'Bash' });
  approve(chat.id, { taskId: testTask(store, agent.id, chat.id) });
  approve(chat.id, {}, false);
  const found = () =>
    store.chatApprovals(chat.id, agent.id, 'mcp__apps__send', 'approved').map(({ id }) => id);
  expect(found()).toEqual([second, first]);
  store.approvalConsumed(second);
  expect(found()).toEqual([first]);
});

test('only decisions that a person made themselves count as theirs', () => {
  const approvals = [OWNER_ID, CEO_ID, 'usr_x', OWNER_ID].map((decidedBy, i) => {
    const approval = ask();
    store.decideApproval(approval, i === 3 ? 'rejected' : 'approved', { decidedBy });
    return approval;
  });
  // An expired approval drops the `decidedBy` and scope passed here, so it doesn't count as the
  // owner's decision.
  const expired = ask();
  store.decideApproval(expired, 'expired', { decidedBy: OWNER_ID, scope: 'once' });
  // The first approval was decided in exactly this second, which shows that the limit is
  // inclusive. One second later, only the rejection from 12:00:04 remains.
  const since = '2026-03-15T12:00:01.000Z';
  expect(store.humanApprovals(OWNER_ID, since).map(({ id }) => id)).toEqual([approvals[3], approvals[0]]);
  expect(store.humanApprovals(OWNER_ID, '2026-03-15T12:00:02.000Z')).toEqual([
    {
      id: approvals[3],
      taskId: null,
      agentId: null,
      tool: 'mcp__apps__send',
      input: { to: 'a@b.de' },
      effect: 'communicate',
      status: 'rejected',
      decided: '2026-03-15T12:00:04.000Z',
    },
  ]);
});

describe('the log', () => {
  let mia: string;
  let agentId: string;
  let chats: { owner: string; mia: string; round: string };

  beforeEach(() => {
    mia = store.addUser('Mia');
    const { agent, chat } = testAgent(store);
    agentId = agent.id;
    chats = {
      owner: chat.id,
      mia: store.chatForAgent(agent.id, mia)?.id ?? '',
      round: testRound(store, OWNER_ID, [mia]),
    };
  });

  // Asks and decides in the same second. The CEO is the decider, so what a person sees in the log
  // depends on agent and chat, not on having decided.
  const decided = (chatId: string | null, values: Partial<NewApproval> = {}) => {
    const approval = ask({ agentId, chatId, ...values });
    store.decideApproval(approval, 'approved', { decidedBy: CEO_ID, rationale: 'Passt', scope: 'once' });
    return approval;
  };

  test("the owner learns that something was decided in a member's chat, the member nothing of the owner's", () => {
    const miasPrivate = testAgent(store, { visibility: 'private' }, mia).agent.id;
    const inMias = decided(chats.mia);
    // The approval itself has no chat; the log takes it from the task.
    const ofMiasTask = decided(null, { taskId: testTask(store, agentId, chats.mia) });
    const inOwners = decided(chats.owner);
    const inRound = decided(chats.round);
    const nowhere = decided(null);
    // The owner can't see this agent, so the entry is missing even from the total: six are
    // decided, five are counted.
    const byPrivate = decided(chats.mia, { agentId: miasPrivate });
    // Still open, so it belongs in nobody's log.
    ask({ chatId: chats.owner });
    store.setApprovalMessage(
      inOwners,
      putMessage(store, chats.owner, { card: { type: 'approval', title: 'Mail an Ben' } }),
    );

    const owners = store.approvalLog(OWNER_ID);
    expect(owners.total).toBe(5);
    expect(owners.rows.map(({ id, full, title }) => ({ id, full, title }))).toEqual([
      { id: nowhere, full: true, title: 'mcp__apps__send' },
      { id: inRound, full: true, title: 'mcp__apps__send' },
      { id: inOwners, full: true, title: 'Mail an Ben' },
      { id: ofMiasTask, full: false },
      { id: inMias, full: false },
    ]);
    // The row for Mia's chat must not even have keys for tool, title, rationale, task or chat.
    expect(Object.keys(owners.rows[4] ?? {}).sort()).toEqual(
      ['agentId', 'created', 'decided', 'decidedBy', 'effect', 'full', 'id', 'scope', 'status'].sort(),
    );

    const mias = store.approvalLog(mia);
    expect(mias.rows.map(({ id, full }) => ({ id, full }))).toEqual(
      [byPrivate, inRound, ofMiasTask, inMias].map((id) => ({ id, full: true })),
    );
    expect(mias.rows[2]).toMatchObject({ chatId: chats.mia, rationale: 'Passt' });
  });

  test('every page but the last is full', () => {
    const visible: string[] = [];
    for (let i = 0; i < 60; i++) {
      // Every sixth entry is hidden from Mia, which leaves 50 of 60. If the page were cut before
      // the hidden ones are removed, pages would come out short.
      if (i % 6 === 0) decided(chats.owner);
      else visible.unshift(decided(chats.mia));
    }
    const pages = [0, 20, 40, 60].map((offset) => store.approvalLog(mia, { limit: 20, offset }));
    expect(pages.map(({ total, rows }) => [total, rows.length])).toEqual([
      [50, 20],
      [50, 20],
      [50, 10],
      [50, 0],
    ]);
    expect(pages.flatMap(({ rows }) => rows.map(({ id }) => id))).toEqual(visible);
    expect(store.approvalLog(mia, { limit: null, offset: 45 }).rows).toHaveLength(5);
  });

  test('filters by agent, decider, result and the time of the decision, and has the latest one first', () => {
    const waiting = ask({ chatId: chats.owner });
    const byCeo = decided(chats.owner);
    // Logged in the same second as `byCeo`, so the higher rowid puts it first.
    const byRule = store.logRuleApproval({
      runId: null,
      taskId: null,
      agentId,
      chatId: chats.owner,
      tool: 'x',
      input: {},
      effect: 'communicate',
      ruleId: 'rul_1',
      targets: 'b'.repeat(400),
    });
    const expired = ask({ chatId: chats.owner });
    later();
    store.decideApproval(expired, 'expired');
    const { created: asked = '', decided: ended } = store.approval(expired) ?? {};
    later();
    store.decideApproval(waiting, 'rejected');

    const ids = (filter: Parameters<Store['approvalLog']>[1]) =>
      store.approvalLog(OWNER_ID, filter).rows.map(({ id }) => id);
    expect(ids({ decidedBy: 'ceo' })).toEqual([byCeo]);
    // `waiting` and `expired` were asked without an agent, so this filter leaves them out.
    expect(ids({ agentId })).toEqual([byRule, byCeo]);
    expect(ids({ status: 'expired' })).toEqual([expired]);
    expect(ids({})).toEqual([waiting, expired, byRule, byCeo]);
    // Both ends of the range are inclusive, and it applies to the decision: the second in which
    // `expired` was asked matches nothing.
    expect(ids({ from: ended, to: ended })).toEqual([expired]);
    expect(ids({ from: asked, to: asked })).toEqual([]);
    expect(store.approvalLog(OWNER_ID, { decidedBy: 'rule:rul_1' }).rows[0]).toMatchObject({
      rationale: 'b'.repeat(300),
      scope: 'always',
      status: 'approved',
    });
  });
});
