/** Facts that superseded each other. */

import type { MemoryEntry } from '@norv/shared/records/memory';
import { HttpError } from '#base/http-error.ts';
import { statement } from '#db/statements.ts';
import type { Store } from '#db/store/index.ts';
import { readFact, selectFacts } from './rows.ts';

const NO_FACT = 'Fakt nicht gefunden';

export function mustFact(store: Store, factId: string): MemoryEntry {
  const fact = readFact(store, factId);
  if (!fact) throw new HttpError(404, NO_FACT);
  return fact;
}

/**
 * Returns the fact with all that it superseded and all that superseded it, oldest first. Stops if the stored links form
 * a circle.
 */
export function chainOf(store: Store, factId: string): MemoryEntry[] {
  const fact = mustFact(store, factId);
  const known = new Set([fact.id]);
  const isNew = (other: MemoryEntry | null | undefined): other is MemoryEntry => {
    if (!other || known.has(other.id)) return false;
    known.add(other.id);
    return true;
  };

  const before: MemoryEntry[] = [];
  for (let first = fact; ; ) {
    const previous = selectFacts(store, 'WHERE replaced_by = ? ORDER BY f.rowid LIMIT 1', first.id)[0];
    if (!isNew(previous)) break;
    before.push(previous);
    first = previous;
  }
  const after: MemoryEntry[] = [];
  for (let last = fact; last.replacedBy; ) {
    const next = readFact(store, last.replacedBy);
    if (!isNew(next)) break;
    after.push(next);
    last = next;
  }
  return [...before.reverse(), fact, ...after];
}

/** Deletes a fact. Facts that it had superseded then point to its successor, so that the chain stays connected. */
export function unlink(store: Store, { id, replacedBy }: MemoryEntry): void {
  statement(store.db, 'UPDATE memory_entries SET replaced_by = ? WHERE replaced_by = ?').run(replacedBy, id);
  statement(store.db, 'DELETE FROM memory_entries WHERE id = ?').run(id);
}
