/** Waits for a computer's browser, and reopens it when a person has closed it. */

import { errorText } from '@norv/shared/errors';
import { containerName } from '../keys.ts';
import type { ComputerManager } from './index.ts';
import type { RuntimeState } from './types.ts';

/** How long to wait for the browser of a container that has just started, and of one that was running. */
export const BROWSER_START_MS = 45_000;
export const BROWSER_REOPEN_MS = 20_000;

/** The image opens the browser itself at its start, so the start command is sent only after this time. */
const NUDGE_AFTER_MS = 2500;
const POLL_MS = 400;

/**
 * Waits until the browser answers, and reopens it if necessary. Throws after `waitMs`, or earlier if the computer stops
 * or `signal` fires.
 */
export async function startChrome(
  manager: ComputerManager,
  key: string,
  state: RuntimeState,
  waitMs: number,
  signal?: AbortSignal,
): Promise<void> {
  const startedAt = Date.now();
  let nudged = false;
  while (!(await manager.cdpOk(state))) {
    signal?.throwIfAborted();
    const elapsedMs = Date.now() - startedAt;
    if (elapsedMs > waitMs || state.cdpPort === undefined) {
      throw new Error('Chromium startet nicht (CDP nicht erreichbar)');
    }
    // A stop closes the browser so that it saves its profile. Do not open it again meanwhile.
    if (!nudged && elapsedMs > NUDGE_AFTER_MS && !manager.endings.has(key)) {
      nudged = true;
      await manager
        .docker(['exec', '-d', containerName(key, manager.instance), 'norv-chrome'], 10_000)
        .catch(() => {});
    }
    await new Promise((resolve) => setTimeout(resolve, POLL_MS));
  }
}

/** Starts the browser in the background. A failure is only logged, because the first browser action tries again. */
export function startChromeLater(
  manager: ComputerManager,
  key: string,
  state: RuntimeState,
  waitMs = BROWSER_REOPEN_MS,
): void {
  state.chrome ??= startChrome(manager, key, state, waitMs)
    .catch((error) => {
      const wasStopped = state.cdpPort === undefined;
      if (!wasStopped) console.warn(`[computer] Chromium startet nicht im Hintergrund: ${errorText(error)}`);
    })
    .finally(() => {
      state.chrome = undefined;
    });
}
