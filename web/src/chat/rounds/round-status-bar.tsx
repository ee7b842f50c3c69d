/*
 * Condenses a round's state and its streaming message into a single line. The order of the checks
 * decides what is shown: a post being written or a running round comes before people typing, and
 * both come before the resting states. Among those, lost agents come before waiting, and waiting
 * before paused. A thread has a narrower rule and shows just an agent writing in that thread. The
 * parts receive the group as their own prop, because the bar has already checked that it exists.
 */
import type { Chat } from '@norv/shared/records/chat';
import type { Message } from '@norv/shared/records/message';
import type { GroupInfo } from '@norv/shared/records/round';
import type { ReactNode } from 'react';
import { api } from '../../client/api/index.ts';
import { useTypingPeople } from '../../client/events/typing.ts';
import { byId } from '../../client/lookup.ts';
import { isOwnSentence } from '../../client/rules/activity.ts';
import { isDirectMessage, isMultiPersonChat } from '../../client/rules/chats.ts';
import { roundPass } from '../../client/rules/round-pass.ts';
import { waitingForText } from '../../client/rules/rounds.ts';
import { useBudgetsEnabled, useMyUserId } from '../../client/selectors.ts';
import { AgentAvatar } from '../../figures/agent-avatar.tsx';
import { lazyView } from '../../shell/lazy-view.tsx';
import { OverlayBoundary } from '../../shell/view-boundary.tsx';
import { Button } from '../../ui/controls/button.tsx';
import { StatusDot } from '../../ui/display/badge.tsx';
import { SquareIcon } from '../../ui/icons.ts';
import { ComposerBar, TypingDots } from '../../widgets/panel.tsx';
import { peopleTypingLabel, useGroupAgents } from '../../widgets/records/rounds.tsx';
import { RoundWaitActions } from './round-wait-actions.tsx';

/**
 * Picked from the module by name, because the module has no default export.
 */
const RoundWithoutAgents = lazyView(
  async () => (await import('./round-without-agents.tsx')).RoundWithoutAgents,
);

export interface RoundStatusBarProps {
  chat: Chat;
  messages: readonly Message[];
  /** Limits the status to this thread. */
  threadId?: string | undefined;
}

/**
 * The status line above a round's composer: who writes, who is next, and for whom the round waits. It keeps its
 * height while empty.
 */
export function RoundStatusBar({ chat, messages, threadId }: RoundStatusBarProps) {
  // Both this hook and the label come before the early return, so the hook also runs for a chat
  // without a group and the order of hooks stays the same.
  const typing = peopleTypingLabel(chat, useTypingPeople(chat.id));
  if (!chat.group) return null;
  // Takes priority over the round's status: while an agent's message is streaming, the line names
  // its writer even if the status is no longer 'running'.
  const post = currentPost(messages);
  return (
    <ComposerBar wide={isMultiPersonChat(chat)}>
      {threadId ? (
        post?.threadId === threadId && <Speaker chat={chat} round={chat.group} post={post} inThread />
      ) : post || chat.group.status === 'running' ? (
        <Running chat={chat} round={chat.group} post={post} typing={typing} />
      ) : typing ? (
        <>
          <TypingDots />
          <span className="truncate">{typing} …</span>
        </>
      ) : (
        <Resting chat={chat} round={chat.group} messages={messages} />
      )}
    </ComposerBar>
  );
}

interface PartProps {
  chat: Chat;
  round: GroupInfo;
  /** The post that an agent is writing. */
  post: Message | undefined;
}

/**
 * Can also appear for a post that still streams after the round has left 'running'. The stop
 * button is missing then, since it depends on the status and not on the post.
 */
function Running({ typing, ...props }: PartProps & { typing: string | undefined }) {
  const { chat, round } = props;
  const agents = useGroupAgents(chat);
  // Ids without a known agent vanish, because flatMap adds nothing for an empty list. With a and x
  // as next and x unknown, just the name of a remains.
  const next = (round.next ?? []).flatMap((id) => byId(agents, id)?.name ?? []);
  return (
    <>
      <Speaker {...props} />
      {/* When space is short, the next speakers are cut before the current one. */}
      <span className="min-w-0 shrink-1000 truncate">
        {next.length > 0 && `· als Nächstes: ${next.join(', ')} `}
        {typing && `· ${typing} …`}
      </span>
      {round.status === 'running' && (
        <Button
          variant="ghost"
          size="xs"
          className="ml-auto rounded-full"
          // The composer says what becomes of it.
          onClick={() => void api.stop(chat.id).catch(() => {})}
        >
          <SquareIcon aria-hidden className="size-2.5 fill-current" />
          Stopp
        </Button>
      )}
    </>
  );
}

