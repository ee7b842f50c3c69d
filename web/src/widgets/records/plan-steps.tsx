/*
 * Renders a plan as an ordered list in which finished steps are ticked and struck through, and the
 * first unfinished one gets a pulsing dot.
 */
import type { PlanStep } from '@norv/shared/records/task';
import { cx } from '../../ui/cx.ts';
import { StatusDot } from '../../ui/display/badge.tsx';
import { CheckIcon } from '../../ui/icons.ts';

export interface PlanStepsProps {
  plan: readonly PlanStep[];
  /**
   * Narrows the gaps, uses the label text size and drops the circle's top offset.
   */
  compact?: boolean;
}

/** The steps of a plan, marked as done, current or open. */
export function PlanSteps({ plan, compact }: PlanStepsProps) {
  if (plan.length === 0) return null;
  // The first step that isn't done counts as current, even if later ones are done: true, false,
  // true gives 1. When all are done, this is -1, which matches no index, so no step is marked as
  // current.
  const current = plan.findIndex(({ done }) => !done);
  return (
    <ol className={cx('grid', compact ? 'gap-1 text-label' : 'gap-1.5 text-head')}>
      {plan.map(({ text, done }, index) => (
        <li
          // biome-ignore lint/suspicious/noArrayIndexKey: a step has no id, and its place in the plan says which it is
          key={index}
          aria-current={index === current ? 'step' : undefined}
          className={cx('flex gap-2', index !== current && 'text-text-3')}
        >
          <span
            className={cx(
              'grid size-4 flex-none place-items-center rounded-full',
              !compact && 'mt-0.5',
              done ? 'bg-strong text-on-strong' : 'border',
              !done && (index === current ? 'border-text' : 'border-line-strong'),
            )}
          >
            {done && <CheckIcon aria-hidden className="size-2.5 stroke-3" />}
            {index === current && <StatusDot tone="working" size="sm" pulse />}
          </span>
          <span className={cx('min-w-0', done && 'line-through decoration-line-strong')}>
            {text}
            {done && <span className="sr-only"> (erledigt)</span>}
          </span>
        </li>
      ))}
    </ol>
  );
}
