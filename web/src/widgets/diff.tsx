import type { ReactNode } from 'react';
import { cx } from '../ui/cx.ts';

export interface DiffTextLine {
  kind: 'same' | 'added' | 'removed';
  text: string;
}

/** Stands for `n` unchanged lines that are left out. */
export interface DiffGap {
  kind: 'gap';
  n: number;
}

/** The changed lines with the unchanged ones around them. */
export function diffWithContext(lines: readonly DiffTextLine[], context = 2): (DiffTextLine | DiffGap)[] {
  const shown: (DiffTextLine | DiffGap)[] = [];
  for (const [index, line] of lines.entries()) {
    const near = lines.slice(Math.max(0, index - context), index + context + 1);
    if (near.some(({ kind }) => kind !== 'same')) {
      shown.push(line);
      continue;
    }
    const last = shown.at(-1);
    if (last?.kind === 'gap') last.n++;
    else shown.push({ kind: 'gap', n: 1 });
  }
  return shown;
}

/** Holds the lines of a diff and scrolls when there are many. */
export function DiffBox({ className, children }: { className?: string; children: ReactNode }) {
  return (
    <div
      className={cx(
        'max-h-72 overflow-auto rounded-control border border-line bg-quiet py-2 font-mono text-label',
        className,
      )}
    >
      {children}
    </div>
  );
}
