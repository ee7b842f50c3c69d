/** The card that asks a person to sign in to an app again. A connection has at most one open card. */

import type { SignInCard } from '@norv/shared/records/cards';
import type { Message } from '@norv/shared/records/message';
import { OWNER_ID } from '@norv/shared/team/people';
import { cut } from '@norv/shared/text';
import { HttpError } from '#base/http-error.ts';
import { changeCard } from '#services/announce.ts';
import { REASON_MAX, type RequestsEngine } from './cards.ts';

/**
 * Opens a card only for a known connection that is not disabled and has no open card yet, so
 * repeated calls leave the first card and its reason in place. A connection without a `userId`
 * gets its card in the owner's chat. If there is no such chat, nothing happens.
 */
export function signInRequired(engine: RequestsEngine, connectionId: string, reason: string): void {
  const { store, apps } = engine;
  const connection = apps.findConnection(connectionId);
  if (!connection || connection.status === 'disabled' || openCards(engine, connectionId).length > 0) return;
  const chat = store.norvChat(null, connection.userId ?? OWNER_ID);
  if (!chat) return;

  const { name, logo, agents } = connection;
  const card: SignInCard = {
    type: 'sign-in',
    connectionId,
    name,
    logo,
    reason: cut(reason, REASON_MAX),
    agents: agents.map(({ agentId }) => agentId),
    status: 'open',
  };
  // The message and the audit entry are stored together or not at all. The message is emitted only
  // after the commit, so nobody hears of one that was rolled back. The audit entry keeps the whole
  // reason, while the card holds it cut to `REASON_MAX`.
  store.transaction(() => {
    const message = store.addMessage({
      chatId: chat.id,
      author: 'system',
      text: `${name}: Anmeldung abgelaufen`,
      card,
    });
    store.audit('system', 'oauth.card', connectionId, { reason });
    store.afterCommit(() => engine.emitMessage(message, true));
  });
}

export function closeSignInCards(
  engine: RequestsEngine,
  connectionId: string,
  status: 'done' | 'expired',
): void {
  // The list is complete before the first card changes, so closing cards does not disturb the
  // loop. Without an open card this does nothing.
  for (const { message, card } of openCards(engine, connectionId))
    changeCard(engine, message.id, { ...card, status });
}

export function dismissSignIn(engine: RequestsEngine, messageId: string): Message {
  const message = engine.store.message(messageId);
  const card = message?.card;
  if (!message || card?.type !== 'sign-in') throw new HttpError(404, 'Keine Anmelde-Karte gefunden');
  // A card that is already done, expired or dismissed is returned as it is, so a late or repeated
  // click does not overwrite its outcome.
  return card.status === 'open' ? changeCard(engine, message.id, { ...card, status: 'dismissed' }) : message;
}

function openCards(
  { store }: RequestsEngine,
  connectionId: string,
): { message: Message; card: SignInCard }[] {
  // The store is asked for sign-in cards in general, so the connection is compared here. The check
  // of `type` also narrows the card for the result.
  return store.openCards(null, 'sign-in').flatMap((message) => {
    const { card } = message;
    const isOpen = card?.type === 'sign-in' && card.status === 'open' && card.connectionId === connectionId;
    return isOpen ? [{ message, card }] : [];
  });
}
