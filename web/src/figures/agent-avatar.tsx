import type { Agent } from '@norv/shared/records/agent';
import { memo } from 'react';
import { personInitials } from '../client/rules/rounds.ts';
import { Avatar, type AvatarSize } from '../ui/display/avatar.tsx';
import { AgentStatusDot } from '../widgets/records/status.tsx';
import { AgentFigure } from './agent-figure.tsx';
import { type Mood, useAgentMood } from './mood.ts';
import { NorvIcon } from './norv-icon.tsx';

export type { Mood } from './mood.ts';

export interface AgentAvatarProps {
  agent?: Agent | undefined;
  /** The name of an agent that is gone. */
  name?: string | undefined;
  /** Shows the product's mark when there is no agent. */
  norv?: boolean;
  size?: AvatarSize;
  /** Shows a dot with the agent's status at the corner. */
  status?: boolean;
  /** Defaults to the agent's current activity. */
  mood?: Mood;
  className?: string;
}

/**
 * The figure of an agent as an avatar. Memoised, because it stands beside texts that change with every streamed word.
 */
export const AgentAvatar = memo(function AgentAvatar({
  agent,
  name,
  norv,
  size,
  status = true,
  mood,
  className,
}: AgentAvatarProps) {
  const current = useAgentMood(agent?.id);
  if (!agent) {
    return (
      <Avatar size={size} className={className}>
        {norv ? <NorvIcon className="size-1/2" /> : personInitials(name)}
      </Avatar>
    );
  }
  return (
    <Avatar size={size} shape="bare" badge={status && <AgentStatusDot agent={agent} />} className={className}>
      <AgentFigure agent={agent} mood={mood ?? current} />
    </Avatar>
  );
});
