import type { ActionOutcome } from '@norv/shared/records/approval';
import type { CardOf } from '@norv/shared/records/cards';
import type { Engine } from '#engine/index.ts';
import { changeCard } from '#services/announce.ts';
import { ANNOUNCE_TOOL } from '#services/tasks/browser-answers.ts';

/**
 * Shows on the card that its approved action was not carried out. Call after the unused approval was withdrawn. If the
 * person also allowed similar actions, the agent may have carried out one of them without a card, so nothing is shown.
 * An agent that knew of an approved click in the browser may have made it at once, so that outcome is unknown.
 */
export function showUnused(
  engine: Pick<Engine, 'store' | 'emit' | 'memory'>,
  messageId: string,
  { wasKnown = true } = {},
): void {
  const card = engine.store.message(messageId)?.card;
  if (card?.type !== 'approval' || card.scope) return;
  const outcome = wasKnown && card.tool === ANNOUNCE_TOOL ? 'unknown' : 'skipped';
  setOutcome(engine, messageId, card, outcome);
}

/** Shows on the card what became of its approved action. The memory forgets a mail that never went out. */
export function setOutcome(
  engine: Pick<Engine, 'store' | 'emit' | 'memory'>,
  messageId: string,
  card: CardOf<'approval'>,
  outcome: ActionOutcome,
): void {
  changeCard(engine, messageId, { ...card, outcome });
  if (outcome === 'skipped') engine.memory.removeSource('message', messageId);
}
