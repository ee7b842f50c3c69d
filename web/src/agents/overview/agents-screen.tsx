/*
 * Shows one agent's profile or, without a matching agent, the overview of the team. The overview
 * offers the team as a list, a graph or an organisation chart. The chosen layout lives in
 * component state and is copied to browser storage, where the next mount picks it up. Agents,
 * projects and costs come from the app store, and a click in the graph or the chart goes back
 * through the router, which changes the address and thus the agent id.
 */
import type { Agent } from '@norv/shared/records/agent';
import type { Project } from '@norv/shared/records/project';
import { isCeo } from '@norv/shared/team/people';
import { type ReactNode, Suspense, useState } from 'react';
import { byId } from '../../client/lookup.ts';
import { navigate } from '../../client/router.ts';
import { readStorage, writeStorage } from '../../client/storage.ts';
import { emptyList, useAppStore } from '../../client/store.ts';
import { lazyView } from '../../shell/lazy-view.tsx';
import { Loading } from '../../shell/loading.tsx';
import { ViewBoundary } from '../../shell/view-boundary.tsx';
import { Button } from '../../ui/controls/button.tsx';
import {
  type Icon,
  LayoutListIcon,
  NetworkIcon,
  UserPlusIcon,
  UsersIcon,
  WaypointsIcon,
} from '../../ui/icons.ts';
import { useDepartments } from '../../widgets/departments/departments.tsx';
import { SegmentedChoice } from '../../widgets/forms/segmented-choice.tsx';
import { openCeoChat } from '../../widgets/open-ceo-chat.ts';
import { EmptyState, PageHeader } from '../../widgets/page.tsx';
import { AgentCard } from './agent-card.tsx';
import { ContainerTokenBanner } from './container-token-banner.tsx';

/**
 * The dynamic imports load the module of a view when it is first needed. The Suspense boundaries
 * below show the loading state in the meantime.
 */
const AgentProfile = lazyView(async () => (await import('../profile/agent-profile.tsx')).AgentProfile);
const AgentsNetworkGraph = lazyView(
  async () => (await import('./graph/agents-network-graph.tsx')).AgentsNetworkGraph,
);
const OrgChart = lazyView(async () => (await import('./org/org-chart.tsx')).OrgChart);

type Layout = 'list' | 'graph' | 'org';

/**
 * Serves both as the options of the switch and as the list of valid ids when the stored layout is
 * read.
 */
const LAYOUTS: readonly { id: Layout; label: string; title: string; Icon: Icon }[] = [
  { id: 'list', label: 'Liste', title: 'Liste', Icon: LayoutListIcon },
  { id: 'graph', label: 'Netz', title: 'Netz — wer mit wem zusammenhängt', Icon: WaypointsIcon },
  { id: 'org', label: 'Organigramm', title: 'Organigramm — CEO und Teams', Icon: NetworkIcon },
];

/**
 * After a change of this key, choices stored under the old one are no longer found and the list is
 * shown.
 */
const AGENTS_LAYOUT_KEY = 'norv.agents.layout';

function readAgentsLayout(): Layout {
  const stored = readStorage(AGENTS_LAYOUT_KEY);
  // Storage can hold nothing or an id that no longer exists. A stored 'grid', for example, matches
  // no entry and gives 'list'.
  return LAYOUTS.find(({ id }) => id === stored)?.id ?? 'list';
}

/** The team, or the profile of the agent that the address names. */
export function AgentsScreen({ agentId }: { agentId: string | undefined }) {
  const agent = useAppStore(({ app }) => byId(app?.agents, agentId));
  // Selected before the early return, because React needs the same hooks in the same order on each
  // render.
  const perAgent = useAppStore(({ app }) => app?.costs.perAgent);
  if (!agent) return <AgentsOverview />;
  // A separate instance for each agent, so that unsaved input never appears for another one.
  return (
    <ViewBoundary place={agent.id}>
      <Suspense fallback={<Loading />}>
        <AgentProfile key={agent.id} agent={agent} monthEur={perAgent?.[agent.id] ?? 0} />
      </Suspense>
    </ViewBoundary>
  );
}

