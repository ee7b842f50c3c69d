import { Slot } from 'radix-ui';
import type { ComponentProps, MouseEvent, ReactNode } from 'react';
import { cx } from './cx.ts';
import { Spinner } from './spinner.tsx';
import { Tooltip, type TooltipSide } from './tooltip.tsx';

/** `primary` is the one strong button of a decision; `danger` does what cannot be taken back. */
export type ButtonVariant = 'primary' | 'outline' | 'ghost' | 'danger' | 'danger-ghost' | 'link';
export type ButtonSize = 'xs' | 'sm' | 'md' | 'lg';

export interface ButtonProps extends ComponentProps<'button'> {
  variant?: ButtonVariant;
  size?: ButtonSize;
  /** Something it started is running: it spins, keeps width and focus, and ignores clicks. */
  busy?: boolean;
  /** Gives the look to its one child, for links that look like buttons. */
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
      <Slot.Root {...props} onClick={onClick}>
        {children}
      </Slot.Root>
    );
  }
  return (
    <button
      type="button"
      {...props}
      // Not `disabled`: that would throw the keyboard's focus back to the top of the page.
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
  /** What the button does, in words: its accessible name and its tooltip. */
  label: string;
  /** The icon. */
  children: ReactNode;
  /** Another text for the tooltip, or `false` where the words stand beside the button anyway. */
  tooltip?: string | false;
  shortcut?: string;
  side?: TooltipSide;
}

/** A square button with an icon alone. */
export function IconButton({
  label,
  tooltip = label,
  shortcut,
  side,
  variant = 'ghost',
  className,
  ...rest
}: IconButtonProps) {
  const button = (
    <Button {...rest} variant={variant} aria-label={label} className={cx('ui-icon-button', className)} />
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
