import { cx } from './cx.ts';
import { LoaderCircleIcon } from './icons.ts';

/** Turns while something is being done. With a `label` it says so to screen readers too. */
export function Spinner({ label, className }: { label?: string; className?: string }) {
  return (
    <span role={label ? 'status' : undefined} className={cx('ui-spinner', className)}>
      <LoaderCircleIcon aria-hidden />
      {label && <span className="sr-only">{label}</span>}
    </span>
  );
}
