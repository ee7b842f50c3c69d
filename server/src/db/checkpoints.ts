import { open } from 'node:fs/promises';
import { createRequire } from 'node:module';
import { setTimeout as wait } from 'node:timers/promises';
import { Worker } from 'node:worker_threads';
import type { DB } from './open.ts';
import { toStorageError } from './outage.ts';

/** Well below the pages at which SQLite starts a checkpoint by itself. */
const DUE_PAGES = 600;
const AFTER_MS = 100;
/** A log of this length (16 MB) is completed in the daemon's main thread, so that SQLite can start it anew. */
const LONG_PAGES = 4000;
/** The length at which SQLite checkpoints inside a commit: its default, and the one while the thread does the work. */
const COMMIT_PAGES = { default: 1000, withThread: 8000 };
/** How long closing the database waits for the thread, which may have ended without a sign. */
const CLOSE_WAIT_MS = 10_000;

/**
 * The code of the thread. It repeats the checkpoint, because rows are written meanwhile. The connection is closed each
 * time: closing the last connection removes the log, and that should be the daemon's own.
 */
const THREAD_CODE = `
  const { parentPort, workerData } = require('node:worker_threads');
  const Database = require(workerData.driver);
  const { file, busy } = workerData;
  parentPort.on('message', () => {
    let failure = null;
    try {
      const db = new Database(file, { fileMustExist: true });
      try {
        for (let pass = 0; pass < 5; pass++) {
          db.pragma('wal_checkpoint(PASSIVE)');
          const [{ log, checkpointed }] = db.pragma('wal_checkpoint(NOOP)');
          if (log === checkpointed) break;
        }
      } finally {
        db.close();
      }
    } catch ({ code, message }) {
      failure = { code, message };
    }
    Atomics.store(busy, 0, 0);
    Atomics.notify(busy, 0);
    parentPort.postMessage(failure);
  });
`;

/** For each connection with a thread, a number that is 1 from the request for a checkpoint to its end. */
const busyFlags = new WeakMap<DB, Int32Array>();

/**
 * Closes the daemon's database after the thread has closed its own connection. The last connection to close deletes the
 * log by its name. If that were the thread's, it could delete the log of another database: once the daemon's lock is
 * released, a restored backup may take the place of this one.
 */
export function closeDb(db: DB): void {
  const busy = busyFlags.get(db);
  if (busy) Atomics.wait(busy, 0, 1, CLOSE_WAIT_MS);
  db.close();
}

/**
 * Returns a function to call after each write. It schedules a checkpoint, which copies the write-ahead log into the
 * database, for a moment later if the log has become long.
 *
 * A checkpoint waits for the disk twice, so a thread with its own connection does it. That connection never reads or
 * writes rows. SQLite starts the log anew only after a checkpoint during which nobody wrote. Under constant load only
 * the main thread can provide that, so it copies the last few pages of a long log. If the thread ends, the main thread
 * does all checkpoints.
 */
export function checkpointScheduler(db: DB, threadCode = THREAD_CODE): () => void {
  let isPlanned = false;
  const busy = new Int32Array(new SharedArrayBuffer(4));
  let thread: Worker | 'ended' | null = null;

  const startThread = () => {
    const driver = createRequire(import.meta.url).resolve('better-sqlite3');
    const worker = new Worker(threadCode, {
      eval: true,
      execArgv: [],
      workerData: { driver, file: db.name, busy },
    });
    worker.on('message', (failure: { code?: string; message: string } | null) => {
      if (failure) warn(Object.assign(new Error(failure.message), { code: failure.code }));
      else checkpointIf(db, ({ log }) => log >= LONG_PAGES);
    });
    worker.on('error', warn);
    worker.on('exit', () => {
      thread = 'ended';
      Atomics.store(busy, 0, 0);
      if (db.open) db.pragma(`wal_autocheckpoint = ${COMMIT_PAGES.default}`);
    });
    // Only now, because a listener for messages would let the thread keep the process alive again.
    worker.unref();
    db.pragma(`wal_autocheckpoint = ${COMMIT_PAGES.withThread}`);
    return worker;
  };
  const look = () => {
    isPlanned = false;
    if (thread === 'ended') return checkpointIf(db, isDue);
    try {
      if (Atomics.load(busy, 0) === 1 || !db.open || !isDue(logState(db))) return;
      thread ??= startThread();
      busyFlags.set(db, busy);
      Atomics.store(busy, 0, 1);
      thread.postMessage(null);
    } catch (error) {
      // The machine may allow no more threads.
      thread ??= 'ended';
      warn(error);
    }
  };
  return () => {
    if (!isPlanned) setTimeout(look, AFTER_MS).unref();
    isPlanned = true;
  };
}

/**
 * Returns a function to call after each write. It has the disk store the write-ahead log a moment later, without
 * blocking the event loop. SQLite does so only at a checkpoint, and the system after half a minute or more. A power cut
 * would take back everything since then: messages would be lost, and agents would repeat approved actions.
 */
export function flushScheduler(db: DB): () => void {
  const changes = db.prepare<[], number>('SELECT total_changes()').pluck();
  let flushed = 0;
  let isRunning = false;
  const flush = async () => {
    try {
      for (;;) {
        await wait(AFTER_MS, undefined, { ref: false });
        const written = (db.open && changes.get()) || flushed;
        if (written === flushed) return;
        // SQLite's locks are on the database file, and would be lost if a second handle of that file were closed.
        const log = await open(`${db.name}-wal`, 'r+');
        await log.datasync().finally(() => log.close());
        flushed = written;
      }
    } catch (error) {
      if (db.open) warn(error);
    } finally {
      isRunning = false;
    }
  };
  return () => {
    if (isRunning) return;
    isRunning = true;
    void flush();
  };
}

/** The number of pages in the write-ahead log, and how many of them have been copied into the database. */
interface LogState {
  log: number;
  checkpointed: number;
}

export function logState(db: DB): LogState {
  const [state] = db.pragma('wal_checkpoint(NOOP)') as LogState[];
  return state ?? { log: 0, checkpointed: 0 };
}

function isDue({ log, checkpointed }: LogState): boolean {
  return log - checkpointed >= DUE_PAGES;
}

function checkpointIf(db: DB, condition: (state: LogState) => boolean): void {
  try {
    if (db.open && condition(logState(db))) db.pragma('wal_checkpoint(PASSIVE)');
  } catch (error) {
    warn(error);
  }
}

/** The log keeps all rows after a failed checkpoint. If the disk is full, the next write reports it. */
function warn(error: unknown): void {
  if (!toStorageError(error)) console.warn('[norvd] Datenbank-Protokoll nicht übertragen', error);
}
