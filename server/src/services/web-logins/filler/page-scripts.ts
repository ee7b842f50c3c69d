/**
 * The scripts that run in a login tab. They see only the top document and return JSON as text. None of them receives
 * or returns a secret.
 */

import { isRecord } from '@norv/shared/json';
import type { Tab } from './tab.ts';

export interface PageState {
  /** The numbers of visible password and username fields. */
  pw: number;
  user: number;
  /** Signs of a second factor: a field for a code, a captcha, or typical wording. */
  otp: boolean;
  captcha: boolean;
  mfaText: boolean;
  /** Whether the document is still being parsed, so that more fields may follow. */
  isLoading: boolean;
}

export type FieldKind = 'password' | 'username';

/** Reads the state of the page. Returns null if that is not possible, for example during a navigation. */
export async function readState(tab: Tab): Promise<PageState | null> {
  const state = await tab.run(STATE_JS).catch(() => null);
  if (!isRecord(state) || typeof state.pw !== 'number' || typeof state.user !== 'number') return null;
  const { pw, user, otp, captcha, mfaText, isLoading } = state;
  return {
    pw,
    user,
    otp: otp === true,
    captcha: captcha === true,
    mfaText: mfaText === true,
    isLoading: isLoading === true,
  };
}

export function hasFields({ pw, user }: PageState): boolean {
  return pw > 0 || user > 0;
}

export function asksSecondFactor({ otp, captcha, mfaText }: PageState): boolean {
  return otp || captcha || mfaText;
}

const FIND_FIELDS = `
  const visible = [...document.querySelectorAll('input')].filter((field) => {
    const box = field.getBoundingClientRect();
    const style = getComputedStyle(field);
    return box.width > 0 && box.height > 0 && style.visibility !== 'hidden' && style.display !== 'none'
      && !field.disabled && !field.readOnly;
  });
  const attributes = (field, ...names) => names.map((name) => field.getAttribute(name) ?? '').join(' ');
  const hint = (field) => attributes(field, 'name', 'id', 'autocomplete', 'placeholder', 'aria-label');
  const fields = {
    password: visible.filter((field) => field.type === 'password'),
    username: visible.filter((field) => field.type === 'email'
      || (['text', 'tel'].includes(field.type) && /user|login|mail|account|ident/i.test(hint(field)))),
  };`;

const STATE_JS = `(() => {${FIND_FIELDS}
  const text = (document.body?.innerText ?? '').slice(0, 4000).toLowerCase();
  return JSON.stringify({
    isLoading: document.readyState === 'loading',
    pw: fields.password.length,
    user: fields.username.length,
    otp: visible.some((field) => field.type !== 'password'
      && (attributes(field, 'autocomplete') === 'one-time-code'
        || /otp|2fa|mfa|verif/i.test(attributes(field, 'name', 'id')))),
    captcha: document.querySelector('iframe[src*="recaptcha"], iframe[src*="hcaptcha"], iframe[src*="turnstile"], '
      + '.g-recaptcha, .h-captcha, .cf-turnstile') !== null,
    mfaText: ['zwei-faktor', 'zweiter faktor', 'bestätigungscode', 'verifizierungscode', 'sicherheitscode',
      'two-factor', '2-step', 'verification code', 'authenticator app', 'one-time code', 'einmalcode',
    ].some((words) => text.includes(words)),
  });
})()`;

/** Focuses the first field of a kind and selects its content, so that an insertion replaces it. */
export function focusJs(kind: FieldKind): string {
  return `(() => {${FIND_FIELDS}
  const [field] = fields.${kind};
  if (!field) return JSON.stringify({ focused: false });
  field.focus();
  try { field.select(); } catch {}
  const active = document.activeElement;
  return JSON.stringify({ focused: active === field && document.hasFocus(), type: active?.type, url: location.href });
})()`;
}

/**
 * Describes the form and prepares its submission. A form without a `method` is not reported as GET, because scripts
 * usually send it. `guard.ts` covers that case but sees only its own tab, so the form is changed to submit there.
 */
export const FORM_JS = `(() => {
  const form = document.activeElement?.form;
  const method = form?.getAttribute('method')?.toLowerCase();
  if (method !== 'post') form?.setAttribute('target', '_self');
  return JSON.stringify({ loaded: document.readyState === 'complete', get: method === 'get' });
})()`;

export const CLEAR_JS = `(() => {
  for (const field of document.querySelectorAll('input[type="password"]')) field.value = '';
  return JSON.stringify(true);
})()`;
