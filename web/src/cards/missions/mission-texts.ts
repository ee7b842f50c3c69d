import type { Agent } from '@norv/shared/records/agent';
import type { MissionStepView, MissionView } from '@norv/shared/records/mission';
import type { Task } from '@norv/shared/records/task';
import { byId } from '../../client/lookup.ts';
import type { MissionMarker } from '../../client/rules/decisions.ts';
import {
  MISSION_STATUS_INFO,
  MISSION_STEP_STATUS,
  type StatusInfo,
  taskState,
} from '../../widgets/records/status.tsx';

interface StepBadge extends StatusInfo {
  costEur: number;
}

/** The status and cost of a step, taken from its task if the page has loaded it. */
function missionStepBadge(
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
  const isHeld = task?.status === 'waiting' || task?.status === 'paused';
  if (status === 'running' && isHeld) return taskState(task);
  return MISSION_STEP_STATUS[status];
}

/** Steps of a stopped mission keep their stored status, so running ones have to be shown as stopped. */
function statusAfterStop({ status }: MissionStepView): StatusInfo {
  const isInterrupted = status === 'running' || status === 'checking' || status === 'checkpoint';
  return isInterrupted ? MISSION_STATUS_INFO.stopped : MISSION_STEP_STATUS[status];
}

/** A step that is still part of the plan, with the data that the card shows. */
export interface ShownStep {
  step: MissionStepView;
  /** Undefined while the agent is only proposed. */
  agent: Agent | undefined;
  task: Task | undefined;
  badge: StepBadge;
  /** Numbers of the steps on which this one depends. */
  after: number[];
}

/** The steps that were not replaced, in order. A step's number is its position, starting at 1. */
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

/** Finds an agent by name: one that was only proposed for the plan may have been created since. */
function byName(agents: readonly Agent[], name: string): Agent | undefined {
  const wanted = name.trim().toLowerCase();
  return agents.find((agent) => agent.name.trim().toLowerCase() === wanted);
}

/** The mission's cost, updated with the current costs of its tasks. Never less than the stored cost. */
export function missionCost({ costEur }: MissionView, steps: readonly ShownStep[]): number {
  const newer = steps.reduce((sum, { step, badge }) => sum + badge.costEur - step.costEur, 0);
  return Math.max(costEur, costEur + newer);
}
