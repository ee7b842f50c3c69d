/*
 * Shows the team as a force-directed graph on a stage for panning and zooming, with a search
 * field, a legend and a card about the highlighted agent. The network computed from the store goes
 * to layOut, whose simulation moves the nodes, and the painter transfers their positions to the
 * elements that GraphDrawing has registered. React therefore doesn't render for each step of the
 * simulation. Hovering and searching also reach the elements through the painter, as sets of agent
 * ids. The painter and the last layout outlive changes of the network, so that agents continue
 * from where they were.
 */
import type { Agent } from '@norv/shared/records/agent';
import { useDeferredValue, useEffect, useMemo, useRef, useState } from 'react';
import { byId } from '../../../client/lookup.ts';
import { SearchInput } from '../../../ui/controls/field.tsx';
import { type FitReason, PanZoomStage, type StageHandle } from '../stage/pan-zoom-stage.tsx';
import type { Size, ZoomLimits } from '../stage/view.ts';
import { GraphDrawing } from './drawing.tsx';
import { fitPoints, graphColor } from './geometry.ts';
import { type GraphLayout, layOut } from './layout.ts';
import { graphLinkText, linksByAgent, type Team, useTeamNetwork } from './network.ts';
import { Painter } from './painter.ts';

/**
 * Users can zoom in up to 3, while the automatic fit stops at 1.6. Both share the lower limit of
 * 0.3.
 */
const ZOOM_LIMITS: ZoomLimits = [0.3, 3];
const MAX_NAMES = 10;

/**
 * Above this number of agents, moving all of them takes longer than a frame. They are then moved less often, and only
 * a dragged agent follows immediately.
 */
const LARGE_TEAM = 100;
/**
 * With 101 agents every third tick is drawn, with 100 still every tick.
 */
const TICKS_PER_DRAWING = 3;

export interface AgentsNetworkGraphProps extends Team {
  onOpenAgent: (agentId: string) => void;
}

/** A graph of who reports to whom and who works with whom, which arranges itself. */
export function AgentsNetworkGraph({ onOpenAgent, ...team }: AgentsNetworkGraphProps) {
  const { agents, departments } = team;
  const network = useTeamNetwork(team);
  // Memoised because the layout effect depends on it. A new array on each render would restart the
  // simulation with every hover.
  const roots = useMemo(() => departments.filter(({ parentId }) => !parentId), [departments]);
  // Built from all links, also from work links that are too weak to be drawn. The card can
  // therefore name a partner to whom no line leads.
  const linksOf = useMemo(() => linksByAgent(network.links), [network]);
  const [hoveredId, setHoveredId] = useState<string | null>(null);
  const [search, setSearch] = useState('');
  // Deferred so that typing stays fluent in a large team. Input of nothing but spaces becomes
  // empty and counts as no search.
  const wanted = useDeferredValue(search).trim().toLocaleLowerCase('de');

  const stage = useRef<StageHandle>(null);
  const [painter] = useState(() => new Painter());
  // Kept in a ref because the simulation changes the nodes in place. The next layout takes its
  // starting positions from here, and dragging looks up its node here.
  const layout = useRef<GraphLayout>(null);
  const hasFitted = useRef(false);

  // Runs after React has attached the refs of the new elements, so the painter can already find
  // them in its maps.
  useEffect(() => {
    // Without a previous layout, layOut runs 80 steps at once, so the first drawing is already
    // spread out. Otherwise the simulation starts at reduced energy from the old positions.
    const next = layOut(network, roots, layout.current);
    layout.current = next;
    // Zero means that no frame is requested. Drawing resets it, so that a later tick can request
    // the next one.
    let frame = 0;
    const draw = () => {
      frame = 0;
      painter.place(next);
    };
    draw();
    const interval = next.nodes.size > LARGE_TEAM ? TICKS_PER_DRAWING : 1;
    let ticks = 0;
    next.simulation
      .on('tick', () => {
        ticks += 1;
        // While a frame is pending, ||= keeps its id and requests no second one. With ticks drawn
        // in threes the last one may be skipped, which is why the end of the simulation draws once
        // more.
        if (ticks % interval === 0) frame ||= requestAnimationFrame(draw);
      })
      .on('end', draw);
    // Has to follow the assignment of layout.current, because fit returns null without a layout.
    // If there were no agents to fit yet, the next change of the network tries again.
    if (!hasFitted.current) stage.current?.refit();
    return () => {
      // Without this, the old simulation would keep running next to its successor and place the
      // same elements at other positions.
      next.simulation.stop();
      cancelAnimationFrame(frame);
    };
  }, [network, roots, painter]);

  /** The view is fitted automatically only once. Later changes of the team keep the view. */
  function fit(size: Size, reason: FitReason) {
    // Once fitted, a change of the stage size no longer replaces the view that the user may have
    // moved. Other reasons still fit it again.
    if (!layout.current || (reason === 'size' && hasFitted.current)) return null;
    const view = fitPoints([...layout.current.nodes.values()], size);
    if (view) hasFitted.current = true;
    return view;
  }

  // Null means that there is no search, an empty array that nobody matches. The line break between
  // name and role prevents hits across both: "ad" doesn't find "Anna" with the role "Design".
  const matches = useMemo(
    () =>
      wanted
        ? agents.filter(({ name, role }) => `${name}\n${role}`.toLocaleLowerCase('de').includes(wanted))
        : null,
    [agents, wanted],
  );
  useEffect(() => {
    // A hovered agent takes precedence over the search.
    const marked = new Set(hoveredId ? [hoveredId] : matches?.map(({ id }) => id));
    const neighbours = hoveredId
      ? (linksOf.get(hoveredId) ?? []).flatMap(({ source, target }) => [source, target])
      : [];
    // Hovering a, with links a–b and c–a, focuses a, b and c but marks just a. A search focuses
    // and marks its hits without their neighbours. Null is passed when there is neither, so it
    // stays distinct from a search without hits, which passes an empty set.
    painter.focus(hoveredId || matches ? new Set([...marked, ...neighbours]) : null, marked);
  }, [painter, hoveredId, matches, linksOf]);

  return (
    <PanZoomStage
      label="Netz"
      ref={stage}
      limits={ZOOM_LIMITS}
      fit={fit}
      hint="Ziehen verschiebt · zoomen mit Rad oder + − · drüberfahren zeigt Verbindungen · Klick öffnet"
      overlays={
        <>
          <div className="absolute top-3 left-3 w-56 max-w-[calc(100%-1.5rem)]">
            <SearchInput
              label="Agent im Netz suchen"
              placeholder="Agent suchen …"
              value={search}
              onChange={setSearch}
            />
          </div>
          <Legend />
          <ConnectionsCard
            agent={byId(agents, hoveredId)}
            agents={agents}
            links={hoveredId ? linksOf.get(hoveredId) : undefined}
            hasWork={network.links.some(({ kind }) => kind === 'work')}
          />
        </>
      }
    >
      <GraphDrawing
        network={network}
        agents={agents}
        rootDepartments={roots}
        painter={painter}
        layout={layout}
        stage={stage}
        onHover={setHoveredId}
        onOpenAgent={onOpenAgent}
      />
    </PanZoomStage>
  );
}

