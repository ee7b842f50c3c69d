import {
  type CSSProperties,
  createContext,
  type KeyboardEvent,
  type MouseEvent,
  type ReactElement,
  type ReactNode,
  Suspense,
  use,
  useEffect,
  useMemo,
  useRef,
  useState,
} from 'react';
import { useIsNarrow } from '../../client/viewport.ts';
import { lazyView } from '../../shell/lazy-view.tsx';
import { IconButton } from '../controls/button.tsx';
import { cx } from '../cx.ts';
import { ChevronRightIcon, PanelLeftIcon } from '../icons.ts';
import { Tooltip } from '../layers/tooltip.tsx';

const Sheet = lazyView(async () => (await import('../layers/sheet.tsx')).Sheet);

export interface SidebarState {
  /**
   * Whether the sidebar is folded to a strip of icons. Always false on a narrow screen, where the sidebar is a sheet.
   */
  folded: boolean;
  narrow: boolean;
  /** Whether the sheet of a narrow screen is open. */
  sheetOpen: boolean;
  /** Folds and unfolds, or opens and closes the sheet. */
  toggle: () => void;
  /** Closes the sheet after a choice on a narrow screen. Does nothing on a wide one. */
  closeSheet: () => void;
}

const SidebarContext = createContext<SidebarState | null>(null);

/** The page's layout with a sidebar on the left. Pass `Sidebar` first, then the main area. */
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

/** Returns the state of the sidebar, or null outside a `SidebarFrame`, as on a page without a sidebar. */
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
  const sheetOpen = state?.sheetOpen ?? false;
  const [sheetUsed, setSheetUsed] = useState(sheetOpen);
  if (sheetOpen && !sheetUsed) setSheetUsed(true);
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
        // Only for the mouse: for the keyboard and screen readers, the toggle button does the same.
        <button type="button" tabIndex={-1} aria-hidden className="ui-side-rail" onClick={state.toggle} />
      )}
    </nav>
  );
  if (!state?.narrow) return content;
  if (!sheetUsed) return null;
  return (
    <Suspense>
      <Sheet
        bare
        side="left"
        title={label}
        open={sheetOpen}
        onOpenChange={(open) => open || state.closeSheet()}
        className="ui-side-sheet"
      >
        {content}
      </Sheet>
    </Suspense>
  );
}

let toggledHere = false;

/** Folds the sidebar, or opens it on a narrow screen. */
export function SidebarToggle({ className }: { className?: string }) {
  const state = useSidebar();
  const button = useRef<HTMLButtonElement>(null);
  const folded = state?.folded;

  // There is one toggle in the sidebar and another in the page's header, which is visible while the sidebar is folded.
  // The focus moves from the one that disappears to the other.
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

/**
 * A group of entries with an optional heading, which is hidden in the folded sidebar. An action without a heading is
 * shown beside the first entry.
 */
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

/** A heading inside a group that folds and unfolds the entries below it. */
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
  /** The entry's text, and its tooltip in the folded sidebar. */
  label: string;
  /** The entry's content, when it is more than its label. */
  children?: ReactNode;
  /** A second line in a lighter colour. */
  text?: ReactNode;
  /** The entry's target is open. */
  active?: boolean;
  /** Highlights the entry because its target has news. */
  strong?: boolean;
  /** Makes the entry a link, which a modifier key opens in a new tab. */
  href?: string;
  onClick?: (event: MouseEvent) => void;
  /** A badge, dot or key hint at the right end. */
  trailing?: ReactNode;
  /**
   * A small button at the right end, which replaces `trailing`. It appears on hover and focus, and always on touch
   * devices.
   */
  action?: ReactNode;
  /** Always shows the action. */
  actionVisible?: boolean;
  /** The native tooltip of the unfolded entry. */
  title?: string;
  expanded?: boolean;
  /** Shows a chevron that folds and unfolds the sub-entries without opening the entry. */
  onToggle?: () => void;
  /** The entry's depth in a tree; 0 or nothing is the top level. */
  level?: number;
  /** The sub-entries, as `SidebarItem`s. */
  sub?: ReactNode;
  /** Wraps the entry in a menu, for which it is the trigger. */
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
        // The chevron is no tab stop, because the arrow keys do the same on the entry itself.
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

/** Unfolds an entry with the right arrow key and folds it with the left one, as is usual in trees. */
function toggleByKey({ key }: KeyboardEvent, { expanded, onToggle }: SidebarItemProps): void {
  if (key === (expanded ? 'ArrowLeft' : 'ArrowRight')) onToggle?.();
}
