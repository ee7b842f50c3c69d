/** Reads a skill's folder from disk. Symbolic links are skipped, so nothing outside the folder is ever read. */

import { lstatSync, opendirSync, readFileSync } from 'node:fs';
import { join, posix } from 'node:path';
import type { SkillFile } from '@norv/shared/records/skills';
import { HttpError } from '#base/http-error.ts';
import { MAX_BYTES, MAX_FILES, SKILL_MD, tooLarge, tooManyFiles } from '../format.ts';

/** Names that are neither read nor searched. */
export const SKIPPED: ReadonlySet<string> = new Set([
  '.git',
  'node_modules',
  '.DS_Store',
  '__pycache__',
  '.venv',
]);

/** The most entries that a skill's folder may have, counting folders and what is skipped. */
const MAX_ENTRIES = 10_000;

/** A file of a skill whose content has not been read. */
export interface ScannedFile {
  /** Relative to the skill's folder, with `/` separators. */
  path: string;
  executable: boolean;
}

/** Lists the files of a skill's folder. Throws `HttpError` if there are too many, too large ones, or no `SKILL.md`. */
export function scanFolder(folder: string): ScannedFile[] {
  const files: ScannedFile[] = [];
  let totalBytes = 0;
  let entryCount = 0;

  const scan = (parent: string): void => {
    const entries: { name: string; isFolder: boolean }[] = [];
    const directory = opendirSync(join(folder, parent));
    try {
      for (let entry = directory.readSync(); entry; entry = directory.readSync()) {
        if (++entryCount > MAX_ENTRIES) throw tooManyFiles();
        const isFolder = entry.isDirectory();
        if (!SKIPPED.has(entry.name) && (isFolder || entry.isFile()))
          entries.push({ name: entry.name, isFolder });
      }
    } finally {
      directory.closeSync();
    }
    entries.sort((a, b) => a.name.localeCompare(b.name));
    for (const { name, isFolder } of entries) {
      const path = posix.join(parent, name);
      if (isFolder) {
        scan(path);
        continue;
      }
      if (files.length >= MAX_FILES) throw tooManyFiles();
      const { size, mode } = lstatSync(join(folder, path));
      totalBytes += size;
      if (totalBytes > MAX_BYTES) throw tooLarge();
      files.push({ path, executable: (mode & 0o111) !== 0 });
    }
  };
  scan('');

  if (!files.some(({ path }) => path === SKILL_MD)) throw new HttpError(400, 'Im Ordner fehlt SKILL.md.');
  return files;
}

/** The folder's complete file set. Throws like `scanFolder`. */
export function readFolder(folder: string): SkillFile[] {
  return scanFolder(folder).map(({ path, executable }) => {
    const bytes = readFileSync(join(folder, path));
    const text = decodeText(bytes);
    return {
      path,
      content: text ?? bytes.toString('base64'),
      encoding: text === null ? 'base64' : 'utf8',
      ...(executable && { executable }),
    };
  });
}

/** The bytes as text, or null if they are not UTF-8 text. */
export function decodeText(bytes: Buffer): string | null {
  if (bytes.includes(0)) return null;
  const text = bytes.toString('utf8');
  return Buffer.from(text).equals(bytes) ? text : null;
}
