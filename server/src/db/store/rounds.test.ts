/*
 * Checks how rounds are created, read back and priced, by driving a store through its public
 * methods and comparing what comes out. A new store with a workspace, one person and two agents is
 * built before each test, so nothing carries over between tests. The clock is faked and moves when
 * a test advances it, so rows written in between share one timestamp and their insertion order
 * decides which is newer. Most expectations go through `info`, which reads the assembled state of
 * a round. Where a test needs unreadable data, it writes to the tables with raw SQL, because the
 * store's setters would not produce it.
 */
import type { Chat } from '@norv/shared/records/chat';
import type { GroupInfo } from '@norv/shared/records/round';
import { OWNER_ID } from '@norv/shared/team/people';
import { afterEach, beforeEach, describe, expect, test, vi } from 'vitest';
import { statement, valueStatement } from '../statements.ts';
import type { Store } from './index.ts';
import { putMessage, testAgent, testProject, testRound, testStore, testTask } from './testing.ts';

let store: Store;
let workspace: string;
let mia: string;
let ada: string;
let bo: string;

beforeEach(() => {
  // Just `Date` is faked; real timers keep running. Stored times are therefore exact and can be
  // compared as literal strings.
  vi.useFakeTimers({ toFake: ['Date'], now: new Date('2026-03-15T12:00:00Z') });
  store = testStore();
  workspace = store.bootstrap().workspace.id;
  mia = store.addUser('Mia');
  ada = testAgent(store).agent.id;
  bo = testAgent(store, { name: 'Bo' }).agent.id;
});

afterEach(() => vi.useRealTimers());

/**
 * The cast hides that an unknown round gives undefined here.
 */
const info = (round: string): GroupInfo => store.chat(round)?.group as GroupInfo;

/**
 * Books an amount on a new run. The chat, task and agent belong to the run and not to the booking,
 * so the sums per round must join the two tables.
 */
const cost = (
  values: { agentId: string | null; chatId: string | null; taskId?: string },
  eur: number,
): void => {
  const runId = store.startRun({ kind: 'short', runtime: 'mock', ...values });
  store.bookCosts({ runId, agentId: values.agentId, model: null, tokensIn: 0, tokensOut: 0, usd: eur, eur });
};

/**
 * Writes the column directly, past the merge in `patchGroupSettings`, so that a test can store
 * text that is no valid settings object.
 */
function setSettings(round: string, stored: string | null): void {
  statement(store.db, 'UPDATE chats SET group_limits = ? WHERE id = ?').run(stored, round);
}

describe('a new round', () => {
  test('is created with its people, agents and project', () => {
    const project = testProject(store, 'prj_1');
    // Bo is listed before Ada, but Ada is expected first below, because the lead is sorted ahead
    // of the other members.
    const values = { title: 'Runde', memberIds: [bo, ada], leadId: ada, userId: OWNER_ID, peopleIds: [mia] };
    const round = store.createGroup(workspace, { ...values, projectId: project });
    expect(round).toMatchObject({ type: 'group', title: 'Runde', agentId: null, projectId: project });
    // No settings are stored yet, so the limits are the defaults. Without any pass the status is
    // idle and the counters are 0.
    expect(round.group).toEqual({
      leadId: ada,
      members: [
        { agentId: ada, role: 'lead', muted: false },
        { agentId: bo, role: 'member', muted: false },
      ],
      people: [
        { userId: OWNER_ID, name: null, role: 'owner' },
        { userId: mia, name: 'Mia', role: 'member', joined: expect.any(String) },
      ],
      limits: { maxPosts: 8, maxCostEur: 1, maxPingPong: 4 },
      status: 'idle',
      posts: 0,
      costEur: 0,
      postBase: 0,
      costBase: 0,
      memberCosts: {},
      mode: 'talk',
      goal: null,
      summary: null,
    });
    expect(store.canSee(round.id, mia)).toBe(true);
  });

  test('is not created when one of its people is unknown', () => {
    const values = { title: '', memberIds: [], leadId: null, userId: OWNER_ID, purpose: 'dm' as const };
    // The known person comes first, so the chat row and Mia's membership are already written when
    // the unknown id fails. The checks below show that the transaction takes both back.
    expect(() => store.createGroup(workspace, { ...values, peopleIds: [mia, 'usr_none'] })).toThrow();
    expect(valueStatement(store.db, "SELECT count(*) FROM chats WHERE type = 'group'").get()).toBe(0);
    expect(store.roundsOf(mia)).toEqual([]);
  });
});

