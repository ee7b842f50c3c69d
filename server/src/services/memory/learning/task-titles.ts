import type { MemoryEntry } from '@norv/shared/records/memory';
import { statement } from '#db/statements.ts';
import type { Store } from '#db/store/index.ts';

/** The titles of the tasks that these lessons come from, by the task's id. Deleted tasks are missing. */
export function taskTitles(store: Store, lessons: readonly MemoryEntry[]): ReadonlyMap<string, string> {
  const rows = statement<{ id: string; title: string }>(
    store.db,
    'SELECT id, title FROM tasks WHERE id IN (SELECT value FROM json_each(?))',
  ).all(JSON.stringify(lessons.map(({ sourceRef }) => sourceRef)));
  return new Map(rows.map(({ id, title }) => [id, title]));
}
