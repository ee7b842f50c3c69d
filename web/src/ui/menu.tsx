import { ContextMenu as Context, DropdownMenu as Dropdown } from 'radix-ui';
import { createContext, type ReactElement, type ReactNode, use, useRef, useState } from 'react';
import { useIsNarrow } from '../client/viewport.ts';
import { cx } from './cx.ts';
import { CheckIcon, ChevronRightIcon } from './icons.ts';
import { Kbd } from './kbd.tsx';

export type MenuKind = 'dropdown' | 'context';

const PIECES = { dropdown: Dropdown, context: Context };
const MenuContext = createContext<MenuKind>('dropdown');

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
export function DropdownMenu(props: DropdownMenuProps) {
  return (
    <Dropdown.Root open={props.open} onOpenChange={props.onOpenChange}>
      <Dropdown.Trigger asChild>{props.trigger}</Dropdown.Trigger>
      <Dropdown.Portal>
        <Dropdown.Content
          side={props.side}
          align={props.align ?? 'start'}
          sideOffset={6}
          collisionPadding={8}
          onCloseAutoFocus={props.onCloseAutoFocus}
          data-region="floating"
          className={cx('ui-layer ui-menu', props.className)}
        >
          <MenuContext value="dropdown">{props.children}</MenuContext>
        </Dropdown.Content>
      </Dropdown.Portal>
    </Dropdown.Root>
  );
}

export interface ContextMenuProps {
  /** The element on which a right click, a long press or the menu key opens the menu. */
  target: ReactElement;
  onOpenChange?: (open: boolean) => void;
  onCloseAutoFocus?: (event: Event) => void;
  children: ReactNode;
}

export function ContextMenu({ target, onOpenChange, onCloseAutoFocus, children }: ContextMenuProps) {
  return (
    <Context.Root onOpenChange={onOpenChange}>
      <Context.Trigger asChild>{target}</Context.Trigger>
      <Context.Portal>
        <Context.Content
          collisionPadding={8}
          onCloseAutoFocus={onCloseAutoFocus}
          data-region="floating"
          className="ui-layer ui-menu"
        >
          <MenuContext value="context">{children}</MenuContext>
        </Context.Content>
      </Context.Portal>
    </Context.Root>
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
  const { Item, CheckboxItem } = PIECES[use(MenuContext)];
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
  const { Sub, SubTrigger, SubContent, Portal } = PIECES[use(MenuContext)];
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
  const { Label } = PIECES[use(MenuContext)];
  return <Label className="ui-menu-heading">{children}</Label>;
}

export function MenuSeparator() {
  const { Separator } = PIECES[use(MenuContext)];
  return <Separator className="ui-menu-separator" />;
}

/** Tells the entries inside in which kind of menu they are rendered. Without `kind`, the surrounding kind applies. */
export function MenuKindProvider({ kind, children }: { kind?: MenuKind; children: ReactNode }) {
  const surrounding = use(MenuContext);
  return <MenuContext value={kind ?? surrounding}>{children}</MenuContext>;
}
