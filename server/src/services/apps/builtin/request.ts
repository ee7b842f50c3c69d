/** Requests of the built-in tools to their provider. Tools use nothing else to reach it. */
import { errorText } from '@norv/shared/errors';
import { fields, parseJson } from '@norv/shared/json';
import { MASK } from '@norv/shared/mask';
import { cut } from '@norv/shared/text';
import { decodeText } from '#base/decode-text.ts';
import { discardBody } from '#base/http-client/response-body.ts';
import { isNotReached, McpError, NotReached, networkFailureReason } from '../client/errors.ts';
import type { McpTokenSource } from '../client/types.ts';
import { shorten } from './tool.ts';

/** A failure that the agent receives as a tool result. The connection still counts as healthy. */
export class ToolError extends Error {
  override readonly name = 'ToolError';
}

/** The provider refused the token, and also the renewed one. */
export class ApiAuthError extends Error {
  override readonly name = 'ApiAuthError';
  readonly status = 401;
}

export interface RequestOptions {
  method?: string;
  /** Empty and absent values are left out, and a list repeats its key. */
  query?: Record<string, string | number | boolean | string[] | null | undefined>;
  json?: unknown;
  /** A raw body, used only without `json`. */
  body?: string;
  contentType?: string;
  /** Reads the answer as text instead of JSON. */
  text?: boolean;
  /** With `text`, the length above which the answer is shortened. */
  maxChars?: number;
}

export interface ToolContext {
  signal: AbortSignal;
  /**
   * Resolves with the parsed answer, or with its text. Rejects with `ToolError`, `ApiAuthError`, the token source's own
   * failure or the signal's reason, and with `McpError` if the provider may have made a change nevertheless.
   */
  request(path: string, options?: RequestOptions): Promise<unknown>;
}

const API_MESSAGE_MAX = 300;
const UNEXPECTED_ANSWER_MAX = 120;
/** Shorter tokens are not masked, because they could be part of ordinary words. */
const MASKED_TOKEN_MIN_LENGTH = 8;

/** The context for one tool call, probe or account lookup. */
export function toolContext(
  server: { name: string; baseUrl(): string },
  tokenSource: McpTokenSource,
  signal: AbortSignal,
  httpClient: typeof fetch = fetch,
): ToolContext {
  const baseUrl = server.baseUrl();
  /** An earlier request of this call has changed something, so a failure no longer means that nothing has happened. */
  let hasChanged = false;

  async function attempt(url: URL, options: RequestOptions, renew: boolean) {
    const token = await tokenSource.token(renew).catch((error: unknown) => {
      throw hasChanged ? new McpError(errorText(error)) : error;
    });
    const maskToken = (text: string) =>
      token.length < MASKED_TOKEN_MIN_LENGTH ? text : text.replaceAll(token.trim(), MASK);
    try {
      signal.throwIfAborted();
      const response = await httpClient(url, { ...requestInit(options, token), signal });
      const { ok, status } = response;
      if (ok && options.method && options.method !== 'GET') hasChanged = true;
      if (ok) return { ok, status, text: decodeText(new Uint8Array(await response.arrayBuffer())) };
      if (status === 401 && !renew) {
        discardBody(response);
        return { ok, status, text: '' };
      }
      return { ok, status, text: maskToken(await response.text().catch(() => '')) };
    } catch (error) {
      signal.throwIfAborted();
      const message = `${server.name} nicht erreichbar: ${maskToken(networkFailureReason(error))}`;
      throw isNotReached(error) && !hasChanged ? new NotReached(message) : withoutAnswer(options, message);
    }
  }

  async function request(path: string, options: RequestOptions = {}): Promise<unknown> {
    const url = withQuery(baseUrl + path, options.query);
    const first = await attempt(url, options, false);
    const { ok, status, text } = first.status === 401 ? await attempt(url, options, true) : first;
    if (status === 401) {
      throw new ApiAuthError(`Zugang abgelehnt (${apiMessage(status, text)}) — Anmeldung prüfen.`);
    }
    if (status >= 500) throw withoutAnswer(options, apiMessage(status, text));
    if (!ok) throw new ToolError(apiMessage(status, text));
    if (options.text) return options.maxChars === undefined ? text : shorten(text, options.maxChars);
    const answer = text ? parseJson(text) : {};
    if (answer !== undefined) return answer;
    const unexpected = excerpt(text, UNEXPECTED_ANSWER_MAX);
    throw withoutAnswer(options, `${server.name}: unerwartete Antwort (${unexpected})`);
  }

  return { signal, request };
}

/** The provider may have sent a mail without saying so. A `ToolError` would tell the agent that it has failed. */
function withoutAnswer({ method = 'GET' }: RequestOptions, message: string): Error {
  return method === 'GET' ? new ToolError(message) : new McpError(message);
}

function withQuery(address: string, query: RequestOptions['query'] = {}): URL {
  const url = new URL(address);
  for (const [key, value] of Object.entries(query)) {
    if (value === undefined || value === null || value === '') continue;
    if (Array.isArray(value)) for (const item of value) url.searchParams.append(key, item);
    else url.searchParams.set(key, String(value));
  }
  return url;
}

function requestInit(options: RequestOptions, token: string): RequestInit {
  const { method = 'GET', json, body, contentType = 'text/plain; charset=UTF-8' } = options;
  const headers = { authorization: `Bearer ${token}`, accept: options.text ? '*/*' : 'application/json' };
  if (json !== undefined) {
    return {
      method,
      headers: { ...headers, 'content-type': 'application/json' },
      body: JSON.stringify(json),
    };
  }
  if (body !== undefined) return { method, headers: { ...headers, 'content-type': contentType }, body };
  return { method, headers };
}

function apiMessage(status: number, body: string): string {
  const { error, error_description } = fields(parseJson(body));
  const stated = fields(error).message ?? error_description ?? error;
  const message =
    stated && typeof stated !== 'object'
      ? cut(String(stated), API_MESSAGE_MAX)
      : excerpt(body, API_MESSAGE_MAX);
  return message ? `HTTP ${status}: ${message}` : `HTTP ${status}`;
}

function excerpt(text: string, max: number): string {
  return cut(text.replace(/\s+/g, ' '), max);
}
