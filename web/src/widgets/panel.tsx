import { type ReactNode, useState } from 'react';
import { Input } from '../ui/controls/field.tsx';
import { cx } from '../ui/cx.ts';
import { isEnter } from '../ui/keys.ts';

/** A small heading above a block of a panel. */
export function SectionLabel({ className, children }: { className?: string; children: ReactNode }) {
  return (
    <h3 className={cx('text-[0.6875rem]/4 font-medium uppercase tracking-[0.08em] text-text-3', className)}>
      {children}
    </h3>
  );
}

export interface KeyValueProps {
  k: ReactNode;
  className?: string;
  children: ReactNode;
}

export function KeyValue({ k: label, className, children }: KeyValueProps) {
  return (
    <div className={cx('flex items-baseline justify-between gap-3 text-ui', className)}>
      <span className="flex-none text-text-3">{label}</span>
      <span className="min-w-0 truncate text-right font-medium">{children}</span>
    </div>
  );
}

export interface BlurSaveInputProps {
  label: string;
  /** The initial text. A later change has no effect unless `key` changes too. */
  value: string;
  onSave: (text: string) => void;
}

/** A text field that saves on Enter and when it loses the focus. */
export function BlurSaveInput({ label, value, onSave }: BlurSaveInputProps) {
  const [text, setText] = useState(value);
  return (
    <Input
      aria-label={label}
      maxLength={300}
      value={text}
      onChange={(event) => setText(event.target.value)}
      onBlur={() => onSave(text)}
      onKeyDown={(event) => {
        if (isEnter(event)) event.currentTarget.blur();
      }}
    />
  );
}

/** The status row above the composer of a round. */
export function ComposerBar({ wide = false, children }: { wide?: boolean; children: ReactNode }) {
  return (
    <div
      className={cx(
        'flex min-h-6 w-full items-center gap-2 px-4 text-label text-text-3',
        !wide && 'mx-auto max-w-3xl',
      )}
    >
      {children}
    </div>
  );
}

/** An animation that shows that somebody is writing. */
export function TypingDots() {
  return (
    <span aria-hidden className="inline-flex items-center gap-[3px]">
      {['0s', '0.15s', '0.3s'].map((delay) => (
        <span key={delay} className="ui-typing-dot" style={{ animationDelay: delay }} />
      ))}
    </span>
  );
}
