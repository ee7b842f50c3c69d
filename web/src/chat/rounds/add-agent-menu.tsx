import type { Agent } from '@norv/shared/records/agent';
import type { Chat } from '@norv/shared/records/chat';
import { GROUP_MAX_MEMBERS } from '@norv/shared/records/round';
import { isCeo } from '@norv/shared/team/people';
import { api } from '../../client/api/index.ts';
import { chatUserId } from '../../client/rules/chats.ts';
import { useMyUserId } from '../../client/selectors.ts';
import { emptyList, useAppStore } from '../../client/store.ts';
import { AgentAvatar } from '../../figures/agent-avatar.tsx';
import { Button } from '../../ui/controls/button.tsx';
import { PlusIcon } from '../../ui/icons.ts';
import { DropdownMenu, MenuHeading, MenuItem } from '../../ui/layers/menu.tsx';
import { toastError } from '../../widgets/toast-error.ts';

/** The agents that this person can add to the round. */
export function useAddableAgents(chat: Chat): readonly Agent[] {
  const all = useAppStore<readonly Agent[]>(({ app }) => app?.agents ?? emptyList);
  const isOwner = chatUserId(chat) === useMyUserId();
  const members = chat.group?.members ?? [];
  if (!isOwner || members.length >= GROUP_MAX_MEMBERS) return emptyList;
  return all.filter(({ id }) => !isCeo(id) && !members.some(({ agentId }) => agentId === id));
}

/** Heads the menus for adding people and agents, because both are given what was written before. */
export const READS_ALL = 'Liest mit, auch den bisherigen Verlauf';

/** A menu for adding an agent to the round. Renders nothing when there is none to add. */
export function AddAgentMenu({ chat, className }: { chat: Chat; className?: string }) {
  const agents = useAddableAgents(chat);
  if (agents.length === 0) return null;
  return (
    <DropdownMenu
      trigger={
        <Button variant="ghost" size="sm" className={className}>
          <PlusIcon aria-hidden />
          Agent dazuholen
        </Button>
      }
    >
      <MenuHeading>{READS_ALL}</MenuHeading>
      {agents.map((agent) => (
        <MenuItem
          key={agent.id}
          icon={<AgentAvatar agent={agent} size="md" status={false} />}
          text={agent.role}
          onSelect={() => void api.addGroupMember(chat.id, agent.id).catch(toastError)}
        >
          {agent.name}
        </MenuItem>
      ))}
    </DropdownMenu>
  );
}
