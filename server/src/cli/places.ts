/** Paths of an installation outside its base folder, and functions for replacing its files. */
import { accessSync, constants, existsSync, renameSync, rmSync, symlinkSync } from 'node:fs';
import { dirname, join } from 'node:path';
import { replaceFile } from '#base/files/durable-file.ts';
import { thisMachine } from '#services/installation/machine.ts';
import type { InstallKind } from '#services/installation/record.ts';

export const SYSTEMD_DIR = '/etc/systemd/system';

/** The path of the `norvd` command in the search path. It is a link into the active release package. */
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

/** Replaces a file that everybody may read. The replacement is atomic, even in a power cut. */
export function replaceText(file: string, text: string): void {
  replaceFile(file, `${file}.${process.pid}.tmp`, text, { mode: 0o644 });
}

/** Replaces a link atomically, so that it always has a valid target. */
export function replaceLink(link: string, target: string): void {
  const unfinished = join(dirname(link), `.package-${process.pid}`);
  rmSync(unfinished, { force: true });
  symlinkSync(target, unfinished);
  renameSync(unfinished, link);
}
