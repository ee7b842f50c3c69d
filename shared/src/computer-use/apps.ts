/**
 * Checks app names against the fixed lists. Like macOS, they ignore case and treat composed and decomposed umlauts as
 * equal.
 */

import {
  BLOCKED_APP_NAMES,
  EXPLICIT_ONLY_APP_NAMES,
  MESSAGING_BUNDLES,
  MESSAGING_WEB_APP_PREFIXES,
  MESSAGING_WORDS,
  SCRIPTING_APP_BUNDLES,
  SCRIPTING_APP_PREFIXES,
  SCRIPTING_APP_WORDS,
  TERMINAL_APP_NAMES,
} from './app-lists.ts';

/** The entry of an app list that means every app that is neither blocked nor has to be listed by name. */
export const ALL_APPS = '*';

/**
 * Longer names are not normalised, because that takes quadratic time on a long run of combining marks. No app has such
 * a name.
 */
export const MAX_NAME_LENGTH = 1000;

const BLOCKED = new Set(BLOCKED_APP_NAMES.map(comparable));
const EXPLICIT_ONLY = new Set(EXPLICIT_ONLY_APP_NAMES.map(comparable));
const TERMINALS = new Set(TERMINAL_APP_NAMES.map(comparable));

export function isBlockedApp(name: string): boolean {
  return BLOCKED.has(comparable(name.trim()));
}

export function isTerminalApp(name: string): boolean {
  return TERMINALS.has(comparable(name));
}

/** Whether an agent with this app list may operate the app. */
export function appAllowed(app: string, list: readonly string[]): boolean {
  if (isBlockedApp(app)) return false;
  const name = comparable(app.trim());
  if (list.some((entry) => comparable(entry) === name)) return true;
  return list.includes(ALL_APPS) && !EXPLICIT_ONLY.has(name);
}

/** Whether a bundle id belongs to a chat or mail app, where a single key may send something. */
export const isMessagingBundle = bundleMatcher(
  MESSAGING_BUNDLES,
  MESSAGING_WEB_APP_PREFIXES,
  MESSAGING_WORDS,
);

/** Whether a bundle id belongs to an app that runs scripts of its own. */
export const isScriptingBundle = bundleMatcher(
  SCRIPTING_APP_BUNDLES,
  SCRIPTING_APP_PREFIXES,
  SCRIPTING_APP_WORDS,
);

function bundleMatcher(bundles: readonly string[], prefixes: readonly string[], words: readonly string[]) {
  const ids = new Set(bundles.map(comparable));
  const starts = prefixes.map(comparable);
  return (bundleId: string | null | undefined): boolean => {
    const id = comparable(bundleId ?? '');
    return (
      ids.has(id) || starts.some((start) => id.startsWith(start)) || words.some((word) => id.includes(word))
    );
  };
}

function comparable(text: string): string {
  return (text.length > MAX_NAME_LENGTH ? text : text.normalize('NFC')).toLowerCase();
}
