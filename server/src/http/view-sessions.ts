import { randomBytes } from 'node:crypto';
import type { IncomingMessage } from 'node:http';
import type { Engine } from '#engine/index.ts';
import type { Access } from './context.ts';
import { cookieValue } from './request.ts';

export const VIEW_COOKIE = 'norv_view';

export const VIEW_SESSION_MS = 2 * 60 * 60_000;

const MOST = 200;

interface ViewSession {
  deviceId: string;
  /** As it stands in the address, with its percent escapes. */
  agent: string;
  expires: number;
}

/**
 * The live view of a computer on a hidden server loads its modules and its picture by itself, which no device could
 * sign one by one. The signed page gets a cookie for them that opens nothing but this one view.
 */
export class ViewSessions {
  readonly #engine: Pick<Engine, 'devices' | 'now'>;
  /** By secret, oldest first. */
  readonly #sessions = new Map<string, ViewSession>();

  constructor(engine: Pick<Engine, 'devices' | 'now'>) {
    this.#engine = engine;
  }

  /** Returns the secret. Only the newest session of a device holds for a computer. */
  newViewSession(deviceId: string, agent: string): string {
    const now = this.#engine.now().getTime();
    for (const [secret, { expires }] of this.#sessions) if (expires < now) this.#sessions.delete(secret);
    this.endViewSessions(deviceId, agent);
    for (const oldest of this.#sessions.keys()) {
      if (this.#sessions.size < MOST) break;
      this.#sessions.delete(oldest);
    }
    const secret = randomBytes(24).toString('base64url');
    this.#sessions.set(secret, { deviceId, agent, expires: now + VIEW_SESSION_MS });
    return secret;
  }

  endViewSessions(deviceId: string, agent: string): void {
    for (const [secret, session] of this.#sessions) {
      if (session.deviceId === deviceId && session.agent === agent) this.#sessions.delete(secret);
    }
  }

  /** Who asks with the cookie. The page itself is never among what it opens. */
  viewSessionAccess(request: IncomingMessage, path: string): Access | null {
    const [, agent, rest] = /^\/computer\/([^/]+)\/(.+)$/.exec(path) ?? [];
    if (!rest || rest === 'view') return null;
    const secret = cookieValue(request, VIEW_COOKIE);
    const session = secret && this.#sessions.get(secret);
    if (!session || session.agent !== agent || session.expires < this.#engine.now().getTime()) return null;
    const device = this.#engine.devices.device(session.deviceId);
    if (device && !device.revoked) return { kind: 'device', device, route: 'nostr' };
    this.#sessions.delete(secret);
    return null;
  }
}
