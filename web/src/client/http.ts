import type { Method } from '@norv/shared/api/index';
import { fields } from '@norv/shared/json';
import { fetchOnce } from './loading/early-answers.ts';

/** A request that the daemon, or a firewall on the way to it, has refused. The message is German. */
export class RequestError extends Error {
  override name = 'RequestError';
  /** The daemon's status. Missing if the refusal is not the daemon's: a firewall's 404 says nothing about a chat. */
  readonly status: number | undefined;
  /** The time of the daemon's clock, if it has refused a request as late. */
  readonly daemonTime: number;

  constructor(message: string, status?: number, daemonTime?: unknown) {
    super(message);
    this.status = status;
    this.daemonTime = Number(daemonTime ?? 0);
  }
}

/** Replaces the browser's own error message, which is English and differs between browsers. */
export const NO_ANSWER = 'Keine Antwort von norvd — versuch es noch einmal.';

/** The error for an input that never left, because the daemon did not answer the harmless question before it. */
export class NeverSent extends Error {
  constructor() {
    super(NO_ANSWER);
  }
}

/** The message for what a firewall refuses. It also has to fit on the chip of a file that was not uploaded. */
const BLOCKED = 'Unterwegs abgelehnt, etwa von einer Firewall.';

/** Dispatches `changed` each time that the daemon has answered a request other than GET. */
export const changeEvents = new EventTarget();

/**
 * Sends a request to the daemon that served this page. An answer without JSON counts as an empty object. The promise
 * rejects with a `RequestError` if the request is refused, and with `NO_ANSWER` if the daemon's answer is missing or
 * interrupted.
 */
export async function apiRequest<T>(
  method: Method,
  path: string,
  body?: object,
  signal: AbortSignal | null = null,
): Promise<T> {
  const { response, answer } = await ask(path, {
    method,
    signal,
    ...(body && { headers: { 'content-type': 'application/json' }, body: JSON.stringify(body) }),
  });
  if (method !== 'GET') changeEvents.dispatchEvent(new Event('changed'));
  // This browser is no longer paired. After the reload, the page shows the pairing screen.
  if (response.status === 401 && field(answer, 'pair')) location.reload();
  if (!response.ok) throw await refusal(response, answer);
  return answer as T;
}

/**
 * Returns the answer if it is a list, and throws otherwise. An answer that isn't JSON, for example from a proxy or a
 * sign-in page in between, has become an empty object.
 */
export function listOf<T>(answer: T[]): T[] {
  if (!Array.isArray(answer))
    throw new Error('Unter dieser Adresse antwortet gerade etwas anderes als Norvd.');
  return answer;
}

/**
 * Returns an answer that has data, and throws otherwise, because a sign-in page or firewall between browser and daemon
 * may answer successfully, too.
 */
export async function withData<T>(answer: T): Promise<T> {
  if (Object.keys(Object(answer)).length > 0) return answer;
  throw await answeredByOthers();
}

export interface UploadOptions {
  name: string;
  /** Whether the file is a voice memo. */
  voice?: boolean;
  /** The length of a voice memo. */
  durationMs?: number;
  signal?: AbortSignal;
}

/** Sends the raw bytes of one file. */
export async function upload<T>(path: string, file: Blob, options: UploadOptions): Promise<T> {
  const headers: Record<string, string> = {
    'content-type': file.type || 'application/octet-stream',
    'x-filename': encodeURIComponent(options.name.toWellFormed()),
  };
  if (options.voice) headers['x-voice-memo'] = '1';
  if (options.durationMs) headers['x-duration-ms'] = String(Math.round(options.durationMs));
  const signal = options.signal ?? null;
  const { response, answer } = await ask(path, { method: 'POST', headers, body: file, signal });
  if (!response.ok) throw await refusal(response, answer);
  return withData(answer as T);
}

/** How long a GET may wait for the beginning of its answer before its connection may be dead. */
const SILENT_MS = 10_000;
const silent = new Map<AbortController, number>();

/**
 * Ends the GET requests that have waited for long, as if their connections had broken. On dead ones they would wait for
 * minutes, and the browser has no others for new requests meanwhile.
 */
export function endSilentRequests(): void {
  for (const [stop, began] of silent) if (Date.now() - began > SILENT_MS) stop.abort();
}

async function load(path: string, request: RequestInit): Promise<Response> {
  const stop = new AbortController();
  silent.set(stop, Date.now());
  const signals = request.signal ? [request.signal, stop.signal] : [stop.signal];
  try {
    return await fetchOnce(path, { ...request, signal: AbortSignal.any(signals) });
  } finally {
    silent.delete(stop);
  }
}

async function ask(path: string, request: RequestInit): Promise<{ response: Response; answer: unknown }> {
  try {
    const response = await (request.method === 'GET' ? load : fetch)(path, request);
    return { response, answer: await readJson(response) };
  } catch (cause) {
    throw request.signal?.aborted ? cause : new Error(NO_ANSWER, { cause });
  }
}

async function readJson(response: Response): Promise<unknown> {
  // Rejects if the connection breaks here, because a partial answer must not count as an empty one.
  const text = await response.text();
  try {
    return JSON.parse(text);
  } catch {
    return {};
  }
}

/** The only status from 500 on with which a sign-in page answers, for example that of a WLAN. */
const SIGN_IN_STATUS = 511;
const SIGN_IN_MS = 4000;

async function refusal({ status }: Response, answer: unknown): Promise<Error> {
  const reason = field(answer, 'error') ?? null;
  // The daemon gives a reason whenever it refuses something.
  if (reason === null && (status < 500 || status === SIGN_IN_STATUS)) return answeredByOthers();
  return new RequestError(reason === null ? `HTTP ${status}` : String(reason), status, field(answer, 'now'));
}

/**
 * The error for an answer that is not the daemon's. A sign-in page answers all requests, so they have to wait. A virus
 * scanner or firewall refuses only this one, and would refuse it again each time.
 */
async function answeredByOthers(): Promise<Error> {
  const missing = await askDaemon(AbortSignal.timeout(SIGN_IN_MS)).catch((error: Error) => error);
  return missing ?? new RequestError(BLOCKED);
}

/** Resolves once the daemon has answered a request that changes nothing. Rejects with `NO_ANSWER`. */
export async function askDaemon(signal: AbortSignal): Promise<void> {
  const request = fetch('/api/version', { signal, cache: 'no-store' });
  const answer = await request.then((response) => response.json()).catch(() => null);
  // A sign-in page between browser and daemon answers, too, and would get the same upload again and again.
  if (!fields(answer).version) throw new Error(NO_ANSWER);
}

function field(answer: unknown, name: string): unknown {
  return typeof answer === 'object' && answer !== null ? Reflect.get(answer, name) : undefined;
}
