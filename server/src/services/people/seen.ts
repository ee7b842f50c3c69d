import { fields } from '@norv/shared/json';
import type { SeenMarkers } from '@norv/shared/messages/seen';
import type { Engine } from '#engine/index.ts';

const TIMESTAMP = /^\d{4}-\d\d-\d\dT\d\d:\d\d:\d\d\.\d{3}Z$/;

/**
 * Marks what a person has seen, and tells all of their devices. Markers only move forward, so a late or repeated
 * request does no harm.
 */
export function markSeen(engine: Pick<Engine, 'store' | 'emit'>, person: string, markers: unknown): void {
  const valid = Object.entries(fields(markers)).filter(
    (marker): marker is [string, string] => typeof marker[1] === 'string' && TIMESTAMP.test(marker[1]),
  );
  const { store } = engine;
  const seen: SeenMarkers = store.moveSeenMarkers(person, Object.fromEntries(valid));
  if (Object.keys(seen).length === 0) return;
  store.afterCommit(() => engine.emit({ type: 'seen.updated', seen, userId: person }));
}
