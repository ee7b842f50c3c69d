import type { Agent } from '@norv/shared/records/agent';
import type { Chat } from '@norv/shared/records/chat';
import type { Message } from '@norv/shared/records/message';
import { Fragment, memo } from 'react';
import { isMultiPersonChat } from '../../client/chats.ts';
import { formatDayHeading } from '../../client/format.ts';
import { emptyList } from '../../client/store.ts';
import { cx } from '../../ui/cx.ts';
import { ScrollerItem, StartMark } from '../../ui/scroller.tsx';
import { messageElementId } from '../../widgets/show-message.ts';
import { chatColumn } from './column.ts';
import {
  ConversationContext,
  isOwn,
  threadEligible,
  useConversation,
  useConversationOf,
} from './conversation.ts';
import { layoutMessages, type MessageRow } from './layout.ts';
import { MessageBubble } from './message-bubble.tsx';
import { MessageLine } from './message-line.tsx';
import { NewMarker, Separator } from './separator.tsx';
import { MessageThread } from './thread.tsx';
import { useDrawnMessages } from './use-drawn-messages.ts';
import { useToday } from './use-today.ts';

/** The threads of a round, for the list in which they begin. */
export interface Threads {
  /** By the id of the message they answer. */
  replies: ReadonlyMap<string, readonly Message[]>;
  open: (messageId: string) => void;
  /** The message whose thread is open. */
  openId: string | null;
}

export interface MessageListProps {
  /** Oldest first. */
  messages: readonly Message[];
  chat: Chat;
  agent?: Agent | undefined;
  /** A conversation with the CEO or the reception. */
  isNorv: boolean;
  /** All agents, in chats of type "group"; elsewhere everything is by `agent`. */
  members?: readonly Agent[] | undefined;
  /** The message before which "Neu" stands. */
  newFrom?: string | null | undefined;
  /** Only in the main list of a chat of type "group". */
  threads?: Threads | undefined;
  /** The list is the thread of this message. */
  threadId?: string | undefined;
  /** All loaded messages are drawn and the beginning is near: the moment to load older ones. */
  onNearStart?: (() => void) | undefined;
}

/**
 * The messages of a chat or of a thread. It stands alone in a `MessageScroller` and brings its own column, the same as
 * the composer's.
 */
export function MessageList(props: MessageListProps) {
  const { messages, chat, newFrom, threads, onNearStart } = props;
  const conversation = useConversationOf(props);
  const { hidden, drawMore } = useDrawnMessages(messages, newFrom);
  useToday();

  const rows = layoutMessages(messages, {
    multiPerson: isMultiPersonChat(chat),
    members: props.members !== undefined,
    newFrom,
  });
  const onNear = hidden > 0 ? drawMore : onNearStart;
  return (
    <ConversationContext value={conversation}>
      <div className={cx('pt-2 pb-6', chatColumn(chat))}>
        {onNear && <StartMark onNear={onNear} />}
        {rows.slice(hidden).map(({ message, newDay, firstNew, ...place }) => (
          <Fragment key={message.id}>
            {newDay && (
              <div className="pt-6 pb-1">
                <Separator text={formatDayHeading(message.created)} />
              </div>
            )}
            {firstNew && (
              <div className="pt-3">
                <NewMarker />
              </div>
            )}
            <Row
              message={message}
              {...place}
              replies={threads && (threads.replies.get(message.id) ?? emptyList)}
              threadActive={threads?.openId === message.id}
              onThread={threads?.open}
            />
          </Fragment>
        ))}
      </div>
    </ConversationContext>
  );
}

interface RowProps extends Omit<MessageRow, 'newDay' | 'firstNew'> {
  /** Only where threads can begin. */
  replies: readonly Message[] | undefined;
  threadActive: boolean;
  onThread: ((messageId: string) => void) | undefined;
}

/** One message. It is drawn again only when it changes itself, or its replies. */
const Row = memo(function Row({ message, continues, live, layout, ...props }: RowProps) {
  const conversation = useConversation();
  const { replies, threadActive, onThread } = props;
  const thread = replies && onThread && { replies, active: threadActive, open: onThread };
  const own = isOwn(conversation, message);
  return (
    <ScrollerItem
      id={messageElementId(message.id)}
      anchor={own}
      className={layout === 'line' ? (continues ? undefined : 'pt-2.5') : continues ? 'pt-1.5' : 'pt-5'}
    >
      {layout === 'line' ? (
        <MessageLine message={message} continues={continues} live={live} thread={thread} />
      ) : (
        <div className="ui-reveals">
          <MessageBubble message={message} continues={continues} live={live} />
          {thread && threadEligible(message) && (
            <MessageThread message={message} thread={thread} align={own ? 'end' : 'start'} />
          )}
        </div>
      )}
    </ScrollerItem>
  );
}, sameRow);

function sameRow(before: RowProps, after: RowProps): boolean {
  return (Object.keys(after) as (keyof RowProps)[]).every((name) =>
    name === 'replies' ? sameList(before.replies, after.replies) : Object.is(before[name], after[name]),
  );
}

function sameList<T>(one: readonly T[] | undefined, other: readonly T[] | undefined): boolean {
  if (!one || !other) return one === other;
  return one.length === other.length && one.every((item, index) => item === other[index]);
}
