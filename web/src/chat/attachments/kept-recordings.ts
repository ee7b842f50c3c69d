/** The recordings in the browser's storage that still run, or that ended with their page. */

import { change, type KeptPiece, type KeptRecording } from './kept-files.ts';

/** How long a page waits for a recording. After a reload, the page before may need a moment to end. */
const CLAIM_MS = 2000;

/** Stores the next piece of a running recording. Resolves to whether the browser has stored it. */
export async function keepPiece(piece: KeptRecording, index: number): Promise<boolean> {
  const kept: KeptPiece = { ...piece, index, kept: Date.now() };
  return (await change((files) => files.put(kept, [piece.key, index]))) !== null;
}

/** The keys of the recordings that still run, or that ended with their page. */
export async function keptRecordingKeys(owner: string): Promise<string[]> {
  const pieces = await change<KeptPiece[]>((files) => files.getAll(IDBKeyRange.lowerBound([])));
  return (pieces ?? []).filter((piece) => piece.index === 0 && piece.owner === owner).map(({ key }) => key);
}

/**
 * Makes this page the only one that has the recording, until the page ends. Resolves to false if another page has it,
 * or if the browser has no locks.
 */
export function claimRecording(key: string): Promise<boolean> {
  return new Promise((resolve) => {
    if (!('locks' in navigator)) return resolve(false);
    const hold = () => {
      resolve(true);
      return new Promise(() => {});
    };
    const signal = AbortSignal.timeout(CLAIM_MS);
    navigator.locks.request(`norv.recording.${key}`, { signal }, hold).catch(() => resolve(false));
  });
}
