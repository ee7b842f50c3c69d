import type { Agent } from '@norv/shared/records/agent';
import type { Department, Project } from '@norv/shared/records/project';
import { counted } from '@norv/shared/text';
import { useEffect, useRef, useState } from 'react';
import { type NetworkLink, type TeamNetwork, teamNetwork } from '../../../client/rules/team.ts';
import { getAppState, subscribeAppState } from '../../../client/store.ts';

/** Minimum time between computations, which read all chats and tasks. Those change continuously. */
const MIN_INTERVAL_MS = 1000;

/**
 * Maximum number of displayed work links. In a large project everybody is linked to everybody else, so the weakest
 * links are omitted.
 */
const MAX_WORK_LINKS = 400;

export interface Team {
  agents: readonly Agent[];
  departments: readonly Department[];
  projects: readonly Project[];
}

/** Computes who reports to whom and who works with whom. Returns the same object until this has changed. */
export function useTeamNetwork(team: Team): TeamNetwork {
  const [network, setNetwork] = useState(() => computeNetwork(team));
  const shown = useRef(network);
  const computedAt = useRef(Date.now());
  const { agents, departments, projects } = team;

  useEffect(() => {
    let timer: ReturnType<typeof setTimeout> | undefined;
    let { app } = getAppState();
    const compute = () => {
      timer = undefined;
      computedAt.current = Date.now();
      const next = computeNetwork({ agents, departments, projects });
      if (shapeOf(next) === shapeOf(shown.current)) return;
      shown.current = next;
      setNetwork(next);
    };
    const plan = () => {
      timer ??= setTimeout(compute, Math.max(0, computedAt.current + MIN_INTERVAL_MS - Date.now()));
    };
    const stop = subscribeAppState(() => {
      const now = getAppState().app;
      if (now?.chats !== app?.chats || now?.tasks !== app?.tasks) plan();
      app = now;
    });
    plan();
    return () => {
      clearTimeout(timer);
      stop();
    };
  }, [agents, departments, projects]);

  return network;
}

function computeNetwork(team: Team): TeamNetwork {
  const { app } = getAppState();
  return teamNetwork({ ...team, chats: app?.chats ?? [], tasks: app?.tasks ?? [] });
}

/** A text that is equal for networks that are displayed identically. */
function shapeOf({ nodes, links }: TeamNetwork): string {
  const nodesText = nodes.map(({ id, dept, depth, lead }) => [id, dept, depth, lead && 'lead'].join(' '));
  const linksText = links.map(({ source, target, kind, weight }) => [source, target, kind, weight].join(' '));
  return `${nodesText.join()}|${linksText.join()}`;
}

/** The links to display: all reporting lines, and the strongest work links. */
export function drawnLinks(links: readonly NetworkLink[]): NetworkLink[] {
  const work = links.filter(({ kind }) => kind === 'work').sort((a, b) => b.weight - a.weight);
  return [...links.filter(({ kind }) => kind === 'reports'), ...work.slice(0, MAX_WORK_LINKS)];
}

/** The links of each agent, the strongest first. */
export function linksByAgent(links: readonly NetworkLink[]): ReadonlyMap<string, readonly NetworkLink[]> {
  const byAgent = new Map<string, NetworkLink[]>();
  for (const link of [...links].sort((a, b) => b.weight - a.weight)) {
    for (const id of [link.source, link.target]) {
      const own = byAgent.get(id);
      if (own) own.push(link);
      else byAgent.set(id, [link]);
    }
  }
  return byAgent;
}

/** Describes the shared work of two agents, such as "2 Runden, 1 Auftrag". */
export function graphLinkText({ rounds, tasks, projects }: NetworkLink): string {
  return [
    rounds > 0 && counted(rounds, 'Runde', 'Runden'),
    tasks > 0 && counted(tasks, 'Auftrag', 'Aufträge'),
    projects > 0 && counted(projects, 'Projekt', 'Projekte'),
  ]
    .filter(Boolean)
    .join(', ');
}
