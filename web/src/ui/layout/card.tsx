import type { ComponentProps, ReactNode, Ref } from 'react';
import { cx } from '../cx.ts';

export interface CardProps extends ComponentProps<'section'> {
  /** `waiting` marks a card that needs the person's answer, `highlight` one that is new or open. */
  tone?: 'waiting' | 'highlight';
}

/** A framed surface around content that belongs together. */
export function Card({ tone, className, ...rest }: CardProps) {
  return <section {...rest} data-tone={tone} className={cx('ui-card', className)} />;
}

export interface AlertProps {
  tone?: 'waiting' | 'blocked' | 'neutral';
  icon?: ReactNode;
  title?: ReactNode;
  /** Buttons at the right end. */
  action?: ReactNode;
  /** Makes screen readers announce the note immediately, for an error that has just occurred. */
  live?: boolean;
  ref?: Ref<HTMLDivElement>;
  className?: string;
  children?: ReactNode;
}

/** A note about something that needs attention. Place it next to the subject of the note. */
export function Alert(props: AlertProps) {
  const { tone = 'neutral', icon, title, action, live, ref, className, children } = props;
  return (
    <div ref={ref} role={live ? 'alert' : undefined} data-tone={tone} className={cx('ui-alert', className)}>
      {icon}
      <div className="ui-alert-words">
        {title && <p className="ui-alert-title">{title}</p>}
        {children}
      </div>
      {action}
    </div>
  );
}
