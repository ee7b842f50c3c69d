import type { Exchange, HttpContext, Taken } from '../context.ts';

/** The live view of an agent's computer. `agent` is still percent-encoded, `rest` is what follows it. */
export function liveView(_exchange: Exchange, _http: HttpContext, _agent: string, _rest: string): Taken {
  return false;
}
