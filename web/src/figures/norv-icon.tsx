/*
 * Draws a small inline SVG in the surrounding text colour and hides it from screen readers, so a
 * control that shows nothing else needs its own label.
 */
import { cx } from '../ui/cx.ts';

/** The product's mark: a ring, a plus and a triangle. */
export function NorvIcon({ className }: { className?: string }) {
  return (
    <svg
      viewBox="0 0 16 16"
      width="16"
      height="16"
      fill="none"
      stroke="currentColor"
      strokeWidth="1.6"
      strokeLinecap="round"
      strokeLinejoin="round"
      aria-hidden="true"
      className={cx('flex-none', className)}
    >
      <circle cx="4.6" cy="11" r="3.1" />
      <path d="M11.2 1.7v5.4M8.5 4.4h5.4" />
      <path d="M11.6 9.6l2.6 4.3H9z" fill="currentColor" />
    </svg>
  );
}
