/** Translates the folders that a computer shows into docker mounts, and checks the sources. */

import { resolve } from 'node:path';
import { statusOf } from '#base/safe-fs/index.ts';
import { sha256Hex } from '#base/sha256.ts';
import { rootAbove } from '#runtime/adapter.ts';
import { isWithin } from '#services/approval/policy/paths.ts';
import { MountSourceError } from '../errors.ts';
import { isOutsideKey } from '../keys.ts';
import { type FolderKind, linkProblem, travels, visibleFolders } from '../visible-folders.ts';
import type { ComputerManager } from './index.ts';

/** The folders of these kinds lie in others, or belong to others. */
const NOT_OWN: ReadonlySet<FolderKind> = new Set(['colleagues', 'mac-folder', 'person-part']);

export const PARTS_LABEL = 'norv.parts';

/** The `-v` values of the key's host folders, in the order of the run arguments. */
export function bindMounts(manager: ComputerManager, key: string): string[] {
  return visibleFolders(manager, key).map(
    ({ folder, target, access }) => `${folder}:${target}${access === 'read' ? ':ro' : ''}`,
  );
}

/**
 * The label with the times at which the read-only parts were created; null without any. A mount is lost once somebody on
 * the host replaces its source, as git does with tracked files. Then this label changes. Inode numbers would not do,
 * because they change by themselves on some disks. `isMounted` leaves out parts by their path in the container.
 */
export function partsLabel(
  manager: ComputerManager,
  key: string,
  isMounted = (_target: string) => true,
): string | null {
  const times = visibleFolders(manager, key)
    .filter(({ kind, access, target }) => kind === 'person-part' && access === 'read' && isMounted(target))
    .map(({ folder }) => String(statusOf(folder)?.birthtimeNs));
  return times.length > 0 ? `${PARTS_LABEL}=${sha256Hex(times.join()).slice(0, 12)}` : null;
}

/** The host folders in which the key's runs work. */
export function mountFolders(manager: ComputerManager, key: string): string[] {
  return visibleFolders(manager, key)
    .filter(({ kind }) => !NOT_OWN.has(kind))
    .map(({ folder }) => folder);
}

/** The folders of a run that a node syncs with this machine. */
export function syncedFolders(manager: ComputerManager, key: string): string[] {
  return visibleFolders(manager, key)
    .filter(travels)
    .map(({ folder }) => folder);
}

/** Throws `MountSourceError` if a folder must not be mounted into the outside computer. */
export function checkOutsideSources(manager: ComputerManager, key: string): void {
  const problem = outsideSourceProblem(manager, key);
  if (problem) throw new MountSourceError(problem);
}

/**
 * Returns the reason why a mount of a new container must not stay, or null. Agents may have replaced a source by a link
 * while Docker was mounting it. `args` are the arguments with which the container was created.
 */
export function createdSourceProblem(
  manager: ComputerManager,
  key: string,
  args: readonly string[],
): string | null {
  if (isOutsideKey(key)) return outsideSourceProblem(manager, key);
  if (!manager.target.local) return null;
  const ownFolders = manager.cfg.extraFolders?.() ?? [];
  // Other mounts begin with the name of a volume.
  const mounts = args.filter((arg, index) => args[index - 1] === '-v' && arg.startsWith('/'));
  for (const [source = ''] of mounts.map((mount) => mount.split(':'))) {
    const ownFolder = ownFolders.find((folder) => source !== folder && isWithin(folder, source));
    const problem = ownFolder === undefined ? null : linkProblem(source, ownFolder, 'folder or file');
    if (problem) return problem;
  }
  return null;
}

/** Returns the reason why a folder must not be mounted into the outside computer, or null. */
function outsideSourceProblem(manager: ComputerManager, key: string): string | null {
  if (!isOutsideKey(key) || !manager.target.local) return null;
  const anchors = (manager.cfg.outsideAnchors?.() ?? []).map((anchor) => resolve(anchor));
  for (const folder of mountFolders(manager, key)) {
    const problem = sourceProblem(resolve(folder), anchors);
    if (problem) return problem;
  }
  return null;
}

function sourceProblem(folder: string, anchors: string[]): string | null {
  const anchor = rootAbove(folder, anchors);
  if (!anchor) return `${folder} liegt in keinem Ordner, den Norvd für Aufträge von außen einhängt`;
  return linkProblem(folder, anchor, 'folder');
}
