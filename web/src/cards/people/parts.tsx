import type { Agent } from '@norv/shared/records/agent';
import { api } from '../../client/api/index.ts';
import { openChat } from '../../client/open-chat.ts';
import { AgentAvatar } from '../../figures/agent-avatar.tsx';
import { Button } from '../../ui/controls/button.tsx';
import { Avatar, type AvatarSize } from '../../ui/display/avatar.tsx';
import { directChatIdOf } from '../../widgets/records/chats.ts';
import { ToneBadge } from '../../widgets/records/status.tsx';

const characters = new Intl.Segmenter('de');

export interface ProposedAgentAvatarProps {
  name: string;
  /** The agent that was created from the proposal. */
  agent: Agent | undefined;
  size?: AvatarSize;
}

/** The avatar of a proposed agent: the first letter of its name until the agent exists. */
export function ProposedAgentAvatar({ name, agent, size }: ProposedAgentAvatarProps) {
  if (agent) return <AgentAvatar agent={agent} size={size} status={false} />;
  const first = characters.segment(name.trim()).containing(0)?.segment;
  return <Avatar size={size}>{first?.toLocaleUpperCase('de') ?? '?'}</Avatar>;
}

/** The badge with the outcome of a proposal for one or more agents. */
export function ProposalOutcome({ status }: { status: 'open' | 'accepted' | 'dismissed' }) {
  if (status === 'open') return null;
  return status === 'accepted' ? (
    <ToneBadge tone="done">angelegt</ToneBadge>
  ) : (
    <ToneBadge>verworfen</ToneBadge>
  );
}

/** Dismisses the proposal. After an error the proposal stays open. */
export function DismissButton({ messageId, disabled }: { messageId: string; disabled?: boolean }) {
  return (
    <Button
      variant="ghost"
      className="ml-auto"
      disabled={disabled}
      onClick={() => void api.dismiss(messageId).catch(() => {})}
    >
      Verwerfen
    </Button>
  );
}

export function openDirectChat(agentId: string): void {
  const chatId = directChatIdOf(agentId);
  if (chatId) openChat(chatId);
}
