import type { IncomingMessage } from 'node:http';
import type { NostrStatus, PairingCode } from '@norv/shared/records/pairing';
import { trimTrailing } from '@norv/shared/text';
import { isServer, visibility } from '#base/mode.ts';
import { parseUrl } from '#base/url.ts';
import type { Invitation } from '#services/devices/index.ts';
import { localPort } from './addresses.ts';
import { text } from './body.ts';
import type { HttpContext } from './context.ts';

/** What the relay bridge says while it is off. */
export const NOSTR_OFF: NostrStatus = {
  active: false,
  pubkey: null,
  relayLocal: null,
  relayPublic: null,
  state: 'off',
  hint: 'Nostr ist abgeschaltet (NORV_NOSTR=off).',
  devicesOnline: 0,
};

/** Completes an invitation with the ways to this server. The body may name the address that the device should use. */
export async function buildInvitation(
  { engine, addresses }: Pick<HttpContext, 'engine' | 'addresses'>,
  request: IncomingMessage,
  body: unknown,
  { secret, code, expires }: Invitation,
): Promise<PairingCode> {
  // Hidden servers are reached through the relay only.
  const direct = !isServer() || visibility() === 'open';
  const directSuggestions = direct ? await addresses.directSuggestions(request) : [];
  const directUrl = direct
    ? (requestedUrl(body) ?? directSuggestions[0] ?? `http://127.0.0.1:${localPort(request)}`)
    : '';
  const { active, relayPublic, pubkey: pub } = engine.nostr?.status() ?? NOSTR_OFF;
  const relay = (active && relayPublic) || null;

  const query = new URLSearchParams({ directUrl, secret, ...(relay && pub && { relay, pub }) });
  const link = `norv://pair?${query}`;
  // The new device writes to the relay under a key that is made of the secret.
  engine.nostr?.updateRelayList();
  const host = shortHost(relay ?? directUrl);
  // The start of the daemon doesn't wait for it.
  const { default: QRCode } = await import('qrcode');
  return {
    secret,
    code,
    expires,
    link,
    qrSvg: await QRCode.toString(link, { type: 'svg', margin: 1, errorCorrectionLevel: 'M' }),
    directUrl,
    directSuggestions,
    relay,
    pub,
    shortLink: host && `norv://pair#${code}@${host}`,
  };
}

function requestedUrl(body: unknown): string | null {
  const url = trimTrailing(text(body, 'directUrl').trim(), '/');
  return /^https?:\/\/[^\s/]+$/.test(url) ? url : null;
}

/** What somebody can type on another device; null for an address that only this machine knows. */
function shortHost(address: string): string | null {
  const host = parseUrl(address.replace(/^ws/, 'http'))?.host;
  return host && !/^(127\.|localhost)/.test(host) ? host : null;
}
