/*
 * Lists the rounds in the sidebar and marks those with typing people, a status or new messages.
 * The group reads the shared state once and turns it into plain values for each chat. The memoised
 * rows receive these and choose one status dot, so a change in one round needn't redraw the
 * others.
 */
import type { Chat } from '@norv/shared/records/chat';
import { memo } from 'react';
import { useTypingByChat } from '../../client/events/typing.ts';
import type { Route } from '../../client/router.ts';
import { roundStatus } from '../../client/rules/round-status.ts';
import { useMyUserId } from '../../client/selectors.ts';
import { emptyList, useAppStore } from '../../client/store.ts';
import { ChatAvatarStack } from '../../figures/chat-avatar.tsx';
import { IconButton } from '../../ui/controls/button.tsx';
import { StatusDot } from '../../ui/display/badge.tsx';
import { PlusIcon, UsersIcon } from '../../ui/icons.ts';
import { SidebarGroup, SidebarItem } from '../../ui/layout/sidebar.tsx';
import { openNewRound, peopleTypingLabel } from '../../widgets/records/rounds.tsx';
import { useIsNew, useRounds } from './chat-state.ts';
import { SidebarLink, useLeaveSidebar } from './link.tsx';
import { useFirstRows } from './use-first-rows.ts';

export function RoundsGroup({ route }: { route: Route }) {
  // The id of another section is not a chat id, so outside of chats no row is active.
  const openId = route.section === 'chats' ? route.id : undefined;
  // Long lists grow by 30 rows per frame: 70 rounds appear as 30, then 60, then the full list. An
  // empty list comes back as it is, so the hint for an empty group below stays correct.
  const rounds = useFirstRows(useRounds(openId));
  // This and the typing hook return lookup functions, because hooks can't be called inside the map
  // over the rounds.
  const isNew = useIsNew(openId);
  const typingIn = useTypingByChat();
  const leave = useLeaveSidebar();
  return (
    <SidebarGroup
      label="Runden"
      action={
        <IconButton
          label="Neue Runde"
          tooltip="Neue Runde — mehrere in einem Chat"
          size="xs"
          side="right"
          onClick={() => leave(openNewRound)}
        >
          <PlusIcon aria-hidden />
        </IconButton>
      }
    >
      {rounds.map((chat) => (
        <RoundRow
          key={chat.id}
          chat={chat}
          active={chat.id === openId}
          isNew={isNew(chat)}
          typing={peopleTypingLabel(chat, typingIn(chat.id))}
        />
      ))}
      {rounds.length === 0 && (
        <SidebarItem
          label="Mehrere Agenten in einem Chat"
          icon={<UsersIcon aria-hidden />}
          onClick={() => leave(openNewRound)}
        />
      )}
    </SidebarGroup>
  );
}

/**
 * Apart from the chat, these are booleans and a string, which compare by value. That lets memo
 * skip a row as long as its chat object stays the same.
 */
interface RoundRowProps {
  chat: Chat;
  active: boolean;
  isNew: boolean;
  /** For example "Anna schreibt"; undefined while nobody is typing. */
  typing: string | undefined;
}

/**
 * The row still redraws by itself when the user id or the agents in the store change.
 */
const RoundRow = memo(function RoundRow({ chat, active, isNew, typing }: RoundRowProps) {
  const myId = useMyUserId();
  const agents = useAppStore(({ app }) => app?.agents ?? emptyList);
  // Typing outranks the computed status. "Anna schreibt" becomes "Anna schreibt …" with the tone
  // "working", which also makes the dot pulse.
  const status = typing
    ? ({ text: `${typing} …`, tone: 'working' } as const)
    : roundStatus(chat, agents, myId);
  // The dot for new messages appears only without a status; the strong label marks them in both
  // cases.
  return (
    <SidebarLink
      to={{ section: 'chats', id: chat.id }}
      label={chat.title}
      title={status?.text ?? chat.title}
      // Hide the number of further members, which would cover the faces.
      icon={<ChatAvatarStack chat={chat} size="xs" max={2} className="[&>.figure-rest]:hidden" />}
      active={active}
      strong={isNew}
      trailing={
        status ? (
          <StatusDot tone={status.tone} pulse={status.tone === 'working'} title={status.text} />
        ) : (
          isNew && <StatusDot tone="accent" title="Neue Nachrichten" />
        )
      }
    />
  );
});
