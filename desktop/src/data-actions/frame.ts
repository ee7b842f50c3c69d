import { push } from '../channels/index.ts';
import type { Page } from '../platform/index.ts';
import type { Shell } from '../shell.ts';

/**
 * Asks the person in a native dialog before a step that can't be undone. Pages can't answer this dialog. Rejects
 * unless the person agrees.
 */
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

/**
 * Reports the progress of a data action to the page that started it. Notices stay visible, and each progress line
 * replaces the previous one.
 */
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

/** The name of this computer in questions. */
export function thisDevice(shell: Shell): string {
  return shell.platform.name === 'win32' ? 'diesem PC' : 'diesem Mac';
}

/** The last error line of the command line tool, without its prefix and without the link to the help. */
export function lastLine(text: string): string {
  const lines = text.split('\n').map((line) => line.trim());
  const last = lines.findLast((line) => line && !line.startsWith('Hilfe: ')) ?? '';
  return last.replace(/^[✗!] /, '');
}
