/*
 * Renders the header of a live page from the bridge host's state and the artifact's team. While
 * there are activities, they take the place of the team, with one entry for each. Once the map is
 * empty, the team is shown again. The note about an old version depends only on the two version
 * numbers, so it can stand beside either.
 */
import type { LiveActivity } from '@norv/shared/records/live';
import { ofAgent } from '@norv/shared/text';
import type { ReactNode } from 'react';
import { selectAgent } from '../../client/selectors.ts';
import { useAppStore } from '../../client/store.ts';
import { AgentAvatar } from '../../figures/agent-avatar.tsx';
import { Spinner } from '../../ui/display/spinner.tsx';
import { Tooltip } from '../../ui/layers/tooltip.tsx';
import type { BridgeHost } from './bridge-host.ts';
import type { ArtifactTeam } from './team.ts';
import { useBridgeState } from './use-bridge.ts';

export interface StatusBarProps {
  host: BridgeHost;
  version: number;
  latest: number;
  team: ArtifactTeam;
  /** The button that opens the data menu. */
  menu: ReactNode;
}

/** The bar above the page: how fresh its data are, which agents are working on it, and whether it is an old version. */
export function StatusBar({ host, version, latest, team, menu }: StatusBarProps) {
  const activities = useBridgeState(host, (state) => state.activities);
  return (
    <header className="flex flex-none flex-wrap items-center gap-x-3 gap-y-0.5 border-b border-line px-1.5 py-1 text-label text-text-3">
      {menu}
      {activities.size > 0 ? (
        [...activities.values()].map((activity) => <WorkingAgent key={activity.agentId} {...activity} />)
      ) : (
        <Team {...team} />
      )}
      {version !== latest && (
        <span className="ml-auto px-1.5 text-waiting">
          Alte Fassung v{version} · Daten aktuell · Eingaben nur in v{latest}
        </span>
      )}
    </header>
  );
}

function WorkingAgent({ agentId, agentName, label }: LiveActivity) {
  // The store may have no such agent. Then the avatar is left out, and the name comes from the
  // activity itself, or is "Agent" if that has none.
  const agent = useAppStore((state) => selectAgent(state, agentId));
  return (
    <span className="flex min-w-0 items-center gap-1.5">
      {agent && <AgentAvatar agent={agent} size="sm" status={false} />}
      <Spinner className="flex-none" />
      <span className="truncate">
        {agent?.name ?? agentName ?? 'Agent'} {label ?? 'arbeitet'}…
      </span>
    </span>
  );
}

/**
 * This includes the maintainer. With five other members, three of them get an avatar, while the
 * text beside still names all five.
 */
const SHOWN_AVATARS = 4;

function Team({ maintainer, members }: ArtifactTeam) {
  if (!maintainer) return null;
  // The maintainer can also be in `members`, and would otherwise appear twice among the avatars
  // and names.
  const others = members.filter(({ agentId }) => agentId !== maintainer.id);
  // The tooltip goes through all members, so it also names those whose avatars are cut off.
  const roles = members.map(({ agent, role, via }) => {
    if (role === 'maintainer') return `${agent.name} (Pfleger)`;
    return via === 'project' ? `${agent.name} (Projekt)` : agent.name;
  });
  // Without other members this is an empty string, which drops the "mit" part below.
  const names = others.map(({ agent }) => agent.name).join(', ');
  return (
    <Tooltip text={roles.join(', ')} side="bottom">
      <span className="flex min-w-0 items-center gap-1.5">
        <span className="flex flex-none gap-0.5">
          {[maintainer, ...others.map(({ agent }) => agent)].slice(0, SHOWN_AVATARS).map((agent) => (
            <AgentAvatar key={agent.id} agent={agent} size="sm" status={false} />
          ))}
        </span>
        <span className="truncate">
          gepflegt {ofAgent(maintainer.name)}
          {names && ` · mit ${names}`}
        </span>
      </span>
    </Tooltip>
  );
}
