import { cardBucket, isOpenCard } from '@norv/shared/messages/needs-you';
import type { Message } from '@norv/shared/records/message';
import { createContext, use } from 'react';
import { personOf } from '../client/rules/rounds.ts';
import { selectChat, selectMyUserId } from '../client/selectors.ts';
import type { ClientState } from '../client/store.ts';

/** See `useOthersTurn`. */
export const OthersTurn = createContext<string | null>(null);

/**
 * Null if this person may decide the card, or nobody has to. Otherwise a sentence that names those who may decide; empty
 * for a result, which only its requester marks as seen.
 */
export function useOthersTurn(): string | null {
  return use(OthersTurn);
}

export function selectOthersTurn(state: ClientState, message: Message): string | null {
  const { to, chatId } = message;
  if (!to || !isOpenCard(message) || to.includes(selectMyUserId(state))) return null;
  if (cardBucket(message) === 'result' || message.card?.type === 'round-result') return '';
  const chat = selectChat(state, chatId);
  const names = to.map((id) => (chat && personOf(chat, id)?.name) || 'ein anderes Mitglied');
  return `Wartet auf ${names.join(' oder ')}. Niemand sonst kann das entscheiden.`;
}
