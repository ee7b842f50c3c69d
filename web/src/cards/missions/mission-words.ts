import type { Agent } from '@norv/shared/records/agent';
import type { MissionStepView, MissionView } from '@norv/shared/records/mission';
import type { Task } from '@norv/shared/records/task';
import type { MissionMarker } from '../../client/decisions.ts';
import { byId } from '../../client/lookup.ts';
import { MISSION_STATUS_INFO, MISSION_STEP_STATUS, type StatusInfo } from '../../widgets/status.tsx';

export interface StepBadge extends StatusInfo {
  costEur: number;
}

/** How a step stands and what it has cost: from its task, while the page knows that. */
export function missionStepBadge(
  step: MissionStepView,
  task: Task | undefined,
  marker: MissionMarker | undefined,
): StepBadge {
  return { ...stepStatus(step, task, marker), costEur: task?.costEur ?? step.costEur };
}

function stepStatus(
  { status }: MissionStepView,
  task: Task | undefined,
  marker: MissionMarker | undefined,
): StatusInfo {
  if (marker) return { label: `wartet auf dich · ${marker.word}`, tone: 'waiting' };
  if (status === 'running' && task?.status === 'waiting')
    return { label: 'wartet auf dich', tone: 'waiting' };
  if (status === 'running' && task?.status === 'paused') return { label: 'angehalten', tone: 'neutral' };
  return MISSION_STEP_STATUS[status];
}

/** The steps of a stopped mission keep the status in which the stop met them, but nothing happens to them any more. */
function statusAfterStop({ status }: MissionStepView): StatusInfo {
  const isInterrupted = status === 'running' || status === 'checking' || status === 'checkpoint';
  return isInterrupted ? MISSION_STATUS_INFO.stopped : MISSION_STEP_STATUS[status];
}

/** A step that still belongs to the plan, as the card shows it. */
export interface ShownStep {
  step: MissionStepView;
  /** Missing while the agent is only proposed. */
  agent: Agent | undefined;
  task: Task | undefined;
  badge: StepBadge;
  /** The numbers of the steps that come before it. */
  after: number[];
}

/** The steps that weren't replaced, in order: each one's number is its place, counted from 1. */
export function shownSteps(
  { status, steps }: MissionView,
  { agents, tasks }: { agents: readonly Agent[]; tasks: readonly Task[] },
  markers: readonly MissionMarker[],
): ShownStep[] {
  const live = steps.filter(({ status }) => status !== 'dropped');
  const numbers = new Map(live.map(({ id }, index) => [id, index + 1]));
  return live.map((step) => {
    const task = byId(tasks, step.taskId);
    const marker = markers.find(({ stepId }) => stepId === step.id);
    const badge = missionStepBadge(step, task, marker);
    return {
      step,
      agent: byId(agents, step.agentId) ?? (step.agentId ? undefined : byName(agents, step.agentName)),
      task,
      badge: status === 'stopped' ? { ...badge, ...statusAfterStop(step) } : badge,
      after: step.dependsOn.flatMap((id) => numbers.get(id) ?? []).sort((a, b) => a - b),
    };
  });
}

/** An agent that was only proposed for the plan may have been created since. */
function byName(agents: readonly Agent[], name: string): Agent | undefined {
  const wanted = name.trim().toLowerCase();
  return agents.find((agent) => agent.name.trim().toLowerCase() === wanted);
}

/** The mission's costs, with the present costs of its tasks in place of older ones. Never less than the stored sum. */
export function missionCost({ costEur }: MissionView, steps: readonly ShownStep[]): number {
  const newer = steps.reduce((sum, { step, badge }) => sum + badge.costEur - step.costEur, 0);
  return Math.max(costEur, costEur + newer);
}
