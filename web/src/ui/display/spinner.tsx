import { cx } from '../cx.ts';
import { LoaderCircleIcon } from '../icons.ts';

/** Shows that work is going on. With a `label`, screen readers announce it too. */
export function Spinner({ label, className }: { label?: string; className?: string }) {
  return (
    <span role={label ? 'status' : undefined} className={cx('ui-spinner', className)}>
      <LoaderCircleIcon aria-hidden />
      {label && <span className="sr-only">{label}</span>}
    </span>
  );
}
