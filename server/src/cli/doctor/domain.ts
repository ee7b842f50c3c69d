import { resolve4 } from 'node:dns/promises';
import { isIPv4 } from 'node:net';
import { networkInterfaces } from 'node:os';
import { errorText } from '@norv/shared/errors';
import { PUBLIC_ADDRESS_URL } from '@norv/shared/installation/publisher';
import { exchange } from '../http.ts';
import { type Check, type Finding, finding } from './examination.ts';

const OUTSIDE_MS = 8000;

/** Checks a server's domain from outside: its DNS records, the relay, and which paths answer. */
export const checkDomain: Check = async ({ isServer, domain, visibility }) => {
  if (!isServer || !domain) return [];
  const name = await checkRecords(domain);
  if (visibility === 'invisible') return name;
  const hidden = visibility === 'hidden' ? await checkHidden(domain) : [];
  return [...name, ...(await checkRelayRoute(domain)), ...hidden];
};

async function checkRecords(domain: string): Promise<Finding[]> {
  const [own, records] = await Promise.all([ownAddresses(), resolve4(domain).catch(() => [])]);
  if (records.length === 0) return finding('D204', 'error', `${domain} hat keinen A-Eintrag`);
  if (records.some((record) => own.includes(record))) {
    return finding('D204', 'ok', `${domain} zeigt auf diesen Server`);
  }
  const shown = own.filter((address) => !/^(172|10)\./.test(address)).join(', ') || 'eine andere Adresse';
  return finding('D204', 'error', `${domain} zeigt auf ${records.join(', ')}, dieser Server hat ${shown}`);
}

async function checkRelayRoute(domain: string): Promise<Finding[]> {
  const url = `https://${domain}/relay`;
  const headers = { accept: 'application/nostr+json' };
  try {
    const { status } = await exchange(url, { headers, timeoutMs: OUTSIDE_MS });
    return status >= 200 && status < 300
      ? finding('D205', 'ok', 'HTTPS-Zertifikat gültig, Relay antwortet')
      : finding('D205', 'warning', `Relay antwortet mit HTTP ${status}`);
  } catch (error) {
    const reason = lacksCertificate(error) ? 'noch kein HTTPS-Zertifikat' : errorText(error);
    return finding('D205', 'error', `${url} nicht erreichbar (${reason})`);
  }
}

/** Whether a request failed because Caddy has not obtained its certificate yet. */
export function lacksCertificate(error: unknown): boolean {
  return /alert (internal error|handshake failure)/.test(errorText(error));
}

async function checkHidden(domain: string): Promise<Finding[]> {
  const url = `https://${domain}/api/state`;
  const answer = await exchange(url, { timeoutMs: OUTSIDE_MS }).catch(() => null);
  return !answer || answer.status === 404
    ? finding('D207', 'ok', 'Von außen antwortet nur /relay')
    : finding(
        'D207',
        'error',
        `Sichtbarkeit „verborgen“, aber /api/state antwortet von außen (HTTP ${answer.status})`,
      );
}

/** The IPv4 addresses of this machine, including its public one. */
export async function ownAddresses(): Promise<string[]> {
  const interfaces = Object.values(networkInterfaces())
    .flatMap((addresses) => addresses ?? [])
    .flatMap(({ family, internal, address }) => (family === 'IPv4' && !internal ? address : []));
  const answer = await exchange(PUBLIC_ADDRESS_URL, { timeoutMs: 4000 }).catch(() => null);
  const seen = answer?.body.trim() ?? '';
  return isIPv4(seen) ? [...interfaces, seen] : interfaces;
}
