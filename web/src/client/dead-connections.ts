import { endSilentRequests } from './http.ts';

/** How many connections a browser keeps to one server. */
const CONNECTIONS = 6;
const ANSWER_MS = 1000;
/** One of the requests waits longer, because a slow line is not a dead one. */
const SLOW_ANSWER_MS = 4000;

/**
 * Makes the browser close its dead connections. After a change of network, a router may drop everything on the idle
 * ones without a word, and the browser would use them for the next requests, which then get no answer for minutes.
 * Call this when an answer is overdue, and wait for it before the next request. Resolves to whether the daemon has
 * answered.
 */
export async function dropDeadConnections(): Promise<boolean> {
  endSilentRequests();
  const ask = async (ms: number) => {
    // Each request takes a connection of its own. Aborting the request closes it.
    const answer = await fetch('/api/version', { signal: AbortSignal.timeout(ms), cache: 'no-store' });
    if (!(await answer.text()).includes('version')) throw new Error('Not the daemon');
    return true;
  };
  const times = Array.from({ length: CONNECTIONS }, (_, index) => (index === 0 ? SLOW_ANSWER_MS : ANSWER_MS));
  return Promise.any(times.map(ask)).catch(() => false);
}
