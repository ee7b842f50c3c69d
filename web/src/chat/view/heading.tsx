/*
 * Turns the open chat into the picture, title and subtitle of the chat header. The chat's `kind`
 * selects a builder from one table, and the builder returns plain data that also says which panel
 * or page the title opens, if any. Because the table is a `Record` over `ChatKind`, a new kind
 * doesn't compile until it has a heading here. Subtitles made of optional parts drop the empty
 * ones before joining, so that a missing value leaves no stray separator.
 */
import type { Agent } from '@norv/shared/records/agent';
import { RECEPTION_NAME } from '@norv/shared/team/reception';
import type { ReactNode } from 'react';
import { formatShortDate } from '../../client/format.ts';
import { byId } from '../../client/lookup.ts';
import {
  chatDisplayName,
  chatTitle,
  chatTopic,
  dmPartner,
  isMultiPersonChat,
  personLabel,
} from '../../client/rules/chats.ts';
import { groupAgents } from '../../client/rules/rounds.ts';
import { AgentAvatar } from '../../figures/agent-avatar.tsx';
import { ChatAvatarStack } from '../../figures/chat-avatar.tsx';
import { ProjectBreadcrumb } from '../../widgets/pickers/project-breadcrumb.tsx';
import { AgentStatusText } from '../../widgets/records/status.tsx';
import type { ChatKind, OpenChat } from './open-chat.ts';

export interface Heading {
  leading: ReactNode;
  title: string;
  subtitle?: ReactNode;
  /** The panel or page that a click on the title opens. */
  opens?: 'profile' | 'members';
}

interface HeadingRecords {
  agents: readonly Agent[];
  myId: string;
}

/** The title of the chat header, for each kind of chat. */
export const HEADINGS: Record<ChatKind, (view: OpenChat, records: HeadingRecords) => Heading> = {
  main: () => ({
    leading: <AgentAvatar norv />,
    title: RECEPTION_NAME,
    subtitle: (
      <>
        Berater & Empfang<span className="max-sm:hidden"> — erzähl, was du aufbauen willst</span>
      </>
    ),
  }),

  // A weekly chat names its rhythm instead of its start date, and another chat gets the date only
  // once it has a last message. With agent Ada, model "abc" and no archive flag, the line begins
  // "Ada · Abc · gestartet …".
  ceo: ({ chat, agent }) => ({
    leading: <AgentAvatar agent={agent} />,
    title: chatTopic(chat),
    subtitle: (
      <>
        {[
          chat.archived && 'Archiviert',
          agent?.name,
          agent?.model && agent.model.charAt(0).toUpperCase() + agent.model.slice(1),
          chat.purpose === 'weekly'
            ? 'Wochencheck jeden Montag'
            : chat.lastMessage && `gestartet ${formatShortDate(chat.created)}`,
        ]
          .filter(Boolean)
          .join(' · ')}
        <span className="max-sm:hidden"> · eigene Sitzung</span>
      </>
    ),
    opens: 'profile',
  }),

  // A project takes precedence in the subtitle. Without one the agent's status and role stand
  // there, and with neither it stays empty. Spreading an undefined `agent` adds nothing, so
  // `opens` is absent when there is no profile to show.
  direct: ({ chat, agent, project }, { myId }) => ({
    leading: <AgentAvatar agent={agent} />,
    title: chat.projectId ? chatTitle(chat) : chatDisplayName(chat, myId),
    subtitle: project ? (
      <span className="flex min-w-0 gap-1">
        {agent && <span className="flex-none">{agent.name} ·</span>}
        {/* Positioned above the title's click area, which covers the whole block. */}
        <ProjectBreadcrumb projectId={project.id} className="relative" />
      </span>
    ) : (
      agent && (
        <>
          <AgentStatusText agent={agent} /> · {agent.role}
        </>
      )
    ),
    ...(agent && { opens: 'profile' }),
  }),

  round: ({ chat }, { agents, myId }) => ({
    leading: <ChatAvatarStack chat={chat} />,
    title: chatDisplayName(chat, myId),
    // Two lines, so that a phone doesn't cut off who reads along.
    subtitle: (
      <span className="line-clamp-2 whitespace-normal wrap-anywhere">
        Runde · {whoTakesPart({ chat, agents })}
      </span>
    ),
    opens: 'members',
  }),

  // Has no `opens`, so the title leads nowhere. The promise that only two people read along is
  // made only when a partner is found.
  dm: ({ chat }, { myId }) => ({
    leading: <ChatAvatarStack chat={chat} size="default" />,
    title: chatDisplayName(chat, myId),
    subtitle: dmPartner(chat, myId) ? 'Direktnachricht — nur ihr beide lest sie' : 'Direktnachricht',
  }),
};

/**
 * People are named when the round has no agents or has several people. The lead needs at least one
 * agent member and a record in `agents`. Agents Ada and Ben led by Ada, with a single person, give
 * "Ada, Ben · Leitung Ada".
 */
function whoTakesPart({ chat, agents }: Pick<OpenChat, 'chat'> & Pick<HeadingRecords, 'agents'>): string {
  const members = groupAgents(chat, agents);
  const lead = byId(agents, chat.group?.leadId);
  return [
    (members.length === 0 || isMultiPersonChat(chat)) &&
      (chat.group?.people ?? []).map(personLabel).join(', '),
    members.map(({ name }) => name).join(', '),
    members.length > 0 && lead && `Leitung ${lead.name}`,
  ]
    .filter(Boolean)
    .join(' · ');
}