function Speaker({ chat, round, post, inThread }: PartProps & { inThread?: boolean }) {
  // An existing post decides alone who speaks; the round's speaker counts just while there is no
  // post. If the agent isn't found either way, the line says that the moderator is choosing.
  const speaker = byId(useGroupAgents(chat), post ? post.agentId : round.speaker);
  if (!speaker) {
    return (
      <>
        <TypingDots />
        <span className="truncate">Moderator überlegt, wer dran ist</span>
      </>
    );
  }
  // Text outranks the activity: once the post has its first characters, the line says that the
  // agent writes. Before that it shows the post's activity, or that the agent is thinking if there
  // is none.
  const activity = post?.text ? 'schreibt' : (post?.activity ?? 'denkt nach');
  return (
    <>
      <AgentAvatar agent={speaker} size="sm" status={false} mood={post?.text ? 'answering' : 'thinking'} />
      <span className="min-w-0 truncate">
        <b className="font-medium text-text">{speaker.name}</b>
        {isOwnSentence(activity) ? ': ' : ' '}
        {activity}
        {post?.threadId && !inThread && ' im Thread'}
      </span>
      <TypingDots />
    </>
  );
}

function Resting({ chat, round, messages }: Omit<PartProps, 'post'> & { messages: readonly Message[] }) {
  const myId = useMyUserId();
  // Needed just for the paused line at the end, but read here because useBudgetsEnabled is a hook
  // and must not come after a conditional return.
  const { posts, limit } = roundPass(round, useBudgetsEnabled());
  // Checked before the status, so a waiting or paused round without agents shows the notice and
  // not whom it waits for.
  if (hasLostAgents(chat, round, messages)) {
    return (
      <OverlayBoundary>
        <RoundWithoutAgents chat={chat} />
      </OverlayBoundary>
    );
  }
  if (round.status === 'waiting') {
    return (
      <Waiting actions={<RoundWaitActions chat={chat} messages={messages} />}>
        Die Runde wartet auf {waitingForText(chat, myId, messages)}
      </Waiting>
    );
  }
  // Any status other than waiting or paused leaves the bar empty. For a paused round, the hint
  // about the card depends on the pass being used up: 12 posts with a limit of 12 show it, 11
  // don't.
  if (round.status !== 'paused') return null;
  return (
    <Waiting>Die Runde ist pausiert — weiter mit ▷ oben{posts >= limit && ' oder auf der Karte'}</Waiting>
  );
}

/** Whether a round has lost all its agents. A round of people in which no agent has ever answered doesn't count. */
function hasLostAgents(chat: Chat, round: GroupInfo, messages: readonly Message[]): boolean {
  // One remaining member, or a direct message, settles it as no. After that, a round with one
  // person counts as having lost its agents, while one with several people also needs a message by
  // an agent. The search covers just the messages passed in.
  if (round.members.length > 0 || isDirectMessage(chat)) return false;
  return !isMultiPersonChat(chat) || messages.some(({ author }) => author === 'agent');
}

/** The line for a waiting round. On phones the actions wrap below the text, so that the text stays readable in full. */
function Waiting({ actions, children }: { actions?: ReactNode; children: ReactNode }) {
  return (
    <div className="flex min-w-0 flex-1 flex-wrap items-center justify-between gap-x-4">
      <span className="flex min-w-0 items-center gap-2">
        <StatusDot tone="waiting" size="sm" />
        <span className="min-w-0">{children}</span>
      </span>
      {actions && <span className="flex flex-wrap max-sm:-ml-2">{actions}</span>}
    </div>
  );
}

function currentPost(messages: readonly Message[]): Message | undefined {
  // Searches from the end, so the newest post wins if several agents stream at once.
  return messages.findLast(({ status, author }) => status === 'streaming' && author === 'agent');
}
