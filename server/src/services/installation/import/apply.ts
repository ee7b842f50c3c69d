/** Applies a staged import. Afterwards the data folder has either all of the new content or all of the previous one. */
import { lstatSync, readdirSync, readFileSync, rmSync } from 'node:fs';
import { join } from 'node:path';
import { setImmediate as nextTurn } from 'node:timers/promises';
import type { LastImport } from '@norv/shared/api/system';
import { errorText } from '@norv/shared/errors';
import Database from 'better-sqlite3';
import { flushFile } from '#base/files/durable-file.ts';
import { decodeMasterKey } from '#services/vault/material.ts';
import { DEFAULT_TAR_LIMITS, inspectPackage, LOCAL_FILE_LIMITS } from '../package/index.ts';
import {
  type ImportMarker,
  importDir,
  lastImport,
  markerFile,
  readMarker,
  type SwapState,
  writeLastImport,
  writeMarker,
} from './marker.ts';
import { assertSpaceForUnpack, stagedPackageFile } from './receive.ts';
import { registerImportingDevice } from './register-device.ts';
import { keepRevocations } from './revocations.ts';
import { keepRoutineRuns } from './routine-runs.ts';
import { keepSettledWork } from './settled-work.ts';
import { addArchive, MarkerWriteError, rollbackSwap, swapInPackage } from './swap.ts';

/**
 * - `none`: no import was waiting
 * - `failed`: the previous state is restored, and `last.json` has the error
 * - `fatal`: the rollback has failed too, so the data folder may be incomplete
 * - `interrupted`: the rollback could not record its progress, and the next start continues it
 */
export type ImportOutcome = 'none' | 'applied' | 'failed' | 'fatal' | 'interrupted';

type Log = (line: string) => void;

/** The error of an import that was interrupted on the command line. */
export const INTERRUPTED = 'Abgebrochen. Es wurde nichts eingespielt.';
/** The help code of a failed rollback. */
const ROLLBACK_FAILED_CODE = 'D602';

const MASTER_KEY = 'master.key';
/** Working folders and unfinished uploads. `entpackt-` is the name that earlier releases gave them. */
const LEFTOVERS = /\.part$|^(?:unpacked|entpackt|trash)-/;

/**
 * Applies or continues the import that the marker describes. Only one process may call this at a time, and nothing
 * else may use the data folder meanwhile. Aborting `signal` restores the previous state, with the outcome `failed`. Once
 * the new data are in place, it has no effect.
 */
export async function applyPendingImport(
  dataDir: string,
  log: Log = () => {},
  now = new Date(),
  signal?: AbortSignal,
): Promise<ImportOutcome> {
  const marker = readMarker(dataDir);
  if (marker?.rollbackFailed) {
    log(
      `${ROLLBACK_FAILED_CODE}: Datenimport ${marker.id} — der Rückfall ist gescheitert, der Datenordner ist in unbekanntem Zustand. Vorheriger Stand: ${marker.swap?.archive ?? 'unbekannt'}. Von Hand wiederherstellen, dann ${markerFile(dataDir)} löschen.`,
    );
    return 'fatal';
  }
  if (!marker) {
    removePackage(dataDir);
    return 'none';
  }
  const application = new Application(dataDir, marker, log, now, signal);
  if (marker.error && marker.state !== 'rolling-back') {
    application.reportFailure(marker.error);
    removePackage(dataDir);
    return 'none';
  }
  switch (marker.state) {
    case 'committed':
      if (marker.swap) return application.finish(marker.swap);
      break;
    case 'rolling-back':
      return application.fail(marker.rollbackReason ?? 'Einspielen gescheitert', marker.swap);
    case 'applying':
      return application.fail(
        'Einspielen wurde unterbrochen (Absturz oder Neustart mittendrin) — der vorherige Stand ist wiederhergestellt',
        marker.swap,
      );
  }
  return application.run();
}

