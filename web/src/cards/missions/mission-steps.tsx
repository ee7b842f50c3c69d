/*
 * Draws the steps of a mission as a numbered list. The badges, the agents and the numbers of
 * preceding steps arrive already worked out in each `ShownStep`; the code here decides which of
 * them to show. A plan that awaits approval leaves out badges and costs. Once the plan runs, a
 * step can also carry a cost, a summary, a hint and a link to its task.
 */
import { formatEuro } from '../../client/format.ts';
import { navigate } from '../../client/router.ts';
import { useCostsVisible } from '../../client/selectors.ts';
import { AgentAvatar } from '../../figures/agent-avatar.tsx';
import { Button } from '../../ui/controls/button.tsx';
import { cx } from '../../ui/cx.ts';
import { ArrowRightIcon, FlagIcon } from '../../ui/icons.ts';
import { ToneBadge } from '../../widgets/records/status.tsx';
import { useTasksWording } from '../../widgets/records/tasks-wording.ts';
import type { ShownStep } from './mission-texts.ts';

export interface MissionStepsProps {
  /**
   * The order matters: a step's number is its position here, and the numbers in `after` were
   * counted over the same list. Passing a filtered or re-sorted list would make them point to the
   * wrong steps.
   */
  steps: readonly ShownStep[];
  /** The plan is still waiting for the person's approval. */
  planned: boolean;
}

export function MissionSteps({ steps, planned }: MissionStepsProps) {
  return (
    <ol className="grid grid-cols-[minmax(0,1fr)] gap-3">
      {steps.map((shown, index) => (
        <Step key={shown.step.id} {...shown} number={index + 1} planned={planned} />
      ))}
    </ol>
  );
}

/**
 * Without a matching agent the name stored in the step is shown. The note that the agent has yet
 * to be created needs both a missing `agentId` and no match, so it disappears as soon as an agent
 * has been found by name, even though the step still has no id.
 */
function Step({
  step,
  agent,
  task,
  badge,
  after,
  number,
  planned,
}: ShownStep & { number: number; planned: boolean }) {
  const costs = useCostsVisible();
  const wording = useTasksWording();
  // This is the stored status, which can differ from the badge: a running step whose task is
  // paused has the badge of the task, but counts as 'running' here. It decides the colour of the
  // number, hides summary and hint while the step is 'pending', and gives the hint of a failed
  // step the stronger tone.
  const { status, summary, hint } = step;
  return (
    <li className="flex gap-2.5">
      <span
        className={cx(
          'grid size-5 flex-none place-items-center rounded-full text-label font-medium tabular-nums',
          status === 'done' ? 'bg-strong text-on-strong' : 'bg-quiet text-text-2',
        )}
      >
        {number}
      </span>
      <div className="grid min-w-0 flex-1 gap-1">
        <div className="flex flex-wrap items-start justify-between gap-x-3 gap-y-1">
          <p className="min-w-0 flex-1 basis-48 text-head font-medium text-pretty wrap-anywhere">
            {step.title}
          </p>
          {!planned && <ToneBadge tone={badge.tone}>{badge.label}</ToneBadge>}
        </div>
        <p className="flex flex-wrap items-center gap-x-3 gap-y-0.5 text-label text-text-3">
          <span className="flex items-center gap-1.5">
            {agent && <AgentAvatar agent={agent} size="xs" status={false} />}
            <span className="text-text-2">{agent?.name ?? step.agentName}</span>
            {!step.agentId && !agent && <span className="text-waiting">(noch anzulegen)</span>}
          </span>
          {after.length > 0 && <span>nach {after.join(', ')}</span>}
          {step.checkpoint && (
            <span className="flex items-center gap-1">
              <FlagIcon aria-hidden className="size-3" />
              fragt dich danach
            </span>
          )}
          {costs && !planned && badge.costEur > 0 && (
            <span className="tabular-nums">{formatEuro(badge.costEur)}</span>
          )}
        </p>
        {status !== 'pending' && summary && (
          <p className="text-pretty wrap-anywhere text-text-2">{summary}</p>
        )}
        {status !== 'pending' && hint && (
          <p
            className={cx('text-pretty wrap-anywhere', status === 'failed' ? 'text-blocked' : 'text-waiting')}
          >
            {hint}
          </p>
        )}
        {task && (
          <Button
            variant="link"
            className="gap-1 justify-self-start text-label"
            onClick={() => navigate({ section: 'tasks', id: task.id })}
          >
            {wording('Auftrag öffnen', 'Hintergrundarbeit öffnen')}
            <ArrowRightIcon aria-hidden className="size-3" />
          </Button>
        )}
      </div>
    </li>
  );
}
