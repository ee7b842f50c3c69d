import { readFileSync } from 'node:fs';
import { join } from 'node:path';
import { setTimeout as pause } from 'node:timers/promises';
import type { Caller, Method } from '@norv/shared/api/index';
import { readArgs } from '@norv/shared/api/path';
import { errorCode } from '@norv/shared/errors';
import { fields, parseJson } from '@norv/shared/json';
import { trimTrailing } from '@norv/shared/text';
import { hostAndPort, type Installation, reachableHost } from '#services/installation/record.ts';
import { exchange } from './http.ts';
import { CliError } from './output.ts';

const TIMEOUT_MS = 30_000;
const HEALTH_MS = 2000;
const POLL_MS = 500;

/**
 * The API of the running daemon on this machine. The daemon accepts a request as the owner's if it contains the token
 * from the file `cli.token`. Each start of the daemon writes a new token, so the file is read for every request.
 */
export class Api {
  /** The daemon's address without a trailing slash. */
  readonly base: string;
  readonly get = this.#caller('GET');
  readonly post = this.#caller('POST');
  readonly delete = this.#caller('DELETE');
  readonly #dataDir: string;
  readonly #timeoutMs: number;

  constructor(
    { env, port, dataDir }: Pick<Installation, 'env' | 'port' | 'dataDir'>,
    timeoutMs: number = TIMEOUT_MS,
  ) {
    const { NORV_URL } = process.env;
    this.base = NORV_URL
      ? trimTrailing(NORV_URL, '/')
      : `http://${hostAndPort(reachableHost(env.NORV_HOST), port)}`;
    this.#dataDir = dataDir;
    this.#timeoutMs = timeoutMs;
  }

  /** Whether the daemon answers. Never throws. */
  async isRunning(): Promise<boolean> {
    try {
      const { status } = await exchange(`${this.base}/api/health`, { timeoutMs: HEALTH_MS });
      return status >= 200 && status < 300;
    } catch {
      return false;
    }
  }

  /** Waits until the daemon answers, for at most `limitMs`. Returns whether it does. */
  async waitUntilRunning(limitMs: number): Promise<boolean> {
    for (const limit = Date.now() + limitMs; !(await this.isRunning()); await pause(POLL_MS)) {
      if (Date.now() > limit) return false;
    }
    return true;
  }

  #caller<M extends Method>(method: M): Caller<M> {
    return (path, ...args) => {
      const { address, body } = readArgs(method, path, args);
      return this.#request(method, address, body);
    };
  }

  /**
   * Sends a request and returns the answer's JSON, or undefined if the answer is empty. Every failure is a `CliError`
   * that tells the person what to do.
   */
  async #request<T>(method: Method, path: string, body?: object): Promise<T> {
    const token = this.#readToken();
    const answer = await exchange(`${this.base}${path}`, {
      method,
      timeoutMs: this.#timeoutMs,
      headers: {
        accept: 'application/json',
        ...(token ? { 'x-norv-cli': token } : {}),
        ...(body === undefined ? {} : { 'content-type': 'application/json' }),
      },
      ...(body === undefined ? {} : { body: JSON.stringify(body) }),
    }).catch(() => {
      throw new CliError(
        `norvd antwortet nicht unter ${this.base}. Läuft der Dienst? (norvd start · norvd logs)`,
        'D201',
      );
    });

    const { status } = answer;
    const parsed = parseJson(answer.body);
    if (status === 401) {
      const reason = token
        ? 'cli.token passt nicht — norvd neu gestartet?'
        : `kein cli.token in ${this.#dataDir}`;
      throw new CliError(`norvd lehnt die CLI ab (${reason}).`, 'D202');
    }
    if (status < 200 || status > 299) {
      const { error } = fields(parsed);
      throw new CliError(typeof error === 'string' && error ? error : `HTTP ${status}`);
    }
    return parsed as T;
  }

  #readToken(): string | null {
    const file = join(this.#dataDir, 'cli.token');
    try {
      return readFileSync(file, 'utf8').trim() || null;
    } catch (error) {
      const code = errorCode(error);
      if (code !== 'EACCES' && code !== 'EPERM') return null;
      throw new CliError(`Keine Berechtigung für ${file} — mit sudo ausführen.`);
    }
  }
}
