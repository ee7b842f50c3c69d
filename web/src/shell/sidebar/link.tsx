import { flushSync } from 'react-dom';
import { type Route, routeHash } from '../../client/router.ts';
import { SidebarItem, type SidebarItemProps, useSidebar } from '../../ui/layout/sidebar.tsx';
import { goTo } from '../../widgets/go-to.ts';

export interface SidebarLinkProps extends Omit<SidebarItemProps, 'href' | 'onClick'> {
  to: Route;
  /** Called before the page navigates. */
  onOpen?: () => void;
}

/**
 * Class for entries whose chat has another row further down. When that chat is open, only the other row is
 * highlighted strongly.
 */
export const SECONDARY_HIGHLIGHT = '[&>.ui-side-item[data-active]]:bg-quiet';

/** A sidebar entry that opens a route. */
export function SidebarLink({ to, onOpen, ...item }: SidebarLinkProps) {
  const leave = useLeaveSidebar();
  return (
    <SidebarItem
      {...item}
      href={routeHash(to)}
      onClick={(event) => {
        if (event.metaKey || event.ctrlKey || event.shiftKey || event.altKey) return;
        event.preventDefault();
        onOpen?.();
        leave(() => goTo(to));
      }}
    />
  );
}

/**
 * Returns a function that runs an action leading away from the sidebar. On narrow screens it first closes the
 * sidebar's sheet, which would otherwise take the focus back from the next view's text field.
 */
export function useLeaveSidebar(): (action: () => void) => void {
  const sidebar = useSidebar();
  return (action) => {
    if (sidebar?.sheetOpen) flushSync(sidebar.closeSheet);
    action();
  };
}
