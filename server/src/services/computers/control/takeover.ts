/**
 * A person's control of a computer. This file has the control state and its waiters. `clipboard.ts` and `paste.ts`
 * move text, pictures and files between the person's device and the container, and refuse unless a person has control.
 *
 * The control is stored, so a person keeps it over a restart of the daemon, until they hand it back. A hand-back, a
 * stop, a reset and a removal all release the waiters.
 *
 * Keep in mind:
 * - While a person controls a computer, the agent's browser calls wait, and clipboard and pastes go through `xclip` in
 *   the container.
 * - Routes call `takeOverScreen` and `handBackScreen`, and wrap a stop or reset in `endComputer`, because those also
 *   continue the tasks that waited (`services/tasks/screen.ts`).
 * - Claude starts the browser's tool server itself and asks before each call. Codex and Grok cannot ask, so they get
 *   only `services/computers/browser-tools/proxy.ts`, which checks each call first.
 */

import type { Computer } from '@norv/shared/records/computer';
import { checkIdle } from '../manager/idle.ts';
import type { ComputerManager } from '../manager/index.ts';
import { clearIdle, wake } from '../manager/stop.ts';
import type { ControlWait, RuntimeState } from '../manager/types.ts';

/** Gives control to a person, whether or not the container runs. Null stands for the owner. */
export function takeOverComputer(
  manager: ComputerManager,
  key: string,
  userId: string | null = null,
): Computer {
  clearIdle(manager.runtime(key));
  return manager.setInfo(key, { control: 'human', controlledBy: userId });
}

/** Gives control to the agent and releases all calls that wait for it. */
export function handBackComputer(manager: ComputerManager, key: string): Computer {
  const state = manager.known(key);
  const info = manager.setInfo(key, { control: 'agent', controlledBy: null });
  if (state) wake(state.waitForAgent);
  checkIdle(manager, key);
  return info;
}

export async function waitOnControl(
  manager: ComputerManager,
  key: string,
  signal: AbortSignal,
  ms: number,
): Promise<ControlWait> {
  const state = manager.known(key);
  if (state?.info.control !== 'human') return 'ok';
  if (signal.aborted) return 'aborted';
  return new Promise((resolve) => {
    const end = (outcome: ControlWait) => {
      clearTimeout(timer);
      signal.removeEventListener('abort', abort);
      state.waitForAgent.delete(release);
      resolve(outcome);
    };
    const release = () => end('ok');
    const abort = () => end('aborted');
    const timer = setTimeout(() => end('timeout'), ms).unref();
    signal.addEventListener('abort', abort);
    state.waitForAgent.add(release);
  });
}

/** The key's record. Throws unless a person has control. */
export function controlledState(manager: ComputerManager, key: string): RuntimeState {
  const state = manager.known(key);
  if (state?.info.control !== 'human') throw new Error('Nur während du den Computer steuerst.');
  return state;
}
