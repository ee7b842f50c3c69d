/** Counts the runs that use a computer, and ends the computer when no run uses it. */

import { isOutsideKey } from '../keys.ts';
import type { ComputerManager } from './index.ts';
import { clearIdle, removeOutside, stopComputer, wake } from './stop.ts';
import type { RuntimeState } from './types.ts';

/** How often an unused computer that waits for a person is checked again. */
const RECHECK_MS = 60_000;

/**
 * Counts one run, which prevents the idle stop until the returned function is called. Calling that again does nothing.
 */
export function holdComputer(manager: ComputerManager, key: string): () => void {
  const state = manager.runtime(key);
  if (state.claimed > 0) state.claimed--;
  state.active++;
  clearIdle(state);
  let released = false;
  return () => {
    if (released) return;
    released = true;
    state.active--;
    if (state.active === 0) wake(state.waitForIdle);
    checkIdle(manager, key);
  };
}

/**
 * Restarts the idle timer if the computer is unused, and clears it otherwise. Call this whenever a run, a person or a
 * start begins or stops using the computer. Outside computers have no idle time: they are discarded right after their
 * last run.
 */
export function checkIdle(manager: ComputerManager, key: string): void {
  const state = manager.computer.get(key);
  if (!state) return;
  clearIdle(state);
  if (state.active > 0 || state.ensuring > 0 || state.claimed > 0) return;

  const { status, control } = state.info;
  if (isOutsideKey(key)) {
    if (status !== 'off') state.idle = setTimeout(() => void removeOutside(manager, key), 0).unref();
  } else if (status === 'running' && control !== 'human') {
    stopAfter(manager, key, state, manager.cfg.idleMs);
  }
}

/** Stops the computer after this time, or later if a person is still to see its open page. */
function stopAfter(manager: ComputerManager, key: string, state: RuntimeState, ms: number): void {
  state.idle = setTimeout(() => {
    if (manager.needsPage(key)) stopAfter(manager, key, state, RECHECK_MS);
    else void stopComputer(manager, key).catch(() => {});
  }, ms).unref();
}
