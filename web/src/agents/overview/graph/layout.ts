import type { Department } from '@norv/shared/records/project';
import {
  forceCollide,
  forceLink,
  forceManyBody,
  forceSimulation,
  forceX,
  forceY,
  type Simulation,
  type SimulationLinkDatum,
  type SimulationNodeDatum,
} from 'd3-force';
import type { NetworkLink, NetworkNode, TeamNetwork } from '../../../client/rules/team.ts';
import { drawnLinks } from './network.ts';

const GRAPH_LEVEL_SPACING = 150;
/** Number of simulation steps before the first rendering, so that the first view already shows all agents. */
const FIRST_TICKS = 80;

export interface PlacedNode extends Omit<NetworkNode, 'x'>, SimulationNodeDatum {
  x: number;
  y: number;
}

interface PlacedLink extends SimulationLinkDatum<PlacedNode> {
  source: PlacedNode;
  target: PlacedNode;
  link: NetworkLink;
}

export interface GraphLayout {
  nodes: ReadonlyMap<string, PlacedNode>;
  links: readonly PlacedLink[];
  simulation: Simulation<PlacedNode, PlacedLink>;
}

/**
 * Creates the layout: superiors above, and each top-level department as a column. Agents from the previous layout
 * start at their old position. The simulation then runs by itself until it is stopped.
 */
export function layOut(
  { nodes: networkNodes, links: networkLinks }: TeamNetwork,
  rootDepartments: readonly Department[],
  previous: GraphLayout | null,
): GraphLayout {
  // The simulation modifies its nodes and links, so it gets copies.
  const nodes = new Map(
    networkNodes.map((node): [string, PlacedNode] => {
      const { x = 0, y = node.depth * GRAPH_LEVEL_SPACING, vx, vy } = previous?.nodes.get(node.id) ?? {};
      return [node.id, { ...node, x, y, ...(vx !== undefined && { vx }), ...(vy !== undefined && { vy }) }];
    }),
  );
  const links = drawnLinks(networkLinks).flatMap((link): PlacedLink[] => {
    const [source, target] = [nodes.get(link.source), nodes.get(link.target)];
    return source && target ? [{ source, target, link }] : [];
  });
  const columnOf = columns(networkNodes, rootDepartments);

  const simulation = forceSimulation([...nodes.values()])
    .force(
      'link',
      forceLink<PlacedNode, PlacedLink>([...links])
        .distance(({ link }) => (link.kind === 'reports' ? 0.9 * GRAPH_LEVEL_SPACING : 170))
        .strength(({ link }) => (link.kind === 'reports' ? 0.35 : Math.min(0.25, 0.06 * link.weight))),
    )
    .force(
      'charge',
      forceManyBody<PlacedNode>().strength(({ ceo }) => (ceo ? -700 : -320)),
    )
    .force('collide', forceCollide<PlacedNode>(({ ceo }) => (ceo ? 56 : 62)).strength(0.9))
    .force(
      'x',
      forceX<PlacedNode>(columnOf).strength(({ ceo }) => (ceo ? 0.5 : 0.1)),
    )
    .force('y', forceY<PlacedNode>(({ depth }) => depth * GRAPH_LEVEL_SPACING).strength(0.6));
  if (previous) simulation.alpha(0.4);
  else simulation.tick(FIRST_TICKS);
  return { nodes, links, simulation };
}

/** Returns a function for the horizontal position of an agent's department. The columns are centred below the CEO. */
function columns(nodes: readonly NetworkNode[], rootDepartments: readonly Department[]) {
  const place = (dept: string | undefined) => {
    const index = rootDepartments.findIndex(({ id }) => id === dept);
    return index < 0 ? rootDepartments.length : index;
  };
  const groups = [...new Set(nodes.filter(({ ceo }) => !ceo).map(({ dept }) => dept))].sort(
    (a, b) => place(a) - place(b),
  );
  const spacing = Math.max(260, 70 * Math.sqrt(nodes.length));
  return ({ ceo, dept }: PlacedNode) =>
    ceo ? 0 : (groups.indexOf(dept) - (groups.length - 1) / 2) * spacing;
}
