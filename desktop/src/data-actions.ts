import { push } from './channels/index.ts';
import type { Page } from './platform/index.ts';
import type { Shell } from './shell.ts';

/** Asks before a step that can't be undone. Only the main process can answer, so no page confirms by itself. */
export async function confirmNatively(
  shell: Shell,
  message: string,
  detail: string,
  button: string,
): Promise<void> {
  const answer = await shell.ask({
    kind: 'warning',
    message,
    detail,
    buttons: [button, 'Abbrechen'],
    defaultButton: 1,
    cancelButton: 1,
  });
  if (answer !== 0) throw new Error('Abgebrochen.');
}

/** Tells the page that started a data action how it goes. A notice stays visible, a progress line is replaced. */
export function reportTo(page: Page): { progress: (text: string) => void; notice: (text: string) => void } {
  return {
    progress: (text) => push(page, 'norv:data-progress', text),
    notice: (text) => push(page, 'norv:data-notice', text),
  };
}

export function handleShowInFolder(shell: Shell): void {
  shell.channels.handle('norv:show-in-folder', (_sender, path) => {
    if (typeof path !== 'string' || !shell.revealablePaths.has(path)) return false;
    shell.platform.system.showInFolder(path);
    return true;
  });
}
