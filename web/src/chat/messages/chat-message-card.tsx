import type { Message } from '@norv/shared/records/message';
import { MessageCard } from '../../cards/message-card.tsx';
import { CardDisplayContext } from '../../client/selectors.ts';

/** A message's card, in the density that the person has chosen. */
export function ChatMessageCard({ message }: { message: Message }) {
  return (
    <CardDisplayContext value="setting">
      <MessageCard message={message} />
    </CardDisplayContext>
  );
}
