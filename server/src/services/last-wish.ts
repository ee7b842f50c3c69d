import type { Timestamp } from '@norv/shared/records/timestamp';
import { HttpError } from '#base/http-error.ts';
import type { Store } from '#db/store/index.ts';

/**
 * Refuses what the acting person wants if somebody has paused, continued or stopped this work since they wanted it. A
 * phone may deliver a wish after hours, which must not undo what was chosen on a laptop meanwhile. `about` is the id of
 * the task, round or chat, and `begun` the time at which the work began that is under way now. Call right before
 * carrying the wish out.
 */
export function mustBeLast(store: Store, about: string, begun?: Timestamp): void {
  if (!store.isOvertaken(about, begun)) return;
  throw new HttpError(409, 'Das kam zu spät an: Inzwischen wurde schon neu entschieden, wie es weitergeht.');
}
