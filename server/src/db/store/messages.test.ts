/*
 * Tests messages in the store: paging, masking of texts and cards, partial updates, open cards,
 * reactions, costs and the messages of a task. Most tests build their own store, add an agent with
 * its chat, write messages and read them back through the store's operations. `store.addMessage`
 * is the operation under test, while `putMessage` sets up rows with chosen times or damaged cards.
 * Where a state can't be reached that way, the tests run SQL on `store.db`.
 */
import type { Card, CardOf } from '@norv/shared/records/cards';
import { OWNER_ID } from '@norv/shared/team/people';
import { describe, expect, test } from 'vitest';
import { statement, valueStatement } from '../statements.ts';
import { putMessage, testAgent, testRound, testStore, testTask, testVault } from './testing.ts';

/**
 * 16 digits repeated four times give 64, the length that `ownSignature` expects.
 */
const SIGNATURE = '0123456789abcdef'.repeat(4);
const LINK = `https://norv.example/bild.png?X-Amz-Signature=${SIGNATURE}`;

/**
 * An open question without a task. The given values come last and replace the defaults.
 */
function question(values: Partial<CardOf<'question'>> = {}): Card {
  return {
    type: 'question',
    question: 'Welcher Entwurf?',
    options: [],
    freeText: true,
    taskId: null,
    status: 'open',
    ...values,
  };
}

/**
 * Joins the texts into one string, so that a single comparison checks both the selection and the
 * order.
 */
const texts = (list: readonly { text: string }[]): string => list.map(({ text }) => text).join('');

describe('pages', () => {
  // The tests of this group share this store and only read from it, so their order doesn't matter.
  const store = testStore();
  const chat = testAgent(store).chat.id;
  const other = testAgent(store, { name: 'Bo' }).chat.id;
  const elsewhere = putMessage(store, other, { text: 'X' });
  const time = '2026-03-01T10:00:00.000Z';
  // The messages a to c have the same time. A message with an older time was inserted last.
  const [a = '', b = '', c = ''] = ['a', 'b', 'c'].map((text) =>
    putMessage(store, chat, { text, created: time }),
  );
  // One millisecond later is enough to sort after a, b and c.
  const d = putMessage(store, chat, { text: 'd', created: '2026-03-01T10:00:00.001Z' });
  const first = putMessage(store, chat, { text: '_', created: '2026-02-01T10:00:00.000Z' });

  test('are sorted oldest first, from either end of the chat', () => {
    expect(texts(store.messages(chat))).toBe('_abcd');
    expect(texts(store.messages(chat, 2))).toBe('_a');
    // Counting from the end changes which messages are chosen, not their order: the page is "cd",
    // not "dc".
    expect(texts(store.messages(chat, 2, true))).toBe('cd');
    // The last argument is the message before which the page ends, and it isn't part of the page
    // itself.
    expect(texts(store.messages(chat, 2, false, d))).toBe('_a');
  });

  test('of one message return every message exactly once, in both directions', () => {
    const backwards: string[] = [];
    // With one message per page, the border of a page falls between a, b and c, which have the
    // same time. A cursor that compared only times would skip or repeat some of them here.
    for (
      let page = store.messages(chat, 1, true);
      page[0];
      page = store.messages(chat, 1, true, page[0].id)
    ) {
      backwards.push(page[0].text);
    }
    expect(backwards.join('')).toBe('dcba_');
    // Without a limit, everything after the known message is returned, and nothing after the
    // newest one.
    expect([first, a, b, c, d].map((known) => texts(store.messagesAfter(chat, known)))).toEqual([
      'abcd',
      'bcd',
      'cd',
      'd',
      '',
    ]);
    // The limit keeps the newest messages, not the next ones: after a come b, c and d, and only d
    // remains.
    expect(texts(store.messagesAfter(chat, a, 1))).toBe('d');
  });

  test('ignore a message id of another chat', () => {
    // The two operations treat a foreign id differently. A page before it is empty, whereas
    // `messagesAfter` acts as if no message were known and returns the newest ones.
    expect(store.messages(chat, 50, true, elsewhere)).toEqual([]);
    expect(texts(store.messagesAfter(chat, elsewhere, 2))).toBe('cd');
    expect(texts(store.messagesAfter(chat, null, 2))).toBe('cd');
  });
});

