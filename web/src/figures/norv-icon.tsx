import { cx } from '../ui/cx.ts';

/** The product's own mark: a ring, a plus and a triangle, in the colour of the text around it. */
export function NorvIcon({ className }: { className?: string }) {
  return (
    <svg
      aria-hidden
      viewBox="0 0 24 24"
      fill="none"
      stroke="currentColor"
      strokeWidth="2.5"
      strokeLinecap="round"
      strokeLinejoin="round"
      className={cx('size-4 flex-none', className)}
    >
      <circle cx="7" cy="16.5" r="4.5" />
      <path d="M16.5 2.5v8M12.5 6.5h8" />
      <path d="M18 14.5l3.5 6h-7z" fill="currentColor" strokeWidth="1.5" />
    </svg>
  );
}
