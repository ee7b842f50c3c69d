import type { ReactNode } from 'react';
import { cx } from '../ui/cx.ts';
import { focusableWhileScrolling } from '../ui/layout/scroll-focus.ts';

export interface DiffTextLine {
  kind: 'same' | 'added' | 'removed';
  text: string;
}

/** Represents `n` unchanged lines that are left out. */
export interface DiffGap {
  kind: 'gap';
  n: number;
}

/** Texts with more pairs of lines than this would take too long to compare. They count as changed completely. */
const MAX_PAIRS = 250_000;

/** Compares two texts line by line. Returns all lines, marked as the same, removed or added. */
export function lineDiff(oldText: string, newText: string): DiffTextLine[] {
  const old = linesOf(oldText);
  const now = linesOf(newText);
  const as = (kind: DiffTextLine['kind']) => (text: string) => ({ kind, text });
  if (old.length * now.length > MAX_PAIRS) return [...old.map(as('removed')), ...now.map(as('added'))];

  // `common` contains, for each pair of lines, the length of the longest common subsequence from there to the end.
  const width = now.length + 1;
  const common = new Uint32Array((old.length + 1) * width);
  const rest = (i: number, j: number) => common[i * width + j] ?? 0;
  for (let i = old.length - 1; i >= 0; i--) {
    for (let j = now.length - 1; j >= 0; j--) {
      common[i * width + j] =
        old[i] === now[j] ? rest(i + 1, j + 1) + 1 : Math.max(rest(i + 1, j), rest(i, j + 1));
    }
  }

  const lines: DiffTextLine[] = [];
  let i = 0;
  let j = 0;
  while (i < old.length && j < now.length) {
    if (old[i] === now[j]) {
      lines.push(as('same')(old[i++] ?? ''));
      j++;
    } else if (rest(i + 1, j) >= rest(i, j + 1)) lines.push(as('removed')(old[i++] ?? ''));
    else lines.push(as('added')(now[j++] ?? ''));
  }
  return [...lines, ...old.slice(i).map(as('removed')), ...now.slice(j).map(as('added'))];
}

function linesOf(text: string): string[] {
  return text.replaceAll('\r\n', '\n').split('\n');
}

/** Returns the changed lines with some unchanged lines around them, and a gap for the others. */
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

/** The frame around the lines of a diff, which scrolls when there are many. */
export function DiffBox({ className, children }: { className?: string; children: ReactNode }) {
  return (
    <div
      ref={focusableWhileScrolling}
      className={cx(
        'max-h-72 overflow-auto rounded-control border border-line bg-quiet py-2 font-mono text-label',
        className,
      )}
    >
      {children}
    </div>
  );
}

// The continuation of a wrapped line starts below its text and not below its sign.
const SIGNED = 'pl-[calc(0.75rem+2ch)] -indent-[2ch]';

const LINES = {
  plus: { sign: '+ ', look: `${SIGNED} bg-done-ground` },
  minus: {
    sign: '− ',
    look: `${SIGNED} bg-blocked-ground text-text-2 line-through decoration-text-3/60`,
  },
  same: { sign: '  ', look: `${SIGNED} text-text-3` },
  header: { sign: '', look: 'pl-3 font-semibold text-text-2' },
  hunk: { sign: '', look: 'pl-3 text-text-3' },
};

export type DiffLineKind = keyof typeof LINES;

export interface DiffLineProps {
  kind: DiffLineKind;
  text: string;
  className?: string;
}

/** One line of a diff. `header` and `hunk` are git's own lines between the changes. */
export function DiffLine({ kind, text, className }: DiffLineProps) {
  const { sign, look } = LINES[kind];
  return (
    <div className={cx('pr-3 font-mono text-label/5 whitespace-pre-wrap wrap-anywhere', look, className)}>
      {sign}
      {text || ' '}
    </div>
  );
}
