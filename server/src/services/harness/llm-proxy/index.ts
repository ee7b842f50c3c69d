/**
 * A proxy for the model requests of Claude in containers, so that the real login never enters a container.
 *
 * Each process gets a placeholder of its own. The proxy replaces it with the real login and forwards the request. The
 * placeholder becomes invalid when the process ends. A shell in the container can get at it, so the proxy counts what
 * the requests cost (`accounts.ts`).
 */

import type { IncomingMessage, ServerResponse } from 'node:http';
import { setTimeout as sleep } from 'node:timers/promises';
import { trimTrailing } from '@norv/shared/text';
import type { Execution } from '#runtime/adapter.ts';
import { BUDGET_OPTION } from '#runtime/claude/args.ts';
import type { TokenCounts } from '#runtime/prices.ts';
import { Accounts, type LlmBooks } from './accounts.ts';
import { forward, refuse, refuseSize } from './forward.ts';
import { byApiKey, type Lease, Leases, type LlmLeaseInfo, type Spending } from './leases.ts';
import { redactMessagesBody } from './mask.ts';
import { LLM_BODY_MAX_BYTES, LLM_ROUTE } from './route.ts';
import type { AnswerUsage } from './usage.ts';

export type { LlmBooks } from './accounts.ts';
export type { LlmLeaseInfo } from './leases.ts';

/**
 * Variables that are never passed into a container that uses the proxy: logins, and settings that make the command
 * line use another server or login.
 */
export const LLM_ENV_PATTERN = /^(ANTHROPIC_|CLAUDE_CODE_OAUTH|CLAUDE_CODE_API|CLAUDE_CODE_USE_)/;

const UPSTREAM = 'https://api.anthropic.com';

/** The only paths and methods that are forwarded. A container cannot use the login for anything else. */
const ALLOWED: Record<string, readonly string[]> = {
  '/v1/messages': ['POST'],
  '/v1/messages/count_tokens': ['POST'],
  '/api/hello': ['GET', 'HEAD'],
};

/** The number of failures per minute and address that are answered without a delay. */
const FREE_FAILURES = 10;
const FAILURE_WINDOW_MS = 60_000;
const SOURCES_MAX = 1000;
const LOGGED_PATHS_MAX = 100;

/** More requests at once would cost a lot before the first answer tells how much. */
const REQUESTS_AT_ONCE = 24;
/** The price of a request whose answer nobody waited for is estimated from its length, as if it came from the cache. */
const BYTES_PER_TOKEN = 4;
const UNKNOWN_MODEL = 'claude-';

export interface LlmProxyOptions {
  /** The address to which requests are forwarded; undefined for the model vendor's. */
  upstream?: () => string | undefined;
  now?: () => number;
  /** How long the model vendor may be silent. */
  idleMs?: number;
  /** The largest request, in bytes. */
  bodyMax?: number;
  /** The delay of each further refusal for an address with many failures. */
  failDelayMs?: number;
  /** Masks the vault values of a person and of the whole workforce in a text. */
  redact?: (text: string, userId: string | null) => string;
  /** Without it, nobody counts the costs. */
  books?: LlmBooks;
}

export class LlmProxy {
  readonly #upstream: () => string | undefined;
  readonly #now: () => number;
  readonly #idleMs: number;
  readonly #bodyMax: number;
  readonly #failDelayMs: number;
  readonly #redact: LlmProxyOptions['redact'];
  readonly #leases: Leases;
  readonly #books: LlmBooks | undefined;
  readonly #accounts: Accounts | undefined;
  /** The recent failures by IP address, the oldest window first. */
  readonly #failures = new Map<string, { since: number; count: number }>();
  readonly #loggedPaths = new Set<string>();

  constructor({
    upstream = () => undefined,
    now = Date.now,
    idleMs = 10 * 60_000,
    bodyMax = LLM_BODY_MAX_BYTES,
    failDelayMs = 1000,
    redact,
    books,
  }: LlmProxyOptions = {}) {
    this.#upstream = upstream;
    this.#now = now;
    this.#idleMs = idleMs;
    this.#bodyMax = bodyMax;
    this.#failDelayMs = failDelayMs;
    this.#redact = redact;
    this.#leases = new Leases(now);
    this.#books = books;
    this.#accounts = books && new Accounts(books);
  }

  /** The number of placeholders that are in use. */
  get active(): number {
    return this.#leases.size;
  }

