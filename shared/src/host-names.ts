/** The parts of an address, as the class `URL` returns them. */
export type ParsedUrl = Readonly<
  Record<'protocol' | 'host' | 'hostname' | 'pathname' | 'search' | 'hash' | 'username' | 'password', string>
>;

/** Node and browsers both have this class, but this package is compiled without their types. */
declare const URL: new (text: string) => ParsedUrl;

/** The greatest length of a host name in DNS. */
export const HOST_NAME_MAX = 253;
/** Lengths are checked before parsing, because encoding an international host name takes quadratic time. */
const URL_MAX = 4096;
const LABEL = /^[a-z0-9](?:[a-z0-9-]{0,61}[a-z0-9])?$/;

/** Returns the parts of an address, or null if it is invalid or longer than `max`. */
export function parseUrl(text: string, max = URL_MAX): ParsedUrl | null {
  if (text.length > max) return null;
  try {
    return new URL(text);
  } catch {
    return null;
  }
}

/** Whether a text in lower case has the form of a host name with at least two labels, such as `example.org`. */
export function isDomainName(text: string): boolean {
  const labels = text.split('.');
  return labels.length > 1 && labels.every((label) => LABEL.test(label));
}
