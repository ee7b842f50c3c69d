/** The operations that end a container: stop, removal, the two resets, and discarding an outside computer. */

import { ComputerRefusedError } from '../errors.ts';
import {
  containerName,
  desktopVolume,
  downloadsVolume,
  isOutsideKey,
  keyVolumes,
  legacyVolumeName,
  outsideComputerKey,
  volumeKey,
  volumeName,
} from '../keys.ts';
import { forgetPorts } from './container.ts';
import { killContainer, removeContainer, removeVolume, stopContainer } from './docker.ts';
import type { ComputerManager } from './index.ts';
import type { RuntimeState } from './types.ts';

export const COMPUTER_GONE = 'Diesen Computer gibt es nicht mehr.';
const START_INTERRUPTED = 'Der Computer wurde während des Starts gestoppt.';

export function stopComputer(manager: ComputerManager, key: string): Promise<void> {
  return queueEnding(manager, key, async () => {
    await stopContainer(manager.target, containerName(key, manager.instance));
    markOff(manager, key);
  });
}

/**
 * Removes the container, its record and the key's outside computer. Interrupts a start, so it never waits for the
 * image. The volumes stay, so that a restored agent keeps its logins, unless their person or round has gone.
 */
export async function removeComputer(manager: ComputerManager, key: string): Promise<void> {
  const state = manager.computer.get(key);
  const isOutside = isOutsideKey(key);
  state?.startAbort?.abort(new ComputerRefusedError(COMPUTER_GONE));
  const ended = queueEnding(manager, key, async () => {
    if (isOutside) await discard(manager, key);
    else await removeContainer(manager.target, containerName(key, manager.instance)).catch(() => {});
    if (manager.cfg.isAbandoned?.(key)) await removeVolumes(manager, key);
    manager.outsideSeen.delete(key);
    if (!state) return;
    forgetPorts(state);
    wake(state.waitForAgent);
    wake(state.waitForIdle);
  });
  if (manager.info(key).control === 'human') manager.cfg.saveController?.(key, null);
  if (state) {
    if (isOutside && state.info.status !== 'off') markOff(manager, key);
    state.removed = true;
    manager.computer.delete(key);
  }

  const outsideKey = outsideComputerKey(key);
  const hasOutside = !isOutside && (manager.outsideSeen.has(outsideKey) || manager.computer.has(outsideKey));
  await Promise.all([ended, hasOutside && removeComputer(manager, outsideKey)]);
}

/** Empties downloads and desktop. Throws if a volume cannot be removed; the computer is off in any case. */
export function resetComputerFiles(manager: ComputerManager, key: string): Promise<void> {
  const { instance, target } = manager;
  const name = containerName(key, instance);
  return queueEnding(manager, key, async () => {
    // The files of a node may not have travelled here yet.
    await manager.docker(['exec', name, 'sh', '-c', 'rm -rf "$NORV_DOWNLOADS"']).catch(() => {});
    await removeContainer(target, name).catch(() => {});
    manager.filesMigrationFailed.delete(key);
    markOff(manager, key);
    await removeVolume(target, downloadsVolume(key, instance));
    await removeVolume(target, desktopVolume(key, instance));
    manager.cfg.removeDownloads?.(key);
    manager.setInfo(key, { hint: 'Dateien geleert' });
  });
}

/** Deletes the browser profile. Throws if a volume cannot be removed; the computer is off in any case. */
export function resetComputerProfile(manager: ComputerManager, key: string): Promise<void> {
  const { instance, target } = manager;
  return queueEnding(manager, key, async () => {
    await killContainer(target, containerName(key, manager.instance));
    manager.legacyProfile.delete(key);
    manager.profileMigrated.delete(key);
    markOff(manager, key);
    // Remove the legacy volume first. If only that one remained, the next start would copy the old logins back.
    await removeVolume(target, legacyVolumeName(key, instance));
    await removeVolume(target, volumeName(key, instance));
    manager.setInfo(key, { hint: 'Profil zurückgesetzt' });
  });
}

/** Discards an outside computer with its volumes. Never fails; the next creation discards again. */
export function removeOutside(manager: ComputerManager, key: string): Promise<void> {
  return queueEnding(manager, key, () => discard(manager, key));
}

/** Does the work of `removeOutside` without queueing it. */
export async function discard(manager: ComputerManager, key: string): Promise<void> {
  const state = manager.computer.get(key);
  if (state) state.config = undefined;
  if (state?.info.status !== 'off') markOff(manager, key);
  await killContainer(manager.target, containerName(key, manager.instance));
  await removeVolumes(manager, key);
}

/** Deletes the volumes of people who were removed before, and of deleted rounds. Never fails. */
export async function removeAbandonedVolumes(manager: ComputerManager): Promise<void> {
  const { cfg, instance } = manager;
  const names = await manager.docker(['volume', 'ls', '--format', '{{.Name}}']).catch(() => '');
  const keys = new Set(names.split('\n').map((name) => volumeKey(name.trim(), instance)));
  for (const key of keys) if (key && cfg.isAbandoned?.(key)) await removeComputer(manager, key);
}

async function removeVolumes({ instance, target }: ComputerManager, key: string): Promise<void> {
  await Promise.allSettled(keyVolumes(key, instance).map((volume) => removeVolume(target, volume)));
}

/**
 * Queues the end of a container. Interrupts a start in progress, and runs `work` after the adoption and the key's
 * earlier endings. `ensure` waits for `work`, so no run gets a container that is about to end.
 */
export function queueEnding(manager: ComputerManager, key: string, work: () => Promise<void>): Promise<void> {
  const { endings } = manager;
  const state = manager.computer.get(key);
  if (state) clearIdle(state);
  state?.startAbort?.abort(new ComputerRefusedError(START_INTERRUPTED));

  const done = Promise.allSettled([manager.adopting, endings.get(key), state?.start]).then(work);
  const release = () => {
    if (endings.get(key) === tail) endings.delete(key);
  };
  const tail: Promise<void> = done.then(release, release);
  endings.set(key, tail);
  return done;
}

export function clearIdle(state: RuntimeState): void {
  clearTimeout(state.idle);
  state.idle = undefined;
}

/** Calls all callbacks of a set and empties it. */
export function wake(waiters: Set<() => void>): void {
  const callbacks = [...waiters];
  waiters.clear();
  for (const callback of callbacks) callback();
}

/** Records that the container is gone. Gives control back to the agent, so that runs that wait for it continue. */
function markOff(manager: ComputerManager, key: string): void {
  const state = manager.known(key);
  if (!state) return;
  clearIdle(state);
  forgetPorts(state);
  manager.setInfo(key, { status: 'off', control: 'agent', since: null, hint: null });
  wake(state.waitForAgent);
}
