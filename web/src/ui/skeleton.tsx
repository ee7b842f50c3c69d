import type { CSSProperties } from 'react';
import { cx } from './cx.ts';

/** The place of something that is on its way, in its later size. */
export function Skeleton({ className, style }: { className?: string; style?: CSSProperties }) {
  return <div aria-hidden className={cx('ui-skeleton', className)} style={style} />;
}
