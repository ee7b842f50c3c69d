import type { ReactNode } from 'react';
import { formatShortDate } from '../../client/format.ts';
import { type Route, routeHash } from '../../client/router.ts';
import { cx } from '../../ui/cx.ts';
import { StatusDot } from '../../ui/display/badge.tsx';

export interface RowProps {
  to: Route;
  /** Called on a click, before the page navigates. */
  onOpen?: (() => void) | undefined;
  /** The avatar, which must be 2.5rem wide. */
  figure: ReactNode;
  title: ReactNode;
  /** Shows the title in a muted colour. */
  quiet?: boolean;
  isNew?: boolean;
  /** Shown after the title, such as the department's mark. */
  mark?: ReactNode;
  /** The time of the last activity. */
  time?: string | undefined;
  text: ReactNode;
  menu?: ReactNode;
  level?: number | undefined;
}

/** The layout that all rows of the chat list share: avatar, title, time and last message. */
export function Row({
  to,
  onOpen,
  figure,
  title,
  quiet,
  isNew,
  mark,
  time,
  text,
  menu,
  level = 0,
}: RowProps) {
  return (
    <div className="ui-reveals relative rounded-card [content-visibility:auto] [contain-intrinsic-block-size:auto_4.25rem] hover:bg-quiet has-aria-expanded:bg-quiet">
      <a
        href={routeHash(to)}
        onClick={onOpen}
        className="flex min-h-17 items-center gap-3 rounded-card py-2 pr-3 -outline-offset-2 active:bg-pressed"
        style={{ paddingLeft: `${0.625 + level * 0.75}rem` }}
      >
        <span className="grid size-10 flex-none place-items-center">{figure}</span>
        <span className="grid min-w-0 flex-1 gap-0.5">
          <span className="ui-row min-w-0 items-center gap-x-2">
            <span
              className={cx(
                'ui-row-text max-w-max truncate text-read/5',
                isNew ? 'font-semibold' : 'font-medium',
                quiet && !isNew && 'text-text-2',
              )}
            >
              {title}
            </span>
            {isNew && (
              <span className="flex flex-none">
                <StatusDot tone="accent" />
                <span className="sr-only">neu</span>
              </span>
            )}
            {mark}
            {time && (
              <time dateTime={time} className="ml-auto flex-none text-label text-text-3">
                {formatShortDate(time)}
              </time>
            )}
          </span>
          <span className={cx('truncate text-ui text-text-3', menu ? 'pr-7' : undefined)}>{text}</span>
        </span>
      </a>
      {/* The menu lies below the time, so that the times of all rows stay aligned. */}
      {menu && <span className="ui-reveal absolute right-1 bottom-1 flex">{menu}</span>}
    </div>
  );
}
