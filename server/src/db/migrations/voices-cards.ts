import type { DB } from '../open.ts';
import { applyShape } from './english/cards.ts';
import { migrateVoiceProviderRef } from './english/names.ts';
import { changeFields, changeJson, ifList, ifText, rewriteColumn } from './english/rewrite.ts';

/**
 * Repairs cards with proposed voices. Their type was translated before all other names, and their entries were left in
 * German.
 */
export function repairVoicesCards(db: DB): void {
  const repair = (card: string) =>
    changeJson(card, (value) => changeFields(value, { entries: ifList(repairVoicesEntry) }));
  rewriteColumn(db, 'messages', 'card', repair, {
    where: `CASE WHEN json_valid(card)
      THEN json_extract(card, '$.type') = 'voices-proposal' AND json_type(card, '$.entries') = 'array' END`,
  });
}

function repairVoicesEntry(entry: unknown): unknown {
  return changeFields(applyShape(entry, 'VoicesEntry'), { provider: ifText(migrateVoiceProviderRef) });
}
