/*
 * Checks who may see chats, tasks and agents, and for whom a message is meant. Rules that exist
 * twice, as an operation on one record and as a condition or shorter query for lists, are run on
 * the same data and must agree. Each test gets a fresh store with the owner and two members, Mia
 * and Tom. In most rounds Mia is the owner and not the workspace owner, which shows that the
 * latter has no special access to them.
 */
import type { Card } from '@norv/shared/records/cards';
import type { Message } from '@norv/shared/records/message';
import { OWNER_ID } from '@norv/shared/team/people';
import { afterEach, beforeEach, describe, expect, test, vi } from 'vitest';
import { statement, valueStatement } from '../statements.ts';
import { tx } from '../tx.ts';
import type { Store } from './index.ts';
import { CHAT_SEES, chatSeesParams, TASK_SEES } from './people.ts';
import { testAgent, testRound, testStore, testTask } from './testing.ts';

let store: Store;
let mia: string;
let tom: string;

beforeEach(() => {
  store = testStore();
  // Both may be created within the same millisecond. `users` then falls back to the order of
  // insertion, so Mia has to be added first.
  mia = store.addUser('Mia');
  tom = store.addUser('Tom');
});

afterEach(() => {
  vi.useRealTimers();
});

describe('people', () => {
  test('are listed with the owner first, and removed for good', () => {
    expect(store.users().map((user) => [user.id, user.name, user.role])).toEqual([
      [OWNER_ID, null, 'owner'],
      [mia, 'Mia', 'member'],
      [tom, 'Tom', 'member'],
    ]);
    store.removeUser(mia);
    store.renameUser(tom, null);
    expect(store.users().map((user) => [user.id, user.name])).toEqual([
      [OWNER_ID, null],
      [tom, null],
    ]);
    expect(store.user(mia)).toBeNull();
    // Removing only marks the row, so Mia is still listed here while `users` and `user` skip her.
    expect(store.everyUserId()).toEqual([OWNER_ID, mia, tom]);
    expect(store.hasMembers()).toBe(true);
    store.removeUser(tom);
    expect(store.hasMembers()).toBe(false);
    expect(() => store.removeUser(OWNER_ID)).toThrow('Der Besitzer lässt sich nicht entfernen');
  });

  test('are found by their devices until these are signed out', () => {
    const add = statement(
      store.db,
      `INSERT INTO devices (id, workspace_id, name, platform, token_hash, created, revoked, user_id)
       VALUES (?, 'ws', '', 'ios', ?, '1', ?, ?)`,
    );
    add.run('dev_1', 'a', null, mia);
    add.run('dev_2', 'b', '2', mia);
    // 'local' needs no row and stands for the owner. A revoked device and an unknown one both give
    // null.
    expect(['local', 'dev_1', 'dev_2', 'dev_3'].map((device) => store.deviceUser(device))).toEqual([
      OWNER_ID,
      mia,
      null,
      null,
    ]);
  });
});

/** Compares the SQL conditions for lists with the operations for single chats. Both must apply the same rules. */
function seenBy(person: string): { rows: unknown[]; tasks: unknown[] } {
  // `CHAT_SEES` takes any alias and three parameters, the first of which says whether rows without
  // a chat are visible. `TASK_SEES` is bound to the alias `t` and takes the person twice. Neither
  // query sorts, so the expected titles are written in the order in which the tasks were inserted.
  return {
    rows: valueStatement(store.db, `SELECT title FROM tasks x WHERE ${CHAT_SEES('x')}`).all(
      ...chatSeesParams(person),
    ),
    tasks: valueStatement(store.db, `SELECT title FROM tasks t WHERE ${TASK_SEES}`).all(person, person),
  };
}

test('a chat is seen by its person and by the people of a round, in checks and in lists', () => {
  const { agent, chat: ownersChat } = testAgent(store);
  const miasChat = store.chatForAgent(agent.id, mia)!.id;
  const round = testRound(store, mia, [tom]);
  // The keys become the titles of the tasks, so that the results of the SQL conditions can be
  // compared with those of `canSee`.
  const places = { none: null, owner: ownersChat.id, mia: miasChat, round };
  for (const [title, chat] of Object.entries(places)) {
    const task = testTask(store, agent.id, chat);
    statement(store.db, 'UPDATE tasks SET title = ? WHERE id = ?').run(title, task);
  }

  // The owner sees tasks without a chat, but neither Mia's chat nor a round without the owner in
  // it.
  const seen: [string, string[]][] = [
    [OWNER_ID, ['none', 'owner']],
    [mia, ['mia', 'round']],
    [tom, ['round']],
  ];
  for (const [person, titles] of seen) {
    const visible = Object.entries(places).filter(([, chat]) => store.canSee(chat, person));
    expect(visible.map(([title]) => title)).toEqual(titles);
    expect(seenBy(person)).toEqual({ rows: titles, tasks: titles });
  }
  // An unknown chat is visible to nobody, unlike a missing one (null), which the owner may see.
  expect(store.canSee('chat_none', OWNER_ID)).toBe(false);

  // After a person is removed, nobody else may see their chats, not even the owner.
  store.removeUser(mia);
  expect(store.canSee(miasChat, OWNER_ID)).toBe(false);
  expect(store.chats(OWNER_ID).map((chat) => chat.id)).not.toContain(miasChat);
});

