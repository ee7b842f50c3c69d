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
 * - While a run works in a folder, everybody's changes there count as its own. What people replace at other times is
 *   not kept.
 */

import { readdir, rm } from 'node:fs/promises';
import { join } from 'node:path';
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
import { keptText, noRoomText, replacedInFolder } from '../mirror/sentences.ts';
import { isOnDevice, missingFolder } from '../paths.ts';
import { FolderCopies, type Refreshed } from './copies.ts';

/** The folder in the data folder with the copies of each project's files. No container mounts it. */
const COPIES_DIR = 'own-folder-copies';

/**
 * How long a run waits for the copies. Then it begins, and the copying goes on beside it, with the files first that
 * were changed last. Only a folder with gigabytes of new files takes longer, and a run rarely replaces one of the
 * others within its first minutes. If it waited for them all, people would wait for minutes each time.
 */
const WAIT_MS = 10_000;

const WRITING_TOOLS: readonly string[] = ['Write', 'Edit', 'Bash'];

type OwnFoldersEngine = Pick<Engine, 'daemonOptions' | 'emitMessage' | 'push' | 'store'>;

export interface WorkingRun {
  runId: string;
  chatId: string;
  taskId: string | null;
}

interface PreparedFolder {
  place: ProjectPlace;
  /** Resolves when the run may change the folder. */
  ready: Promise<void>;
}

interface FolderState {
  /** The runs whose changes no refresh has seen yet. */
  runs: WorkingRun[];
  /** The folder of kept versions, one for each day, of which the owner was told last. */
  toldOf: string | null;
}

export class OwnFolders {
  readonly #engine: OwnFoldersEngine;
  readonly #home: string;
  /** The replaced files that had no room at the last refresh, by project id. */
  readonly #held = new Map<string, readonly string[]>();
  readonly #copies = new Map<string, FolderCopies>();
  /** The refreshes, by project id. */
  readonly #queues = new KeyedQueue();
  /** The runs that have not ended, by id. */
  readonly #working = new Map<string, { run: WorkingRun; folders: Map<string, PreparedFolder> }>();

  constructor(engine: OwnFoldersEngine) {
    this.#engine = engine;
    this.#home = join(engine.daemonOptions.dataDir, COPIES_DIR);
  }

