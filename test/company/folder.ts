/*
 * Creates the company's folders as soon as it is imported, so that modules such as `clock.ts` and
 * `model.ts` can write there while they load.
 */
import { mkdirSync, writeFileSync } from 'node:fs';
import { join } from 'node:path';

const [folder = ''] = process.argv.slice(2);

/** Returns a path in the company's folder. */
export const inFolder = (...names: string[]) => join(folder, ...names);

for (const name of ['data', 'home', 'turns', 'sessions', 'laptops', 'world'])
  mkdirSync(inFolder(name), { recursive: true });

export function writeJson(file: string, value: unknown): void {
  writeFileSync(inFolder(file), JSON.stringify(value, null, 1));
}
