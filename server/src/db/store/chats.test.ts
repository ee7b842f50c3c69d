/*
 * Checks how the store lists, previews, creates, deletes and names chats, running the real queries
 * against a new test store for each test. The tests set up agents, rounds and messages through
 * helpers and store methods, and write rows or columns directly with SQL where a state or a
 * timestamp must be exact. They then read back through `chat`, `chats` and narrower readers.
 * Timestamps are often single digits such as '1' or '2', so that order and ties are fixed and
 * don't depend on the clock.
 */
import { noticeMarker } from '@norv/shared/messages/seen';
import { CEO_ID, OWNER_ID } from '@norv/shared/team/people';
import { beforeEach, describe, expect, test } from 'vitest';
import { statement } from '../statements.ts';
import type { Store } from './index.ts';
import { putMessage, testAgent, testRound, testStore } from './testing.ts';

let store: Store;
let mia: string;

beforeEach(() => {
  store = testStore();
  mia = store.addUser('Mia');
});

const listed = (person: string | null): string[] => store.chats(person).map((chat) => chat.id);

/**
 * The workspace id comes from the `workspaces` table, so the insert adds a row only if the store
 * already has a workspace. The id also serves as the path.
 */
function project(id = 'prj_1'): string {
  statement(
    store.db,
    `INSERT INTO projects (id, workspace_id, slug, name, path, created, updated)
     SELECT ?, id, '', '', ?, '1', '1' FROM workspaces`,
  ).run(id, id);
  return id;
}

test('the list holds the chats that a person may see, newest first and conversations with the CEO last', () => {
  const main = store.norvChat(null, OWNER_ID)!.id;
  const shared = testAgent(store);
  const own = testAgent(store, { name: 'Bo', visibility: 'private' }, mia).chat.id;
  const miasChat = store.chatForAgent(shared.agent.id, mia)!.id;
  const round = testRound(store, mia, [OWNER_ID]);
  const alone = testRound(store, mia);
  const gone = testAgent(store, { name: 'Cy' });
  store.archiveAgent(gone.agent.id);
  const order = [main, shared.chat.id, own, miasChat, round, alone];
  // Stamps run down from '6' for `main` to '1' for `alone`. Although `main` has the highest, it is
  // expected last, because the query sorts by `type = 'norv'` before `updated`. Six entries keep
  // the stamps at one digit, where text and numbers sort alike.
  for (const [i, chat] of order.entries()) {
    statement(store.db, 'UPDATE chats SET updated = ? WHERE id = ?').run(String(order.length - i), chat);
  }

  expect(listed(OWNER_ID)).toEqual([shared.chat.id, round, main]);
  expect(listed(mia)).toEqual([own, miasChat, round, alone]);
  // Without a person the visibility condition is dropped, so private chats of both people appear.
  // The chat of the archived agent is still absent.
  expect(listed(null)).toEqual([shared.chat.id, own, miasChat, round, alone, main]);

  // Deleting only sets a mark: the chat leaves the list but can still be read by its id. An
  // unknown id counts as not deleted, because the lookup finds no row and compares `undefined`
  // with 1.
  store.deleteChat(shared.chat.id);
  expect(listed(OWNER_ID)).toEqual([round, main]);
  expect(store.chat(shared.chat.id)?.title).toBe('Ada');
  expect(store.chatDeleted(shared.chat.id)).toBe(true);
  expect(store.chatDeleted(round)).toBe(false);
  expect(store.chatDeleted('chat_none')).toBe(false);
});

