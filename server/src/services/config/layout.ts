import { join, relative, resolve, sep } from 'node:path';
import { isUserId } from '@norv/shared/team/people';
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
 * The paths in the data folder. A computer key becomes nested folders (person or round, then agent), because a
 * container mounts its own work folder and may read the folder around it. Ids are checked, so that no key leads out
 * of the data folder.
 */

/** The folders of active and of archived agents. */
export const AGENTS = 'agents';
export const ARCHIVE = 'archive';
/** The subfolder of the archive for projects. */
export const ARCHIVED_PROJECTS = 'projects';

/** The areas for the owner's work, for each member's and for that of each round with other people. */
type WorkArea = 'work' | 'members' | 'rounds';

/** The parts of a path in one of the areas. Parts that the path does not have are null. */
export interface WorkParts {
  area: WorkArea;
  /** The id of the person or round; null in the owner's area. */
  holder: string | null;
  agentId: string | null;
  /** The path segments below the agent's work folder. */
  rest: string[];
}

const ID = /^[A-Za-z0-9_-]{1,100}$/;

/**
 * The trash folder. No container mounts it. It lies in the data folder, so that moving something there is a rename.
 */
export function trashDir(root: string): string {
  return join(root, TRASH);
}

export function keyWorkDir(root: string, key: string): string {
  if (!isOutsideKey(key)) return join(keyReadRoot(root, key), checkedId(keyAgent(key), 'Agenten-ID'));
  const inner = insideKey(key);
  // Called only because it throws for an invalid id. The folder of an outside computer lies elsewhere.
  keyWorkDir(root, inner);
  return join(outsideRoot(root), keyFolder(inner));
}

export function keyReadRoot(root: string, key: string): string {
  if (isOutsideKey(key)) return keyWorkDir(root, key);
  if (ownerKey(key)) return join(root, 'work');
  const round = keyRound(key);
  if (round !== null) return join(root, 'rounds', checkedId(round, 'Runden-ID'));
  return personRoot(root, keyUser(key));
}

/** The folder with all work for a member. */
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

/** The folder with the run folders of external runs. No container mounts it as a whole. */
export function outsideRoot(root: string): string {
  return join(root, OUTSIDE_DIR);
}

/** A folder that only this key's computer mounts. Other agents cannot read it. */
export function privateDir(root: string, key: string): string {
  keyWorkDir(root, key);
  return join(root, 'private', keyFolder(key));
}

/** Splits a path that is relative to the data folder and has "/" as its separator. Null outside the areas. */
export function workParts(path: string): WorkParts | null {
  const [area, ...parts] = path.split('/');
  const filled = (from: number) => parts.slice(from).filter((part) => part !== '');
  if (area === 'work') return { area, holder: null, agentId: parts[0] || null, rest: filled(1) };
  if (area !== 'members' && area !== 'rounds') return null;
  const holder = parts[0] || null;
  return { area, holder, agentId: (holder && parts[1]) || null, rest: filled(2) };
}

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

/** Returns the id. Throws if it could not be a folder name. */
function checkedId(id: string, what: 'Agenten-ID' | 'Menschen-ID' | 'Runden-ID'): string {
  if (!ID.test(id)) throw new Error(`Ungültige ${what}`);
  return id;
}