/** Throws unless the data folder has an undamaged database of Norvd. */
function assertDatabase(dataDir: string): void {
  const db = new Database(join(dataDir, 'norv.db'), { readonly: true });
  try {
    // The second name is that of earlier releases.
    const query = "SELECT 1 FROM sqlite_master WHERE name IN ('_migrations', '_migrationen')";
    const isNorvd = db.prepare(query).get() !== undefined;
    // Damaged pages are listed below this heading. Norvd can work with a database that has other findings.
    const findings = String(db.pragma('quick_check(1)', { simple: true }));
    if (isNorvd && !findings.startsWith('*** in database')) return;
  } catch {
  } finally {
    db.close();
  }
  throw new Error('norv.db im Paket ist beschädigt oder nicht von Norvd');
}

/** Throws unless the data folder has a master key that can be used. */
function assertMasterKeyFile(dataDir: string): void {
  const file = join(dataDir, MASTER_KEY);
  const status = lstatSync(file, { throwIfNoEntry: false });
  if (!status) throw new Error('master.key fehlt nach dem Einspielen');
  if (!status.isFile()) throw new Error('master.key ist nach dem Einspielen keine gewöhnliche Datei');
  if (!decodeMasterKey(readFileSync(file, 'utf8'))) {
    throw new Error('master.key hat nicht das erwartete Format (32 Byte, base64 oder hex)');
  }
}

/** Removes what interrupted uploads and imports have left behind. */
function cleanupLeftovers(dataDir: string): void {
  const folder = importDir(dataDir);
  if (!lstatSync(folder, { throwIfNoEntry: false })) return;
  for (const name of readdirSync(folder)) {
    if (LEFTOVERS.test(name)) rmSync(join(folder, name), { recursive: true, force: true });
  }
}

/** Removes the uploaded package. A file that was named on the command line is kept. */
function removePackage(dataDir: string): void {
  rmSync(stagedPackageFile(dataDir), { force: true });
  cleanupLeftovers(dataDir);
}

class Application {
  readonly #dataDir: string;
  readonly #marker: ImportMarker;
  readonly #log: Log;
  readonly #now: Date;
  readonly #signal: AbortSignal | undefined;

  constructor(dataDir: string, marker: ImportMarker, log: Log, now: Date, signal?: AbortSignal) {
    this.#dataDir = dataDir;
    this.#marker = marker;
    this.#log = log;
    this.#now = now;
    this.#signal = signal;
  }

  async run(): Promise<ImportOutcome> {
    const progress: { swap?: SwapState } = {};
    let applied: SwapState;
    try {
      applied = await this.#exchange(progress);
    } catch (error) {
      // If the exchange has already completed its own rollback, there is nothing left to restore.
      const { swap } = progress;
      const reason = this.#signal?.aborted ? INTERRUPTED : errorText(error);
      return this.fail(reason, swap?.rollbackStep === 'done' ? undefined : swap);
    }
    return this.finish(applied);
  }