describe('the preview', () => {
  const preview = (chat: string): string | undefined => store.chat(chat)?.lastMessage?.text;

  test('is the newest message of the conversation', () => {
    const { agent, chat } = testAgent(store);
    expect(store.chat(chat.id)?.lastMessage).toBeNull();
    const at = (created: string) => ({ created, author: 'agent' as const, agentId: agent.id });
    putMessage(store, chat.id, { ...at('1'), text: 'alt' });
    putMessage(store, chat.id, { ...at('2'), text: 'zuerst' });
    // Shares the stamp '2' with the message before it. The higher rowid decides, so the one
    // inserted last is the newest.
    putMessage(store, chat.id, { ...at('2'), text: 'zuletzt' });
    // None of the next four messages may become the preview, though they come later: a question
    // card, a card with broken JSON, a system line, and a person's message to a task. The expected
    // result therefore keeps the stamp '2'. It has no `agentId`, which is added only in rounds.
    putMessage(store, chat.id, { ...at('3'), card: { type: 'question', question: 'R' } });
    putMessage(store, chat.id, { ...at('4'), card: '{kaputt' });
    putMessage(store, chat.id, { created: '5', author: 'system', text: 'Zeile' });
    store.addMessage({ chatId: chat.id, author: 'human', taskId: 'tsk_1', text: 'An den Auftrag' });
    expect(store.chat(chat.id)?.lastMessage).toEqual({ text: 'zuletzt', author: 'agent', created: '2' });

    putMessage(store, chat.id, {
      ...at('6'),
      card: { type: 'artifact', kind: 'html', title: 'P', version: 2 },
    });
    expect(preview(chat.id)).toBe('Seite: P (v2)');
  });

  test('names an attachment where there is no text, a voice memo first', () => {
    const { chat } = testAgent(store);
    const message = putMessage(store, chat.id);
    const attach = (id: string, kind: string): void => {
      statement(
        store.db,
        `INSERT INTO attachments (id, chat_id, message_id, name, mime, size, kind, path, created)
         VALUES (?, ?, ?, '', '', 0, ?, '', '1')`,
      ).run(id, chat.id, message, kind);
    };
    expect(preview(chat.id)).toBe('');
    attach('a', 'image');
    expect(preview(chat.id)).toBe('Bild');
    // The voice memo is attached after the image and still wins, because the query sorts `kind =
    // 'voice'` first. Attachments are read only while the message text is empty.
    attach('b', 'voice');
    expect(preview(chat.id)).toBe('Sprachmemo');
    putMessage(store, chat.id, { text: 'Text' });
    expect(preview(chat.id)).toBe('Text');
  });

  test('says in a round who wrote', () => {
    const round = testRound(store, OWNER_ID, [mia]);
    putMessage(store, round, { text: 'Hallo', userId: mia });
    expect(store.chat(round)?.lastMessage).toMatchObject({ text: 'Hallo', agentId: null, userId: mia });
  });
});

test('a chat shows a wait until the queue has nothing that waits, and an earlier failure until its person has seen it', () => {
  const { agent, chat } = testAgent(store);
  // Gives `undefined` and not an empty list when nothing is to be shown, since `toChat` leaves the
  // field out for '[]'.
  const notices = () => store.chat(chat.id)?.notices?.map(({ text }) => text);
  const line = { chatId: chat.id, author: 'system' } as const;
  store.addMessage({ ...line, text: 'Fehlgeschlagen', notice: 'until-read' });
  store.addMessage({ ...line, text: 'Wartet', notice: 'while-waiting' });
  // Puts both notices at '1', the stamp of the waiting turn below. A waiting notice shows only if
  // it is at least as new as the oldest waiting turn; the seen marker '1' further down must also
  // reach them. With equal stamps the rowid puts 'Wartet' first.
  statement(store.db, "UPDATE messages SET created = '1'").run();
  const reminder = { cause: 'commitment', ref: 'cmt_1', agentId: agent.id, chatId: chat.id } as const;
  const { nr } = store.addWaitingTurn({ ...reminder, created: '1' });
  // The query ignores waiting turns without a reason, so the notice depends on this one being set.
  store.updateWaitingTurn(nr, { reason: 'die Runde wartet auf Kurt' });
  store.addMessage({
    chatId: chat.id,
    author: 'agent',
    agentId: agent.id,
    text: 'Ein Ergebnis',
    runId: 'run_1',
  });
  expect(notices()).toEqual(['Wartet', 'Fehlgeschlagen']);
  // With no waiting turn left, `min(created)` is NULL and the comparison is never true, so only
  // the notice that lasts until it is read remains.
  store.removeWaitingTurn(nr);
  expect(notices()).toEqual(['Fehlgeschlagen']);
  store.addMessage({ chatId: chat.id, author: 'human', taskId: 'tsk_1', text: 'Bitte netto' });
  expect(notices()).toEqual(['Fehlgeschlagen']);
  // Another person's marker changes nothing: the query compares only markers of the chat's own
  // person, here the owner.
  store.moveSeenMarkers(mia, { [chat.id]: '1' });
  expect(notices()).toEqual(['Fehlgeschlagen']);
  store.moveSeenMarkers(OWNER_ID, { [noticeMarker(chat.id)]: '1' });
  expect(notices()).toBeUndefined();
});

