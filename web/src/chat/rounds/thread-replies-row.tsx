/*
 * Draws the row under a round's message: a button to start a thread while there are no replies,
 * otherwise a button with faces, the number of replies and a note on the latest one. Both buttons
 * call the same callback to open the thread. The two parts of the filled row get the row's own
 * props and derive their content on each render. They rely on replies being ordered from oldest to
 * newest, since faces are collected from the front and the latest reply is read from the end.
 */
import type { Agent } from '@norv/shared/records/agent';
import type { Chat } from '@norv/shared/records/chat';
import type { Message } from '@norv/shared/records/message';
import type { ReactNode } from 'react';
import { formatClock } from '../../client/format.ts';
import { byId } from '../../client/lookup.ts';
import { messageUserId, speakerLabel } from '../../client/rules/rounds.ts';
import { useMyUserId } from '../../client/selectors.ts';
import { AgentAvatar } from '../../figures/agent-avatar.tsx';
import { cx } from '../../ui/cx.ts';
import { MessagesSquareIcon } from '../../ui/icons.ts';
import { InitialsAvatar } from '../../widgets/records/people.tsx';

export interface ThreadRepliesRowProps {
  replies: readonly Message[];
  agents: readonly Agent[];
  chat: Chat;
  /** The thread is open beside the chat. */
  active: boolean;
  onOpen: () => void;
  align: 'start' | 'end';
  /** Shown after the button, such as the reaction picker. */
  trailing?: ReactNode;
  /** Aligns the row with the text instead of the figures. */
  flush?: boolean;
}

/**
 * Limits the avatars alone; the number beside them still counts every reply.
 */
const FACES = 3;

/** The row below a message of a round: its thread's replies, or a button to start a thread. */
export function ThreadRepliesRow(props: ThreadRepliesRowProps) {
  const { replies, active, onOpen, align, trailing, flush } = props;
  // The flush option matters just for rows aligned to the start; with 'end' it has no effect.
  const place =
    align === 'end' ? 'justify-end' : flush ? '-ml-2 justify-start' : 'justify-start pl-6 md:pl-9';
  if (replies.length === 0) {
    return (
      <div className={cx('ui-reveal flex items-center gap-1', place)}>
        <button
          type="button"
          onClick={onOpen}
          className="flex min-h-7 items-center gap-1.5 rounded-control px-2 text-label text-text-3 hover:bg-quiet hover:text-text"
        >
          <MessagesSquareIcon aria-hidden className="size-3.5" />
          Im Thread antworten
        </button>
        {trailing}
      </div>
    );
  }
  return (
    <div className={cx('flex items-center gap-1', place)}>
      <button
        type="button"
        aria-pressed={active}
        onClick={onOpen}
        className="flex min-h-8 min-w-0 items-center gap-2 rounded-control border border-transparent px-2 text-label hover:border-line hover:bg-raised aria-pressed:border-line-strong aria-pressed:bg-raised"
      >
        <Faces {...props} />
        <span className="flex-none font-medium text-text-2">
          {replies.length} {replies.length === 1 ? 'Antwort' : 'Antworten'}
        </span>
        <LastReply {...props} />
      </button>
      {trailing}
    </div>
  );
}

/** The avatars of everybody who replied, in the order of their first reply. */
function Faces({ replies, agents, chat }: ThreadRepliesRowProps) {
  // Keyed by the writer's id, so nobody appears twice. Setting a key again keeps its first
  // position in a Map: replies by a, b and a give the faces a, b.
  const faces = new Map<string, ReactNode>();
  for (const reply of replies) {
    // Tested before each reply, so the loop stops once three different writers are found. Replies
    // by a, b, a, c and d show a, b and c.
    if (faces.size === FACES) break;
    if (reply.author === 'human') {
      const id = messageUserId(reply, chat);
      const name = speakerLabel(chat, id);
      faces.set(
        id,
        <InitialsAvatar
          name={name}
          size="sm"
          className="rounded-full [--edge:1.125rem] [--letters:0.5rem]"
        />,
      );
    } else {
      const agent = byId(agents, reply.agentId);
      // A reply whose agent isn't found adds no face, and the place stays free for a later writer.
      if (agent) faces.set(agent.id, <AgentAvatar agent={agent} size="xs" status={false} />);
    }
  }
  return (
    <span className="flex flex-none items-center">
      {[...faces].map(([id, face], index) => (
        <span key={id} className={cx('figure-over flex', index > 0 && '-ml-0.5')}>
          {face}
        </span>
      ))}
    </span>
  );
}

function LastReply({ replies, agents, chat }: ThreadRepliesRowProps) {
  const myId = useMyUserId();
  const last = replies.at(-1);
  if (!last) return null;
  // Looks through the whole thread and not just at the last reply, so an answer still being
  // written shows even when another reply was added after it.
  if (replies.some(({ status }) => status === 'streaming')) {
    return <span className="truncate text-text-3">· schreibt…</span>;
  }
  // A reply without a user id counts as one's own. The value also comes out true for agents'
  // replies without one, which does no harm because it is read just for human authors.
  const own = !last.userId || last.userId === myId;
  const author =
    last.author === 'human'
      ? own
        ? 'du'
        : speakerLabel(chat, last.userId ?? '')
      : (byId(agents, last.agentId)?.name ?? '');
  return (
    <span className="truncate text-text-3">
      · {author} {formatClock(last.created)}
    </span>
  );
}
