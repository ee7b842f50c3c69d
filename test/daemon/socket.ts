import { once } from 'node:events';
import { WebSocket } from 'ws';

const WAIT_LIMIT_MS = 10_000;

export interface TestSocket {
  /** Every message so far, read as JSON. */
  messages: unknown[];
  /** Returns the first message that fits and was not returned before. Waits for it if necessary. */
  next<T>(fits: (message: T) => boolean): Promise<T>;
  send(message: unknown): void;
  /** Closes the socket properly, as a client that leaves does. `terminate` breaks the connection. */
  close(): Promise<void>;
  terminate(): void;
}

/**
 * Opens a socket and collects all messages from the first one on. Throws with the status when the daemon refuses it.
 */
export async function openSocket(url: string, headers: Record<string, string>): Promise<TestSocket> {
  const socket = new WebSocket(url, { headers });
  const messages: unknown[] = [];
  const fresh: unknown[] = [];
  const waiting = new Set<() => void>();
  socket.on('message', (data) => {
    const message: unknown = JSON.parse(String(data));
    messages.push(message);
    fresh.push(message);
    for (const look of [...waiting]) look();
  });
  await once(socket, 'open');

  return {
    messages,
    next: <T>(fits: (message: T) => boolean) =>
      new Promise<T>((found, failed) => {
        const look = () => {
          const index = fresh.findIndex((message) => fits(message as T));
          if (index < 0) return false;
          clearTimeout(limit);
          waiting.delete(look);
          found(fresh.splice(index, 1)[0] as T);
          return true;
        };
        const limit = setTimeout(() => {
          waiting.delete(look);
          failed(
            new Error(
              `No such message came. There were:\n${messages.map((m) => JSON.stringify(m)).join('\n')}`,
            ),
          );
        }, WAIT_LIMIT_MS);
        if (!look()) waiting.add(look);
      }),
    send: (message) => socket.send(JSON.stringify(message)),
    async close() {
      socket.close();
      await once(socket, 'close');
    },
    terminate: () => socket.terminate(),
  };
}
