import { cloneElement, type MouseEventHandler, type ReactElement, Suspense, useState } from 'react';
import { lazyView } from '../shell/lazy-view.tsx';
import type { PopoverProps } from '../ui/layers/popover.tsx';

const Popover = lazyView(async () => (await import('../ui/layers/popover.tsx')).Popover);

export interface LazyPopoverProps extends Omit<PopoverProps, 'open' | 'onOpenChange' | 'trigger'> {
  open: boolean;
  onOpenChange: (open: boolean) => void;
  /** The button that opens the popover. It must not have its own click handler. */
  trigger: ReactElement<{ onClick?: MouseEventHandler }>;
}

/** A `Popover` whose code is loaded after the first screen. Until it is first opened, only its button is rendered. */
export function LazyPopover({ trigger, ...popover }: LazyPopoverProps) {
  const { open, onOpenChange } = popover;
  const [isUsed, setIsUsed] = useState(open);
  if (open && !isUsed) setIsUsed(true);
  const button = cloneElement(trigger, {
    onClick: () => onOpenChange(true),
    'aria-haspopup': 'dialog',
    'aria-expanded': false,
  } as object);
  if (!isUsed) return button;
  return (
    <Suspense fallback={button}>
      <Popover {...popover} trigger={trigger} />
    </Suspense>
  );
}
