/*
 * Shows one message as a row in a chat of several people, with a figure or a time on the left and
 * the content on the right. Names and figure are derived from the chat's shared data, which comes
 * from the context. The row and its toolbar depend on each other: CSS reveals the toolbar on hover
 * or focus of the row, and copying finds the rendered answer by going from the toolbar to its
 * parent.
 */
import type { Message } from '@norv/shared/records/message';
import { ofAgent } from '@norv/shared/text';
import { useRef } from 'react';
import { formatClock } from '../../client/format.ts';
import { REACTION_EMOJI } from '../../client/rules/chats.ts';
import { IconButton } from '../../ui/controls/button.tsx';
import { cx } from '../../ui/cx.ts';
import { Badge } from '../../ui/display/badge.tsx';
import { CopyIcon, EllipsisIcon, MessagesSquareIcon } from '../../ui/icons.ts';
import { DropdownMenu, MenuItem } from '../../ui/layers/menu.tsx';
import { toast } from '../../ui/layers/toast.tsx';
import { copyText } from '../../widgets/copy.ts';
import { InitialsAvatar } from '../../widgets/records/people.tsx';
import { AttachmentList } from '../attachments/attachment-list.tsx';
import { Cancelled } from './answer-actions.tsx';
import { AnswerDetails } from './answer-details.tsx';
import { AuthorFigure } from './author-figure.tsx';
import { ChatMessageCard } from './chat-message-card.tsx';
import { agentAuthorName, authorAgent, authorName, threadEligible, useConversation } from './conversation.ts';
import { messageCopy } from './message-copy.ts';
import { ActivityLine, AgentText, PersonText } from './message-text.tsx';
import { ReactionBar, ReactionPicker, reactToMessage } from './reactions.tsx';
import { Recalled } from './recalled.tsx';
import { MessageThread, type ThreadOfMessage } from './thread.tsx';

export interface MessageLineProps {
  message: Message;
  continues: boolean;
  live: boolean;
  /**
   * Also given for messages that cannot start a thread, so eligibility is tested where the toolbar
   * gets its action.
   */
  thread: ThreadOfMessage | undefined;
}

/** A message in a chat of several people: left-aligned, with name and time. */
export function MessageLine({ message, continues, live, thread }: MessageLineProps) {
  const conversation = useConversation();
  const { author, status, text, card, attachments, recalled, created, written } = message;
  const byAgent = author === 'agent';
  // Can be undefined for an agent that has left; the name is looked up separately and still
  // resolves, at worst to "Agent".
  const agent = byAgent ? authorAgent(conversation, message) : undefined;
  const name = byAgent ? agentAuthorName(conversation, message) : authorName(conversation, message);
  const streaming = status === 'streaming';
  // A continued message shows its time on the left on hover, in place of figure and name. During
  // streaming, empty text without an activity gives "denkt nach…", while text without an activity
  // gives no such line. The toolbar is left out until streaming ends, and a thread is drawn only
  // once it has replies.
  return (
    <article
      // biome-ignore lint/a11y/noNoninteractiveTabindex: with the focus on a message its tools come up
      tabIndex={0}
      aria-label={`${name}, ${formatClock(created)}`}
      className="group/line relative -mx-2 grid grid-cols-[2rem_minmax(0,1fr)] gap-x-3 rounded-card px-2 py-0.5 hover:bg-quiet/60 focus-visible:bg-quiet/60"
    >
      {continues ? (
        <time className="pt-1 text-center text-[0.625rem] text-text-3 tabular-nums opacity-0 group-hover/line:opacity-100">
          {formatClock(created)}
        </time>
      ) : byAgent ? (
        <AuthorFigure
          message={message}
          agent={agent}
          name={name}
          live={live}
          hint={`Profil ${ofAgent(name)}`}
        />
      ) : (
        <InitialsAvatar name={name} className="rounded-full" />
      )}
      <div className="flex max-w-4xl min-w-0 flex-col gap-1.5">
        {!continues && (
          <p className={cx('flex items-baseline gap-2', text && '-mb-1.5')}>
            <b className="truncate text-head font-semibold">{name}</b>
            {byAgent && <Badge className="h-4 self-center px-1.5 text-[0.625rem]">Agent</Badge>}
            <time dateTime={created} title={fullTime(created)} className="flex-none text-label text-text-3">
              {formatClock(created)}
            </time>
          </p>
        )}
        {written && (
          <p className="text-label text-text-2">
            Schon um {formatClock(written)} geschrieben, erst um {formatClock(created)} angekommen
          </p>
        )}
        {text && (byAgent ? <AgentText message={message} /> : <PersonText text={text} />)}
        {streaming && (!text || message.activity) && (
          <ActivityLine>{message.activity ?? 'denkt nach'}…</ActivityLine>
        )}
        {attachments && <AttachmentList attachments={attachments} align="start" />}
        {card && (
          <div className="empty:hidden max-md:-ml-11">
            <ChatMessageCard message={message} />
          </div>
        )}
        {!streaming && recalled && <Recalled list={recalled} />}
        <ReactionBar message={message} chat={conversation.chat} align="start" />
        {status === 'cancelled' && <Cancelled message={message} />}
        {thread && thread.replies.length > 0 && (
          <MessageThread message={message} thread={thread} align="start" flush />
        )}
      </div>
      {!streaming && (
        <Tools message={message} onThread={threadEligible(message) ? thread?.open : undefined} />
      )}
    </article>
  );
}

