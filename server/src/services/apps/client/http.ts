/*
 * Carries JSON-RPC messages to a remote tool server and turns each outcome into a result or an
 * error. A request passes through `#send`, which obtains the token and builds the headers, and
 * then through `#readMessage` or, for a bad status, `#statusError`. The session id and the
 * protocol version from earlier answers are shared state that later headers repeat, so
 * `initialize` has to come first. Tokens are remembered as well, because error texts are scrubbed
 * of them.
 */
import { fields } from '@norv/shared/json';
import { discardBody, headText } from '#base/http-client/response-body.ts';
import { scrubHead } from '../access-values.ts';
import { limitedText, parseBody } from './body.ts';
import { withDeadline } from './deadline.ts';
import {
  abortedError,
  ConnectionLost,
  isNotReached,
  McpError,
  NotReached,
  networkFailureReason,
  SessionForgotten,
  timeoutError,
} from './errors.ts';
import { SSE_EVENT_MAX, sseResponse } from './event-stream.ts';
import { readResponse } from './messages.ts';
import type { HttpTarget, RequestLimits, Transport } from './types.ts';

const SESSION_END_MS = 3000;
/**
 * `#statusError` searches this much of the body for the word "session", but quotes at most 300
 * characters of it.
 */
const ERROR_BODY_MAX_BYTES = 64 * 1024;
const ERROR_TEXT_MAX = 300;

/** Streamable HTTP: one POST per message, which the server answers with a JSON body or an event stream. */
export class HttpTransport implements Transport {
  open = true;
  readonly #target: HttpTarget;
  readonly #notifyTimeoutMs: number;
  /**
   * Keeps the old token after a renewal too, so that a late error which quotes it is still
   * scrubbed.
   */
  readonly #sentTokens = new Set<string>();
  #lastId = 0;
  #sessionId: string | undefined;
  #protocolVersion: string | undefined;

  constructor(target: HttpTarget, notifyTimeoutMs: number) {
    this.#target = target;
    this.#notifyTimeoutMs = notifyTimeoutMs;
  }

  request(method: string, params: Record<string, unknown>, limits: RequestLimits): Promise<unknown> {
    const id = ++this.#lastId;
    const errors = { timeout: () => timeoutError(limits.timeoutMs, method), abort: abortedError };
    return withDeadline(limits, errors, async (signal) => {
      // Built once, so a retry after a 401 carries the same id.
      const body = JSON.stringify({ jsonrpc: '2.0', id, method, params });
      // A parallel request may drop the session meanwhile, and this one must still report it as expired.
      const hadSession = this.#sessionId !== undefined;
      let response = await this.#send('POST', body, signal);
      // Without a token source, a 401 goes straight to `#statusError`. With one, a second 401 ends
      // there as well.
      if (response.status === 401 && this.#target.auth) {
        discardBody(response);
        response = await this.#send('POST', body, signal, true);
      }
      // A missing or empty header keeps the current id. This precedes the status check, so that
      // `#statusError` has the last word when it clears the id.
      this.#sessionId = response.headers.get('mcp-session-id') || this.#sessionId;
      if (!response.ok) throw await this.#statusError(response, hadSession && method !== 'initialize');

      const result = readResponse(await this.#readMessage(response, id, limits.maxBytes), this.known());
      if (method === 'initialize') {
        const { protocolVersion } = fields(result);
        if (typeof protocolVersion === 'string') this.#protocolVersion = protocolVersion;
      }
      return result;
    });
  }

  /**
   * Sends a notification and ignores its answer and any failure. Only the time limit counts, so that a server which
   * never answers cannot block connecting.
   */
  notify(method: string, params?: Record<string, unknown>): Promise<void> {
    const timeoutMs = this.#notifyTimeoutMs;
    const timeout = () =>
      new McpError(`Server antwortet nicht (${method}, ${Math.round(timeoutMs / 1000)} s)`);
    // Both handlers sit inside the deadline: a failed send resolves, while the timeout error still
    // reaches the caller.
    return withDeadline({ timeoutMs }, { timeout }, (signal) =>
      this.#send('POST', JSON.stringify({ jsonrpc: '2.0', method, params }), signal).then(
        discardBody,
        () => {},
      ),
    );
  }

