import { hostOnDomain, neverReason } from '@norv/shared/web-logins/domains';
import { parseUrl } from '#base/url.ts';

/**
 * Whether credentials may be typed at this address. It must use `https` and be on one of the hosts, and not on the
 * list of forbidden hosts.
 */
export function originAllowed(url: string, hosts: readonly string[]): boolean {
  const address = parseUrl(url);
  if (!address) return false;
  const host = hostOf(address);
  return address.protocol === 'https:' && hosts.some((own) => hostOnDomain(host, own)) && !neverReason(host);
}

/** The host name of an address without a trailing dot, as the rules for domains expect it. */
export function hostOf(address: URL): string {
  return address.hostname.toLowerCase().replace(/\.$/, '');
}