interface ToolsProps {
  message: Message;
  /**
   * Undefined hides both ways into the thread, the button and the menu entry.
   */
  onThread: ((messageId: string) => void) | undefined;
}

/** The message's toolbar. It overlaps the upper edge of the message and takes no space of its own. */
function Tools({ message, onThread }: ToolsProps) {
  const { costs } = useConversation();
  const { id, author, text, costEur, tokens } = message;
  // Costs count only if `costs` is on, tokens regardless. With `costs` off, a cost of 0.02 and
  // null tokens give no details button; with 500 tokens it appears. A cost of 0 is not null and so
  // counts.
  const hasDetails = author === 'agent' && ((costs && costEur !== null) || tokens !== null);
  // `messageCopy` searches the parent of this element for the rendered answer, so the toolbar must
  // stay a direct child of the article.
  const tools = useRef<HTMLDivElement>(null);
  const copy = async () => {
    // The ref is read at the click, when the toolbar is mounted. The success toast waits for the
    // result and stays away if `copyText` answers false.
    if (await copyText(...messageCopy(message, tools.current))) toast('Kopiert');
  };
  // The toolbar stays in the page, merely invisible. Focus on the article itself also matches
  // `focus-within`, which makes the buttons visible and so reachable by keyboard. The
  // `has-aria-expanded` rule keeps the toolbar up while a menu is open and the pointer has left
  // the row.
  return (
    <div
      ref={tools}
      className={cx(
        'invisible absolute -top-3.5 right-2 flex items-center rounded-control border border-line bg-raised p-0.5 shadow-raised',
        'group-focus-within/line:visible group-hover/line:visible has-aria-expanded:visible',
      )}
    >
      {REACTION_EMOJI.slice(0, 3).map((emoji) => (
        <IconButton
          key={emoji}
          label={`Mit ${emoji} reagieren`}
          size="xs"
          onClick={() => void reactToMessage(id, emoji)}
        >
          {emoji}
        </IconButton>
      ))}
      <ReactionPicker message={message} align="end" inline />
      {onThread && (
        <IconButton
          label="Im Thread antworten"
          size="xs"
          className="text-text-3"
          onClick={() => onThread(id)}
        >
          <MessagesSquareIcon aria-hidden />
        </IconButton>
      )}
      {hasDetails && <AnswerDetails message={message} icon="info" />}
      {text && (
        <DropdownMenu
          align="end"
          trigger={
            <IconButton label="Weitere Aktionen" size="xs" className="text-text-3">
              <EllipsisIcon aria-hidden />
            </IconButton>
          }
        >
          <MenuItem icon={<CopyIcon aria-hidden />} onSelect={() => void copy()}>
            Text kopieren
          </MenuItem>
          {onThread && (
            <MenuItem icon={<MessagesSquareIcon aria-hidden />} onSelect={() => onThread(id)}>
              Im Thread antworten
            </MenuItem>
          )}
        </DropdownMenu>
      )}
    </div>
  );
}

/**
 * Created once and reused for every row, since building a formatter costs far more than using it.
 * The language is fixed to German, while the time zone is the browser's.
 */
const full = new Intl.DateTimeFormat('de-DE', { dateStyle: 'full', timeStyle: 'short' });

/**
 * Throws a RangeError if the text is not a valid date.
 */
function fullTime(time: string): string {
  return full.format(new Date(time));
}
