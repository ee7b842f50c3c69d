/**
 * AWS Signature Version 4 for the service `s3`: as headers of a request, and as the query of a presigned address. All
 * functions are pure. Times are milliseconds since the epoch.
 */

import { createHmac } from 'node:crypto';
import { sha256Hex } from '#base/sha256.ts';

export interface S3Credentials {
  accessKeyId: string;
  secret: string;
  region: string;
}

export interface S3Request {
  method: string;
  /** The value of the Host header: with the port, unless it is the scheme's default. */
  host: string;
  /** Begins with a slash and is not encoded. */
  path: string;
  /** Not encoded. */
  query?: Record<string, string>;
  headers?: Record<string, string>;
}

const ALGORITHM = 'AWS4-HMAC-SHA256';
const SERVICE = 's3';
const SCOPE_END = 'aws4_request';
/** Used in place of the body's hash in presigned addresses. */
const UNSIGNED_PAYLOAD = 'UNSIGNED-PAYLOAD';

export const EMPTY_SHA256 = sha256Hex('');

/** Encodes everything except letters, digits and `-_.~`, so it is stricter than `encodeURIComponent`. */
export function uriEncode(text: string): string {
  return encodeURIComponent(text.toWellFormed()).replace(
    /[!'()*]/g,
    (character) => `%${character.charCodeAt(0).toString(16).toUpperCase()}`,
  );
}

export function uriEncodePath(path: string): string {
  return path.split('/').map(uriEncode).join('/');
}

/** The UTC time as `20130524T000000Z`. */
export function amzDate(ms: number): string {
  return `${new Date(ms).toISOString().slice(0, 19).replace(/[-:]/g, '')}Z`;
}

export function stringToSign(
  { method, path, query = {}, headers = {} }: S3Request,
  payloadHash: string,
  date: string,
  region: string,
): { canonicalRequest: string; signedHeaders: string; stringToSign: string } {
  const canonicalHeaders = Object.entries(headers)
    .map(([name, value]) => [name.toLowerCase(), String(value).trim().replace(/\s+/g, ' ')] as const)
    .sort(byName);
  const signedHeaders = canonicalHeaders.map(([name]) => name).join(';');
  const canonicalRequest = [
    method.toUpperCase(),
    uriEncodePath(path),
    canonicalQuery(query),
    canonicalHeaders.map(([name, value]) => `${name}:${value}\n`).join(''),
    signedHeaders,
    payloadHash,
  ].join('\n');
  const text = [ALGORITHM, date, scopeOf(date, region), sha256Hex(canonicalRequest)].join('\n');
  return { canonicalRequest, signedHeaders, stringToSign: text };
}

/** All headers of the signed request. An HTTP client that writes `host` itself must send exactly that host. */
export function signHeaders(
  request: S3Request,
  credentials: S3Credentials,
  payloadHash: string,
  now: number,
): Record<string, string> {
  const date = amzDate(now);
  const headers = {
    ...request.headers,
    host: request.host,
    'x-amz-date': date,
    'x-amz-content-sha256': payloadHash,
  };
  const signed = stringToSign({ ...request, headers }, payloadHash, date, credentials.region);
  const authorization = [
    `${ALGORITHM} Credential=${credentials.accessKeyId}/${scopeOf(date, credentials.region)}`,
    `SignedHeaders=${signed.signedHeaders}`,
    `Signature=${signatureOf(signed.stringToSign, credentials, date)}`,
  ].join(', ');
  return { ...headers, authorization };
}

/** The whole query of a presigned address: the request's own parameters, which are signed too, and the signature. */
export function presignQuery(
  request: S3Request,
  credentials: S3Credentials,
  expiresSec: number,
  now: number,
): Record<string, string> {
  const date = amzDate(now);
  const query = {
    ...request.query,
    'X-Amz-Algorithm': ALGORITHM,
    'X-Amz-Credential': `${credentials.accessKeyId}/${scopeOf(date, credentials.region)}`,
    'X-Amz-Date': date,
    'X-Amz-Expires': String(expiresSec),
    'X-Amz-SignedHeaders': 'host',
  };
  const signed = stringToSign(
    { ...request, query, headers: { host: request.host } },
    UNSIGNED_PAYLOAD,
    date,
    credentials.region,
  );
  return { ...query, 'X-Amz-Signature': signatureOf(signed.stringToSign, credentials, date) };
}

/** The address of an object, with the query encoded and ordered as it was signed. `protocol` ends in a colon. */
export function s3Url(
  protocol: string,
  host: string,
  path: string,
  query: Record<string, string> = {},
): string {
  const search = canonicalQuery(query);
  return `${protocol}//${host}${uriEncodePath(path)}${search && `?${search}`}`;
}

function canonicalQuery(query: Record<string, string>): string {
  return Object.entries(query)
    .map(([name, value]) => [uriEncode(name), uriEncode(value)] as const)
    .sort(byName)
    .map(([name, value]) => `${name}=${value}`)
    .join('&');
}

/** Compares by character codes, as the signature requires, and not by a language's rules. */
function byName([one]: readonly [string, string], [other]: readonly [string, string]): number {
  if (one === other) return 0;
  return one < other ? -1 : 1;
}

function scopeOf(date: string, region: string): string {
  return [date.slice(0, 8), region, SERVICE, SCOPE_END].join('/');
}

function signatureOf(text: string, { secret, region }: S3Credentials, date: string): string {
  const hmac = (key: string | Buffer, data: string) => createHmac('sha256', key).update(data).digest();
  const signingKey = [date.slice(0, 8), region, SERVICE, SCOPE_END].reduce<string | Buffer>(
    hmac,
    `AWS4${secret}`,
  );
  return hmac(signingKey, text).toString('hex');
}