test('the record of a round contains its state', () => {
  const round = testRound(store, mia, [OWNER_ID]);
  expect(store.chat(round)?.group?.people.map((person) => person.userId)).toEqual([mia, OWNER_ID]);
  expect(store.chat(testAgent(store).chat.id)).not.toHaveProperty('group');
});

test("a chat counts as running during an agent's turn, but not during tasks and helper runs", () => {
  const { agent, chat } = testAgent(store);
  const run = statement(
    store.db,
    `INSERT INTO runs (id, agent_id, chat_id, kind, runtime, status, start) VALUES (?, ?, ?, ?, 'mock', ?, '1')`,
  );
  // Each of the first four runs misses one condition of a running turn: the status, the agent, the
  // kind, the chat. Only the fifth meets them all.
  run.run('1', agent.id, chat.id, 'short', 'done');
  run.run('2', null, chat.id, 'short', 'running');
  run.run('3', agent.id, chat.id, 'work', 'running');
  run.run('4', agent.id, null, 'short', 'running');
  expect(store.chat(chat.id)?.running).toBe(false);
  run.run('5', agent.id, chat.id, 'short', 'running');
  expect(store.chat(chat.id)?.running).toBe(true);
  // The list finds running turns with a different subquery than `chat` does, so both paths need a
  // check.
  expect(store.chats(OWNER_ID).map(({ id, running }) => [id, running])).toContainEqual([chat.id, true]);
});

test('a project has a current chat per agent and person', () => {
  const { agent } = testAgent(store);
  const first = store.projectChat(agent.id, project(), mia);
  expect(first).toMatchObject({ created: true, chat: { projectId: 'prj_1', userId: mia, title: 'Ada' } });
  const second = store.newChat(agent.id, 'prj_1', mia);
  const current = (): string => store.projectChat(agent.id, 'prj_1', mia).chat.id;
  expect(current()).toBe(second.id);
  // '9' sorts after the stamp that `newChat` wrote, which makes the older chat the current one
  // again. Deleting it makes `projectChat` fall back to the second chat instead of creating a
  // third.
  statement(store.db, "UPDATE chats SET updated = '9' WHERE id = ?").run(first.chat.id);
  expect(current()).toBe(first.chat.id);
  store.deleteChat(first.chat.id);
  expect(current()).toBe(second.id);

  // The main chat belongs to no project.
  expect(store.chatForAgent(agent.id, mia)?.projectId).toBeNull();
  // Counts the main chats of the owner and of `mia` and the two project chats, of which the
  // deleted one is included.
  expect(store.chatIdsForAgent(agent.id)).toHaveLength(4);
  expect(() => store.newChat('agt_none', null, mia)).toThrow('Agent oder Projekt fehlt');
  expect(() => store.newChat(agent.id, 'prj_none', mia)).toThrow('Agent oder Projekt fehlt');
});

