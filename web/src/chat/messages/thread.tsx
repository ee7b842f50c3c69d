import type { Message } from '@norv/shared/records/message';
import { emptyList } from '../../client/store.ts';
import { ThreadRepliesRow } from '../rounds/thread-replies-row.tsx';
import { useConversation } from './conversation.ts';
import { hasReactions, ReactionPicker } from './reactions.tsx';

/** The thread that begins or can begin at a message. */
export interface ThreadOfMessage {
  replies: readonly Message[];
  /** The thread is open beside the chat. */
  active: boolean;
  open: (messageId: string) => void;
}

export interface MessageThreadProps {
  message: Message;
  thread: ThreadOfMessage;
  align: 'start' | 'end';
  /** Used below messages with the "line" layout, whose toolbar has the reactions. */
  flush?: boolean;
}

export function MessageThread({ message, thread, align, flush }: MessageThreadProps) {
  const { chat, members } = useConversation();
  const hasReactionPicker = !flush && message.author === 'human' && !hasReactions(message);
  return (
    <ThreadRepliesRow
      replies={thread.replies}
      agents={members ?? emptyList}
      chat={chat}
      active={thread.active}
      onOpen={() => thread.open(message.id)}
      align={align}
      flush={flush}
      trailing={hasReactionPicker && <ReactionPicker message={message} align={align} />}
    />
  );
}
