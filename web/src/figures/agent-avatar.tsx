import type { Agent } from '@norv/shared/records/agent';
import { Avatar, type AvatarSize } from '../ui/avatar.tsx';
import { StatusDot } from '../ui/badge.tsx';
import { agentStatusLabels } from '../widgets/status.tsx';

/** What a figure is doing. */
export type Mood = 'idle' | 'thinking' | 'answering' | 'listening' | 'waiting' | 'working' | 'blocked';

export interface AgentAvatarProps {
  agent?: Agent | undefined;
  /** Without an agent: the product's own mark. */
  norv?: boolean;
  size?: AvatarSize;
  /** A dot with the agent's status at the corner. */
  status?: boolean;
  /** Unless given, as the agent is doing now. */
  mood?: Mood;
  className?: string;
}

/** The face of an agent. */
export function AgentAvatar({ agent, size, status = true, className }: AgentAvatarProps) {
  return (
    <Avatar
      size={size}
      title={agent?.name}
      className={className}
      style={agent && { background: agent.color, color: '#1a1a18' }}
      badge={
        agent &&
        status && (
          <StatusDot
            tone={agent.status}
            pulse={agent.status === 'working'}
            title={agentStatusLabels[agent.status]}
          />
        )
      }
    >
      {agent?.name.charAt(0) ?? '?'}
    </Avatar>
  );
}
