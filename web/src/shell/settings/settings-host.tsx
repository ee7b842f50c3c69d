import { NewcomerDialogs } from '../../settings/newcomer-dialogs.tsx';
import { lazyView } from '../lazy-view.tsx';
import { OpenedOnce } from '../opened-once.tsx';
import { closeSettings, isSettingsOpen, openSettings, useSettingsOpen } from '../settings-page.ts';

const SettingsDialog = lazyView(async () => (await import('./settings-dialog.tsx')).SettingsDialog);

/** The settings and their related dialogs. Mounted once in the page. */
export function SettingsHost() {
  return (
    <>
      <OpenedOnce open={useSettingsOpen()}>
        <SettingsDialog />
      </OpenedOnce>
      <NewcomerDialogs />
    </>
  );
}

/** Opens or closes the settings, for the keyboard shortcut. */
export function toggleSettings(): void {
  if (isSettingsOpen()) closeSettings();
  else openSettings();
}
