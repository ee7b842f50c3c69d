/**
 * Removes the images of earlier releases, of which each takes some gigabytes. The current one and the one before stay, so
 * that going back needs no download.
 */

import { errorText } from '@norv/shared/errors';
import { ownRepository } from '../image-names.ts';
import { INSTANCE_LABEL, ownsContainer } from '../instance.ts';
import { containerName, isOutsideKey } from '../keys.ts';
import { inspectContainer } from './container.ts';
import { listContainers, removeContainer } from './docker.ts';
import type { ComputerManager } from './index.ts';
import { migrateFiles } from './migrate.ts';
import { KEY_LABEL } from './run-args.ts';
import { queueEnding } from './stop.ts';

const REMOVE_MS = 5 * 60_000;

/**
 * Call it once the current image exists. Resting computers that use a removed image are ended first, as they would be at
 * their next use. Never fails: what is still in use stays until the next start.
 */
export async function removeOldImages(manager: ComputerManager): Promise<void> {
  const { image, cfg } = manager;
  const repository = ownRepository(image);
  if (!repository) return;
  try {
    const names = await manager.docker(['images', '--format', '{{.Repository}}:{{.Tag}}', repository]);
    // The newest one comes first. Podman adds a registry to local names, and also lists those of other registries.
    const others = names
      .split('\n')
      .map((name) => name.trim().replace(/^localhost\//, ''))
      .filter((name) => name !== image && ownRepository(name) === repository);
    const before = cfg.imageBefore?.(image);
    const kept = others.find((other) => other === before) ?? others[0];
    const old = new Set(others.filter((other) => other !== kept));
    if (old.size === 0) return;
    await endRestingComputers(manager, old);
    // Without force, Docker refuses to remove an image that any container still uses.
    for (const unused of old) await manager.docker(['image', 'rm', unused], REMOVE_MS).catch(() => {});
  } catch (error) {
    // A node with an earlier release refuses these commands at every connection.
    if (manager.target.local) console.warn(`[computer] Alte Images nicht aufgeräumt: ${errorText(error)}`);
  }
}

async function endRestingComputers(manager: ComputerManager, old: ReadonlySet<string>): Promise<void> {
  const templates = [KEY_LABEL, INSTANCE_LABEL].map((name) => `{{.Label "${name}"}}`);
  for (const [key, instance] of await listContainers(manager.target, KEY_LABEL, templates)) {
    if (!key || isOutsideKey(key) || !ownsContainer(manager.instance, instance)) continue;
    const container = await inspectContainer(manager, key);
    if (!container || container.running || !old.has(container.image) || isNeeded(manager, key)) continue;
    const name = containerName(key, manager.instance);
    // The computer may have been started while this one waited.
    await queueEnding(manager, key, async () => {
      const present = await inspectContainer(manager, key);
      if (!present || present.running || !old.has(present.image)) return;
      if (await migrateFiles(manager, key, name)) await removeContainer(manager.target, name);
    }).catch(() => {});
  }
}

/** Whether something is using or starting the computer. Ending it now would interrupt that. */
function isNeeded(manager: ComputerManager, key: string): boolean {
  const state = manager.computer.get(key);
  return Boolean(state && (state.start || state.active + state.ensuring + state.claimed > 0));
}
