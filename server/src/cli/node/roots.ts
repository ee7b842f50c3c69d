/** Manages the folders of this machine that a server can access. */
import { existsSync } from 'node:fs';
import { dirname, join } from 'node:path';
import { errorText } from '@norv/shared/errors';
import { thisMachine } from '#services/installation/machine.ts';
import { addRoot, removeRoot, storedRoots } from '#services/node/project-folders/roots.ts';
import { bold, CliError, info, ok, print } from '../output.ts';
import { nodeDir } from './pairing.ts';

export function rootsCommand(action: string | undefined, folder: string | undefined): void {
  if (action !== undefined && action !== 'add' && action !== 'remove') {
    throw new CliError('norvd node roots [add|remove <ordner>]');
  }
  // No action at all passes both checks and only prints the list at the end.
  if (action && !folder) throw new CliError(`norvd node roots ${action} <ordner>`);
  const files = rootsFiles();
  if (action === 'add' && folder) {
    ok(`Freigegeben: ${release(files, folder)}`);
  } else if (action === 'remove' && folder) {
    // `filter` calls `removeRoot` for every file instead of stopping at the first match, so the
    // folder disappears from all lists.
    const removed = files.filter((file) => removeRoot(file, folder));
    if (removed.length > 0) ok(`Freigabe entfernt: ${folder}`);
    else info(`War nicht freigegeben: ${folder}`);
  }

  // The files are read again after a change, so the list shows the new state. The set merges a
  // folder that several files contain.
  const released = [...new Set(files.flatMap(storedRoots))].sort();
  if (released.length === 0) {
    info('Noch keine Ordner freigegeben. Freigeben: norvd node roots add ~/Code');
    return;
  }
  print(bold('Freigegebene Ordner (der Server darf darin Projektordner prüfen und auflisten):'));
  for (const path of released) print(`  ${path}`);
}

function release(files: readonly string[], folder: string): string {
  try {
    // Adds the folder to every file, but reports only the first result, which belongs to this
    // node's own file.
    return files.map((file) => addRoot(file, folder))[0] ?? folder;
  } catch (error) {
    throw new CliError(errorText(error));
  }
}

/** The files that list the folders, including those of the desktop app's nodes in the data folders. */
function rootsFiles(): string[] {
  const own = join(nodeDir(), 'roots.json');
  // An explicitly chosen node folder stands alone; the data folders are then left out.
  if (process.env.NORV_NODE_DIR) return [own];
  const { home } = thisMachine();
  const dataDirs = [process.env.NORV_DATA_DIR, join(home, '.norv'), join(home, '.norv-dev')];
  const others = dataDirs.flatMap((folder) => (folder ? join(folder, 'node/roots.json') : []));
  // Checks for the `node` folder, not for `roots.json`, so a list that doesn't exist yet is
  // included. The set drops duplicates, for example when `NORV_DATA_DIR` is `~/.norv` itself.
  return [...new Set([own, ...others.filter((file) => existsSync(dirname(file)))])];
}