  /** Exchanges the content of the data folder, and keeps the latest recorded step in `progress`. */
  async #exchange(progress: { swap?: SwapState }): Promise<SwapState> {
    const { id, withKey, packageFile, device } = this.#marker;
    // If somebody interrupts the command line while it reads a large package, the next start must not apply it.
    if (packageFile) this.#write({ state: 'applying' });
    cleanupLeftovers(this.#dataDir);
    const file = this.#packageFile();
    const signal = this.#signal;
    const limits = { ...(packageFile ? LOCAL_FILE_LIMITS : DEFAULT_TAR_LIMITS), ...(signal && { signal }) };
    const { neededBytes } = await inspectPackage(file, limits);
    assertSpaceForUnpack(this.#dataDir, neededBytes);
    this.#log(`Datenimport ${id}: spiele Paket ein…`);
    this.#write({ state: 'applying' });

    const swap = await swapInPackage(this.#dataDir, file, {
      now: this.#now,
      limits,
      onPhase: (reached) => {
        progress.swap = reached;
        this.#write(
          reached.rollbackStep
            ? { state: 'rolling-back', rollbackReason: 'Tausch gescheitert', swap: reached }
            : { state: 'applying', swap: reached },
        );
      },
    });
    assertDatabase(this.#dataDir);
    if (device) registerImportingDevice(join(this.#dataDir, 'norv.db'), device, this.#marker);
    else {
      keepRevocations(this.#dataDir, swap.archive);
      keepRoutineRuns(this.#dataDir, swap.archive, this.#now);
      keepSettledWork(this.#dataDir, swap.archive);
    }
    const hasKey = lstatSync(join(this.#dataDir, MASTER_KEY), { throwIfNoEntry: false }) !== undefined;
    if (withKey || hasKey) assertMasterKeyFile(this.#dataDir);
    flushFile(join(this.#dataDir, 'norv.db'));
    // Let a signal be noticed that arrived during the steps above, which block the event loop.
    await nextTurn();
    signal?.throwIfAborted();
    this.#write({ state: 'committed', swap });
    return swap;
  }

  finish({ archive, staging, skippedLinks = [], ignoredNote }: SwapState): ImportOutcome {
    const { id, dataFrom } = this.#marker;
    addArchive(this.#dataDir, staging);
    this.#writeLast({ error: null, archive, warnings: skippedLinks, ...(dataFrom && { dataFrom }) });
    rmSync(markerFile(this.#dataDir), { force: true });
    removePackage(this.#dataDir);
    this.#log(`Datenimport ${id}: eingespielt. Vorheriger Stand: ${archive}`);
    if (ignoredNote) this.#log(ignoredNote);
    for (const { name, target, reason } of skippedLinks) {
      this.#log(`Verknüpfung nicht übernommen: ${name} -> ${target} (${reason})`);
    }
    return 'applied';
  }

  /** Ends the import with an error, and restores the previous state if the exchange had begun. */
  fail(message: string, swap: SwapState | undefined): ImportOutcome {
    this.#log(`Datenimport ${this.#marker.id} gescheitert: ${message} — alter Stand wird zurückgeholt`);
    if (swap) {
      try {
        rollbackSwap(this.#dataDir, swap, (reached) =>
          this.#write({ state: 'rolling-back', rollbackReason: message, swap: reached }),
        );
      } catch (error) {
        return this.#failToRollBack(error, message, swap);
      }
    }
    removePackage(this.#dataDir);
    this.#attempt('Markierung', () => this.#write({ error: message }));
    this.reportFailure(message);
    return 'failed';
  }

  /** Records the failure for the device that waits for the result, unless an earlier start has done so. */
  reportFailure(message: string): void {
    if (lastImport(this.#dataDir)?.id === this.#marker.id) return;
    this.#attempt('last.json', () => this.#writeLast({ error: message, archive: null }));
  }

  #failToRollBack(error: unknown, message: string, swap: SwapState): ImportOutcome {
    if (error instanceof MarkerWriteError) {
      this.#log(
        `Rückfall unterbrochen: ${error.message} — der nächste Start setzt ihn fort. norvd startet bis dahin nicht.`,
      );
      return 'interrupted';
    }
    const detail = `Rückfall gescheitert (${errorText(error)}) nach: ${message}`;
    const { archive } = swap;
    this.#attempt('Markierung', () => this.#write({ swap, error: detail, rollbackFailed: true }));
    this.#attempt('last.json', () => this.#writeLast({ error: detail, archive }));
    this.#log(
      `${ROLLBACK_FAILED_CODE}: ${detail} — vorheriger Stand liegt in ${archive}. norvd startet nicht, bis das von Hand gelöst ist.`,
    );
    return 'fatal';
  }

  #packageFile(): string {
    const file = this.#marker.packageFile ?? stagedPackageFile(this.#dataDir);
    if (!lstatSync(file, { throwIfNoEntry: false })) throw new Error('Paket fehlt');
    return file;
  }

  /** Writes the marker with this progress in place of all that it said about progress before. */
  #write(progress: Partial<ImportMarker>): void {
    const { state: _state, swap: _swap, rollbackReason: _reason, error: _error, ...marker } = this.#marker;
    writeMarker(this.#dataDir, { ...marker, ...progress });
  }

  #writeLast(result: Omit<LastImport, 'id' | 'at'>): void {
    writeLastImport(this.#dataDir, { id: this.#marker.id, at: new Date().toISOString(), ...result });
  }

  #attempt(what: string, write: () => void): void {
    try {
      write();
    } catch (error) {
      this.#log(`${what} nicht schreibbar (${errorText(error)}) — wird beim nächsten Start nachgeholt`);
    }
  }
}
