import type { IncomingMessage } from 'node:http';
import { parseJson } from '@norv/shared/json';
import type { Device } from '@norv/shared/records/devices';
import { type NostrEvent, validateEvent, verifyEvent } from 'nostr-tools/pure';
import { parseUrl } from '#base/url.ts';
import type { Engine } from '#engine/index.ts';
import type { Access, HttpContext } from '../context.ts';
import { header } from '../request.ts';
import type { ViewSessions } from '../view/sessions.ts';

/** The paths that can be reached under `/file`. Without a signature, all of them answer as if they did not exist. */
const FILE_PATHS: readonly RegExp[] = [
  /^\/api\/data\/(import|summary)$/,
  /^\/api\/tasks\/[^/]+\/file$/,
  /^\/api\/files\/file$/,
  /^\/api\/projects\/[^/]+\/file$/,
  /^\/api\/chats\/[^/]+\/attachments$/,
  /^\/api\/attachments\/[^/]+$/,
  /^\/api\/artifacts\/[^/]+\/raw$/,
  /^\/api\/screens\/[^/]+$/,
  /^\/api\/agents\/[^/]+\/call$/,
  /^\/computer\/[^/]+\/.+$/,
  /^\/node$/,
];

/** The kind of Nostr event that signs an HTTP request. */
const HTTP_AUTH = 27235;
const CLOCKS_DIFFER_S = 60;
/** How long a signature is remembered after its use. This is longer than it is valid. */
const REMEMBERED_S = 120;

/**
 * Gives devices access to files, calls and live views on a hidden server. Its proxy forwards only `/file/`. There, a
 * device signs each request with its relay key. A signature is valid for a short time and only once.
 */
export class SignedFiles {
  /** The requests that came through `/file/`. Pages that they load must use the same prefix. */
  readonly fileRequests = new WeakSet<IncomingMessage>();

  readonly #engine: Pick<Engine, 'devices' | 'now'>;
  readonly #admit: HttpContext['admit'];
  readonly #views: ViewSessions;
  /** The ids of used signatures with the time until which they are remembered, oldest first. */
  readonly #seen = new Map<string, number>();

  constructor(engine: Pick<Engine, 'devices' | 'now'>, admit: HttpContext['admit'], views: ViewSessions) {
    this.#engine = engine;
    this.#admit = admit;
    this.#views = views;
  }

  /**
   * Checks a request under `/file/`, removes the prefix from its path and registers the device as its sender. Returns
   * "none" for all other requests.
   */
  rewriteFile(request: IncomingMessage): 'none' | 'ok' | 'rejected' {
    if (!request.url?.startsWith('/file/')) return 'none';
    if (!URL.canParse(request.url, 'http://norvd')) return 'rejected';
    const { pathname, search } = new URL(request.url, 'http://norvd');
    const path = pathname.replace(/^\/file\//, '/');
    if (path === pathname || !FILE_PATHS.some((known) => known.test(path))) return 'rejected';
    const access =
      this.fileAccess(request, pathname + search) ?? this.#views.viewSessionAccess(request, path);
    if (!access) return 'rejected';
    request.url = path + search;
    this.#admit(request, access);
    this.fileRequests.add(request);
    return 'ok';
  }

  /** The device that signed the request for exactly this path and query; null if the signature is invalid. */
  fileAccess(request: IncomingMessage, target: string): Access | null {
    const { devices } = this.#engine;
    const device = this.#signer(request, target, (pubkey) => devices.perPubkey(pubkey));
    if (!device) return null;
    devices.seen(device.id, 'nostr');
    return { kind: 'device', device, route: 'nostr' };
  }

  /** The revoked machine that signed a request to connect as a node. */
  revokedNode(request: IncomingMessage): Device | null {
    const { devices } = this.#engine;
    return this.#signer(request, '/file/node', (pubkey) => devices.revokedWithPubkey(pubkey));
  }

  #signer(
    request: IncomingMessage,
    target: string,
    deviceWith: (pubkey: string) => Device | null,
  ): Device | null {
    const [, signed] = /^Nostr (.*)$/.exec(header(request, 'authorization')) ?? [];
    const event = signed && readEvent(signed);
    if (!event) return null;
    const now = Math.floor(this.#engine.now().getTime() / 1000);
    // Verify the signature last, because that takes longer than all other checks and blocks the event loop.
    if (event.kind !== HTTP_AUTH || Math.abs(now - event.created_at) > CLOCKS_DIFFER_S) return null;
    if (targetOf(tag(event, 'u')) !== target) return null;
    if (tag(event, 'method')?.toUpperCase() !== (request.method ?? 'GET')) return null;
    const device = deviceWith(event.pubkey);
    return device && this.#firstUse(event, now) ? device : null;
  }

  #firstUse(event: NostrEvent, now: number): boolean {
    for (const [id, until] of this.#seen) {
      if (until >= now) break;
      this.#seen.delete(id);
    }
    if (this.#seen.has(event.id) || !verifyEvent(event)) return false;
    this.#seen.set(event.id, now + REMEMBERED_S);
    return true;
  }
}

function readEvent(base64: string): NostrEvent | null {
  const event = parseJson(Buffer.from(base64, 'base64').toString());
  return isEvent(event) ? event : null;
}

function isEvent(value: unknown): value is NostrEvent {
  if (!validateEvent(value)) return false;
  return 'id' in value && typeof value.id === 'string' && 'sig' in value && typeof value.sig === 'string';
}

function tag(event: NostrEvent, name: string): string | undefined {
  return event.tags.find(([key]) => key === name)?.[1];
}

/** Path and query of a signed address. The host is ignored, because devices may use another name than the proxy. */
function targetOf(address: string | undefined): string | null {
  const url = parseUrl(address);
  return url && url.pathname + url.search;
}
