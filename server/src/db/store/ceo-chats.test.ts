/*
 * Checks the CEO's main conversations in the store: binding them to an agent, reuse of empty ones,
 * choice of the latest, the weekly check, names given by people, and search. Before each test a
 * new store is set up with a second person and a CEO who has taken over the owner's existing main
 * chat. The tests share that chat as `first`, and it starts without messages.
 */
import { CEO_ID, OWNER_ID } from '@norv/shared/team/people';
import { beforeEach, describe, expect, test } from 'vitest';
import { statement } from '../statements.ts';
import type { Store } from './index.ts';
import { putMessage, testAgent, testStore } from './testing.ts';

let store: Store;
let mia: string;
/** The main chat that exists before there is a CEO. */
let first: string;

beforeEach(() => {
  store = testStore();
  mia = store.addUser('Mia');
  // Must be read before the CEO is bound, while the chat can still be found without an agent.
  first = store.norvChat(null, OWNER_ID)!.id;
  testAgent(store, { id: CEO_ID, name: 'Carla' });
  store.bindNorvChat(CEO_ID, 'Carla');
});

/**
 * Returns an existing empty conversation if there is one. The owner's first call in a test
 * therefore yields `first`, unless something was written there before.
 */
const fresh = (person = OWNER_ID): string => store.newNorvChat(CEO_ID, person).chat.id;

/**
 * The message makes the conversation count as used, so that the next call gets another one.
 * `created` places it at a chosen time.
 */
function used(person = OWNER_ID, created?: string): string {
  const chat = fresh(person);
  putMessage(store, chat, { text: 'Hallo', ...(created && { created }) });
  return chat;
}

test('binding the CEO deletes its empty direct chats, and unbinding keeps the history', () => {
  const miasFirst = used(mia);
  const kept = store.newChat(CEO_ID, null, mia).id;
  putMessage(store, kept, { text: 'Hallo' });
  // This direct chat stays empty, so the binding below removes it, while `kept` survives thanks to
  // its message.
  store.newChat(CEO_ID, null, mia);
  store.setSessionRef(first, 'ref');
  store.bindNorvChat(CEO_ID, 'Chefin');
  expect(store.chats(OWNER_ID)).toMatchObject([{ id: first, agentId: CEO_ID, title: 'Chefin' }]);
  // The new title reaches the main conversation of each person, but a direct chat keeps the title
  // it had.
  expect(store.chats(mia).map((chat) => [chat.id, chat.title])).toEqual([
    [kept, 'Carla'],
    [miasFirst, 'Chefin'],
  ]);

  store.unbindNorvChat();
  expect(store.chat(first)).toMatchObject({ agentId: null, title: 'Norvd' });
  expect(store.chat(miasFirst)).toMatchObject({ agentId: null, lastMessage: { text: 'Hallo' } });
  expect(store.sessionRef(first)).toBeNull();
});

test('an empty conversation is reused', () => {
  expect(store.newNorvChat(CEO_ID, OWNER_ID)).toMatchObject({ created: false, chat: { id: first } });
  // Even a system line makes a conversation count as used.
  putMessage(store, first, { author: 'system', text: 'Zeile' });
  const second = store.newNorvChat(CEO_ID, OWNER_ID);
  expect(second).toMatchObject({ created: true, chat: { type: 'norv', title: 'Carla', topic: null } });
  expect(store.newNorvChat(CEO_ID, OWNER_ID)).toEqual({ ...second, created: false });
  expect(store.norvChatCount(CEO_ID, OWNER_ID)).toBe(2);

  store.updateNorvChat(second.chat.id, { archived: true });
  store.weeklyNorvChat(CEO_ID);
  // Three conversations exist by now, but neither the archived one nor the weekly check is
  // counted, which leaves `first`.
  expect(store.norvChatCount(CEO_ID, OWNER_ID)).toBe(1);
  // An archived conversation isn't reused, although it is empty.
  expect(fresh()).not.toBe(second.chat.id);
  expect(() => store.newNorvChat('agt_none', OWNER_ID)).toThrow('Agent fehlt');
});

test('the latest conversation is the one the person wrote in last', () => {
  const latest = (): string | undefined => store.norvChat(CEO_ID, OWNER_ID)?.id;
  const early = used(OWNER_ID, '2026-01-01');
  const late = used(OWNER_ID, '2026-01-02');
  // The agent's message is newer than anything in `late`, yet must not move `early` ahead, because
  // what counts is when the person wrote.
  putMessage(store, early, { author: 'agent', text: 'Neues', created: '2026-01-03' });
  const empty = fresh();
  const weekly = store.weeklyNorvChat(CEO_ID).id;
  putMessage(store, weekly, { text: 'Danke', created: '2026-01-04' });

  // From here the candidates are taken away one by one, which shows the ranking: conversations the
  // person wrote in, then an empty one, then the weekly check despite its newest message, and an
  // archived one as the last resort.
  expect(latest()).toBe(late);
  expect(store.chatForAgent(CEO_ID, OWNER_ID)?.id).toBe(late);
  store.updateNorvChat(late, { archived: true });
  expect(latest()).toBe(early);
  store.deleteChat(early);
  expect(latest()).toBe(empty);
  store.deleteChat(empty);
  expect(latest()).toBe(weekly);
  store.deleteChat(weekly);
  expect(latest()).toBe(late);
  expect(store.norvChat(CEO_ID, mia)).toBeNull();
});

