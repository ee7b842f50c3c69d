/**
 * The one list of the host folders that an agent's computer shows. The mounts of its container, the folders that a node
 * syncs and the tests of what members can see all come from here.
 */

import { lstatSync } from 'node:fs';
import { dirname, join, relative } from 'node:path';
import { realPath, symlinkOnPath } from '#base/safe-fs/index.ts';
import { isOutsideKey } from './keys.ts';
import type { ComputerManager } from './manager/index.ts';

/**
 * Whether a node syncs folders of a kind with this machine. A node belongs to one person, so only their own work and
 * what everybody shares may travel.
 */
const TRAVELS = {
  /** The work folder of the computer's person or round. */
  'own-work': true,
  /** The work folders of the other agents for the same person or round. */
  colleagues: false,
  /** A folder that only this computer mounts, with run tokens. */
  private: false,
  /** The projects in the data folder. */
  projects: true,
  /** A project outside the data folder, or the daemon's copy of one that lies on a device. */
  'own-folder': false,
  /** A part of an own folder that only people change, or a folder around it that must not be moved away. */
  'person-part': false,
  /** A folder of the Mac on which the daemon runs. */
  'mac-folder': false,
  /** The run folder or the project of an external run. */
  outside: false,
} as const satisfies Record<string, boolean>;

/** The folder's name, which people see in the files area and in the computer's dialogs. */
export const DOWNLOADS = 'Downloads';

export type FolderKind = keyof typeof TRAVELS;

export interface VisibleFolder {
  kind: FolderKind;
  folder: string;
  /** The path in the container. */
  target: string;
  access: 'read' | 'write';
}

/** The folders that the key's computer shows now, in the order of its mounts. */
export function visibleFolders(manager: ComputerManager, key: string): VisibleFolder[] {
  const { cfg, target } = manager;
  const rows =
    (kind: FolderKind, access: VisibleFolder['access']) =>
    (folder: string | undefined): VisibleFolder[] =>
      folder === undefined ? [] : [{ kind, folder, target: folder, access }];
  if (isOutsideKey(key)) {
    return [
      ...sortedSet(cfg.outsideRunDirs?.(key)).flatMap(rows('outside', 'write')),
      ...sortedSet(cfg.outsideProjects?.(key)).flatMap(rows('outside', 'read')),
    ];
  }
  const macFolders = (target.local && cfg.macFolders?.(key)) || [];
  const ownFolders = sortedSet(cfg.extraFolders?.()).filter((folder) => isMountable(manager, folder));
  return withoutRepeats([
    ...rows('colleagues', 'read')(sharesRead(manager, key) ? cfg.sharedReadFolder?.(key) : undefined),
    ...macFolders.map(({ host, mount }) => ({
      ...({ kind: 'mac-folder', folder: host, target: mount, access: 'read' } as const),
    })),
    ...rows('own-work', 'write')(cfg.workDir?.(key)),
    ...rows('private', 'write')(cfg.privateDir?.(key)),
    ...rows('projects', 'write')(cfg.projectsFolder),
    ...ownFolders.flatMap(rows('own-folder', 'write')),
    ...ownFolders.flatMap((folder) => partsOf(manager, folder)),
  ]);
}

/**
 * The folder into which the computer's browser and people save files. The agent's file tools can read it, unlike the
 * home folder in the container. Null for a computer without a work folder.
 */
export function downloadsFolder({ cfg }: ComputerManager, key: string): string | null {
  const folder = isOutsideKey(key) ? cfg.outsideRunDirs?.(key)[0] : cfg.workDir?.(key);
  return folder === undefined ? null : join(folder, DOWNLOADS);
}

/** Whether a node syncs the folder with this machine. */
export function travels({ kind }: Pick<VisibleFolder, 'kind'>): boolean {
  return TRAVELS[kind];
}

/** Whether the container mounts the folder with its colleagues' work. An outside computer never does. */
export function sharesRead({ cfg }: ComputerManager, key: string): boolean {
  return cfg.sharedReadFolder !== undefined && !isOutsideKey(key) && (cfg.sharesRead?.(key) ?? true);
}

/**
 * Returns the reason why a path below the anchor must not be mounted, or null. Docker follows links in mount sources,
 * so an agent that puts a link there would otherwise see the link's target.
 */
export function linkProblem(path: string, anchor: string, kinds: 'folder' | 'folder or file'): string | null {
  try {
    const status = lstatSync(path);
    // Compare with the anchor's real path, because the anchor itself may lie behind a link of the system.
    const isPlain =
      !symlinkOnPath(path, anchor) &&
      (status.isDirectory() || (kinds === 'folder or file' && status.isFile())) &&
      realPath(path) === join(realPath(anchor), relative(anchor, path));
    return isPlain ? null : `${path} ist eine Verknüpfung oder liegt hinter einer`;
  } catch {
    return `${path} fehlt`;
  }
}

/** Own folders may lie in each other. Docker mounts each path once, and a path that is read-only for one is for all. */
function withoutRepeats(rows: readonly VisibleFolder[]): VisibleFolder[] {
  const byTarget = new Map<string, VisibleFolder>();
  for (const row of rows) {
    if (row.access === 'read' || !byTarget.has(row.target)) byTarget.set(row.target, row);
  }
  return [...byTarget.values()];
}

/**
 * The read-only parts of an own folder, and each folder between them and the own folder. Those are mounted onto
 * themselves, because nobody can rename a mounted folder and put a new one in its place.
 */
function partsOf(manager: ComputerManager, ownFolder: string): VisibleFolder[] {
  const { cfg, target } = manager;
  const parts = target.local ? (cfg.personParts?.(ownFolder) ?? []) : [];
  const mounted = parts.filter(
    (part) => isMountable(manager, part) && linkProblem(part, ownFolder, 'folder or file') === null,
  );
  const around = new Set<string>();
  for (const part of mounted) {
    for (let above = dirname(part); above.length > ownFolder.length; above = dirname(above))
      around.add(above);
  }
  const row = (access: VisibleFolder['access']) => (folder: string) => ({
    ...({ kind: 'person-part', folder, target: folder, access } as const),
  });
  return [...[...around].sort().map(row('write')), ...mounted.map(row('read'))];
}

/**
 * Whether docker can mount the folder. Docker separates the parts of a mount with colons, so one folder with a colon
 * would prevent the whole container from starting.
 */
function isMountable({ unmountableLogged }: ComputerManager, folder: string): boolean {
  if (!folder.includes(':')) return true;
  if (!unmountableLogged.has(folder)) {
    unmountableLogged.add(folder);
    console.warn(`[computer] Ordner ${folder} wird nicht eingehängt: Sein Pfad enthält einen Doppelpunkt`);
  }
  return false;
}

function sortedSet(folders: string[] = []): string[] {
  return [...new Set(folders)].sort();
}
