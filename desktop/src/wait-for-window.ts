import { hasOrigin } from './channels/guards.ts';
import type { AppWindow } from './platform/index.ts';
import type { Shell } from './shell.ts';

/** Resolves once the window shows the interface or the start page, and at the latest after the time limit. */
export function waitForNorv(shell: Shell, window: AppWindow, limitMs = 30_000): Promise<AppWindow> {
  const { page } = window;
  const isLoaded = () =>
    !page.isLoading() &&
    (hasOrigin(page.address(), shell.targetOrigin) || page.address().startsWith('file:'));
  return new Promise((resolve) => {
    const finish = () => {
      clearTimeout(timer);
      unsubscribe();
      resolve(window);
    };
    const timer = setTimeout(finish, limitMs);
    const unsubscribe = page.onLoaded(() => isLoaded() && finish());
    if (isLoaded()) finish();
  });
}