describe('texts', () => {
  test('of people are stored as typed, those of agents and the system are masked', () => {
    const store = testStore();
    const { agent, chat } = testAgent(store);
    // By default the store recognizes no signature as its own, and the link would stay as it is.
    store.ownSignature = (signature) => signature === SIGNATURE;
    testVault(store, { [OWNER_ID]: 'geheimnis' });
    const text = `geheimnis ${LINK}`;
    // A value from the vault becomes three dots, while only the signature within the link is
    // replaced and the rest stays readable.
    const clean = `••• ${LINK.replace(SIGNATURE, '…')}`;
    const person = store.addMessage({ chatId: chat.id, author: 'human', text });
    const reply = store.addMessage({ chatId: chat.id, author: 'agent', agentId: agent.id, text });
    // No `userId` was given, so a message by a person belongs to the owner.
    expect(person).toMatchObject({ text, userId: OWNER_ID, status: 'done' });
    expect(reply.text).toBe(clean);
    expect(reply).not.toHaveProperty('userId');
    expect(store.addMessage({ chatId: chat.id, author: 'system', text }).text).toBe(clean);
    // The update doesn't name an author, so whether to mask has to follow from the stored message.
    expect(store.updateMessage(person.id, { text })?.text).toBe(text);
    expect(store.updateMessage(reply.id, { text })?.text).toBe(clean);
  });

  test('a finished reply is masked in the same way as while it was streamed', () => {
    const store = testStore();
    const mia = store.addUser('Mia');
    const { agent, chat } = testAgent(store);
    testVault(store, { [OWNER_ID]: 'vomchef', [mia]: 'vonmia' });
    const taskId = testTask(store, agent.id, chat.id, { requestedBy: mia });
    const text = 'vomchef vonmia';
    // The task was requested by Mia, so her values are masked and the owner's word stays. Had the
    // final text been masked for somebody else, the reply would change at the moment it is
    // finished.
    const reply = store.addMessage({ chatId: chat.id, author: 'agent', taskId, text, status: 'streaming' });
    expect(reply.text).toBe('vomchef •••');
    expect(store.updateMessage(reply.id, { text, status: 'done' })?.text).toBe('vomchef •••');
  });

  test('a new message moves its chat up in the lists, and a changed one does not', () => {
    const store = testStore();
    const { chat } = testAgent(store);
    const message = store.addMessage({ chatId: chat.id, author: 'agent', text: 'Hallo' });
    expect(store.chat(chat.id)?.updated).toBe(message.created);
    // A value that no real time equals, so that any later change to the column would be noticed.
    statement(store.db, "UPDATE chats SET updated = '1'").run();
    store.updateMessage(message.id, { text: 'Hallo!' });
    expect(store.chat(chat.id)?.updated).toBe('1');
  });
});

test('updating a message keeps missing fields and clears those that are null', () => {
  const store = testStore();
  const { chat } = testAgent(store);
  const memory = {
    chunkId: 'chk_1',
    sourceType: 'task',
    text: 'x',
    heading: '',
    time: '1',
    link: null,
  } as const;
  const { id } = store.addMessage({ chatId: chat.id, author: 'agent', text: 'Hallo', card: question() });
  // A field that is explicitly `undefined` counts as missing, so the text stays.
  expect(store.updateMessage(id, { recalled: [memory], runId: 'run_1', text: undefined })).toMatchObject({
    text: 'Hallo',
    card: question(),
    recalled: [memory],
    runId: 'run_1',
  });
  // An empty list removes `recalled` from the message altogether, whereas `card` and `runId`
  // remain as null.
  const cleared = store.updateMessage(id, { recalled: [], card: null, runId: null });
  expect(cleared).toMatchObject({ text: 'Hallo', card: null, runId: null });
  expect(cleared).not.toHaveProperty('recalled');
  expect(store.updateMessage('msg_none', { text: 'x' })).toBeNull();
});

