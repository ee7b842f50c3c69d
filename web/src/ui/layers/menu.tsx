import { Root as Slot } from 'radix-ui/slot';
import {
  type KeyboardEvent,
  type MouseEvent,
  type PointerEvent,
  type ReactElement,
  type ReactNode,
  Suspense,
  use,
  useEffect,
  useId,
  useRef,
  useState,
} from 'react';
import { useIsNarrow } from '../../client/viewport.ts';
import { lazyView } from '../../shell/lazy-view.tsx';
import { Kbd } from '../display/kbd.tsx';
import { CheckIcon, ChevronRightIcon } from '../icons.ts';
import { MenuContext, type MenuKind } from './menu-context.ts';
import type { Point } from './menu-layer.tsx';

// The first chat needs no open menu. This file therefore only adds handlers to the element, and the floating part is
// loaded later. `tooltip.tsx` does the same.
const DropdownLayer = lazyView(async () => (await import('./menu-layer.tsx')).DropdownLayer);
const ContextLayer = lazyView(async () => (await import('./menu-layer.tsx')).ContextLayer);

function usePieces() {
  const menu = use(MenuContext);
  if (!menu) throw new Error('A menu entry needs a menu around it');
  return menu.pieces[menu.kind];
}

export interface DropdownMenuProps {
  open?: boolean;
  onOpenChange?: (open: boolean) => void;
  trigger: ReactElement;
  side?: 'top' | 'right' | 'bottom' | 'left';
  align?: 'start' | 'center' | 'end';
  /** The focus returns to the trigger unless this prevents it. */
  onCloseAutoFocus?: (event: Event) => void;
  className?: string;
  children: ReactNode;
}

/** A menu that a button opens. `ContextMenu` takes the same entries. */
export function DropdownMenu({ trigger, onOpenChange, ...layer }: DropdownMenuProps) {
  const [ownOpen, setOwnOpen] = useState(false);
  const open = layer.open ?? ownOpen;
  const [isUsed, setIsUsed] = useState(open);
  if (open && !isUsed) setIsUsed(true);
  const button = useRef<HTMLElement>(null);
  const id = useId();
  const menuId = `${id}-menu`;

  function change(next: boolean): void {
    setOwnOpen(next);
    onOpenChange?.(next);
  }

  function pressPointer(event: PointerEvent): void {
    if (event.button !== 0 || event.ctrlKey) return;
    // Otherwise the button would take the focus from the opened menu.
    if (!open) event.preventDefault();
    change(!open);
  }

  function pressKey(event: KeyboardEvent): void {
    if (!['Enter', ' ', 'ArrowDown'].includes(event.key)) return;
    event.preventDefault();
    change(event.key === 'ArrowDown' || !open);
  }

  return (
    <>
      <Slot
        ref={button}
        id={id}
        aria-haspopup="menu"
        aria-expanded={open}
        aria-controls={open ? menuId : undefined}
        data-state={open ? 'open' : 'closed'}
        onPointerDown={pressPointer}
        onKeyDown={pressKey}
      >
        {trigger}
      </Slot>
      {isUsed && (
        <Suspense>
          <DropdownLayer
            {...layer}
            open={open}
            onOpenChange={change}
            id={menuId}
            button={button}
            buttonId={id}
          />
        </Suspense>
      )}
    </>
  );
}

export interface ContextMenuProps {
  /** The element on which a right click, a long press or the menu key opens the menu. */
  target: ReactElement;
  onOpenChange?: (open: boolean) => void;
  onCloseAutoFocus?: (event: Event) => void;
  children: ReactNode;
}

const LONG_PRESS_MS = 700;

