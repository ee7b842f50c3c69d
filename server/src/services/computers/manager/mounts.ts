/** Determines the host folders that a computer mounts, and checks them. */

import { lstatSync } from 'node:fs';
import { join, relative, resolve } from 'node:path';
import { fields, parseJson } from '@norv/shared/json';
import { realPath, symlinkOnPath } from '#base/safe-fs/index.ts';
import { rootAbove } from '#runtime/adapter.ts';
import { MountSourceError } from '../errors.ts';
import { isOutsideKey } from '../keys.ts';
import { inspect } from './docker.ts';
import type { ComputerManager } from './index.ts';

/** The `-v` values of the key's host folders, in the order of the run arguments. */
export function bindMounts(manager: ComputerManager, key: string): string[] {
  const writable = (folder: string) => `${folder}:${folder}`;
  const readOnly = (folder: string, target = folder) => `${folder}:${target}:ro`;
  const { cfg, target } = manager;
  if (isOutsideKey(key)) {
    return [
      ...sortedSet(cfg.outsideRunDirs?.(key)).map(writable),
      ...sortedSet(cfg.outsideProjects?.(key)).map((folder) => readOnly(folder)),
    ];
  }
  const readRoot = sharesRead(manager, key) ? cfg.sharedReadFolder?.(key) : undefined;
  const macFolders = (target.local && cfg.macFolders?.(key)) || [];
  return [
    ...(readRoot ? [readOnly(readRoot)] : []),
    ...macFolders.map(({ host, mount }) => readOnly(host, mount)),
    ...mountFolders(manager, key).map(writable),
  ];
}

/** The host folders of the key's mounts, without the read root and the Mac's folders. */
export function mountFolders(manager: ComputerManager, key: string): string[] {
  const { cfg } = manager;
  if (isOutsideKey(key)) {
    return [...sortedSet(cfg.outsideRunDirs?.(key)), ...sortedSet(cfg.outsideProjects?.(key))];
  }
  const own = [cfg.workDir?.(key), cfg.privateDir?.(key), cfg.projectsFolder];
  const extra = sortedSet(cfg.extraFolders?.()).filter((folder) => isMountable(manager, folder));
  return [...own.filter((folder) => folder !== undefined), ...extra];
}

/** Whether the container mounts the folder with its colleagues' work. An outside computer never does. */
export function sharesRead({ cfg }: ComputerManager, key: string): boolean {
  return cfg.sharedReadFolder !== undefined && !isOutsideKey(key) && (cfg.sharesRead?.(key) ?? true);
}

/** Throws `MountSourceError` if a folder must not be mounted into the outside computer. */
export function checkOutsideSources(manager: ComputerManager, key: string): void {
  const problem = outsideSourceProblem(manager, key);
  if (problem) throw new MountSourceError(problem);
}

/**
 * Returns the reason why a folder must not be mounted into the outside computer, or null. Docker follows links in
 * mount sources, so an agent that replaces a project by a link would otherwise get the link's target mounted.
 */
export function outsideSourceProblem(manager: ComputerManager, key: string): string | null {
  if (!isOutsideKey(key) || !manager.target.local) return null;
  const anchors = (manager.cfg.outsideAnchors?.() ?? []).map((anchor) => resolve(anchor));
  for (const folder of mountFolders(manager, key)) {
    const problem = sourceProblem(resolve(folder), anchors);
    if (problem) return problem;
  }
  return null;
}

/**
 * Whether a new container would lose a mount that the current one has, or get it read-only. True if that cannot be
 * determined.
 */
export async function mountsShrink(manager: ComputerManager, key: string, name: string): Promise<boolean> {
  const [json] = await inspect(manager.target, name, ['{{json .Mounts}}']).catch(() => []);
  const present = parseJson(json);
  if (!Array.isArray(present)) return true;

  const wanted = new Map<unknown, { source?: string; readOnly: boolean }>();
  const args = manager.runArgs(key);
  for (const value of args.filter((_, index) => args[index - 1] === '-v')) {
    const [source, target, mode] = value.split(':');
    wanted.set(target, { source, readOnly: mode === 'ro' });
  }
  const { local } = manager.target;
  return present.map(fields).some((mount) => {
    const next = wanted.get(mount.Destination);
    const source = String(mount.Type === 'volume' ? mount.Name : mount.Source);
    // A node mounts its mirrored copy of the folder, whose path ends in the folder's whole path on the daemon's
    // machine.
    const isSame =
      next?.source === source || (!local && mount.Type === 'bind' && source.endsWith(next?.source ?? '\0'));
    return !next || !isSame || (mount.RW !== false && next.readOnly);
  });
}

function sourceProblem(folder: string, anchors: string[]): string | null {
  const anchor = rootAbove(folder, anchors);
  if (!anchor) return `${folder} liegt in keinem Ordner, den Norvd für Aufträge von außen einhängt`;
  try {
    // Compare with the anchor's real path, because the anchor itself may lie behind a link of the system.
    const isPlain =
      !symlinkOnPath(folder, anchor) &&
      lstatSync(folder).isDirectory() &&
      realPath(folder) === join(realPath(anchor), relative(anchor, folder));
    return isPlain ? null : `${folder} ist eine Verknüpfung oder liegt hinter einer`;
  } catch {
    return `${folder} fehlt`;
  }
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
