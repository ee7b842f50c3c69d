/*
 * Shows agents and rounds as rows for the narrow form of the sidebar, agents first. Both lists
 * pass through useFirstRows before they are rendered, and the CEO is left out of the agents. An
 * agent's row leads to the direct chat with that agent, or to the agent's own page as long as
 * there is no such chat.
 */
import type { Agent } from '@norv/shared/records/agent';
import { isCeo } from '@norv/shared/team/people';
import type { Route } from '../../client/router.ts';
import { selectDirectChat } from '../../client/selectors.ts';
import { emptyList, useAppStore } from '../../client/store.ts';
import { AgentAvatar } from '../../figures/agent-avatar.tsx';
import { UsersIcon } from '../../ui/icons.ts';
import { SidebarGroup } from '../../ui/layout/sidebar.tsx';
import { useRounds } from './chat-state.ts';
import { SidebarLink } from './link.tsx';
import { useFirstRows } from './use-first-rows.ts';

/** Agents and rounds as icons, for the folded sidebar. */
export function FoldedChats({ route }: { route: Route }) {
  const agents = useFirstRows(useAppStore(({ app }) => app?.agents ?? emptyList));
  const openId = route.section === 'chats' ? route.id : undefined;
  // The open id goes into useRounds as well, because an open round of an archived project stays in
  // the list only while it is known to be open.
  const rounds = useFirstRows(useRounds(openId));
  return (
    <SidebarGroup>
      {agents.map(
        (agent) => !isCeo(agent.id) && <FoldedAgent key={agent.id} agent={agent} openId={openId} />,
      )}
      {rounds.map(({ id, title }) => (
        <SidebarLink
          key={id}
          to={{ section: 'chats', id }}
          label={title}
          icon={<UsersIcon aria-hidden />}
          active={id === openId}
        />
      ))}
    </SidebarGroup>
  );
}

function FoldedAgent({ agent, openId }: { agent: Agent; openId: string | undefined }) {
  // May be undefined. The check in `active` covers that case: with no chat open and no direct
  // chat, both ids would be undefined and the row would count as active.
  const chat = useAppStore((state) => selectDirectChat(state, agent.id));
  return (
    <SidebarLink
      to={chat ? { section: 'chats', id: chat.id } : { section: 'agents', id: agent.id }}
      label={agent.name}
      icon={<AgentAvatar agent={agent} size="sm" status={false} />}
      active={chat !== undefined && chat.id === openId}
    />
  );
}
