import type { Engine } from '#engine/index.ts';
import { changeCard } from '#services/announce.ts';

/**
 * Shows on the card that its approved action was not carried out. Call after the unused approval was withdrawn. If the
 * person also allowed similar actions, the agent may have carried out one of them without a card, so nothing is shown.
 */
export function showUnused(engine: Pick<Engine, 'store' | 'emit'>, messageId: string): void {
  const card = engine.store.message(messageId)?.card;
  if (card?.type !== 'approval' || card.scope) return;
  changeCard(engine, messageId, { ...card, outcome: 'skipped' });
}