describe('rounds', () => {
  test('start a new membership for a person who comes back', () => {
    vi.useFakeTimers({ now: new Date('2026-01-01T00:00:00Z') });
    const round = testRound(store, OWNER_ID, [mia, tom]);
    expect(store.canSee(round, mia)).toBe(true);
    store.setRoundPerson(round, mia, false);
    expect(store.canSee(round, mia)).toBe(false);
    expect(store.roundsOf(mia)).toEqual([]);

    vi.setSystemTime(new Date('2026-01-02T00:00:00Z'));
    // The old row is updated, not a second one added. Its `joined` moves to January 2, which puts
    // Mia after Tom although her row is older.
    store.setRoundPerson(round, mia, true);
    expect(store.canSee(round, mia)).toBe(true);
    expect(store.roundsOf(mia)).toEqual([round]);
    store.writeSetting('owner:profile', '{"name":"Ida"}');
    expect(store.groupPeople(round, OWNER_ID)).toEqual([
      { userId: OWNER_ID, name: 'Ida', role: 'owner' },
      { userId: tom, name: 'Tom', role: 'member', joined: '2026-01-01T00:00:00.000Z' },
      { userId: mia, name: 'Mia', role: 'member', joined: '2026-01-02T00:00:00.000Z' },
    ]);

    // People who have left the team read nothing any more, also if the conversation was theirs.
    const begunByMia = testRound(store, mia, [tom]);
    // This leaves the round and its memberships as they are. Mia drops out because both calls
    // below look each person up among those who were not removed.
    store.removeUser(mia);
    expect(store.groupPeople(begunByMia, mia).map(({ userId }) => userId)).toEqual([tom]);
    expect(store.addressees({ chatId: begunByMia, author: 'system', taskId: null, card: null })).toEqual([
      tom,
    ]);
  });

  test("don't cache a membership that is rolled back", () => {
    const round = testRound(store, OWNER_ID);
    expect(() =>
      tx(store.db, () => {
        store.setRoundPerson(round, mia, true);
        // This read sees the uncommitted membership. If it were cached, Mia would still see the
        // round after the rollback, because nothing clears the entry then.
        expect(store.canSee(round, mia)).toBe(true);
        throw new Error('no');
      }),
    ).toThrow('no');
    expect(store.canSee(round, mia)).toBe(false);
  });

  test('are a principal of their own', () => {
    const { agent, chat: ownersChat } = testAgent(store);
    const miasChat = store.chatForAgent(agent.id, mia)!.id;
    const shared = testRound(store, mia, [tom]);
    const alone = testRound(store, mia);

    expect(store.principalOf(null)).toBe(OWNER_ID);
    expect(store.principalOf('chat_none')).toBe(OWNER_ID);
    expect(store.principalOf(miasChat)).toBe(mia);
    // A round is its own principal even when nobody but its owner is in it.
    expect(store.principalOf(alone)).toBe(alone);

    // A person may read what belongs to their rounds. A round may read only what belongs to itself.
    expect(store.inContext(shared, tom)).toBe(true);
    expect(store.inContext(shared, OWNER_ID)).toBe(false);
    expect(store.inContext(miasChat, shared)).toBe(false);
    expect(store.inContext(null, shared)).toBe(false);
    expect(store.inContext(shared, shared)).toBe(true);
    expect(store.sameContext(miasChat, shared)).toBe(false);
    // No chat and the owner's chat both lead to the principal `OWNER_ID`, so they are the same
    // context.
    expect(store.sameContext(null, ownersChat.id)).toBe(true);

    expect(store.appsPrincipal(shared, tom)).toBe(shared);
    // Apps follow another rule than `principalOf`: a round with one person uses that person's
    // apps, since nobody else reads along.
    expect(store.appsPrincipal(alone, mia)).toBe(mia);
    expect(store.appsPrincipal(null, mia)).toBe(mia);
  });
});

