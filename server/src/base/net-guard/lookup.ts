import { type LookupAddress, type LookupAllOptions, lookup } from 'node:dns';
import { isIP, type LookupFunction } from 'node:net';
import { hostOf, isPrivateAddress, localTarget } from './address.ts';
import { BlockedTarget } from './blocked.ts';

/** Looks up all addresses of a host name. */
export type Resolver = (
  host: string,
  options: LookupAllOptions,
  answer: (error: NodeJS.ErrnoException | null, addresses: LookupAddress[]) => void,
) => void;

export const systemResolver: Resolver = lookup;

/**
 * Creates a lookup function for connections that refuses names with private addresses. The connection uses exactly the
 * addresses that were checked, so a DNS server can't give a public address for the check and 127.0.0.1 for the
 * connection.
 */
export function guardedLookupWith(resolver: Resolver): LookupFunction {
  return (host, options, answer) => {
    resolver(host, { ...options, all: true }, (error, addresses) => {
      if (error) return answer(error, '');
      const inside = addresses.find(({ address }) => isPrivateAddress(address));
      if (inside) {
        console.warn(`[norvd] Wächter: ${host} zeigt auf ${inside.address} — Abruf abgelehnt`);
        return answer(new BlockedTarget(`${host} zeigt auf eine lokale oder private Adresse`), '');
      }
      const [first] = addresses;
      if (!first)
        return answer(Object.assign(new Error(`${host} nicht gefunden`), { code: 'ENOTFOUND' }), '');
      if (options.all) return answer(null, addresses);
      answer(null, first.address, first.family);
    });
  };
}

/** Asks the operating system for the addresses. */
export const guardedLookup = guardedLookupWith(systemResolver);

/**
 * Whether an address leads to a private one, for requests that another program makes. False for an unknown name,
 * because the request fails anyway. Calls with the same `memo` look up each name only once.
 */
export async function blockedUrl(
  url: string | URL,
  memo: Map<string, Promise<boolean>>,
  resolver = systemResolver,
): Promise<boolean> {
  if (localTarget(url)) return true;
  const { hostname: host } = new URL(url);
  if (isIP(host) || host.startsWith('[')) return false;
  let blocked = memo.get(host);
  if (!blocked) {
    blocked = addressesOf(host, resolver).then((addresses) => addresses.some(isPrivateAddress));
    memo.set(host, blocked);
  }
  return blocked;
}

export type PublicTarget =
  | { kind: 'blocked' }
  | { kind: 'unresolved'; host: string }
  | {
      kind: 'ok';
      /** The host as it was written, so that a pin applies to the name to which the tool connects. */
      host: string;
      port: number;
      addresses: string[];
      /** Whether the tool has to be given these addresses, because it would otherwise look up the name again. */
      pin: boolean;
    };

/** Resolves and checks an address for tools that do their own DNS lookups, such as git. */
export async function publicTarget(
  target: string | URL,
  resolveAll: (host: string) => Promise<string[]> = (host) => addressesOf(host, systemResolver),
): Promise<PublicTarget> {
  if (localTarget(target)) return { kind: 'blocked' };
  const url = new URL(target);
  const port = Number(url.port || (url.protocol === 'https:' ? 443 : 80));
  const literal = hostOf(url);
  if (isIP(literal)) return { kind: 'ok', host: literal, port, addresses: [literal], pin: false };

  const host = url.hostname;
  const addresses = [...new Set(await resolveAll(host).catch(() => []))];
  if (addresses.length === 0) return { kind: 'unresolved', host };
  if (addresses.some(isPrivateAddress)) return { kind: 'blocked' };
  return { kind: 'ok', host, port, addresses, pin: true };
}

/** Returns an empty list for an unknown name. */
function addressesOf(host: string, resolver: Resolver): Promise<string[]> {
  return new Promise((resolve) => {
    resolver(host, { all: true }, (error, addresses) => {
      resolve(error ? [] : addresses.map(({ address }) => address));
    });
  });
}
