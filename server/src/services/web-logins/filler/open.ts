/** Loads a login address and checks whether it shows a form on an allowed host. Types nothing. */

import { setTimeout as sleep } from 'node:timers/promises';
import { originAllowed } from './origin.ts';
import { hasFields, readState } from './page-scripts.ts';
import type { Tab } from './tab.ts';
import type { FillerTimings } from './types.ts';

const NAVIGATE_MS = 15_000;

type FoundForm = 'form' | 'session' | 'only-link' | 'unclear';

/** A login in progress in one tab. */
export interface Visit {
  tab: Tab;
  hosts: readonly string[];
  signal: AbortSignal;
  timings: FillerTimings;
}

/** Loads the page. Rejects if the browser fails. The caller closes the tab. */
export async function loadLoginPage(
  visit: Visit,
  url: string,
): Promise<FoundForm | 'foreign' | 'unreachable'> {
  const { tab, hosts } = visit;
  let isLoaded = false;
  tab.on('Page.loadEventFired', () => {
    isLoaded = true;
  });
  await tab.send('Page.enable');
  // Typing reaches a field only in a tab that has the focus, or believes so.
  await tab.trySend('Emulation.setFocusEmulationEnabled', { enabled: true });
  await tab.trySend('Page.bringToFront');
  const { errorText } = await tab.send('Page.navigate', { url }, NAVIGATE_MS);
  if (errorText) return 'unreachable';

  const found = await waitForForm(visit, () => isLoaded);
  return originAllowed(await tab.url(), hosts) ? found : 'foreign';
}

/** Waits for a form. Continues for a while after the load event, because many pages add their form late. */
async function waitForForm({ tab, signal, timings }: Visit, isLoaded: () => boolean): Promise<FoundForm> {
  const startedAt = performance.now();
  const elapsedMs = () => performance.now() - startedAt;
  let found: FoundForm = 'session';
  while (elapsedMs() < timings.probeMs && !signal.aborted) {
    await sleep(timings.pollMs);
    const state = await readState(tab);
    if (state && hasFields(state)) return 'form';
    if (state) found = state.isUnclear ? 'unclear' : state.onlyLink ? 'only-link' : 'session';
    if (state && isLoaded() && elapsedMs() > timings.probeLoadedMs) break;
  }
  return found;
}