function AgentsOverview() {
  // The shared empty list keeps its identity, whereas a literal [] would be a new array on each
  // call of the selector. The graph uses these arrays as effect dependencies, so a new identity
  // would make it plan another computation.
  const agents = useAppStore<readonly Agent[]>(({ app }) => app?.agents ?? emptyList);
  const projects = useAppStore<readonly Project[]>(({ app }) => app?.projects ?? emptyList);
  const departments = useDepartments();
  const [stored, setStored] = useState(readAgentsLayout);
  // The CEO alone doesn't count as a team. The list then shows its empty state, and the layout
  // switch is hidden.
  const hasTeam = agents.some(({ id }) => !isCeo(id));
  // Overrides the stored choice without changing it. With 'org' stored and just the CEO present,
  // the list appears, and the chart returns as soon as another agent exists.
  const layout = hasTeam ? stored : 'list';
  const view = { agents, departments, projects, onOpenAgent: openAgent };

  // Functions rather than elements, so that just the chosen layout is created and its module
  // loaded. The Record type requires an entry for each layout.
  const contents: Record<Layout, () => ReactNode> = {
    list: () => <AgentsList agents={agents} hasTeam={hasTeam} />,
    graph: () => <AgentsNetworkGraph {...view} />,
    org: () => <OrgChart {...view} />,
  };

  return (
    <>
      <PageHeader
        title="Agenten"
        subtitle={hasTeam && `${agents.length} in deinem Team`}
        actions={
          <>
            {hasTeam && (
              <SegmentedChoice
                label="Ansicht"
                value={layout}
                onChange={(next) => {
                  // The state switches the view now. The stored value is read again when the
                  // overview is next mounted.
                  setStored(next);
                  writeStorage(AGENTS_LAYOUT_KEY, next);
                }}
                options={LAYOUTS.map(({ id, label, title, Icon: LayoutIcon }) => ({
                  value: id,
                  title,
                  label: (
                    <span className="inline-flex items-center gap-1.5 align-middle">
                      <LayoutIcon aria-hidden />
                      <span className="max-md:sr-only">{label}</span>
                    </span>
                  ),
                }))}
              />
            )}
            <Button onClick={() => void openCeoChat()} className="max-sm:px-2.5">
              <UserPlusIcon aria-hidden />
              <span className="max-sm:sr-only">Neuer Agent</span>
            </Button>
          </>
        }
      />
      {layout !== 'list' && (
        <div className="flex-none px-4 pt-4 empty:hidden">
          <ContainerTokenBanner />
        </div>
      )}
      <ViewBoundary place={layout}>
        <Suspense fallback={<Loading />}>{contents[layout]()}</Suspense>
      </ViewBoundary>
    </>
  );
}

/**
 * Defined outside the component so that its identity is stable. The graph's memoised drawing would
 * otherwise render again with each render of its parent.
 */
function openAgent(id: string): void {
  navigate({ section: 'agents', id });
}

function AgentsList({ agents, hasTeam }: { agents: readonly Agent[]; hasTeam: boolean }) {
  // Selected once for the whole list. An agent without an entry is shown with costs of 0.
  const perAgent = useAppStore(({ app }) => app?.costs.perAgent);
  return (
    <div className="flex min-h-0 flex-1 flex-col overflow-auto">
      <div className="mx-auto flex w-full max-w-6xl flex-1 flex-col gap-5 px-4 py-6 max-xs:px-2 md:px-6">
        <ContainerTokenBanner />
        {hasTeam ? (
          <ul className="grid gap-3 sm:grid-cols-2 2xl:grid-cols-3">
            {agents.map((agent) => (
              <li key={agent.id} className="min-w-0">
                <AgentCard agent={agent} monthEur={perAgent?.[agent.id] ?? 0} />
              </li>
            ))}
          </ul>
        ) : (
          <EmptyState
            icon={<UsersIcon aria-hidden />}
            title="Noch niemand an Bord"
            text="Sag Norvd im Chat, wen du brauchst."
            action={
              <Button variant="primary" onClick={() => void openCeoChat()}>
                Ersten Agenten anlegen
              </Button>
            }
          />
        )}
      </div>
    </div>
  );
}
