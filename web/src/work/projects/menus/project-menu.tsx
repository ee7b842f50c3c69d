import type { ReactElement } from 'react';
import { lazyView } from '../../../shell/lazy-view.tsx';
import { OverlayBoundary } from '../../../shell/view-boundary.tsx';
import { ContextMenu, DropdownMenu, type DropdownMenuProps } from '../../../ui/layers/menu.tsx';
import type { ProjectMenuItemsProps } from './project-menu-items.tsx';

const Items = lazyView(async () => (await import('./project-menu-items.tsx')).ProjectMenuItems);

export interface ProjectDropdownProps
  extends ProjectMenuItemsProps,
    Pick<DropdownMenuProps, 'trigger' | 'align' | 'side'> {}

/** The menu of a project, the same wherever the project is listed. */
export function ProjectDropdown({ trigger, align, side, ...items }: ProjectDropdownProps) {
  return (
    <DropdownMenu trigger={trigger} align={align ?? 'start'} {...(side && { side })}>
      <OverlayBoundary>
        <Items {...items} />
      </OverlayBoundary>
    </DropdownMenu>
  );
}

export interface ProjectContextMenuProps extends ProjectMenuItemsProps {
  /** The project's row. */
  target: ReactElement;
}

/** The same menu for a secondary click or a long press on the row itself. */
export function ProjectContextMenu({ target, ...items }: ProjectContextMenuProps) {
  return (
    <ContextMenu target={target}>
      <OverlayBoundary>
        <Items {...items} />
      </OverlayBoundary>
    </ContextMenu>
  );
}
