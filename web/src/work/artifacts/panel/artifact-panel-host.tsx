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
