/** The longest name in the DNS, with a final dot and a port. */
const HOST_MAX = 260;

const AUTHORITY = /^([^:/?#]*):[\t\n\r/\\]*([^/\\?#]*)/;

/**
 * Parses an absolute URL from outside; null if it is invalid or its host is too long to exist. The length is checked
 * first because encoding an international host name takes quadratic time: seconds for 100,000 characters.
 */
export function parseUrl(text: string | null | undefined): URL | null {
  return !text || hasOverlongHost(text) ? null : URL.parse(text);
}

/**
 * Whether `parseUrl` refuses the text for its length. Other parsers may still accept it, because they drop padding such
 * as soft hyphens and zeros before a port. A check that lets invalid addresses pass must therefore refuse these.
 */
export function hasOverlongHost(text: string): boolean {
  const [, scheme = '', authority = ''] = AUTHORITY.exec(text) ?? [];
  // A file URL has no login, so the text before an "@" is encoded as part of the host.
  const isFile = /file$/i.test(scheme.replace(/[\t\n\r]/g, ''));
  const hostStart = isFile ? 0 : authority.lastIndexOf('@') + 1;
  return authority.length - hostStart > HOST_MAX;
}