  /**
   * Issues a placeholder for one process and returns it as environment variables. Call `release` when the process has
   * ended.
   */
  issue(info: LlmLeaseInfo, spending?: Spending): { env: Record<string, string>; release: () => void } {
    const { placeholder, variable } = this.#leases.add(info, spending);
    if (spending) this.#accounts?.begin(spending.account);
    let isReleased = false;
    const release = () => {
      if (spending && !isReleased) this.#accounts?.end(spending.account);
      isReleased = true;
      const lease = this.#leases.remove(placeholder);
      if (!lease?.requests) return;
      const agent = lease.agentId ? ` (${lease.agentId})` : '';
      console.log(
        `[norvd] Claude-Weiterleitung: ${lease.requests} Anfragen${agent}, Geheimnis zurückgenommen`,
      );
    };
    const baseUrl = trimTrailing(info.baseUrl, '/') + LLM_ROUTE;
    return { env: { ANTHROPIC_BASE_URL: baseUrl, [variable]: placeholder }, release };
  }

  /**
   * Returns the same execution, except that each Claude process gets a placeholder, which is valid until the process
   * ends.
   */
  wrap(execution: Execution, info: LlmLeaseInfo): Execution {
    const account = this.#accounts?.create(info.agentId);
    return {
      ...execution,
      serves(runId) {
        account?.runIds.push(runId);
        execution.serves?.(runId);
      },
      start: (bin, args, options) => {
        if (bin !== 'claude') return execution.start(bin, args, options);
        const { env, release } = this.issue(info, account && { account, capUsd: capOf(args) });
        try {
          const started = execution.start(bin, args, { ...options, env: { ...options.env, ...env } });
          started.on('close', release);
          started.on('error', release);
          return started;
        } catch (error) {
          release();
          throw error;
        }
      },
    };
  }

  /** Books what no run has reported. Call when the daemon stops. */
  stop(): void {
    this.#accounts?.stop();
  }

