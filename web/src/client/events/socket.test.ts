/*
 * Drives `connectEventStream` through a fake `WebSocket`, fake timers and stubbed browser globals,
 * so that each test plays both the browser and the daemon. Every fake socket adds itself to
 * `sockets` when it is constructed, so the length of that list counts the connections made and its
 * last entry is the current one. `beforeEach` connects once, so a test starts with one socket that
 * hasn't opened yet.
 */
import { afterEach, beforeEach, expect, test, vi } from 'vitest';
import { aMessage, anAppState } from '../../../../test/fakes/records.ts';

class FakeSocket {
  static readonly OPEN = 1;
  readyState = 0;
  readonly sent: string[] = [];
  onopen: (() => void) | null = null;
  onmessage: ((event: { data: string }) => void) | null = null;
  onclose: ((event: { code: number }) => void) | null = null;
  constructor() {
    sockets.push(this);
  }
  open() {
    this.readyState = FakeSocket.OPEN;
    this.onopen?.();
  }
  send(text: string) {
    this.sent.push(text);
  }
  /**
   * Doesn't call `onclose`, like a browser that reports the end of a dead socket only much later.
   */
  close() {}
}

let sockets: FakeSocket[];
let change: () => Promise<unknown>;

beforeEach(async () => {
  sockets = [];
  // The socket lives as long as the page, so each test needs a page of its own.
  vi.resetModules();
  // Both imports follow the reset, so they share one new copy of `http.ts`. With an older copy,
  // `change` would signal on a `changeEvents` that the socket doesn't listen to.
  const { apiRequest } = await import('../http.ts');
  const { connectEventStream } = await import('./socket.ts');
  // Must come before `connectEventStream`, which starts its 30 s interval at once. `Date` is faked
  // too, because the age of a socket and the duration of an answer are measured with it.
  vi.useFakeTimers({ toFake: ['setTimeout', 'clearTimeout', 'setInterval', 'Date'] });
  vi.stubGlobal('window', new EventTarget());
  vi.stubGlobal('document', { hidden: false });
  vi.stubGlobal('location', new URL('http://127.0.0.1'));
  vi.stubGlobal('fetch', async () => Response.json({}));
  vi.stubGlobal('WebSocket', FakeSocket);
  change = () => apiRequest('POST', '/api/chats/chat_1/messages', { text: 'Hallo' });
  connectEventStream();
});
afterEach(() => {
  vi.useRealTimers();
  vi.unstubAllGlobals();
});

test('a pending reconnect happens at once when the person acts or returns, and never opens a second socket', async () => {
  const lose = () => sockets.at(-1)?.onclose?.({ code: 1006 });
  lose();
  // Each new connection triggers reading requests. If these caused a reconnect, it would loop without a pause.
  const { apiRequest } = await import('../http.ts');
  await apiRequest('GET', '/api/state');
  expect(sockets).toHaveLength(1);
  await change();
  expect(sockets).toHaveLength(2);

  lose();
  window.dispatchEvent(new Event('focus'));
  expect(sockets).toHaveLength(3);
  // The third socket is still connecting and younger than 5 s, so this sign leaves it alone. The
  // 20 s that follow would fire any retry timer that `connect` had failed to clear.
  window.dispatchEvent(new Event('online'));
  vi.advanceTimersByTime(20_000);
  expect(sockets).toHaveLength(3);
});

test('a socket that is open but silent is replaced, and one that answers is kept', async () => {
  const [first] = sockets;
  first?.open();
  // The interval asks for the first time at 30 s. The answer comes at once, so the wait stays at
  // its minimum of 3 s and the next 10 s pass without a replacement.
  vi.advanceTimersByTime(30_000);
  expect(first?.sent).toEqual(['{"type":"ping"}']);
  first?.onmessage?.({ data: '{"type":"pong"}' });
  vi.advanceTimersByTime(10_000);
  expect(sockets).toHaveLength(1);

  await change();
  expect(first?.sent).toHaveLength(2);
  vi.advanceTimersByTime(3000);
  expect(sockets).toHaveLength(2);
  // The browser reports the end of the first socket much later.
  expect(first?.onclose).toBeNull();
});

test('what a page has missed is loaded again until an answer comes', async () => {
  const { getAppState, setAppState } = await import('../store.ts');
  setAppState({ messages: { a: [] } });
  const answers: Record<string, object> = {
    '/api/state': anAppState(),
    '/api/needs-you': [aMessage({ id: 'msg_card', chatId: 'a' })],
    '/api/chats/a/messages': [aMessage({ id: 'msg_answer', chatId: 'a' })],
  };
  const failed = new Set<string>();
  // The first request for each path fails and later ones succeed, so each record can only appear
  // through a repeated load.
  vi.stubGlobal('fetch', async (address: string) => {
    const [path = ''] = address.split('?');
    if (failed.has(path)) return Response.json(answers[path] ?? {});
    failed.add(path);
    throw new TypeError('Failed to fetch');
  });
  sockets[0]?.open();
  const loaded = async () => {
    await vi.advanceTimersByTimeAsync(1000);
    const { needsYou, messages } = getAppState();
    return [...needsYou, ...(messages.a ?? [])].map(({ id }) => id);
  };
  await expect.poll(loaded).toEqual(['msg_card', 'msg_answer']);
});

test('a socket on an overloaded line is kept once its first late answer has come', () => {
  const answer = () => sockets.at(-1)?.onmessage?.({ data: '{"type":"pong"}' });
  sockets[0]?.open();
  // The question at 30 s gets no answer by 33 s, so the socket is replaced and the wait doubles to
  // 6 s.
  vi.advanceTimersByTime(33_000);
  expect(sockets).toHaveLength(2);
  sockets[1]?.open();
  // The second socket is asked when it opens at 33 s and answers after 5 s, which raises the wait
  // to 10 s. The interval asks again at 60 s and the answer comes at 68 s. These 8 s would have
  // been too long for the earlier wait of 6 s.
  for (const untilNextQuestion of [25_000, 25_000]) {
    vi.advanceTimersByTime(5000);
    answer();
    vi.advanceTimersByTime(untilNextQuestion);
  }
  expect(sockets).toHaveLength(2);
});
