import { isIP } from 'node:net';
import { trimTrailing } from '@norv/shared/text';
import { parseUrl } from '../url.ts';

/** Host names that never belong to the public internet. */
const LOCAL_NAME = /(?:^|\.)(?:localhost|local|internal|lan|home\.arpa)$/i;

/** Whether an IP address is outside the public internet. False for a text that is no IP address. */
export function isPrivateAddress(ip: string): boolean {
  switch (isIP(ip)) {
    case 4:
      return isPrivateV4(ip.split('.').map(Number));
    case 6:
      return isPrivateV6(ip);
    default:
      return false;
  }
}

function isPrivateV4([a = 0, b = 0, c = 0]: number[]): boolean {
  switch (a) {
    case 0: // this network
    case 10: // private
    case 127: // loopback
      return true;
    case 100: // shared by providers, and used by Tailscale
      return b >= 64 && b <= 127;
    case 169: // link-local
      return b === 254;
    case 172: // private
      return b >= 16 && b <= 31;
    case 192: // private, protocol assignments, documentation
      return b === 168 || (b === 0 && (c === 0 || c === 2));
    case 198: // benchmarks
      return b === 18 || b === 19;
    default: // multicast and reserved
      return a >= 224;
  }
}

function isPrivateV6(ip: string): boolean {
  const groups = groupsOf(ip);
  if (!groups) return true;
  const [first = 0, second = 0, third = 0, , , sixth, seventh = 0, eighth = 0] = groups;
  const startsWith = (...start: number[]) => start.every((group, i) => groups[i] === group);

  // Addresses in ::ffff:0:0/96 and 64:ff9b::/96 contain an IPv4 address in their last two groups.
  if (startsWith(0, 0, 0, 0, 0) && sixth === 0xffff) return isPrivateV4(octets(seventh, eighth));
  if (startsWith(0x64, 0xff9b, 0, 0, 0, 0)) return isPrivateV4(octets(seventh, eighth));
  // All public addresses are in 2000::/3.
  if (first >> 13 !== 1) return true;
  // A 6to4 address contains an IPv4 address, too.
  if (first === 0x2002) return isPrivateV4(octets(second, third));
  // Refuse Teredo addresses, because their actual destination can't be determined.
  return first === 0x2001 && second === 0;
}

function octets(high: number, low: number): number[] {
  return [high >> 8, high & 0xff, low >> 8, low & 0xff];
}

/** The eight groups of an IPv6 address. The URL parser normalises it to hexadecimal with at most one "::". */
function groupsOf(ip: string): number[] | null {
  const [address] = ip.split('%');
  const text = `http://[${address}]/`;
  if (!URL.canParse(text)) return null;
  const [before = '', after] = new URL(text).hostname.slice(1, -1).split('::');
  const head = before ? before.split(':') : [];
  const tail = after ? after.split(':') : [];
  const gap = after === undefined ? [] : Array(8 - head.length - tail.length).fill('0');
  const groups = [...head, ...gap, ...tail].map((group) => Number.parseInt(group, 16));
  return groups.length === 8 ? groups : null;
}

/**
 * Returns why an address is refused without a DNS lookup, or null if it may be tried. The URL parser normalises all
 * notations of IP addresses, so none can bypass the check.
 */
export function localTarget(target: string | URL): string | null {
  const url = parseUrl(String(target));
  if (!url) return 'keine gültige Adresse';
  if (url.protocol !== 'https:' && url.protocol !== 'http:') return `Schema ${url.protocol} nicht erlaubt`;
  const host = hostOf(url);
  if (!host || LOCAL_NAME.test(host)) return `${host || 'leerer Name'} ist ein lokaler Name`;
  if (isPrivateAddress(host)) return `${host} ist eine lokale bzw. private Adresse`;
  return null;
}

/**
 * The host without the brackets of an IPv6 address and without trailing dots, because "localhost." is the same name as
 * "localhost".
 */
export function hostOf(url: URL): string {
  return trimTrailing(url.hostname.replace(/^\[|\]$/g, ''), '.');
}
