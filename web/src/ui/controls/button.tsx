import { Root as Slot } from 'radix-ui/slot';
import type { ComponentProps, MouseEvent, ReactNode } from 'react';
import { cx } from '../cx.ts';
import { Spinner } from '../display/spinner.tsx';
import { Tooltip, type TooltipSide } from '../layers/tooltip.tsx';

/** `primary` is for the main action of a decision, `danger` for an action that cannot be undone. */
export type ButtonVariant = 'primary' | 'outline' | 'ghost' | 'danger' | 'danger-ghost' | 'link';
export type ButtonSize = 'xs' | 'sm' | 'md' | 'lg';

export interface ButtonProps extends ComponentProps<'button'> {
  variant?: ButtonVariant;
  size?: ButtonSize;
  /** The button's action is running. The button shows a spinner, keeps its focus and ignores clicks. */
  busy?: boolean;
  /** Applies the button's look to its only child, for links that look like buttons. */
  asChild?: boolean;
}

export function Button({
  variant = 'outline',
  size = 'md',
  busy = false,
  asChild = false,
  className,
  onClick,
  children,
  ...rest
}: ButtonProps) {
  const props = {
    ...rest,
    className: cx('ui-button', className),
    'data-variant': variant,
    'data-size': size,
  };
  if (asChild) {
    return (
      <Slot {...props} onClick={onClick}>
        {children}
      </Slot>
    );
  }
  return (
    <button
      type="button"
      {...props}
      // `disabled` would make the button lose the keyboard focus, so that Tab starts again at the top of the page.
      aria-disabled={busy || rest['aria-disabled']}
      aria-busy={busy || undefined}
      onClick={busy ? stay : onClick}
    >
      {busy && <Spinner className="ui-button-spinner" />}
      {children}
    </button>
  );
}

export interface IconButtonProps extends Omit<ButtonProps, 'asChild'> {
  /** The accessible name, and also the tooltip unless `tooltip` is set. */
  label: string;
  /**
   * The thing that the button acts on, for a button that stands beside each item of a list. It follows the label in the
   * accessible name: "Löschen: Vertrieb".
   */
  of?: string | undefined;
  children: ReactNode;
  /** Replaces the tooltip's text; `false` shows none, for a button whose label is visible beside it. */
  tooltip?: string | false;
  shortcut?: string;
  side?: TooltipSide;
}

/** A square button that shows only an icon. */
export function IconButton({
  label,
  of,
  tooltip = label,
  shortcut,
  side,
  variant = 'ghost',
  className,
  ...rest
}: IconButtonProps) {
  const button = (
    <Button
      {...rest}
      variant={variant}
      aria-label={of ? `${label}: ${of}` : label}
      className={cx('ui-icon-button', className)}
    />
  );
  if (tooltip === false) return button;
  return (
    <Tooltip text={tooltip} shortcut={shortcut} side={side}>
      {button}
    </Tooltip>
  );
}

function stay(event: MouseEvent): void {
  event.preventDefault();
  event.stopPropagation();
}
