import { Tooltip as Radix } from 'radix-ui';
import { type MouseEvent, type ReactElement, type ReactNode, useRef, useState } from 'react';
import { Kbd } from './kbd.tsx';

export type TooltipSide = 'top' | 'right' | 'bottom' | 'left';

let pointerWasLast = false;
if (typeof window !== 'undefined') {
  window.addEventListener('pointerdown', () => (pointerWasLast = true), true);
  window.addEventListener('keydown', () => (pointerWasLast = false), true);
}

/** Placed once around the page. After the first tooltip, the next ones open without a delay. */
export function TooltipProvider({ children }: { children: ReactNode }) {
  return (
    <Radix.Provider delayDuration={300} skipDelayDuration={400}>
      {children}
    </Radix.Provider>
  );
}

export interface TooltipProps {
  /** The tooltip's content. If it is empty, only the child is rendered. */
  text: ReactNode;
  shortcut?: string;
  side?: TooltipSide;
  /** A single element that accepts a ref and further properties. */
  children: ReactElement;
}

/**
 * Explains the element under the pointer or with the focus. On a touch screen, a tap shows the tooltip only if the
 * element does nothing else when tapped. The accessible name of all other elements must contain the explanation.
 */
export function Tooltip({ text, shortcut, side = 'top', children }: TooltipProps) {
  const [open, setOpen] = useState(false);
  const touched = useRef(false);
  if (!text) return children;

  function showOnTap(event: MouseEvent): void {
    const target = event.target instanceof Element ? event.target : null;
    if (!touched.current || target?.closest('a, button, input, label, select, textarea, [role]')) return;
    // Without this, the same click would close the tooltip again.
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
        // A menu returns the focus to its button when it closes. If the mouse closed it, no tooltip should appear for
        // that button.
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
