import { existsSync } from 'node:fs';
import { homedir } from 'node:os';
import { join } from 'node:path';
import { addRoot } from '@norv/server/services/node/project-folders/roots';
import { errorText } from '@norv/shared/errors';
import { fields } from '@norv/shared/json';
import type { AppWindow, Page } from '../platform/index.ts';
import type { Shell } from '../shell.ts';

const MESSAGE_MAX = 200;

/**
 * Lets a page ask the person for a folder. While this Mac is lent to a server, choosing a folder also gives that
 * server access to it. Only a folder that the person chose in the dialog is ever released, and the page can't change
 * the text of the dialog.
 */
export function handleChooseFolder(shell: Shell, node: { isRunning(): boolean; folder: string }): void {
  shell.channels.handle('norv:choose-folder', async ({ page }, options) => {
    const { message, start } = fields(options);
    const releases = node.isRunning();
    const code = join(homedir(), 'Code');
    const folder = await shell.platform.dialogs.chooseFolder(windowOf(shell, page), {
      title: 'Ordner für das Projekt wählen',
      button: releases ? 'Freigeben und wählen' : 'Wählen',
      message: releases
        ? 'Der Norvd-Server darf diesen Ordner danach prüfen und auflisten. Am Mac legt Norvd nichts an, dein Git bleibt unberührt.'
        : typeof message === 'string'
          ? message.slice(0, MESSAGE_MAX)
          : 'Norvd legt dort nur .norv/PROJECT.md an — dein Git bleibt unberührt.',
      start: typeof start === 'string' ? start : existsSync(code) ? code : homedir(),
    });
    // Release the folder before answering, because the server checks its access right away.
    if (folder && releases && node.isRunning()) grantNodeRoot(join(node.folder, 'roots.json'), folder);
    return folder;
  });
}

function grantNodeRoot(rootsFile: string, folder: string): void {
  try {
    addRoot(rootsFile, folder);
  } catch (error) {
    console.warn(`[norv] Knoten-Freigabe: ${errorText(error)}`);
  }
}

/**
 * The window of the asking page. That window has the focus, unless the person has just left it; then use the main
 * window.
 */
function windowOf({ platform, mainWindow }: Shell, page: Page): AppWindow | null {
  const focused = platform.windows.focused();
  return focused?.page === page ? focused : mainWindow;
}
