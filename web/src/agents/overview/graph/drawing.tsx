/*
 * Draws the department areas and links as SVG and the agents as buttons on top of them. No
 * positions are set here: each element registers itself in a map of the painter, which then places
 * it. The buttons turn pointer events into highlighting, opening or dragging. A drag writes to the
 * node in the current layout, pins it there for the simulation and has the painter move it at
 * once, while the other agents follow through the simulation.
 */
import type { Agent } from '@norv/shared/records/agent';
import type { Department } from '@norv/shared/records/project';
import { memo, type PointerEvent, type RefObject, useRef } from 'react';
import { byId } from '../../../client/lookup.ts';
import type { NetworkNode, TeamNetwork } from '../../../client/rules/team.ts';
import { AgentAvatar } from '../../../figures/agent-avatar.tsx';
import { cx } from '../../../ui/cx.ts';
import type { StageHandle } from '../stage/pan-zoom-stage.tsx';
import { departmentHue, graphColor } from './geometry.ts';
import type { GraphLayout } from './layout.ts';
import { drawnLinks, graphLinkText } from './network.ts';
import { linkKey, type Painter } from './painter.ts';

/**
 * Compared with the sum of the horizontal and vertical distance, so that a slightly unsteady click
 * still opens the agent.
 */
const DRAG_THRESHOLD_PX = 3;
/** The energy of the simulation while an agent is dragged, which determines how strongly the others move. */
const DRAG_ALPHA = 0.25;

export interface GraphDrawingProps {
  network: TeamNetwork;
  agents: readonly Agent[];
  rootDepartments: readonly Department[];
  painter: Painter;
  layout: RefObject<GraphLayout | null>;
  stage: RefObject<StageHandle | null>;
  onHover: (agentId: string | null) => void;
  onOpenAgent: (agentId: string) => void;
}

/**
 * Renders the elements of the graph. The painter moves them without React, so they render again only when the network
 * changes.
 */
export const GraphDrawing = memo(function GraphDrawing(props: GraphDrawingProps) {
  // The memo has an effect only while the props keep their identity. Hovering renders the parent
  // again, but the refs, the painter, the state setter and the memoised departments stay the same.
  // A new inline callback for onOpenAgent would undo this.
  const { network, agents, rootDepartments, painter } = props;
  // The eight hues repeat, so the ninth department gets 225 again, like the first. An unknown
  // department also falls back to 225.
  const hueOf = (dept: string | undefined) => departmentHue(dept, rootDepartments);
  const nodes = new Map(network.nodes.map((node) => [node.id, node]));
  // Departments without agents get no area, as there would be nothing to put it around.
  const usedDepartments = new Set(network.nodes.map(({ dept }) => dept));

  return (
    <>
      <svg aria-hidden="true" className="absolute size-px overflow-visible">
        {rootDepartments
          .filter(({ id }) => usedDepartments.has(id))
          .map(({ id, name }) => (
            <g key={id} ref={register(painter.areas, id)} className="data-dim:opacity-50">
              <rect rx={28} fill={graphColor(hueOf(id), 0.08)} stroke={graphColor(hueOf(id), 0.3)} />
              <text x={16} y={20} fill={graphColor(hueOf(id), 0.95)} className="text-label font-medium">
                {name}
              </text>
            </g>
          ))}
        {drawnLinks(network.links).map((link) => {
          const { kind, source, target, weight } = link;
          // The department of the target colours a reporting line, so the line from the CEO to a
          // team has the colour of that team.
          const dept = nodes.get(target)?.dept;
          // Work links get wider with the logarithm of their weight, up to 4: weight 1 gives 1 +
          // (1 − 0.4) = 1.6, weight 7 gives 3.6, and weight 15 reaches the limit.
          const isWork = kind === 'work';
          return (
            <path
              key={linkKey(link)}
              ref={register(painter.links, linkKey(link))}
              fill="none"
              className={cx('data-dim:opacity-12', isWork ? 'stroke-text' : !dept && 'stroke-line-strong')}
              {...(isWork
                ? {
                    strokeWidth: 1 + Math.min(3, Math.log2(weight + 1) - 0.4),
                    strokeOpacity: 0.45,
                    strokeDasharray: '5 4',
                    strokeLinecap: 'round',
                  }
                : { strokeWidth: 1.6, ...(dept && { stroke: graphColor(hueOf(dept), 0.6) }) })}
            >
              {isWork && (
                <title>
                  {`${byId(agents, source)?.name} und ${byId(agents, target)?.name}: ${graphLinkText(link)}`}
                </title>
              )}
            </path>
          );
        })}
      </svg>
      {network.nodes.map((node) => {
        // The network is recomputed with a delay and can still contain an agent that has left the
        // list. Such a node is skipped.
        const agent = byId(agents, node.id);
        return agent && <GraphNode key={node.id} {...props} node={node} agent={agent} />;
      })}
    </>
  );
});

interface GraphNodeProps extends GraphDrawingProps {
  node: NetworkNode;
  agent: Agent;
}

