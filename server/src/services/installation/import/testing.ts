import { createHash, randomBytes } from 'node:crypto';
import { lstatSync, mkdirSync, readdirSync, readFileSync, writeFileSync } from 'node:fs';
import { dirname, join } from 'node:path';
import { openDb } from '#db/open.ts';
import { Store } from '#db/store/index.ts';
import { metadataPart, type TarPart, writePackage } from '../package/testing.ts';

/** Writes files below a folder, by their paths. */
export function writeFiles(folder: string, files: Readonly<Record<string, string | Buffer>>): void {
  for (const [name, content] of Object.entries(files)) {
    mkdirSync(dirname(join(folder, name)), { recursive: true });
    writeFileSync(join(folder, name), content);
  }
}

/** The checksums of all files below a folder, by their paths, except in the top-level folders `without`. */
export function filesIn(folder: string, without: readonly string[] = []): Record<string, string> {
  const found: Record<string, string> = {};
  const visit = (path: string) => {
    for (const name of readdirSync(join(folder, path)).sort()) {
      const inside = join(path, name);
      if (without.includes(inside)) continue;
      if (lstatSync(join(folder, inside)).isDirectory()) visit(inside);
      else
        found[inside] = createHash('md5')
          .update(readFileSync(join(folder, inside)))
          .digest('hex');
    }
  };
  visit('');
  return found;
}

/** The content of a new database with a workspace. */
export function newDatabase(): Buffer {
  const store = new Store(openDb(':memory:'));
  store.bootstrap();
  const content = store.db.serialize();
  store.db.close();
  return content;
}

/** A package with these files, a database and the metadata. */
export function packageWith(file: string, files: Readonly<Record<string, string | Buffer>>): void {
  const parts = Object.entries(files).map(([name, content]): TarPart => ({ name, content }));
  writePackage(file, [...parts, metadataPart()]);
}

export function newMasterKey(): string {
  return `${randomBytes(32).toString('base64')}\n`;
}
