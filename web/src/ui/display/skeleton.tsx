import type { CSSProperties } from 'react';
import { cx } from '../cx.ts';

/** A placeholder for content that is still loading. Give it the size of that content. */
export function Skeleton({ className, style }: { className?: string; style?: CSSProperties }) {
  return <div aria-hidden className={cx('ui-skeleton', className)} style={style} />;
}
