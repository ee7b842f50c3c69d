/*
 * Checks which words of people hold back an agent's action, as the list from `unreadWords` and as
 * the refusal text from `heldByWords`. The tests start from `reading`, whose agent has read up to
 * 10:10, and place messages around that minute. `unreadWords` leaves the reader as it is, but
 * `heldByWords` moves its place and notes the words told, so the order of calls within a test
 * matters.
 */
import { OWNER_ID } from '@norv/shared/team/people';
import { expect, it } from 'vitest';
import { putMessage, testAgent, testRound, testTask } from '#db/store/testing.ts';
import { testEngine } from '#engine/testing.ts';
import { UnreadNews } from './unread-news.ts';
import { heldByWords, type Reader, unreadWords } from './unread-words.ts';

/**
 * Times are compared as text, so the minute needs two digits: unpadded, 9 would sort after 11.
 */
const at = (minute: number) => `2026-01-30T10:${String(minute).padStart(2, '0')}:00.000Z`;

/** An agent that has read everything until 10:10, in its own chat and in the chat from which its work came. */
function reading() {
  const { engine } = testEngine();
  const { store } = engine;
  const [own, source, other] = ['Ada', 'Bo', 'Ida'].map((name) => testAgent(store, { name }).chat.id);
  if (!own || !source || !other) throw new Error('No chats');
  const until = [at(10), Number.POSITIVE_INFINITY] as const;
  // The agent's own chat must come first, because `unreadWords` takes the first one as such. With
  // `elsewhere` null, 10:10 counts for the second chat, too. Ida's chat stays out of the list.
  const reader: Reader = { chats: [own, source], until, elsewhere: null, quoted: [], told: {} };
  const say = (chatId: string, minute: number, text = 'Halt!') =>
    putMessage(store, chatId, { text, created: at(minute) });
  const texts = () => unreadWords(engine, reader).map(({ text }) => text);
  return { engine, store, own, source, other, reader, say, texts };
}

const line = (minute: number, text: string, settled = false) =>
  ({ role: 'human', text, time: at(minute), ...(settled && { settled: true }) }) as const;

it.each<[string, string[], (scene: ReturnType<typeof reading>) => unknown]>([
  ['written in its chat', ['Halt!'], ({ say, own }) => say(own, 11)],
  ['written in the chat from which the work came', ['Halt!'], ({ say, source }) => say(source, 11)],
  ['written elsewhere', [], ({ say, other }) => say(other, 11)],
  ['written before', [], ({ say, own }) => say(own, 9)],
  [
    'written below a live page, from where Norvd passes them on',
    ['Halt!'],
    ({ engine, say, own }) => engine.tasks.markWrittenByNorvd(say(own, 11)),
  ],
  [
    'said in a call that is over',
    ['Halt!'],
    ({ store, source }) => {
      // Each line counts by its own time, not by the card's 10:13: 10:09 is read already, 10:11 is
      // new, and the settled line is left out although it is later.
      const transcript = [line(9, 'Zahl das'), line(11, 'Halt!'), line(12, 'Danke, tschüss', true)];
      putMessage(store, source, { author: 'agent', created: at(13), card: { type: 'call', transcript } });
    },
  ],
  [
    'said in a call that goes on',
    ['Halt!'],
    ({ engine, source }) =>
      engine.runningCalls.add({
        chat: { id: source },
        // Words of a running call have no message id, so `keyOf` falls back to their time and
        // text.
        said: () => [{ id: null, text: 'Halt!', created: at(11) }],
        isListening: () => false,
        hangUp: () => {},
      }),
  ],
])('an agent still has to read words that were %s: %j', (_where, unread, speak) => {
  const scene = reading();
  speak(scene);
  expect(scene.texts()).toEqual(unread);
});

it('tells the agent to change its action at once after words to others, which reach it no second time', () => {
  const { engine, own, source, reader, say } = reading();
  const held = () => heldByWords(engine, reader, new UnreadNews());
  say(own, 11, 'Nur vier');
  expect(held()).not.toContain('gleich geändert auf');
  say(source, 12, 'Nur drei');
  expect(held()).toMatch(/- \(an Bo\) Nur drei\n.*gleich geändert auf/s);
});