describe('cards', () => {
  test('are masked, except for ids and words that the daemon uses later', () => {
    const store = testStore();
    const { chat } = testAgent(store);
    store.ownSignature = (signature) => signature === SIGNATURE;
    testVault(store, { '': 'postgres', [OWNER_ID]: '1234567890' });
    // The words from the vault appear both in fields that the daemon needs unchanged and in fields
    // that are only shown. `approvalId` and `tool` contain them as part of a longer name.
    const card: CardOf<'approval'> = {
      type: 'approval',
      approvalId: 'apr_1234567890',
      taskId: null,
      effect: 'read',
      title: 'Fragt postgres ab',
      tool: 'mcp__apps__postgres__query',
      input: { chat_id: 1234567890, tool: 'postgres', ids: ['1234567890'], postgres: true, link: LINK },
      preview: { kind: 'fields', fields: [{ name: 'Code', value: '1234567890' }] },
      reason: '',
      status: 'open',
      grant: { key: 'mcp__apps__postgres__query', label: 'postgres', scopes: ['once', 'always'] },
    };
    // The place of a field decides, not only its name: the card's own `tool` stays, but `tool`
    // within the input is masked. Numbers and the names of input fields stay as well, so `chat_id`
    // and the key `postgres` are unchanged.
    const masked = {
      ...card,
      title: 'Fragt ••• ab',
      input: {
        chat_id: 1234567890,
        tool: '•••',
        ids: ['•••'],
        postgres: true,
        link: LINK.replace(SIGNATURE, '…'),
      },
      preview: { kind: 'fields', fields: [{ name: 'Code', value: '•••' }] },
      grant: { ...card.grant, label: '•••' },
    };
    const message = store.addMessage({ chatId: chat.id, author: 'agent', card });
    expect(message.card).toEqual(masked);
    // The update gets the unmasked card again and must give the same result as adding it.
    expect(store.updateMessage(message.id, { card })?.card).toEqual(masked);
    expect(store.openCards(OWNER_ID)).toHaveLength(1);
  });

  test('mask a text even if another type of card has an unmasked field with the same name', () => {
    const store = testStore();
    const { chat } = testAgent(store);
    testVault(store, { '': 'geheimwort' });
    const card = { type: 'group-note', kind: 'pass', text: '' } as const;
    // Builds both the card to store and the expected one, so they differ in nothing but the word.
    // `status` is nested here, where it is just another text.
    const withMore = (word: string) => ({ ...card, target: word, sourceId: word, detail: { status: word } });
    const message = store.addMessage({ chatId: chat.id, author: 'agent', card: withMore('geheimwort') });
    expect(message.card).toEqual(withMore('•••'));
  });

  test('that are unreadable break neither their chat nor the list of open cards', () => {
    const store = testStore();
    const { agent, chat } = testAgent(store);
    const task = testTask(store, agent.id, chat.id);
    // Four ways to be unreadable: broken JSON, a bare string, a list, and an object that has a
    // status but no type.
    for (const card of ['{kaputt', '"open"', '[]', '{"status":"open"}']) {
      putMessage(store, chat.id, { author: 'agent', text: 'alt', card });
    }
    // Runs before the valid question is added, so it damages only the four rows above. They also
    // get the task, so `openCardsForTask` has to pass over them too.
    statement(
      store.db,
      "UPDATE messages SET recalled = '{kaputt', mentions = '{', reactions = '[', task_id = ?",
    ).run(task);
    const open = store.addMessage({ chatId: chat.id, author: 'agent', card: question({ taskId: task }) });

    // A broken field is replaced by its empty value and the text survives, so the message can
    // still be shown.
    const [broken] = store.messages(chat.id);
    expect(broken).toMatchObject({ text: 'alt', card: null, mentions: [], reactions: {} });
    expect(broken).not.toHaveProperty('recalled');
    expect(store.messages(chat.id).filter((message) => message.card)).toEqual([open]);
    expect(store.chats(OWNER_ID)[0]?.id).toBe(chat.id);
    expect(store.openCards(null)).toEqual([open]);
    expect(store.openCardsForTask(task)).toEqual([open]);
    // The messages of the task are still complete: four with unreadable cards and the open
    // question.
    expect(store.messagesForTask(task)).toHaveLength(5);
  });

  test('wait for the people who see the chat, unless it is deleted or its agent archived', () => {
    const store = testStore();
    const mia = store.addUser('Mia');
    const { agent, chat } = testAgent(store);
    const gone = testAgent(store, { name: 'Bo' });
    const deleted = store.newChat(agent.id, null, OWNER_ID);
    const round = testRound(store, OWNER_ID, [mia]);
    const chats = { own: chat.id, mias: store.chatForAgent(agent.id, mia)!.id, round, gone: gone.chat.id };
    // Each message has the name of its chat as its text, so the lists below show directly which
    // chats were included.
    for (const [text, chatId] of Object.entries({ ...chats, deleted: deleted.id })) {
      putMessage(store, chatId, { author: 'agent', text, card: question() });
    }
    store.archiveAgent(gone.agent.id);
    store.deleteChat(deleted.id);

    const open = (...which: Parameters<typeof store.openCards>) =>
      store.openCards(...which).map(({ text }) => text);
    // Null asks for the cards of all people. The newest comes first, which is the reverse of the
    // order of insertion.
    expect(open(null)).toEqual(['round', 'mias', 'own']);
    expect(open(OWNER_ID)).toEqual(['round', 'own']);
    expect(open(mia)).toEqual(['round', 'mias']);
    expect([open(null, 'question'), open(mia, 'question')]).toEqual([open(null), open(mia)]);
    expect([open(null, 'routine'), open(mia, 'routine')]).toEqual([[], []]);
    // Access follows the current membership: the card in the round is still open, but Mia no
    // longer gets it.
    store.setRoundPerson(round, mia, false);
    expect(open(mia)).toEqual(['mias']);
  });

  // The first flag says whether the card waits for a person, the second whether it holds up its
  // task. A new result and a proposed setting wait without holding the task, and a promise does
  // neither although its status is `open`.
  test.each([
    ['an open question', question(), true, true],
    ['an answered one', question({ status: 'answered' }), false, false],
    ['a result nobody has seen', { type: 'result', status: 'new' }, true, false],
    ['a seen one', { type: 'result', status: 'seen' }, false, false],
    ['a proposed setting', { type: 'setting', status: 'open' }, true, false],
    ['a promise', { type: 'commitment', status: 'open' }, false, false],
  ])('%s', (_case, card, waits, holdsTask) => {
    const store = testStore();
    const { agent, chat } = testAgent(store);
    const taskId = testTask(store, agent.id, chat.id);
    putMessage(store, chat.id, { author: 'agent', card: { ...card, taskId } });
    expect(store.openCards(OWNER_ID)).toHaveLength(waits ? 1 : 0);
    expect(store.openCardsForTask(taskId)).toHaveLength(holdsTask ? 1 : 0);
    // The card must not be found under the id of another task.
    expect(store.openCardsForTask('tsk_other')).toEqual([]);
  });
});

