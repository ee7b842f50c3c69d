import { useState } from 'react';
import { lazyView } from '../../../shell/lazy-view.tsx';
import { OverlayBoundary } from '../../../shell/view-boundary.tsx';
import { useArtifactDialog } from './open-dialog.ts';

const ArtifactDialogs = lazyView(async () => (await import('./artifact-dialogs.tsx')).ArtifactDialogs);

/** Mounted once in the page. Shows the dialog that an artifact's menu has opened. */
export function ArtifactDialogHost() {
  const isOpen = useArtifactDialog() !== null;
  const [isUsed, setIsUsed] = useState(false);
  if (isOpen && !isUsed) setIsUsed(true);
  return (
    isUsed && (
      <OverlayBoundary>
        <ArtifactDialogs />
      </OverlayBoundary>
    )
  );
}
