/** Throwaway computers for runs from outside. */

import type { Computer } from '@norv/shared/records/computer';
import { ensureComputer, refuseIfGone } from './ensure.ts';
import type { ComputerManager } from './index.ts';
import { currentHash } from './run-args.ts';
import { removeOutside } from './stop.ts';
import type { EnsureOptions, RuntimeState } from './types.ts';

/**
 * Overlapping runs with the same mounts share a container. Every other run gets a fresh one with fresh volumes, so
 * that no sender inherits the cookies, downloads or processes of an earlier one. The result holds a claim on the
 * computer, which the caller's `use` takes over.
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
      // Mounts exist only from creation, so a run with other mounts has to wait for a fresh container.
      await new Promise<void>((resolve) => state.waitForIdle.add(resolve));
      continue;
    }
    // Sharing is held in `creating` too. Otherwise a third call could discard the container when the other run ends.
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
