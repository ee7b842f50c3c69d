import type { Exchange, HttpContext, Taken } from './context.ts';

/** Answers the addresses that give or take bytes instead of JSON. */
export function rawFiles(_exchange: Exchange, _http: HttpContext): Taken {
  return false;
}
