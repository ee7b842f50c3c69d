import type { SettingsPage } from '../neighbours/screens.ts';
import { sharedValue, useSharedValue } from '../ui/shared-value.ts';

const page = sharedValue<SettingsPage | null>(null);

/** Opens the settings at a page, or switches to it. */
export function openSettings(at: SettingsPage = 'general'): void {
  page.set(at);
}

export function closeSettings(): void {
  page.set(null);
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
