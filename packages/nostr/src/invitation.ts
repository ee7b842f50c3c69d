/**
 * Pairs this machine with a server, using the invitation that a person has received. A directly reachable server is
 * contacted over HTTP, and a hidden one over its relay.
 */
import { errorText } from '@norv/shared/errors';
import { normalizeCode } from '@norv/shared/installation/pairing-code';
import { fields, isRecord, parseJson } from '@norv/shared/json';
import { trimTrailing } from '@norv/shared/text';
import { requestUntilApproved } from './approval.ts';
import { newSecretKey, pubkeyOf } from './keys.ts';
import { pairViaRelay } from './pairing.ts';
import { ADDRESS_MAX, isLoopbackHost, transportAllowed } from './transport.ts';

/** The contents of an invitation, which has a code or a secret. */
export interface Invitation {
  /** The server's host, with the port if there is one. */
  host: string | null;
  code: string | null;
  secret: string | null;
  /** The address at which the server answers directly. */
  directUrl: string | null;
  /** The WebSocket address of the server's relay. */
  relay: string | null;
  /** The server's public key on its relay. */
  pub: string | null;
}

/** The result of a pairing: how the device reaches its server, and its credentials. */
export interface Pairing {
  address: string;
  route: 'direct' | 'nostr';
  relay: string | null;
  norvdPub: string | null;
  token: string;
  deviceId: string;
  sk: string;
  /** Unknown when the device was paired over the relay. */
  serverVersion: string | null;
}

export interface PairDevice {
  name: string;
  platform: string;
}

const PAIR_CODE_LINK = 'norv://pair#';
const PAIR_QR_LINK = 'norv://pair?';
const EXAMPLE_HOST = 'norv.example.org';
const CODE_MIN = 6;

const LOOK_MS = 6_000;
const PAIR_MS = 15_000;

/**
 * Reads an invitation link or code. `address` is the server's address from a separate field, which is used if the
 * invitation contains none.
 */
export function parseInvitation(input: string, address = ''): Invitation {
  const text = input.trim();
  const none = { secret: null, directUrl: null, relay: null, pub: null };
  if (text.startsWith(PAIR_QR_LINK)) {
    const query = new URLSearchParams(text.slice(PAIR_QR_LINK.length));
    const value = (name: string) => query.get(name) || null;
    const [directUrl, relay] = [value('directUrl'), value('relay')];
    const host = hostOf(directUrl ?? '') ?? hostOf(relay ?? '');
    return { host, code: null, secret: value('secret'), directUrl, relay, pub: value('pub') };
  }
  const isLink = text.startsWith(PAIR_CODE_LINK);
  const [code = '', host = ''] = (isLink ? text.slice(PAIR_CODE_LINK.length) : text)
    .split('@')
    .map((part) => (isLink ? decoded(part) : part));
  return { ...none, code: code || null, host: trimTrailing(host, '/') || hostOf(address) };
}

/** Returns the address at which `pair` contacts the server, or an empty string if the invitation contains none. */
export function addressOf({ host, directUrl }: Pick<Invitation, 'host' | 'directUrl'>): string {
  if (!directUrl && !host) return '';
  const isThisMachine = isLoopbackHost((host ?? '').replace(/:\d+$/, '').toLowerCase());
  return trimTrailing(directUrl ?? `${isThisMachine ? 'http' : 'https'}://${host}`, '/');
}

/**
 * Pairs the device with the server of an invitation. Rejects with a German message for the person. `onWaiting` receives
 * a text to show while the device still has to be approved on another one. `sk` is the device's secret key, if it
 * already has one. After a failure, call this again with the same invitation: if only the answer was lost, the server
 * repeats it for the same key. `checkHidden` can throw to refuse a server that is reached over a relay, before the
 * invitation is used: only the key proves which server that is, not the address.
 */