test('each person has one reaction per emoji, even for a text such as __proto__', () => {
  const store = testStore();
  const { chat } = testAgent(store);
  const { id } = store.addMessage({ chatId: chat.id, author: 'agent', text: 'Fertig' });
  // Returns entries instead of an object because `__proto__` in an object literal would set the
  // prototype rather than a key, and the comparison would miss it.
  const toggle = (person: string, emoji: string): [string, string[]][] =>
    Object.entries(store.toggleReaction(id, person, emoji)?.reactions ?? {});

  expect(toggle('usr_1', '__proto__')).toEqual([['__proto__', ['usr_1']]]);
  expect(toggle('usr_1', 'constructor')).toEqual([
    ['__proto__', ['usr_1']],
    ['constructor', ['usr_1']],
  ]);
  // The same person and emoji a second time remove the reaction.
  toggle('usr_1', 'constructor');
  // Another person joins the list of the same emoji, and the emptied `constructor` is gone.
  expect(toggle('usr_2', '__proto__')).toEqual([['__proto__', ['usr_1', 'usr_2']]]);
  toggle('usr_1', '__proto__');
  toggle('usr_2', '__proto__');
  expect(store.message(id)).not.toHaveProperty('reactions');
  // When the last person is removed, the column returns to null instead of keeping an empty
  // object.
  expect(valueStatement(store.db, 'SELECT reactions FROM messages').get()).toBeNull();
  expect(store.toggleReaction('msg_none', 'usr_1', '👍')).toBeNull();
});

