/** A home folder and a released folder for tests of the device's side. */

import { mkdirSync, mkdtempSync, realpathSync, rmSync, writeFileSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { dirname, join } from 'node:path';
import { addRoot } from './roots.ts';

export interface DeviceFolders {
  /** The folder that contains all others. */
  top: string;
  home: string;
  /** A released folder. */
  code: string;
  rootsFile: string;
  remove(): void;
}

export function deviceFolders(): DeviceFolders {
  const top = realpathSync(mkdtempSync(join(tmpdir(), 'norv-device-')));
  const home = join(top, 'home');
  const code = join(home, 'code');
  mkdirSync(code, { recursive: true });
  const rootsFile = join(top, 'node', 'roots.json');
  addRoot(rootsFile, code);
  return { top, home, code, rootsFile, remove: () => rmSync(top, { recursive: true, force: true }) };
}

/** Writes files by relative path, and creates their folders. */
export function writeFiles(folder: string, files: Record<string, string>): void {
  for (const [path, content] of Object.entries(files)) {
    mkdirSync(dirname(join(folder, path)), { recursive: true });
    writeFileSync(join(folder, path), content);
  }
}
