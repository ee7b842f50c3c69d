import type { MouseEvent, ReactNode } from 'react';
import { cx } from '../cx.ts';
import { XIcon } from '../icons.ts';

export interface ChipProps {
  /** An icon, a thumbnail (`img`) or a spinner. */
  media?: ReactNode;
  title: ReactNode;
  /** A second line in a lighter colour, such as a size, the progress or a reason. */
  detail?: ReactNode;
  tone?: 'blocked';
  /** The chip's subject is still being processed, for example uploaded. */
  busy?: boolean;
  /** Makes the whole chip a button. Set either this or `href`. */
  onClick?: (event: MouseEvent) => void;
  /** Makes the whole chip a link. Add `download` for files that are to be saved, or `newTab`. */
  href?: string;
  download?: boolean | string;
  newTab?: boolean;
  /** The action of the button or link, such as "ansehen". Screen readers read it after the visible text. */
  verb?: string;
  hint?: string | undefined;
  /** A separate button beside the text. */
  action?: ReactNode;
  /** Shows a button with a cross at the corner; `removeLabel` is that button's accessible name. */
  onRemove?: () => void;
  removeLabel?: string;
  className?: string;
}

/** A small framed entry for one thing, such as an attachment: picture or icon, name and one detail. */
export function Chip(props: ChipProps) {
  const content = (
    <>
      {props.media && <span className="ui-chip-media">{props.media}</span>}
      <span className="ui-chip-words">
        <span className="ui-chip-title">{props.title}</span>
        {props.detail && <span className="ui-chip-detail">{props.detail}</span>}
      </span>
      {props.verb && <span className="sr-only">{props.verb}</span>}
    </>
  );
  return (
    <span
      className={cx('ui-chip', props.className)}
      data-tone={props.tone}
      data-busy={props.busy || undefined}
      title={props.hint}
    >
      {props.href ? (
        <a
          className="ui-chip-main"
          href={props.href}
          download={props.download}
          {...(props.newTab && { target: '_blank', rel: 'noreferrer' })}
          onClick={props.onClick}
        >
          {content}
        </a>
      ) : props.onClick ? (
        <button type="button" className="ui-chip-main" onClick={props.onClick}>
          {content}
        </button>
      ) : (
        <span className="ui-chip-main">{content}</span>
      )}
      {props.action}
      {props.onRemove && (
        <button
          type="button"
          className="ui-chip-remove"
          aria-label={props.removeLabel ?? 'Entfernen'}
          onClick={props.onRemove}
        >
          <XIcon aria-hidden />
        </button>
      )}
    </span>
  );
}
