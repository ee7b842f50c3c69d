import {
  type CSSProperties,
  createContext,
  type KeyboardEvent,
  type MouseEvent,
  type ReactElement,
  type ReactNode,
  use,
  useEffect,
  useMemo,
  useRef,
  useState,
} from 'react';
import { useIsNarrow } from '../client/viewport.ts';
import { IconButton } from './button.tsx';
import { cx } from './cx.ts';
import { ChevronRightIcon, PanelLeftIcon } from './icons.ts';
import { Sheet } from './sheet.tsx';
import { Tooltip } from './tooltip.tsx';

export interface SidebarState {
  /** Folded to a strip of icons. Never on a narrow screen, where the sidebar is a sheet. */
  folded: boolean;
  narrow: boolean;
  /** Whether the sheet of a narrow screen is open. */
  sheetOpen: boolean;
  /** Folds and unfolds, or opens and closes the sheet. */
  toggle: () => void;
  /** After a choice on a narrow screen; does nothing on a wide one. */
  closeSheet: () => void;
}

const SidebarContext = createContext<SidebarState | null>(null);

/** The page with a sidebar at its left: `Sidebar` first, then the main area. */
export function SidebarFrame({
  defaultOpen = true,
  children,
}: {
  defaultOpen?: boolean;
  children: ReactNode;
}) {
  const narrow = useIsNarrow();
  const [open, setOpen] = useState(defaultOpen);
  const [sheetOpen, setSheetOpen] = useState(false);
  // A wide window closes the sheet, or it would reappear when the window is narrow again.
  if (sheetOpen && !narrow) setSheetOpen(false);

  const state = useMemo<SidebarState>(
    () => ({
      folded: !open && !narrow,
      narrow,
      sheetOpen,
      toggle() {
        if (narrow) return setSheetOpen(!sheetOpen);
        setOpen(!open);
        // biome-ignore lint/suspicious/noDocumentCookie: the cookie store isn't there over plain http
        document.cookie = `sidebar_state=${!open}; path=/; max-age=31536000; samesite=lax`;
      },
      closeSheet: () => setSheetOpen(false),
    }),
    [open, narrow, sheetOpen],
  );
  return (
    <SidebarContext value={state}>
      <div className="ui-frame" data-region="frame">
        {children}
      </div>
    </SidebarContext>
  );
}

/** Outside a frame, as in a page that stands alone, there is no sidebar to fold. */
export function useSidebar(): SidebarState | null {
  return use(SidebarContext);
}

export interface SidebarProps {
  /** The accessible name of the navigation. */
  label: string;
  header?: ReactNode;
  footer?: ReactNode;
  /** `SidebarGroup` with `SidebarItem`. */
  children: ReactNode;
}

export function Sidebar({ label, header, footer, children }: SidebarProps) {
  const state = useSidebar();
  const content = (
    <nav
      aria-label={label}
      className="ui-side"
      data-region="sidebar"
      data-folded={state?.folded || undefined}
    >
      {header && <div className="ui-side-edge">{header}</div>}
      <div className="ui-side-content">{children}</div>
      {footer && <div className="ui-side-edge">{footer}</div>}
      {state && !state.narrow && (
        // For the pointer only: the button in the header does the same.
        <button type="button" tabIndex={-1} aria-hidden className="ui-side-rail" onClick={state.toggle} />
      )}
    </nav>
  );
  if (!state?.narrow) return content;
  return (
    <Sheet
      bare
      side="left"
      title={label}
      open={state.sheetOpen}
      onOpenChange={(open) => open || state.closeSheet()}
      className="ui-side-sheet"
    >
      {content}
    </Sheet>
  );
}

let toggledHere = false;

/** Folds the sidebar, or opens it on a narrow screen. */
export function SidebarToggle({ className }: { className?: string }) {
  const state = useSidebar();
  const button = useRef<HTMLButtonElement>(null);
  const folded = state?.folded;

  // One toggle stands in the sidebar, another one in the page's header while the sidebar is folded. The focus goes
  // from the one that disappears to the other.
  // biome-ignore lint/correctness/useExhaustiveDependencies: only when it has been folded or unfolded
  useEffect(() => {
    if (!toggledHere || !button.current?.offsetParent) return;
    toggledHere = false;
    button.current.focus();
  }, [folded]);

  if (!state) return null;
  const hidden = state.folded || (state.narrow && !state.sheetOpen);
  return (
    <IconButton
      label={hidden ? 'Seitenleiste zeigen' : 'Seitenleiste einklappen'}
      side="right"
      size="sm"
      aria-expanded={!hidden}
      ref={button}
      onClick={() => {
        toggledHere = !state.narrow;
        state.toggle();
      }}
      className={cx('ui-side-toggle', className)}
    >
      <PanelLeftIcon aria-hidden />
    </IconButton>
  );
}

export interface SidebarGroupProps {
  label?: ReactNode;
  /** A small button at the right end of the heading. */
  action?: ReactNode;
  className?: string;
  children: ReactNode;
}

