import type { IncomingMessage } from 'node:http';
import type { NostrStatus, PairingCode } from '@norv/shared/records/pairing';
import { trimTrailing } from '@norv/shared/text';
import { isServer, visibility } from '#base/mode.ts';
import { parseUrl } from '#base/url.ts';
import type { Invitation } from '#services/devices/index.ts';
import { text } from '../body.ts';
import type { HttpContext } from '../context.ts';
import { localPort } from './addresses.ts';

/** The status of the relay bridge while it is switched off. */
export const NOSTR_OFF: NostrStatus = {
  active: false,
  pubkey: null,
  relayLocal: null,
  relayPublic: null,
  state: 'off',
  hint: 'Der Zugang über einen Relay ist abgeschaltet.',
  devicesOnline: 0,
};

/** Adds the addresses of this server to an invitation. The body may choose the address that the device should use. */
export async function buildInvitation(
  { engine, addresses }: Pick<HttpContext, 'engine' | 'addresses'>,
  request: IncomingMessage,
  body: unknown,
  { secret, code, expires }: Invitation,
): Promise<PairingCode> {
  // A hidden server can be reached only through the relay.
  const direct = !isServer() || visibility() === 'open';
  const directSuggestions = direct ? await addresses.directSuggestions(request) : [];
  const directUrl = direct
    ? (requestedUrl(body) ?? directSuggestions[0] ?? `http://127.0.0.1:${localPort(request)}`)
    : '';
  const { active, relayPublic, pubkey: pub } = engine.nostr?.status() ?? NOSTR_OFF;
  const relay = (active && relayPublic) || null;

  const query = new URLSearchParams({ directUrl, secret, ...(relay && pub && { relay, pub }) });
  const link = `norv://pair?${query}`;
  // Admit the invitation's key at the relay, because the new device uses it for its first messages.
  engine.nostr?.updateRelayList();
  const host = shortHost(relay ?? directUrl);
  return {
    secret,
    code,
    expires,
    link,
    qrSvg: shortHost(directUrl) && (await qrCode(directUrl)),
    directUrl,
    directSuggestions,
    relay,
    pub,
    shortLink: host && `norv://pair#${code}@${host}`,
  };
}

async function qrCode(content: string): Promise<string> {
  // Load the library on first use, to keep it out of the daemon's start time.
  const { default: QRCode } = await import('qrcode');
  return QRCode.toString(content, { type: 'svg', margin: 1, errorCorrectionLevel: 'M' });
}

function requestedUrl(body: unknown): string | null {
  const url = trimTrailing(text(body, 'directUrl').trim(), '/');
  return /^https?:\/\/[^\s/]+$/.test(url) ? url : null;
}

/** The host that a person can type on another device; null if only this machine can reach it. */
function shortHost(address: string): string | null {
  const host = parseUrl(address.replace(/^ws/, 'http'))?.host;
  return host && !/^(127\.|localhost)/.test(host) ? host : null;
}
