import type { IncomingMessage, ServerResponse } from 'node:http';
import { cameOverHttps, cookieValue } from '../request.ts';

/** The cookie with a browser's device token. Scripts can't read it. */
export const DEVICE_COOKIE = 'norv_device';
/** The cookie's former name. It is still accepted and replaced at the browser's next request. */
export const LEGACY_DEVICE_COOKIE = 'norv_geraet';

/** The cookie that shows whether a request had the browser's cookies for this site only. */
const CHECK_COOKIE = 'norv_return';
const CHECK_S = 10 * 60;

const YEAR_S = 365 * 24 * 60 * 60;

/** Sets the device cookie. Call before the headers are sent. */
export function setDeviceCookie(request: IncomingMessage, response: ServerResponse, token: string): void {
  response.appendHeader('set-cookie', cookie(request, DEVICE_COOKIE, token, { maxAge: YEAR_S }));
}

/**
 * Whether a request had all cookies of the browser. A request to which another site has led comes without the device
 * cookie, so its sender seems unknown. Call `setCheckCookie` then, and let a page of this site send the request again.
 */
export function hasOwnCookies(request: IncomingMessage): boolean {
  return cookieValue(request, CHECK_COOKIE) !== null;
}

export function setCheckCookie(request: IncomingMessage, response: ServerResponse): void {
  response.appendHeader('set-cookie', cookie(request, CHECK_COOKIE, '1', { maxAge: CHECK_S }));
}

/** Sets the device cookie again, so that it ends a year after the last visit, and not a year after the pairing. */
export function renewDeviceCookie(request: IncomingMessage, response: ServerResponse): void {
  const token = cookieValue(request, DEVICE_COOKIE);
  if (token) setDeviceCookie(request, response, token);
}

export function migrateLegacyCookie(request: IncomingMessage, response: ServerResponse): void {
  const legacy = cookieValue(request, LEGACY_DEVICE_COOKIE);
  if (!legacy || cookieValue(request, DEVICE_COOKIE)) return;
  setDeviceCookie(request, response, legacy);
  response.appendHeader('set-cookie', cookie(request, LEGACY_DEVICE_COOKIE, '', { maxAge: 0 }));
}

/** Builds a cookie that scripts and other sites can't use. Without `maxAge` in seconds, it ends with the browser. */
export function cookie(
  request: IncomingMessage,
  name: string,
  value: string,
  { path = '/', maxAge }: { path?: string; maxAge?: number },
): string {
  const age = maxAge === undefined ? '' : `; Max-Age=${maxAge}`;
  const secure = cameOverHttps(request) ? '; Secure' : '';
  return `${name}=${encodeURIComponent(value)}; Path=${path}; HttpOnly; SameSite=Strict${age}${secure}`;
}
