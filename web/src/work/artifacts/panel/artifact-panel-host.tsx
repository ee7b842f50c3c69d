/**
 * The panel that shows artifacts and files beside the page.
 *
 * Keep in mind:
 * - `openViewer` (`web/src/client/loading/loaders.ts`) opens every artifact and file here.
 * - A menu about an artifact is `ArtifactMenu`, and its dialogs stand at the root of the page, so they outlive the row
 *   with the menu.
 * - Draw a thumbnail of a page only as a compact `ArtifactFrame` with a slot of `useLiveThumbnailSlot`: each one is a
 *   running page, and it must never get the keyboard (`guardFocus`).
 * - The store empties its `artifacts` after each reconnect, because views prefer those records to what they load; load
 *   an artifact with `useArtifact`.
 */

import { useState } from 'react';
import { useAppStore } from '../../../client/store.ts';
import { lazyView } from '../../../shell/lazy-view.tsx';
import { OverlayBoundary } from '../../../shell/view-boundary.tsx';

const PanelSheet = lazyView(async () => (await import('./panel-sheet.tsx')).PanelSheet);

/** Mounted once in the page. Shows the `viewer` of the store in a panel, whose code is loaded when it first opens. */
export function ArtifactPanelHost() {
  const isOpen = useAppStore(({ viewer }) => viewer !== null);
  const [isUsed, setIsUsed] = useState(false);
  if (isOpen && !isUsed) setIsUsed(true);
  return (
    isUsed && (
      <OverlayBoundary>
        <PanelSheet />
      </OverlayBoundary>
    )
  );
}
