/*
 * Shows the current shortcut of the quick call in a settings row, with a button that opens the
 * page where it can be changed. The part that draws the keys is exported, so that the shortcut
 * setting displays them the same way.
 */
import type { QuickCallSettings } from '@norv/shared/installation/desktop-bridge';
import { openSettings } from '../../shell/settings-page.ts';
import { Button } from '../../ui/controls/button.tsx';
import { Kbd } from '../../ui/display/kbd.tsx';
import { SettingsRow } from '../../widgets/records/settings.tsx';
import { shortcutLabel } from './shortcut.ts';
import { useQuickCallSettings } from './use-settings.ts';

/** The row with the quick call's shortcut, for the general settings. */
export function QuickCallRow() {
  // Without settings the whole row is left out, so there is no empty label.
  const { settings } = useQuickCallSettings();
  return (
    settings && (
      <SettingsRow label="Zuruf (aus jeder App)">
        <span className="flex flex-wrap items-center justify-end gap-x-3 gap-y-1">
          <ShortcutKeys settings={settings} />
          <Button size="sm" onClick={() => openSettings('quick-call')}>
            Ändern
          </Button>
        </span>
      </SettingsRow>
    )
  );
}

/** Shows the shortcut, and whether another program already uses it. */
export function ShortcutKeys({
  settings: { shortcut, platform, shortcutActive },
}: {
  settings: QuickCallSettings;
}) {
  // Built for the given platform and used twice, as text for screen readers and as the drawn keys,
  // so both say the same.
  const label = shortcutLabel(shortcut, platform);
  return (
    <span className="flex flex-wrap items-center justify-end gap-x-2">
      <span className="sr-only">{label}</span>
      <Kbd>{label}</Kbd>
      {!shortcutActive && <span className="text-waiting">belegt</span>}
    </span>
  );
}