test('a private agent is visible only to its person, and in no round with other people', () => {
  const shared = testAgent(store).agent;
  const own = testAgent(store, { name: 'Bo', visibility: 'private' }, mia).agent;
  const alone = testRound(store, mia);
  const withTom = testRound(store, mia, [tom]);

  // Everybody behind the principal must be allowed to see the agent. Behind `alone` there is only
  // Mia; behind `withTom` there is also Tom, which is enough to hide it.
  const cases: [string, boolean][] = [
    [OWNER_ID, false],
    [mia, true],
    [tom, false],
    [alone, true],
    [withTom, false],
  ];
  for (const [principal, sees] of cases) {
    expect(store.seesAgent(own.id, principal)).toBe(sees);
    expect(store.agentsFor(principal).map((agent) => agent.id)).toEqual(
      sees ? [shared.id, own.id] : [shared.id],
    );
    // Colleagues carry only some of the fields, so this compares a subset. Both lists must still
    // have the same agents in the same order.
    expect(store.agentsFor(principal)).toMatchObject(store.colleaguesFor(principal));
  }

  store.archiveAgent(shared.id);
  // Archiving takes an agent out of the lists, but whoever could see it can still open it by its
  // id.
  expect(store.seesAgent(shared.id, tom)).toBe(true);
  expect([store.agentsFor(tom), store.colleaguesFor(tom)]).toEqual([[], []]);
  expect(store.seesAgent(null, mia)).toBe(false);
  expect(store.seesAgent('agt_none', mia)).toBe(false);
});

describe('a message', () => {
  // The defaults describe a plain message of an agent, without card or task, and each call
  // overrides only what it is about.
  const addressees = (chatId: string, message: Partial<Message>): string[] =>
    store.addressees({ chatId, author: 'agent', taskId: null, card: null, ...message });

  test('in a chat is for its person', () => {
    const { agent } = testAgent(store);
    const miasChat = store.chatForAgent(agent.id, mia)!.id;
    // Outside of rounds the chat's person is returned before mentions are looked at.
    expect(addressees(miasChat, { mentions: ['human'] })).toEqual([mia]);
    expect(addressees('chat_none', {})).toEqual([OWNER_ID]);
  });

  test('in a round is for the people it concerns', () => {
    const round = testRound(store, mia, [tom]);
    const { agent } = testAgent(store);
    const task = testTask(store, agent.id, round, { requestedBy: tom });
    // The workspace owner is not in this round, so the task's cards need somebody else to go to.
    const foreign = testTask(store, agent.id, round, { requestedBy: OWNER_ID });
    const result = { type: 'result', taskId: task } as Card;

    expect(addressees(round, { card: result })).toEqual([tom]);
    // The card names no task itself, so the one on the message has to lead to Tom.
    expect(addressees(round, { card: { type: 'sign-in' } as Card, taskId: task })).toEqual([tom]);
    // The person who requested this task is not in the round.
    expect(addressees(round, { card: { ...result, taskId: foreign } as Card })).toEqual([mia]);
    // An agent speaks to everybody, also about a task. A system line about the task is for who has to act.
    expect(addressees(round, { taskId: task })).toEqual([mia, tom]);
    expect(addressees(round, { author: 'system', taskId: task })).toEqual([tom]);

    // 'human' stands for the round's owner, here Mia, and the set merges it with her own id. The
    // agent's id is dropped because it is no person of the round.
    expect(addressees(round, { mentions: ['human', mia, agent.id] })).toEqual([mia]);
    expect(addressees(round, { mentions: [tom, 'human'] })).toEqual([tom, mia]);
    // No mentioned person is in the round, so the message goes to everybody instead of nobody.
    expect(addressees(round, { mentions: [OWNER_ID] })).toEqual([mia, tom]);
    // Mentions count only in messages of agents. What a person writes goes to everybody but its
    // author.
    expect(addressees(round, { author: 'human', userId: tom, mentions: [tom] })).toEqual([mia]);
    // Without a `userId` the round's owner counts as the author, which leaves Tom.
    expect(addressees(round, { author: 'human' })).toEqual([tom]);
    expect(addressees(round, { author: 'system' })).toEqual([mia, tom]);
    // As a plain message of an agent this would reach both, but the result of a round is for its
    // owner alone.
    expect(addressees(round, { card: { type: 'round-result' } as Card })).toEqual([mia]);

    // Once Tom has left, cards of the task that he requested go to the round's owner, as for the
    // foreign task above.
    store.setRoundPerson(round, tom, false);
    expect(addressees(round, { card: result })).toEqual([mia]);
  });
});
