import { createHash } from 'node:crypto';
import { resolve } from 'node:path';

/** The instance id of every installed daemon, whatever its data folder. */
export const DEFAULT_INSTANCE = 'default';
/** What the containers of that instance were labelled with in older versions. */
const LEGACY_DEFAULT = 'standard';

/** The container label that carries the instance id. */
export const INSTANCE_LABEL = 'norv.instance';

/** Tells several daemons apart that share one Docker. Only development instances and named ones get their own id. */
export function instanceId(dataDir: string, env: Record<string, string | undefined> = process.env): string {
  const wished = env.NORV_INSTANCE?.trim();
  if (wished) return wished.replace(/[^\w.-]/g, '').slice(0, 32) || DEFAULT_INSTANCE;
  if (env.NORV_DEV !== '1') return DEFAULT_INSTANCE;
  return createHash('sha256').update(resolve(dataDir)).digest('hex').slice(0, 8);
}

/** Whether a container with this label is the instance's. Those from before there were instances are the default's. */
export function ownsContainer(instance: string, label: string | null | undefined): boolean {
  const owner = label?.trim() ?? '';
  return owner === instance || (instance === DEFAULT_INSTANCE && (owner === '' || owner === LEGACY_DEFAULT));
}

/** What names of containers and volumes carry after "norv-", so that two daemons never share them. */
export function instancePrefix(instance: string): string {
  return instance === DEFAULT_INSTANCE ? '' : `${instance}-`;
}