export function ContextMenu({ target, onOpenChange, onCloseAutoFocus, children }: ContextMenuProps) {
  const [open, setOpen] = useState(false);
  const [point, setPoint] = useState<Point>();
  const longPress = useRef<ReturnType<typeof setTimeout>>(undefined);
  const endPress = () => clearTimeout(longPress.current);
  useEffect(() => () => clearTimeout(longPress.current), []);

  function openAt({ clientX, clientY }: MouseEvent): void {
    endPress();
    setPoint({ x: clientX, y: clientY });
  }

  function beginPress(event: PointerEvent): void {
    endPress();
    if (event.pointerType !== 'mouse') longPress.current = setTimeout(openAt, LONG_PRESS_MS, event);
  }

  return (
    <>
      <Slot
        data-state={open ? 'open' : 'closed'}
        style={{ WebkitTouchCallout: 'none' }}
        onContextMenu={(event) => {
          event.preventDefault();
          openAt(event);
        }}
        onPointerDown={beginPress}
        onPointerMove={endPress}
        onPointerCancel={endPress}
        onPointerUp={endPress}
      >
        {target}
      </Slot>
      {point && (
        <Suspense>
          <ContextLayer
            point={point}
            onOpenChange={(next) => {
              setOpen(next);
              onOpenChange?.(next);
            }}
            onCloseAutoFocus={onCloseAutoFocus}
          >
            {children}
          </ContextLayer>
        </Suspense>
      )}
    </>
  );
}

export interface MenuItemProps {
  /** Called when the entry is chosen. The menu then closes, unless the callback calls `event.preventDefault()`. */
  onSelect?: (event: Event) => void;
  icon?: ReactNode;
  /** A second line in a lighter colour. */
  text?: ReactNode;
  shortcut?: string;
  /** A word or mark at the right end. */
  trailing?: ReactNode;
  /** Shows a check mark when true and keeps its place when false. */
  checked?: boolean;
  destructive?: boolean;
  disabled?: boolean;
  title?: string;
  /** The entry's depth in a tree; 0 or nothing is the top level. */
  level?: number;
  children: ReactNode;
}

export function MenuItem(props: MenuItemProps) {
  const { Item, CheckboxItem } = usePieces();
  const common = {
    onSelect: props.onSelect,
    disabled: props.disabled,
    title: props.title,
    'data-destructive': props.destructive || undefined,
    className: 'ui-menu-item',
    style: props.level ? { '--level': props.level } : undefined,
  };
  const content = (
    <>
      {props.icon}
      <span className="ui-menu-label">
        {props.children}
        {props.text && <span className="ui-menu-text">{props.text}</span>}
      </span>
      {props.trailing && <span className="ui-menu-trailing">{props.trailing}</span>}
      {props.shortcut && <Kbd>{props.shortcut}</Kbd>}
    </>
  );
  if (props.checked === undefined) return <Item {...common}>{content}</Item>;
  return (
    <CheckboxItem {...common} checked={props.checked}>
      {content}
      <span className="ui-menu-check">{props.checked && <CheckIcon aria-hidden />}</span>
    </CheckboxItem>
  );
}

export interface MenuSubProps {
  label: ReactNode;
  icon?: ReactNode;
  disabled?: boolean;
  children: ReactNode;
}

/** An entry that opens a submenu beside it. */
export function MenuSub({ label, icon, disabled, children }: MenuSubProps) {
  const { Sub, SubTrigger, SubContent, Portal } = usePieces();
  const [open, setOpen] = useState(false);
  const trigger = useRef<HTMLDivElement>(null);
  // A phone has no room beside the first menu, so the submenu covers a part of it.
  const overlap = useIsNarrow();
  return (
    <Sub open={open} onOpenChange={setOpen}>
      <SubTrigger ref={trigger} disabled={disabled} className="ui-menu-item">
        {icon}
        <span className="ui-menu-label">{label}</span>
        <ChevronRightIcon aria-hidden className="ui-menu-chevron" />
      </SubTrigger>
      <Portal>
        <SubContent
          sideOffset={overlap ? -128 : 4}
          collisionPadding={8}
          // By default, Escape would close the parent menu as well.
          onEscapeKeyDown={(event) => {
            event.preventDefault();
            setOpen(false);
            trigger.current?.focus();
          }}
          data-region="floating"
          className="ui-layer ui-menu"
        >
          {children}
        </SubContent>
      </Portal>
    </Sub>
  );
}

export function MenuHeading({ children }: { children: ReactNode }) {
  const { Label } = usePieces();
  return <Label className="ui-menu-heading">{children}</Label>;
}

export function MenuSeparator() {
  const { Separator } = usePieces();
  return <Separator className="ui-menu-separator" />;
}

/** Tells the entries inside in which kind of menu they are rendered. Without `kind`, the surrounding kind applies. */
export function MenuKindProvider({ kind, children }: { kind?: MenuKind; children: ReactNode }) {
  const menu = use(MenuContext);
  return <MenuContext value={menu && kind ? { ...menu, kind } : menu}>{children}</MenuContext>;
}
