import type { ReactNode } from 'react';
import { cx } from './cx.ts';

/** The states of work that have a colour; `neutral` has none. */
export type Tone = 'neutral' | 'working' | 'waiting' | 'done' | 'blocked';

export interface BadgeProps {
  tone?: Tone;
  /** With a line around it, for states in a list; otherwise a quiet ground. */
  outline?: boolean;
  title?: string;
  className?: string;
  children: ReactNode;
}

/** A word in a pill. */
export function Badge({ tone = 'neutral', outline, title, className, children }: BadgeProps) {
  return (
    <span
      title={title}
      data-tone={tone}
      data-outline={outline || undefined}
      className={cx('ui-badge', className)}
    >
      {children}
    </span>
  );
}

export interface CountBadgeProps {
  count: number;
  tone?: 'waiting' | 'neutral';
  /** What is counted: read out with the number and shown as tooltip. */
  label?: string;
  className?: string;
}

/** A number that wants attention: nothing at zero, "99+" beyond. */
export function CountBadge({ count, tone = 'waiting', label, className }: CountBadgeProps) {
  if (count <= 0) return null;
  return (
    <span
      title={label && `${count} ${label}`}
      data-tone={tone}
      className={cx('ui-badge ui-count', className)}
    >
      {count > 99 ? '99+' : count}
      {label && <span className="sr-only"> {label}</span>}
    </span>
  );
}

export interface StatusDotProps {
  tone: Tone | 'sleeping' | 'accent';
  /** Breathes, for what is going on right now; `once` for what has just happened. */
  pulse?: boolean | 'once';
  size?: 'sm' | 'md';
  title?: string;
  className?: string;
}

/** A state as a dot. What it says must stand in words as well: here as its title, or beside it. */
export function StatusDot({ tone, pulse, size = 'md', title, className }: StatusDotProps) {
  return (
    <span
      {...(title ? { role: 'img', 'aria-label': title, title } : { 'aria-hidden': true })}
      data-tone={tone}
      data-size={size}
      data-pulse={pulse || undefined}
      className={cx('ui-dot', className)}
    />
  );
}
