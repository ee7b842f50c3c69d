import type { CardType } from '@norv/shared/records/cards';
import type { Message } from '@norv/shared/records/message';
import { useEffect, useState } from 'react';
import { loadMessages } from '../../client/loading/loaders.ts';
import { selectHasLoaded } from '../../client/selectors.ts';
import { emptyList, useAppStore } from '../../client/store.ts';

const CALL_CARD_TYPES: ReadonlySet<CardType> = new Set<CardType>([
  'approval',
  'question',
  'result',
  'artifact',
  'setting',
  'commitment',
  'takeover',
  'app-request',
  'sign-in',
  'routine',
]);

const CARDS_MAX = 4;
/** Cards that are at most this much older than the call also count as part of it. */
const BEFORE_CALL_MS = 5000;

/**
 * The approvals that already waited before the call, followed by the cards that arrived during it. Only the newest
 * cards are returned, and always all open approvals: if one left for a newer card, a click could hit the card that
 * takes its place.
 */
export function useCallCards(chatId: string | null): Message[] {
  const messages = useAppStore((state) =>
    chatId && selectHasLoaded(state, chatId) ? state.messages[chatId] : undefined,
  );
  const needsYou = useAppStore((state) => state.needsYou);
  const [callStart] = useState(() => new Date(Date.now() - BEFORE_CALL_MS).toISOString());
  // The times are from the daemon's clock, and this device's clock may be minutes ahead. So every message that was
  // missing when the chat was first loaded also counts as new.
  const [before, setBefore] = useState<{ chatId: string | null; ids: ReadonlySet<string> } | null>(null);
  if (messages && before?.chatId !== chatId) {
    setBefore({ chatId, ids: new Set(messages.map(({ id }) => id)) });
  }

  useEffect(() => {
    if (chatId) void loadMessages(chatId).catch(() => {});
  }, [chatId]);

  const isNew = ({ id, created }: Message) => created >= callStart || (before && !before.ids.has(id));
  const recent = (messages ?? emptyList).filter(
    (message) => message.card && CALL_CARD_TYPES.has(message.card.type) && isNew(message),
  );
  const waiting = needsYou.filter(
    ({ id, chatId: at, card }) =>
      at === chatId && card?.type === 'approval' && !recent.some((message) => message.id === id),
  );
  // Reversed, because the inbox has the newest first.
  const cards = [...waiting.toReversed(), ...recent];
  const newest = cards.slice(-CARDS_MAX);
  return cards.filter((message) => {
    const { card } = message;
    return newest.includes(message) || (card?.type === 'approval' && card.status === 'open');
  });
}
