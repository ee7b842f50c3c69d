/**
 * A note in the base folder about the update that is running. It stays behind when a power cut ends the update, so that
 * the next `norvd update` does not take the unconfirmed version for the installed one.
 */
import { existsSync, readFileSync, rmSync } from 'node:fs';
import { join } from 'node:path';
import { fields, parseJson, textOf } from '@norv/shared/json';
import { replaceText } from '../places.ts';

interface Unfinished {
  from: string;
  to: string;
}

const fileIn = (base: string) => join(base, '.update.json');

export function noteUpdate(base: string, { from, to }: Unfinished): void {
  replaceText(fileIn(base), JSON.stringify({ from, to }));
}

/** Call when the new version runs, or everything was put back. */
export function forgetUpdate(base: string): void {
  rmSync(fileIn(base), { force: true });
}

export function unfinishedUpdate(base: string): Unfinished | null {
  if (!existsSync(fileIn(base))) return null;
  const { from, to } = fields(parseJson(readFileSync(fileIn(base), 'utf8')));
  return { from: textOf(from), to: textOf(to) };
}
