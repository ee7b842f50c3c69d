import type { Message } from '@norv/shared/records/message';
import { useEffect, useState } from 'react';
import { IconButton } from '../../ui/button.tsx';
import { cx } from '../../ui/cx.ts';
import { CheckIcon, CopyIcon } from '../../ui/icons.ts';
import { AnswerDetails } from './answer-details.tsx';
import { copyText } from './copy.ts';
import { hasReactions, ReactionPicker } from './reactions.tsx';

const COPIED_MS = 1500;

/** What can be done with an answer, right under it. */
export function AnswerActions({ message }: { message: Message }) {
  const [copied, setCopied] = useState(false);
  const copyable = message.text !== '' && message.card?.type !== 'call';

  useEffect(() => {
    if (!copied) return;
    const timer = setTimeout(() => setCopied(false), COPIED_MS);
    return () => clearTimeout(timer);
  }, [copied]);

  const copy = async () => setCopied(await copyText(message.text));
  return (
    <div
      className={cx(
        '-mt-1 flex min-h-7 items-center gap-2',
        // What only comes up with the pointer lies in the gap before the next message.
        message.status !== 'cancelled' && '-mb-5 pointer-coarse:-mb-2',
      )}
    >
      {message.status === 'cancelled' && <Cancelled />}
      <div className="ui-reveal -ml-1.5 flex items-center">
        {!hasReactions(message) && <ReactionPicker message={message} align="start" inline />}
        {copyable && (
          <IconButton
            label="Antwort kopieren"
            tooltip={copied ? 'Kopiert' : 'Kopieren'}
            size="xs"
            className="text-text-3"
            onClick={() => void copy()}
          >
            {copied ? <CheckIcon aria-hidden /> : <CopyIcon aria-hidden />}
          </IconButton>
        )}
        <AnswerDetails message={message} icon="more" onCopy={copyable ? () => void copy() : undefined} />
      </div>
      <span role="status" className="sr-only">
        {copied && 'Antwort kopiert'}
      </span>
    </div>
  );
}

export function Cancelled() {
  return <span className="text-label text-text-3">abgebrochen</span>;
}