test('two people share one direct conversation, whoever starts it', () => {
  const tom = store.addUser('Tom');
  // An ordinary round of the same two people, created first. `findDm` would return it if it did
  // not check the purpose.
  testRound(store, mia, [tom]);
  const dm = (userId: string, other: string): Chat =>
    store.createGroup(workspace, {
      title: '',
      memberIds: [],
      leadId: null,
      userId,
      purpose: 'dm',
      peopleIds: [other],
    });
  const { id, purpose } = dm(mia, tom);
  // Gives the second conversation a later creation time. `findDm` returns the oldest match, so the
  // first one wins for both orders of the two people.
  vi.advanceTimersByTime(1000);
  const later = dm(tom, mia).id;
  dm(OWNER_ID, tom);
  expect(purpose).toBe('dm');
  expect([store.findDm(mia, tom), store.findDm(tom, mia), store.findDm(mia, OWNER_ID)]).toEqual([
    id,
    id,
    null,
  ]);

  // Once Tom has left the first conversation it no longer matches, and the later one, which he
  // owns himself, is found instead.
  store.setRoundPerson(id, tom, false);
  expect(store.findDm(mia, tom)).toBe(later);
});

test('an agent that comes back keeps its session, but is no longer the lead', () => {
  const round = testRound(store, OWNER_ID, [], [ada, bo]);
  store.setGroupLead(round, bo);
  store.setGroupMuted(round, bo, true);
  store.setGroupSession(round, bo, { sessionRef: 's', systemHash: 'h', readUntil: 'msg_1' });
  // A missing field keeps its value and null clears it: `sessionRef` stays "s", while `systemHash`
  // becomes null.
  store.setGroupSession(round, bo, { readUntil: 'msg_2', systemHash: null });
  expect(info(round)).toMatchObject({
    leadId: bo,
    members: [{ agentId: bo, role: 'lead' }, { agentId: ada }],
  });

  vi.advanceTimersByTime(1000);
  store.removeGroupMember(round, bo);
  vi.advanceTimersByTime(1000);
  // The second removal finds no active membership, so the time of leaving stays at 12:00:01 and
  // does not move to 12:00:02.
  store.removeGroupMember(round, bo);
  expect(store.groupMembership(round, bo)).toEqual({
    joined: '2026-03-15T12:00:00.000Z',
    removed: '2026-03-15T12:00:01.000Z',
  });
  expect(info(round)).toMatchObject({
    leadId: null,
    members: [{ agentId: ada }],
    former: { [bo]: store.agent(bo)?.name },
  });
  expect(store.groupIdsForAgent(bo)).toEqual([]);

  // Coming back updates the existing row: the role is set to member and the removal is cleared,
  // while the joining time and the muting stay.
  store.addGroupMember(round, bo);
  expect(store.groupMembership(round, bo)).toEqual({ joined: '2026-03-15T12:00:00.000Z', removed: null });
  expect(store.groupMembers(round)).toEqual([
    { agentId: ada, role: 'member', muted: false },
    { agentId: bo, role: 'member', muted: true },
  ]);
  expect(store.groupSession(round, bo)).toEqual({ sessionRef: 's', systemHash: null, readUntil: 'msg_2' });
  expect(store.groupIdsForAgent(bo)).toEqual([round]);
  store.resetGroupSessions(round);
  // Ada never had a session, so hers reads as all null. Bo's must look the same after the reset.
  expect(store.groupSession(round, bo)).toEqual(store.groupSession(round, ada));

  store.setGroupLead(round, ada);
  // In SQL a comparison with null is never true, so every agent falls through to the role of
  // member.
  store.setGroupLead(round, null);
  expect(info(round)).toMatchObject({ leadId: null, members: [{ role: 'member' }, { role: 'member' }] });
});

