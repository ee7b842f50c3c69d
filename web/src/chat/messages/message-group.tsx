import type { Message } from '@norv/shared/records/message';
import { Fragment, memo, Suspense, useState } from 'react';
import { formatClock, formatDayHeading } from '../../client/format.ts';
import { cx } from '../../ui/cx.ts';
import { ScrollerItem, useScrollKeeper } from '../../ui/layout/scroller.tsx';
import { ItemBoundary } from '../../widgets/item-boundary.tsx';
import { messageElementId } from '../../widgets/show-message.ts';
import { isOutgoing } from '../composer/outbox.ts';
import { isOwn, speakerName, threadEligible, useConversation } from './conversation.ts';
import type { MessageRow } from './layout.ts';
import { MessageBubble } from './message-bubble.tsx';
import { MessageLine } from './message-line.tsx';
import { NewMarker, Separator } from './separator.tsx';

export interface RowProps extends MessageRow {
  /** Undefined in lists without threads. */
  replies: readonly Message[] | undefined;
  threadActive: boolean;
  onThread: ((messageId: string) => void) | undefined;
}

export interface MessageGroupProps {
  rows: readonly RowProps[];
  /** The height of the placeholder, or undefined while the messages are rendered. */
  placeholderHeight: number | undefined;
  /** Midnight of the current day, for headings such as "Heute". */
  today: number;
}

/**
 * A group of neighbouring messages that are rendered, or replaced by a placeholder, together. Renders again only when
 * one of them has changed.
 */
export const MessageGroup = memo(
  function MessageGroup({ rows, placeholderHeight, today }: MessageGroupProps) {
    return (
      <div className="flow-root" style={{ height: placeholderHeight }}>
        {rows.map((row) => (
          <Fragment key={row.message.id}>
            {row.newDay && (
              <div className="pt-6 pb-1">
                <Separator text={formatDayHeading(row.message.created, today)} />
              </div>
            )}
            {row.firstNew && (
              <div className="pt-3">
                <NewMarker />
              </div>
            )}
            <Row {...row} />
          </Fragment>
        ))}
      </div>
    );
  },
  (before, after) =>
    before.today === after.today &&
    before.placeholderHeight === after.placeholderHeight &&
    sameList(before.rows, after.rows, sameRow),
);

/** Space above a message: within a block, and between two blocks. */
const GAPS = {
  line: { within: undefined, between: 'pt-2.5' },
  bubble: { within: 'pt-1.5', between: 'pt-5' },
};

/** Dims a message that is being sent, with a delay because most are stored sooner. */
const FADING = 'opacity-50 transition-opacity delay-300 duration-300 starting:opacity-100';

/** One message. Renders again only when the message, its layout or its replies change. */
const Row = memo(function Row({ message, continues, live, layout, ...props }: RowProps) {
  const conversation = useConversation();
  const { replies, threadActive, onThread } = props;
  const thread = replies && onThread && { replies, active: threadActive, open: onThread };
  const own = isOwn(conversation, message);
  // The code of a card may still be loading. While a chat opens, the whole chat waits for it. Messages that are
  // rendered later suspend alone, so that the rest stays visible and in its place.
  const keeper = useScrollKeeper();
  const [Around] = useState(() => (keeper?.current ? Suspense : Fragment));
  return (
    <ScrollerItem
      // In a thread, its first message gets no id: the chat's main list already has an element with that id.
      id={message.id === conversation.threadId ? undefined : messageElementId(message.id)}
      anchor={own}
      inert={isOutgoing(message)}
      // The toolbar of a message lies in the gap before the next one, so the gap must not catch the pointer.
      className={cx(
        'pointer-events-none flow-root *:pointer-events-auto',
        GAPS[layout][continues ? 'within' : 'between'],
        isOutgoing(message) && FADING,
      )}
    >
      <Around>
        <ItemBoundary item={message} text={message.text}>
          {layout === 'line' ? (
            <MessageLine message={message} continues={continues} live={live} thread={thread} />
          ) : (
            <article
              aria-label={`${speakerName(conversation, message)}, ${formatClock(message.created)}`}
              className="ui-reveals"
            >
              <MessageBubble
                message={message}
                continues={continues}
                live={live}
                thread={threadEligible(message) ? thread : undefined}
              />
            </article>
          )}
        </ItemBoundary>
      </Around>{' '}
    </ScrollerItem>
  );
}, sameRow);

function sameRow(before: RowProps, after: RowProps): boolean {
  return (
    before.message === after.message &&
    before.newDay === after.newDay &&
    before.firstNew === after.firstNew &&
    before.continues === after.continues &&
    before.live === after.live &&
    before.layout === after.layout &&
    before.threadActive === after.threadActive &&
    before.onThread === after.onThread &&
    sameList(before.replies, after.replies, Object.is)
  );
}

function sameList<T>(
  one: readonly T[] | undefined,
  other: readonly T[] | undefined,
  same: (one: T, other: T) => boolean,
): boolean {
  if (one === other) return true;
  return (
    one?.length === other?.length &&
    (one ?? []).every((item, index) => {
      const counterpart = other?.[index];
      return counterpart !== undefined && same(item, counterpart);
    })
  );
}
