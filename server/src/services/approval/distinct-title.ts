import type { CardOf } from '@norv/shared/records/cards';
import type { Engine } from '#engine/index.ts';
import { changeCard } from '#services/announce.ts';
import { differingArgument } from './policy/call-title.ts';

type NewCard = Pick<CardOf<'approval'>, 'tool' | 'title' | 'preview'> & {
  /** The arguments as the store keeps them, without secrets. */
  stored: unknown;
  /** The message of the open card that the call takes over. */
  messageId: string | undefined;
};

/**
 * Returns the title for the card of a call. If cards with the same title are open in the chat, each title begins with
 * an argument in which its call differs from the others, also those of the open cards. Call in the transaction that
 * stores the card.
 */
export function distinctTitle(
  engine: Pick<Engine, 'store' | 'emit'>,
  chatId: string,
  { tool, title, preview, stored, messageId }: NewCard,
): string {
  // The arguments of other tools, such as the browser's, say nothing to people.
  if (preview.kind !== 'fields' && preview.kind !== 'mail') return title;
  const own = new Set<string>();
  for (const { id, chatId: place, card } of engine.store.openCards(null, 'approval')) {
    if (place !== chatId || id === messageId || card?.type !== 'approval' || card.tool !== tool) continue;
    if (!isTitled(card, title)) continue;
    const difference = differingArgument(stored, card.input);
    if (difference) own.add(difference);
    const others = card.title === title ? differingArgument(card.input, stored) : undefined;
    if (others) changeCard(engine, id, { ...card, title: `${others} · ${title}` });
  }
  return [...own, title].join(' · ');
}

/** Whether a card has this title, also if an argument was put before it to tell it from others. */
export function isTitled(card: CardOf<'approval'>, title: string): boolean {
  return card.title === title || card.title.endsWith(` · ${title}`);
}
