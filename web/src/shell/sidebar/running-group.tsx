/*
 * Shows the chats with a working agent as a group that disappears when there are none. The group
 * filters the chats from the store, and each row looks up its agent to build the label.
 */
import type { Chat } from '@norv/shared/records/chat';
import { useMemo } from 'react';
import type { Route } from '../../client/router.ts';
import { chatActivity, chatDisplayName, chatTitle, runningChats } from '../../client/rules/chats.ts';
import { selectAgent, useMyUserId } from '../../client/selectors.ts';
import { emptyList, useAppStore } from '../../client/store.ts';
import { StatusDot } from '../../ui/display/badge.tsx';
import { SidebarGroup } from '../../ui/layout/sidebar.tsx';
import { SECONDARY_HIGHLIGHT, SidebarLink } from './link.tsx';

/** The chats in which an agent is working. */
export function SidebarRunning({ route }: { route: Route }) {
  const chats = useAppStore(({ app }) => app?.chats ?? emptyList);
  const tasks = useAppStore(({ app }) => app?.tasks ?? emptyList);
  const needsYou = useAppStore((state) => state.needsYou);
  // The first step narrows the chats down, the second drops those whose activity is something
  // other than working.
  const running = useMemo(
    () => runningChats(chats, tasks).filter((chat) => chatActivity(chat, tasks, needsYou) === 'working'),
    [chats, tasks, needsYou],
  );
  // Must stay below the hooks, which have to run in the same order on each render.
  if (running.length === 0) return null;
  return (
    <SidebarGroup label="Läuft gerade">
      {running.map((chat) => (
        <RunningRow key={chat.id} chat={chat} active={route.section === 'chats' && route.id === chat.id} />
      ))}
    </SidebarGroup>
  );
}

function RunningRow({ chat, active }: { chat: Chat; active: boolean }) {
  const myId = useMyUserId();
  const agent = useAppStore((state) => selectAgent(state, chat.agentId));
  // A project chat that isn't a group goes by its own title, the others by a name that depends on
  // the viewer.
  const name = chat.projectId && chat.type !== 'group' ? chatTitle(chat) : chatDisplayName(chat, myId);
  // Avoids a doubled name: agent "Mia" with the name "Mia" gives "Mia", with "Angebot" it gives
  // "Mia · Angebot". Without an agent, the name stands alone.
  const label = agent && agent.name !== name ? `${agent.name} · ${name}` : name;
  return (
    <SidebarLink
      to={{ section: 'chats', id: chat.id }}
      label={label}
      title={`${agent?.name ?? name} — arbeitet …`}
      text="arbeitet …"
      icon={<StatusDot tone="working" pulse />}
      active={active}
      className={SECONDARY_HIGHLIGHT}
    />
  );
}
