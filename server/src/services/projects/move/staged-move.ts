/**
 * Moves entries between project folders so that either everything arrives or everything goes back.
 *
 * Agents' containers can replace any folder there with a link at any moment. So no entry is renamed by a path: it is
 * taken out into a staging folder of the daemon and put into its new place from there, each time through held folders.
 * A journal in the staging folder names each step before it begins. If the daemon is killed in between, the next start
 * undoes the steps.
 *
 * Keep in mind:
 * - A move never replaces an entry, undoes all steps when one fails, and keeps what cannot go back in `move-stranded/`.
 * - The steps that follow a stored merge, up to the source's archive, are in `merge-end.ts`; the next start does those
 *   that a kill prevented.
 * - A plan is valid only until the next `await`: call `moveTask` or `merge` directly after it.
 */

import {
  appendFileSync,
  mkdirSync,
  mkdtempSync,
  readdirSync,
  readFileSync,
  renameSync,
  rmdirSync,
  rmSync,
} from 'node:fs';
import { basename, dirname, join, resolve } from 'node:path';
import { errorText } from '@norv/shared/errors';
import { isRecord, parseJson } from '@norv/shared/json';
import { HttpError } from '#base/http-error.ts';
import { tryTo } from '#base/safe-fs/handles.ts';
import {
  createInSafely,
  moveIntoSafely,
  moveOutSafely,
  realPath,
  rmdirSafely,
  statusOf,
  unlinkSafely,
} from '#base/safe-fs/index.ts';
import { guardFileWrite, skipDuringOutage } from '#db/outage.ts';
import type { Store } from '#db/store/index.ts';
import type { Engine } from '#engine/index.ts';
import { SYNC_DIR } from '#services/node/folders/index.ts';
import type { Projects } from '../index.ts';
import { hasEntry } from '../paths.ts';
import { MOVE_STRANDED_DIR } from '../types.ts';

/** The names that lead from the projects folder to an entry. */
export type Names = readonly string[];

const OPERATIONS = {
  task: {
    prefix: 'move-',
    action: 'task.move',
    label: 'Auftrag verschieben',
    tail: 'nichts verschoben',
  },
  merge: {
    prefix: 'merge-',
    action: 'project.merge',
    label: 'Projekte zusammenführen',
    tail: 'nichts zusammengeführt',
  },
} as const;
type Operation = keyof typeof OPERATIONS;

/** An entry that was moved to `to`, or a file or tree that was copied there. */
type Step = ({ kind: 'move'; from: Names } | { kind: 'file' } | { kind: 'tree' }) & {
  to: Names;
  /** How many parent folders of `to` were missing before. The undo removes them again. */
  newFolders: number;
};

interface Journal {
  operation: Operation;
  /** The id of the task or of the merged project. */
  objectId: string;
  steps: Step[];
}

interface Folders {
  dataDir: string;
  /** The projects folder. */
  root: string;
  store: Store;
  now: () => Date;
}

const JOURNAL = 'journal';
/** A folder that is prepared here before it moves to its place. It holds only copies. */
const COPY = 'copy';

/** The key under which the database transaction of the last finished move stores the name of its staging folder. */
const FINISHED_KEY = 'project-move';

export class StagedMove {
  /** The folder in which the caller prepares the content for `placeCopy`. */
  readonly copy: string;
  readonly #folders: Folders;
  readonly #targetName: string;
  readonly #staging: string;
  readonly #journal: Journal;

