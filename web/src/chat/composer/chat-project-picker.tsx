import type { Agent } from '@norv/shared/records/agent';
import type { Chat } from '@norv/shared/records/chat';
import { theAgent } from '@norv/shared/text';
import { memo } from 'react';
import { api } from '../../client/api/index.ts';
import { openChat } from '../../client/open-chat.ts';
import { navigate } from '../../client/router.ts';
import { selectDirectChat, selectProject, useIsMultiUser } from '../../client/selectors.ts';
import { emptyList, getAppState, useAppStore } from '../../client/store.ts';
import { Button } from '../../ui/controls/button.tsx';
import { cx } from '../../ui/cx.ts';
import { ChevronDownIcon, FolderIcon } from '../../ui/icons.ts';
import { DropdownMenu, MenuHeading, MenuItem, MenuSeparator } from '../../ui/layers/menu.tsx';
import { toastError } from '../../widgets/toast-error.ts';

/** Opens the chat with the same agent in another project, whose folder and briefing then apply. */
export const ChatProjectPicker = memo(function ChatProjectPicker({
  chat,
  agent,
}: {
  chat: Chat;
  agent: Agent;
}) {
  const projects = useAppStore(({ app }) => app?.projects ?? emptyList);
  const project = useAppStore((state) => selectProject(state, chat.projectId));
  // The chat itself stays private, which makes people expect the same of the files that the agent creates in it.
  const isMultiUser = useIsMultiUser();
  if (projects.length === 0 && !chat.projectId) return null;

  function leaveProjects(): void {
    const direct = selectDirectChat(getAppState(), agent.id);
    if (chat.projectId && direct) openChat(direct);
  }

  async function enter(projectId: string): Promise<void> {
    if (projectId === chat.projectId) return;
    try {
      openChat((await api.projectChat(projectId, { agentId: agent.id })).chat);
    } catch (error) {
      toastError(error);
    }
  }

  return (
    <div className="mb-2 flex items-center gap-2.5">
      <DropdownMenu
        side="top"
        trigger={
          <Button size="xs" className={cx('rounded-full', project ? 'bg-accent-ground' : 'text-text-3')}>
            <FolderIcon aria-hidden className="size-3.5" />
            <span className="max-w-48 truncate">{project?.name ?? 'Ohne Projekt'}</span>
            <ChevronDownIcon aria-hidden className="size-3.5" />
          </Button>
        }
      >
        <MenuHeading>Mit {theAgent(agent.name, 'dative')} sprechen in …</MenuHeading>
        <MenuItem checked={!project} onSelect={leaveProjects}>
          Ohne Projekt
        </MenuItem>
        {projects.length > 0 && <MenuSeparator />}
        {projects.length > 0 && isMultiUser && (
          <MenuHeading>Dateien in Projekten lesen alle im Team</MenuHeading>
        )}
        {projects.map(({ id, name, depth }) => (
          <MenuItem
            key={id}
            icon={<FolderIcon aria-hidden />}
            level={depth}
            checked={id === chat.projectId}
            onSelect={() => void enter(id)}
          >
            {name}
          </MenuItem>
        ))}
      </DropdownMenu>
      {project && <ProjectFolderNote />}
    </div>
  );
});

/**
 * Names a round's project, and says who reads the project's files. These can be more people than are in the round,
 * and the round shows this nowhere else.
 */
export function RoundProject({ projectId }: { projectId: string }) {
  const project = useAppStore((state) => selectProject(state, projectId));
  if (!project) return null;
  return (
    <div className="mb-2 flex items-center gap-2.5">
      <Button
        size="xs"
        className="rounded-full bg-accent-ground"
        onClick={() => navigate({ section: 'projects', id: projectId })}
      >
        <FolderIcon aria-hidden className="size-3.5" />
        <span className="max-w-48 truncate">{project.name}</span>
      </Button>
      <ProjectFolderNote />
    </div>
  );
}

/** Says what follows from a chat's project. Phones have only room for who reads its files. */
function ProjectFolderNote() {
  const isMultiUser = useIsMultiUser();
  return (
    <>
      {isMultiUser && (
        <span className="text-label text-pretty text-text-3 sm:hidden">Dateien lesen alle im Team</span>
      )}
      <span className="hidden truncate text-label text-text-3 sm:block">
        Agenten arbeiten im Projektordner{isMultiUser && ', den alle im Team lesen'} · Briefing gilt
      </span>
    </>
  );
}
