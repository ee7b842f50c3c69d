/** Reads the documentation's pages and splits them at their headings. */

import { readdir, readFile } from 'node:fs/promises';
import { basename, dirname, join, relative, sep } from 'node:path';
import { trimTrailing } from '@norv/shared/text';

export interface DocSection {
  /** The page's path with the documentation folder's name in front, such as `docs/guides/backup.mdx`. */
  file: string;
  /** The page's title, followed by " › " and the section's heading except in the opening section. */
  heading: string;
  /** Markdown. */
  text: string;
}

/** All sections of all pages in reading order, or null when there is no such folder. Skips pages that can't be read. */
export async function docSections(folder: string): Promise<DocSection[] | null> {
  const files = await pagesIn(folder);
  if (!files) return null;
  const sections = await Promise.all(
    files.map(async (path) => {
      const source = await readFile(path, 'utf8').catch(() => null);
      const file = relative(dirname(folder), path).replaceAll(sep, '/');
      return source === null ? [] : splitPage(file, source);
    }),
  );
  return sections.flat();
}

/** The pages below a folder, in the order of their names' code units, or null when the folder can't be read. */
async function pagesIn(folder: string): Promise<string[] | null> {
  const entries = await readdir(folder, { withFileTypes: true }).catch(() => null);
  if (!entries) return null;
  entries.sort((a, b) => (a.name < b.name ? -1 : 1));
  const found = await Promise.all(
    entries.map(async (entry) => {
      const path = join(folder, entry.name);
      if (entry.isDirectory()) return (await pagesIn(path)) ?? [];
      return /\.mdx?$/.test(entry.name) ? [path] : [];
    }),
  );
  return found.flat();
}

function splitPage(file: string, source: string): DocSection[] {
  const page = parsePage(source);
  const pageTitle = page.title || basename(file).replace(/\.mdx?$/, '');
  const sections: DocSection[] = [];
  let heading = '';
  let lines = page.description ? [page.description, ''] : [];
  const close = () => {
    const text = lines
      .join('\n')
      .replace(/\n{3,}/g, '\n\n')
      .trim();
    if (text || heading)
      sections.push({ file, heading: heading ? `${pageTitle} › ${heading}` : pageTitle, text });
  };

  let isCode = false;
  for (const line of page.lines) {
    const isFence = /^\s*(```|~~~)/.test(line);
    if (isFence) isCode = !isCode;
    const next = isCode || isFence ? '' : headingOf(line);
    if (next) {
      close();
      heading = next;
      lines = [];
    } else lines.push(line);
  }
  close();
  return sections;
}

/** The page's title, description and lines, without front matter, comments and imports. */
function parsePage(source: string): { title: string; description: string; lines: string[] } {
  let body = source.replaceAll('\r\n', '\n');
  const frontMatter = /^---\n([\s\S]*?\n)??---(\n|$)/.exec(body);
  if (frontMatter) body = body.slice(frontMatter[0].length);
  body = body.replace(/\{\/\*[\s\S]*?\*\/\}/g, '');
  const lines = body.split('\n').map((line) => (/^(import|export)\s/.test(line) ? '' : line));

  const fields = frontMatter?.[1]?.split('\n') ?? [];
  let title = fieldOf(fields, 'title');
  if (!title) {
    const first = lines.findIndex((line) => line.trim());
    const found = /^\s*# +(.+)$/.exec(lines[first] ?? '')?.[1];
    if (found) {
      title = found.trim();
      lines.splice(first, 1);
    }
  }
  return { title, description: fieldOf(fields, 'description'), lines };
}

function fieldOf(fields: readonly string[], name: string): string {
  const line = fields.find((field) => field.startsWith(`${name}:`)) ?? '';
  return line
    .slice(name.length + 1)
    .trim()
    .replace(/^["']/, '')
    .replace(/["']$/, '');
}

function headingOf(line: string): string {
  const text = /^#{1,4}\s+(\S.*)$/.exec(line)?.[1] ?? '';
  return trimTrailing(text, '# \t');
}
