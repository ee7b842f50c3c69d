import { flushSync } from 'react-dom';
import { type Route, routeHash } from '../../client/router.ts';
import { SidebarItem, type SidebarItemProps, useSidebar } from '../../ui/sidebar.tsx';
import { goTo } from '../../widgets/go-to.ts';

export interface SidebarLinkProps extends Omit<SidebarItemProps, 'href' | 'onClick'> {
  to: Route;
  /** Before the page goes there. */
  onOpen?: () => void;
}

/** For entries whose chat has a row of its own further down: open, that row is the one that stands out. */
export const ECHO = '[&>.ui-side-item[data-active]]:bg-quiet';

/** An entry that leads to a place in the page. */
export function SidebarLink({ to, onOpen, ...item }: SidebarLinkProps) {
  const leave = useLeave();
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
 * Does what leads away from the sidebar. On a narrow screen the sheet closes before that: while it is open it would take
 * the focus back from the field in which the person wants to write.
 */
export function useLeave(): (action: () => void) => void {
  const sidebar = useSidebar();
  return (action) => {
    if (sidebar?.sheetOpen) flushSync(sidebar.closeSheet);
    action();
  };
}