/** Entries under a heading. Folded to icons the heading gives way. An action alone stands beside the first entry. */
export function SidebarGroup({ label, action, className, children }: SidebarGroupProps) {
  return (
    <section className={cx('ui-side-group', className)}>
      {(label || action) && (
        <header className="ui-side-heading" data-bare={label ? undefined : ''}>
          {label && <h2>{label}</h2>}
          {action}
        </header>
      )}
      <ul>{children}</ul>
    </section>
  );
}

export interface SidebarFoldProps {
  label: string;
  open: boolean;
  onToggle: () => void;
  trailing?: ReactNode;
}

/** A heading inside a group, which folds and unfolds what follows it. */
export function SidebarFold({ label, open, onToggle, trailing }: SidebarFoldProps) {
  return (
    <button type="button" aria-expanded={open} onClick={onToggle} className="ui-side-fold">
      <span className="ui-side-fold-label">{label}</span>
      <ChevronRightIcon aria-hidden />
      {trailing && <span className="ui-side-trailing">{trailing}</span>}
    </button>
  );
}

export interface SidebarItemProps {
  icon?: ReactNode;
  /** The words of the entry, and its tooltip while only icons are there. */
  label: string;
  /** The entry's content, when it is more than its label. */
  children?: ReactNode;
  /** A second, quieter line. */
  text?: ReactNode;
  /** What this entry leads to is open. */
  active?: boolean;
  /** Something new is behind it. */
  strong?: boolean;
  /** Opens in a new tab with a modifier key, as any link does. */
  href?: string;
  onClick?: (event: MouseEvent) => void;
  /** A badge, dot or key hint at the right end. */
  trailing?: ReactNode;
  /** A small button at the right end, there on hover and focus and always for touch; `trailing` makes room. */
  action?: ReactNode;
  /** Keeps the action in sight. */
  actionVisible?: boolean;
  /** The native tooltip of the unfolded entry. */
  title?: string;
  expanded?: boolean;
  /** Draws a chevron that folds and unfolds what is below, without opening the entry. */
  onToggle?: () => void;
  /** How deep it stands below the entries around it. */
  level?: number;
  /** Entries below this one: `SidebarItem`s. */
  sub?: ReactNode;
  /** Puts the entry into the menu that it opens, as its trigger. */
  menu?: (trigger: ReactElement) => ReactNode;
  className?: string;
}

export function SidebarItem(props: SidebarItemProps) {
  const { label, icon, trailing, action, active, href, menu } = props;
  const state = useSidebar();
  const row = {
    className: 'ui-side-item',
    onClick: props.onClick,
    onKeyDown: props.onToggle && ((event: KeyboardEvent) => toggleByKey(event, props)),
    title: state?.folded && !menu ? undefined : props.title,
    'aria-label': state?.folded ? label : undefined,
    'aria-expanded': props.expanded,
    'data-active': active || undefined,
    'data-strong': props.strong || undefined,
    'data-lines': props.text ? 2 : undefined,
    'data-chevron': props.onToggle ? '' : undefined,
    style: props.level ? ({ '--level': props.level } satisfies CSSProperties) : undefined,
  };
  const current = active ? 'page' : undefined;
  const content = (
    <>
      {icon && <span className="ui-side-icon">{icon}</span>}
      <span className="ui-side-label">
        {props.children ?? label}
        {props.text && <span className="ui-side-text">{props.text}</span>}
      </span>
      {trailing && <span className="ui-side-trailing">{trailing}</span>}
    </>
  );
  const entry = href ? (
    <a {...row} href={href} aria-current={current}>
      {content}
    </a>
  ) : (
    <button {...row} type="button" aria-current={current}>
      {content}
    </button>
  );
  return (
    <li
      className={cx('ui-side-row', props.className)}
      data-action={action ? (props.actionVisible ? 'visible' : 'hover') : undefined}
      data-sub={props.sub ? '' : undefined}
    >
      {menu ? (
        menu(entry)
      ) : (
        <Tooltip text={state?.folded ? label : null} side="right">
          {entry}
        </Tooltip>
      )}
      {props.onToggle && (
        // Out of the way of the Tab key: on the entry itself the arrows do the same.
        <button
          type="button"
          tabIndex={-1}
          aria-label={props.expanded ? 'Zuklappen' : 'Aufklappen'}
          className="ui-side-chevron"
          style={row.style}
          onClick={props.onToggle}
        >
          <ChevronRightIcon aria-hidden />
        </button>
      )}
      {action && <span className="ui-side-action">{action}</span>}
      {props.sub && !state?.folded && <ul className="ui-side-sub">{props.sub}</ul>}
    </li>
  );
}

/** As in every tree: the right arrow unfolds, the left one folds. */
function toggleByKey({ key }: KeyboardEvent, { expanded, onToggle }: SidebarItemProps): void {
  if (key === (expanded ? 'ArrowLeft' : 'ArrowRight')) onToggle?.();
}