describe('settings', () => {
  // Covers an empty column, JSON that is no object, broken JSON, and an object whose fields are
  // all unusable: a number as text, an unknown mode, a budget of 0 and an empty goal. Fields are
  // checked one by one, and each falls back to its default.
  test.each([null, '[1]', '{kaputt', '"x"', '{"maxPosts":"9","mode":"x","budgetEur":0,"goal":""}'])(
    'stored as %s are the usual ones',
    (stored) => {
      const round = testRound(store, OWNER_ID);
      setSettings(round, stored);
      expect(store.groupLimits(round)).toEqual({ maxPosts: 8, maxCostEur: 1, maxPingPong: 4 });
      expect(store.groupWork(round)).toEqual({
        mode: 'talk',
        goal: null,
        budgetEur: null,
        deadline: null,
        workStartedAt: null,
      });
    },
  );

  test("for limits and for work don't overwrite each other", () => {
    const round = testRound(store, OWNER_ID);
    const time = '2026-03-15T12:00:00.000Z';
    store.setGroupWork(round, { mode: 'work', goal: 'Fertig', deadline: time, workStartedAt: time });
    store.setGroupLimits(round, { maxPosts: 3, maxCostEur: 2, maxPingPong: 1 });
    // Null removes the key from the shared JSON object. The other work fields and the limits must
    // survive this.
    store.setGroupWork(round, { workStartedAt: null });
    expect(store.groupWork(round)).toMatchObject({ mode: 'work', goal: 'Fertig', deadline: time });
    expect(store.groupWork(round).workStartedAt).toBeNull();
    expect(store.groupLimits(round)).toEqual({ maxPosts: 3, maxCostEur: 2, maxPingPong: 1 });
  });
});

test('the costs of a work round count from its start and include its tasks', () => {
  const round = testRound(store, OWNER_ID, [], [ada, bo]);
  const task = testTask(store, bo, round);
  cost({ agentId: ada, chatId: round }, 1);
  // Puts the first booking before the start. Runs that begin exactly at the start do count, so the
  // clock need not move again.
  vi.advanceTimersByTime(1000);
  store.setGroupWork(round, { mode: 'work' });
  // Without a start time the work costs are 0, although 1 euro is already booked.
  expect(info(round).work).toEqual({ budgetEur: null, deadline: null, startedAt: null, costEur: 0 });

  const start = new Date().toISOString();
  store.setGroupWork(round, { workStartedAt: start });
  // The amounts are powers of two, so a sum shows which bookings are in it. The work costs are 2 +
  // 4 + 8 + 16 = 30: the 16 matches by chat and by task but counts once, and the 32 belongs to
  // another round. The costs per agent ignore the start, and leave out the 4 without an agent and
  // the 8 whose run has no chat.
  cost({ agentId: ada, chatId: round }, 2);
  cost({ agentId: null, chatId: round }, 4);
  cost({ agentId: bo, chatId: null, taskId: task }, 8);
  cost({ agentId: bo, chatId: round, taskId: task }, 16);
  cost({ agentId: bo, chatId: testRound(store, OWNER_ID) }, 32);
  expect(info(round)).toMatchObject({
    work: { startedAt: start, costEur: 2 + 4 + 8 + 16 },
    memberCosts: { [ada]: 1 + 2, [bo]: 16 },
  });
});