/**
 * The samples use hue 225, that of the first department. The list ignores the pointer, so that the
 * graph beneath it can still be dragged.
 */
function Legend() {
  const row = 'flex items-center gap-2';
  return (
    <ul className="pointer-events-none absolute top-3 right-3 grid gap-1 rounded-control bg-ground/80 px-2 py-1.5 text-label text-text-3 max-sm:top-14 max-sm:right-auto max-sm:left-3">
      <li className={row}>
        <span aria-hidden className="w-5 border-t-2" style={{ borderColor: graphColor(225, 0.7) }} />
        unterstellt
      </li>
      <li className={row}>
        <span aria-hidden className="w-5 border-t-2 border-dashed border-text-3" />
        arbeitet zusammen — dicker = öfter
      </li>
      <li className={row}>
        <span
          aria-hidden
          className="mx-1 size-3 rounded-[3px] border"
          style={{ background: graphColor(225, 0.2), borderColor: graphColor(225, 0.5) }}
        />
        Fläche = Abteilung
      </li>
    </ul>
  );
}

interface ConnectionsCardProps {
  /** The agent under the pointer or with the keyboard focus. */
  agent: Agent | undefined;
  agents: readonly Agent[];
  /**
   * Takes the type of the links from the return type of linksByAgent, so both stay in step.
   */
  links: ReturnType<typeof linksByAgent> extends ReadonlyMap<string, infer Links> ? Links | undefined : never;
  /** Whether any agents work together. */
  hasWork: boolean;
}

/** Describes the connections of one agent in text. */
function ConnectionsCard({ agent, agents, links = [], hasWork }: ConnectionsCardProps) {
  // Without a highlighted agent the card gives way to a hint, and that too disappears once there
  // is a work link.
  if (!agent) {
    return (
      !hasWork && (
        <p className={`${CARD_PLACE} text-text-3`}>
          Noch keine Zusammenarbeit — gestrichelte Linien entstehen mit gemeinsamen Runden, Aufträgen und
          Projekten.
        </p>
      )
    );
  }
  const nameOf = (id: string) => byId(agents, id)?.name ?? '';
  // Reporting links lead from the superior to the subordinate. For the link a → b, b finds its
  // superior a here, and a finds b among those it leads.
  const superior = links.find(({ kind, target }) => kind === 'reports' && target === agent.id)?.source;
  const led = links.filter(({ kind, source }) => kind === 'reports' && source === agent.id);
  const work = links.filter(({ kind }) => kind === 'work');
  // Work links have no such direction, so the partner is whichever end isn't this agent.
  const partner = (link: { source: string; target: string }) =>
    nameOf(link.source === agent.id ? link.target : link.source);

  return (
    <div className={`${CARD_PLACE} grid gap-0.5 text-text-2`}>
      <p className="font-semibold text-text">{agent.name}</p>
      {superior && <p>unterstellt: {nameOf(superior)}</p>}
      {led.length > 0 && (
        <p>
          leitet:{' '}
          {firstNames(
            led.map(({ target }) => nameOf(target)),
            ', ',
          )}
        </p>
      )}
      <p>
        {work.length > 0
          ? `arbeitet mit: ${firstNames(
              work.map((link) => `${partner(link)} (${graphLinkText(link)})`),
              ' · ',
            )}`
          : 'noch keine Zusammenarbeit'}
      </p>
    </div>
  );
}

const CARD_PLACE =
  'pointer-events-none absolute bottom-16 left-3 max-w-[min(24rem,calc(100%-1.5rem))] rounded-control border border-line bg-raised px-3 py-2 text-label text-pretty';

/**
 * Of 12 names the first 10 are shown, followed by "und 2 weitere". Since the links arrive sorted
 * by weight, the work partners left out are those with the weakest links.
 */
function firstNames(names: readonly string[], separator: string): string {
  const more = names.length - MAX_NAMES;
  const shown = names.slice(0, MAX_NAMES).join(separator);
  return more > 0 ? `${shown} und ${more} weitere` : shown;
}
