import { b64 } from './base64.ts';
import { Keyring } from './envelope.ts';
import { randomId } from './keys.ts';

const HTTP_AUTH = 27235;
/** A server accepts signatures from a minute before and after its own time. */
const TOLERANCE_MS = 30_000;

/** How much later it is on the clock of a server than here, by the server's origin. */
const clockOffsets = new Map<string, number>();

/**
 * Returns the `Authorization` header for one HTTP request (NIP-98). It can be used once and expires after a minute. If
 * the server refuses it, call `adoptServerTime`.
 */
export function nip98Header(secretKey: string, url: string, method: string): string {
  const event = new Keyring(secretKey).sign({
    kind: HTTP_AUTH,
    created_at: Math.floor(serverNow(url) / 1000),
    tags: [
      ['u', url],
      ['method', method.toUpperCase()],
      ['nonce', randomId()],
    ],
    content: '',
  });
  return `Nostr ${b64(Buffer.from(JSON.stringify(event)))}`;
}

/**
 * Call this with the `Date` header of a refusal. Returns whether the clocks differ so much that this can be the reason.
 * Then sign and send the request once more: from now on, signatures for this server have its time.
 */
export function adoptServerTime(url: string, date: string | null | undefined): boolean {
  const time = Date.parse(date ?? '');
  if (Number.isNaN(time) || Math.abs(time - serverNow(url)) < TOLERANCE_MS) return false;
  clockOffsets.set(originOf(url), time - Date.now());
  return true;
}

function serverNow(url: string): number {
  return Date.now() + (clockOffsets.get(originOf(url)) ?? 0);
}

/** The same for requests and WebSockets to one server. */
function originOf(url: string): string {
  return new URL(url.replace(/^ws/, 'http')).origin;
}
