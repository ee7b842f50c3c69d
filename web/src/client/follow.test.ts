// Each test needs an answer or an event at an exact moment, or one that is lost, so the daemon is a fake.

import { afterAll, beforeAll, expect, test, vi } from 'vitest';
import type { ApprovalCard } from '../../../shared/src/records/cards.ts';
import { type FakeDaemon, startFakeDaemon, stopFakeDaemons } from '../../../test/fakes/daemon/daemon.ts';
import { type FakePage, openFakePage } from '../../../test/fakes/daemon/page.ts';
import { aChat, aMessage, anAgent, aRound, aTask } from '../../../test/fakes/records.ts';
import type { ClientState } from './store.ts';

vi.setConfig({ testTimeout: 30_000, hookTimeout: 30_000 });

/**
 * All tests share one daemon, one page and one store, so records from earlier tests remain. Tests
 * therefore look for their own ids or for the last message.
 */
let daemon: FakeDaemon;
let page: FakePage;
/**
 * These are only types. The modules themselves are imported in `beforeAll`, after the fake page
 * has been opened.
 */
let store: typeof import('./store.ts');
let loaders: typeof import('./loading/loaders.ts');
let opening: typeof import('./open-chat.ts');

const OTHER = aChat({ id: 'cht_other' });
const STREAM = aChat({ id: 'cht_stream' });

beforeAll(async () => {
  daemon = await startFakeDaemon({ app: { agents: [anAgent()], chats: [OTHER, STREAM] } });
  page = openFakePage(daemon.url);
  store = await import('./store.ts');
  loaders = await import('./loading/loaders.ts');
  opening = await import('./open-chat.ts');
  const { startClient } = await import('./start.ts');
  // A page loads everything again a second after its start. Here that would change the store in the middle of a test.
  vi.useFakeTimers({ toFake: ['setTimeout', 'clearTimeout'] });
  startClient();
  await until(({ connected, liveArtifacts }) => connected && liveArtifacts !== null);
  // The timer for the second load was set on the fake clock when the socket opened, so it no
  // longer fires after this switch.
  vi.useRealTimers();
});

afterAll(stopFakeDaemons);

/** Resolves as soon as the store's state matches. */
function until(fits: (state: ClientState) => boolean): Promise<void> {
  return new Promise((resolve) => {
    const look = () => {
      if (!fits(store.getAppState())) return;
      stop();
      resolve();
    };
    const stop = store.subscribeAppState(look);
    // Covers a state that matches already. It must run after `stop` is assigned, because `look`
    // calls `stop`.
    look();
  });
}

/** Resolves when the page has processed all events so far, including streamed text. */
async function caughtUp(): Promise<void> {
  const { memoryVersion } = store.getAppState();
  // Serves as a marker: events arrive in the order in which they were sent, so once this one has
  // raised the version, the earlier ones have been processed.
  daemon.emit({ type: 'memory.updated' });
  await until((state) => state.memoryVersion > memoryVersion);
}

test('events that arrive during a request are not lost', async () => {
  const held = daemon.hold('GET /api/state');
  const loading = loaders.loadAppState();
  await held.arrived;
  const card: ApprovalCard = {
    type: 'approval',
    approvalId: 'apr_1',
    taskId: null,
    effect: 'communicate',
    title: 'Mail an den Vermieter senden',
    tool: 'send_mail',
    input: {},
    preview: { kind: 'text', text: 'Hallo' },
    reason: 'Wirkt nach außen',
    status: 'open',
  };
  const message = aMessage({ chatId: STREAM.id, card });
  const chat = aChat({ title: 'Neu' });
  daemon.emit({ type: 'message.new', message });
  daemon.emit({ type: 'chat.updated', chat });
  // The chat was sent after the message, so its arrival shows that both events were processed
  // while the request was still held.
  await until(({ app }) => app?.chats.some(({ id }) => id === chat.id) ?? false);
  held.release();
  await loading;
  expect(store.getAppState().needsYou.map(({ id }) => id)).toContain(message.id);
  expect(store.getAppState().app?.chats.map(({ id }) => id)).toContain(chat.id);
});

test('a person who is added to a round also gets its existing tasks', async () => {
  const lastMessage = { created: '2026-03-01T08:00:00.000Z', text: 'Fertig', author: 'agent' } as const;
  const round = aChat({ type: 'group', group: aRound(), lastMessage });
  const task = aTask({ chatId: round.id });
  // The task is put into the daemon's state without an event of its own, so the page can only get
  // it by loading it because of the round.
  daemon.state.app.chats.push(round);
  daemon.state.app.tasks.push(task);
  daemon.emit({ type: 'chat.updated', chat: round });
  await until(({ app }) => app?.tasks.some(({ id }) => id === task.id) ?? false);
});

test('an answer is ignored if a later request was answered first', async () => {
  const held = daemon.hold('GET /api/state');
  const first = loaders.loadAppState();
  await held.arrived;
  // The name changes between the two requests. The first one is answered last and must not replace
  // the newer state.
  daemon.state.app.agents[0]!.name = 'Clara';
  await loaders.loadAppState();
  held.release();
  await first;
  expect(store.getAppState().app?.agents[0]?.name).toBe('Clara');
});

