/**
 * The scripts that run in a login tab. They see only the top document and return JSON as text. None of them receives
 * or returns a secret.
 */

import { isRecord } from '@norv/shared/json';
import type { Tab } from './tab.ts';

export interface PageState {
  /** Whether the login form shows a password field and a field for the username. Other forms' fields never count. */
  pw: boolean;
  user: boolean;
  /** Whether the page has fields for passwords, but none that surely belongs to a login. Then nothing is typed. */
  isUnclear: boolean;
  /** Whether the page has a link to a login and none to sign out, so nobody is signed in. */
  onlyLink: boolean;
  /** Whether the page has a link to sign out. Pages that ask for a second factor often have one, too. */
  canSignOut: boolean;
  /** Whether the page's address speaks of a second factor, or the page has a field that may be for a code. */
  isChallenge: boolean;
  /** Signs of a second factor: a field for a code, a captcha, or typical wording. */
  otp: boolean;
  captcha: boolean;
  mfaText: boolean;
  /** Whether more fields may follow, because the document is still being parsed. */
  isLoading: boolean;
}

export type FieldKind = 'password' | 'username';

/** Reads the state of the page. Returns null if that is not possible, for example during a navigation. */
export async function readState(tab: Tab): Promise<PageState | null> {
  const state = await tab.run(STATE_JS).catch(() => null);
  if (!isRecord(state) || typeof state.pw !== 'boolean' || typeof state.user !== 'boolean') return null;
  const { pw, user, isUnclear, onlyLink, canSignOut, isChallenge, otp, captcha, mfaText, isLoading } = state;
  return {
    pw,
    user,
    isUnclear: isUnclear === true,
    onlyLink: onlyLink === true,
    canSignOut: canSignOut === true,
    isChallenge: isChallenge === true,
    otp: otp === true,
    captcha: captcha === true,
    mfaText: mfaText === true,
    isLoading: isLoading === true,
  };
}

export function hasFields({ pw, user }: PageState): boolean {
  return pw || user;
}

/**
 * Whether the page after a login still needs the person. Many account pages recommend a second factor or contain an
 * invisible captcha, so on a page with a link to sign out, these signs count only if `isChallenge` holds.
 */
export function asksSecondFactor({ otp, captcha, mfaText, canSignOut, isChallenge }: PageState): boolean {
  return otp || ((captcha || mfaText) && (isChallenge || !canSignOut));
}

/**
 * Finds the fields of the login form, as `login.password` and `login.username`.
 *
 * With a password field, the login form is the form of that field, and the username stands before the password.
 * `weigh` tells logins from registrations, and if it can't, nothing is found. Without a login that has a password
 * field, the page may ask for the name first. Then a field has to call itself a username, or be an e-mail field where
 * the page's path or the form's attributes speak of signing in, and must not belong to a newsletter: under that, the
 * button often says "Anmelden", too.
 */
