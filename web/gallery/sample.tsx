import type { ReactNode } from 'react';
import { cx } from '../src/ui/cx.ts';

/** One control, or one state of it, under its name. */
export function Sample({ name, wide, children }: { name: string; wide?: boolean; children: ReactNode }) {
  return (
    <div className={cx('mb-6', wide && 'col-span-full')}>
      <p className="mb-2 text-label text-text-3">{name}</p>
      <div className={wide ? undefined : 'flex flex-wrap items-center gap-2'}>{children}</div>
    </div>
  );
}

export function Samples({ children }: { children: ReactNode }) {
  return <div className="grid gap-x-10 lg:grid-cols-2">{children}</div>;
}

/** The whole numbers from `first` up to, but not with, `end`. */
export function numbers(first: number, end: number): number[] {
  return Array.from({ length: end - first }, (_, index) => first + index);
}