test('a chat that is opened at any moment of a streamed answer shows exactly the text of the daemon', async () => {
  const ANSWER = Array.from({ length: 150 }, (_, index) => `Wort ${index} 🙂 `).join('');
  for (let run = 0; run < 50; run++) {
    const message = aMessage({ chatId: STREAM.id, text: '', status: 'streaming' });
    daemon.emit({ type: 'message.new', message });
    await caughtUp();
    // Moves the moment of opening through the answer: run 0 opens the chat at the start, run 25 in
    // the middle.
    const open = (run / 50) * ANSWER.length;
    const held = daemon.hold('GET /api/chats/:id/messages');
    let opened: Promise<void> | undefined;
    for (let at = 0, piece = run; at < ANSWER.length; piece++) {
      if (!opened && at >= open) {
        // The last pieces have not arrived yet, but the loaded answer already contains them.
        opened = loaders.loadMessages(STREAM.id);
        await held.arrived;
      }
      // Pieces are 1 to 60 code units long, for example 1, 18, 35, 52 and 9 in run 0. Starting
      // `piece` at `run` shifts this sequence, so the cuts differ between runs and can also fall
      // inside an emoji, which takes two units.
      const delta = ANSWER.slice(at, at + 1 + ((piece * 17) % 60));
      daemon.emit({ type: 'message.delta', chatId: STREAM.id, messageId: message.id, delta, at });
      at += delta.length;
      // Frames are rarer than pieces, so streamed text is often still waiting outside the store
      // when the loaded messages arrive.
      if (piece % 10 === 0) page.frame();
      if (opened && piece % 30 === 0) held.release();
    }
    // If the chat was opened near the end, the loop may finish before it reaches a piece that
    // releases the request.
    held.release();
    await opened;
    await caughtUp();
    const shown = store.getAppState().messages[STREAM.id]?.find(({ id }) => id === message.id);
    expect(shown?.text).toBe(ANSWER);
  }
});

test('a missing piece of a streamed answer is loaded', async () => {
  const message = aMessage({ chatId: STREAM.id, text: 'Eins ', status: 'streaming' });
  await loaders.loadMessages(STREAM.id);
  daemon.emit({ type: 'message.new', message });
  const piece = { type: 'message.delta', chatId: STREAM.id, messageId: message.id } as const;
  // Changes only the daemon's record and sends no event, so the page can't know of this piece.
  daemon.state.messages[STREAM.id]!.at(-1)!.text += 'zwei ';
  // The page has the 5 characters of "Eins ", but this piece starts at 10. The gap from 5 to 10
  // shows that text is missing.
  daemon.emit({ ...piece, delta: 'drei', at: 10 });
  await caughtUp();
  await until(({ messages }) => messages[STREAM.id]?.at(-1)?.text === 'Eins zwei drei');
});

test('streamed text changes the store once per frame and leaves other chats untouched', async () => {
  const message = aMessage({ chatId: STREAM.id, text: '', status: 'streaming' });
  daemon.emit({ type: 'message.new', message });
  await until(({ messages }) => messages[STREAM.id]?.at(-1)?.id === message.id);
  daemon.state.messages[OTHER.id] = [aMessage({ chatId: OTHER.id })];
  await loaders.loadMessages(OTHER.id);
  const other = store.getAppState().messages[OTHER.id];
  expect(other).toHaveLength(1);
  let changes = 0;
  let frames = 0;
  const stop = store.subscribeAppState(() => {
    changes += 1;
  });
  for (let index = 0; index < 5000; index++) {
    daemon.emit({ type: 'message.delta', chatId: STREAM.id, messageId: message.id, delta: 'x', at: index });
  }
  // `setImmediate` lets arriving events in, and the test itself runs each frame. A turn counts as
  // a frame only if the page has requested one, so `frames` is the upper limit for changes to the
  // store.
  while (store.getAppState().messages[STREAM.id]?.at(-1)?.text.length !== 5000) {
    await new Promise(setImmediate);
    if (page.frames > 0) frames += 1;
    page.frame();
  }
  stop();
  expect(changes).toBeLessThanOrEqual(frames);
  // Compares identity, not content: the list of the other chat must remain the same array while
  // text streams into this one.
  expect(store.getAppState().messages[OTHER.id]).toBe(other);
});

test('a new chat opens as soon as its record arrives, by answer or by event', async () => {
  const answered = aChat({ title: 'Aus der Antwort' });
  opening.openChat(answered);
  expect(location.hash).toBe(`#/chats/${answered.id}`);
  expect(store.getAppState().app?.chats).toContainEqual(answered);

  const announced = aChat({ title: 'Nur die Id' });
  opening.openChat(announced.id);
  // With only an id, the address stays at the previous chat until the record arrives.
  expect(location.hash).toBe(`#/chats/${answered.id}`);
  daemon.emit({ type: 'chat.updated', chat: announced });
  await until(({ app }) => app?.chats.some(({ id }) => id === announced.id) ?? false);
  expect(location.hash).toBe(`#/chats/${announced.id}`);

  // The open chat is removed.
  daemon.emit({ type: 'chat.removed', chatId: announced.id, replacement: answered.id });
  await until(({ app }) => !app?.chats.some(({ id }) => id === announced.id));
  // The store may lose the chat before the address has changed, so the page gets time to finish
  // its work before the check.
  await page.settled();
  await new Promise((resolve) => setTimeout(resolve));
  expect(location.hash).toBe(`#/chats/${answered.id}`);
});
