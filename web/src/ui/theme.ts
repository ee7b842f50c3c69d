import { sharedValue, useSharedValue } from './shared-value.ts';
import { readStorage, writeStorage } from './storage.ts';

/** What the person chose; `system` follows the device. */
export type Theme = 'light' | 'dark' | 'system';

interface ThemeState {
  theme: Theme;
  /** Which of the two is on the screen. */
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

/** Puts the theme on the page. The page's own script has done so before the first frame; this keeps it current. */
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
  // Another tab has changed it.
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