describe('a round that waits', () => {
  const waiting = (): string => {
    const round = testRound(store, OWNER_ID, [mia], [ada]);
    store.updateCycle(store.createCycle(round, null), { status: 'waiting' });
    return round;
  };
  const post = (round: string, mentions: readonly string[]): string => {
    const message = putMessage(store, round, { author: 'agent', agentId: ada });
    // An empty list is stored as null, so such a message does not count as a question.
    store.setMessageGroup(message, { mentions });
    return message;
  };

  test('waits for the people mentioned in the last question, and for no agent', () => {
    const round = waiting();
    post(round, [mia]);
    // "human" stands for the owner, who is also named by id; the set keeps one entry. Bo is
    // dropped because he is an agent.
    post(round, ['human', bo, mia, OWNER_ID]);
    post(round, []);
    expect(info(round)).toMatchObject({ status: 'waiting', waitingFor: [OWNER_ID, mia] });

    post(round, [mia]);
    // Mia was the only one asked. With her gone, the round falls back to waiting for its owner.
    store.setRoundPerson(round, mia, false);
    expect(info(round)).toMatchObject({ waitingFor: [OWNER_ID] });

    // The newest pass alone decides the state. A stopped one reads as idle but keeps its number of
    // posts.
    store.updateCycle(store.createCycle(round, null), { status: 'stopped', posts: 3 });
    expect(info(round)).toMatchObject({ status: 'idle', posts: 3 });
    expect(info(round)).not.toHaveProperty('waitingFor');
  });

  test('stays in the list when its mentions, settings or summary are unreadable', () => {
    const round = waiting();
    const message = post(round, [mia]);
    statement(store.db, "UPDATE messages SET mentions = '[kaputt' WHERE id = ?").run(message);
    putMessage(store, round, { card: '{kaputt' });
    setSettings(round, '{kaputt');
    store.archiveAgent(ada);
    expect(store.chats(mia).map((chat) => chat.id)).toContain(round);
    // Unreadable mentions yield no names at all, so the list is empty. The fallback to the owner
    // applies only when someone was named and has left.
    expect(info(round)).toMatchObject({ status: 'waiting', waitingFor: [], summary: null });
  });
});

test('the newest summary and the open pause cards are found among other cards', () => {
  const round = testRound(store, OWNER_ID);
  const paused = { type: 'group-paused', reason: 'posts' };
  const summary = (text: string): string =>
    putMessage(store, round, { card: { type: 'group-summary', text, untilId: null, posts: 12 } });
  summary('Alt');
  // Both summaries have the same time, so the row order decides.
  const newest = summary('Neu');
  const open = putMessage(store, round, { card: { ...paused, status: 'open' } });
  // The next three cards each miss one condition: the open status, the type, or the round.
  putMessage(store, round, { card: { ...paused, status: 'continued' } });
  putMessage(store, round, { card: { type: 'question', status: 'open' } });
  putMessage(store, testRound(store, OWNER_ID), { card: { ...paused, status: 'open' } });

  expect(info(round).summary).toEqual({ text: 'Neu', created: expect.any(String), messageId: newest });
  expect(store.openGroupPauseCards(round).map((message) => message.id)).toEqual([open]);
});

test('recent authors are listed newest first, once per message', () => {
  const round = testRound(store, OWNER_ID);
  // The message without an agent and the system message below are skipped. Ada appears twice,
  // because repeated authors are not merged.
  for (const agentId of [ada, bo, ada, null]) putMessage(store, round, { author: 'agent', agentId });
  putMessage(store, round, { author: 'system', agentId: bo });
  expect(store.recentAgentIds(round)).toEqual([ada, bo, ada]);
  expect(store.recentAgentIds(round, 2)).toEqual([ada, bo]);
});

test('a booking that is rolled back does not count for a round', () => {
  const round = testRound(store, mia, [], [ada]);
  const spent = () => [info(round).memberCosts, store.costs(mia).monthEur, store.costsPerUser().get(mia)];
  cost({ agentId: ada, chatId: round }, 1);
  // Reading here fills the cache with 1 euro before the transaction starts.
  expect(spent()).toEqual([{ [ada]: 1 }, 1, 1]);
  expect(() =>
    store.transaction(() => {
      cost({ agentId: ada, chatId: round }, 2);
      // Inside the transaction `memberCosts` sums into a temporary map, which gives 1 + 2 = 3. Had
      // it added the 2 euros to the cache, they would still be there after the rollback.
      expect(spent()).toEqual([{ [ada]: 3 }, 3, 3]);
      throw new Error('undone');
    }),
  ).toThrow('undone');
  expect(spent()).toEqual([{ [ada]: 1 }, 1, 1]);
});
