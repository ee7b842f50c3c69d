import type { EventBatch } from '@norv/nostr/messages';
import { afterEach, beforeEach, expect, test, vi } from 'vitest';
import { WebSocket } from 'ws';
import { LiveEvents } from './live-events.ts';

beforeEach(() => void vi.useFakeTimers());
afterEach(() => void vi.useRealTimers());

/** Opens a page's socket that records all messages. */
function openPage(live: LiveEvents, query = '') {
  const messages: { type: string; seq: number }[] = [];
  const page = { messages, isClosed: false };
  const socket = {
    readyState: WebSocket.OPEN,
    bufferedAmount: 0,
    on() {},
    send: (text: string) => messages.push(JSON.parse(text)),
    close() {
      page.isClosed = true;
    },
  };
  void live.accept(socket as unknown as WebSocket, new URLSearchParams(query));
  return page;
}

const numbered = (...seqs: number[]) => seqs.map((seq) => ({ seq, event: { type: `e${seq}` } }));
const batch = (boot: string, ...seqs: number[]): EventBatch => ({ boot, events: numbered(...seqs) });
const hello = (seq: number, boot = 'a') => ({ version: '1', boot, seq });

test('events whose batch was lost are fetched, in order and once', async () => {
  const asked: string[] = [];
  const live = new LiveEvents(async (path) => {
    asked.push(path);
    // This batch arrives during the request, and contains an event that is also in the answer.
    live.receive(batch('a', 4, 5));
    return { boot: 'a', seq: 4, reload: false, events: numbered(2, 3, 4) };
  });
  const page = openPage(live);
  live.greeted(hello(1));
  live.greeted(hello(3));
  await vi.advanceTimersByTimeAsync(3000);
  expect(asked).toEqual(['/api/events?since=1&boot=a']);
  expect(page.messages.map(({ type }) => type)).toEqual(['hello', 'e2', 'e3', 'e4', 'e5']);

  // No event is lost if the answer to a greeting arrives before the events that it counts.
  live.greeted(hello(6));
  live.receive(batch('a', 6));
  await vi.advanceTimersByTimeAsync(3000);
  expect([asked.length, page.isClosed]).toEqual([1, false]);
});

test.each<[name: string, lose: (live: LiveEvents) => void]>([
  ['a silence', () => vi.advanceTimersByTime(60_000)],
  ['a lost link', (live) => live.loseLink()],
  ['a restart', (live) => live.receive(batch('b', 1))],
  ['too many events', (live) => live.receive({ boot: 'a', events: [{ seq: 9, event: { type: 'reload' } }] })],
])('after %s the pages connect again, which makes them load everything', (_name, lose) => {
  const live = new LiveEvents(async () => null);
  live.greeted(hello(1));
  const page = openPage(live);
  live.greeted(hello(1));
  expect(page.isClosed).toBe(false);
  lose(live);
  live.greeted(hello(1, live.hello.boot ?? ''));
  expect(page.isClosed).toBe(true);
});

test.each<[name: string, ms: number, lose: (live: LiveEvents) => void]>([
  ['a server that answers no more', 80_000, () => {}],
  ['a server that answers neither a request nor a greeting', 31_000, (live) => live.missAnswer()],
  ['a relay that stays away', 15_000, (live) => live.loseLink()],
])('%s closes the pages’ sockets until it answers again', (_name, ms, lose) => {
  const live = new LiveEvents(async () => null);
  live.greeted(hello(1));
  const page = openPage(live);
  lose(live);
  vi.advanceTimersByTime(5000);
  expect([live.isAway, page.isClosed]).toEqual([false, false]);
  vi.advanceTimersByTime(ms);
  expect([live.isAway, page.isClosed]).toEqual([true, true]);
  live.greeted(hello(1));
  expect(live.isAway).toBe(false);
});

test('no events are missed if the connection is lost before the first answer to a greeting', () => {
  const live = new LiveEvents(async () => null);
  const page = openPage(live);
  live.receive(batch('a', 1));
  live.loseLink();
  // Events 2 to 4 were sent while the connection was lost.
  live.receive(batch('a', 5));
  live.greeted(hello(5));
  expect(page.isClosed).toBe(true);
});

test('events that a relay delivers again reach no page', () => {
  const live = new LiveEvents(async () => null);
  live.greeted(hello(3));
  const page = openPage(live);
  live.receive(batch('a', 2, 3));
  live.receive(batch('a', 4, 5));
  live.receive(batch('a', 4));
  expect(page.messages.map(({ type }) => type)).toEqual(['hello', 'e4', 'e5']);
  live.receive(batch('b', 1));
  const next = openPage(live);
  live.receive(batch('a', 6));
  live.receive(batch('b', 1, 2));
  expect(next.messages.map(({ type }) => type)).toEqual(['hello', 'e2']);
});

test('a page that names its last event gets those after it first', async () => {
  const live = new LiveEvents(async () => ({ boot: 'a', seq: 3, reload: false, events: numbered(2, 3) }));
  const page = openPage(live, 'since=1&boot=a');
  live.receive(batch('a', 3, 4));
  await vi.advanceTimersByTimeAsync(0);
  expect(page.messages.map(({ type }) => type)).toEqual(['hello', 'e2', 'e3', 'e4']);
});
