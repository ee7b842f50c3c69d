import type { IncomingMessage, ServerResponse } from 'node:http';
import { cameOverHttps, cookieValue } from './request.ts';

/** Holds a browser's device token, out of reach for scripts. */
export const DEVICE_COOKIE = 'norv_device';
/** What it was called once. Still read, and moved at the browser's next request. */
export const LEGACY_DEVICE_COOKIE = 'norv_geraet';

const YEAR_S = 365 * 24 * 60 * 60;

/** To be called before the answer is written. */
export function setDeviceCookie(request: IncomingMessage, response: ServerResponse, token: string): void {
  response.setHeader('set-cookie', cookie(request, DEVICE_COOKIE, token, YEAR_S));
}

export function migrateLegacyCookie(request: IncomingMessage, response: ServerResponse): void {
  const legacy = cookieValue(request, LEGACY_DEVICE_COOKIE);
  if (!legacy || cookieValue(request, DEVICE_COOKIE)) return;
  response.setHeader('set-cookie', [
    cookie(request, DEVICE_COOKIE, legacy, YEAR_S),
    cookie(request, LEGACY_DEVICE_COOKIE, '', 0),
  ]);
}

function cookie(request: IncomingMessage, name: string, value: string, maxAge: number): string {
  const secure = cameOverHttps(request) ? '; Secure' : '';
  return `${name}=${encodeURIComponent(value)}; Path=/; HttpOnly; SameSite=Strict; Max-Age=${maxAge}${secure}`;
}