  /** Call before a run works in a project. Does nothing unless it has an own folder on this machine. */
  async beforeRun(run: WorkingRun, projectId: string | null | undefined): Promise<void> {
    await Promise.all(this.#places().map((place) => place.id === projectId && this.#begin(run, place)));
  }

  /**
   * Call before a tool call. If it can change files, the project's folder and each one that the call names are
   * prepared.
   */
  async beforeCall(
    run: WorkingRun,
    projectId: string | null | undefined,
    tool: string,
    input: unknown,
  ): Promise<void> {
    if (!WRITING_TOOLS.includes(tool)) return;
    // Shells accept a path with a space in several spellings.
    const plain = (text: string) => text.replace(/[\\"']/g, '');
    const text = plain(JSON.stringify(input) ?? '');
    const places = this.#places().filter(({ id, path }) => id === projectId || text.includes(plain(path)));
    await Promise.all(places.map((place) => this.#begin(run, place)));
  }

  /** Call when a run has ended, also if it never began to work. Never rejects. */
  async afterRun(runId: string): Promise<void> {
    const working = this.#working.get(runId);
    if (!working) return;
    this.#working.delete(runId);
    const { run, folders } = working;
    await Promise.all([...folders.values()].map(({ place }) => this.#refresh(place, () => [run])));
  }

  /**
   * Refreshes all folders, so that the next run finds little to copy, and finishes what a kill has interrupted. Removes
   * the copies of projects that were archived, and versions that were kept for long enough.
   */
  async refreshAll(): Promise<void> {
    removeKeptVersions(this.#engine.daemonOptions.dataDir);
    await this.removeOld();
    for (const place of this.#places()) await this.#refresh(place, () => this.#state(place.id).runs);
  }

  /** Removes the copies of projects that were archived, unless a run may still change their folders. */
  async removeOld(): Promise<void> {
    const inUse = [...this.#working.values()].flatMap(({ folders }) => [...folders.keys()]);
    const ids = new Set([...this.#places().map(({ id }) => id), ...inUse]);
    for (const id of await readdir(this.#home).catch(() => [])) {
      if (ids.has(id)) continue;
      await this.#queues.run(id, () => {
        this.#copies.delete(id);
        return rm(join(this.#home, id), { recursive: true, force: true });
      });
    }
  }

  #places(): ProjectPlace[] {
    return this.#engine.store.projectPlaces('external').filter((place) => !isOnDevice(place));
  }

  #begin(run: WorkingRun, place: ProjectPlace): Promise<void> {
    const { folders } = this.#working.get(run.runId) ?? { folders: new Map<string, PreparedFolder>() };
    this.#working.set(run.runId, { run, folders });
    const known = folders.get(place.id);
    if (known) return known.ready;
    const { runs: earlier, ...state } = this.#state(place.id);
    this.#store(place.id, { ...state, runs: [...earlier, run] });
    let hasBegun = false;
    const refreshed = this.#refresh(place, () => (hasBegun ? [...earlier, run] : earlier));
    const ready = withTimeout(WAIT_MS, refreshed).then(() => {
      hasBegun = true;
    });
    folders.set(place.id, { place, ready });
    return ready;
  }

  /** Refreshes the copies of a folder. `workingRuns` returns the runs that may have changed it since the last time. */
  #refresh(place: ProjectPlace, workingRuns: () => WorkingRun[]): Promise<void> {
    const refresh = async () => {
      // All files would look deleted.
      if (missingFolder(place.path) !== null) return;
      const versions = new KeptVersions(this.#engine.daemonOptions.dataDir, place.path);
      let runs: WorkingRun[] = [];
      const result = await this.#copiesOf(place).refresh(() => {
        runs = workingRuns();
        return runs.length > 0 ? versions : null;
      });
      const heldBefore = this.#held.get(place.id) ?? [];
      this.#held.set(place.id, result.held);
      const isNews = result.kept.length > 0 || result.held.some((path) => !heldBefore.includes(path));
      if (isNews) skipDuringOutage(() => this.#tell(place, runs, versions.place, result));
      // The next refresh tries again, as if these runs had just ended.
      if (result.held.length > 0) return;
      const state = this.#state(place.id);
      const stillWorking = state.runs.filter(({ runId }) => this.#working.has(runId));
      if (stillWorking.length < state.runs.length) this.#store(place.id, { ...state, runs: stillWorking });
    };
    return this.#queues
      .run(place.id, refresh)
      .catch((error) => console.warn(`[norvd] Kopien von ${place.path} nicht aktuell:`, error));
  }

  #copiesOf({ id, path }: ProjectPlace): FolderCopies {
    const known = this.#copies.get(id);
    // A person may have chosen the folder again after moving it.
    if (known?.folder === path) return known;
    const copies = new FolderCopies(path, join(this.#home, id));
    this.#copies.set(id, copies);
    return copies;
  }

  /** Names the place of the kept versions in the runs' chats, and once a day to the owner, who may not read these. */
  #tell(
    place: ProjectPlace,
    runs: readonly WorkingRun[],
    folder: string,
    { kept, removed, held }: Refreshed,
  ): void {
    const { store } = this.#engine;
    const machine = `dem ${machineName()}`;
    const versions = { folder, paths: kept };
    const text = sentences(
      kept.length > 0 && `${keptText(machine, versions)}.`,
      held.length > 0 && noRoomText(held),
    );
    for (const { chatId, taskId } of new Map(runs.map((run) => [run.chatId, run])).values()) {
      if (!store.chat(chatId)) continue;
      const message = store.addMessage({ chatId, taskId, author: 'system', text });
      store.afterCommit(() => this.#engine.emitMessage(message, true));
    }
    const state = this.#state(place.id);
    if (kept.length === 0 || folder === state.toldOf) return;
    if (runs.some(({ chatId }) => store.canSee(chatId, OWNER_ID))) return;
    tellPerson(
      this.#engine,
      OWNER_ID,
      replacedInFolder(store.projectName(place.id), machine, removed, versions),
    );
    this.#store(place.id, { ...state, toldOf: folder });
  }

  #state(projectId: string): FolderState {
    const stored = this.#engine.store.readSetting(stateKey(projectId))?.value;
    return { runs: [], toldOf: null, ...(parseJson(stored) as Partial<FolderState> | null) };
  }

  #store(projectId: string, state: FolderState): void {
    skipDuringOutage(() => this.#engine.store.writeSetting(stateKey(projectId), JSON.stringify(state)));
  }
}

function stateKey(projectId: string): string {
  return `own-folder:${projectId}`;
}
