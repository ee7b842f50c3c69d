/*
 * Offers single chats with the agents and, below a separator, a round with the project's members.
 * Both lists come from the store's agents: `projectFirst` arranges them for the single chats, and
 * `projectRoundAgents` picks those who take part in a round. Choosing an item starts the chat or
 * round at once, without a further dialog.
 */
import type { Agent } from '@norv/shared/records/agent';
import type { Project } from '@norv/shared/records/project';
import type { ReactElement } from 'react';
import { startProjectChat } from '../../../chat/list/start-project-chat.ts';
import { projectRoundAgents } from '../../../client/rules/rounds.ts';
import { emptyList, useAppStore } from '../../../client/store.ts';
import { AgentAvatar } from '../../../figures/agent-avatar.tsx';
import { UsersIcon } from '../../../ui/icons.ts';
import {
  DropdownMenu,
  type DropdownMenuProps,
  MenuHeading,
  MenuItem,
  MenuSeparator,
} from '../../../ui/layers/menu.tsx';
import { agentRole, projectFirst } from '../project-agents.ts';
import { startProjectRound } from './start-project-round.ts';

/** Minimum number of agents for a round. */
const ROUND_MIN = 2;

/**
 * `align` takes its type from the dropdown menu, so the two can't drift apart.
 */
export interface NewProjectChatMenuProps extends Pick<DropdownMenuProps, 'align'> {
  project: Project;
  trigger: ReactElement;
}

/** A menu to start a chat with any agent in a project, or a round with all of its agents. */
export function NewProjectChatMenu({ project, trigger, align = 'end' }: NewProjectChatMenuProps) {
  const agents = useAppStore<readonly Agent[]>(({ app }) => app?.agents ?? emptyList);
  // Serves three purposes: whether a round is possible, the number shown beside it, and the ids it
  // starts with.
  const members = projectRoundAgents(project, agents);
  // With one member the round is disabled and shows "ab 2" and an explaining title; with three it
  // is enabled and shows 3. Both German texts spell out the minimum, so they have to change
  // together with `ROUND_MIN`.
  const canMeet = members.length >= ROUND_MIN;
  return (
    <DropdownMenu trigger={trigger} align={align}>
      <MenuHeading>Neuer Chat in {project.name}</MenuHeading>
      {projectFirst(project, agents).map((agent) => (
        <MenuItem
          key={agent.id}
          icon={<AgentAvatar agent={agent} size="xs" status={false} />}
          trailing={agentRole(project, agent.id)}
          onSelect={() => void startProjectChat(project.id, agent.id)}
        >
          {agent.name}
        </MenuItem>
      ))}
      {agents.length === 0 && <MenuItem disabled>Noch keine Agenten</MenuItem>}
      <MenuSeparator />
      <MenuItem
        icon={<UsersIcon aria-hidden />}
        disabled={!canMeet}
        trailing={canMeet ? members.length : 'ab 2'}
        {...(!canMeet && { title: 'Eine Runde braucht mindestens zwei Agenten im Projekt' })}
        onSelect={() =>
          void startProjectRound(
            project,
            members.map(({ id }) => id),
          )
        }
      >
        Runde mit allen Mitgliedern
      </MenuItem>
    </DropdownMenu>
  );
}
