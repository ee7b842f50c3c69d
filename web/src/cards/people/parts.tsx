import type { Agent } from '@norv/shared/records/agent';
import { api } from '../../client/api/index.ts';
import { openChat } from '../../client/open-chat.ts';
import { AgentAvatar } from '../../figures/agent-avatar.tsx';
import { Avatar, type AvatarSize } from '../../ui/avatar.tsx';
import { Button } from '../../ui/button.tsx';
import { directChatIdOf } from '../../widgets/chats.ts';
import { ToneBadge } from '../../widgets/status.tsx';

const characters = new Intl.Segmenter('de');

export interface ProposedFaceProps {
  name: string;
  /** What it has become. */
  agent: Agent | undefined;
  size?: AvatarSize;
}

/** The face of a proposed agent: until it has a figure, the first letter of its name. */
export function ProposedFace({ name, agent, size }: ProposedFaceProps) {
  if (agent) return <AgentAvatar agent={agent} size={size} status={false} />;
  const first = characters.segment(name.trim()).containing(0)?.segment;
  return <Avatar size={size}>{first?.toLocaleUpperCase('de') ?? '?'}</Avatar>;
}

/** What became of a proposal for one or more agents. */
export function ProposalOutcome({ status }: { status: 'open' | 'accepted' | 'dismissed' }) {
  if (status === 'open') return null;
  return status === 'accepted' ? (
    <ToneBadge tone="done">angelegt</ToneBadge>
  ) : (
    <ToneBadge>verworfen</ToneBadge>
  );
}

/** Puts the proposal away. Where that fails it simply stays. */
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
