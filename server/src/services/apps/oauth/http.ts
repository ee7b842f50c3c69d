/** Sends requests to a provider and reads its answers leniently: a field with a wrong type counts as missing. */
import { errorCode, errorText } from '@norv/shared/errors';
import { type Fields, fields, parseJson } from '@norv/shared/json';
import { headText } from '#base/http-client/response-body.ts';
import type { GuardedFetch } from '#base/net-guard/index.ts';
import { scrubHead } from '../access-values.ts';

/** The time limit of a request, including its body. */
export const TIME_MS = 15_000;
/** The time limit of requests that a person waits for although they may fail: account name and revocation. */
export const SHORT_TIME_MS = 5000;

export const FORM_TYPE = 'application/x-www-form-urlencoded';

const ANSWER_MAX_BYTES = 256 * 1024;
const PROVIDER_TEXT_MAX = 300;

export interface ProviderRequest {
  method?: 'POST';
  headers: Record<string, string>;
  body?: string;
}

export interface ProviderAnswer {
  ok: boolean;
  status: number;
  text: string;
}

/** Sends a request and reads the answer up to a size limit. Throws only when the network or the time limit fails it. */
export async function send(
  fetch: GuardedFetch,
  url: string,
  request: ProviderRequest,
  timeMs = TIME_MS,
): Promise<ProviderAnswer> {
  const response = await fetch(url, { ...request, signal: AbortSignal.timeout(timeMs) });
  return { ok: response.ok, status: response.status, text: await headText(response, ANSWER_MAX_BYTES) };
}

/** The low-level code of a network failure, or else its message. Node's `fetch` has the code in `cause`. */
export function causeOf(error: unknown): string {
  return errorCode(error) ?? errorCode(fields(error).cause) ?? providerText(errorText(error));
}

/** The fields of an answer in JSON or, as some providers send it, form-encoded. */
export function answerFields(text: string): Fields {
  const json = parseJson(text);
  return json === undefined ? Object.fromEntries(new URLSearchParams(text)) : fields(json);
}

export function nonEmptyText(value: unknown): string | null {
  return typeof value === 'string' && value.trim() ? value : null;
}

/** A positive number, also one that is written as text. */
export function positiveOf(value: unknown): number | null {
  const number = typeof value === 'string' ? Number(value) : value;
  return typeof number === 'number' && Number.isFinite(number) && number > 0 ? number : null;
}

/** Prepares a provider's text for a message: shortens it and masks `secrets`, which a provider may echo. */
export function providerText(text: string, secrets: readonly (string | null | undefined)[] = []): string {
  const known = secrets.flatMap((secret) => (secret ? [secret, formEncoded(secret)] : []));
  return scrubHead(text, known, PROVIDER_TEXT_MAX);
}

function formEncoded(value: string): string {
  return new URLSearchParams({ v: value }).toString().slice('v='.length);
}
