import { readdirSync, rmSync } from 'node:fs';
import { join } from 'node:path';
import type { WebSocket } from 'ws';
import type { FolderRequests } from '#services/node/project-folders/types.ts';

/** A person's computer that is connected as a node. */
export interface NodeConnection extends FolderRequests {
  readonly deviceId: string;
  readonly hello: {
    name: string;
    /** Whether the device answers questions about folders, and whether it can mirror them. */
    folders?: boolean;
    mirror?: boolean;
  };
  readonly closed: boolean;
  close(): void;
  /** Lists a Mac's folder or fetches one file. What the Mac refuses is thrown with a text for the agent. */
  macFiles(
    request: { op: 'list' | 'fetch'; folder: string; path?: string },
    timeoutMs?: number,
  ): Promise<MacFilesAnswer>;
}

export type MacFilesAnswer =
  | {
      state: 'list';
      path?: string;
      /** Newest first. */
      entries: { name: string; dir: boolean; link?: boolean; size: number; modified: string }[];
      /** How many were left out. */
      more: number;
    }
  | { state: 'file'; path?: string; size: number; modified: string; b64: string }
  /** macOS is still asking the person, or has refused. */
  | { state: 'waiting' }
  | { state: 'denied' };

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
