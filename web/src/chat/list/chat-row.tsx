import type { Agent } from '@norv/shared/records/agent';
import type { Chat } from '@norv/shared/records/chat';
import { memo, type ReactNode } from 'react';
import { activeProjectTask, chatDisplayName, chatTitle, isMainChat } from '../../client/chats.ts';
import { previewText } from '../../client/format.ts';
import { selectAgent, selectProject, useMyUserId } from '../../client/selectors.ts';
import { useAppStore } from '../../client/store.ts';
import { AgentAvatar } from '../../figures/agent-avatar.tsx';
import { selectActivity } from '../../shell/sidebar/chat-state.ts';
import { IconButton } from '../../ui/button.tsx';
import { EllipsisIcon, FolderIcon } from '../../ui/icons.ts';
import { useChatDepartment, useDepartments } from '../../widgets/departments.tsx';
import { DepartmentBadge } from '../../widgets/pickers/department-badge.tsx';
import { hasUnread, useSeenState } from '../seen.ts';
import { ChatMenu } from './chat-menu.tsx';
import { GroupChatRow } from './group-chat-row.tsx';
import { Row } from './row.tsx';

export interface ChatRowProps {
  chat: Chat;
  /** Marks the department. */
  tagged?: boolean | undefined;
  menu?: boolean | undefined;
  /** It stands among the hits of a search, away from its project. */
  found?: boolean | undefined;
  level?: number | undefined;
  /** Midnight of the present day, which the times are seen from. */
  today: number;
}

/** A chat of any kind. Each row follows its own records only. */
export const ChatRow = memo(function ChatRow(props: ChatRowProps) {
  return props.chat.type === 'group' ? <GroupChatRow {...props} /> : <AgentChatRow {...props} />;
});

function AgentChatRow({ chat, tagged, menu, found, level }: ChatRowProps) {
  const myId = useMyUserId();
  const agent = useAppStore((state) => selectAgent(state, chat.agentId));
  const activity = useAppStore((state) => selectActivity(state, chat));
  const { projectId } = chat;
  const rests = projectId && !activity;
  return (
    <Row
      to={{ section: 'chats', id: chat.id }}
      level={level}
      figure={
        <AgentAvatar
          agent={agent}
          norv={isMainChat(chat)}
          size="lg"
          status={!rests}
          // What the agent does elsewhere is nothing this chat could tell of.
          {...(rests && { mood: 'idle' })}
        />
      }
      title={projectId ? chatTitle(chat) : chatDisplayName(chat, myId)}
      quiet={Boolean(projectId) && !chat.topic}
      isNew={hasUnread(chat, useSeenState(), myId)}
      mark={tagged && <DepartmentMark chat={chat} />}
      time={chat.lastMessage?.created}
      text={
        <>
          {found && projectId && <InProject projectId={projectId} />}
          {projectId && agent && `${agent.name} · `}
          {activity === 'working' ? (
            'arbeitet…'
          ) : activity === 'waiting' ? (
            <span className="text-waiting">wartet auf dich</span>
          ) : (
            <LastWords chat={chat} agent={agent} />
          )}
        </>
      }
      menu={menu && <RowMenu chat={chat} agent={agent} />}
    />
  );
}

function LastWords({ chat, agent }: { chat: Chat; agent: Agent | undefined }): ReactNode {
  const work = useAppStore(({ app }) =>
    app && agent && !chat.projectId ? activeProjectTask(agent.id, app.tasks, app.projects)?.task : undefined,
  );
  const project = useAppStore((state) => selectProject(state, work?.projectId));
  if (work && project) {
    return (
      <>
        {work.status === 'waiting' ? 'wartet' : 'arbeitet'} in{' '}
        <FolderIcon aria-hidden className="inline size-3.5 align-[-2px]" /> {project.name}
      </>
    );
  }
  if (chat.lastMessage) {
    const { author, text } = chat.lastMessage;
    return `${author === 'human' ? 'Du: ' : ''}${previewText(text) || '…'}`;
  }
  return agent?.role ?? (chat.type === 'norv' ? 'Sag, wen du brauchst.' : null);
}

function InProject({ projectId }: { projectId: string }) {
  const name = useAppStore((state) => selectProject(state, projectId)?.name);
  if (!name) return null;
  return (
    <span title={`Chat im Projekt ${name}`}>
      <FolderIcon aria-hidden className="inline size-3.5 align-[-2px]" /> {name} ·{' '}
    </span>
  );
}

export function DepartmentMark({ chat }: { chat: Chat }) {
  const departments = useDepartments();
  const departmentOf = useChatDepartment();
  return (
    <DepartmentBadge departmentId={departmentOf(chat)} departments={departments} className="min-w-0 shrink" />
  );
}

export function RowMenu({ chat, agent }: { chat: Chat; agent?: Agent | undefined }) {
  return (
    <ChatMenu
      chat={chat}
      agent={agent}
      trigger={
        <IconButton label="Menü" tooltip={false} size="sm" className="text-text-3">
          <EllipsisIcon aria-hidden />
        </IconButton>
      }
    />
  );
}
