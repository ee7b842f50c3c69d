/**
 * The daemon's client for tool servers that speak the Model Context Protocol. It initialises once, lists tools and
 * calls them, over HTTP, over the standard streams of a local program, or within the daemon for built-in servers.
 *
 * Every request has a time limit and every answer a size limit. A failure is an `McpError` with a German message
 * that holds no access value; only the errors of a token source pass through unchanged. No call is ever repeated,
 * except once after a 401 with a renewed token. This folder knows neither engine, store nor vault.
 *
 * Keep in mind:
 * - A client whose HTTP session has expired must be closed; one whose local server has died starts it again by itself.
 * - A local server gets only a few of the daemon's variables and its own process group, which `close()` ends as a
 *   whole.
 * - Tests use `test/fakes/services/tool-server.ts` as a remote server and `test/fakes/services/google.ts` as the
 *   provider.
 */

import { fields } from '@norv/shared/json';
import { maskResult } from '#base/masking.ts';
import type { McpResult } from '#base/mcp/tool.ts';
import { knownValuesMask, scrubHead } from '../access-values.ts';
import { abortedError, McpError } from './errors.ts';
import { HttpTransport } from './http.ts';
import { InternalTransport } from './internal.ts';
import { PROTOCOL, readCallResult, readTools } from './messages.ts';
import { StdioTransport } from './stdio.ts';
import type { ClientTarget, McpTool, Transport } from './types.ts';

export { ConnectionLost, SessionForgotten } from './errors.ts';
export type { ClientTarget, McpTokenSource, McpTool } from './types.ts';

const CLIENT_INFO = { name: 'norv-gateway', version: '0.8.0' };
const NOTIFY_TIMEOUT_MS = 10_000;
/** A local server that is started through a package runner may first have to fetch its package. */
const INITIALIZE_TIMEOUT_MS = { stdio: 120_000, http: 45_000, internal: 45_000 };
const MAX_TOOL_PAGES = 50;
/** Tools are classified and stored in one synchronous step, which blocks the event loop, so their number is limited. */
const MAX_TOOLS = 5000;
/** Shorter access values are ignored by `leaks`, because they occur in harmless text by chance. */
const LEAK_MIN_LENGTH = 8;

export class McpClient {
  /** When the client was last used, in milliseconds since the epoch. The pool closes idle clients by it. */
  last = Date.now();
  readonly #target: ClientTarget;
  readonly #timeoutMs: number;
  #connection: { transport: Transport; initialized: Promise<void> } | undefined;

  constructor(target: ClientTarget, timeoutMs = 60_000) {
    this.#target = target;
    this.#timeoutMs = timeoutMs;
  }

  get open(): boolean {
    return this.#connection?.transport.open ?? false;
  }

  /** Opens the transport and initialises it, unless that is done already. Concurrent callers share one attempt. */
  async connect(): Promise<void> {
    await this.#connectedTransport();
  }

  /** Lists the server's tools, from at most 50 pages. Fails if there are more than 5,000. */
  async tools(): Promise<McpTool[]> {
    const transport = await this.#connectedTransport();
    let tools: McpTool[] = [];
    let pageCount = 0;
    let cursor: unknown;
    do {
      const params = cursor ? { cursor } : {};
      const page = fields(await transport.request('tools/list', params, { timeoutMs: this.#timeoutMs }));
      tools = tools.concat(readTools(page.tools));
      if (tools.length > MAX_TOOLS) throw new McpError(`Zu viele Werkzeuge (über ${MAX_TOOLS})`);
      cursor = page.nextCursor;
    } while (cursor && ++pageCount < MAX_TOOL_PAGES);
    this.last = Date.now();
    return tools;
  }

  /**
   * Calls a tool. Connecting is shared with other callers, so it ignores `signal` and `timeoutMs`; but a call whose
   * signal has fired by then is not sent. An answer of more than `maxBytes` fails.
   */
  async invoke(
    name: string,
    args: Record<string, unknown> = {},
    signal?: AbortSignal,
    timeoutMs = this.#timeoutMs,
    maxBytes?: number,
  ): Promise<McpResult> {
    if (signal?.aborted) throw abortedError();
    const transport = await this.#connectedTransport();
    this.last = Date.now();
    if (signal?.aborted) throw abortedError();
    try {
      const limits = { signal, timeoutMs, maxBytes };
      const result = readCallResult(await transport.request('tools/call', { name, arguments: args }, limits));
      // Most servers report a failure as a result, and may quote their access values in it.
      return result.isError ? (maskResult(result, knownValuesMask(transport.known())) as McpResult) : result;
    } finally {
      this.last = Date.now();
    }
  }

  /** Never rejects. A local server gets SIGTERM before this returns its promise. The next call connects afresh. */
  async close(): Promise<void> {
    const transport = this.#connection?.transport;
    this.#connection = undefined;
    await transport?.close();
  }

  /** The head of the text without this connection's access values, cut to `max` characters. */
  clean(text: string, max?: number): string {
    return scrubHead(text, this.#known(), max);
  }

  /** Whether the text contains one of this connection's access values. Such an answer must not be stored. */
  leaks(text: string): boolean {
    return this.#known().some((value) => value.length >= LEAK_MIN_LENGTH && text.includes(value));
  }

  #known(): string[] {
    if (this.#connection) return this.#connection.transport.known();
    return this.#target.transport === 'internal' ? [] : (this.#target.secrets ?? []);
  }

  async #connectedTransport(): Promise<Transport> {
    if (!this.#connection?.transport.open) {
      const transport = this.#createTransport();
      this.#connection = { transport, initialized: this.#initialize(transport) };
    }
    const { transport, initialized } = this.#connection;
    await initialized;
    return transport;
  }

  #createTransport(): Transport {
    switch (this.#target.transport) {
      case 'http':
        return new HttpTransport(this.#target, Math.min(NOTIFY_TIMEOUT_MS, this.#timeoutMs));
      case 'stdio':
        return new StdioTransport(this.#target);
      case 'internal':
        return new InternalTransport(this.#target);
    }
  }

  async #initialize(transport: Transport): Promise<void> {
    const params = { protocolVersion: PROTOCOL, capabilities: {}, clientInfo: CLIENT_INFO };
    const timeoutMs = Math.min(this.#timeoutMs, INITIALIZE_TIMEOUT_MS[this.#target.transport]);
    try {
      await transport.request('initialize', params, { timeoutMs });
      await transport.notify('notifications/initialized');
      // The client was closed meanwhile. Closing again below ends a session that has only just begun.
      if (this.#connection?.transport !== transport) throw new McpError('geschlossen');
    } catch (error) {
      if (this.#connection?.transport === transport) this.#connection = undefined;
      await transport.close();
      throw error;
    }
  }
}
