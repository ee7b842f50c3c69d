/** Rules for a single connection: when its requests start, and which of them may become a WebSocket. */

import { IncomingMessage, type ServerResponse } from 'node:http';

/** How many pipelined requests may wait behind the one that is being answered. */
const WAITING_MAX = 8;

const waitingByConnection = new WeakMap<object, number>();

/**
 * Calls `start` once the response has its socket, and closes a connection on which too many requests wait.
 *
 * Node hands over pipelined requests at once and queues their responses. When the connection ends, it never closes
 * the queued ones, so a handler that had already started would keep its open file for good.
 */
export function startInTurn(request: IncomingMessage, response: ServerResponse, start: () => void): void {
  const connection = request.socket;
  const startIfOpen = () => {
    // An earlier answer may have closed the connection. Node would then take this answer for that of another request
    // and end the process with a failed assertion.
    if (connection.writable) start();
  };
  if (response.socket) {
    startIfOpen();
    return;
  }

  const countWaiting = (change: number) => {
    const waiting = (waitingByConnection.get(connection) ?? 0) + change;
    waitingByConnection.set(connection, waiting);
    return waiting;
  };
  if (countWaiting(1) > WAITING_MAX) connection.destroy();
  response.once('socket', () => {
    countWaiting(-1);
    // Node emits the event before it has finished attaching the socket.
    setImmediate(startIfOpen);
  });
}

/**
 * A request that leaves HTTP only for a WebSocket. Any other offer, such as `Upgrade: h2c` from Java's client or
 * `curl --http2`, is ignored and the request is served as HTTP/1.1.
 *
 * Node's parser sets `upgrade` and then reads it to choose between the `upgrade` and `request` events. Node 20 has no
 * option for this choice.
 */
export class WebSocketOnlyRequest extends IncomingMessage {
  /**
   * Keep `declare`: the base constructor already calls the setter below, and an ordinary field would be initialised
   * after that and lose the value.
   */
  declare offersUpgrade: boolean | null;

  set upgrade(offered: boolean | null) {
    this.offersUpgrade = offered;
  }

  get upgrade(): boolean {
    if (!this.offersUpgrade) return false;
    return this.method === 'CONNECT' || this.headers.upgrade?.toLowerCase() === 'websocket';
  }
}
