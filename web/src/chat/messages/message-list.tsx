import type { Agent } from '@norv/shared/records/agent';
import type { Chat } from '@norv/shared/records/chat';
import type { Message } from '@norv/shared/records/message';
import { useRef } from 'react';
import { isMultiPersonChat } from '../../client/rules/chats.ts';
import { emptyList } from '../../client/store.ts';
import { useToday } from '../../client/use-today.ts';
import { ClickGuard } from '../../ui/click-guard.tsx';
import { cx } from '../../ui/cx.ts';
import { useOutgoing } from '../composer/outbox.ts';
import { chatColumn } from './column.ts';
import { ConversationContext, useConversationOf } from './conversation.ts';
import { layoutMessages, type MessageRow } from './layout.ts';
import { MessageGroup } from './message-group.tsx';
import { useRenderedGroups } from './use-rendered-groups.ts';

/** The threads of a round, for its main message list. */
interface Threads {
  /** Replies by the id of the message that their thread answers. */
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
  /** All agents. Only for chats of type "group"; elsewhere `agent` is the only author. */
  members?: readonly Agent[] | undefined;
  /** The message before which "Neu" stands. */
  newFrom?: string | null | undefined;
  /** Only for the main list of a chat of type "group". */
  threads?: Threads | undefined;
  /** Set when the list shows the thread of this message. */
  threadId?: string | undefined;
}

/**
 * The messages of a chat or thread. Must be the only list in its `MessageScroller`. The list sets its own column
 * width, which is the same as the composer's.
 */
export function MessageList(props: MessageListProps) {
  const { chat, newFrom, threads, threadId } = props;
  const conversation = useConversationOf(props);
  const outgoing = useOutgoing({ chatId: chat.id, threadId });
  const messages = outgoing.length > 0 ? [...props.messages, ...outgoing] : props.messages;
  const list = useRef<HTMLDivElement>(null);
  const groups = useRenderedGroups(messages, list);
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
        {groups.map(({ key, start, end, placeholderHeight }) => (
          <MessageGroup
            key={key}
            rows={placeholderHeight === undefined ? rows.slice(start, end).map(withThread) : emptyList}
            placeholderHeight={placeholderHeight}
            today={today}
          />
        ))}
      </ClickGuard>
    </ConversationContext>
  );
}
