/** The calls that containers on a node make to the daemon through the node: which are forwarded, and with what. */

import { cut } from '@norv/shared/text';
import { LLM_ROUTE } from '#services/harness/llm-proxy/route.ts';

/** The tools of a run, or the model requests that the daemon completes with the real login. */
type Endpoint = 'mcp' | 'model';

const PREFIXES: Record<Endpoint, string> = { mcp: '/mcp/', model: `${LLM_ROUTE}/` };

const METHODS: Record<Endpoint, ReadonlySet<string>> = {
  mcp: new Set(['GET', 'POST', 'DELETE']),
  model: new Set(['GET', 'HEAD', 'POST']),
};

const MCP_HEADERS = ['content-type', 'accept'];
/** Headers of a single connection, and those by which the daemon tells from where and by whom it is called. */
const NOT_RELAYED =
  /^(?:host|connection|content-length|cookie|expect|forwarded|keep-alive|origin|proxy-.*|referer|set-cookie2?|te|trailer|transfer-encoding|upgrade|via|x-forwarded-.*|x-norv-.*|x-real-ip)$/;

/** The endpoint that a path leads to, or null. Pass a path without dot segments to decide what a call may do. */
export function endpointOf(path: string): Endpoint | null {
  if (path.startsWith(PREFIXES.mcp)) return 'mcp';
  return path.startsWith(PREFIXES.model) ? 'model' : null;
}

export function isRelayed(endpoint: Endpoint, method: string): boolean {
  return METHODS[endpoint].has(method);
}

/**
 * The headers that travel with a call or with its answer. The vendor's interface needs most of them, and among them the
 * placeholder that stands for the login.
 */
export function relayedHeaders(
  endpoint: Endpoint,
  headers: Readonly<Record<string, string | string[] | undefined>>,
): Record<string, string> {
  const relayed: Record<string, string> = {};
  for (const [name, value] of Object.entries(headers)) {
    if (typeof value !== 'string') continue;
    const lower = name.toLowerCase();
    if (endpoint === 'mcp' && MCP_HEADERS.includes(lower)) relayed[lower] = cut(value, 300);
    if (endpoint === 'model' && !NOT_RELAYED.test(lower)) relayed[lower] = value;
  }
  return relayed;
}
