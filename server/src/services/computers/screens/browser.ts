/**
 * The daemon's access to a computer's screen and browser: this file has the addresses and the browser's readiness,
 * `pictures.ts` takes pictures, and `guard.ts` checks that the remote control asks for the secret.
 *
 * One secret per container guards the live view and the remote control. The daemon adds it to its own requests and
 * gives it to no client. All requests go through `base/cdp-client.ts`, which trusts no answer. Except for the guard,
 * nothing in this folder throws.
 */

import { type CdpEndpoint, cdpGet } from '#base/cdp-client.ts';
import { BROWSER_REOPEN_MS, startChrome } from '../manager/browser.ts';
import type { ComputerManager } from '../manager/index.ts';
import type { RuntimeState } from '../manager/types.ts';

const CDP_SECRET_HEADER = 'X-Norv-Cdp';
const READY_MS = 1500;

export function cdpHeaders(secret: string | undefined): Record<string, string> {
  return secret ? { [CDP_SECRET_HEADER]: secret } : {};
}

/** The remote control of a record's container. Null while its port is unknown. */
export function cdpEndpoint(state: RuntimeState | undefined): CdpEndpoint | null {
  if (state?.cdpPort === undefined) return null;
  return { url: `http://127.0.0.1:${state.cdpPort}`, headers: cdpHeaders(state.vncSecret) };
}

/** The key's record, if its computer is running. */
export function runningState(manager: ComputerManager, key: string): RuntimeState | undefined {
  const state = manager.computer.get(key);
  return state?.info.status === 'running' ? state : undefined;
}

export async function cdpOk(state: RuntimeState): Promise<boolean> {
  const endpoint = cdpEndpoint(state);
  if (!endpoint) return false;
  return succeeds(cdpGet(endpoint, '/json/version', READY_MS));
}

/** Whether the browser answers. Reopens it first if a person has closed it. */
export async function browserReady(
  manager: ComputerManager,
  key: string,
  waitMs = BROWSER_REOPEN_MS,
): Promise<boolean> {
  const state = runningState(manager, key);
  if (state?.cdpPort === undefined) return false;
  await state.chrome;
  // This returns at once if the browser answers.
  return succeeds(startChrome(manager, key, state, waitMs));
}

function succeeds(work: Promise<unknown>): Promise<boolean> {
  return work.then(
    () => true,
    () => false,
  );
}