  /**
   * Handles a request below `LLM_ROUTE`. With `hidden`, requests without a valid placeholder get an empty 404, so that
   * strangers cannot detect the proxy.
   */
  async handle(
    request: IncomingMessage,
    response: ServerResponse,
    { hidden = false }: { hidden?: boolean } = {},
  ): Promise<void> {
    const lease = this.#leases.find(request.headers);
    if (!lease) return this.#refuseStranger(request, response, hidden);

    const { method = 'GET' } = request;
    const { pathname, search } = new URL(request.url ?? '/', 'http://norvd');
    const path = pathname.slice(LLM_ROUTE.length) || '/';
    if (!Object.hasOwn(ALLOWED, path) || !ALLOWED[path]?.includes(method)) {
      this.#logPath(`${method} ${path}`);
      return refuse(response, 404, 'Norvd: Dieser Pfad wird nicht an Anthropic weitergeleitet.');
    }
    if (Number(request.headers['content-length']) > this.#bodyMax) return refuseSize(request, response);

    const login = this.#leases.login(lease);
    if (!login) {
      const headers = { 'x-should-retry': 'false' };
      return refuse(response, 503, 'Norvd: Kein Claude-Login mehr hinterlegt.', { headers });
    }
    const isPaid = path === '/v1/messages' && this.#books !== undefined;
    if (isPaid && this.#isUsedUp(lease)) {
      const headers = { 'x-should-retry': 'false' };
      // People read the words for `max_budget`, which is how the command line names its own stop.
      return refuse(response, 400, 'Norvd: Rest der Kostengrenze erreicht (max_budget).', { headers });
    }
    if (isPaid && lease.underWay >= REQUESTS_AT_ONCE) {
      const options = { type: 'rate_limit_error', headers: { 'retry-after': '2' } };
      return refuse(response, 429, 'Norvd: Zu viele Anfragen gleichzeitig.', options);
    }
    lease.requests += 1;
    const call = isPaid ? this.#beginCall(response, lease) : undefined;

    const redact = this.#redact;
    const masks = redact !== undefined && method === 'POST';
    const body = masks ? await readBody(request, this.#bodyMax) : undefined;
    if (body === null) return refuseSize(request, response);
    if (call && body) call.bytes = body.length;
    if (response.destroyed) return;
    forward(request, response, {
      url: new URL(trimTrailing(this.#upstream() || UPSTREAM, '/') + path + search),
      login: lease.kind === 'oauth' ? { authorization: `Bearer ${login}` } : { 'x-api-key': login },
      body: body && redact ? masked(body, (text) => redact(text, lease.userId ?? null)) : undefined,
      bodyMax: this.#bodyMax,
      idleMs: this.#idleMs,
      onUsage: call?.onUsage,
    });
  }

  /** Whether the process has reached its own cap, or everybody together the month's limit. */
  #isUsedUp({ spending, spentUsd }: Lease): boolean {
    if (spending && spentUsd >= spending.capUsd) return true;
    return this.#accounts?.isLimitReached() === true;
  }

  /** Counts what one request costs, until its answer ends. Set `bytes` to the length of its body. */
  #beginCall(response: ServerResponse, lease: Lease) {
    const call = {
      bytes: 0,
      onUsage: ({ model, tokens }: AnswerUsage) => spend(model || UNKNOWN_MODEL, tokens),
    };
    let usd = 0;
    const spend = (model: string, tokens: TokenCounts) => {
      const now = this.#books?.prices.estimate(model, tokens) ?? 0;
      lease.spentUsd += now - usd;
      if (lease.spending) {
        lease.spending.account.spentUsd += now - usd;
        lease.spending.account.model = model;
      }
      usd = now;
    };
    const account = lease.spending?.account;
    lease.underWay += 1;
    if (account) this.#accounts?.begin(account);
    response.once('close', () => {
      lease.underWay -= 1;
      if (!response.headersSent) {
        spend(UNKNOWN_MODEL, { input: 0, cache: call.bytes / BYTES_PER_TOKEN, output: 0 });
      }
      if (account) this.#accounts?.end(account);
    });
    return call;
  }

  /**
   * Refuses a request without a valid placeholder. The error names the daemon as its sender and is no login error of the
   * vendor, for which the command line would ask for a new login.
   */
  async #refuseStranger(request: IncomingMessage, response: ServerResponse, hidden: boolean): Promise<void> {
    const failures = this.#countFailure(request.socket.remoteAddress ?? '?');
    if (failures > FREE_FAILURES) await sleep(this.#failDelayMs);
    if (response.destroyed) return;
    if (hidden) {
      response.writeHead(404).end();
      return;
    }
    // The command line would repeat a request with an API key for more than a minute after a 401.
    const status = byApiKey(request.headers) ? 403 : 401;
    const message =
      'Norvd: Das Geheimnis dieses Laufs ist ungültig oder abgelaufen (Lauf beendet oder Norvd neu gestartet).';
    refuse(response, status, message);
  }

  /** Counts a failure, and returns the number of this address within the last minute. */
  #countFailure(source: string): number {
    const now = this.#now();
    const isOver = ({ since }: { since: number }) => now - since >= FAILURE_WINDOW_MS;
    const known = this.#failures.get(source);
    if (known && !isOver(known)) {
      known.count += 1;
      return known.count;
    }
    // Adding the address again moves it to the end of the map.
    this.#failures.delete(source);
    this.#failures.set(source, { since: now, count: 1 });
    if (this.#failures.size > SOURCES_MAX) {
      for (const [other, old] of this.#failures) {
        // All further entries are newer. Reading them for each failure would slow the daemon down in an attack.
        if (!isOver(old)) break;
        this.#failures.delete(other);
      }
    }
    return 1;
  }

  #logPath(asked: string): void {
    const shown = asked.slice(0, 80).replace(/[^ -~]/g, '?');
    if (this.#loggedPaths.has(shown) || this.#loggedPaths.size >= LOGGED_PATHS_MAX) return;
    this.#loggedPaths.add(shown);
    console.log(`[norvd] Claude-Weiterleitung: Pfad nicht erlaubt (${shown})`);
  }
}

/** The cap in the command line's arguments; infinite without one. */
function capOf(args: readonly string[]): number {
  const at = args.indexOf(BUDGET_OPTION);
  return at < 0 ? Number.POSITIVE_INFINITY : Number(args[at + 1]);
}

/** Reads the whole body. Null if it is too large or the connection breaks. */
async function readBody(request: IncomingMessage, max: number): Promise<Buffer | null> {
  const pieces: Buffer[] = [];
  let size = 0;
  try {
    // Keep the connection open, because the refusal is sent on it.
    for await (const piece of request.iterator({ destroyOnReturn: false })) {
      size += piece.length;
      if (size > max) return null;
      pieces.push(piece);
    }
    return Buffer.concat(pieces);
  } catch {
    return null;
  }
}

/** Masks the body. If there is nothing to mask, returns the original bytes, which need not be valid text. */
function masked(body: Buffer, mask: (text: string) => string): Buffer {
  const text = body.toString('utf8');
  const clean = redactMessagesBody(text, mask);
  return clean === text ? body : Buffer.from(clean, 'utf8');
}
