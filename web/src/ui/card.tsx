import type { ComponentProps, ReactNode } from 'react';
import { cx } from './cx.ts';

export interface CardProps extends ComponentProps<'section'> {
  /** `waiting` asks for the person; `highlight` is new or open for them. */
  tone?: 'waiting' | 'highlight';
}

/** The surface on which something stands that belongs together. */
export function Card({ tone, className, ...rest }: CardProps) {
  return <section {...rest} data-tone={tone} className={cx('ui-card', className)} />;
}

export interface AlertProps {
  tone?: 'waiting' | 'blocked' | 'neutral';
  icon?: ReactNode;
  title?: ReactNode;
  /** Buttons at the right end. */
  action?: ReactNode;
  /** Read out at once, for what has just gone wrong. */
  live?: boolean;
  className?: string;
  children?: ReactNode;
}

/** A note that something needs attention, in the place that it is about. */
export function Alert({ tone = 'neutral', icon, title, action, live, className, children }: AlertProps) {
  return (
    <div role={live ? 'alert' : undefined} data-tone={tone} className={cx('ui-alert', className)}>
      {icon}
      <div className="ui-alert-words">
        {title && <p className="ui-alert-title">{title}</p>}
        {children}
      </div>
      {action}
    </div>
  );
}
