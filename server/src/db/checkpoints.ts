import type { DB } from './open.ts';
import { notStored } from './outage.ts';

/** Well below the thousand at which SQLite does it itself. */
const DUE_PAGES = 600;
const AFTER_MS = 100;

/**
 * Every twenty turns or so the write-ahead log is copied into the database, which waits for the disk twice. SQLite does
 * that inside whichever commit fills the log: mostly one between a message and its first word. Whoever has written
 * calls what this returns, and it happens a moment later instead, while the model thinks. Where nobody calls it, or the
 * log fills faster, SQLite's own rule still holds.
 */
export function checkpointsBetween(db: DB): () => void {
  let planned = false;
  const look = () => {
    planned = false;
    try {
      if (db.open && pagesWaiting(db) >= DUE_PAGES) db.pragma('wal_checkpoint(PASSIVE)');
    } catch (error) {
      // The log keeps everything, and the next write tells of a full disk.
      if (!notStored(error)) console.warn('[norvd] Datenbank-Protokoll nicht übertragen', error);
    }
  };
  return () => {
    if (!planned) setTimeout(look, AFTER_MS).unref();
    planned = true;
  };
}

/** How many pages of the log are not in the database yet. */
export function pagesWaiting(db: DB): number {
  const [state] = db.pragma('wal_checkpoint(NOOP)') as { log: number; checkpointed: number }[];
  return state ? state.log - state.checkpointed : 0;
}
