import type { WebSocket } from 'ws';

/** Takes the socket of a person's computer that wants to lend itself as a node. */
export function acceptNode(_engine: object, socket: WebSocket, _deviceId: string): void {
  socket.close(4003, 'Computer abgeschaltet');
}
