/*
 * Renders the messages that people write in a chat, the reader's own on the right and those of
 * others on the left. Both components stack attachments, a text bubble, the reaction bar and, if a
 * thread can begin there, the thread row. The picker for a first reaction stands beside the bubble
 * or in the thread row, depending on the message. Once a message has reactions, the bar brings its
 * own picker, so the other places leave theirs out.
 */
import type { Message } from '@norv/shared/records/message';
import { formatClock } from '../../client/format.ts';
import { cx } from '../../ui/cx.ts';
import { InitialsAvatar } from '../../widgets/records/people.tsx';
import { AttachmentList } from '../attachments/attachment-list.tsx';
import { authorName, useConversation } from './conversation.ts';
import { PersonText } from './message-text.tsx';
import { hasReactions, ReactionBar, ReactionPicker } from './reactions.tsx';
import { MessageThread, type MessageThreadProps, type ThreadOfMessage } from './thread.tsx';

interface PersonMessageProps {
  message: Message;
  /** Missing when no thread can begin at the message. */
  thread: ThreadOfMessage | undefined;
}

/** A message by the person who is reading. */
export function OwnMessage({ message, thread }: PersonMessageProps) {
  const { chat } = useConversation();
  // In rounds the row of the thread has the reaction picker. Replies within a thread have no such row.
  const hasReactionPicker =
    !hasReactions(message) && (chat.type !== 'group' || message.threadId !== undefined);
  // With text, the attachments get a row of their own above the bubble. Without text, they take
  // the bubble's place beside the picker.
  const files = message.attachments && <AttachmentList attachments={message.attachments} />;
  return (
    <div className="ui-reveals flex flex-col items-end gap-1.5">
      {message.text && files && <div className={WIDTH}>{files}</div>}
      <div className={cx('flex items-end justify-end gap-1', WIDTH)}>
        {hasReactionPicker && <ReactionPicker message={message} align="end" />}
        {message.text ? <Bubble message={message} className="rounded-br-[0.25rem]" /> : files}
      </div>
      <ReactionBar message={message} chat={chat} align="end" />
      {thread && <ThreadRow message={message} thread={thread} align="end" />}
    </div>
  );
}

const WIDTH = 'max-w-[88%] md:max-w-4/5';

/** A message by another person. */
export function OtherPersonsMessage(props: PersonMessageProps & { continues: boolean }) {
  const { message, continues, thread } = props;
  const conversation = useConversation();
  const name = authorName(conversation, message);
  // Only a reply within a thread has the picker beside its bubble. For a message with a thread
  // row, `MessageThread` adds it there.
  return (
    <div className="ui-reveals flex flex-col items-start gap-1.5">
      {!continues && (
        <p className="flex items-center gap-2 text-ui font-semibold">
          <InitialsAvatar name={name} size="sm" className="rounded-full" />
          {name}
        </p>
      )}
      {message.attachments && <AttachmentList attachments={message.attachments} align="start" />}
      <div className={cx('flex items-end gap-1', WIDTH)}>
        <Bubble message={message} className="rounded-bl-[0.25rem]" />
        {message.threadId && !hasReactions(message) && (
          <ReactionPicker message={message} align="start" inline />
        )}
      </div>
      <ReactionBar message={message} chat={conversation.chat} align="start" />
      {thread && <ThreadRow message={message} thread={thread} align="start" />}
    </div>
  );
}

function ThreadRow(props: MessageThreadProps) {
  // The row appears only on hover and uses the gap before the next message.
  const hidden = props.thread.replies.length === 0;
  // The negative bottom margin applies only at zero replies. From the first reply on, the row
  // takes up its full height.
  return (
    <div className={cx('-mt-1', hidden && '-mb-5 pointer-coarse:-mb-2')}>
      <MessageThread {...props} />
    </div>
  );
}

function Bubble({ message: { text, created }, className }: { message: Message; className: string }) {
  // Another person's message may consist of attachments alone, and an empty padded box would then
  // stand below them. `OwnMessage` checks the text itself.
  if (!text) return null;
  return (
    <div
      title={formatClock(created)}
      className={cx('min-w-0 rounded-bubble bg-quiet px-3.5 py-2', className)}
    >
      <PersonText text={text} />
    </div>
  );
}
