/**
 * The requests to the owner's bucket. None follows a redirect, so a signed request and its content never reach an
 * address that the owner did not enter. Nothing is retried here.
 */

import type { PublicLinksConfig } from '@norv/shared/public-links';
import { discardBody } from '#base/http-client/response-body.ts';
import { blockedUrl } from '#base/net-guard/lookup.ts';
import { sha256Hex } from '#base/sha256.ts';
import { failureText, S3Error, s3Error } from './errors.ts';
import { EMPTY_SHA256, presignQuery, type S3Credentials, s3Url, signHeaders } from './sign.ts';

/** A bucket with its credentials. The endpoint is normalised. */
export interface S3Target {
  config: Pick<PublicLinksConfig, 'endpoint' | 'bucket' | 'pathStyle'>;
  credentials: S3Credentials;
}

const PUT_TIMEOUT_MS = 120_000;
const CALL_TIMEOUT_MS = 20_000;

export function objectUrl(target: S3Target, key: string): string {
  const { protocol, host, path } = addressOf(target, key);
  return s3Url(protocol, host, path);
}

/**
 * Creates an address under which anybody can fetch the object for some seconds. `query` sets headers of the response.
 */
export function signedUrl(
  target: S3Target,
  key: string,
  seconds: number,
  query: Record<string, string>,
  now = Date.now(),
): { url: string; signature: string } {
  const { protocol, host, path } = addressOf(target, key);
  const signed = presignQuery({ method: 'GET', host, path, query }, target.credentials, seconds, now);
  return { url: s3Url(protocol, host, path, signed), signature: signed['X-Amz-Signature'] ?? '' };
}

export async function put(target: S3Target, key: string, bytes: Uint8Array, type: string): Promise<void> {
  const answer = await send(target, key, 'PUT', { bytes, type });
  if (!answer.ok) throw await s3Error(answer);
  discardBody(answer);
}

/** Deletes an object. A missing one counts as deleted. */
export async function remove(target: S3Target, key: string): Promise<void> {
  const answer = await send(target, key, 'DELETE');
  if (!answer.ok && answer.status !== 404) throw await s3Error(answer);
  discardBody(answer);
}

/**
 * Sends a request. Throws an `S3Error` if there is no response. The time limit includes reading the response's body.
 */
export async function s3Fetch(
  url: string,
  request: RequestInit = {},
  limit = CALL_TIMEOUT_MS,
): Promise<Response> {
  try {
    return await fetch(url, { ...request, redirect: 'manual', signal: AbortSignal.timeout(limit) });
  } catch (error) {
    throw new S3Error(0, '', failureText(error));
  }
}

/** Whether services on the internet cannot reach the endpoint. */
export function privateEndpoint(endpoint: string): Promise<boolean> {
  return blockedUrl(endpoint, new Map());
}

function send(
  target: S3Target,
  key: string,
  method: string,
  body?: { bytes: Uint8Array; type: string },
): Promise<Response> {
  const { host, path } = addressOf(target, key);
  const { host: _, ...headers } = signHeaders(
    { method, host, path, headers: body && { 'content-type': body.type } },
    target.credentials,
    body ? sha256Hex(body.bytes) : EMPTY_SHA256,
    Date.now(),
  );
  const request = { method, headers, body: body?.bytes as Uint8Array<ArrayBuffer> | undefined };
  return s3Fetch(objectUrl(target, key), request, body ? PUT_TIMEOUT_MS : CALL_TIMEOUT_MS);
}

function addressOf({ config: { endpoint, bucket, pathStyle } }: S3Target, key: string) {
  const [protocol = '', host = ''] = endpoint.split('//');
  return pathStyle
    ? { protocol, host, path: `/${bucket}/${key}` }
    : { protocol, host: `${bucket}.${host}`, path: `/${key}` };
}
