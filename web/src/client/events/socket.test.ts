import { afterEach, beforeEach, expect, test, vi } from 'vitest';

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
  close() {}
}

let sockets: FakeSocket[];
let change: () => Promise<unknown>;

beforeEach(async () => {
  sockets = [];
  // The socket lives as long as the page, so each test needs a page of its own.
  vi.resetModules();
  const { apiRequest } = await import('../http.ts');
  const { connectEventStream } = await import('./socket.ts');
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
  window.dispatchEvent(new Event('online'));
  vi.advanceTimersByTime(20_000);
  expect(sockets).toHaveLength(3);
});

test('a socket that is open but silent is replaced, and one that answers is kept', async () => {
  const [first] = sockets;
  first?.open();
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
