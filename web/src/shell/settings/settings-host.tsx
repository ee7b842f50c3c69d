import { useState } from 'react';
import { lazyView } from '../lazy-view.tsx';
import { closeSettings, isSettingsOpen, openSettings, useSettingsOpen } from '../settings-page.ts';
import { OverlayBoundary } from '../view-boundary.tsx';

const SettingsDialog = lazyView(async () => (await import('./settings-dialog.tsx')).SettingsDialog);

/** Stands once in the page; the dialog itself is loaded when it is first opened. */
export function SettingsHost() {
  const open = useSettingsOpen();
  const [used, setUsed] = useState(false);
  if (open && !used) setUsed(true);
  return (
    used && (
      <OverlayBoundary>
        <SettingsDialog />
      </OverlayBoundary>
    )
  );
}

/** For the shortcut. */
export function toggleSettings(): void {
  if (isSettingsOpen()) closeSettings();
  else openSettings();
}
