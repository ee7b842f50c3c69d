import { sharedValue, useSharedValue } from '../../client/shared-value.ts';
import { readStorage, writeStorage } from '../../client/storage.ts';

/** The theme that the person chose; `system` follows the device. */
export type Theme = 'light' | 'dark' | 'system';

interface ThemeState {
  theme: Theme;
  /** The theme that is shown. */
  resolved: 'light' | 'dark';
}

const KEY = 'norv.theme';
const system = typeof matchMedia === 'function' ? matchMedia('(prefers-color-scheme: dark)') : null;
const state = sharedValue<ThemeState>(resolve(readTheme()));

export function useTheme(): ThemeState {
  return useSharedValue(state);
}

export function setTheme(theme: Theme): void {
  writeStorage(KEY, theme);
  update(theme);
}

/**
 * Applies the theme to the page. The inline script of the page has already done so before the first frame; this
 * function keeps the theme up to date.
 */
export function applyTheme(): void {
  const { classList } = document.documentElement;
  const dark = state.get().resolved === 'dark';
  if (classList.contains('dark') === dark) return;
  classList.add('theme-changes');
  classList.toggle('dark', dark);
  requestAnimationFrame(() => requestAnimationFrame(() => classList.remove('theme-changes')));
}

if (system) {
  system.addEventListener('change', () => update(state.get().theme));
  // The theme was changed in another tab.
  addEventListener('storage', ({ key }) => {
    if (key === KEY || key === null) update(readTheme());
  });
}

function readTheme(): Theme {
  const stored = readStorage(KEY);
  return stored === 'light' || stored === 'dark' ? stored : 'system';
}

function resolve(theme: Theme): ThemeState {
  return { theme, resolved: theme === 'system' ? (system?.matches ? 'dark' : 'light') : theme };
}

function update(theme: Theme): void {
  state.set(resolve(theme));
  applyTheme();
}
