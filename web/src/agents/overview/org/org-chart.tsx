import type { Agent } from '@norv/shared/records/agent';
import type { Department, Project } from '@norv/shared/records/project';
import { Children, type ReactNode, useMemo, useRef } from 'react';
import { ledProjectNames, type Team, type TeamUnit, teamTree } from '../../../client/rules/team.ts';
import { cx } from '../../../ui/cx.ts';
import { NoDepartmentIcon } from '../../../widgets/departments/departments.tsx';
import { type FitReason, PanZoomStage } from '../stage/pan-zoom-stage.tsx';
import { clampZoom, type Size, type View, type ZoomLimits } from '../stage/view.ts';
import { OrgAgentCard } from './org-agent-card.tsx';
import { OrgTeamChip } from './org-team-chip.tsx';

const ZOOM_LIMITS: ZoomLimits = [0.25, 2];
const STAGE_FIT_MARGIN = 16;
/**
 * Minimum scale on phones, where the whole chart would be too small to read. The view then starts with the CEO in the
 * centre.
 */
const READABLE_ZOOM = 0.6;
const PHONE_WIDTH = 640;
/** Larger teams are shown as a grid instead of a row. */
const MAX_BRANCHES = 4;

export interface OrgChartProps {
  agents: readonly Agent[];
  departments: readonly Department[];
  projects: readonly Project[];
  onOpenAgent: (agentId: string) => void;
}

/** The team from the CEO down: departments with their leads, agents and sub-departments. */
export function OrgChart({ agents, departments, projects, onOpenAgent }: OrgChartProps) {
  const { ceo, teams, loose } = useMemo(() => teamTree(agents, departments), [agents, departments]);
  const chart = useRef<HTMLDivElement>(null);
  const card = (agent: Agent, kind?: 'top' | 'lead') => (
    <OrgAgentCard
      key={agent.id}
      agent={agent}
      projectNames={ledProjectNames(agent.id, projects)}
      kind={kind}
      onOpen={onOpenAgent}
    />
  );

  const column = (unit: TeamUnit | Team): ReactNode => {
    const subs = 'subs' in unit ? unit.subs : [];
    return (
      <div key={unit.dept.id} className="flex flex-col items-center">
        <OrgTeamChip unit={unit} count={[unit, ...subs].reduce((sum, team) => sum + membersOf(team), 0)} />
        {unit.lead && (
          <>
            <Line />
            {card(unit.lead, 'lead')}
          </>
        )}
        <OrgBranches>
          {unit.agents.length > MAX_BRANCHES ? (
            <OrgTeamGrid key="grid">{unit.agents.map((agent) => card(agent))}</OrgTeamGrid>
          ) : (
            unit.agents.map((agent) => card(agent))
          )}
          {subs.map(column)}
        </OrgBranches>
      </div>
    );
  };

  return (
    <PanZoomStage
      label="Organigramm"
      limits={ZOOM_LIMITS}
      fit={(stage, reason) => fitChart(chart.current, stage, reason)}
      hint="Ziehen verschiebt · zoomen mit Rad oder + − · Klick öffnet"
      className="bg-side"
    >
      <div ref={chart} className="flex flex-col items-center p-2 pb-20">
        {ceo ? (
          card(ceo, 'top')
        ) : (
          <div className="rounded-card border border-line bg-raised px-6 py-3 font-semibold">Norvd</div>
        )}
        {teams.length === 0 && loose.length === 0 ? (
          <p className="mt-4 text-text-3">Noch keine Agenten — sag dem CEO, wen du brauchst.</p>
        ) : (
          <OrgBranches>
            {teams.map(column)}
            {loose.length > 0 && (
              <div key="loose" className="flex flex-col items-center">
                <span className="flex items-center gap-2 rounded-full border border-line bg-raised px-3 py-1 text-ui text-text-2">
                  <NoDepartmentIcon aria-hidden className="size-3.5" />
                  Ohne Abteilung
                </span>
                <OrgBranches>
                  {loose.length > MAX_BRANCHES ? (
                    <OrgTeamGrid>{loose.map((agent) => card(agent))}</OrgTeamGrid>
                  ) : (
                    loose.map((agent) => card(agent))
                  )}
                </OrgBranches>
              </div>
            )}
          </OrgBranches>
        )}
      </div>
    </PanZoomStage>
  );
}

function membersOf({ lead, agents }: TeamUnit): number {
  return agents.length + (lead ? 1 : 0);
}

/** Fits the chart into the stage: initially to the width with the top visible, and on request as a whole. */
function fitChart(chart: HTMLElement | null, stage: Size, reason: FitReason): View | null {
  const [width, height] = [chart?.offsetWidth ?? 0, chart?.offsetHeight ?? 0];
  if (width === 0) return null;
  const margins = 2 * STAGE_FIT_MARGIN;
  const isWhole = reason === 'wish';
  const minByItself = stage.width < PHONE_WIDTH ? READABLE_ZOOM : 0;
  const byWidth = Math.min(1, Math.max(isWhole ? 0 : minByItself, (stage.width - margins) / width));
  const k = clampZoom(isWhole ? Math.min(byWidth, (stage.height - margins) / height) : byWidth, ZOOM_LIMITS);
  return {
    x: (stage.width - width * k) / 2,
    y: isWhole ? Math.max(STAGE_FIT_MARGIN, (stage.height - height * k) / 2) : STAGE_FIT_MARGIN,
    k,
  };
}

function Line() {
  return <span aria-hidden className="h-5 w-px flex-none bg-line-strong" />;
}

/** Shows the children side by side, with lines to their parent. Renders nothing without children. */
function OrgBranches({ children }: { children: ReactNode }) {
  const branches = Children.toArray(children);
  if (branches.length === 0) return null;
  return (
    <>
      <Line />
      <div className="flex items-start">
        {branches.map((branch, index) => (
          // biome-ignore lint/suspicious/noArrayIndexKey: the children have keys of their own
          <div key={index} className="relative flex flex-col items-center px-2">
            {branches.length > 1 && (
              // The rail goes from the centre of the first child to the centre of the last one.
              <span
                aria-hidden
                className={cx(
                  'absolute top-0 h-px bg-line-strong',
                  index === 0 ? 'left-1/2' : 'left-0',
                  index === branches.length - 1 ? 'right-1/2' : 'right-0',
                )}
              />
            )}
            <Line />
            {branch}
          </div>
        ))}
      </div>
    </>
  );
}

/** A grid for a team with many agents. */
function OrgTeamGrid({ children }: { children: ReactNode }) {
  return (
    <div className="grid grid-cols-4 gap-2 rounded-card border border-dashed border-line-strong p-2">
      {children}
    </div>
  );
}
