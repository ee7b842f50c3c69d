import { randomBytes } from 'node:crypto';
import type { IncomingHttpHeaders } from 'node:http';

export type LlmLoginKind = 'oauth' | 'api-key';

/** What a process in a container gets a stand-in for. */
export interface LlmLeaseInfo {
  /** For the log. */
  agentId: string | null;
  /** Whose vault values are masked in what the tools say; without anybody only those of the whole workforce. */
  userId?: string | null;
  /** Which login stands behind it. */
  kind: LlmLoginKind;
  /** The daemon's address as the container sees it. */
  baseUrl: string;
  /** The real login as it is now; null when there is none any more. */
  credential(): string | null;
}

export interface Lease extends Pick<LlmLeaseInfo, 'agentId' | 'userId' | 'kind' | 'credential'> {
  created: number;
  lastUsed: number;
  /** How many requests it has forwarded. */
  requests: number;
  login: { value: string; read: number } | null;
}

/** A stand-in has the form of what it stands for, since the command line looks at it. */
const PLACEHOLDER = {
  oauth: { prefix: 'sk-ant-oat01-', variable: 'CLAUDE_CODE_OAUTH_TOKEN' },
  'api-key': { prefix: 'sk-ant-api03-', variable: 'ANTHROPIC_API_KEY' },
} as const satisfies Record<LlmLoginKind, { prefix: string; variable: string }>;

const UNUSED_MS = 24 * 60 * 60_000;
const LONGEST_MS = 7 * UNUSED_MS;
/** A changed login takes effect after this time, and the vault isn't asked for every request. */
const LOGIN_MS = 60_000;

/** The stand-ins that processes hold instead of a login. They live in memory only, as their processes do. */
export class Leases {
  readonly #now: () => number;
  readonly #byPlaceholder = new Map<string, Lease>();

  constructor(now: () => number) {
    this.#now = now;
  }

  get size(): number {
    return this.#byPlaceholder.size;
  }

  /** `variable` is the one in which the placeholder travels. */
  add({ agentId, userId, kind, credential }: LlmLeaseInfo): { placeholder: string; variable: string } {
    const { prefix, variable } = PLACEHOLDER[kind];
    const placeholder = `${prefix}norvd-${randomBytes(32).toString('base64url')}`;
    const now = this.#now();
    this.#byPlaceholder.set(placeholder, {
      ...{ agentId, userId, kind, credential },
      ...{ created: now, lastUsed: now, requests: 0, login: null },
    });
    return { placeholder, variable };
  }

  /** Null when it has gone already. */
  remove(placeholder: string): Lease | null {
    const lease = this.#byPlaceholder.get(placeholder) ?? null;
    this.#byPlaceholder.delete(placeholder);
    return lease;
  }

  /** Whose request it is; null without a valid placeholder. */
  find(headers: IncomingHttpHeaders): Lease | null {
    for (const candidate of [bearer(headers), headers['x-api-key']]) {
      const lease = this.#byPlaceholder.get(String(candidate));
      if (!lease) continue;
      const now = this.#now();
      if (now - lease.lastUsed <= UNUSED_MS && now - lease.created <= LONGEST_MS) {
        lease.lastUsed = now;
        return lease;
      }
      this.#byPlaceholder.delete(String(candidate));
      return null;
    }
    return null;
  }

  /** The real login, or null when there is none any more. */
  login(lease: Lease): string | null {
    const now = this.#now();
    if (!lease.login || now - lease.login.read > LOGIN_MS) {
      const value = lease.credential();
      lease.login = value ? { value, read: now } : null;
    }
    return lease.login?.value ?? null;
  }
}

/** Whether a request would prove itself with an API key rather than with the token of a subscription. */
export function byApiKey(headers: IncomingHttpHeaders): boolean {
  return (
    headers['x-api-key'] !== undefined || bearer(headers)?.startsWith(PLACEHOLDER['api-key'].prefix) === true
  );
}

function bearer({ authorization }: IncomingHttpHeaders): string | undefined {
  return /^bearer +(\S.*)$/i.exec(authorization ?? '')?.[1];
}
