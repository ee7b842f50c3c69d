import { useId, useState } from 'react';
import { closeViewer } from '../../../client/loading/loaders.ts';
import { useAppStore, type Viewer } from '../../../client/store.ts';
import { cx } from '../../../ui/cx.ts';
import { Sheet } from '../../../ui/layers/sheet.tsx';
import { toast } from '../../../ui/layers/toast.tsx';
import { hasUnsavedInput } from '../../live/use-bridge.ts';
import { ArtifactPanel } from './artifact-panel.tsx';
import { FilePanel } from './file-panel.tsx';
import type { PanelFrame } from './panel-header.tsx';

/** The panel at the side of the page, open while the store has a `viewer`. */
export function PanelSheet() {
  const viewer = useAppStore((state) => state.viewer);
  // Keep the last content while the panel slides out.
  const [shown, setShown] = useState(viewer);
  if (viewer && viewer !== shown) setShown(viewer);
  // Reset the width when the panel closes.
  const [wideKey, setWideKey] = useState<string | null>(null);
  if (!viewer && wideKey !== null) setWideKey(null);

  const key = shown && panelKey(shown);
  const isWide = key !== null && wideKey === key;
  const headingId = useId();
  const frame: PanelFrame = { headingId, isWide, toggleWide: () => setWideKey(isWide ? null : key) };
  return (
    <Sheet
      bare
      open={viewer !== null}
      onOpenChange={(open) => open || closeUnlessUnsaved()}
      title={shown?.type === 'file' ? 'Datei' : 'Artefakt'}
      describedBy={headingId}
      className={cx('max-md:w-full', isWide ? 'w-full' : 'w-[min(1000px,72vw)]')}
    >
      {shown?.type === 'file' && <FilePanel key={key} file={shown} frame={frame} />}
      {shown?.type === 'artifact' && <ArtifactPanel key={key} descriptor={shown} frame={frame} />}
    </Sheet>
  );
}

/**
 * Closes the panel after Escape or a click beside it, unless something typed in the page would be lost. The sheet
 * itself protects only text outside of frames.
 */
function closeUnlessUnsaved(): void {
  if (hasUnsavedInput())
    toast('Hier könnten Eingaben verloren gehen. Speichere sie zuerst, oder schließ mit ×.');
  else closeViewer();
}

/**
 * The key of the panel's component. Another item mounts a new panel, and another version of the same artifact
 * doesn't.
 */
function panelKey(viewer: Viewer): string {
  return viewer.type === 'artifact' ? viewer.id : viewer.url;
}
