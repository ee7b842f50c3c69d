import type { ReactElement } from 'react';
import { lazyView } from '../../../shell/lazy-view.tsx';
import { OverlayBoundary } from '../../../shell/view-boundary.tsx';
import { ContextMenu, DropdownMenu } from '../../../ui/layers/menu.tsx';
import type { ArtifactActionOptions, ArtifactTarget } from './artifact-actions.tsx';
import { skipMenuRefocus } from './menu-refocus.ts';

const Items = lazyView(async () => (await import('./artifact-menu-items.tsx')).ArtifactMenuItems);

export interface ArtifactMenuProps extends ArtifactActionOptions {
  target: ArtifactTarget;
  /** The button that opens the menu. */
  trigger: ReactElement;
  align?: 'start' | 'center' | 'end';
}

/** The menu of an artifact, the same wherever the artifact is listed. */
export function ArtifactMenu({ trigger, align = 'end', ...items }: ArtifactMenuProps) {
  return (
    <DropdownMenu trigger={trigger} align={align} onCloseAutoFocus={skipMenuRefocus}>
      <OverlayBoundary>
        <Items {...items} />
      </OverlayBoundary>
    </DropdownMenu>
  );
}

/** The same menu for a secondary click or a long press on the row itself. */
export function ArtifactContextMenu({ trigger, ...items }: Omit<ArtifactMenuProps, 'align'>) {
  return (
    <ContextMenu target={trigger} onCloseAutoFocus={skipMenuRefocus}>
      <OverlayBoundary>
        <Items {...items} />
      </OverlayBoundary>
    </ContextMenu>
  );
}
