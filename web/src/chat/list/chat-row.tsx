/*
 * Renders one line for a chat and picks the row by the chat's type. For a chat with an agent, the
 * store supplies the agent, its activity and its work in projects, and these decide the text, the
 * figure and the address that the row opens. Current activity in the chat comes before work in a
 * project, which comes before the last message.
 */
import type { Agent } from '@norv/shared/records/agent';
import type { Chat } from '@norv/shared/records/chat';
import { memo, type ReactNode } from 'react';
import { previewText } from '../../client/format.ts';
import { activeProjectTask, chatDisplayName, chatTitle, isMainChat } from '../../client/rules/chats.ts';
import { useHasUnread } from '../../client/seen.ts';
import {
  selectAgent,
  selectProject,
  selectProjectCard,
  selectWaitingProjectTask,
  useMyUserId,
} from '../../client/selectors.ts';
import { useAppStore } from '../../client/store.ts';
import { AgentAvatar } from '../../figures/agent-avatar.tsx';
import { selectActivity } from '../../shell/sidebar/chat-state.ts';
import { FolderIcon } from '../../ui/icons.ts';
import { showMessage } from '../../widgets/show-message.ts';
import { GroupChatRow } from './group-chat-row.tsx';
import { Row } from './row.tsx';
import { type ChatRowProps, DepartmentMark, RowMenu } from './row-parts.tsx';

/** The row of any chat. Each row subscribes only to its own records. */
export const ChatRow = memo(function ChatRow(props: ChatRowProps) {
  // Conversations between two people have the type "group", too, and so get the other row.
  return props.chat.type === 'group' ? <GroupChatRow {...props} /> : <AgentChatRow {...props} />;
});

function AgentChatRow({ chat, tagged, menu, found, level }: ChatRowProps) {
  const myId = useMyUserId();
  const agent = useAppStore((state) => selectAgent(state, chat.agentId));
  const activity = useAppStore((state) => selectActivity(state, chat));
  const { projectId } = chat;
  // A project's chat in which nothing happens shows its agent as idle and without status, even if
  // the agent is busy elsewhere.
  const isIdle = projectId && !activity;
  // The row may say that the agent waits in a project. An empty chat shows nothing about it, so its row then opens
  // the project's chat at the waiting card. The card may arrive a moment after the task.
  const opensTask = !activity && !projectId && !chat.lastMessage;
  // Selects only the id, so the row renders again when the target changes, not on each change of
  // the task.
  const taskChat = useAppStore((state) =>
    opensTask ? selectWaitingProjectTask(state, agent?.id)?.chatId : undefined,
  );
  const card = useAppStore((state) => (opensTask ? selectProjectCard(state, agent?.id) : undefined));
  // The address needs only the task, so the row already leads to the project's chat before the
  // card has arrived. Until then onOpen is undefined and the chat opens without a jump to the
  // card.
  return (
    <Row
      to={{ section: 'chats', id: taskChat ?? chat.id }}
      onOpen={card && (() => showMessage(card))}
      level={level}
      figure={
        <AgentAvatar
          agent={agent}
          norv={isMainChat(chat)}
          size="lg"
          status={!isIdle}
          // The agent's work in other chats is not shown here.
          {...(isIdle && { mood: 'idle' })}
        />
      }
      title={projectId ? chatTitle(chat) : chatDisplayName(chat, myId)}
      quiet={Boolean(projectId) && !chat.topic}
      isNew={useHasUnread()(chat)}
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
  // Left out for a chat inside a project, whose row speaks only of that chat.
  const work = useAppStore(({ app }) =>
    app && agent && !chat.projectId ? activeProjectTask(agent.id, app.tasks, app.projects)?.task : undefined,
  );
  const project = useAppStore((state) => selectProject(state, work?.projectId));
  // Both are needed: a task whose project is not in the store falls through to the last message.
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
    // A message without preview text, from the person, reads "Du: …" instead of ending after the
    // colon.
    return `${author === 'human' ? 'Du: ' : ''}${previewText(text) || '…'}`;
  }
  // For a chat without any message: the agent's role, or the invitation if there is no role and
  // the chat has the type "norv".
  return agent?.role ?? (chat.type === 'norv' ? 'Sag, wen du brauchst.' : null);
}

function InProject({ projectId }: { projectId: string }) {
  // Selects just the name, so other changes to the project don't render the row again.
  const name = useAppStore((state) => selectProject(state, projectId)?.name);
  if (!name) return null;
  return (
    <span title={`Chat im Projekt ${name}`}>
      <FolderIcon aria-hidden className="inline size-3.5 align-[-2px]" /> {name} ·{' '}
    </span>
  );
}
