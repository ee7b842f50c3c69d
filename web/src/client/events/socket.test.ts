import { afterEach, expect, test, vi } from 'vitest';
import { apiRequest } from '../http.ts';
import { connectEventStream } from './socket.ts';

afterEach(() => {
  vi.useRealTimers();
  vi.unstubAllGlobals();
});

test('a pending reconnect happens at once when the person acts or returns, and never opens a second socket', async () => {
  const sockets: { onclose?: (event: { code: number }) => void }[] = [];
  const lose = () => sockets.at(-1)?.onclose?.({ code: 1006 });
  vi.useFakeTimers({ toFake: ['setTimeout', 'clearTimeout'] });
  vi.stubGlobal('window', new EventTarget());
  vi.stubGlobal('location', new URL('http://127.0.0.1'));
  vi.stubGlobal('fetch', async () => Response.json({}));
  vi.stubGlobal(
    'WebSocket',
    class {
      constructor() {
        sockets.push(this);
      }
    },
  );
  connectEventStream();

  lose();
  // Each new connection triggers reading requests. If these caused a reconnect, it would loop without a pause.
  await apiRequest('GET', '/api/state');
  expect(sockets).toHaveLength(1);
  await apiRequest('POST', '/api/chats/chat_1/messages', { text: 'Hallo' });
  expect(sockets).toHaveLength(2);

  lose();
  window.dispatchEvent(new Event('focus'));
  expect(sockets).toHaveLength(3);
  window.dispatchEvent(new Event('online'));
  vi.runAllTimers();
  expect(sockets).toHaveLength(3);
});
