/*
 * Draws a centred pill with an agent's small avatar and a text that the caller has already worded;
 * the agent comes from the store by its id.
 */
import { selectAgent } from '../client/selectors.ts';
import { useAppStore } from '../client/store.ts';
import { AgentAvatar } from '../figures/agent-avatar.tsx';
import { Badge } from '../ui/badge.tsx';

/** The line in a chat from which an agent exists. */
export function AgentCreatedPill({ agentId, text }: { agentId: string; text: string }) {
  // Only the avatar depends on this lookup; the text stays as it was passed.
  const agent = useAppStore((state) => selectAgent(state, agentId));
  return (
    <div className="flex justify-center">
      <Badge className="h-7 gap-2 px-2.5">
        <AgentAvatar agent={agent} size="xs" status={false} />
        <span className="truncate">{text}</span>
      </Badge>
    </div>
  );
}
