import { push } from '../channels/index.ts';
import type { Page } from '../platform/index.ts';
import type { Shell } from '../shell.ts';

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

/** How questions name this computer. */
export function thisDevice(shell: Shell): string {
  return shell.platform.name === 'win32' ? 'diesem PC' : 'diesem Mac';
}

/** What a command of the tool complained about last, without its mark and without the link to the help. */
export function lastLine(text: string): string {
  const lines = text.split('\n').map((line) => line.trim());
  const last = lines.findLast((line) => line && !line.startsWith('Hilfe: ')) ?? '';
  return last.replace(/^[✗!] /, '');
}
