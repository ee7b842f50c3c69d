import { resolve } from 'node:path';
import { sha256Hex } from '#base/sha256.ts';

/** The instance id of every installed daemon, whatever its data folder. */
export const DEFAULT_INSTANCE = 'default';
/** The label value that older versions gave to the containers of the default instance. */
const LEGACY_DEFAULT = 'standard';

/** The container label that carries the instance id. */
export const INSTANCE_LABEL = 'norv.instance';

/**
 * Returns the id that separates the containers of several daemons on one Docker. Only development instances and named
 * ones have an id of their own; all others use the default.
 */
export function instanceId(dataDir: string, env: Record<string, string | undefined> = process.env): string {
  const wished = env.NORV_INSTANCE?.trim();
  if (wished) return wished.replace(/[^\w.-]/g, '').slice(0, 32) || DEFAULT_INSTANCE;
  if (env.NORV_DEV !== '1') return DEFAULT_INSTANCE;
  return sha256Hex(resolve(dataDir)).slice(0, 8);
}

/**
 * Whether a container with this label belongs to the instance. Containers without a label are from older versions and
 * belong to the default instance.
 */
export function ownsContainer(instance: string, label: string | null | undefined): boolean {
  const owner = label?.trim() ?? '';
  return owner === instance || (instance === DEFAULT_INSTANCE && (owner === '' || owner === LEGACY_DEFAULT));
}

/** The part after "norv-" in the names of containers and volumes, so that two daemons never share one. */
export function instancePrefix(instance: string): string {
  return instance === DEFAULT_INSTANCE ? '' : `${instance}-`;
}
