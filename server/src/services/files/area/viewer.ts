/** Decides to whom a path belongs, and therefore who sees it. */

import { isOwner, OWNER_ID } from '@norv/shared/team/people';
import { foldName } from '#base/safe-fs/index.ts';
import type { ProjectPlace } from '#db/store/projects.ts';
import type { TaskHead } from '#db/store/tasks.ts';
import type { Engine } from '#engine/index.ts';
import { isInTree, norvTaskIn } from '#services/projects/paths.ts';
import { foldedNames, type Located, locate, notFound, readNames, trimSlashes } from './path.ts';

export type FilesEngine = Pick<
  Engine,
  'daemonOptions' | 'store' | 'config' | 'tasks' | 'projects' | 'emitProject'
>;

/** Older versions began the ids of tasks with `auf_`. */
export const TASK_ID = /^(tsk|auf)_[0-9a-f]+$/;
export const ARTIFACT_ID = /^art_[0-9a-f]+$/;
export const ATTACHMENT_ID = /^att_[0-9a-f]+$/;

/** The folders in an agent's work folder whose entries each belong to one chat. */
const ITEM_FOLDERS = ['tasks', 'attachments', 'artifacts'];

/** The people of the chat, or the one person, who see the path. */
type PathOwner = { chatId: string } | { personId: string };

const OWNER_ALONE: PathOwner = { personId: OWNER_ID };

/** One person's view of the files area. Caches what it reads, so create a new one for each request. */
export class Viewer {
  readonly engine: FilesEngine;
  readonly dataDir: string;
  readonly person: string;
  readonly #chatVisibility = new Map<string | null, boolean>();
  readonly #tasks = new Map<string, TaskHead | null>();
  #projects: { place: ProjectPlace; foldedPath: string }[] | undefined;

  constructor(engine: FilesEngine, dataDir: string, person: string) {
    this.engine = engine;
    this.dataDir = dataDir;
    this.person = person;
  }

  /** Finds a requested entry. Visibility is tested first, because any other refusal would tell that a path exists. */
  locate(path: string): Located {
    const requested = trimSlashes(path);
    if (!this.sees(requested)) throw notFound();
    const found = locate(this.dataDir, requested);
    if (found.rel !== requested && !this.sees(found.rel)) throw notFound();
    return found;
  }

  sees(rel: string): boolean {
    const owner = this.ownerOf(rel);
    if (owner) return 'chatId' in owner ? this.seesChat(owner.chatId) : owner.personId === this.person;
    const [root, agent, itemFolder] = foldedNames(rel);
    if (isOwner(this.person) || root !== 'work' || agent === undefined) return true;
    // Older versions stored members' items in the owner's area, so check whether this folder holds any.
    const folders = itemFolder === undefined ? ITEM_FOLDERS.map((name) => `${rel}/${name}`) : [rel];
    return folders.some((folder) =>
      readNames(this.dataDir, folder)?.some((name) => this.sees(`${folder}/${name}`)),
    );
  }

  seesChat(chatId: string | null): boolean {
    const sees = this.#chatVisibility.get(chatId) ?? this.engine.store.canSee(chatId, this.person);
    this.#chatVisibility.set(chatId, sees);
    return sees;
  }

  /** The task with this id, unless the person may not see it. */
  task(taskId: string): TaskHead | null {
    const task = this.#tasks.get(taskId) ?? this.engine.store.taskHead(taskId);
    this.#tasks.set(taskId, task);
    return task && this.seesChat(task.chatId) ? task : null;
  }

  /**
   * Returns the owner of a path. Null for a path that is not private to one chat or person: roots, agent folders,
   * item folders and the shared part of a project.
   */
  ownerOf(rel: string): PathOwner | null {
    const [root, first, second, third] = foldedNames(rel);
    if (first === undefined) return null;
    switch (root) {
      case 'outside':
        return this.#keyFolderOwner(first);
      case 'members':
        return { personId: first };
      case 'rounds':
        return this.#roundOwner(first);
      case 'work':
        if (second === undefined) return null;
        if (!ITEM_FOLDERS.includes(second)) return OWNER_ALONE;
        return third === undefined ? null : this.#itemOwner(second, third);
      case 'projects': {
        const taskId = norvTaskIn(rel);
        return taskId === null ? null : this.#itemOwner('tasks', taskId);
      }
      default:
        return null;
    }
  }

  /** The active projects in the data folder, each with its folded path below `projects`. */
  projects(): { place: ProjectPlace; foldedPath: string }[] {
    this.#projects ??= this.engine.store
      .projectPlaces('norv')
      .map((place) => ({ place, foldedPath: foldName(place.path) }));
    return this.#projects;
  }

  /** The deepest project that holds a path, and the path's names below that project's folder. */
  projectToPath(rel: string): { place: ProjectPlace; below: string[] } | null {
    const [root, ...names] = foldedNames(rel);
    if (root !== 'projects') return null;
    const path = names.join('/');
    const [deepest] = this.projects()
      .filter(({ foldedPath }) => isInTree(foldedPath, path))
      .sort((a, b) => b.foldedPath.length - a.foldedPath.length);
    return deepest
      ? { place: deepest.place, below: names.slice(deepest.place.path.split('/').length) }
      : null;
  }

  #keyFolderOwner(keyFolder: string): PathOwner {
    const { holder, roundId } = splitKeyFolder(keyFolder);
    return roundId === null ? { personId: holder } : this.#roundOwner(roundId);
  }

  #roundOwner(chatId: string): PathOwner {
    return this.engine.store.isRound(chatId) ? { chatId } : OWNER_ALONE;
  }

  #itemOwner(itemFolder: string, id: string): PathOwner {
    const { store } = this.engine;
    let chatId: string | null | undefined;
    if (itemFolder === 'tasks' && TASK_ID.test(id)) chatId = store.taskChat(id);
    if (itemFolder === 'attachments' && ATTACHMENT_ID.test(id)) chatId = store.attachment(id)?.chatId;
    if (itemFolder === 'artifacts' && ARTIFACT_ID.test(id)) chatId = store.artifact(id)?.chatId;
    return chatId ? { chatId } : OWNER_ALONE;
  }
}

/** Splits the name of a folder in `outside`: `<agent>`, `<agent>.<person>` or `<agent>.round-<chat>`. */
export function splitKeyFolder(name: string): { agentId: string; holder: string; roundId: string | null } {
  const [agentId = '', ...rest] = name.split('.');
  const holder = rest.length > 0 ? rest.join('.') : OWNER_ID;
  return { agentId, holder, roundId: holder.startsWith('round-') ? holder.slice('round-'.length) : null };
}

/** The first task whose id is a name in the path, if the person sees it, and whether the path is its own folder. */
export function taskInPath(viewer: Viewer, rel: string): { task: TaskHead; isOwnFolder: boolean } | null {
  const names = rel.split('/');
  const at = names.findIndex((name) => TASK_ID.test(name));
  const task = at < 0 ? null : viewer.task(names[at] ?? '');
  return task && { task, isOwnFolder: at === names.length - 1 };
}
