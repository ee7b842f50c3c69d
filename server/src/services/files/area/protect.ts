/** Decides which entries a person may not delete. */

import { existsSync } from 'node:fs';
import { dirname, relative } from 'node:path';
import type { TaskStatus } from '@norv/shared/records/task';
import { isOwner } from '@norv/shared/team/people';
import type { Slices } from '#base/async/slices.ts';
import { foldName } from '#base/safe-fs/index.ts';
import { liesInside } from '#base/safe-fs/open.ts';
import type { TaskHead } from '#db/store/tasks.ts';
import { workParts } from '#services/config/layout.ts';
import { splitKeyFolder, taskInPath, type Viewer } from './viewer.ts';

const PROJECT_NAMES = ['project.md', 'memory.md', '.gitignore', 'files', 'results', '.norv'];
const STILL_RUNNING = 'Auftrag läuft noch';
const HOLDS_LIVE_PAGE = 'Enthält eine Live-Seite — die löschst du im Menü der Seite';

/** The reasons why folders directly below a root cannot be deleted. */
const HOLDER_REASONS = new Map([
  ['members', 'Dein Bereich — wird gelöscht, wenn du das Team verlässt'],
  ['rounds', 'Ordner der Runde'],
]);

/** When an agent is deleted, the owner's folders with it are archived, and other people keep theirs. */
const GOES_WITH_AGENT = 'wird mit dem Agenten gelöscht';
const OUTLIVES_AGENT = 'lässt sich löschen, sobald es ihn nicht mehr gibt';

/** The protection of a task's run folder, by status: the folder itself, or also everything in it. */
const PROTECTS: Record<TaskStatus, 'folder' | 'content' | 'nothing'> = {
  new: 'folder',
  running: 'content',
  waiting: 'content',
  paused: 'folder',
  blocked: 'folder',
  done: 'nothing',
  cancelled: 'nothing',
};

/** The protection of entries for one request of one person. */
export class Protection {
  readonly #viewer: Viewer;
  /** The folded paths of the folders above the run folders of unfinished tasks. */
  readonly #aboveRunFolders = new Set<string>();
  /** The unfinished tasks whose run folders are not looked up yet. */
  #pendingTasks: TaskHead[] | undefined;
  /** The folded paths of the files that live pages show, and of the folders above them. */
  #livePages: Set<string> | undefined;

  constructor(viewer: Viewer) {
    this.#viewer = viewer;
  }

  /** Looks up the run folders in slices. Without this call, `reason` does it at once when it needs them. */
  async prepare(slices: Slices): Promise<void> {
    while (this.#lookUpNextRunFolder()) await slices.pause();
  }

  /** The German reason why the entry may not be deleted, or null. */
  reason(rel: string): string | null {
    const names = rel.split('/');
    const [root = ''] = names;
    if (names.length === 1) return 'Hauptordner';
    const holderReason = names.length === 2 && HOLDER_REASONS.get(root);
    if (holderReason) return holderReason;
    const agentReason = this.#agentReason(rel);
    if (agentReason) return agentReason;
    this.#livePages ??= this.#lookUpLivePages();
    if (this.#livePages.has(foldName(rel))) return HOLDS_LIVE_PAGE;
    return root === 'projects' ? this.#projectReason(rel) : this.#taskReason(rel);
  }

  /** The reason for a folder that an agent still needs. After its end, the folder belongs to its person alone. */
  #agentReason(rel: string): string | null {
    const { store } = this.#viewer.engine;
    const [root, keyFolder = '', ...deeper] = rel.split('/');
    if (root === 'outside' && deeper.length === 0) {
      const { agentId, holder } = splitKeyFolder(keyFolder);
      const fate = isOwner(holder) ? GOES_WITH_AGENT : OUTLIVES_AGENT;
      return store.archived(agentId) ? null : `Aufträge von außen dieses Agenten — ${fate}`;
    }
    const work = workParts(rel);
    if (!work?.agentId || work.rest.length > 0 || store.archived(work.agentId)) return null;
    return `Arbeitsordner des Agenten — ${work.area === 'work' ? GOES_WITH_AGENT : OUTLIVES_AGENT}`;
  }

  #projectReason(rel: string): string | null {
    const viewer = this.#viewer;
    if (!isOwner(viewer.person) && !viewer.ownerOf(rel)) {
      return 'Gemeinsamer Projektordner — darin löscht der Besitzer';
    }
    const project = viewer.projectToPath(rel);
    if (!project) return null;
    const [name, deeper] = project.below;
    if (name === undefined) return 'Projektordner — archivieren geht im Projektmenü';
    if (deeper === undefined && PROJECT_NAMES.includes(name)) return 'Gehört zum Projekt';
    return this.#taskReason(rel);
  }

  #taskReason(rel: string): string | null {
    const found = taskInPath(this.#viewer, rel);
    if (found) {
      const protects = PROTECTS[found.task.status];
      return protects === 'content' || (protects === 'folder' && found.isOwnFolder) ? STILL_RUNNING : null;
    }
    while (this.#lookUpNextRunFolder());
    return this.#aboveRunFolders.has(foldName(rel)) ? STILL_RUNNING : null;
  }

  /** Looks up one run folder. Returns false if no task is left. */
  #lookUpNextRunFolder(): boolean {
    const { engine, dataDir } = this.#viewer;
    this.#pendingTasks ??= engine.store.unfinishedTaskHeads();
    const task = this.#pendingTasks.pop();
    if (!task) return false;
    if (!task.agentId || !this.#viewer.seesChat(task.chatId)) return true;
    const runFolder = engine.tasks.folder(task.agentId, task.id);
    const rel = relative(dataDir, runFolder);
    if (!liesInside(rel) || !existsSync(runFolder)) return true;
    for (const folder of foldersAbove(rel)) this.#aboveRunFolders.add(foldName(folder));
    return true;
  }

  /** Returns the paths for `#livePages`. People and customers work with live pages, and only these files hold them. */
  #lookUpLivePages(): Set<string> {
    const { engine, dataDir } = this.#viewer;
    const files = engine.store.liveArtifacts().flatMap(({ id }) => {
      const path = engine.store.artifactPath(id);
      return path ? relative(dataDir, path) : [];
    });
    const inside = files.filter(liesInside);
    return new Set(inside.flatMap((rel) => [rel, ...foldersAbove(rel)]).map(foldName));
  }
}

/** The folders above a relative path. */
function foldersAbove(rel: string): string[] {
  const above = dirname(rel);
  return above === '.' ? [] : [above, ...foldersAbove(above)];
}
