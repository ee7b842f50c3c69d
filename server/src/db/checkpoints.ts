import type { DB } from './open.ts';
import { toStorageError } from './outage.ts';

/** Well below the 1000 pages at which SQLite starts a checkpoint by itself. */
const DUE_PAGES = 600;
const AFTER_MS = 100;

/**
 * Returns a function to call after each write. It schedules a checkpoint, which copies the write-ahead log into the
 * database, for a moment later if the log has become long.
 *
 * A checkpoint waits for the disk twice. SQLite's automatic one runs inside the commit that fills the log, which is
 * mostly one between a person's message and the first word of the answer. The scheduled one runs while the model
 * thinks. If nobody calls the function, or the log fills faster, SQLite's automatic checkpoint still happens.
 */
export function checkpointScheduler(db: DB): () => void {
  let planned = false;
  const look = () => {
    planned = false;
    try {
      if (db.open && uncheckpointedPages(db) >= DUE_PAGES) db.pragma('wal_checkpoint(PASSIVE)');
    } catch (error) {
      // The log keeps all rows after a failed checkpoint. If the disk is full, the next write reports it.
      if (!toStorageError(error)) console.warn('[norvd] Datenbank-Protokoll nicht übertragen', error);
    }
  };
  return () => {
    if (!planned) setTimeout(look, AFTER_MS).unref();
    planned = true;
  };
}

/** The number of pages in the write-ahead log that have not been copied into the database yet. */
export function uncheckpointedPages(db: DB): number {
  const [state] = db.pragma('wal_checkpoint(NOOP)') as { log: number; checkpointed: number }[];
  return state ? state.log - state.checkpointed : 0;
}
