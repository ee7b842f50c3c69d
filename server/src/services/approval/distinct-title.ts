import type { CardOf } from '@norv/shared/records/cards';
import type { Message } from '@norv/shared/records/message';
import type { Engine } from '#engine/index.ts';
import { changeCard } from '#services/announce.ts';
import { differingArgument } from './policy/call-title.ts';

type ApprovalMessage = Message & { card: CardOf<'approval'> };

export type NewCard = Pick<CardOf<'approval'>, 'tool' | 'title' | 'preview'> & {
  /** The arguments as the store keeps them, without secrets. */
  stored: unknown;
  /** The message of the open card that the call takes over. */
  messageId: string | undefined;
};

/**
 * Returns the title for the card of a call. If cards with the same title are open in the chat, each title begins with
 * an argument in which its call differs from the others, also those of the open cards. Without such an argument, the
 * title of a later card says that the action would happen once more: a routine may ask again each morning for the
 * payment that still waits, and people would take the second card for the first. Call in the transaction that stores
 * the card.
 */
export function distinctTitle(engine: Pick<Engine, 'store' | 'emit'>, chatId: string, call: NewCard): string {
  const { title, stored, messageId } = call;
  // A card that the call takes over may be older than the others.
  const asked = messageId && engine.store.message(messageId)?.created;
  const own = new Set<string>();
  for (const { id, card, created } of cardsTitledAlike(engine, chatId, call)) {
    const difference = differingArgument(stored, card.input);
    if (difference) own.add(difference);
    const others = differingArgument(card.input, stored);
    if (others && card.title === title) changeCard(engine, id, { ...card, title: `${others} · ${title}` });
    if (!difference && !others && (!asked || created <= asked)) own.add('noch einmal');
  }
  return [...own, title].join(' · ');
}

/** The open cards of the chat from whose titles people could not tell the call's title, whatever is put before them. */
export function indistinctCards(
  engine: Pick<Engine, 'store'>,
  chatId: string,
  call: NewCard,
): ApprovalMessage[] {
  return cardsTitledAlike(engine, chatId, call).filter(
    ({ card }) => !differingArgument(call.stored, card.input) && !differingArgument(card.input, call.stored),
  );
}

function cardsTitledAlike(
  { store }: Pick<Engine, 'store'>,
  chatId: string,
  { tool, title, preview, messageId }: NewCard,
): ApprovalMessage[] {
  // The arguments of other tools, such as the browser's, say nothing to people.
  if (preview.kind !== 'fields' && preview.kind !== 'mail') return [];
  return store
    .openCards(null, 'approval')
    .filter(isApproval)
    .filter(
      ({ id, chatId: place, card }) =>
        place === chatId && id !== messageId && card.tool === tool && isTitled(card, title),
    );
}

function isApproval(message: Message): message is ApprovalMessage {
  return message.card?.type === 'approval';
}

/** Whether a card has this title, also if an argument was put before it to tell it from others. */
export function isTitled(card: CardOf<'approval'>, title: string): boolean {
  return card.title === title || card.title.endsWith(` · ${title}`);
}
