import { Tooltip as Radix } from 'radix-ui';
import { type PointerEvent, type ReactElement, type ReactNode, useState } from 'react';
import { Kbd } from './kbd.tsx';

export type TooltipSide = 'top' | 'right' | 'bottom' | 'left';

/** Stands once around the page: after the first tooltip the next ones open without a delay. */
export function TooltipProvider({ children }: { children: ReactNode }) {
  return (
    <Radix.Provider delayDuration={300} skipDelayDuration={400}>
      {children}
    </Radix.Provider>
  );
}

export interface TooltipProps {
  /** Without a text there is only the child. */
  text: ReactNode;
  shortcut?: string;
  side?: TooltipSide;
  /** One element that takes a ref and further properties. */
  children: ReactElement;
}

/**
 * A word about what the pointer or the focus is on. On a touch screen a tap shows it, unless the child does something
 * else when tapped: then the same has to be said by its name.
 */
export function Tooltip({ text, shortcut, side = 'top', children }: TooltipProps) {
  const [open, setOpen] = useState(false);
  if (!text) return children;

  function showOnTap(event: PointerEvent): void {
    if (event.pointerType !== 'touch') return;
    const target = event.target instanceof Element ? event.target : null;
    if (target?.closest('a, button, input, select, textarea, [role="button"]')) return;
    setOpen(true);
  }

  return (
    <Radix.Root open={open} onOpenChange={setOpen}>
      <Radix.Trigger asChild onPointerUp={showOnTap}>
        {children}
      </Radix.Trigger>
      <Radix.Portal>
        <Radix.Content
          side={side}
          sideOffset={6}
          collisionPadding={8}
          className="ui-tooltip"
          onPointerDownOutside={() => setOpen(false)}
        >
          {text}
          {shortcut && <Kbd>{shortcut}</Kbd>}
        </Radix.Content>
      </Radix.Portal>
    </Radix.Root>
  );
}
