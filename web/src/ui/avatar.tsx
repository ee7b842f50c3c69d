import type { CSSProperties, ReactNode } from 'react';
import { cx } from './cx.ts';

/** Box edges: 16, 20, 24, 32, 40 and 56 px. */
export type AvatarSize = 'xs' | 'sm' | 'md' | 'default' | 'lg' | 'xl';

export interface AvatarProps {
  size?: AvatarSize;
  /** `bare` has no ground of its own, for figures that are a shape by themselves. */
  shape?: 'round' | 'square' | 'bare';
  /** A mark at the lower right corner, such as a `StatusDot`; it may overhang. */
  badge?: ReactNode;
  title?: string;
  /** Read out in place of the content; without it the avatar is decoration. */
  label?: string;
  className?: string;
  style?: CSSProperties;
  /** A picture, a figure, an icon or initials. */
  children: ReactNode;
}

/** The small face of somebody. */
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
