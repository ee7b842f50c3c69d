import { useState } from 'react';
import { useAppStore } from '../../../client/store.ts';
import { lazyView } from '../../../shell/lazy-view.tsx';
import { OverlayBoundary } from '../../../shell/view-boundary.tsx';

const PanelSheet = lazyView(async () => (await import('./panel-sheet.tsx')).PanelSheet);

/** Stands once in the page and shows the `viewer` of the store. The panel is loaded when it first opens. */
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
