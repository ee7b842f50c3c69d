import type { Exchange, HttpContext, Taken } from './context.ts';

/** Takes the package with which a person moves to this server. Decides itself who may. */
export function importData(_exchange: Exchange, _http: HttpContext): Taken {
  return false;
}
