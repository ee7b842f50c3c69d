/**
 * A proxy for the model requests of Claude in containers, so that the real login never enters a container.
 *
 * Each process gets a placeholder of its own. The proxy replaces it with the real login and forwards the request. The
 * placeholder becomes invalid when the process ends.
 */

import type { IncomingMessage, ServerResponse } from 'node:http';
import { setTimeout as sleep } from 'node:timers/promises';
import { trimTrailing } from '@norv/shared/text';
import type { Execution } from '#runtime/adapter.ts';
import { forward, refuse, refuseSize } from './forward.ts';
import { byApiKey, Leases, type LlmLeaseInfo } from './leases.ts';
import { redactMessagesBody } from './mask.ts';
import { LLM_BODY_MAX_BYTES, LLM_ROUTE } from './route.ts';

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
}

export class LlmProxy {
  readonly #upstream: () => string | undefined;
  readonly #now: () => number;
  readonly #idleMs: number;
  readonly #bodyMax: number;
  readonly #failDelayMs: number;
  readonly #redact: LlmProxyOptions['redact'];
  readonly #leases: Leases;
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
  }: LlmProxyOptions = {}) {
    this.#upstream = upstream;
    this.#now = now;
    this.#idleMs = idleMs;
    this.#bodyMax = bodyMax;
    this.#failDelayMs = failDelayMs;
    this.#redact = redact;
    this.#leases = new Leases(now);
  }

  /** The number of placeholders that are in use. */
  get active(): number {
    return this.#leases.size;
  }

  /**
   * Issues a placeholder for one process and returns it as environment variables. Call `release` when the process has
   * ended.
   */
  issue(info: LlmLeaseInfo): { env: Record<string, string>; release: () => void } {
    const { placeholder, variable } = this.#leases.add(info);
    const release = () => {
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
    return {
      ...execution,
      start: (bin, args, options) => {
        if (bin !== 'claude') return execution.start(bin, args, options);
        const { env, release } = this.issue(info);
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
    lease.requests += 1;

    const redact = this.#redact;
    const masks = redact !== undefined && method === 'POST';
    const body = masks ? await readBody(request, this.#bodyMax) : undefined;
    if (body === null) return refuseSize(request, response);
    if (response.destroyed) return;
    forward(request, response, {
      url: new URL(trimTrailing(this.#upstream() || UPSTREAM, '/') + path + search),
      login: lease.kind === 'oauth' ? { authorization: `Bearer ${login}` } : { 'x-api-key': login },
      body: body && redact ? masked(body, (text) => redact(text, lease.userId ?? null)) : undefined,
      bodyMax: this.#bodyMax,
      idleMs: this.#idleMs,
    });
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
