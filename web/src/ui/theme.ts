import { useSyncExternalStore } from 'react';

/** What the person chose; `system` follows the device. */
export type Theme = 'light' | 'dark' | 'system';

const KEY = 'norv.theme';
const system = typeof matchMedia === 'function' ? matchMedia('(prefers-color-scheme: dark)') : null;
const listeners = new Set<() => void>();

let state = read();

/** The chosen theme, and which of the two is on the screen. */
export function useTheme(): { theme: Theme; resolved: 'light' | 'dark' } {
  return useSyncExternalStore(subscribe, () => state);
}

export function setTheme(theme: Theme): void {
  try {
    localStorage.setItem(KEY, theme);
  } catch {
    // Without storage the choice holds until the page is closed.
  }
  update(theme);
}

/** Puts the theme on the page. The page's own script has done so before the first frame; this keeps it current. */
export function applyTheme(): void {
  const { classList } = document.documentElement;
  const dark = state.resolved === 'dark';
  if (classList.contains('dark') === dark) return;
  classList.add('theme-changes');
  classList.toggle('dark', dark);
  requestAnimationFrame(() => requestAnimationFrame(() => classList.remove('theme-changes')));
}

if (system) {
  system.addEventListener('change', () => update(state.theme));
  // Another tab has changed it.
  addEventListener('storage', (event) => {
    if (event.key === KEY || event.key === null) update(read().theme);
  });
}

function read(): { theme: Theme; resolved: 'light' | 'dark' } {
  let stored: string | null = null;
  try {
    stored = localStorage.getItem(KEY);
  } catch {
    // As if nothing were stored.
  }
  return resolve(stored === 'light' || stored === 'dark' ? stored : 'system');
}

function resolve(theme: Theme): { theme: Theme; resolved: 'light' | 'dark' } {
  return { theme, resolved: theme === 'system' ? (system?.matches ? 'dark' : 'light') : theme };
}

function update(theme: Theme): void {
  state = resolve(theme);
  applyTheme();
  for (const listener of listeners) listener();
}

function subscribe(listener: () => void): () => void {
  listeners.add(listener);
  return () => listeners.delete(listener);
}
