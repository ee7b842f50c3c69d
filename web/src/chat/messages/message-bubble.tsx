/*
 * Decides how one message looks and hands it to the matching component. The chat's shared data
 * comes from the context, so this must be rendered inside a list that provides it. Card and author
 * are first reduced to a named form, which the switch then maps to a component.
 */
import type { CardType } from '@norv/shared/records/cards';
import type { Message } from '@norv/shared/records/message';
import { AgentAnswer, type AgentAnswerProps } from './agent-answer.tsx';
import { ChatMessageCard } from './chat-message-card.tsx';
import { type Conversation, isOwn, useConversation } from './conversation.ts';
import { OtherPersonsMessage, OwnMessage } from './person-message.tsx';
import { SystemLine } from './separator.tsx';

/** Cards that are shown without an author, as thin lines or notes between the messages. */
const CARDS_WITHOUT_AUTHOR: ReadonlySet<CardType> = new Set<CardType>([
  'agent-created',
  'group-note',
  'group-summary',
  'lesson',
]);

/** Renders a message in the form that its author and card require. */
export function MessageBubble({ message, continues, live, thread }: AgentAnswerProps) {
  const conversation = useConversation();
  const { card } = message;
  // Caught before the switch, since `formOf` would turn every group note into a card.
  if (card?.type === 'group-note' && card.kind === 'people') return <SystemLine text={card.text} />;
  switch (formOf(conversation, message)) {
    case 'card':
      return <ChatMessageCard message={message} />;
    case 'indented card':
      return (
        <div className="md:pl-11">
          <ChatMessageCard message={message} />
        </div>
      );
    case 'own':
      return <OwnMessage message={message} thread={thread} />;
    case 'other person':
      return <OtherPersonsMessage message={message} continues={continues} thread={thread} />;
    case 'system':
      return <SystemLine text={message.text} />;
    case 'answer':
      return <AgentAnswer message={message} continues={continues} live={live} thread={thread} />;
  }
}

type Form = 'card' | 'indented card' | 'own' | 'other person' | 'system' | 'answer';

/**
 * The order counts: these card rules come before the author, so a pause keeps its form whoever
 * wrote it. A system message becomes a thin line only without card and run, and outside `isNorv`;
 * with a `runId` it is shown as an answer.
 */
function formOf(conversation: Conversation, message: Message): Form {
  const { author, card, runId } = message;
  if (card && CARDS_WITHOUT_AUTHOR.has(card.type)) return 'card';
  // A handoff in any other direction is placed by its author below.
  if (card?.type === 'handoff' && card.direction === 'incoming') return 'card';
  if (card?.type === 'group-paused') return 'indented card';
  // Without `members`, every message by a person takes the reader's own form, whatever its
  // `userId`.
  if (author === 'human')
    return isOwn(conversation, message) || !conversation.members ? 'own' : 'other person';
  // Messages with a card are always shown in full, whoever sent them.
  return author === 'system' && !conversation.isNorv && !runId && !card ? 'system' : 'answer';
}
