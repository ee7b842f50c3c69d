import type { Message } from '@norv/shared/records/message';
import { MessageCard } from '../../cards/message-card.tsx';
import { CardDisplayContext } from '../../client/selectors.ts';

/** The card of a message, as large as the person has set it. */
export function ChatMessageCard({ message }: { message: Message }) {
  return (
    <CardDisplayContext value="setting">
      <MessageCard message={message} />
    </CardDisplayContext>
  );
}
