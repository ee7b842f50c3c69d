/*
 * Draws the rows of a task's timeline, one component for messages and one for steps. A message is
 * laid out by its author: a centred line for the system, a bubble for people, and a wide row with
 * avatar, card, time and cost for the rest. Names of agents and people are looked up in the store,
 * while the wording and mark of a step come from the caller.
 */
import { plainMentions } from '@norv/shared/messages/mentions';
import type { Message } from '@norv/shared/records/message';
import type { Step } from '@norv/shared/records/task';
import { MessageCard } from '../../cards/message-card.tsx';
import { AttachmentList } from '../../chat/attachments/attachment-list.tsx';
import { formatClock, formatEuro } from '../../client/format.ts';
import type { StepMark } from '../../client/rules/decisions.ts';
import { speakerLabel } from '../../client/rules/rounds.ts';
import { selectAgent, selectChat, selectMyUserId } from '../../client/selectors.ts';
import { type ClientState, useAppStore } from '../../client/store.ts';
import { AgentAvatar } from '../../figures/agent-avatar.tsx';
import { cx } from '../../ui/cx.ts';
import { EllipsisIcon, WrenchIcon } from '../../ui/icons.ts';
import { ItemBoundary } from '../../widgets/item-boundary.tsx';
import { MarkdownView } from '../../widgets/markdown/markdown-view.tsx';
import { CostsOnly } from '../../widgets/page.tsx';
import { InitialsAvatar } from '../../widgets/records/people.tsx';
import { ToneBadge } from '../../widgets/records/status.tsx';

/** A message of the task's chat. */
export function TaskMessageRow({ message }: { message: Message }) {
  // The store lookups and the conversion of mentions run in MessageContent, and so beneath the
  // boundary. The boundary itself gets the text as stored, with its mentions unconverted.
  return (
    <ItemBoundary item={message} text={message.text}>
      <MessageContent message={message} />
    </ItemBoundary>
  );
}

function MessageContent({ message }: { message: Message }) {
  // Both lookups stand before the returns by author, because React needs the same hooks in the
  // same order on each render.
  const agent = useAppStore((state) => selectAgent(state, message.agentId));
  const otherPerson = useAppStore((state) => otherPersonName(state, message));
  const { author, attachments = [], created, costEur } = message;
  // May be empty, for instance when a message consists of attachments only. The branches for
  // people and agents then leave out the text element, so no empty bubble appears.
  const text = plainMentions(message.text);
  if (author === 'system') return <p className="py-1 text-center text-label text-text-3">{text}</p>;
  if (author === 'human') {
    // A name means that someone else wrote the message: it goes to the left beneath that name.
    // With null it goes to the right without one, as the reader's own messages do.
    return (
      <div className={cx('flex flex-col gap-2 py-2', otherPerson ? 'items-start' : 'items-end')}>
        {otherPerson && (
          <p className="flex items-center gap-2 text-ui font-semibold">
            <InitialsAvatar name={otherPerson} size="sm" className="rounded-full" />
            {otherPerson}
          </p>
        )}
        {text && (
          <p className="max-w-[85%] rounded-bubble bg-quiet px-3.5 py-2 text-head wrap-anywhere whitespace-pre-wrap">
            {text}
          </p>
        )}
        <AttachmentList attachments={attachments} align={otherPerson ? 'start' : 'end'} />
      </div>
    );
  }
  // Reached by each author other than 'system' and 'human'. Only this layout shows the message's
  // card and cost. A cost of 0 is still shown, since only null hides it.
  return (
    <div className="grid grid-cols-[1.75rem_minmax(0,1fr)] gap-x-3 py-2">
      <AgentAvatar agent={agent} status={false} size="md" />
      <div className="grid min-w-0 gap-2">
        {text && <MarkdownView text={text} className="text-head" />}
        <AttachmentList attachments={attachments} align="start" />
        <MessageCard message={message} />
        <p className="text-label text-text-3 tabular-nums">
          <time dateTime={created}>{formatClock(created)}</time>
          {costEur !== null && <CostsOnly> · {formatEuro(costEur)}</CostsOnly>}
        </p>
      </div>
    </div>
  );
}

/** The name of the person in a round who wrote the message; null if the person reading wrote it, or no person. */
function otherPersonName(state: ClientState, { author, userId, chatId }: Message): string | null {
  // If the reader is u1, a message by u1 gives null here, while one by u2 goes on to the label
  // from the chat.
  if (author !== 'human' || !userId || userId === selectMyUserId(state)) return null;
  const chat = selectChat(state, chatId);
  // Without the chat in the store there is nothing to take a label from, so the message is drawn
  // without a name.
  return chat ? speakerLabel(chat, userId) : null;
}

export interface TaskStepRowProps {
  step: Step;
  /** The text for the step and the decision about it. */
  view: StepMark | undefined;
}

/** One step of a run. Notes of the agent are shown in full. */
export function TaskStepRow({ step, view }: TaskStepRowProps) {
  // The step's own summary is used only if the view or its summary is missing; an empty summary in
  // the view would be kept.
  const text = view?.summary ?? step.summary;
  const mark = view?.mark;
  // Decides the layout as well as the icon. A note wraps over several lines, while other steps are
  // cut to one line and carry their full text in the title.
  const isNote = step.tool === 'note';
  const Glyph = isNote ? EllipsisIcon : WrenchIcon;
  return (
    <div className="flex min-h-7 items-start gap-3 py-1 text-ui text-text-2">
      <span className="grid h-5 w-7 flex-none place-items-center text-text-3">
        <Glyph aria-hidden className="size-3.5" />
      </span>
      {isNote ? (
        <p className="min-w-0 flex-1 wrap-anywhere italic">{text}</p>
      ) : (
        <p title={text} className="min-w-0 flex-1 truncate">
          {text}
        </p>
      )}
      {mark && <ToneBadge tone={mark.tone}>{mark.label}</ToneBadge>}
      <time dateTime={step.created} className="flex-none text-label/[1.125rem] text-text-3 tabular-nums">
        {formatClock(step.created)}
      </time>
    </div>
  );
}
