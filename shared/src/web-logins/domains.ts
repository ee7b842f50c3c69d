/** The rules for the domain of a web login, and the check against the services for which the vault stores no logins. */

import { HOST_NAME_MAX, isDomainName, parseUrl } from '../host-names.ts';
import {
  NEVER_BRANDS,
  NEVER_BRANDS_EXACT,
  NEVER_DOMAINS,
  NEVER_HOST,
  NEVER_LABEL,
  PUBLIC_SUFFIXES,
} from './lists.ts';

export const NEVER_REASON =
  'Bank-, Zahlungs-, Kreditkarten-, Broker- und Krypto-Konten nimmt der Tresor nicht an: Mit so einem Login ließe sich Geld bewegen, und ein Fehler oder ein manipulierter Agent wäre nicht zu verkraften. Melde dich dort selbst an (oder übernimm den Bildschirm).';

function isPublicSuffix(host: string): boolean {
  return PUBLIC_SUFFIXES.has(host);
}

/**
 * Reduces a typed domain or an address to its host name, in lower case and without a leading `www`. Returns null
 * for anything that cannot be an account's domain: no text, an IP address, a single label or a public suffix.
 */
export function normalizeDomain(input: unknown): string | null {
  const text = typeof input === 'string' ? input.trim().toLowerCase() : '';
  if (!text || text.length > HOST_NAME_MAX) return null;
  const url = parseUrl(/^[a-z][a-z0-9+.-]*:\/\//.test(text) ? text : `https://${text}`);
  const host = (url?.hostname ?? '').replace(/\.$/, '').replace(/^www\./, '');
  if (!isDomainName(host)) return null;
  if (/^\d+\.\d+\.\d+\.\d+$/.test(host) || isPublicSuffix(host)) return null;
  return host;
}

/** Whether a host is the domain or one of its subdomains. This is never true for a public suffix. */
export function hostOnDomain(host: string, domain: string): boolean {
  return !isPublicSuffix(domain) && (host === domain || host.endsWith(`.${domain}`));
}

/** Returns `NEVER_REASON` for a bank, payment, credit-card, broker or crypto service, and null for other hosts. */
export function neverReason(host: string): string | null {
  const name = host
    .trim()
    .toLowerCase()
    .replace(/^www\./, '');
  return name && isOnNeverList(name) ? NEVER_REASON : null;
}

function isOnNeverList(host: string): boolean {
  if (NEVER_DOMAINS.some((domain) => hostOnDomain(host, domain))) return true;
  if (NEVER_HOST.some((pattern) => pattern.test(host))) return true;
  const labels = host.split('.');
  const ownLabels = labels.slice(0, -suffixLabelCount(host));
  if (ownLabels.some(isBrand) || ownLabels.at(-1) === 'db') return true;
  return labels.slice(0, -1).some((label) => NEVER_LABEL.test(label));
}

function isBrand(label: string): boolean {
  return (
    NEVER_BRANDS_EXACT.includes(label) ||
    NEVER_BRANDS.some((word) => label === word || label.startsWith(`${word}-`) || label.endsWith(`-${word}`))
  );
}

/** The number of labels in the host's longest public suffix, or 1 for a plain top-level domain. */
function suffixLabelCount(host: string): number {
  const suffixes = [...PUBLIC_SUFFIXES].filter((suffix) => `.${host}`.endsWith(`.${suffix}`));
  return Math.max(1, ...suffixes.map((suffix) => suffix.split('.').length));
}
