import { Tooltip as Radix } from 'radix-ui';
import { type MouseEvent, type ReactElement, type ReactNode, useRef, useState } from 'react';
import { Kbd } from './kbd.tsx';

export type TooltipSide = 'top' | 'right' | 'bottom' | 'left';

let pointerWasLast = false;
if (typeof window !== 'undefined') {
  window.addEventListener('pointerdown', () => (pointerWasLast = true), true);
  window.addEventListener('keydown', () => (pointerWasLast = false), true);
}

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
  const touched = useRef(false);
  if (!text) return children;

  function showOnTap(event: MouseEvent): void {
    const target = event.target instanceof Element ? event.target : null;
    if (!touched.current || target?.closest('a, button, input, label, select, textarea, [role]')) return;
    // Otherwise the same click closes it again.
    event.preventDefault();
    setOpen(true);
  }

  return (
    <Radix.Root open={open} onOpenChange={setOpen}>
      <Radix.Trigger
        asChild
        onPointerDown={(event) => {
          touched.current = event.pointerType === 'touch';
        }}
        onClick={showOnTap}
        // A menu that the pointer has closed gives the focus back: nobody asked for a word about its button.
        onFocus={(event) => {
          if (pointerWasLast) event.preventDefault();
        }}
      >
        {children}
      </Radix.Trigger>
      <Radix.Portal>
        <Radix.Content side={side} sideOffset={6} collisionPadding={8} className="ui-tooltip">
          {text}
          {shortcut && <Kbd>{shortcut}</Kbd>}
        </Radix.Content>
      </Radix.Portal>
    </Radix.Root>
  );
}
