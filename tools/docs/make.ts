/** Writes the generated pages of the manual into `docs`: `npm run docs`. */

import { mkdirSync, readdirSync, rmSync, writeFileSync } from 'node:fs';
import { dirname, join } from 'node:path';
import { generatedPages } from './pages.ts';

const DOCS = join(import.meta.dirname, '../../docs');

const pages = generatedPages();
for (const [path, text] of pages) {
  const file = join(DOCS, path);
  mkdirSync(dirname(file), { recursive: true });
  writeFileSync(file, text);
}
// These two folders hold generated pages alone, so another one belongs to a row that is gone.
for (const folder of ['help', 'reference']) {
  for (const name of readdirSync(join(DOCS, folder))) {
    if (!pages.has(`${folder}/${name}`)) rmSync(join(DOCS, folder, name));
  }
}
console.log(`${pages.size} files in ${DOCS}`);
