/**
 * Writes the generated pages of the manual into `docs`: `npm run docs`.
 *
 * Keep in mind:
 * - The pages of `help/` and `reference/` are made from `ERROR_CODES`, `INSTALLER_OPTIONS`, `COMMANDS` and
 *   `variables.ts`.
 * - `manual.test.ts` fails when these pages are out of date, when a link into the manual has no page, when a page names
 *   a command that `norvd` lacks, and when a `NORV_…` variable is not explained. It also asks the questions of
 *   `questions.ts`.
 * - When the search finds the wrong page, change the pages' headings and not the formula: the search knows no synonyms,
 *   and headings count most.
 */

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
