import { discardBody } from '#base/http-client/response-body.ts';
import type { GuardedFetch } from '#base/net-guard/index.ts';

const MAX_REDIRECTS = 5;

/** The redirects that repeat a request with its method and body. */
const REPEATING_STATUSES = [307, 308];

/**
 * Follows redirects only within the origin of the address, and returns any other redirect as the answer. The global
 * `fetch` drops `Authorization` on the way to another origin, but would pass on a token in any other header.
 */
export const sameOriginFetch: GuardedFetch = async (address, options) => {
  let url = new URL(address);
  for (let count = 0; ; count++) {
    const response = await fetch(url, { ...options, redirect: 'manual' });
    const location = REPEATING_STATUSES.includes(response.status) && response.headers.get('location');
    const next = location ? URL.parse(location, url.href) : null;
    if (next?.origin !== url.origin || count === MAX_REDIRECTS) return response;
    discardBody(response);
    url = next;
  }
};
