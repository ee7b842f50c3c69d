/**
 * A note in the base folder about the update that is running. It stays behind when a power cut ends the update, so that
 * the next `norvd update` does not take the unconfirmed version for the installed one.
 */
import { existsSync, readFileSync, rmSync } from 'node:fs';
import { join } from 'node:path';
import { fields, parseJson, textOf } from '@norv/shared/json';
import { VERSION } from '@norv/shared/version';
import { readEnv } from '#services/installation/env-file.ts';
import type { Installation } from '#services/installation/record.ts';
import { replaceText } from '../places.ts';
import { activePackage } from './packages.ts';

interface Unfinished {
  from: string;
  to: string;
}

const fileIn = (base: string) => join(base, '.update.json');

export function noteUpdate(base: string, { from, to }: Unfinished): void {
  replaceText(fileIn(base), JSON.stringify({ from, to }));
}

/** The lock that a running update holds. */
export function updateLock(base: string): string {
  return join(base, '.update.lock');
}

/** Call when the new version runs, or everything was put back. */
export function forgetUpdate(base: string): void {
  rmSync(fileIn(base), { force: true });
}

/** Returns null if the installer has installed another version since that update. */
export function unfinishedUpdate({ base, configFile }: Installation): Unfinished | null {
  if (!existsSync(fileIn(base))) return null;
  const note = fields(parseJson(readFileSync(fileIn(base), 'utf8')));
  const [from, to] = [textOf(note.from), textOf(note.to)];
  // With `--package-only`, the installer changes only the active package and not the settings.
  const active = activePackage(base)?.match(/^package-(.+)$/)?.[1];
  const installed = [readEnv(configFile).NORV_VERSION || VERSION, active ?? to];
  return installed.every((version) => [from, to].includes(version)) ? { from, to } : null;
}
