import type { Agent } from '@norv/shared/records/agent';
import type { Message } from '@norv/shared/records/message';
import { navigate } from '../../client/router.ts';
import { AgentAvatar, type Mood } from '../../figures/agent-avatar.tsx';

export interface AuthorFigureProps {
  message: Message;
  agent: Agent | undefined;
  /** The agent's name, whose initials stand for an agent that is gone. */
  name: string;
  /** Shows the product's mark when the message has no agent. */
  norv?: boolean;
  /** Animates the agent's current activity. Only the latest message's figure does this. */
  live: boolean;
  hint: string;
}

/** The figure beside an agent's message, which links to the agent's profile. */
export function AuthorFigure({ message, agent, name, norv, live, hint }: AuthorFigureProps) {
  return (
    <button
      type="button"
      disabled={!agent}
      title={agent && hint}
      aria-label={hint}
      onClick={() => navigate({ section: 'agents', id: agent?.id })}
      className="flex h-fit rounded-full"
    >
      <AgentAvatar
        agent={agent}
        name={name}
        norv={norv}
        status={false}
        mood={moodOf(message, live)}
        className="max-md:[--edge:1.5rem]"
      />
    </button>
  );
}

function moodOf({ status, text }: Message, live: boolean): Mood | undefined {
  if (status === 'streaming') return text ? 'answering' : 'thinking';
  return live ? undefined : 'idle';
}