  private constructor(folders: Folders, operation: Operation, objectId: string, targetName: string) {
    this.#folders = folders;
    this.#targetName = targetName;
    this.#journal = { operation, objectId, steps: [] };
    this.#staging = guardFileWrite(() => {
      const parent = join(folders.dataDir, SYNC_DIR);
      mkdirSync(parent, { recursive: true, mode: 0o700 });
      return mkdtempSync(join(parent, OPERATIONS[operation].prefix));
    });
    this.copy = join(this.#staging, COPY);
    this.#log({ operation, objectId });
  }

  /**
   * Runs `work`, whose last step has to be `commit`. If it throws, all steps are undone and the error is passed on.
   * An entry that cannot be put back is reported, and kept in `move-stranded`.
   */
  static run<T>(
    { dataDir, root, engine }: Projects,
    operation: Operation,
    objectId: string,
    targetName: string,
    work: (move: StagedMove) => T,
  ): T {
    const folders = { dataDir, root, store: engine.store, now: () => engine.now() };
    const move = new StagedMove(folders, operation, objectId, targetName);
    try {
      return work(move);
    } catch (error) {
      undo(folders, move.#staging, move.#journal);
      throw error;
    } finally {
      close(folders, move.#staging, move.#journal);
    }
  }

  /** Moves an entry to a free place. `what` names it in a refusal. A link is moved as a link, and only as `any`. */
  move(from: Names, to: Names, kind: 'file' | 'dir' | 'any', what: string): void {
    const target = this.#targetName;
    const misplaced = `${what} ließ sich nicht ohne Verknüpfung nach „${target}“ legen`;
    const staged = this.#begin({ kind: 'move', from, to, newFolders: this.#newFolders(to) }, misplaced);
    const root = realPath(this.#folders.root);
    if (!moveOutSafely(root, from, staged)) {
      this.refuse(`${what} ließ sich nicht ohne Verknüpfung herausnehmen`);
    }
    const status = statusOf(staged);
    if (kind !== 'any' && !(kind === 'dir' ? status?.isDirectory() : status?.isFile())) {
      this.refuse(`${what} ist inzwischen eine Verknüpfung oder etwas anderes`);
    }
    if (!putInto(this.#folders, staged, to)) this.refuse(misplaced);
  }

  /** Creates a file at a free place. */
  create(to: Names, data: Buffer, refusal: string): void {
    this.#begin({ kind: 'file', to, newFolders: this.#newFolders(to) }, refusal);
    try {
      createInSafely(realPath(this.#folders.root), to, { data, mode: 0o664 });
    } catch {
      this.refuse(refusal);
    }
  }

  /** Moves the prepared copy to a free place. */
  placeCopy(to: Names, refusal: string): void {
    this.#begin({ kind: 'tree', to, newFolders: this.#newFolders(to) }, refusal);
    if (!putInto(this.#folders, this.copy, to)) this.refuse(refusal);
  }

  /** Stores the move's rows in one transaction. The move can't be undone after that. */
  commit<T extends object>(write: () => T): T {
    const { store } = this.#folders;
    return store.transaction(() => {
      store.writeSetting(FINISHED_KEY, basename(this.#staging));
      return write();
    });
  }

  refuse(reason: string): never {
    throw new HttpError(409, `${reason} — ${OPERATIONS[this.#journal.operation].tail}.`);
  }

  /**
   * Writes a step to the journal before it begins. Returns the path in the staging folder through which its entry
   * moves.
   */
  #begin(step: Step, refusal: string): string {
    if (hasEntry(join(this.#folders.root, ...step.to))) this.refuse(refusal);
    this.#log(step);
    return join(this.#staging, String(this.#journal.steps.push(step) - 1));
  }

  #log(entry: object): void {
    guardFileWrite(() => appendFileSync(join(this.#staging, JOURNAL), `${JSON.stringify(entry)}\n`));
  }

  #newFolders(to: Names): number {
    let existing = to.length - 1;
    while (existing > 0 && !hasEntry(join(this.#folders.root, ...to.slice(0, existing)))) existing--;
    return to.length - 1 - existing;
  }
}

/** Undoes moves that were interrupted when the daemon ended. Call it before the staging folders are cleared. */
export function undoInterruptedMoves(engine: Pick<Engine, 'daemonOptions' | 'now' | 'store'>): void {
  const { store, daemonOptions } = engine;
  const dataDir = resolve(daemonOptions.dataDir);
  const folders = { dataDir, root: join(dataDir, 'projects'), store, now: () => engine.now() };
  const parent = join(dataDir, SYNC_DIR);
  let names: string[] = [];
  tryTo(() => {
    names = readdirSync(parent);
  });
  for (const name of names) {
    const staging = join(parent, name);
    try {
      const journal = readJournal(staging);
      if (!journal) continue;
      const isFinished = store.readSetting(FINISHED_KEY)?.value === name;
      if (!isFinished) {
        console.log(
          `[norvd] ${OPERATIONS[journal.operation].label}: beim Beenden unterbrochen, wird rückgängig gemacht`,
        );
        undo(folders, staging, journal);
      }
      close(folders, staging, journal);
    } catch (error) {
      console.warn(`[norvd] Unterbrochener Umzug in ${staging} ließ sich nicht aufräumen:`, errorText(error));
    }
  }
}

function readJournal(staging: string): Journal | null {
  if (!hasEntry(join(staging, JOURNAL))) return null;
  // An incomplete last line belongs to a step that had not begun.
  const [head, ...steps] = readFileSync(join(staging, JOURNAL), 'utf8').split('\n').map(parseJson);
  if (!isRecord(head)) return null;
  const { operation, objectId } = head as unknown as Omit<Journal, 'steps'>;
  return { operation, objectId, steps: steps.filter(isRecord) as unknown as Step[] };
}

/** Undoes the steps in reverse order. A step that cannot be undone is reported, and the others are still undone. */
function undo(folders: Folders, staging: string, { operation, objectId, steps }: Journal): void {
  const { action, label } = OPERATIONS[operation];
  for (const [number, step] of [...steps.entries()].reverse()) {
    try {
      const isLast = number === steps.length - 1;
      undoStep(folders, join(staging, String(number)), step, isLast);
      const root = realPath(folders.root);
      for (let level = 1; level <= step.newFolders; level++) rmdirSafely(root, step.to.slice(0, -level));
    } catch (error) {
      const at = join('projects', ...step.to);
      skipDuringOutage(() =>
        folders.store.audit('norv', `${action}_undo_failed`, objectId, { at, error: errorText(error) }),
      );
      console.warn(`[norvd] ${label}: ${at} ließ sich nicht zurücknehmen`);
    }
  }
}

/**
 * Undoes one step. Only the last one can be incomplete; its entry is then at its old place or in the staging folder.
 */
function undoStep(folders: Folders, staged: string, step: Step, isLast: boolean): void {
  const root = realPath(folders.root);
  if (step.kind === 'file') {
    if (!unlinkSafely(root, step.to) && !isLast) throw new Error('ließ sich nicht entfernen');
    return;
  }
  const isUnmoved =
    step.kind === 'tree'
      ? hasEntry(join(dirname(staged), COPY))
      : isLast && !hasEntry(staged) && hasEntry(join(folders.root, ...step.from));
  if (isUnmoved) return;
  if (!hasEntry(staged) && !moveOutSafely(root, step.to, staged)) {
    throw new Error('ließ sich nicht ohne Verknüpfung herausnehmen');
  }
  if (step.kind === 'tree') {
    rmSync(staged, { recursive: true, force: true });
  } else if (!putInto(folders, staged, step.from)) {
    throw new Error('ließ sich nicht ohne Verknüpfung zurücklegen');
  }
}

/** Puts an entry of the staging folder at a free place. A file that somebody has just made there is not replaced. */
function putInto({ root }: Folders, staged: string, to: Names): boolean {
  return !hasEntry(join(root, ...to)) && moveIntoSafely(staged, realPath(root), to);
}

/** Removes the staging folder. Entries that are still in it could not be put back, and are kept. */
function close({ dataDir, store, now }: Folders, staging: string, { operation, objectId }: Journal): void {
  const { action, label } = OPERATIONS[operation];
  tryTo(() => rmSync(join(staging, COPY), { recursive: true, force: true }));
  tryTo(() => rmSync(join(staging, JOURNAL), { force: true }));
  if (tryTo(() => rmdirSync(staging))) return;
  let folder = join(dataDir, MOVE_STRANDED_DIR, `${objectId}-${now().toISOString().replace(/[:.]/g, '-')}`);
  const isKept = tryTo(() => {
    mkdirSync(join(dataDir, MOVE_STRANDED_DIR), { recursive: true, mode: 0o700 });
    renameSync(staging, folder);
  });
  if (!isKept) {
    folder = staging;
    console.warn(`[norvd] ${label}: Bereitstellung ließ sich nicht sichern`);
  }
  let items: string[] = [];
  tryTo(() => {
    items = readdirSync(folder);
  });
  skipDuringOutage(() => store.audit('norv', `${action}_stranded`, objectId, { folder, items }));
  console.warn(
    `[norvd] ${label}: ${items.length} Eintrag/Einträge kamen nicht zurück an ihren Platz — liegen in ${folder}, bitte prüfen`,
  );
}
