import { randomBytes } from 'node:crypto';
import type { IncomingHttpHeaders } from 'node:http';
import type { Account } from './accounts.ts';

type LlmLoginKind = 'oauth' | 'api-key';

/** Describes the process that gets a placeholder, and the login that the placeholder stands for. */
export interface LlmLeaseInfo {
  /** The agent that the log names; null for a helper run. */
  agentId: string | null;
  /**
   * The person whose vault values are masked in tool calls and results. Without a person, only the values of the
   * whole workforce are masked.
   */
  userId?: string | null;
  /** The kind of the real login. */
  kind: LlmLoginKind;
  /** The daemon's address as the container sees it. */
  baseUrl: string;
  /** Reads the current login; null if there is none any more. */
  credential(): string | null;
}

/** The spending of the process that has a placeholder. */
export interface Spending {
  account: Account;
  /** The cap that the process got as an argument, in US dollars. */
  capUsd: number;
}

export interface Lease extends Pick<LlmLeaseInfo, 'agentId' | 'userId' | 'kind' | 'credential'> {
  created: number;
  lastUsed: number;
  /** The number of requests that were forwarded. */
  requests: number;
  login: { value: string; read: number } | null;
  /** Missing if nobody counts the costs. */
  spending?: Spending | undefined;
  spentUsd: number;
  /** The number of requests that are being answered. */
  underWay: number;
}

/** The command line checks the form of a login, so placeholders begin like the real ones. */
const PLACEHOLDER = {
  oauth: { prefix: 'sk-ant-oat01-', variable: 'CLAUDE_CODE_OAUTH_TOKEN' },
  'api-key': { prefix: 'sk-ant-api03-', variable: 'ANTHROPIC_API_KEY' },
} as const satisfies Record<LlmLoginKind, { prefix: string; variable: string }>;

const UNUSED_MS = 24 * 60 * 60_000;
const LONGEST_MS = 7 * UNUSED_MS;
/**
 * How long a login is cached, so that the vault is not read for every request. A changed login takes effect after
 * this time.
 */
const LOGIN_MS = 60_000;

/**
 * The placeholders that processes get instead of a login. They are kept in memory only, because their processes end
 * with the daemon.
 */
export class Leases {
  readonly #now: () => number;
  readonly #byPlaceholder = new Map<string, Lease>();

  constructor(now: () => number) {
    this.#now = now;
  }

  get size(): number {
    return this.#byPlaceholder.size;
  }

  /** Creates a placeholder. `variable` is the environment variable that passes it to the process. */
  add(
    { agentId, userId, kind, credential }: LlmLeaseInfo,
    spending?: Spending,
  ): { placeholder: string; variable: string } {
    const { prefix, variable } = PLACEHOLDER[kind];
    const placeholder = `${prefix}norvd-${randomBytes(32).toString('base64url')}`;
    const now = this.#now();
    this.#byPlaceholder.set(placeholder, {
      ...{ agentId, userId, kind, credential },
      ...{ created: now, lastUsed: now, requests: 0, login: null },
      ...{ spending, spentUsd: 0, underWay: 0 },
    });
    return { placeholder, variable };
  }

  /** Removes a placeholder. Null if it was already removed. */
  remove(placeholder: string): Lease | null {
    const lease = this.#byPlaceholder.get(placeholder) ?? null;
    this.#byPlaceholder.delete(placeholder);
    return lease;
  }

  /** Finds the lease of a request; null without a valid placeholder. */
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

  /** The real login; null if there is none any more. */
  login(lease: Lease): string | null {
    const now = this.#now();
    if (!lease.login || now - lease.login.read > LOGIN_MS) {
      const value = lease.credential();
      lease.login = value ? { value, read: now } : null;
    }
    return lease.login?.value ?? null;
  }
}

/** Whether the request authenticates with an API key instead of a subscription's token. */
export function byApiKey(headers: IncomingHttpHeaders): boolean {
  return (
    headers['x-api-key'] !== undefined || bearer(headers)?.startsWith(PLACEHOLDER['api-key'].prefix) === true
  );
}

function bearer({ authorization }: IncomingHttpHeaders): string | undefined {
  return /^bearer +(\S.*)$/i.exec(authorization ?? '')?.[1];
}
