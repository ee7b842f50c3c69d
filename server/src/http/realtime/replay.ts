import type { Numbered } from '@norv/shared/events';
import { eventFor } from '#engine/events/filter.ts';
import type { Engine } from '#engine/index.ts';
import type { Query } from '../router.ts';

/** The maximum length of one replay in characters. Serialising a full buffer of long messages would take seconds. */
const REPLAY_MAX = 8_000_000;

/**
 * The events after the query's `since` and `boot`, as this person may see them. Null means that the client has to
 * reload: the events are no longer buffered, or they are too large to be sent at once.
 */
export function missedEvents(
  { events, store }: Pick<Engine, 'events' | 'store'>,
  query: Query<'since' | 'boot'>,
  user: string,
): Numbered[] | null {
  const missed = events.since(Number(query.get('since')), query.get('boot'));
  if (!missed) return null;
  const visible: Numbered[] = [];
  let size = 0;
  for (const numbered of missed) {
    const event = eventFor(store, numbered.event, user);
    if (!event) continue;
    size += JSON.stringify(event).length;
    if (size > REPLAY_MAX) return null;
    visible.push({ seq: numbered.seq, event });
  }
  return visible;
}