export async function pair(
  invitation: Invitation,
  device: PairDevice,
  onWaiting: (text: string) => void,
  sk = keyFor(invitation),
  checkHidden: (server: { address: string; norvdPub: string }) => void = () => {},
): Promise<Pairing> {
  const { host, code, secret } = invitation;
  if (!host) throw new Error(`Adresse des Servers fehlt (z. B. ${EXAMPLE_HOST}).`);
  if (!code && !secret) throw new Error('Code fehlt.');
  if (code && normalizeCode(code).length < CODE_MIN) throw new Error('Der Code ist zu kurz.');

  const address = addressOf(invitation);
  if (!transportAllowed(address, { localNetwork: true })) {
    throw new Error(
      `Die Adresse ${host} ist ungültig oder unverschlüsselt (http). Codes gehen nie im Klartext ins Internet.`,
    );
  }
  const pubkey = pubkeyOf(sk);
  const version = await getJson(`${address}/api/version`);
  if (version) {
    const proof = secret ? { secret } : { code };
    const wish = { ...proof, deviceName: device.name, platform: device.platform, pubkey, pushToken: null };
    const { token, deviceId } = await pairDirectly(address, wish, onWaiting);
    keys.delete(proofOf(invitation));
    const found = await relayOf(invitation, address);
    const serverVersion = typeof version.version === 'string' ? version.version : null;
    const { relay, pub: norvdPub } = found ?? { relay: null, pub: null };
    return { address, route: 'direct', relay, norvdPub, token, deviceId, sk, serverVersion };
  }

  const found = await relayOf(invitation, address);
  if (!found) {
    throw new Error(
      `${host} antwortet weder direkt noch mit einem Norvd-Relay. Adresse richtig? Läuft der Server (norvd doctor)?`,
    );
  }
  const { relay, pub: norvdPub } = found;
  checkHidden({ address, norvdPub });
  const { token, device: paired } = await pairViaRelay({
    relay,
    norvd: norvdPub,
    ...(secret ? { secret } : { code }),
    device: { ...device, pushToken: null, pubkey },
    onWaiting,
  });
  keys.delete(proofOf(invitation));
  return { address, route: 'nostr', relay, norvdPub, token, deviceId: paired.id, sk, serverVersion: null };
}

/** The device keys of pairings that have not succeeded yet, by the secret or code of the invitation. */
const keys = new Map<string, string>();

function keyFor(invitation: Invitation): string {
  const name = proofOf(invitation);
  const key = keys.get(name) ?? newSecretKey();
  keys.set(name, key);
  return key;
}

function proofOf({ secret, code }: Invitation): string {
  return secret ?? normalizeCode(code ?? '');
}

/** Returns the server's relay and its public key there, from the invitation or else from the server. */
async function relayOf(
  { relay, pub }: Pick<Invitation, 'relay' | 'pub'>,
  address: string,
): Promise<{ relay: string; pub: string } | null> {
  if (relay && pub) return { relay, pub };
  const found = await relayPubkey(address);
  if (!found) return null;
  return { relay: `${trimTrailing(address, '/').replace(/^http/, 'ws')}/relay`, pub: found };
}

/** Asks the server for its public key on its relay. Returns null if the server doesn't provide one. */
export async function relayPubkey(address: string): Promise<string | null> {
  const about = await getJson(`${trimTrailing(address, '/')}/relay`, 'application/nostr+json');
  const pubkey = about?.pubkey;
  return typeof pubkey === 'string' && /^[0-9a-f]{64}$/.test(pubkey) ? pubkey : null;
}

async function pairDirectly(
  address: string,
  wish: object,
  onWaiting: (text: string) => void,
): Promise<{ token: string; deviceId: string }> {
  const { body } = await requestUntilApproved(
    async () => {
      const answer = await fetch(`${address}/api/devices/pair`, {
        method: 'POST',
        headers: { 'content-type': 'application/json' },
        body: JSON.stringify(wish),
        signal: AbortSignal.timeout(PAIR_MS),
      }).catch((error) => {
        throw new Error(`Kopplung nicht möglich: ${errorText(error)}`);
      });
      const content = parseJson(await answer.text().catch(() => ''));
      const { error } = fields(content);
      if (!answer.ok) {
        throw new Error(
          typeof error === 'string' && error ? error : `Kopplung abgelehnt (HTTP ${answer.status})`,
        );
      }
      return { status: answer.status, body: content };
    },
    { onWaiting },
  );
  const { token, device } = fields(body);
  const { id } = fields(device);
  if (typeof token === 'string' && typeof id === 'string') return { token, deviceId: id };
  throw new Error('Der Server antwortet unverständlich.');
}

/** Requests a JSON object. Returns null if there is no successful answer with an object in time. */
async function getJson(url: string, accept = 'application/json'): Promise<Record<string, unknown> | null> {
  try {
    const answer = await fetch(url, { headers: { accept }, signal: AbortSignal.timeout(LOOK_MS) });
    const content = parseJson(await answer.text());
    return answer.ok && isRecord(content) ? content : null;
  } catch {
    return null;
  }
}

/** Returns the host of an address, which may have been typed without its scheme, or null if there is none. */
function hostOf(address: string): string | null {
  const text = address.trim();
  if (!text || text.length > ADDRESS_MAX) return null;
  const url = /^[a-z]+:\/\//.test(text) ? text.replace(/^ws/, 'http') : `https://${text}`;
  return (URL.canParse(url) && new URL(url).host) || null;
}

function decoded(text: string): string {
  try {
    return decodeURIComponent(text);
  } catch {
    throw new Error('Der Einladungslink ist beschädigt.');
  }
}
