import type { CSSProperties, ReactNode } from 'react';
import { cx } from '../cx.ts';

/** Box edges: 16, 20, 24, 32, 40 and 56 px. */
export type AvatarSize = 'xs' | 'sm' | 'md' | 'default' | 'lg' | 'xl';

export interface AvatarProps {
  size?: AvatarSize;
  /** `bare` draws no background, for figures that already have a shape. */
  shape?: 'round' | 'square' | 'bare';
  /** A mark at the lower right corner, such as a `StatusDot`; it may overhang. */
  badge?: ReactNode;
  title?: string;
  /** The accessible name. Without it, screen readers skip the avatar as decoration. */
  label?: string;
  className?: string;
  style?: CSSProperties;
  /** A picture, a figure, an icon or initials. */
  children: ReactNode;
}

/** A small picture, figure or icon that stands for a person, an agent or a thing. */
export function Avatar({ size = 'default', shape = 'round', badge, label, ...props }: AvatarProps) {
  return (
    <span
      {...(label ? { role: 'img', 'aria-label': label } : { 'aria-hidden': true })}
      title={props.title}
      data-size={size}
      data-shape={shape}
      className={cx('ui-avatar', props.className)}
      style={props.style}
    >
      {props.children}
      {badge && <span className="ui-avatar-badge">{badge}</span>}
    </span>
  );
}
