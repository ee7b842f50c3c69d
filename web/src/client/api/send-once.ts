import { withData } from '../http.ts';
import { randomId } from '../wishes/kept.ts';

/** How long a request counts as the repetition of an equal one that got no answer. */
const REPEATED_MS = 600_000;
/** An equal request this soon after an answer comes from the second click of a double click. */
const DOUBLE_CLICK_MS = 500;

/** The ids of the requests that an equal one repeats, by content. */
const repeatable = new Map<string, string>();

/**
 * Sends the action of a live page's button with an id of its own. If the answer gets lost, the person presses the button
 * again. The request then has the same id, by which the daemon recognises an action that it has already started. The same
 * holds for a double click.
 */
export async function sendOnce<T>(content: readonly string[], send: (id: string) => Promise<T>): Promise<T> {
  const key = JSON.stringify(content);
  const id = repeatable.get(key) ?? `msg_${randomId()}`;
  repeatable.set(key, id);
  let forgetMs = REPEATED_MS;
  try {
    const answer = await withData(await send(id));
    forgetMs = DOUBLE_CLICK_MS;
    return answer;
  } finally {
    setTimeout(() => repeatable.get(key) === id && repeatable.delete(key), forgetMs);
  }
}
