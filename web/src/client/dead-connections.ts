/** How many connections a browser keeps to one server. */
const CONNECTIONS = 6;
const ANSWER_MS = 1000;

/**
 * Makes the browser close its dead connections. After a change of network, a router may drop everything on the idle
 * ones without a word, and the browser would use them for the next requests, which then get no answer for minutes.
 * Call this when an answer is overdue, and wait for it before the next request.
 */
export async function dropDeadConnections(): Promise<void> {
  const signal = AbortSignal.timeout(ANSWER_MS);
  // Each request takes a connection of its own. Aborting the request closes it.
  const ask = () => fetch('/api/version', { signal, cache: 'no-store' }).then((answer) => answer.text());
  await Promise.allSettled(Array.from({ length: CONNECTIONS }, ask));
}