test('the weekly check has one conversation, until it is deleted', () => {
  const weekly = store.weeklyNorvChat(CEO_ID);
  expect(weekly).toMatchObject({ purpose: 'weekly', pinned: true, topic: 'Wochencheck', userId: OWNER_ID });
  expect(store.topicAi(weekly.id)).toBe(true);
  store.updateNorvChat(weekly.id, { archived: true });
  // Archiving doesn't end the weekly conversation: the same one is returned, and no second one is
  // made.
  expect(store.weeklyNorvChat(CEO_ID).id).toBe(weekly.id);
  store.deleteChat(weekly.id);
  expect(store.weeklyNorvChat(CEO_ID).id).not.toBe(weekly.id);
});

test("a name given by a person stays, and other chats don't change", () => {
  store.updateNorvChat(first, { topic: 'Steuer', pinned: true });
  // An automatic topic must not replace the name that the person gave above.
  store.setTopic(first, 'Erste Worte');
  expect(store.chat(first)).toMatchObject({ topic: 'Steuer', pinned: true, archived: null });
  // Fields that are left out keep their value, here the topic. `archived` goes in as a boolean and
  // is stored as a string, or as null when it is taken back.
  store.updateNorvChat(first, { pinned: false, archived: true });
  expect(store.chat(first)).toMatchObject({ topic: 'Steuer', pinned: false, archived: expect.any(String) });
  store.updateNorvChat(first, { archived: false });
  expect(store.chat(first)?.archived).toBeNull();

  const direct = store.newChat(CEO_ID, null, mia);
  store.updateNorvChat(direct.id, { topic: 'x', pinned: true, archived: true });
  // The update applies to main conversations, so a direct chat with the same agent stays equal in
  // every field.
  expect(store.chat(direct.id)).toEqual(direct);
});

describe('searching', () => {
  const search = (query: string, limit?: number) => store.searchNorvChats(CEO_ID, OWNER_ID, query, limit);

  test('finds each conversation once, by its newest hit', () => {
    putMessage(store, first, { text: 'Die Steuer 2025', created: '2026-01-01' });
    const second = used();
    putMessage(store, second, { author: 'agent', text: 'steuer fertig', created: '2026-01-02' });
    putMessage(store, first, { text: 'STEUER 2026', created: '2026-01-03' });
    // The newest match in `first`, but system lines aren't searched. Otherwise its snippet and
    // time would replace those of 2026-01-03.
    putMessage(store, first, { author: 'system', text: 'Steuer', created: '2026-01-04' });
    putMessage(store, used(mia), { text: 'Steuer' });
    putMessage(store, testAgent(store).chat.id, { text: 'Steuer' });

    // Spaces around the query are ignored. The chats of Mia and of the other agent contain the
    // word too, but belong to another person or agent.
    expect(search(' steuer ')).toEqual([
      { chatId: first, snippet: 'STEUER 2026', created: '2026-01-03' },
      { chatId: second, snippet: 'steuer fertig', created: '2026-01-02' },
    ]);
    expect(search('steuer', 1)).toHaveLength(1);
    // A single character is too short to search for.
    expect(search('s')).toEqual([]);
    store.deleteChat(second);
    expect(search('steuer')).toHaveLength(1);
  });

  test('ignores the case of umlauts', () => {
    putMessage(store, first, { text: 'Überweisung an die Gärtnerei' });
    // SQLite's own `LIKE` and `lower()` fold only ASCII letters by default, so umlauts need
    // separate care. Each query must give exactly one hit.
    expect([search('überweisung'), search('GÄRTNEREI')]).toEqual(Array(2).fill([expect.anything()]));
  });

  test('treats no character of the query as a wildcard', () => {
    putMessage(store, first, { text: 'Es sind 50 Euro' });
    // As wildcards, `0%` would match the 0 in "50 Euro", and `5_` would match "50".
    expect(search('0%')).toEqual([]);
    expect(search('5_')).toEqual([]);
    putMessage(store, first, { text: 'Nimm 50% (brutto)' });
    expect(search('0% (b')).toMatchObject([{ snippet: 'Nimm 50% (brutto)' }]);
  });

  test('shows the surroundings of the hit on one line', () => {
    putMessage(store, first, { text: `${'a'.repeat(120)}\n\n das  Wort ${'b'.repeat(120)}` });
    // Runs of whitespace become one space, and the query matches in spite of its two. Around the 8
    // characters of the hit stand 50 before (49 a and a space) and 70 after (a space and 69 b),
    // with an ellipsis at each cut end.
    expect(search('das  wort')[0]?.snippet).toBe(`…${'a'.repeat(49)} das Wort ${'b'.repeat(69)}…`);

    // Cutting an emoji in half would leave an invalid character.
    const second = used();
    putMessage(store, second, { text: `${'😀'.repeat(40)}xWort${'😀'.repeat(40)}` });
    const snippet = search('xwort')[0]?.snippet ?? '';
    // With the `u` flag the pattern reads whole code points, so half of an emoji at either edge
    // would not match.
    expect(snippet).toMatch(/^…😀+xWort😀+…$/u);
    expect(snippet.isWellFormed()).toBe(true);
  });
});

test("the CEO's conversations are found without naming an agent", () => {
  // Detaches the chat from its agent directly in the table. A search without an agent then finds
  // it, while one that names the CEO doesn't fall back to it.
  statement(store.db, 'UPDATE chats SET agent_id = NULL WHERE id = ?').run(first);
  expect(store.norvChat(null, OWNER_ID)?.id).toBe(first);
  expect(store.norvChat(CEO_ID, OWNER_ID)).toBeNull();
});
