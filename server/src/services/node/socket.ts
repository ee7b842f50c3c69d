/** How hub and node treat the WebSocket between them: when it counts as lost, and when streams have to pause. */

import type { WebSocket } from 'ws';

export const PING_MS = 30_000;
/** Close the connection after this long without any data, because a sleeping machine does not close it. */
export const SILENCE_MS = 90_000;

/** Above this amount of unsent data, processes and tunnels pause their output, so that live views are not delayed. */
const BUSY_BYTES = 1024 * 1024;
const BUSY_CHECK_MS = 10;

/** Whether streams have to pause. A closed socket is never busy. */
export function isBusy(socket: WebSocket): boolean {
  return socket.readyState === socket.OPEN && socket.bufferedAmount >= BUSY_BYTES;
}

/** Resolves when more data can be sent, or when the connection has ended. */
export async function drained(socket: WebSocket): Promise<void> {
  while (isBusy(socket)) await new Promise((resolve) => setTimeout(resolve, BUSY_CHECK_MS));
}
