/*
 * Renders one chat of a project as a link row to that chat. `ProjectChatRow` picks the round or
 * the direct variant by the chat's type, and both work out a status and a preview line, then hand
 * them to `ChatLine`. `ChatLine` owns the layout and decides what stands at the right edge, since
 * it alone looks up whether an inbox item waits in the chat. The agents, the inbox and the
 * person's id come from the app store, so a caller passes only the chat.
 */
import { showInNeedsYou } from '@norv/shared/messages/needs-you';
import type { Agent } from '@norv/shared/records/agent';
import type { Chat } from '@norv/shared/records/chat';
import type { ReactNode } from 'react';
import { formatShortDate, previewText } from '../../../client/format.ts';
import { byId } from '../../../client/lookup.ts';
import { routeHash } from '../../../client/router.ts';
import { chatTitle } from '../../../client/rules/chats.ts';
import { roundStatus } from '../../../client/rules/round-status.ts';
import { groupAgents, speakerLabel } from '../../../client/rules/rounds.ts';
import { selectAgent, useMyUserId, useTasksView } from '../../../client/selectors.ts';
import { emptyList, useAppStore } from '../../../client/store.ts';
import { AgentAvatar } from '../../../figures/agent-avatar.tsx';
import { ChatAvatar } from '../../../figures/chat-avatar.tsx';
import { cx } from '../../../ui/cx.ts';
import { Badge } from '../../../ui/display/badge.tsx';

/** A chat of a project, on the project's page. */
export function ProjectChatRow({ c: chat }: { c: Chat }) {
  return chat.type === 'group' ? <ProjectRoundRow c={chat} /> : <ProjectDirectChatRow c={chat} />;
}

function ProjectRoundRow({ c: chat }: { c: Chat }) {
  const agents = useAppStore<readonly Agent[]>(({ app }) => app?.agents ?? emptyList);
  const myId = useMyUserId();
  // May be empty. `state` is then falsy and `ChatLine` shows the date of the last message instead.
  const status = roundStatus(chat, agents, myId);
  return (
    <ChatLine
      chat={chat}
      figure={<ChatAvatar chat={chat} />}
      title={chat.title}
      mark={<Badge>{chat.group?.mode === 'work' ? 'Arbeitsrunde' : 'Runde'}</Badge>}
      state={
        status && (
          <span className={status.tone === 'waiting' ? 'text-waiting' : undefined}>{status.text}</span>
        )
      }
      text={roundPreview(chat, agents, myId)}
    />
  );
}

/** The last message of a round with its author, or the members of an empty round. */
export function roundPreview(chat: Chat, agents: readonly Agent[], myId: string): string {
  const { lastMessage } = chat;
  // A round without messages has no author to name, so the names of its agents fill the line, for
  // example "Nova, Milo".
  if (!lastMessage) {
    return groupAgents(chat, agents)
      .map(({ name }) => name)
      .join(', ');
  }
  const { author, userId, agentId, text } = lastMessage;
  // A message without a `userId` counts as the person's own, so it is labelled "Du" like one that
  // carries their id.
  const isMine = !userId || userId === myId;
  const person = isMine ? 'Du' : speakerLabel(chat, userId);
  // An agent that is no longer in the list yields undefined here, and the line below then leaves
  // out the name and its colon.
  const name = author === 'human' ? person : byId(agents, agentId)?.name;
  // With the name "Nova" and the text "Fertig" this gives "Nova: Fertig". If no preview text is
  // left, "…" stands in, so the name is never followed by nothing.
  return `${name ? `${name}: ` : ''}${previewText(text) || '…'}`;
}

function ProjectDirectChatRow({ c: chat }: { c: Chat }) {
  const agent = useAppStore((state) => selectAgent(state, chat.agentId));
  const { lastMessage, running } = chat;
  // Before the first message the agent's role fills the line. The agent's name is put in front
  // further down, so an agent "Nova" gives "Nova · Du: Hallo" after a message from the person.
  const words = lastMessage
    ? `${lastMessage.author === 'human' ? 'Du: ' : ''}${previewText(lastMessage.text) || '…'}`
    : (agent?.role ?? '');
  return (
    <ChatLine
      chat={chat}
      figure={<AgentAvatar agent={agent} size="md" status={false} {...(!running && { mood: 'idle' })} />}
      title={chatTitle(chat)}
      isQuiet={!chat.topic}
      state={running && 'arbeitet…'}
      text={`${agent ? `${agent.name} · ` : ''}${words}`}
    />
  );
}

interface ChatLineProps {
  chat: Chat;
  figure: ReactNode;
  title: string;
  isQuiet?: boolean;
  mark?: ReactNode;
  /** Shown instead of the time, unless something waits for the person. */
  state: ReactNode;
  text: string;
}

function ChatLine({ chat, figure, title, isQuiet, mark, state, text }: ChatLineProps) {
  const tasksView = useTasksView();
  // Counts only inbox items that `showInNeedsYou` accepts for the current tasks view. The result
  // outranks `state` and the date, so a running chat that waits for an answer shows the badge.
  const isWaiting = useAppStore(({ needsYou }) =>
    needsYou.some((item) => item.chatId === chat.id && showInNeedsYou(item, tasksView)),
  );
  return (
    <a
      href={routeHash({ section: 'chats', id: chat.id })}
      className="flex min-h-14 items-center gap-3 rounded-control px-2 py-2 [contain-intrinsic-height:auto_3.5rem] [content-visibility:auto] hover:bg-quiet"
    >
      <span className="grid size-8 flex-none place-items-center">{figure}</span>
      <span className="grid min-w-0 flex-1">
        <span className="ui-row min-w-0 items-center gap-x-2">
          <span
            className={cx('ui-row-text max-w-max truncate text-head font-medium', isQuiet && 'text-text-2')}
          >
            {title}
          </span>
          {mark}
          <span className="ml-auto flex-none text-label text-text-3">
            {isWaiting ? (
              <Badge tone="waiting">wartet auf dich</Badge>
            ) : (
              state || (chat.lastMessage && formatShortDate(chat.lastMessage.created))
            )}
          </span>
        </span>
        <span className="truncate text-label text-text-3">{text}</span>
      </span>
    </a>
  );
}
