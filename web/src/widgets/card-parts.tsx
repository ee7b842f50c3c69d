import type { ReactElement, ReactNode } from 'react';
import { cx } from '../ui/cx.ts';
import { Tooltip } from '../ui/layers/tooltip.tsx';

/** A note under a card that the person answered with a message instead of its buttons. */
export function InsteadNote({ text, label = 'Stattdessen geschrieben' }: { text: string; label?: string }) {
  return (
    <p className="text-ui text-text-3">
      <span className="text-text">{label}:</span> „{text}“
    </p>
  );
}

export interface DetailLineProps {
  label: ReactNode;
  strong?: boolean;
  children: ReactNode;
}

/** A key and its value. The keys of several lines form a column. */
export function DetailLine({ label, strong, children }: DetailLineProps) {
  return (
    <div className="grid grid-cols-[5rem_minmax(0,1fr)] gap-x-2 text-ui max-xs:grid-cols-1">
      <span className="text-text-3">{label}</span>
      <span className={cx('wrap-anywhere', strong && 'font-medium')}>{children}</span>
    </div>
  );
}

export interface HintLineProps {
  icon: ReactNode;
  warn?: boolean;
  children: ReactNode;
}

export function HintLine({ icon, warn, children }: HintLineProps) {
  return (
    <p
      className={cx(
        'flex items-start gap-1.5 text-label text-pretty [&>.lucide]:mt-px [&>.lucide]:size-3.5',
        warn ? 'text-waiting' : 'text-text-3',
      )}
    >
      {icon}
      <span className="min-w-0">{children}</span>
    </p>
  );
}

/** An element of a card that explains itself under the pointer. */
export function WithTooltip({ title, children }: { title: ReactNode; children: ReactElement }) {
  return <Tooltip text={title}>{children}</Tooltip>;
}
