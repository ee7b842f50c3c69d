/**
 * Brings back what agents replace or delete in people's own folders on this machine.
 *
 * Agents work directly in these folders, which may hold the only copy of a file. Before a run changes anything there,
 * the daemon copies what has changed since the last run (`copies.ts`). After the run, the earlier content of each file
 * that was replaced or deleted is kept for 30 days, as on a person's other computer, and the run's chat names the
 * place.
 *
 * Keep in mind:
 * - The runs that may have changed a folder are stored until its refresh after their end. If the daemon is killed
 *   meanwhile, the next refresh keeps the files and tells the chats.
 * - While a run works in a folder, everybody's changes there count as its own. Of several runs, each one's chat is told,
 *   because nobody can say which has made a change, and reads that it may have been a person. What people replace at
 *   other times is not kept.
 */

import { readdir, rm } from 'node:fs/promises';
import { dirname, join } from 'node:path';
import { parseJson } from '@norv/shared/json';
import { OWNER_ID } from '@norv/shared/team/people';
import { KeyedQueue } from '#base/async/keyed-queue.ts';
import { withTimeout } from '#base/async/with-timeout.ts';
import { machineName } from '#base/machine-name.ts';
import { skipDuringOutage } from '#db/outage.ts';
import type { ProjectPlace } from '#db/store/projects.ts';
import type { Engine } from '#engine/index.ts';
import { sentences } from '#prompts/text.ts';
import { tellPerson } from '#services/announce.ts';
import { KeptVersions, removeKeptVersions } from '#services/node/project-folders/kept-versions.ts';
import { SAME_TIME_MS } from '#services/node/project-folders/mirror-files.ts';
import { keptText, lostText, noRoomText, replacedInFolder, stillOpenText } from '../mirror/sentences.ts';
import { isOnDevice } from '../paths.ts';
import { FolderCopies, LARGE_FILE_BYTES, type Replaced } from './copies.ts';

/** The folder in the data folder with the copies of each project's files. No container mounts it. */
const COPIES_DIR = 'own-folder-copies';
const DRAFTS_DIR = 'drafts';

/**
 * How long a run waits for the copies. Then it begins, and the copying goes on beside it, with documents first. Only a
 * folder with gigabytes of new files takes longer.
 */
const WAIT_MS = 10_000;

/** How often new versions are copied while runs work. */
const DRAFTS_MS = 15_000;

const OR_BY_A_PERSON =
  'Darunter kann auch sein, was ein Mensch selbst gespeichert oder gelöscht hat, während der Agent im Ordner gearbeitet hat.';

const WRITING_TOOLS: readonly string[] = ['Write', 'Edit', 'Bash'];

type OwnFoldersEngine = Pick<Engine, 'daemonOptions' | 'emitMessage' | 'push' | 'store'>;

export interface WorkingRun {
  runId: string;
  chatId: string;
  taskId: string | null;
}

type FolderPlace = Pick<ProjectPlace, 'id' | 'path'>;

interface FolderState {
  /** The runs that may have changed the folder since the last refresh. */
  runs: WorkingRun[];
  /** The folder of kept versions, one for each day, of which the owner was told last. */
  toldOf: string | null;
}

export class OwnFolders {
  readonly #engine: OwnFoldersEngine;
  readonly #home: string;
  readonly #copies = new Map<string, FolderCopies>();
  /** For each folder in which runs work, the copies of what was saved there since the first of them began. */
  readonly #drafts = new Map<string, FolderCopies>();
  /** The states, by project id. During an outage, they are only here. */
  readonly #states = new Map<string, FolderState>();
  /** The refreshes, by project id. */
  readonly #queues = new KeyedQueue();
  /** For each run that has not ended, the projects whose folders it may change once the promise resolves. */
  readonly #working = new Map<string, Map<string, Promise<void>>>();

  constructor(engine: OwnFoldersEngine) {
    this.#engine = engine;
    this.#home = join(engine.daemonOptions.dataDir, COPIES_DIR);
  }

  /** Call when a folder was chosen for a project, so that its first run finds most copies. */
  projectAdded(projectId: string): void {
    void this.#refresh(projectId);
  }

  /** Call before a run works in a project. Does nothing unless it has an own folder on this machine. */
  async beforeRun(run: WorkingRun, projectId: string | null | undefined): Promise<void> {
    const place = this.#places().find(({ id }) => id === projectId);
    if (place) await this.#begin(run, place.id);
  }

