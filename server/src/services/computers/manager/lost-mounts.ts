/** Compares the mounts of a container with those that a new one would get. */

import { fields, parseJson } from '@norv/shared/json';
import { isWithin } from '#services/approval/policy/paths.ts';
import { containerName } from '../keys.ts';
import { inspect } from './docker.ts';
import type { ComputerManager } from './index.ts';
import { PARTS_LABEL, partsLabel } from './mounts.ts';
import { runArgs } from './run-args.ts';

/** Whether the key's container does not show a folder, because it has been in use since before that was added. */
export async function lacksFolder(manager: ComputerManager, key: string, folder: string): Promise<boolean> {
  if (!manager.keepsOldContainer(key)) return false;
  const name = containerName(key, manager.instance);
  const [json] = await inspect(manager.target, name, ['{{json .Mounts}}']).catch(() => []);
  const mounts = parseJson(json);
  return (
    Array.isArray(mounts) && !mounts.some((mount) => isWithin(String(fields(mount).Destination), folder))
  );
}

/**
 * Whether a new container would lose a mount that the current one has, or get it or a part of it read-only, also again
 * after the part was replaced. True if that cannot be determined.
 */
export async function mountsShrink(manager: ComputerManager, key: string, name: string): Promise<boolean> {
  const templates = ['{{json .Mounts}}', `{{index .Config.Labels "${PARTS_LABEL}"}}`];
  const [json, parts] = await inspect(manager.target, name, templates).catch(() => []);
  const present = parseJson(json);
  if (!Array.isArray(present)) return true;

  const wanted = new Map<unknown, { source?: string; readOnly: boolean }>();
  const args = runArgs(manager, key);
  const mounts = present.map(fields);
  const shown = new Set(mounts.map(({ Destination }) => Destination));
  // The container's label does not cover the parts of a folder that was added since.
  const wantedParts = partsLabel(manager, key, (target) => shown.has(target));
  if (wantedParts && wantedParts !== `${PARTS_LABEL}=${parts}`) return true;
  for (const value of args.filter((_, index) => args[index - 1] === '-v')) {
    const [source, target, mode] = value.split(':');
    wanted.set(target, { source, readOnly: mode === 'ro' });
  }
  const { local } = manager.target;
  const writable = mounts.filter(({ Type, RW }) => Type === 'bind' && RW !== false);
  const isWritableNow = (path: string) =>
    writable.some(({ Destination }) => isWithin(String(Destination), path));
  const newParts = [...wanted].filter(([target, { readOnly }]) => readOnly && !shown.has(target));
  if (newParts.some(([target]) => isWritableNow(String(target)))) return true;
  return mounts.some((mount) => {
    const next = wanted.get(mount.Destination);
    const source = String(mount.Type === 'volume' ? mount.Name : mount.Source);
    // A node mounts its mirrored copy of the folder, whose path ends in the folder's whole path on the daemon's
    // machine.
    const isSame =
      next?.source === source || (!local && mount.Type === 'bind' && source.endsWith(next?.source ?? '\0'));
    return !next || !isSame || (mount.RW !== false && next.readOnly);
  });
}
