/** Decides whether a computer can be reused as it is, or needs a start. */

import type { Computer } from '@norv/shared/records/computer';
import { ComputerRefusedError } from '../errors.ts';
import { containerName, isOutsideKey } from '../keys.ts';
import { BROWSER_REOPEN_MS, BROWSER_START_MS, startChrome, startChromeLater } from './browser.ts';
import { isStillRunning } from './container.ts';
import type { ComputerManager } from './index.ts';
import { mountsShrink } from './lost-mounts.ts';
import { checkOutsideSources, mountFolders } from './mounts.ts';
import { currentHash } from './run-args.ts';
import { beginStart } from './start.ts';
import { COMPUTER_GONE } from './stop.ts';
import type { EnsureOptions, RuntimeState } from './types.ts';

/** Returns a running computer that has passed the remote-control guard, with no start or stop pending. */
export async function ensureComputer(
  manager: ComputerManager,
  key: string,
  state: RuntimeState,
  options: EnsureOptions,
): Promise<Computer> {
  refuseIfGone(manager, key, state);
  // Check this first, because granting folder permissions would also follow a link.
  checkOutsideSources(manager, key);
  await manager.cfg.prepareFolders?.(mountFolders(manager, key));
  do {
    await startComputer(manager, key, state, options);
    await manager.guardCdp(key, state);
  } while (isChanging(manager, key, state) || state.info.status !== 'running');
  return state.info;
}

/** Throws if the computer was removed since `state` was taken, or its agent, person or round is gone. */
export function refuseIfGone(manager: ComputerManager, key: string, state?: RuntimeState): void {
  if (state?.removed || manager.cfg.keyExists?.(key) === false) throw new ComputerRefusedError(COMPUTER_GONE);
}

async function startComputer(
  manager: ComputerManager,
  key: string,
  state: RuntimeState,
  options: EnsureOptions,
): Promise<void> {
  for (;;) {
    while (manager.endings.has(key)) await manager.endings.get(key);
    refuseIfGone(manager, key, state);
    if (state.start) {
      await state.start;
      // The run that began this start may not have waited for the browser.
      const waitsForBrowser = options.browser !== false && !options.lazyBrowser;
      if (waitsForBrowser) await startChrome(manager, key, state, BROWSER_START_MS);
      return;
    }
    const reusable = await isReusable(manager, key, state, options);
    if (isChanging(manager, key, state)) continue;
    if (!reusable) await beginStart(manager, key, state, options);
    return;
  }
}

/** Whether a start, stop or removal began while the caller was waiting for something else. */
function isChanging(manager: ComputerManager, key: string, state: RuntimeState): boolean {
  return state.start !== undefined || manager.endings.has(key) || state.removed === true;
}

/**
 * Whether the running container can be used as it is. Usually this costs one HTTP request to the browser and no
 * docker call. Reopens a closed browser.
 */
async function isReusable(
  manager: ComputerManager,
  key: string,
  state: RuntimeState,
  { browser = true, lazyBrowser = false }: EnsureOptions,
): Promise<boolean> {
  if (state.info.status !== 'running' || state.cdpPort === undefined) return false;
  if (await isOutdated(manager, key, state)) return false;
  // Ask the browser even for runs that do not need it: an answer proves that the container is still running, for
  // example after a restart of Docker.
  if (await manager.cdpOk(state)) return true;
  if (!(await isStillRunning(manager, key, state))) return false;
  if (!browser) return true;
  if (lazyBrowser) {
    startChromeLater(manager, key, state);
    return true;
  }
  return startChrome(manager, key, state, BROWSER_REOPEN_MS).then(
    () => true,
    () => false,
  );
}

/** Whether the container must be replaced now. Outside computers are renewed by `ensureOutside` instead. */
async function isOutdated(manager: ComputerManager, key: string, state: RuntimeState): Promise<boolean> {
  const mustStay = state.active > 0 || manager.filesMigrationFailed.has(key) || isOutsideKey(key);
  if (mustStay || state.config === undefined) return false;
  if (!state.vncSecret) return true;
  if (state.config === currentHash(manager, key)) return false;
  // Replacing the container closes the open page, such as a form that a person has filled in. While a person or a job
  // needs it, do that only if the container has a mount that it must no longer have.
  return !manager.needsPage(key) || mountsShrink(manager, key, containerName(key, manager.instance));
}
