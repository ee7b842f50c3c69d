/*
 * Draws the row below a finished answer: a note if it was cut off, its thread if it has replies,
 * and a group of small buttons to react, copy, reply and open the details. The copy function is
 * made once here and handed on to the details, so both places copy the same content and the row's
 * button confirms it either way.
 */
import type { Message } from '@norv/shared/records/message';
import { useRef } from 'react';
import { IconButton } from '../../ui/controls/button.tsx';
import { cx } from '../../ui/cx.ts';
import { CheckIcon, CopyIcon, MessagesSquareIcon } from '../../ui/icons.ts';
import { useCopy } from '../../widgets/copy.ts';
import { AnswerDetails } from './answer-details.tsx';
import { messageCopy } from './message-copy.ts';
import { hasReactions, ReactionPicker } from './reactions.tsx';
import { MessageThread, type ThreadOfMessage } from './thread.tsx';

export interface AnswerActionsProps {
  message: Message;
  /** Missing when no thread can begin at the answer. */
  thread: ThreadOfMessage | undefined;
}

/** The row of actions below an answer. */
export function AnswerActions({ message, thread }: AnswerActionsProps) {
  const { copied, copy } = useCopy();
  const row = useRef<HTMLDivElement>(null);
  // Reads the row's element at the click, because the ref is still null during the first render.
  const copyAnswer = () => void copy(...messageCopy(message, row.current));
  // With replies, the thread itself stands in the row. Without any, a button among the other
  // actions offers to begin one, so the two never appear together.
  const replied = thread !== undefined && thread.replies.length > 0;
  // A call's text is not displayed in the answer, so there is nothing to copy. The same flag
  // removes the copy button from the details.
  const copyable = message.text !== '' && message.card?.type !== 'call';

  // The negative margin applies only if nothing permanent stands in the row, as a note or a thread
  // would otherwise run into the next message. The status element stays mounted while empty, so
  // that screen readers announce the text when it arrives.
  return (
    <div
      ref={row}
      className={cx(
        '-mt-1 flex min-h-7 flex-wrap items-center gap-x-2',
        // Actions that appear only on hover use the gap before the next message.
        message.status !== 'cancelled' && !replied && '-mb-5 pointer-coarse:-mb-2',
      )}
    >
      {message.status === 'cancelled' && <Cancelled message={message} />}
      {replied && <MessageThread message={message} thread={thread} align="start" flush />}
      <div className="ui-reveal -ml-1.5 flex items-center">
        {!hasReactions(message) && <ReactionPicker message={message} align="start" inline />}
        {copyable && (
          <IconButton
            label="Antwort kopieren"
            tooltip={copied ? 'Kopiert' : 'Kopieren'}
            size="xs"
            className="text-text-3"
            onClick={copyAnswer}
          >
            {copied ? <CheckIcon aria-hidden /> : <CopyIcon aria-hidden />}
          </IconButton>
        )}
        {thread && !replied && (
          <IconButton
            label="Im Thread antworten"
            size="xs"
            className="text-text-3"
            onClick={() => thread.open(message.id)}
          >
            <MessagesSquareIcon aria-hidden />
          </IconButton>
        )}
        <AnswerDetails message={message} icon="more" onCopy={copyable ? copyAnswer : undefined} />
      </div>
      <span role="status" className="sr-only">
        {copied && 'Antwort kopiert'}
      </span>
    </div>
  );
}

/** Marks an answer that was cut off. A person who did not stop it learns why, and how to get the rest. */
export function Cancelled({ message }: Pick<AnswerActionsProps, 'message'>) {
  // The explanation appears only for an answer cut by a restart. A person who stopped it sees the
  // single word.
  return (
    <span className="text-label text-text-3">
      abgebrochen
      {message.cutByRestart && ', weil norvd neu gestartet wurde. Wenn dir etwas fehlt, frag noch einmal.'}
    </span>
  );
}
