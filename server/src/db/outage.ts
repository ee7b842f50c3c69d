/**
 * Handles storage outages: the disk is full, the folder is read-only, or another program has locked the database.
 * Outages end by themselves or through the person, so the daemon keeps running. It reports the cause, still answers
 * reads, and retries the writes that nobody could repeat.
 */

import { setTimeout as sleep } from 'node:timers/promises';
import { errorCode, errorText } from '@norv/shared/errors';
import { HttpError } from '#base/http-error.ts';
import type { DB } from './open.ts';

/**
 * How long a write waits for another program's lock. The call is synchronous, so it blocks the whole daemon meanwhile.
 */
export const LOCK_WAIT_MS = 5000;
const RETRY_MS = 250;

const FAULTS = [
  {
    kind: 'full',
    codes: /^(SQLITE_FULL|ENOSPC|EDQUOT)$/,
    status: 507,
    reason: 'Die Platte ist voll',
    advice: 'Schaffe Platz',
  },
  {
    // SQLite reports an exceeded quota only as a general I/O error.
    kind: 'refused',
    codes: /^(SQLITE_IOERR(_WRITE|_FSYNC|_TRUNCATE|_SHMOPEN|_SHMSIZE)?|EFBIG|EIO)$/,
    status: 507,
    reason: 'Die Platte ist voll oder gestört',
    advice: 'Schaffe Platz oder prüfe sie',
  },
  {
    kind: 'read-only',
    codes: /^(SQLITE_(READONLY|CANTOPEN).*|EROFS|EACCES|EPERM)$/,
    status: 503,
    reason: 'Der Datenordner ist schreibgeschützt',
    advice: 'Gib Norvd dort Schreibrechte',
  },
  {
    kind: 'locked',
    codes: /^SQLITE_BUSY/,
    status: 503,
    reason: 'Ein anderes Programm sperrt die Datenbank',
    advice: 'Beende es',
  },
] as const;

type Fault = (typeof FAULTS)[number];

let isStartingUp = false;

/** Start-up waits only for a lock and may exit on any other fault, so its messages must not promise to continue. */
export function setStartingUp(value: boolean): void {
  isStartingUp = value;
}

/**
 * Thrown when a write failed because of a storage outage. Nothing of the write is stored, and it can be repeated later.
 */
export class StorageError extends HttpError {
  readonly fault: Fault;

  constructor(fault: Fault, cause: unknown) {
    const outlook = isStartingUp && fault.kind !== 'locked' ? '' : ', dann geht es weiter';
    super(fault.status, `Nicht gespeichert: ${fault.reason}. ${fault.advice}${outlook}.`);
    this.fault = fault;
    this.cause = cause;
  }

  /** The line for the log, with the operating system's or SQLite's own message. */
  get line(): string {
    return `[norvd] ${this.message} (${errorText(this.cause)})`;
  }
}

/** Converts the error of a write in the data folder into `StorageError`. Null when storage did not cause the error. */
export function toStorageError(error: unknown): StorageError | null {
  if (error instanceof StorageError) return error;
  const code = errorCode(error) ?? '';
  const fault = FAULTS.find(({ codes }) => codes.test(code));
  return fault ? new StorageError(fault, error) : null;
}

/**
 * Wrap every change of files in the data folder in this function. It turns storage errors into `StorageError` and logs
 * them.
 */
export function guardFileWrite<T>(write: () => T): T {
  try {
    return write();
  } catch (error) {
    const failure = toStorageError(error);
    if (failure && failure !== error) console.error(failure.line);
    throw failure ?? error;
  }
}

/** The connections whose last write failed, each with the cause. */
const outages = new WeakMap<DB, Fault>();

/** Wraps each transaction, and each write outside of one. It logs when an outage begins and when it ends. */
export function guardRowWrite<T>(db: DB, write: () => T): T {
  const before = outages.has(db) ? changesOf(db) : null;
  try {
    const result = write();
    // A write that changes no row also succeeds on a full disk, so it doesn't end the outage.
    if (before !== null && changesOf(db) > before) endOutage(db);
    return result;
  } catch (error) {
    const failure = toStorageError(error);
    if (failure && failure !== error) beginOutage(db, failure);
    throw failure ?? error;
  }
}

/**
 * Repeats a write until it is stored. Use it for data that nobody can be asked to send again, such as the end of an
 * answer. `write` must be safe to repeat. `waiting` is called after each failed attempt.
 */
export async function retryUntilStored<T>(
  write: () => T,
  waiting?: (failure: StorageError) => void,
): Promise<T> {
  for (;;) {
    try {
      return write();
    } catch (error) {
      if (!(error instanceof StorageError)) throw error;
      waiting?.(error);
    }
    await sleep(RETRY_MS);
  }
}

/**
 * Skips a write during an outage. Use it for data that is dispensable or will be written again anyway. The outage
 * itself is already logged.
 */
export function skipDuringOutage(write: () => void): void {
  try {
    write();
  } catch (error) {
    if (!(error instanceof StorageError)) throw error;
  }
}

function beginOutage(db: DB, { fault, line }: StorageError): void {
  if (outages.get(db) === fault) return;
  outages.set(db, fault);
  console.error(line);
  // This write has waited for the lock in vain. Later writes must fail at once: if each of them waited too, the daemon
  // could not even answer reads.
  if (fault.kind === 'locked') db.pragma('busy_timeout = 0');
}

function endOutage(db: DB): void {
  outages.delete(db);
  db.pragma(`busy_timeout = ${LOCK_WAIT_MS}`);
  console.log('[norvd] Speichern geht wieder');
}

function changesOf(db: DB): number {
  return Number(db.prepare('SELECT total_changes()').pluck().get());
}