  /**
   * Call before a tool call. If it can change files, the project's folder and each one that the call names are
   * prepared. With `hasBegun`, the call may have changed them already.
   */
  async beforeCall(
    run: WorkingRun,
    projectId: string | null | undefined,
    tool: string,
    input: unknown,
    hasBegun = false,
  ): Promise<void> {
    if (!WRITING_TOOLS.includes(tool)) return;
    const text = plain(JSON.stringify(input) ?? '');
    const places = this.#places().filter(({ id, path }) => id === projectId || names(text, path));
    await Promise.all(places.map(({ id }) => this.#begin(run, id, hasBegun)));
  }

  /** Call when a run has ended, also if it never began to work. Never rejects. */
  async afterRun(runId: string): Promise<void> {
    const folders = this.#working.get(runId);
    if (!folders) return;
    await Promise.all([...folders.keys()].map((id) => this.#refresh(id, runId)));
    this.#working.delete(runId);
  }

  /**
   * Refreshes all folders, so that the next run finds little to copy, and finishes what a kill has interrupted. Removes
   * the copies of projects that were archived, and versions that were kept for long enough.
   */
  async refreshAll(): Promise<void> {
    removeKeptVersions(this.#engine.daemonOptions.dataDir);
    const ids = this.#places().map(({ id }) => id);
    for (const id of await readdir(this.#home).catch(() => [])) {
      if (ids.includes(id)) continue;
      this.#copies.delete(id);
      this.#drafts.delete(id);
      this.#states.delete(id);
      await rm(join(this.#home, id), { recursive: true, force: true });
      skipDuringOutage(() => this.#engine.store.deleteSetting(stateKey(id)));
    }
    for (const id of ids) await this.#refresh(id);
  }

  /** Resolves when all folders have been refreshed. Never rejects. */
  idle(): Promise<void> {
    return this.#queues.idle();
  }

  #places(): ProjectPlace[] {
    return this.#engine.store.projectPlaces('external').filter((place) => !isOnDevice(place));
  }

  #begin(run: WorkingRun, projectId: string, hasBegun = false): Promise<void> {
    const folders = this.#working.get(run.runId) ?? new Map<string, Promise<void>>();
    this.#working.set(run.runId, folders);
    const known = folders.get(projectId);
    if (known) return known;
    const begin = () => {
      const { runs, ...state } = this.#state(projectId);
      // The run may have ended meanwhile.
      if (!folders.has(projectId)) return;
      this.#store(projectId, { ...state, runs: [...runs, run] });
      this.#copyDrafts(projectId);
      return this.#copies.get(projectId)?.hold();
    };
    const ready = hasBegun ? Promise.resolve() : withTimeout(WAIT_MS, this.#refresh(projectId)).then(begin);
    folders.set(projectId, ready);
    if (hasBegun) void begin();
    return ready;
  }

  /**
   * Copies what is saved in a folder until its runs have ended. An agent may replace a document with one that it has
   * made from an earlier version, and a person may have saved it in between. Most of these versions are agents' own
   * drafts, so no chat lists them, but they lie beside the others that were kept.
   */
  #copyDrafts(projectId: string): void {
    const place = this.#places().find(({ id }) => id === projectId);
    if (!place || this.#drafts.has(projectId)) return;
    const drafts = this.#draftsOf(place);
    this.#drafts.set(projectId, drafts);
    const begun = Date.now();
    const copy = async () => {
      const found = this.#drafts.get(projectId) === drafts && (await drafts.list());
      if (!found) return;
      await drafts.keepReplaced(
        found,
        new KeptVersions(this.#engine.daemonOptions.dataDir, place.path),
        true,
      );
      // A video that an agent renders would be copied again and again.
      const saved = [...found].filter(
        ([, { size, time }]) => size <= LARGE_FILE_BYTES && time > begun - SAME_TIME_MS,
      );
      await drafts.update(new Map(saved), true);
    };
    const copyLater = () => {
      const next = async () => {
        await this.#queues.run(projectId, copy).catch(warn);
        if (this.#drafts.get(projectId) === drafts) copyLater();
      };
      setTimeout(next, DRAFTS_MS).unref();
    };
    copyLater();
  }

  /** Refreshes the copies of a project's folder, in which this run has ended. Never rejects. */
  #refresh(projectId: string, endedRun = ''): Promise<void> {
    const { daemonOptions, store } = this.#engine;
    const refresh = async () => {
      this.#working.get(endedRun)?.delete(projectId);
      // A run may go on after a person has archived its project.
      const place = this.#places().find(({ id }) => id === projectId) ?? this.#lastPlace(projectId);
      if (!place) return;
      const copies = this.#copiesOf(place);
      const found = await copies.list();
      if (!found) return;
      const { runs } = this.#state(projectId);
      if (runs.length > 0) {
        const versions = new KeptVersions(daemonOptions.dataDir, place.path);
        const replaced = await copies.keepReplaced(found, versions);
        await this.#draftsOf(place).keepReplaced(found, versions, true);
        // Lines that can't be stored end the refresh here, and the next one repeats it.
        store.transaction(() => this.#tell(place, runs, versions.place, replaced));
      }
      await copies.update(found, runs.length > 0);
      const state = this.#state(projectId);
      const working = state.runs.filter(({ runId }) => this.#working.get(runId)?.has(projectId));
      if (working.length < state.runs.length) this.#store(projectId, { ...state, runs: working });
      if (working.length > 0) return await copies.hold();
      this.#drafts.delete(projectId);
      await rm(join(this.#home, projectId, DRAFTS_DIR), { recursive: true, force: true });
    };
    return this.#queues.run(projectId, refresh).catch(warn);
  }

  /** Where the folder of a project was that has been archived since its last refresh. */
  #lastPlace(id: string): FolderPlace | null {
    const copies = this.#copies.get(id);
    return copies ? { id, path: copies.folder } : null;
  }

  #copiesOf({ id, path }: FolderPlace): FolderCopies {
    const known = this.#copies.get(id);
    // A person may have chosen the folder again after moving it.
    if (known?.folder === path) return known;
    const copies = new FolderCopies(path, join(this.#home, id));
    this.#copies.set(id, copies);
    return copies;
  }

  /** The copies that were made beside runs. After a kill, those of the interrupted runs are still on the disk. */
  #draftsOf({ id, path }: FolderPlace): FolderCopies {
    return this.#drafts.get(id) ?? new FolderCopies(path, join(this.#home, id, DRAFTS_DIR));
  }

  /**
   * Names the place of the kept versions in the runs' chats, and once a day to the owner, who may not read these. The
   * owner learns at once of lost versions and of open documents, perhaps their own. A colleague's chat outside of the
   * project gets no names of files in it.
   */
  #tell(
    place: FolderPlace,
    runs: readonly WorkingRun[],
    folder: string,
    { kept, removed, waiting, lost, open }: Replaced,
  ): void {
    const { store } = this.#engine;
    if (kept.length + waiting.length + lost.length + open.length === 0) return;
    const machine = `dem ${machineName()}`;
    const versions = { folder, paths: kept };
    const openText = open.length > 0 && stillOpenText(open, waiting.length > 0 ? null : folder);
    const text = sentences(
      kept.length > 0 && `${keptText(machine, versions)}.`,
      lost.length > 0 && lostText(lost),
      kept.length + lost.length > 0 && OR_BY_A_PERSON,
      waiting.length > 0 && noRoomText(waiting),
      openText,
    );
    let ownerReads = false;
    for (const { chatId, taskId } of new Map(runs.map((run) => [run.chatId, run])).values()) {
      if (!store.chat(chatId)) continue;
      const isOwners = store.canSee(chatId, OWNER_ID);
      ownerReads ||= isOwners;
      const projectId = taskId ? store.task(taskId)?.projectId : store.chatProject(chatId);
      if (!isOwners && projectId !== place.id) continue;
      const message = store.addMessage({ chatId, taskId, author: 'system', text });
      store.afterCommit(() => this.#engine.emitMessage(message, true));
    }
    const state = this.#state(place.id);
    const name = store.projectName(place.id);
    if (!ownerReads && lost.length + open.length > 0) {
      const lostNews = lost.length > 0 && sentences(lostText(lost), OR_BY_A_PERSON);
      tellPerson(this.#engine, OWNER_ID, sentences(`Projekt „${name}“:`, lostNews, openText));
    }
    if (ownerReads || kept.length === 0 || folder === state.toldOf) return;
    const told = sentences(replacedInFolder(name, machine, removed, versions), OR_BY_A_PERSON);
    tellPerson(this.#engine, OWNER_ID, told);
    this.#store(place.id, { ...state, toldOf: folder });
  }

  #state(projectId: string): FolderState {
    const known = this.#states.get(projectId);
    if (known) return known;
    const stored = this.#engine.store.readSetting(stateKey(projectId))?.value;
    return { runs: [], toldOf: null, ...(parseJson(stored) as Partial<FolderState> | null) };
  }

  #store(projectId: string, state: FolderState): void {
    this.#states.set(projectId, state);
    skipDuringOutage(() => this.#engine.store.writeSetting(stateKey(projectId), JSON.stringify(state)));
  }
}

function warn(error: unknown): void {
  console.warn('[norvd] Kopien eines eigenen Ordners nicht aktuell:', error);
}

function stateKey(projectId: string): string {
  return `own-folder:${projectId}`;
}

/** Removes what may differ between two spellings of a path with a space or an umlaut. */
function plain(text: string): string {
  return text
    .normalize('NFC')
    .replace(/\\[nrt]/g, ' ')
    .replace(/[\\"']/g, '');
}

/** Whether a text names a folder or something in it, or one around it, where a command may change everything. */
function names(text: string, path: string): boolean {
  for (let at = path; at !== dirname(at); at = dirname(at)) {
    const end = at === path ? /^(?![\w-])/ : /^\/?(?![\w./-])/;
    const [, ...rests] = text.split(plain(at));
    if (rests.some((rest) => end.test(rest))) return true;
  }
  return false;
}
