import { cx } from '../cx.ts';

export interface ProgressProps {
  /** The completed share from 0 to 1, or null if it is unknown. */
  value: number | null;
  /** The accessible name, such as the name of the file that is being uploaded. */
  label: string;
  tone?: 'strong' | 'working' | 'waiting' | 'done' | 'blocked' | 'neutral';
  className?: string;
}

export function Progress({ value, label, tone = 'working', className }: ProgressProps) {
  const share = value === null ? null : Math.min(1, Math.max(0, value));
  return (
    <div
      role="progressbar"
      aria-label={label}
      aria-valuemin={0}
      aria-valuemax={100}
      aria-valuenow={share === null ? undefined : Math.round(share * 100)}
      data-tone={tone}
      data-unknown={share === null || undefined}
      className={cx('ui-progress', className)}
    >
      <span style={share === null ? undefined : { width: `${share * 100}%` }} />
    </div>
  );
}
