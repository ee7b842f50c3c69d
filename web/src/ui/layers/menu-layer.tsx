/** The floating part of `DropdownMenu` and `ContextMenu`, loaded after the first screen. */

import { ContextMenu as Context, DropdownMenu as Dropdown } from 'radix-ui';
import { type ReactNode, type RefObject, useEffect, useRef } from 'react';
import { cx } from '../cx.ts';
import { wasPointerLast } from '../last-input.ts';
import { MenuContext, type MenuSurroundings } from './menu-context.ts';
import { TriggerStandIn } from './trigger-stand-in.tsx';

const pieces = { dropdown: Dropdown, context: Context };
const IN_DROPDOWN: MenuSurroundings = { kind: 'dropdown', pieces };
const IN_CONTEXT: MenuSurroundings = { kind: 'context', pieces };

interface LayerProps {
  open: boolean;
  onOpenChange: (open: boolean) => void;
  onCloseAutoFocus?: (event: Event) => void;
  children: ReactNode;
}

export interface DropdownLayerProps extends LayerProps {
  id: string;
  button: RefObject<HTMLElement | null>;
  buttonId: string;
  side?: 'top' | 'right' | 'bottom' | 'left';
  align?: 'start' | 'center' | 'end';
  className?: string;
}

export function DropdownLayer(props: DropdownLayerProps) {
  return (
    <Dropdown.Root open={props.open} onOpenChange={props.onOpenChange}>
      <Dropdown.Trigger asChild>
        <TriggerStandIn target={props.button} />
      </Dropdown.Trigger>
      <Dropdown.Portal>
        <Dropdown.Content
          ref={focusFirstEntry}
          id={props.id}
          aria-labelledby={props.buttonId}
          side={props.side}
          align={props.align ?? 'start'}
          sideOffset={6}
          collisionPadding={8}
          onCloseAutoFocus={props.onCloseAutoFocus}
          data-region="floating"
          className={cx('ui-layer ui-menu', props.className)}
        >
          <MenuContext value={IN_DROPDOWN}>{props.children}</MenuContext>
        </Dropdown.Content>
      </Dropdown.Portal>
    </Dropdown.Root>
  );
}

export interface Point {
  x: number;
  y: number;
}

export interface ContextLayerProps extends Omit<LayerProps, 'open'> {
  /** Where the menu was asked for. Each new object opens the menu there. */
  point: Point;
}

export function ContextLayer({ point, onOpenChange, onCloseAutoFocus, children }: ContextLayerProps) {
  return (
    <Context.Root onOpenChange={onOpenChange}>
      <Context.Trigger asChild>
        <PointStandIn point={point} />
      </Context.Trigger>
      <Context.Portal>
        <Context.Content
          ref={focusFirstEntry}
          collisionPadding={8}
          onCloseAutoFocus={onCloseAutoFocus}
          data-region="floating"
          className="ui-layer ui-menu"
        >
          <MenuContext value={IN_CONTEXT}>{children}</MenuContext>
        </Context.Content>
      </Context.Portal>
    </Context.Root>
  );
}

/**
 * Focuses the first entry of a menu that a key has opened. Radix does so only if it was loaded when the key was
 * pressed.
 */
function focusFirstEntry(menu: HTMLElement | null): void {
  if (wasPointerLast()) return;
  menu?.querySelector<HTMLElement>('[role^=menuitem]:not([data-disabled])')?.focus({ preventScroll: true });
}

interface PointStandInProps {
  point: Point;
  /** Passed by `Context.Trigger`. */
  onContextMenu?: (event: Pick<MouseEvent, 'clientX' | 'clientY' | 'preventDefault'>) => void;
}

/** Takes the place of the menu's target, and reports a secondary click at `point`. */
function PointStandIn({ point, onContextMenu }: PointStandInProps): null {
  const open = useRef(onContextMenu);
  useEffect(() => {
    open.current = onContextMenu;
  });
  useEffect(() => {
    open.current?.({ clientX: point.x, clientY: point.y, preventDefault() {} });
  }, [point]);
  return null;
}
