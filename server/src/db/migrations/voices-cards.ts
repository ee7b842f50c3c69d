import type { DB } from '../open.ts';
import { refuseUntranslated } from './untranslated.ts';

/** Cards with proposed voices may still have German fields in their entries. */
export function repairVoicesCards(db: DB): void {
  refuseUntranslated(db, {
    'messages.card': `FROM messages
      WHERE CASE WHEN json_valid(card) THEN json_extract(card, '$.type') END = 'voices-proposal'`,
  });
}
