/**
 * The person on whose request something happens. The audit log and the commits ask here who did it, so that none of the
 * many places that note a deed can name the wrong person, or nobody.
 *
 * The person is known while a request of the JSON interface is being answered, in everything that the handler calls or
 * awaits. Work that goes on after the answer belongs to nobody: pass on the author before it begins.
 */

import { AsyncLocalStorage } from 'node:async_hooks';

/** The author or actor that stands for whoever is acting. It stays where nobody is, and in all older entries. */
const SOMEBODY = 'human';

/** The request that is being answered, as far as `db/store/wishes.ts` stores it with its changes. */
export interface ActingWish {
  /** The id that all attempts of the same wish carry. Empty if the page does not repeat the request. */
  id: string;
  /** When the person wanted this, in epoch milliseconds. */
  wanted: number;
}

interface Acting {
  person: string;
  wish: ActingWish;
}

const current = new AsyncLocalStorage<{ acting: Acting | null }>();
let running = 0;

/** Runs the handler of a request that may change something. */
export async function actingAs<T>(person: string, wish: ActingWish, work: () => T | Promise<T>): Promise<T> {
  const request: { acting: Acting | null } = { acting: { person, wish } };
  running++;
  try {
    return await current.run(request, work);
  } finally {
    request.acting = null;
    running--;
    // On Node 20 an enabled storage makes every `await` of the daemon take more than twice as long.
    if (running === 0) current.disable();
  }
}

/** Returns the id of the acting person in place of "human". All other authors stay as they are. */
export function whoActs(author: string): string {
  return author === SOMEBODY ? (current.getStore()?.acting?.person ?? author) : author;
}

/** Returns what the acting person wants; null while nobody acts. */
export function actingWish(): ActingWish | null {
  return current.getStore()?.acting?.wish ?? null;
}
