/**
 * Validates the fields of an entry, which a route passes on unchecked. Each function returns the value to store, or
 * throws.
 */

import { listOf } from '@norv/shared/json';
import { isCeo } from '@norv/shared/team/people';
import { cut, trimTrailing } from '@norv/shared/text';
import { hostOnDomain, neverReason, normalizeDomain } from '@norv/shared/web-logins/domains';
import {
  WEB_LOGIN_LEVELS,
  WEB_LOGIN_PASSWORD_MIN,
  WEB_LOGIN_PASSWORD_SHORT,
  type WebLogin,
  type WebLoginLevel,
} from '@norv/shared/web-logins/records';
import { HttpError } from '#base/http-error.ts';
import type { Store } from '#db/store/index.ts';
import { hostOf } from './filler/origin.ts';

/**
 * Counted after duplicates and the entry's own domain are removed.
 */
const EXTRA_HOSTS_MAX = 5;
/**
 * The limit for the list as it was sent. The limit for extra hosts does not bound it, because duplicates are not
 * counted there.
 */
const SENT_HOSTS_MAX = 500;
const LOGIN_URL_MAX = 8000;
const USERNAME_MAX = 200;

/**
 * Expects `domain` in normalised form, since it is compared with normalised hosts. Six sent hosts
 * that include one duplicate and the domain itself leave four, which is within the limit.
 */
export function checkHosts(
  domain: string,
  extra: unknown,
  loginUrl: unknown,
): Pick<WebLogin, 'extraHosts' | 'loginUrl'> {
  // Only the first part of an overlong list is normalised, which bounds the work. The length check
  // below still refuses such a list, so nothing is cut off silently.
  const sent = listOf(extra);
  const extraHosts = [...new Set(sent.slice(0, SENT_HOSTS_MAX).map(checkExtraHost))].filter(
    (host) => host !== domain,
  );
  if (extraHosts.length > EXTRA_HOSTS_MAX || sent.length > SENT_HOSTS_MAX) {
    throw new HttpError(400, `Höchstens ${EXTRA_HOSTS_MAX} weitere Domains.`);
  }
  return { extraHosts, loginUrl: checkLoginUrl(loginUrl, domain, extraHosts) };
}

export function checkUsername(input: unknown): string {
  const username = typeof input === 'string' ? input.trim() : '';
  if (!username) throw new HttpError(400, 'Benutzername fehlt');
  // Line breaks at the ends are already trimmed, so this finds only those inside the name.
  if (username.length > USERNAME_MAX || /[\r\n]/.test(username)) {
    throw new HttpError(400, 'Benutzername ist ungültig.');
  }
  return username;
}

export function checkLevel(input: unknown): WebLoginLevel {
  const level = WEB_LOGIN_LEVELS.find((known) => known === input);
  if (!level) throw new HttpError(400, 'Stufe: „Frei“ oder „Mit Freigabe“.');
  return level;
}

/**
 * Removes duplicates and keeps the order. An unknown, archived or invisible agent gives the same
 * 404, so the answer does not reveal which case applies. One bad id refuses the whole list.
 */
export function checkAgents(store: Store, userId: string, input: unknown): string[] {
  return [...new Set(listOf(input))].map((agentId) => {
    if (typeof agentId !== 'string' || isCeo(agentId) || !isActiveAgentOf(store, userId, agentId)) {
      throw new HttpError(404, 'Norvd nicht gefunden');
    }
    return agentId;
  });
}

/** Whether the agent exists, is not archived, and is visible to the person. */
export function isActiveAgentOf(store: Store, userId: string, agentId: string): boolean {
  return store.agent(agentId) !== null && !store.archived(agentId) && store.seesAgent(agentId, userId);
}

/** Returns the password without line ends. The vault refuses one that is too long. */
export function checkPassword(input: unknown): string {
  // Only line ends are removed, because spaces at the ends may belong to the password. The `trim`
  // below just tests for a blank one, and the length is measured with the spaces included.
  const password = typeof input === 'string' ? trimTrailing(input, '\r\n') : '';
  if (!password.trim()) throw new HttpError(400, 'Passwort fehlt');
  if (password.length < WEB_LOGIN_PASSWORD_MIN) throw new HttpError(400, WEB_LOGIN_PASSWORD_SHORT);
  return password;
}

function checkExtraHost(input: unknown): string {
  const host = normalizeDomain(input);
  if (!host) {
    // Objects and null are not printed, as `String` gives nothing useful for them and can throw on
    // an object with an odd `toString`.
    const quoted = typeof input === 'object' ? '…' : cut(String(input), 60);
    throw new HttpError(400, `„${quoted}“ ist keine gültige Domain.`);
  }
  refuseNeverListed(host);
  return host;
}

/**
 * The address is optional: a blank text or a value that is not a string gives null. Otherwise the
 * result is the parser's normalised form, not the text as it was typed.
 */
function checkLoginUrl(input: unknown, domain: string, extraHosts: readonly string[]): string | null {
  const text = typeof input === 'string' ? input.trim() : '';
  if (!text) return null;
  if (text.length > LOGIN_URL_MAX || !URL.canParse(text)) {
    throw new HttpError(400, 'Die Login-Adresse ist keine gültige Adresse.');
  }
  const url = new URL(text);
  if (url.protocol !== 'https:') throw new HttpError(400, 'Die Login-Adresse muss mit https:// beginnen.');
  const host = hostOf(url);
  refuseNeverListed(host);
  // Needs the finished list of extra hosts, so `checkHosts` validates that first.
  if (![domain, ...extraHosts].some((own) => hostOnDomain(host, own))) {
    throw new HttpError(400, `Die Login-Adresse muss auf ${domain} oder einer der weiteren Domains liegen.`);
  }
  url.username = '';
  url.password = '';
  return url.href;
}

/**
 * Applies to extra hosts and the login host alike. The status is 422 rather than 400, because the
 * host is well formed but not allowed.
 */
function refuseNeverListed(host: string): void {
  const reason = neverReason(host);
  if (reason) throw new HttpError(422, reason);
}
