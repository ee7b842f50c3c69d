/*
 * Lays out one agent message in two columns, with the figure on the left and the name, text,
 * files, card and actions on the right. The message's status drives most choices: while it
 * streams, activity lines tell what the agent is doing, and the recalled list and the actions wait
 * until it has ended. The author comes from the conversation and the message together, because a
 * message may have no agent to show.
 */
import type { Message } from '@norv/shared/records/message';
import { RECEPTION_NAME } from '@norv/shared/team/reception';
import { ofAgent, theAgent } from '@norv/shared/text';
import { isOwnSentence } from '../../client/rules/activity.ts';
import { waitsForApproval } from '../../client/rules/chats.ts';
import { selectChat } from '../../client/selectors.ts';
import { useAppStore } from '../../client/store.ts';
import { cx } from '../../ui/cx.ts';
import { AttachmentList } from '../attachments/attachment-list.tsx';
import { AnswerActions } from './answer-actions.tsx';
import { AuthorFigure } from './author-figure.tsx';
import { ChatMessageCard } from './chat-message-card.tsx';
import { agentAuthorName, authorAgent, useConversation } from './conversation.ts';
import { ActivityLine, AgentText } from './message-text.tsx';
import { ReactionBar } from './reactions.tsx';
import { Recalled } from './recalled.tsx';
import type { ThreadOfMessage } from './thread.tsx';

export interface AgentAnswerProps {
  message: Message;
  /**
   * When true, the figure and the name line are left out. The content names its grid column
   * itself, so it stays aligned with the message above.
   */
  continues: boolean;
  live: boolean;
  /** Missing when no thread can begin at the message. */
  thread: ThreadOfMessage | undefined;
}

/** An agent's message: its figure beside text, files, card and actions. */
export function AgentAnswer({ message, continues, live, thread }: AgentAnswerProps) {
  const conversation = useConversation();
  const { chat, isNorv } = conversation;
  const { status, text, card, attachments, recalled, costEur } = message;
  const agent = authorAgent(conversation, message);
  const streaming = status === 'streaming';
  // Without an agent, a message in such a conversation appears under the reception's name instead
  // of an agent's.
  const norv = isNorv && !agent;
  const name = agentAuthorName(conversation, message);
  // Looks at approvals only while the message streams. The chat in the store comes first, and the
  // conversation's own copy serves when the store has none.
  const waits = useAppStore(
    (state) => streaming && waitsForApproval(selectChat(state, chat.id) ?? chat, state.needsYou),
  );
  // Waiting for approval outranks the activity that the message reports, since nothing goes on
  // until the person acts.
  const activity = waits ? 'wartet auf deine Freigabe' : (message.activity ?? 'denkt nach');
  // An activity that is a sentence of its own is shown unchanged. Any other is a predicate, which
  // gets the agent as its subject and an ellipsis, as in "… denkt nach…".
  const isSentence = isOwnSentence(activity);
  // In a round the name shows at every width, because several agents may answer. Elsewhere it
  // appears only on narrow screens, above a message that starts with a card.
  const inRound = chat.type === 'group' && message.agentId !== null;
  // On phones a card takes the full width, so the figure stands on a line of its own above it.
  const startsWithCard =
    card !== null && !streaming && !attachments?.length && (!text || card.type === 'call');
  // The text of a call card is not shown here. The card's wrapper hides when the card renders
  // nothing, so that it leaves no gap in the column. A cost of 0 still brings up the actions,
  // because only null counts as no cost.
  return (
    <div className="ui-reveals grid grid-cols-[1.5rem_minmax(0,1fr)] gap-x-2 md:grid-cols-[2rem_minmax(0,1fr)] md:gap-x-3">
      {!continues && (
        <AuthorFigure
          message={message}
          agent={agent}
          name={name}
          norv={norv}
          live={live}
          hint={norv ? RECEPTION_NAME : `Profil & Einstellungen ${ofAgent(name)}`}
        />
      )}
      <div className="col-start-2 flex min-w-0 flex-col gap-2">
        {!continues && (inRound || startsWithCard) && (
          <p
            className={cx(
              'truncate text-ui',
              startsWithCard ? 'max-md:leading-6' : '-mb-1.5',
              !inRound && 'md:hidden',
            )}
          >
            <b className="font-semibold">{norv ? RECEPTION_NAME : name}</b>{' '}
            {inRound && agent && <span className="text-text-3">{agent.role}</span>}
          </p>
        )}
        {streaming && !text && (
          <ActivityLine>
            {norv
              ? `${RECEPTION_NAME} überlegt…`
              : isSentence
                ? activity
                : `${theAgent(name, 'start')} ${activity}…`}
          </ActivityLine>
        )}
        {text && card?.type !== 'call' && <AgentText message={message} />}
        {streaming && text && message.activity && (
          <ActivityLine>{isSentence ? activity : `${activity}…`}</ActivityLine>
        )}
        {attachments && <AttachmentList attachments={attachments} align="start" />}
        {card && (
          <div className="empty:hidden max-md:-ml-8">
            <ChatMessageCard message={message} />
          </div>
        )}
        {!streaming && recalled && <Recalled list={recalled} />}
        <ReactionBar message={message} chat={chat} align="start" />
        {!streaming && (text || costEur !== null || status === 'cancelled' || thread) && (
          <AnswerActions message={message} thread={thread} />
        )}
      </div>
    </div>
  );
}
