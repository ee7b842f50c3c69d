/*
 * Lets the person record a new shortcut or accept a suggested one. While recording, a listener on
 * the window takes each key press before the rest of the page, until a usable shortcut or Escape
 * ends it. The new shortcut goes to update, and what is displayed still comes from the settings.
 */
import { useEffect, useEffectEvent, useState } from 'react';
import { Button } from '../../ui/controls/button.tsx';
import { Kbd } from '../../ui/display/kbd.tsx';
import { SettingsGroup, SettingsList, SettingsRow } from '../../widgets/records/settings.tsx';
import { ShortcutKeys } from './quick-call-row.tsx';
import type { QuickCallGroupProps } from './quick-call-settings.tsx';
import { shortcutFromKey, shortcutLabel } from './shortcut.ts';

/** Setting for the shortcut. The person changes it by pressing the new one. */
export function ShortcutGroup({ settings, update }: QuickCallGroupProps) {
  const [isCapturing, setCapturing] = useState(false);
  const { shortcutActive, suggestion, platform } = settings;
  // Null if there is nothing to offer, including a suggestion that is already the current
  // shortcut. This also hides the note while the shortcut works.
  const otherShortcut = suggestion && suggestion !== settings.shortcut ? suggestion : null;

  // An effect event sees the latest settings and update, so the listener needn't be registered
  // again when they change.
  const capture = useEffectEvent((event: KeyboardEvent) => {
    // Applies to every key while recording, so that a combination doesn't also trigger something
    // in the page or the browser.
    event.preventDefault();
    event.stopPropagation();
    // Escape is taken out first, as it means cancel and can't become a shortcut.
    const shortcut = event.key === 'Escape' ? null : shortcutFromKey(event, platform === 'darwin');
    // An unusable press, such as Control alone, gives null and recording goes on. That lets
    // someone hold Control, then Alt, and finish with Space.
    if (shortcut || event.key === 'Escape') setCapturing(false);
    if (shortcut) void update({ shortcut });
  });
  useEffect(() => {
    if (!isCapturing) return;
    const listener = (event: KeyboardEvent) => capture(event);
    // In the capture phase, because the settings dialog would close on Escape.
    window.addEventListener('keydown', listener, { capture: true });
    // Removal works only with the same function and the same capture flag as in the registration.
    return () => window.removeEventListener('keydown', listener, { capture: true });
  }, [isCapturing]);

  return (
    <SettingsGroup
      title="Tastenkürzel"
      description="Holt den Agenten in die Bildschirmecke, egal welche App vorn ist. Nochmal drücken schließt."
    >
      <SettingsList>
        <SettingsRow label="Zuruf öffnen">
          <span className="flex flex-wrap items-center justify-end gap-x-3 gap-y-1">
            {isCapturing ? (
              <span role="status" className="truncate text-text-3">
                Kürzel drücken … (esc bricht ab)
              </span>
            ) : (
              <ShortcutKeys settings={settings} />
            )}
            <Button size="sm" onClick={() => setCapturing(!isCapturing)}>
              {isCapturing ? 'Abbrechen' : 'Ändern'}
            </Button>
          </span>
        </SettingsRow>
      </SettingsList>
      {(!shortcutActive || otherShortcut) && (
        <p className="mt-2 flex flex-wrap items-center gap-2 text-label text-text-3">
          {shortcutActive
            ? 'Das gewünschte Kürzel war belegt.'
            : 'Das Kürzel ist gerade von einer anderen App belegt.'}
          {otherShortcut && (
            <Button size="xs" onClick={() => void update({ shortcut: otherShortcut })}>
              Stattdessen <span className="sr-only">{shortcutLabel(otherShortcut, platform)}</span>
              <Kbd>{shortcutLabel(otherShortcut, platform)}</Kbd>
            </Button>
          )}
        </p>
      )}
    </SettingsGroup>
  );
}
