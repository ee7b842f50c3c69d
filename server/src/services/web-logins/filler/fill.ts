/** Types the credentials into an open login form, submits it and evaluates the page that follows. */

import { setTimeout as sleep } from 'node:timers/promises';
import { fields } from '@norv/shared/json';
import { guardUrls } from './guard.ts';
import type { Visit } from './open.ts';
import { originAllowed } from './origin.ts';
import {
  asksSecondFactor,
  CLEAR_JS,
  type FieldKind,
  FORM_JS,
  focusJs,
  hasFields,
  readState,
} from './page-scripts.ts';
import type { Credentials, FillResult, LoginFailure } from './types.ts';

const LOAD_RETRIES = 12;
const ENTER = { key: 'Enter', code: 'Enter', windowsVirtualKeyCode: 13, nativeVirtualKeyCode: 13 };

interface Fill extends Visit {
  credentials: () => Credentials;
  isUsernameTyped: boolean;
  /** When the password was submitted, on the clock of `performance.now`. */
  submittedAt: number | null;
  /** Set by the guard when a request carried the password in its address. */
  hasLeaked: boolean;
}

/**
 * The outcome of one check of the page: a final result, another check, or the end of the loop with a last evaluation.
 */
type Pass = FillResult | 'again' | 'leave';

/**
 * Fills in the form. Rejects if the browser or `credentials` fails. The caller closes the tab, or keeps it open for a
 * second factor.
 */
export async function fillForm(visit: Visit, credentials: () => Credentials): Promise<FillResult> {
  const fill: Fill = { ...visit, credentials, isUsernameTyped: false, submittedAt: null, hasLeaked: false };
  const deadline = performance.now() + fill.timings.fillMs;
  let pass: Pass = 'again';
  while (pass === 'again' && performance.now() < deadline) pass = await nextPass(fill);
  const result = typeof pass === 'string' ? await lastLook(fill) : pass;
  // A leak overrides every other result, also when the page looks signed in.
  return fill.hasLeaked ? clearAndFail(fill, 'unsafe-form') : result;
}

export function failed(reason: LoginFailure): FillResult {
  return { kind: 'failed', reason };
}

async function nextPass(fill: Fill): Promise<Pass> {
  const { tab, signal, timings, submittedAt } = fill;
  if (signal.aborted) return failed('timeout');
  if (fill.hasLeaked) return 'leave';
  const state = await readState(tab);
  // A page that is still loading may lack its fields, or show only the registration above the login.
  if (!state || state.isLoading) return againAfter(timings.pollMs);

  // Look for a second factor only after the submission, because the login page itself may contain the same words.
  if (submittedAt !== null && !hasFields(state) && !state.isUnclear) {
    return asksSecondFactor(state) ? 'leave' : { kind: 'ok' };
  }
  if (state.pw && submittedAt === null) {
    if (state.user && !fill.isUsernameTyped && !(await typeUsername(fill))) return 'leave';
    return submitPassword(fill);
  }
  if (!state.pw && state.user && !fill.isUsernameTyped) {
    if (!(await typeUsername(fill))) return 'leave';
    await pressEnter(fill);
    return againAfter(timings.afterUsernameMs);
  }
  if (submittedAt !== null) {
    if (!state.pw && !state.isUnclear && asksSecondFactor(state)) return 'leave';
    if (performance.now() - submittedAt > timings.rejectedMs) return failed('rejected');
  }
  return againAfter(timings.pollMs);
}

async function submitPassword(fill: Fill): Promise<Pass> {
  const { tab, timings } = fill;
  const { password } = fill.credentials();
  await guardUrls(tab, password, () => {
    fill.hasLeaked = true;
  });
  if (!(await typeInto(fill, 'password', password))) return failed('foreign-domain');

  // Wait until the page has loaded. Before that, the script that handles the form's submission may be missing.
  let form = fields(await tab.run(FORM_JS));
  for (let retry = 0; retry < LOAD_RETRIES && form.loaded !== true; retry++) {
    await sleep(timings.pollMs);
    form = fields(await tab.run(FORM_JS));
  }
  if (form.loaded !== true) return clearAndFail(fill, 'timeout');
  if (form.get === true || fill.hasLeaked) return clearAndFail(fill, 'unsafe-form');

  await pressEnter(fill);
  fill.submittedAt = performance.now();
  return againAfter(timings.afterPasswordMs);
}

async function lastLook(fill: Fill): Promise<FillResult> {
  if (fill.hasLeaked) return failed('unsafe-form');
  if (fill.submittedAt === null) return failed('no-form');
  const state = await readState(fill.tab);
  if (!state || !asksSecondFactor(state)) return failed('timeout');
  await clearPasswords(fill);
  if (!fill.hasLeaked) await fill.tab.trySend('Fetch.disable');
  return { kind: 'second-factor' };
}

async function typeUsername(fill: Fill): Promise<boolean> {
  fill.isUsernameTyped = await typeInto(fill, 'username', fill.credentials().username);
  return fill.isUsernameTyped;
}

/** Types only if browser and page both report an allowed address and the right field has the focus. */
async function typeInto({ tab, hosts }: Fill, kind: FieldKind, text: string): Promise<boolean> {
  if (!originAllowed(await tab.url(), hosts)) return false;
  const { focused, type, url } = fields(await tab.run(focusJs(kind)));
  if (focused !== true || (kind === 'password' && type !== 'password')) return false;
  if (typeof url !== 'string' || !originAllowed(url, hosts)) return false;
  await tab.send('Input.insertText', { text });
  return true;
}

async function pressEnter({ tab }: Fill): Promise<void> {
  await tab.send('Input.dispatchKeyEvent', { type: 'keyDown', text: '\r', ...ENTER });
  await tab.send('Input.dispatchKeyEvent', { type: 'keyUp', ...ENTER });
}

async function clearPasswords({ tab }: Fill): Promise<void> {
  await tab.run(CLEAR_JS).catch(() => {});
}

async function clearAndFail(fill: Fill, reason: LoginFailure): Promise<FillResult> {
  await clearPasswords(fill);
  return failed(reason);
}

function againAfter(pauseMs: number): Promise<Pass> {
  return sleep<Pass>(pauseMs, 'again');
}
