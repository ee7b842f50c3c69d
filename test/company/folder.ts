import { existsSync, mkdirSync, readFileSync, writeFileSync } from 'node:fs';
import { join } from 'node:path';

/** The folder of this company, and the installation whose Norvd it uses. */
export const [folder = '', installation = ''] = process.argv.slice(2);

export const inFolder = (...names: string[]) => join(folder, ...names);

for (const name of ['data', 'home', 'turns', 'sessions', 'laptops', 'world'])
  mkdirSync(inFolder(name), { recursive: true });

export function readJson<T>(file: string, otherwise: T): T {
  return existsSync(inFolder(file)) ? JSON.parse(readFileSync(inFolder(file), 'utf8')) : otherwise;
}

export function writeJson(file: string, value: unknown): void {
  writeFileSync(inFolder(file), JSON.stringify(value, null, 1));
}
