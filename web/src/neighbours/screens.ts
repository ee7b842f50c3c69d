import type { Section } from '../client/router.ts';
import type { SettingsPage } from '../shell/settings-page.ts';

export type Target = Section | `settings/${SettingsPage}`;

/**
 * Screens that are still to be built. Whoever builds one takes out its line; the last one deletes this file.
 */
const MISSING: ReadonlySet<Target> = new Set<Target>(['settings/quick-call']);

/**
 * Whether a section or a settings page has its screen yet. What isn't there is left out of menus and lists.
 */
export function isThere(target: Target): boolean {
  return !MISSING.has(target);
}