  /** Ends the session, if there is one. Requests in flight are left to finish. */
  async close(): Promise<void> {
    // Set before anything is awaited, so that a caller who checks `open` meanwhile no longer picks
    // this transport.
    this.open = false;
    if (!this.#sessionId) return;
    await withDeadline({ timeoutMs: SESSION_END_MS }, { timeout: abortedError }, (signal) =>
      this.#send('DELETE', undefined, signal),
    ).then(discardBody, () => {});
  }

  known(): string[] {
    return [...(this.#target.secrets ?? []), ...this.#sentTokens];
  }

  /** Asks for the token each time, so a renewed one takes effect within the session. */
  async #send(
    method: 'POST' | 'DELETE',
    body: string | undefined,
    signal: AbortSignal,
    renew = false,
  ): Promise<Response> {
    // Stays outside the `try`, so that an error of the token source is not reported as an
    // unreachable server.
    const token = await this.#target.auth?.token(renew);
    if (token !== undefined) this.#sentTokens.add(token);
    // Obtaining the token may outlast the deadline. In that case nothing is sent, and the abort
    // reason is not turned into a connection error.
    signal.throwIfAborted();
    const request = this.#target.fetch ?? fetch;
    try {
      return await request(this.#target.url, { method, headers: this.#headers(token), body, signal });
    } catch (error) {
      throw this.#unreachableError(error);
    }
  }

  #headers(token: string | undefined): Headers {
    const headers = new Headers({
      'content-type': 'application/json',
      accept: 'application/json, text/event-stream',
    });
    // `set` replaces regardless of case, so the target may override the two defaults above, but
    // not the token, session or version that are set below.
    for (const [name, value] of Object.entries(this.#target.headers)) headers.set(name, value);
    if (token !== undefined) headers.set('authorization', `Bearer ${token}`);
    if (this.#sessionId) headers.set('mcp-session-id', this.#sessionId);
    if (this.#protocolVersion) headers.set('mcp-protocol-version', this.#protocolVersion);
    return headers;
  }

  async #readMessage(response: Response, id: number, maxBytes: number | undefined): Promise<unknown> {
    try {
      if (response.headers.get('content-type')?.toLowerCase().includes('text/event-stream')) {
        return await sseResponse(response, id, maxBytes);
      }
      return parseBody(await limitedText(response, maxBytes ?? SSE_EVENT_MAX));
    } catch (error) {
      // Errors that already have a message pass unchanged; a connection that breaks while the body
      // is read becomes an unreachable server.
      throw error instanceof McpError ? error : this.#unreachableError(error);
    }
  }

  async #statusError(response: Response, inSession: boolean): Promise<McpError> {
    const { status } = response;
    // A body that cannot be read counts as empty, so the status is still reported.
    const body = await headText(response, ERROR_BODY_MAX_BYTES).catch(() => '');
    // Servers built after the protocol's own example answer an unknown session with 400 instead of 404.
    if (inSession && (status === 404 || (status === 400 && /session/i.test(body)))) {
      // Later requests then omit the session header, and `close` sends no DELETE. The error has
      // the code 404 even if the server answered 400.
      this.#sessionId = undefined;
      return new SessionForgotten('Sitzung beim Server abgelaufen', 404);
    }
    const text = scrubHead(body, this.known(), ERROR_TEXT_MAX).trim();
    if (status !== 401 && status !== 403) return new McpError(`HTTP ${status}${text && `: ${text}`}`, status);
    const advice = this.#target.auth ? 'Anmeldung prüfen' : 'Token prüfen';
    return new McpError(`Zugang abgelehnt (HTTP ${status}) — ${advice}.${text && ` ${text}`}`, status);
  }

  /**
   * Header values are scrubbed too, because `#headers` runs inside the `try` of `#send` and may
   * fail on one of them.
   */
  #unreachableError(error: unknown): McpError {
    // `Headers` quotes an invalid value in its error, without the white space around it.
    const values = [...this.known(), ...Object.values(this.#target.headers)].map((value) => value.trim());
    const message = `Server nicht erreichbar: ${scrubHead(networkFailureReason(error), values)}`;
    return isNotReached(error) ? new NotReached(message) : new ConnectionLost(message);
  }
}
