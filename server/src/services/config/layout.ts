import { join, relative, resolve, sep } from 'node:path';
import { isUserId } from '@norv/shared/people';
import { TRASH } from '#base/safe-fs/index.ts';
import {
  insideKey,
  isOutsideKey,
  keyAgent,
  keyFolder,
  keyRound,
  keyUser,
  OUTSIDE_DIR,
  ownerKey,
} from '#services/computers/keys.ts';

/*
 * Where everything lies in the data folder. A computer key becomes a structure of folders and never one name: a
 * container mounts its own work folder and reads the one around it, and no key leads out of the data folder.
 */

/** Where the agents of the workforce lie, and where those go that are deleted. */
export const AGENTS = 'agents';
export const ARCHIVE = 'archive';

/** Work for the owner, for each member and for each round with further people. */
export type WorkArea = 'work' | 'members' | 'rounds';

/** A path below one of the areas. What it doesn't reach is null. */
export interface WorkParts {
  area: WorkArea;
  /** The person or the round; null in the owner's area. */
  holder: string | null;
  agentId: string | null;
  /** What follows the work folder. */
  rest: string[];
}

const ID = /^[A-Za-z0-9_-]{1,100}$/;

/**
 * The daemon's only trash. No container mounts it, and it lies on the file system of the work folders, so that
 * moving something there is a rename.
 */
export function trashDir(root: string): string {
  return join(root, TRASH);
}

/** The work folder of a computer key. */
export function keyWorkDir(root: string, key: string): string {
  if (!isOutsideKey(key)) return join(keyReadRoot(root, key), checkedId(keyAgent(key), 'Agenten-ID'));
  const inner = insideKey(key);
  // Only for its tests: the folder of a throwaway computer lies elsewhere.
  keyWorkDir(root, inner);
  return join(outsideRoot(root), keyFolder(inner));
}

/**
 * What a computer reads besides its own work: that of its colleagues for the same person or round. A throwaway one
 * sees none of it.
 */
export function keyReadRoot(root: string, key: string): string {
  if (isOutsideKey(key)) return keyWorkDir(root, key);
  if (ownerKey(key)) return join(root, 'work');
  const round = keyRound(key);
  if (round !== null) return join(root, 'rounds', checkedId(round, 'Runden-ID'));
  return personRoot(root, keyUser(key));
}

/** A member's area. */
export function personRoot(root: string, userId: string): string {
  if (!isUserId(userId)) throw new Error('Ungültige Menschen-ID');
  return join(root, 'members', checkedId(userId, 'Menschen-ID'));
}

/** The folders below which containers write. */
export function workRoots(root: string): string[] {
  return [
    ...(['work', 'members', 'rounds'] satisfies WorkArea[]).map((area) => join(root, area)),
    outsideRoot(root),
  ];
}

/** The run folders of runs from outside. No container mounts it whole. */
export function outsideRoot(root: string): string {
  return join(root, OUTSIDE_DIR);
}

/** A folder that only this key's computer mounts, away from what colleagues read. */
export function privateDir(root: string, key: string): string {
  keyWorkDir(root, key);
  return join(root, 'private', keyFolder(key));
}

/** Takes a path apart that is relative to the data folder, with "/" between its parts. */
export function workParts(path: string): WorkParts | null {
  const [area, ...parts] = path.split('/');
  const filled = (from: number) => parts.slice(from).filter((part) => part !== '');
  if (area === 'work') return { area, holder: null, agentId: parts[0] || null, rest: filled(1) };
  if (area !== 'members' && area !== 'rounds') return null;
  const holder = parts[0] || null;
  return { area, holder, agentId: (holder && parts[1]) || null, rest: filled(2) };
}

/**
 * The folder above a path that no container can replace, with the agent whose work it holds; null outside of work
 * folders. Everything below it is reached through `safe-fs.ts`.
 */
export function workAnchor(root: string, path: string): { folder: string; agentId: string } | null {
  const names = relative(root, resolve(path)).split(sep);
  if (names[0] === OUTSIDE_DIR && names[1] !== undefined) {
    const agentId = keyAgent(names[1]);
    return ID.test(agentId) ? { folder: outsideRoot(root), agentId } : null;
  }
  const parts = workParts(names.join('/'));
  if (!parts?.agentId) return null;
  return { folder: join(root, parts.area, parts.holder ?? '', parts.agentId), agentId: parts.agentId };
}

/** An id that can be the name of a folder. */
function checkedId(id: string, what: 'Agenten-ID' | 'Menschen-ID' | 'Runden-ID'): string {
  if (!ID.test(id)) throw new Error(`Ungültige ${what}`);
  return id;
}
