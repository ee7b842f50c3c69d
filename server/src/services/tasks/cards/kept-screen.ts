/** The card that asks a person for the screen back after an agent's browser call has waited for it in vain. */

import type { Engine } from '#engine/index.ts';
import { changeCard } from '#services/announce.ts';
import { takeoverCards } from '#services/computers/browser-tools/obstacle.ts';
import { takeoverCard } from '../browser-answers.ts';

const KEPT = 'Du steuerst den Bildschirm noch. Gib ihn zurück, damit es weitergeht.';

/**
 * Adds the card, unless the task or chat has an open takeover card already. Like every such card, it reminds the
 * person, and the hand-back closes it and continues the work.
 */
export function askForScreen(
  engine: Pick<Engine, 'emitMessage' | 'store' | 'workKey'>,
  key: string,
  { agentId, chatId, taskId }: { agentId: string; chatId: string; taskId: string | null },
): void {
  const { store } = engine;
  const isAsked = takeoverCards(engine, key).some(
    (message) => message.chatId === chatId && message.card.taskId === taskId,
  );
  if (isAsked) return;
  const card = takeoverCard(agentId, taskId, KEPT);
  engine.emitMessage(store.addMessage({ chatId, author: 'agent', agentId, taskId, card }), true);
}

/** Closes these cards when the person's control has ended without a hand-back, and continues the chats. */
export function screenFreed(
  engine: Pick<Engine, 'chatRun' | 'emit' | 'store' | 'workKey'>,
  key: string,
): void {
  for (const { id, card } of takeoverCards(engine, key)) {
    if (!card.reason.startsWith(KEPT)) continue;
    const closed = changeCard(engine, id, { ...card, status: 'done' });
    if (card.taskId === null) engine.chatRun.takeoverReturned(closed, '');
  }
}
