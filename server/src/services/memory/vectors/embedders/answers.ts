/** Requests to embedding services, and the checks of their answers. */

import { errorText } from '@norv/shared/errors';
import { fields, parseJson } from '@norv/shared/json';
import { headText } from '#base/http-client/response-body.ts';
import { Unreachable } from '../embedder.ts';
import { normalizeVector } from '../quantize.ts';

/** Enough for a whole batch of the largest vectors. */
const ANSWER_MAX_BYTES = 64_000_000;
const ERROR_MAX_BYTES = 10_000;
const ERROR_MAX = 200;

export interface JsonRequest {
  url: string;
  body: unknown;
  headers?: Record<string, string>;
  signal?: AbortSignal;
  /** The message for a service that can't be reached. */
  unreachable: string;
}

/** Posts JSON. Throws `Unreachable` if there is no connection, and the abort if the caller has aborted. */
export async function post({ url, body, headers, signal, unreachable }: JsonRequest): Promise<Response> {
  try {
    return await fetch(url, {
      method: 'POST',
      headers: { 'content-type': 'application/json', ...headers },
      body: JSON.stringify(body),
      signal,
    });
  } catch (error) {
    throw signal?.aborted ? error : new Unreachable(unreachable, { cause: error });
  }
}

/** The answer's fields. A connection that breaks in the middle of the answer counts as unreachable. */
export async function answerFields(
  response: Response,
  { signal, unreachable }: Pick<JsonRequest, 'signal' | 'unreachable'>,
): Promise<Record<string, unknown>> {
  try {
    return fields(parseJson(await headText(response, ANSWER_MAX_BYTES)));
  } catch (error) {
    throw signal?.aborted ? error : new Unreachable(unreachable, { cause: error });
  }
}

/** The beginning of an error page. `clean` removes secrets before the text is cut. */
export async function errorBody(response: Response, clean = (text: string) => text): Promise<string> {
  const body = await headText(response, ERROR_MAX_BYTES).catch(errorText);
  return clean(body).slice(0, ERROR_MAX);
}

/** Checks that there is one vector of finite numbers per text, and brings them to length 1 and `dim` components. */
export function checkedVectors(
  vectors: unknown,
  { count, dim, service }: { count: number; dim: number; service: string },
): Float32Array[] {
  if (!Array.isArray(vectors) || vectors.length !== count || !vectors.every(isVector)) {
    throw new Error(`${service}: unerwartete Antwort`);
  }
  return vectors.map((vector) => normalizeVector(vector, dim));
}

function isVector(value: unknown): value is number[] {
  return Array.isArray(value) && value.length > 0 && value.every(Number.isFinite);
}
