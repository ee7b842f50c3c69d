import type { Agent } from '@norv/shared/records/agent';
import type { Chat } from '@norv/shared/records/chat';
import type { Message } from '@norv/shared/records/message';
import { useRef } from 'react';
import { isMultiPersonChat } from '../../client/chats.ts';
import { emptyList } from '../../client/store.ts';
import { ClickGuard } from '../../ui/click-guard.tsx';
import { cx } from '../../ui/cx.ts';
import { useOutgoing } from '../composer/outbox.ts';
import { chatColumn } from './column.ts';
import { ConversationContext, useConversationOf } from './conversation.ts';
import { layoutMessages, type MessageRow } from './layout.ts';
import { MessageStretch } from './message-stretch.tsx';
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
}

/**
 * The messages of a chat or of a thread. It stands alone in a `MessageScroller` and brings its own column, the same as
 * the composer's.
 */
export function MessageList(props: MessageListProps) {
  const { chat, newFrom, threads, threadId } = props;
  const conversation = useConversationOf(props);
  const outgoing = useOutgoing({ chatId: chat.id, threadId });
  const messages = outgoing.length > 0 ? [...props.messages, ...outgoing] : props.messages;
  const list = useRef<HTMLDivElement>(null);
  const stretches = useDrawnMessages(messages, list);
  const today = useToday();

  const kind = { multiPerson: isMultiPersonChat(chat), members: props.members !== undefined, newFrom };
  const rows = layoutMessages(messages, kind);
  const withThread = (row: MessageRow) => ({
    ...row,
    replies: threads && (threads.replies.get(row.message.id) ?? emptyList),
    threadActive: threads?.openId === row.message.id,
    onThread: threads?.open,
  });
  return (
    <ConversationContext value={conversation}>
      <ClickGuard ref={list} buttons="[data-card] .ui-button" className={cx('pt-2 pb-8', chatColumn(chat))}>
        {stretches.map(({ key, start, end, room }) => (
          <MessageStretch
            key={key}
            rows={room === undefined ? rows.slice(start, end).map(withThread) : emptyList}
            room={room}
            today={today}
          />
        ))}
      </ClickGuard>
    </ConversationContext>
  );
}
