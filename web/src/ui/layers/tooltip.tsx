import { Root as Slot } from 'radix-ui/slot';
import {
  type MouseEvent,
  type PointerEvent,
  type ReactElement,
  type ReactNode,
  Suspense,
  useEffect,
  useId,
  useRef,
  useState,
} from 'react';
import { lazyView } from '../../shell/lazy-view.tsx';
import { Kbd } from '../display/kbd.tsx';
import { wasPointerLast } from '../last-input.ts';

const TooltipLayer = lazyView(async () => (await import('./tooltip-layer.tsx')).TooltipLayer);

export type TooltipSide = 'top' | 'right' | 'bottom' | 'left';

const DELAY_MS = 300;
/** For this long after a tooltip has closed, the next one opens without a delay. */
const NO_DELAY_MS = 400;
/** The time for moving the pointer from an element into its tooltip, which then stays open. */
const LEAVE_MS = 150;

/** Closes the visible tooltip. Only one is visible at a time. */
let closeVisible: (() => void) | null = null;
let closedAt = 0;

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
  const id = useId();
  const trigger = useRef<HTMLElement>(null);
  const pointer = useRef({ inside: false, touched: false });
  const delay = useRef<ReturnType<typeof setTimeout>>(undefined);
  useEffect(() => () => clearTimeout(delay.current), []);

  useEffect(() => {
    if (!open) return;
    const close = () => setOpen(false);
    closeVisible?.();
    closeVisible = close;
    return () => {
      if (closeVisible !== close) return;
      closeVisible = null;
      closedAt = Date.now();
    };
  }, [open]);

  if (!text) return children;

  function show(): void {
    clearTimeout(delay.current);
    setOpen(true);
  }

  function hide(): void {
    clearTimeout(delay.current);
    setOpen(false);
  }

  function showUnderPointer({ pointerType }: PointerEvent): void {
    if (pointerType === 'touch' || pointer.current.inside) return;
    pointer.current.inside = true;
    clearTimeout(delay.current);
    if (closeVisible || Date.now() - closedAt < NO_DELAY_MS) show();
    else delay.current = setTimeout(show, DELAY_MS);
  }

  function leave(): void {
    clearTimeout(delay.current);
    pointer.current.inside = false;
    delay.current = setTimeout(hide, LEAVE_MS);
  }

  function showOnTap({ target }: MouseEvent): void {
    const control = (target as Element).closest('a, button, input, label, select, textarea, [role]');
    if (pointer.current.touched && !control) show();
    else hide();
  }

  return (
    <>
      <Slot
        ref={trigger}
        aria-describedby={open ? id : undefined}
        onPointerMove={showUnderPointer}
        onPointerLeave={leave}
        onPointerDown={({ pointerType }) => {
          pointer.current.touched = pointerType === 'touch';
          hide();
        }}
        onClick={showOnTap}
        // A menu returns the focus to its button when it closes. If the mouse closed it, no tooltip should appear for
        // that button.
        onFocus={() => wasPointerLast() || show()}
        onBlur={hide}
      >
        {children}
      </Slot>
      {open && (
        <Suspense>
          <TooltipLayer
            id={id}
            trigger={trigger}
            side={side}
            onClose={hide}
            onPointerEnter={() => clearTimeout(delay.current)}
            onPointerLeave={leave}
          >
            {text}
            {shortcut && <Kbd>{shortcut}</Kbd>}
          </TooltipLayer>
        </Suspense>
      )}
    </>
  );
}
