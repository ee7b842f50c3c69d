import { type LookupAddress, type LookupAllOptions, lookup } from 'node:dns';
import { isIP, type LookupFunction } from 'node:net';
import { hostOf, isPrivateAddress, localTarget } from './address.ts';
import { BlockedTarget } from './blocked.ts';

/** Asks for all addresses of a name. */
export type Resolver = (
  host: string,
  options: LookupAllOptions,
  answer: (error: NodeJS.ErrnoException | null, addresses: LookupAddress[]) => void,
) => void;

export const systemResolver: Resolver = lookup;

/**
 * Looks names up for a connection that is being made, and refuses those that lead inside. Check and connection
 * use the same answer: a name that is public for the one and 127.0.0.1 for the other gets nowhere.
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

export const guardedLookup = guardedLookupWith(systemResolver);

/**
 * Whether an address leads inside, for requests that somebody else makes. A name that can't be found doesn't: the
 * request fails by itself. With the same `memo` each name is looked up once.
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
      /** As written, so that a pin holds for the name the tool connects to. */
      host: string;
      port: number;
      addresses: string[];
      /** The tool would look the name up again: it has to be given these addresses. */
      pin: boolean;
    };

/** Where an address leads, for tools that look names up themselves, such as git. */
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

/** None for a name that can't be found. */
function addressesOf(host: string, resolver: Resolver): Promise<string[]> {
  return new Promise((resolve) => {
    resolver(host, { all: true }, (error, addresses) => {
      resolve(error ? [] : addresses.map(({ address }) => address));
    });
  });
}
