import type { Agent } from '@norv/shared/records/agent';
import { useComputerUseStatus } from '../own-computer.ts';
import { OwnComputerStatus } from './own-computer-status.tsx';

/**
 * Shown above a chat's composer while the person's own computer is paused or locked, or while this agent is using it.
 * Only for agents with access to that computer.
 */
export function OwnComputerBanner({ agent }: { agent: Agent }) {
  const status = useComputerUseStatus();
  const capabilities = status?.capabilities;
  if (!capabilities?.helper.running) return null;
  const { paused, locked, activity } = capabilities;
  if (!paused && !locked && activity?.agent !== agent.name) return null;
  return (
    <aside aria-label="Mein Rechner" className="mx-auto w-full max-w-3xl px-4 pb-2 md:px-6">
      <div className="rounded-card border border-line bg-raised px-3 py-2">
        <OwnComputerStatus status={status} agentName={agent.name} />
      </div>
    </aside>
  );
}
