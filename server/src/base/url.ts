/** The longest name in the DNS, with a final dot and a port. */
const HOST_MAX = 260;

const AUTHORITY = /^[^:]*:[\t\n\r/\\]*([^/\\?#]*)/;

/**
 * Parses an absolute URL from outside; null if it is invalid or its host is too long to exist. The length is checked
 * first because encoding an international host name takes quadratic time: seconds for 100,000 characters.
 */
export function parseUrl(text: string | null | undefined): URL | null {
  if (!text) return null;
  const authority = AUTHORITY.exec(text)?.[1] ?? '';
  const host = authority.slice(authority.lastIndexOf('@') + 1);
  return host.length > HOST_MAX ? null : URL.parse(text);
}
