/*
 * Runs through the `.mdx` files that `docSections` reports under `docs`. The part below a page's
 * front matter has to compile as MDX, and the YAML title and description have to equal the heading
 * and first text line of the file's first section.
 */
import { readFileSync } from 'node:fs';
import { join } from 'node:path';
import { expect, test } from 'vitest';
import { parse } from 'yaml';
import { docSections } from '../../server/src/services/help/sections.ts';

/** Imported without its types, which would add nodes to the Markdown types that the daemon's code checks for completeness. */
const MDX: string = '@mdx-js/mdx';
const ROOT = join(import.meta.dirname, '../..');

test('every page of the manual compiles as MDX, and YAML reads its front matter as the search does', async () => {
  const { compile } = await import(MDX);
  const sections = (await docSections(join(ROOT, 'docs'))) ?? [];
  const pages = new Set(sections.map(({ file }) => file).filter((file) => file.endsWith('.mdx')));
  // With no sections found the loop below would check nothing and pass.
  expect(pages.size).toBeGreaterThan(20);
  for (const page of pages) {
    // A page without front matter leaves `head` empty, so `parse` returns null and the
    // destructuring below fails the test.
    const [, head = '', body = ''] =
      /^---\n(.*?)\n---\n(.*)$/s.exec(readFileSync(join(ROOT, page), 'utf8')) ?? [];
    await compile(body).catch((error: unknown) => {
      throw new Error(`${page}: ${error}`);
    });
    const opening = sections.find(({ file }) => file === page);
    const { title, description } = parse(head);
    expect([opening?.heading, opening?.text.split('\n')[0]]).toEqual([title, description]);
  }
});
