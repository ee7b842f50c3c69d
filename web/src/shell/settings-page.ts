import { sharedValue, useSharedValue } from '../client/shared-value.ts';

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
let isLocked = false;

/** Opens the settings at a page, or switches to it. Ignored while the settings are locked. */
export function openSettings(at: SettingsPage = 'general'): void {
  if (!isLocked) page.set(at);
}

export function closeSettings(): void {
  if (!isLocked) page.set(null);
}

/**
 * Locks the settings at their current page while a dialog in them must stay open, for example during a reset.
 * Shortcuts and the command palette are then ignored.
 */
export function lockSettings(on: boolean): void {
  isLocked = on;
}

export function isSettingsOpen(): boolean {
  return page.get() !== null;
}

export function useSettingsOpen(): boolean {
  return useSettingsPage() !== null;
}

/** The open page, for the settings dialog. Null while it is closed. */
export function useSettingsPage(): SettingsPage | null {
  return useSharedValue(page);
}