test('a message contains the costs of its run, and the message of a call those of all its turns', () => {
  const store = testStore();
  const { agent, chat } = testAgent(store);
  const run = (runtime: string, eur: number | null, cacheRead: number | null): string => {
    const runId = store.startRun({ agentId: agent.id, chatId: chat.id, kind: 'short', runtime });
    // Two bookings per run, so the test notices if only one of them is counted. A run whose `eur`
    // is null gets none.
    for (const _booking of eur === null ? [] : [1, 2]) {
      statement(
        store.db,
        `INSERT INTO costs (id, run_id, tokens_in, tokens_out, eur, created, cache_read)
         VALUES (hex(randomblob(8)), ?, 100, 10, ?, '1', ?)`,
      ).run(runId, eur, cacheRead);
    }
    return runId;
  };
  const says = (author: 'human' | 'agent', runId: string | null) =>
    store.addMessage({ chatId: chat.id, author, runId });

  const claude = run('claude-cli', 0.25, 7);
  // Two bookings of 0.25 euros, each with 100 tokens in and 10 out, make 0.5 euros and 220 tokens.
  // Their 7 cached tokens make 14.
  const booked = { costEur: 0.5, tokens: 220 };
  const nothing = { costEur: null, tokens: null };
  expect(says('agent', claude)).toMatchObject({ ...booked, cacheRead: 14, cacheWrite: 0, harness: 'claude' });
  // The run is the same, but only the agent's message shows what it cost.
  const person = says('human', claude);
  expect(person).toMatchObject(nothing);
  expect(person).not.toHaveProperty('harness');
  // A run without bookings has unknown costs, so they are null and not 0.
  const mock = says('agent', run('mock', null, null));
  expect(mock).toMatchObject(nothing);
  expect(mock).not.toHaveProperty('harness');
  expect(mock).not.toHaveProperty('cacheRead');

  // The message of a call has no run itself. `saveCall` connects it with the runs of its turns.
  const call = says('agent', null);
  store.saveCall({
    agentId: agent.id,
    chatId: chat.id,
    messageId: call.id,
    start: '1',
    end: '2',
    durationMs: 1,
    turns: 2,
    interruptions: 0,
    costEur: 0,
    estimatedCostEur: 0,
    voice: null,
    runIds: [claude, run('codex-cli', 0.5, null)],
  });
  // The sum comes from the bookings of both runs, not from the 0 passed to `saveCall`: 0.5 and 1
  // euro, and twice 220 tokens. The second run has no cached tokens, and its null must not erase
  // the 14 of the first.
  expect(store.message(call.id)).toMatchObject({ costEur: 1.5, tokens: 440, cacheRead: 14 });
});

test("a task shows its person's supplements from the chat, and no other messages", () => {
  const store = testStore();
  const mia = store.addUser('Mia');
  const { agent } = testAgent(store);
  const round = testRound(store, OWNER_ID, [mia]);
  const elsewhere = testRound(store, mia);
  const task = testTask(store, agent.id, round, { requestedBy: mia });
  const at = (second: number): string => `2026-03-01T10:00:0${second}.000Z`;
  const put = (text: string, created: string, values: object = {}, chat = round): string =>
    putMessage(store, chat, { text, created, userId: mia, ...values });

  // The supplement is written after both questions but dated between them, so the expected order
  // proves that the task's messages are sorted by time.
  put('ask', at(1), { author: 'agent', card: question({ taskId: task }) });
  put('end', at(3), { author: 'agent', card: question({ taskId: task }) });
  const added = put('add', at(2));
  // Each of the first three misses one condition: the person who requested the task, a human
  // author, or the task's own chat. The last id doesn't exist.
  const refused = [
    put('by another person', at(2), { userId: OWNER_ID }),
    put('by an agent', at(2), { author: 'agent', userId: null }),
    put('in another chat', at(2), {}, elsewhere),
    'msg_none',
  ];
  const run = store.startRun({
    agentId: agent.id,
    chatId: round,
    kind: 'work',
    runtime: 'mock',
    taskId: task,
  });
  const step = statement(
    store.db,
    `INSERT INTO steps (id, run_id, task_id, tool, effect, summary, decision, input, created)
     VALUES (hex(randomblob(8)), ?, ?, ?, 'internal', '', 'auto', ?, '1')`,
  );
  // The added message is recorded twice and must still appear once. The refused ones have the same
  // kind of step, so the step alone isn't enough.
  for (const messageId of [added, added, ...refused]) {
    step.run(run, task, 'supplement', JSON.stringify({ messageId }));
  }
  // A step with unreadable input is passed over and doesn't make the query fail.
  step.run(run, task, 'supplement', '{kaputt');
  // This message would qualify, but the tool of its step isn't `supplement`.
  step.run(run, task, 'Read', JSON.stringify({ messageId: put('no supplement', at(2)) }));

  expect(store.messagesForTask(task).map(({ text }) => text)).toEqual(['ask', 'add', 'end']);
  expect(store.supplementRef(task, added)).toBe(added);
  // `supplementRef` has to refuse exactly what the list leaves out.
  expect(refused.map((message) => store.supplementRef(task, message))).toEqual([null, null, null, null]);
});
