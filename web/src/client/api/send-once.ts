import { withData } from '../http.ts';
import { randomId } from '../wishes/kept.ts';

/** How long a request counts as the repetition of an equal one that got no answer. */
const REPEATED_MS = 600_000;

/** The ids of the requests that have no answer yet, by content. */
const unanswered = new Map<string, string>();

/**
 * Sends the action of a live page's button with an id of its own. If the answer gets lost, the person presses the button
 * again. The request then has the same id, by which the daemon recognises an action that it has already started.
 */
export async function sendOnce<T>(content: readonly string[], send: (id: string) => Promise<T>): Promise<T> {
  const key = JSON.stringify(content);
  const id = unanswered.get(key) ?? `msg_${randomId()}`;
  unanswered.set(key, id);
  try {
    const answer = withData(await send(id));
    unanswered.delete(key);
    return answer;
  } catch (error) {
    setTimeout(() => unanswered.delete(key), REPEATED_MS);
    throw error;
  }
}
