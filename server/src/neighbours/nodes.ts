import { readdirSync, rmSync } from 'node:fs';
import { join } from 'node:path';
import type { WebSocket } from 'ws';

/** The folder in the data folder through which files travel to and from nodes. */
export const SYNC_DIR = '.tmp-sync';

/** Removes what an interrupted transfer left behind. */
export function clearStaging(folder: string): void {
  let names: string[];
  try {
    names = readdirSync(folder);
  } catch {
    return;
  }
  for (const name of names) rmSync(join(folder, name), { recursive: true, force: true });
}

/** Takes the socket of a person's computer that wants to lend itself as a node. */
export function acceptNode(_engine: object, socket: WebSocket, _deviceId: string): void {
  socket.close(4003, 'Computer abgeschaltet');
}
