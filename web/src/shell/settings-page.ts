import { sharedValue, useSharedValue } from '../ui/shared-value.ts';

/** The pages of the settings dialog. */
export type SettingsPage =
  | 'profile'
  | 'people'
  | 'general'
  | 'departments'
  | 'connection'
  | 'devices'
  | 'models'
  | 'speech'
  | 'voices'
  | 'quick-call'
  | 'memory'
  | 'costs'
  | 'approval-log'
  | 'rules'
  | 'security'
  | 'public-links';

const page = sharedValue<SettingsPage | null>(null);
let held = false;

/** Opens the settings at a page, or switches to it. Ignored while the settings are held open. */
export function openSettings(at: SettingsPage = 'general'): void {
  if (!held) page.set(at);
}

export function closeSettings(): void {
  if (!held) page.set(null);
}

/**
 * Keeps the settings open at their page while a dialog in them must not disappear, such as a reset that is running.
 * Shortcuts and the command palette then change nothing.
 */
export function holdSettings(on: boolean): void {
  held = on;
}

export function isSettingsOpen(): boolean {
  return page.get() !== null;
}

export function useSettingsOpen(): boolean {
  return useSettingsPage() !== null;
}

/** For the dialog itself: the page that it shows. */
export function useSettingsPage(): SettingsPage | null {
  return useSharedValue(page);
}
