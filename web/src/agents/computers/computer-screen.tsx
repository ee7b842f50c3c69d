/*
 * Chooses between two views from the agent id it is given. If the id matches an agent in the
 * store, that agent's full view is shown; otherwise a grid shows a status tile for each agent, and
 * clicking a name navigates to the same section with that agent's id.
 */
import type { Agent } from '@norv/shared/records/agent';
import { byId } from '../../client/lookup.ts';
import { navigate } from '../../client/router.ts';
import { emptyList, useAppStore } from '../../client/store.ts';
import { AgentAvatar } from '../../figures/agent-avatar.tsx';
import { MonitorIcon } from '../../ui/icons.ts';
import { EmptyState, PageHeader } from '../../widgets/page.tsx';
import { AgentComputerView } from './agent-computer-view.tsx';
import { ComputerStatusTile } from './status-tile.tsx';

/** The computer section: the screen of one agent, or all agents' computers side by side. */
export function ComputerScreen({ agentId }: { agentId?: string | undefined }) {
  // Falls back to the shared `emptyList` instead of a new array, so the selector returns the same
  // reference until the state snapshot exists.
  const agents = useAppStore<readonly Agent[]>(({ app }) => app?.agents ?? emptyList);
  const agent = byId(agents, agentId);
  // The `key` remounts the view when another agent is opened, so local state such as a request
  // error does not carry over from one agent to the next.
  if (agent) return <AgentComputerView key={agent.id} agent={agent} />;
  return (
    <>
      <PageHeader title="Computer" subtitle="Ein eigener Linux-Desktop pro Agent" />
      {agents.length === 0 ? (
        <EmptyState icon={<MonitorIcon aria-hidden />} title="Noch keine Agenten" />
      ) : (
        <ul className="grid min-h-0 flex-1 grid-cols-[repeat(auto-fill,minmax(min(17rem,100%),1fr))] content-start gap-4 overflow-auto overscroll-contain p-4">
          {agents.map((shown) => (
            <li key={shown.id} className="grid min-w-0 content-start gap-2">
              <button
                type="button"
                onClick={() => navigate({ section: 'computer', id: shown.id })}
                className="flex min-w-0 items-center gap-2 rounded-control px-1 py-1 text-left hover:bg-quiet"
              >
                <AgentAvatar agent={shown} size="sm" />
                <span className="truncate text-ui font-medium">{shown.name}</span>
              </button>
              <ComputerStatusTile agent={shown} />
            </li>
          ))}
        </ul>
      )}
    </>
  );
}
