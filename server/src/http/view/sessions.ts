import { randomBytes } from 'node:crypto';
import type { IncomingMessage } from 'node:http';
import type { Engine } from '#engine/index.ts';
import type { Access } from '../context.ts';
import { cookieValue } from '../request.ts';

export const VIEW_COOKIE = 'norv_view';

export const VIEW_SESSION_MS = 2 * 60 * 60_000;

const SESSIONS_MAX = 200;

interface ViewSession {
  deviceId: string;
  /** The agent's id as in the path, with percent escapes. */
  agent: string;
  expires: number;
}

/**
 * Sessions for live views on a hidden server. The page of a view loads modules and the screen itself, and a device
 * can't sign these requests. The signed page therefore gets a cookie, which is valid for this one view only.
 */
export class ViewSessions {
  readonly #engine: Pick<Engine, 'devices' | 'now'>;
  /** The sessions by their secret, oldest first. */
  readonly #sessions = new Map<string, ViewSession>();

  constructor(engine: Pick<Engine, 'devices' | 'now'>) {
    this.#engine = engine;
  }

  /** Creates a session and returns its secret. Replaces the device's previous session for the same computer. */
  newViewSession(deviceId: string, agent: string): string {
    const now = this.#engine.now().getTime();
    for (const [secret, { expires }] of this.#sessions) if (expires < now) this.#sessions.delete(secret);
    this.endViewSessions(deviceId, agent);
    for (const oldest of this.#sessions.keys()) {
      if (this.#sessions.size < SESSIONS_MAX) break;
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

  /** The device whose session cookie is valid for this path; null if there is none. The page needs a signature. */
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
