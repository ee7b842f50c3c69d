import { selectAgent } from '../client/selectors.ts';
import { useAppStore } from '../client/store.ts';
import { AgentAvatar } from '../figures/agent-avatar.tsx';

/** A small line in the chat that says that a new agent was created. */
export function AgentCreatedPill({ agentId, text }: { agentId: string; text: string }) {
  const agent = useAppStore((state) => selectAgent(state, agentId));
  return (
    <p className="mx-auto flex w-fit max-w-full items-center gap-2 rounded-full border border-line bg-raised py-1 pr-3 pl-1.5 text-ui text-text-2">
      <AgentAvatar agent={agent} size="xs" status={false} />
      <span className="truncate">{text}</span>
    </p>
  );
}
