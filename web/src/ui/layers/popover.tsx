import { Popover as Radix } from 'radix-ui';
import type { ReactElement, ReactNode } from 'react';
import { cx } from '../cx.ts';
import { ignoreSearch } from './dismissing.ts';

export interface PopoverProps {
  open?: boolean;
  onOpenChange?: (open: boolean) => void;
  trigger: ReactElement;
  /** The accessible name of the popover. */
  label: string;
  /**
   * Keeps focus and clicks inside until the popover closes. Set it for a long popover over a dialog or sheet, which
   * can't scroll otherwise.
   */
  modal?: boolean;
  side?: 'top' | 'right' | 'bottom' | 'left';
  align?: 'start' | 'center' | 'end';
  /** Removes the padding, for lists that reach the edge. */
  flush?: boolean;
  className?: string;
  children: ReactNode;
}

/** A small floating panel beside the element that opened it. */
export function Popover(props: PopoverProps) {
  return (
    <Radix.Root modal={props.modal} open={props.open} onOpenChange={props.onOpenChange}>
      <Radix.Trigger asChild>{props.trigger}</Radix.Trigger>
      <Radix.Portal>
        <Radix.Content
          aria-label={props.label}
          side={props.side}
          align={props.align}
          sideOffset={6}
          collisionPadding={8}
          onEscapeKeyDown={ignoreSearch}
          data-flush={props.flush || undefined}
          data-region="floating"
          className={cx('ui-layer ui-popover', props.className)}
        >
          {props.children}
        </Radix.Content>
      </Radix.Portal>
    </Radix.Root>
  );
}
