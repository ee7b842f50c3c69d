/**
 * Times in which nothing can be stored: the disk is full, the folder read-only, or another program holds the database.
 * They pass, so the daemon says what it is, goes on with all that only reads, and keeps what it can't ask for again.
 */

import { setTimeout as sleep } from 'node:timers/promises';
import { errorCode, errorText } from '@norv/shared/errors';
import { HttpError } from '#base/http-error.ts';
import type { DB } from './open.ts';

/** How long a write waits for another program's lock, and everything else with it. */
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
    // That is all which SQLite tells of a quota.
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

/** A write that failed for a reason which will pass. Nothing of it is stored. */
export class NotStored extends HttpError {
  readonly fault: Fault;

  constructor(fault: Fault, cause: unknown) {
    const outlook = isStartingUp && fault.kind !== 'locked' ? '' : ', dann geht es weiter';
    super(fault.status, `Nicht gespeichert: ${fault.reason}. ${fault.advice}${outlook}.`);
    this.fault = fault;
    this.cause = cause;
  }

  /** For the log, with the system's own words. */
  get line(): string {
    return `[norvd] ${this.message} (${errorText(this.cause)})`;
  }
}

/** What the failure of a write in the data folder means; null when it is none of the storage. */
export function notStored(error: unknown): NotStored | null {
  if (error instanceof NotStored) return error;
  const code = errorCode(error) ?? '';
  const fault = FAULTS.find(({ codes }) => codes.test(code));
  return fault ? new NotStored(fault, error) : null;
}

/** Around whatever changes files of the data folder. */
export function writingFiles<T>(write: () => T): T {
  try {
    return write();
  } catch (error) {
    const failure = notStored(error);
    if (failure && failure !== error) console.error(failure.line);
    throw failure ?? error;
  }
}

/** The connections whose last write failed, and why. */
const outages = new WeakMap<DB, Fault>();

/** Around each transaction, and each write outside of one. The log tells when an outage begins and when it ends. */
export function writingRows<T>(db: DB, write: () => T): T {
  const before = outages.has(db) ? changesOf(db) : null;
  try {
    const result = write();
    // What changes no row succeeds on a full disk, too.
    if (before !== null && changesOf(db) > before) end(db);
    return result;
  } catch (error) {
    const failure = notStored(error);
    if (failure && failure !== error) begin(db, failure);
    throw failure ?? error;
  }
}

/**
 * For what nobody can be asked to repeat, such as the end of an answer: tries at once, and again until it is stored.
 * `write` must be fit to be repeated. `waiting` hears of each failure.
 */
export async function untilStored<T>(write: () => T, waiting?: (failure: NotStored) => void): Promise<T> {
  for (;;) {
    try {
      return write();
    } catch (error) {
      if (!(error instanceof NotStored)) throw error;
      waiting?.(error);
    }
    await sleep(RETRY_MS);
  }
}

/** For what can be done without, or comes again by itself. The log knows of the outage already. */
export function ifStorable(write: () => void): void {
  try {
    write();
  } catch (error) {
    if (!(error instanceof NotStored)) throw error;
  }
}

function begin(db: DB, { fault, line }: NotStored): void {
  if (outages.get(db) === fault) return;
  outages.set(db, fault);
  console.error(line);
  // The lock has outlasted one wait. If each further write waited as well, nobody could even read any more.
  if (fault.kind === 'locked') db.pragma('busy_timeout = 0');
}

function end(db: DB): void {
  outages.delete(db);
  db.pragma(`busy_timeout = ${LOCK_WAIT_MS}`);
  console.log('[norvd] Speichern geht wieder');
}

function changesOf(db: DB): number {
  return Number(db.prepare('SELECT total_changes()').pluck().get());
}