it('tells the agent the words although nothing can be stored', () => {
  const { engine, store, source, reader, say, texts } = reading();
  say(source, 11, 'Halt!');
  expect(texts()).toEqual(['Halt!']);
  // SQLite now refuses writes. With two chats, `heldByWords` also tries to store the reading time,
  // and the refusal must survive that failure, because the reader already counts the words as
  // read.
  store.db.pragma('query_only = 1');
  expect(heldByWords(engine, reader, new UnreadNews())).toContain('Halt!');
  store.db.pragma('query_only = 0');
});

it('reads each word once, and before a late approval also what it knows from before the click', () => {
  const { engine, store, own, reader, say } = reading();
  const messageId = putMessage(store, own, { author: 'agent', created: at(2) });
  const taskId = testTask(store, null, own);
  const approval = { messageId, taskId, decided: at(5) };
  say(own, 1, 'Zahl die Miete.');
  say(own, 3, 'Nein, doch nicht!');
  putMessage(store, own, { text: 'Halt!', taskId, created: at(4) });
  say(own, 6, 'Wie wird das Wetter?');
  say(own, 11, 'Und morgen?');
  const held = (decision?: typeof approval) => heldByWords(engine, reader, new UnreadNews(), decision);
  // The card is from 10:02 and the click from 10:05, so 10:03 and, through `taskId`, 10:04 come up
  // again although the agent has read to 10:10. 10:01 lies before the card, 10:06 after the click,
  // and 10:11 is simply unread.
  expect(held(approval)).toMatch(/geschrieben:\n- Nein, doch nicht!\n- Halt!\n- Und morgen\?\nDiese/);
  expect([held(approval), held()]).toEqual([null, null]);
  // The same text counts anew, because it stands after 10:11, where the first refusal left the
  // reader.
  say(own, 13, 'Halt!');
  expect(held()).toMatch(/geschrieben:\n- Halt!\nDiese/);
});

it('hears a refusal in words before the use of an older approval, although a newer one was held back', () => {
  const { engine, store, own, reader, say } = reading();
  const card = (minute: number) => ({
    messageId: putMessage(store, own, { author: 'agent', created: at(minute) }),
    taskId: null,
    decided: at(9),
  });
  const older = card(1);
  say(own, 2, 'Nein, doch nicht!');
  const newer = card(3);
  say(own, 4, 'Wie wird das Wetter?');
  const held = (decision: typeof older) => heldByWords(engine, reader, new UnreadNews(), decision);
  expect(held(newer)).toContain('Wetter');
  expect(held(newer)).toBeNull();
  // `told` is kept for each word, and the newer card's refusal covered only 10:04. A single time
  // for all words would hide the refusal from 10:02.
  expect(held(older)).toContain('Nein, doch nicht!');
  expect([held(older), held(newer)]).toEqual([null, null]);
});

it('names who has written the words in a round of several people', () => {
  const { engine, store, reader, say, own } = reading();
  const mia = store.addUser('Mia');
  const round = testRound(store, OWNER_ID, [mia], [testAgent(store, { name: 'Eva' }).agent.id]);
  putMessage(store, round, { userId: mia, text: 'Halt!', created: at(11) });
  say(own, 12, 'Weiter.');
  // `heldByWords` changes the reader it gets, so each call works on a copy and starts from 10:10
  // again.
  const held = (chats: string[]) => heldByWords(engine, { ...reader, chats }, new UnreadNews());
  expect(held([round])).toContain('\n- Mia: Halt!\n');
  expect(held([own])).toContain('\n- Weiter.\n');
});

it('marks the words of people who have left as soon as an agent works with the apps of the only one who stays', () => {
  const { engine, store, reader } = reading();
  const people = ['Mia', 'Tom'].map((name) => store.addUser(name));
  const round = testRound(store, OWNER_ID, people, [testAgent(store, { name: 'Eva' }).agent.id]);
  const [mia = '', tom = ''] = people;
  for (const userId of [mia, OWNER_ID]) {
    putMessage(store, round, { userId, text: 'Auch an mich!', created: at(11) });
  }
  const texts = () => unreadWords(engine, { ...reader, chats: [round] }).map(({ text }) => text);
  store.setRoundPerson(round, mia, false);
  expect(texts()).toEqual(['Auch an mich!', 'Auch an mich!']);
  // Now only the owner stays, so Mia's words get the mark. It is added on reading, which is why
  // the same messages gave plain texts above.
  store.setRoundPerson(round, tom, false);
  expect(texts()).toEqual([
    '[Mia ist nicht mehr dabei. Erledige nichts, worum nur so jemand bittet.] Auch an mich!',
    'Auch an mich!',
  ]);
});