/** One agent. Its button is centred at the agent's position in the layout. */
function GraphNode({ node, agent, painter, layout, stage, onHover, onOpenAgent }: GraphNodeProps) {
  const { id, ceo, lead } = node;
  // Start of the current drag, or null without one. Refs suffice here, since no rendered output
  // depends on them.
  const drag = useRef<{ x: number; y: number; isMoved: boolean } | null>(null);
  // Outlives the drag, because the browser sends the click after the pointer has been released.
  const wasDragged = useRef(false);

  function grab(event: PointerEvent<HTMLElement>): void {
    // Keeps the press from the surrounding stage, which would otherwise receive it too. This comes
    // before the check of the button, so it also holds for the other mouse buttons.
    event.stopPropagation();
    if (event.button !== 0) return;
    // With the capture, moves and the release still arrive here when the pointer gets ahead of the
    // button.
    event.currentTarget.setPointerCapture(event.pointerId);
    drag.current = { x: event.clientX, y: event.clientY, isMoved: false };
    wasDragged.current = false;
  }

  function move(event: PointerEvent<HTMLElement>): void {
    const { current } = drag;
    // Looked up anew on each move, because a change of the network can replace the layout and its
    // nodes during a drag.
    const placed = layout.current?.nodes.get(id);
    // Moves also arrive while the pointer merely hovers, when no drag has begun.
    if (!current || !placed) return;
    const distance = Math.abs(event.clientX - current.x) + Math.abs(event.clientY - current.y);
    // A move by 2 and 1 pixels adds up to 3 and is still a click, one by 2 and 2 starts the drag.
    // After that, returning to the start doesn't end it.
    if (!current.isMoved && distance <= DRAG_THRESHOLD_PX) return;
    // Done once per drag. A simulation that has cooled down no longer ticks, so it needs the
    // restart for the others to make way.
    if (!current.isMoved) layout.current?.simulation.alphaTarget(DRAG_ALPHA).restart();
    current.isMoved = true;
    const point = stage.current?.toContent(event);
    if (!point) return;
    // fx and fy hold the node under the pointer against the forces. x and y are set as well,
    // because the painter draws the node now and not with the next tick.
    painter.placeNode(Object.assign(placed, { ...point, fx: point.x, fy: point.y }));
  }

  function release(): void {
    // Has to be read before the drag is cleared in the next line.
    wasDragged.current = drag.current?.isMoved ?? false;
    drag.current = null;
    const placed = layout.current?.nodes.get(id);
    // Null unpins the node, and the forces move it again from where it was dropped.
    if (placed) Object.assign(placed, { fx: null, fy: null });
    // Lets the simulation cool down and end, instead of running on at the energy of the drag.
    layout.current?.simulation.alphaTarget(0);
  }

  return (
    <button
      ref={register(painter.nodes, id)}
      type="button"
      onPointerDown={grab}
      onPointerMove={move}
      onPointerUp={release}
      onPointerCancel={release}
      onPointerEnter={() => onHover(id)}
      // A node can move away from a resting pointer while it has the keyboard focus. It then stays highlighted.
      onPointerLeave={(event) => !event.currentTarget.matches(':focus-visible') && onHover(null)}
      onFocus={(event) => event.currentTarget.matches(':focus-visible') && onHover(id)}
      onBlur={() => onHover(null)}
      onClick={() => {
        // The click event after a drag doesn't open the agent.
        if (!wasDragged.current) onOpenAgent(id);
        // Activating the button by keyboard sends a click without a pointer press, so grab can't
        // be relied on to reset this.
        wasDragged.current = false;
      }}
      className={cx(
        'absolute top-0 left-0 grid cursor-pointer touch-none place-items-center rounded-full bg-raised data-dim:opacity-20 data-marked:border-2 data-marked:border-text',
        ceo ? '-m-7.5 size-15' : '-m-5.5 size-11',
        lead ? 'border-2 border-text/45' : 'border-[1.5px] border-line-strong',
      )}
    >
      <AgentAvatar agent={agent} size={ceo ? 'xl' : 'lg'} className="pointer-events-none" />
      <span
        className={cx(
          'pointer-events-none absolute top-full left-1/2 grid -translate-x-1/2 justify-items-center whitespace-nowrap [-webkit-text-stroke:3px_var(--ground)] [paint-order:stroke_fill]',
          ceo ? 'text-label' : 'text-[0.6875rem]/4',
          (ceo || lead) && 'font-semibold',
        )}
      >
        {agent.name}
        {lead && <span className="text-[0.59375rem]/3 font-normal text-text-3">Leitung</span>}
      </span>
    </button>
  );
}

/** Creates a ref callback that keeps the element in a map while it is mounted. */
function register<Drawn extends Element>(elements: Map<string, Drawn>, key: string) {
  // Each render creates a new callback, so React cleans up the old one and registers the element
  // again.
  return (element: Drawn) => {
    elements.set(key, element);
    return () => {
      // Removes the entry only if it still belongs to this element, so a late cleanup can't delete
      // a successor with the same key.
      if (elements.get(key) === element) elements.delete(key);
    };
  };
}
