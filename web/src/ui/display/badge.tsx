import type { ReactNode } from 'react';
import { cx } from '../cx.ts';

/** The states of work that have a colour; `neutral` has none. */
export type Tone = 'neutral' | 'working' | 'waiting' | 'done' | 'blocked';

export interface BadgeProps {
  tone?: Tone;
  /** Draws a border, for states in a list. Otherwise the badge has a light background. */
  outline?: boolean;
  title?: string;
  className?: string;
  children: ReactNode;
}

/** A short label with rounded ends, such as the state of a task. */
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
  /** The counted things. Screen readers read the label after the number, and the tooltip shows both. */
  label?: string;
  className?: string;
}

/** The number of things that need attention. Shows nothing for 0 and "99+" above 99. */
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
  /** Animates the dot while something is going on; `once` marks what has just happened. */
  pulse?: boolean | 'once';
  size?: 'sm' | 'md';
  title?: string;
  className?: string;
}

/** A state as a coloured dot. Also give the state in words, as the `title` or beside the dot. */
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
