import { askDaemon, endSilentRequests } from './http.ts';

/** How many connections a browser keeps to one server. */
const CONNECTIONS = 6;
const ANSWER_MS = 1000;
const SLOW_ANSWER_MS = 4000;

/**
 * Makes the browser close its dead connections. After a change of network, a router may drop everything on the idle
 * ones without a word, and the browser would use them for the next requests, which then get no answer for minutes.
 * Call this when an answer is overdue, and wait for it before the next request. Resolves to whether the daemon has
 * answered. One of the requests may wait for `slowAnswerMs`, because a slow line is not a dead one.
 */
export async function dropDeadConnections(slowAnswerMs = SLOW_ANSWER_MS): Promise<boolean> {
  endSilentRequests();
  // Each request takes a connection of its own, which closes when the request is aborted.
  const times = Array.from({ length: CONNECTIONS }, (_, index) => (index === 0 ? slowAnswerMs : ANSWER_MS));
  const answers = times.map((ms) => askDaemon(AbortSignal.timeout(ms)));
  return Promise.any(answers).then(
    () => true,
    () => false,
  );
}