test('no direct chats are created for a private agent or the CEO', () => {
  const own = testAgent(store, { visibility: 'private' }, mia);
  // `ensureDirectChats` only fills gaps, so the existing chat must go first. It comes back for the
  // agent's owner alone; for the CEO the method returns before it looks at any person.
  store.deleteChat(own.chat.id);
  store.ensureDirectChats(own.agent.id);
  expect(store.chatForAgent(own.agent.id, mia)).not.toBeNull();
  expect(store.chatForAgent(own.agent.id, OWNER_ID)).toBeNull();

  const ceo = testAgent(store, { id: CEO_ID });
  store.deleteChat(ceo.chat.id);
  store.ensureDirectChats(CEO_ID);
  expect(store.chatForAgent(CEO_ID, OWNER_ID)).toBeNull();
});

test('a final topic is never replaced by a provisional one', () => {
  const { chat } = testAgent(store);
  store.setTopic(chat.id, 'Erste Worte');
  // Has no effect, because `setTopic` writes only where the topic is still NULL. `setTopicAi`
  // overwrites in any case and marks the topic as final.
  store.setTopic(chat.id, 'Zweite Worte');
  expect(store.chat(chat.id)?.topic).toBe('Erste Worte');
  expect(store.topicAi(chat.id)).toBe(false);
  store.setTopicAi(chat.id, 'Steuer');
  store.setTopic(chat.id, 'Dritte Worte');
  expect(store.chat(chat.id)?.topic).toBe('Steuer');
  expect(store.topicAi(chat.id)).toBe(true);
});

test('chats in projects and with the CEO need a generated topic once a person wrote in them', () => {
  const { agent, chat: direct } = testAgent(store);
  const silent = store.newChat(agent.id, project(), mia).id;
  const blank = store.newChat(agent.id, 'prj_1', mia).id;
  const inProject = store.newChat(agent.id, 'prj_1', mia).id;
  const reception = store.norvChat(null, OWNER_ID)!.id;
  putMessage(store, silent, { author: 'agent', text: 'Hallo' });
  // Only spaces and line breaks: the query trims them, so this doesn't count as a person's
  // message.
  putMessage(store, blank, { text: ' \n' });
  for (const chat of [direct.id, inProject, reception]) putMessage(store, chat, { text: 'Hallo' });
  const tom = store.addUser('Tom');
  const gone = testAgent(store).agent.id;
  const others = [store.newChat(gone, 'prj_1', mia).id, store.newChat(agent.id, 'prj_1', tom).id];
  for (const chat of others) putMessage(store, chat, { text: 'Hallo' });
  store.archiveAgent(gone);
  store.removeUser(tom);
  // The reception conversation is left out while it has no agent. The limit of 1 also shows that
  // excluded chats don't use up places in the result.
  expect(store.chatsWithoutAiTopic(1)).toEqual([inProject]);

  // Binding gives the reception conversation an active agent, so it now qualifies. Below, a final
  // topic removes one chat from the result and deletion the other.
  store.bindNorvChat(agent.id, 'Ada');
  expect(store.chatsWithoutAiTopic().sort()).toEqual([inProject, reception].sort());
  expect(store.chatsWithoutAiTopic(1)).toHaveLength(1);
  store.setTopicAi(inProject, 'Steuer');
  store.deleteChat(reception);
  expect(store.chatsWithoutAiTopic()).toEqual([]);
});

test('a chat forgets its session when it is deleted', () => {
  const { chat } = testAgent(store);
  store.setSessionRef(chat.id, 'ref');
  store.setSystemHash('chat', chat.id, 'abc');
  expect([store.sessionRef(chat.id), store.systemHash('chat', chat.id)]).toEqual(['ref', 'abc']);
  // The kind selects the table: 'task' looks in `tasks`, where no row has this chat's id.
  expect(store.systemHash('task', chat.id)).toBeNull();
  store.deleteChat(chat.id);
  expect(store.sessionRef(chat.id)).toBeNull();
});
