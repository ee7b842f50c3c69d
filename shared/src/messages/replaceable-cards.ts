/** The cards of a task that a person's message can replace. */

import type { Card, CardType } from '../records/cards.ts';

/** The names of these cards in steps, prompts and the interface. */
export const INSTEAD_OF = {
  approval: 'Freigabe',
  question: 'Rückfrage',
  takeover: 'Übernahme',
  'app-request': 'App-Anfrage',
} as const satisfies { [T in CardType]?: string };

export type InsteadType = keyof typeof INSTEAD_OF;
export type InsteadCard = Extract<Card, { type: InsteadType }>;

/** Whether the card has one of these types, whatever its status. */
export function replaceableType(card: Card | null | undefined): card is InsteadCard {
  return card !== null && card !== undefined && Object.hasOwn(INSTEAD_OF, card.type);
}
