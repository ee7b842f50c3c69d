import type { DB } from '../open.ts';

/**
 * Refuses a database with contents that no step translates yet: half of it in German words would be worse
 * than not starting. The transaction around it is rolled back, so the file stays as the old release left
 * it. `found` holds by name the rows to look for. Goes when the last translation is written.
 */
export function refuseUntranslated(db: DB, found: Record<string, string>): void {
  const left = Object.keys(found).filter((name) => db.prepare(`SELECT 1 ${found[name]} LIMIT 1`).get());
  if (left.length === 0) return;
  throw new Error(
    `Diese Datenbank stammt aus einer älteren Version, deren Inhalte noch nicht übernommen werden können (${left.join(', ')}). Sie bleibt unverändert.`,
  );
}