const FIND_LOGIN = `
  const isVisible = (element) => {
    const box = element.getBoundingClientRect();
    const style = getComputedStyle(element);
    return box.width > 0 && box.height > 0 && style.visibility !== 'hidden' && style.display !== 'none';
  };
  const visible = [...document.querySelectorAll('input')].filter((field) =>
    isVisible(field) && !field.disabled && !field.readOnly);
  const attributes = (element, ...names) => names.map((name) => element?.getAttribute(name) ?? '').join(' ');
  const hint = (field) => attributes(field, 'name', 'id', 'autocomplete', 'placeholder', 'aria-label');
  const texts = visible.filter((field) => ['text', 'email', 'tel'].includes(field.type));
  const passwords = visible.filter((field) => field.type === 'password');

  // "Abonnement" and "subscriber" do not count, because newspapers write them above their login.
  const NEWSLETTER = /newsletter|abonnier|subscribe(?!r)|mailing|rundbrief/i;
  // Neither "Designing" nor "Blog offers" counts.
  const SIGN_IN = /login|(?<!de)signin(?!g)|(?<![a-z])(log|sign)[-_ ]in(?![a-z])|anmeld|einlogg/i;
  const SIGN_OUT = /logout|signout|(?<![a-z])(log|sign)[-_ ]?(out|off)(?![a-z])|abmeld|auslogg/i;
  /** The text of an element without its links, as menus and footers link to everything. */
  const wordsOf = (element) => {
    const walker = document.createTreeWalker(element, NodeFilter.SHOW_TEXT);
    let words = '';
    while (words.length < 2000 && walker.nextNode()) {
      if (!walker.currentNode.parentElement?.closest('a, nav, script, style')) words += walker.currentNode.data + ' ';
    }
    return words;
  };
  /** Whether a field belongs to a newsletter: by the words in and beside its block, up to the next field. */
  const isNewsletter = (field, block = field.form ?? field) => {
    const speaks = (element) =>
      NEWSLETTER.test(attributes(element, 'id', 'class', 'name', 'action', 'aria-label') + ' ' + wordsOf(element));
    const hasOthers = (element, inner) =>
      [...texts, ...passwords].some((other) => element.contains(other) && !inner?.contains(other));
    if (NEWSLETTER.test(hint(field)) || speaks(block)) return true;
    for (let level = 0; level < 3; level++) {
      const parent = block.parentElement;
      if (!parent || parent.matches('body, main') || hasOthers(parent, block)) break;
      block = parent;
      if (speaks(block)) return true;
    }
    const before = block.previousElementSibling;
    return before !== null && !hasOthers(before) && speaks(before);
  };

  const links = [...document.querySelectorAll('a, button, [role="button"]')].filter((link) => !link.closest('form'))
    .filter((link) => link.textContent.trim().length < 60)
    .map((link) => ({ link, words: attributes(link, 'href', 'aria-label', 'title') + ' ' + link.textContent }))
    .filter(({ words }) => !NEWSLETTER.test(words));
  const canSignOut = links.some(({ words }) => SIGN_OUT.test(words));
  const hasLink = !canSignOut && links.some(({ link, words }) => SIGN_IN.test(words) && isVisible(link));
  const isName = (field) => /user|login|account|ident|benutzer|nutzer|kunde|kennung/i.test(hint(field));
  const findName = (isOther) => texts.find((field) => {
    const isMail = field.type === 'email' || /mail/i.test(hint(field));
    const place = location.pathname + location.hash + ' '
      + attributes(field.form, 'id', 'class', 'name', 'action', 'aria-label');
    return !isOther(field) && (isName(field) || (isMail && SIGN_IN.test(place))) && !isNewsletter(field);
  });

  const HEADING = 'h1, h2, h3, h4, h5, h6, legend';
  /**
   * The parts of the page that end with a password, each with the fields before it, the heading above them, and the
   * links, buttons and checkboxes up to the next part. Some pages have no forms, or one form around everything.
   */
  const findParts = () => {
    const parts = [];
    let part;
    let title = '';
    for (const element of document.querySelectorAll(HEADING + ', input, a, button, [role="button"]')) {
      const isPassword = passwords.includes(element);
      if (element.matches(HEADING)) {
        title = element.textContent;
        if (part?.passwords.length || part?.form === null) part = undefined;
      } else if (isPassword || texts.includes(element)) {
        const { form } = element;
        if (part?.form !== form || (part.passwords.length > 0 && !isPassword)) {
          part = { form, title, names: [], passwords: [], others: [] };
          parts.push(part);
        }
        (isPassword ? part.passwords : part.names).push(element);
        title = '';
      } else part?.others.push(element);
    }
    return parts.filter(({ passwords }) => passwords.length > 0);
  };
  const REGISTER = new RegExp('registrier(?!t)|regist(er(?!ed)|ration)|sign[- ]?up|create (an |your )?account|kostenlos'
    + '|(konto|account) (erstellen|anlegen|eröffnen)|(?<![a-zäöü])neu(kund|anmeld|e[rn]? kund| hier| bei)', 'i');
  const KNOWN_CUSTOMER = /(bereits|schon) (kund|registriert)|registrierte|registered/i;
  /** How much a part of the page looks like a login rather than a registration. Its contents count more than words. */
  const weigh = ({ form, title, names, passwords, others }) => {
    const isKind = (kind) => passwords.some((field) => attributes(field, 'autocomplete').includes(kind));
    const speaks = (element, words) => element && words.test(element.textContent) && isVisible(element);
    const ticks = (words) => others.some((box) =>
      box.type === 'checkbox' && speaks(box.labels[0] ?? box.parentElement, words));
    // Many registrations have a button "Anmelden", and many logins one that says "Weiter".
    const button = form?.querySelector('button:not([type="button"]), input[type="submit"]')
      ?? others.find((other) => other.matches('button, [role="button"]'));
    const words = title + ' ' + attributes(form, 'id', 'class', 'name', 'action') + ' '
      + attributes(button, 'value') + button?.textContent;
    const signs = [
      [3, others.some((link) => speaks(link, /vergessen|forgot/i))],
      [3, isKind('current-password')],
      [1, ticks(/bleiben|merken|remember|keep me|stay/i)],
      [1, SIGN_IN.test(words) || KNOWN_CUSTOMER.test(words)],
      [-3, passwords.length > 1],
      [-3, isKind('new-password')],
      [-3, REGISTER.test(words)],
      [-2, ticks(/AGB|bedingungen|datenschutz|terms|privacy/i)],
      // Logins ask for a name, and seldom for more.
      ...names.filter((field) => !isNewsletter(field, field)).slice(1, 4).map(() => [-1, true]),
    ];
    return signs.reduce((sum, [weight, holds]) => sum + (holds ? weight : 0), 0);
  };
  /**
   * A form of this weight is a login only if the page has no other and no link to one, as many start pages have beside
   * their registration. One that weighs less never is.
   */
  const LOGIN_MIN = -3;

  const findLogin = () => {
    const parts = findParts().map((part) => ({ ...part, weight: weigh(part) }));
    const isOther = (field) => parts.some(({ form, names }) => names.includes(field) || (form && form === field.form));
    const [best, next] = parts.filter(({ weight }) => weight > LOGIN_MIN || (weight === LOGIN_MIN && !hasLink))
      .sort((one, other) => other.weight - one.weight);
    // The login may ask for the name first.
    const isLogin = best && best.weight > LOGIN_MIN;
    const username = isLogin || canSignOut ? undefined : findName(isOther);
    if (username || !best) return { username, isUnclear: !username && !canSignOut && parts.length > 0 };
    // Of two forms that both speak of signing in, either will do.
    if (next?.weight === best.weight && best.weight <= 0) return { isUnclear: !canSignOut };
    const [password] = best.passwords;
    // The login form itself may offer a newsletter, and some pages are one large form.
    const before = best.names.filter((field) => !isNewsletter(field, field));
    const known = before.filter((field) => field.type === 'email' || /user|login|mail|account|ident/i.test(hint(field)));
    return { password, username: known.at(-1) ?? before.findLast(isName) ?? before.at(-1) };
  };
  const login = findLogin();`;

/** How long a visible form waits for the rest of its page, which a script that never arrives holds up for minutes. */
const REST_MS = 5000;

const STATE_JS = `(() => {${FIND_LOGIN}
  const hasFields = Boolean(login.password || login.username);
  const sinceStart = performance.now() - performance.getEntriesByType('navigation')[0]?.responseStart;
  const text = (document.body?.innerText ?? '').slice(0, 4000).toLowerCase();
  return JSON.stringify({
    isLoading: document.readyState === 'loading' && !(hasFields && sinceStart > ${REST_MS}),
    pw: Boolean(login.password),
    user: Boolean(login.username),
    isUnclear: Boolean(login.isUnclear),
    canSignOut,
    isChallenge: /otp|2fa|mfa|verif|challenge|(two|second)[-_]?factor/i.test(location.pathname)
      || visible.some((field) => ['text', 'tel', 'number'].includes(field.type)),
    onlyLink: hasLink,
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

/** Focuses a field of the login form and selects its content, so that an insertion replaces it. */
export function focusJs(kind: FieldKind): string {
  return `(() => {${FIND_LOGIN}
  const field = login.${kind};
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
