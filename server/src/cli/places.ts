/** Paths of an installation outside its base folder, and how its files are replaced. */
import { accessSync, constants, existsSync, renameSync, rmSync, symlinkSync, writeFileSync } from 'node:fs';
import { dirname, join } from 'node:path';
import { thisMachine } from '#services/installation/machine.ts';
import type { InstallKind } from '#services/installation/record.ts';

export const SYSTEMD_DIR = '/etc/systemd/system';

/** The command on the search path, a link into the active release package. */
export function commandFile(kind: InstallKind): string {
  return kind === 'mac' ? join(thisMachine().home, '.local/bin/norvd') : '/usr/local/bin/norvd';
}

/** Whether this process may write the file, or create it when it does not exist. */
export function isWritable(file: string): boolean {
  try {
    accessSync(existsSync(file) ? file : dirname(file), constants.W_OK);
    return true;
  } catch {
    return false;
  }
}

/** Others see the old text or the new one, also when this process is killed. */
export function replaceText(file: string, text: string): void {
  const unfinished = `${file}.${process.pid}.tmp`;
  writeFileSync(unfinished, text);
  renameSync(unfinished, file);
}

/** Points the link elsewhere in one step, so that it always leads somewhere. */
export function replaceLink(link: string, target: string): void {
  const unfinished = join(dirname(link), `.package-${process.pid}`);
  rmSync(unfinished, { force: true });
  symlinkSync(target, unfinished);
  renameSync(unfinished, link);
}
