/** Manages the throwaway computers of external runs. */

import type { Computer } from '@norv/shared/records/computer';
import { ensureComputer, refuseIfGone } from './ensure.ts';
import type { ComputerManager } from './index.ts';
import { currentHash } from './run-args.ts';
import { removeOutside } from './stop.ts';
import type { EnsureOptions, RuntimeState } from './types.ts';

/**
 * Starts or shares an outside computer. Overlapping runs with the same mounts share a container. Every other run gets
 * a new one with new volumes, so that no sender inherits cookies, downloads or processes of an earlier one. The
 * computer stays reserved until the caller's `holdComputer`.
 */
export async function ensureOutside(
  manager: ComputerManager,
  key: string,
  state: RuntimeState,
  options: EnsureOptions,
): Promise<Computer> {
  for (;;) {
    refuseIfGone(manager, key, state);
    const pending = manager.endings.get(key) ?? state.creating;
    if (pending) {
      await pending.catch(() => {});
      continue;
    }
    const isBusy = state.active > 0 || state.claimed > 0;
    if (isBusy && !isCurrent(manager, key, state)) {
      // Mounts cannot be changed later, so a run with other mounts must wait for a new container.
      await new Promise<void>((resolve) => state.waitForIdle.add(resolve));
      continue;
    }
    // Store this promise for shared containers, too. Otherwise a third call could discard the container when the
    // other run ends.
    state.creating = claim(manager, key, state, options, isBusy).finally(() => {
      state.creating = undefined;
    });
    return state.creating;
  }
}

async function claim(
  manager: ComputerManager,
  key: string,
  state: RuntimeState,
  options: EnsureOptions,
  isShared: boolean,
): Promise<Computer> {
  if (!isShared) await removeOutside(manager, key);
  const computer = await ensureComputer(manager, key, state, options);
  state.claimed++;
  return computer;
}

function isCurrent(manager: ComputerManager, key: string, state: RuntimeState): boolean {
  const isRunning = state.info.status === 'running' && state.vncSecret !== undefined;
  return isRunning && state.config === currentHash(manager, key);
}
