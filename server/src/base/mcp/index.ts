/**
 * The MCP endpoint through which agents call the daemon's own tools.
 *
 * A run registers its tools and receives a token, the harness calls them under that token, and the run unregisters
 * at its end, which aborts pending calls; a client can also cancel a single call. A token reaches only the tools
 * registered with it. Secrets are masked in tool input and output (`redact.ts`), and a handler's exception becomes an
 * error result for the agent.
 */

import { randomBytes } from 'node:crypto';
import type { IncomingMessage, ServerResponse } from 'node:http';
import { fields } from '@norv/shared/json';
import { parseJsonBody, readText } from '#base/request-body.ts';
import { event, ProgressStream } from './progress.ts';
import type { Redact } from './redact.ts';
import { failure, type RegisterInfo, type Registration, type Reply, replyTo } from './rpc.ts';
import type { McpToolDef } from './tool.ts';

export { WAITS_FOR_PEOPLE } from './progress.ts';
export type { RegisterInfo } from './rpc.ts';

/** The maximal length of a tool's description, because the Claude CLI cuts longer ones. */
export const MAX_TOOL_DESCRIPTION = 2048;

/** The longest body, in UTF-16 code units. */
const BODY_MAX = 5_000_000;

/** The most messages in one batch. A short request can have a long reply, and all replies are held in memory. */
const BATCH_MAX = 50;

/**
 * The daemon's own MCP server. Each run registers its tools and reaches them under a token that nobody else knows,
 * so one endpoint serves all runs without sessions. Texts to and from the tools pass `redact`.
 */
export class McpEndpoint {
  /** Null if nothing is masked. */
  redact: Redact | null = null;
  readonly #registrations = new Map<string, Registration>();
  #stopped = false;

  /** Registers a run's tools under a new token. `signOut` removes them and aborts all calls that still wait. */
  register(tools: McpToolDef[], info: RegisterInfo = {}): { token: string; signOut(): void } {
    return this.registerLazy(() => tools, info);
  }

  /** Like `register`, but builds the tools at the run's first request. */
  registerLazy(build: () => McpToolDef[], info: RegisterInfo = {}): { token: string; signOut(): void } {
    const token = randomBytes(18).toString('base64url');
    const ended = new AbortController();
    let tools: McpToolDef[] | null = null;
    this.#registrations.set(token, {
      get tools() {
        tools ??= build();
        return tools;
      },
      info,
      ended,
      running: new Set(),
    });
    return {
      token,
      signOut: () => {
        this.#registrations.delete(token);
        if (!this.#stopped) ended.abort();
      },
    };
  }

  /**
   * Call this when the daemon stops. Calls that wait for a person are then not aborted, because that would close their
   * cards. The person can still decide after the next start.
   */
  stop(): void {
    this.#stopped = true;
  }

  async handle(request: IncomingMessage, response: ServerResponse, token: string): Promise<void> {
    const registration = this.#registrations.get(token);
    if (!registration) return unknownRun(response);
    if (request.method !== 'POST') return refuseMethod(request, response);

    let message: unknown;
    try {
      message = parseJsonBody(await readText(request, BODY_MAX));
    } catch {
      return answer(response, 400, failure(null, -32700, 'Parse error'));
    }
    if (registration.ended.signal.aborted) return unknownRun(response);
    if (Array.isArray(message) && message.length > BATCH_MAX) {
      return answer(response, 400, failure(null, -32600, `Höchstens ${BATCH_MAX} Nachrichten auf einmal`));
    }

    // The request closes as soon as its body has been read, so only the response shows that the harness has
    // disconnected.
    const gone = new AbortController();
    const leave = () => {
      if (!this.#stopped) gone.abort();
    };
    // Wait a moment, so that a signal that stops both the daemon and the harness is handled first.
    response.once('close', () => setImmediate(leave));
    if (response.destroyed) leave();
    const surroundings = { redact: this.redact, gone: gone.signal, isStopping: () => this.#stopped };

    if (Array.isArray(message)) {
      const replies = await Promise.all(message.map((each) => replyTo(each, registration, surroundings)));
      const answered = replies.filter((reply) => reply !== null);
      return answer(response, 200, answered.length ? answered : null);
    }

    const stream = progressOf(message, registration, request, response);
    const reply = await replyTo(message, registration, surroundings).finally(() => stream?.stop());
    if (!stream?.begun) answer(response, 200, reply);
    else if (!response.destroyed) response.end(reply ? event(toJson(reply)) : undefined);
  }
}

/** Creates the progress notifications for a tool call that may take long. */
function progressOf(
  message: unknown,
  { info }: Registration,
  request: IncomingMessage,
  response: ServerResponse,
): ProgressStream | null {
  const { method, params } = fields(message);
  const token = fields(fields(params)._meta).progressToken;
  if (!info.progress || method !== 'tools/call') return null;
  if (typeof token !== 'string' && typeof token !== 'number') return null;
  if (!request.headers.accept?.includes('text/event-stream')) return null;
  return new ProgressStream(response, token, info.progress);
}

function unknownRun(response: ServerResponse): void {
  answer(response, 404, failure(null, -32001, 'Lauf unbekannt oder beendet'));
}

/** Answers other methods than POST. There is no stream to open (GET) and no session to end (DELETE). */
function refuseMethod({ method }: IncomingMessage, response: ServerResponse): void {
  if (method === 'DELETE') response.writeHead(200).end();
  else response.writeHead(405, method === 'GET' ? { allow: 'POST' } : {}).end();
}

/** Sends the reply. The body is empty if there were only notifications and cancelled calls. */
function answer(response: ServerResponse, status: number, reply: Reply | Reply[] | null): void {
  if (response.destroyed) return;
  if (reply) response.writeHead(status, { 'content-type': 'application/json' }).end(toJson(reply));
  else response.writeHead(202).end();
}

/**
 * Replaces incomplete surrogate pairs in tool results. With one of them, the model's API would refuse the whole
 * conversation.
 */
function toJson(reply: Reply | Reply[]): string {
  return JSON.stringify(reply, (_name, value) => (typeof value === 'string' ? value.toWellFormed() : value));
}
