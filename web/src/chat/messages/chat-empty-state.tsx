/*
 * Fills a chat that has no messages with a figure, a title and a hint. The kind of chat is tested
 * in a fixed order and the first match returns, so the last form, for a single agent, is reached
 * only when the chat is neither of the two special ones nor a group. Each branch merely picks the
 * content, and one local component lays it out.
 */
import type { Agent } from '@norv/shared/records/agent';
import type { Chat } from '@norv/shared/records/chat';
import type { ReactNode } from 'react';
import { chatDisplayName, isCeoChat, isDirectMessage, isMainChat } from '../../client/rules/chats.ts';
import { useMyUserId } from '../../client/selectors.ts';
import { AgentAvatar } from '../../figures/agent-avatar.tsx';
import { CeoFigure } from '../../figures/agent-figure.tsx';
import { ChatAvatarStack } from '../../figures/chat-avatar.tsx';
import { UserPlusIcon } from '../../ui/icons.ts';

export interface ChatEmptyStateProps {
  chat: Chat;
  agent?: Agent | undefined;
}

/** Shown in a chat without messages. */
export function ChatEmptyState({ chat, agent }: ChatEmptyStateProps) {
  const myId = useMyUserId();
  if (isCeoChat(chat)) {
    return (
      <Empty
        figure={<CeoFigure className="w-24" />}
        title="Was steht an?"
        text={`Dein ${chat.title} berät dich, recherchiert, rechnet mit dir durch und stellt dein Team zusammen — erzähl von deinem Unternehmen oder häng ein PDF an.`}
      />
    );
  }
  if (isMainChat(chat)) {
    return (
      <Empty
        figure={
          <span className="grid size-12 place-items-center rounded-card border border-line bg-raised text-text-2">
            <UserPlusIcon aria-hidden className="size-5" />
          </span>
        }
        title="Wen brauchst du?"
        text="Beschreib in einem Satz, was erledigt werden soll. Norvd schlägt einen passenden Agenten vor — du bestätigst mit einem Tap."
      />
    );
  }
  if (chat.type === 'group') {
    return (
      <Empty
        figure={<ChatAvatarStack chat={chat} size="lg" max={4} />}
        title={chatDisplayName(chat, myId)}
        text={roundText(chat)}
      />
    );
  }
  // The agent can be undefined. The title then falls back to the chat's own, and the text stays
  // undefined, which leaves the paragraph out.
  return (
    <Empty
      figure={<AgentAvatar agent={agent} size="xl" status={false} className="[--edge:6rem]" />}
      title={agent?.name ?? chat.title}
      text={agent?.role}
    />
  );
}

/**
 * The direct message is tested before the count of agents, because one without agents would
 * otherwise get the text for groups of people.
 */
function roundText(chat: Chat): string {
  if (isDirectMessage(chat)) return 'Nur ihr beide lest hier mit — keine Agenten.';
  // `members` holds agents, while people are kept apart. If `group` is missing, this compares
  // undefined with 0, so the chat gets the last text.
  if (chat.group?.members.length === 0) {
    return 'Nur Menschen — schreib an alle oder sprich jemanden mit @ an.';
  }
  return 'Schreib an alle oder sprich jemanden mit @ an. Ohne @ entscheidet der Moderator, wer antwortet — Agenten spielen sich Arbeit per @ zu und melden sich, wenn sie dich brauchen.';
}

function Empty({ figure, title, text }: { figure: ReactNode; title: string; text: string | undefined }) {
  return (
    <div className="m-auto flex max-w-md flex-col items-center px-6 py-8 text-center">
      {figure}
      <h2 className="mt-4 text-title font-semibold text-balance">{title}</h2>
      {text && <p className="mt-1.5 text-read text-pretty text-text-3">{text}</p>}
    </div>
  );
}
