/*
 * Builds the menu for one chat and the dialog that ends it. The kind of chat, its owner and its
 * project decide which entries appear and whether the last one deletes the chat or leaves the
 * round. That entry only sets a state; the dialog beside the menu then asks for confirmation and
 * makes the request.
 */
import type { Agent } from '@norv/shared/records/agent';
import type { Chat } from '@norv/shared/records/chat';
import type { Project } from '@norv/shared/records/project';
import { theAgent } from '@norv/shared/text';
import { type ReactElement, type ReactNode, useState } from 'react';
import { chatUserId, isDirectMessage } from '../../client/rules/chats.ts';
import { selectProject, useMyUserId } from '../../client/selectors.ts';
import { useAppStore } from '../../client/store.ts';
import { lazyView } from '../../shell/lazy-view.tsx';
import { OpenedOnce } from '../../shell/opened-once.tsx';
import { OverlayBoundary } from '../../shell/view-boundary.tsx';
import { LogOutIcon, MessageSquarePlusIcon, Trash2Icon } from '../../ui/icons.ts';
import { DropdownMenu, MenuItem, MenuSeparator } from '../../ui/layers/menu.tsx';
import { useDepartments } from '../../widgets/departments/departments.tsx';
import type { DepartmentMenuProps } from '../../work/projects/menus/department-menu.tsx';
import { startProjectChat } from './start-project-chat.ts';

/**
 * Imported on demand, so that the code of the dialog and of the department menu is not part of the
 * bundle that shows the list.
 */
const EndChatDialog = lazyView(async () => (await import('./end-chat-dialog.tsx')).EndChatDialog);
const DepartmentMenu = lazyView(
  async () => (await import('../../work/projects/menus/department-menu.tsx')).DepartmentMenu,
);

/**
 * Without an agent, the menu uses the chat's title as name and has no entry for a new chat in the
 * project.
 */
export interface ChatMenuProps {
  chat: Chat;
  agent?: Agent | undefined;
  trigger: ReactElement;
  /** Further entries, shown before the menu's own. */
  children?: ReactNode;
}

/** The menu with the actions for a whole chat. Direct messages between two people have none. */
export function ChatMenu({ chat, agent, trigger, children }: ChatMenuProps) {
  const [asking, setAsking] = useState(false);
  const isOwner = chatUserId(chat) === useMyUserId();
  const hasDepartments = useDepartments().length > 0;
  const project = useAppStore((state) => selectProject(state, chat.projectId));
  // Has to stay below the hooks, which React must call in the same order on every render.
  if (isDirectMessage(chat)) return null;

  // A constant of its own keeps the type that the check in the markup has narrowed, also inside
  // the onSelect callback.
  const { projectId } = chat;
  const name = agent?.name ?? chat.title;
  // Icon, label and dialog all follow this value, so they can't disagree. A round of another
  // person is left; the person's own round and any chat that isn't a round are deleted.
  const leaves = chat.type === 'group' && !isOwner;
  const department = departmentToChange(chat, agent, project);
  return (
    <>
      <DropdownMenu trigger={trigger} align="end">
        {children}
        {projectId && agent && (
          <>
            <MenuItem
              icon={<MessageSquarePlusIcon aria-hidden />}
              onSelect={() => void startProjectChat(projectId, agent.id)}
            >
              Neuer Chat mit {theAgent(name, 'dative')}
            </MenuItem>
            <MenuSeparator />
          </>
        )}
        {hasDepartments && department && (
          <OverlayBoundary>
            <DepartmentMenu {...department} />
            <MenuSeparator />
          </OverlayBoundary>
        )}
        <MenuItem
          destructive
          icon={leaves ? <LogOutIcon aria-hidden /> : <Trash2Icon aria-hidden />}
          onSelect={() => setAsking(true)}
        >
          {leaves ? 'Runde verlassen…' : 'Chat löschen…'}
        </MenuItem>
      </DropdownMenu>
      <OpenedOnce open={asking}>
        <EndChatDialog chat={chat} name={name} leaves={leaves} open={asking} setOpen={setAsking} />
      </OpenedOnce>
    </>
  );
}

/**
 * The department that the menu changes: that of the chat's project, or that of its agent for chats outside projects.
 */
function departmentToChange(
  { type, projectId }: Chat,
  agent: Agent | undefined,
  project: Project | undefined,
): DepartmentMenuProps | null {
  // Comes first, so a round gets no department entry even if it belongs to a project.
  if (type === 'norv' || type === 'group') return null;
  // While the project is not in the store, there is no entry. Falling through to the agent would
  // change the department of the wrong record.
  if (projectId) return project ? { target: { projectId }, current: project.departmentId } : null;
  return agent ? { target: { agentId: agent.id }, current: agent.departmentId } : null;
}
