/*
 * Checks the manual in `docs` against the code it describes. The page names and the source texts
 * are read once, when the module loads, and the tests share them without changing them. Most tests
 * work the same way: they collect names from one side with a regular expression, drop those that
 * the other side knows, and expect an empty list, so that a failure prints the offenders. The
 * other tests compare the generated pages with the files on disk and try the manual's search, both
 * its section lengths and the ranks it gives to sample questions.
 */
import { readdirSync, readFileSync } from 'node:fs';
import { join, sep } from 'node:path';
import { expect, it } from 'vitest';
import { COMMANDS } from '../../server/src/cli/help.ts';
import { bestOf } from '../../server/src/services/help/index.ts';
import { searchDocs } from '../../server/src/services/help/score.ts';
import { docSections } from '../../server/src/services/help/sections.ts';
import { ERROR_CODES } from '../../server/src/services/installation/help-codes.ts';
import { INSTALLER_OPTIONS } from '../../server/src/services/installation/installer-options.ts';
import { LEGACY_NAMES } from '../../server/src/services/installation/legacy-env.ts';
import { generatedPages } from './pages.ts';
import { QUESTIONS } from './questions.ts';
import { INTERNAL, VARIABLES } from './variables.ts';

const ROOT = join(import.meta.dirname, '../..');
const DOCS = join(ROOT, 'docs');

/** The files below a folder, by their paths in it. */
function filesIn(folder: string): string[] {
  // The recursive listing also contains the folders themselves, so callers filter by file ending.
  // Separators become `/`, because the paths are later compared with links and with patterns that
  // are written with slashes.
  return readdirSync(folder, { recursive: true, encoding: 'utf8' }).map((file) => file.replaceAll(sep, '/'));
}

/**
 * A page goes by its link path: `help/d101.mdx` becomes `help/d101`. The test of the order files
 * relies on the sorting here, since it sorts only its own side.
 */
const pages = filesIn(DOCS)
  .filter((file) => file.endsWith('.mdx'))
  .map((file) => file.slice(0, -'.mdx'.length))
  .sort();
const textOf = (page: string) => readFileSync(join(DOCS, `${page}.mdx`), 'utf8');

/** The sources of all programs that people install, without tests. */
const sources = [
  'server/src',
  'shared/src',
  'web/src',
  'desktop/src',
  'packages/nostr/src',
  'ops/install',
  'relay',
]
  .flatMap((folder) => filesIn(join(ROOT, folder)).map((file) => `${folder}/${file}`))
  .filter((file) => /\.(tsx?|sh|ps1|ya?ml)$/.test(file) && !/\.test\.tsx?$|\btesting\.ts$/.test(file))
  .map((file) => ({ file, text: readFileSync(join(ROOT, file), 'utf8') }));

// Spreading the map gives pairs of path and text, so each generated file becomes a test of its own
// with its path in the title.
it.each([...generatedPages()])('%s is up to date, else run "npm run docs"', (path, text) => {
  expect(readFileSync(join(DOCS, path), 'utf8')).toBe(text);
});

it('has no section that is longer than what the search shows', async () => {
  const sections = (await docSections(DOCS)) ?? [];
  expect(sections.filter(({ text }) => text.length > 1_200).map(({ heading }) => heading)).toEqual([]);
});

it('lists each page in the order file of its folder', () => {
  // A page at the top level has no slash, so `lastIndexOf` gives -1 and the slice becomes an empty
  // string. `filter(Boolean)` drops that one, so no order file is expected at the top.
  const folders = [...new Set(pages.map((page) => page.slice(0, Math.max(0, page.lastIndexOf('/')))))];
  for (const folder of folders.filter(Boolean)) {
    const listed: string[] = JSON.parse(readFileSync(join(DOCS, folder, 'meta.json'), 'utf8')).pages;
    const present = pages.filter((page) => page.startsWith(`${folder}/`));
    // Only the set of names is compared, not their order. A missing page, a name without a page
    // and a name listed twice all fail.
    expect(listed.map((name) => `${folder}/${name}`).sort()).toEqual(present);
  }
});

it('has a page for each link into the manual', () => {
  const links = new Set<string>();
  for (const { text } of sources) {
    for (const [, path = ''] of text.matchAll(/\$\{DOCS_URL\}\/((?:\$\{[^}]*\}|[\w/-])+)/g)) {
      // Skip the search's own template, which builds links from the paths of the pages that it finds.
      if (path !== `\${path}`) for (const one of alternatives(path)) links.add(one);
    }
  }
  for (const page of pages) {
    // The pattern takes only links that start with `/` and stops at `#`, so `](/help/d101#x)`
    // counts as `help/d101`. A link to `/` alone leaves an empty path, which stands for `index`.
    for (const [, path = ''] of textOf(page).matchAll(/\]\(\/([\w/-]*)/g)) links.add(path || 'index');
  }
  // These known links prove that the patterns above still find something. Without them, a pattern
  // that matches nothing would let the next check pass on an empty set.
  expect([...links]).toEqual(
    expect.arrayContaining(['help/d101', 'guides/updating', 'guides/domain', 'getting-started/windows']),
  );
  expect([...links].filter((link) => !pages.includes(link))).toEqual([]);
});

/** Returns the paths that a template string in the code can produce. */
function alternatives(path: string): string[] {
  // One template stands for the pages of all error codes, so it yields one path per code, such as
  // `help/d101` for `D101`.
  if (path.includes('{code.toLowerCase()}'))
    return ERROR_CODES.map(({ code }) => `help/${code.toLowerCase()}`);
  // Resolves a choice between two literals: `guides/${remote ? 'domain' : 'updating'}` gives
  // `guides/domain` and `guides/updating`. Both must exist as pages. A path without such a choice
  // is returned unchanged.
  const choice = /\$\{\w+ \? '([\w-]+)' : '([\w-]+)'\}/.exec(path);
  return choice ? choice.slice(1).map((name) => path.replace(choice[0], name)) : [path];
}

it('names only commands and options that norvd has', () => {
  const known = [...COMMANDS.map(({ call }) => `norvd ${call}`), ...INSTALLER_OPTIONS.flat()].join('\n');
  const options = new Set(known.match(/--[a-z-]+/g));
  // A row can hold several commands, separated by `·` or `|`. The pattern takes the first word of
  // each, so `start | stop` gives `start` and `| stop`; the next line strips the separator.
  const commands = new Set(COMMANDS.flatMap(({ call }) => call.match(/(?:^|[·|] )[a-z-]+/g) ?? []));
  const names = new Set([...commands].map((call) => call.replace(/^[·|] /, '')));
  const wrong = pages.flatMap((page) => {
    // Only fenced blocks and inline code are examined, so prose that merely mentions norvd is not
    // taken for a call.
    const code = textOf(page).match(/^```[\s\S]*?^```|`[^`\n]+`/gm) ?? [];
    const calls = code.flatMap((part) => [
      ...part.matchAll(/(?:^|`|sudo |&& )norvd ([a-z-]+)([^`\n|#&]*)/gm),
    ]);
    // Options are checked against one common set, not per command: an option passes if any command
    // or installer option mentions it.
    return calls
      .filter(([, command = '', rest = '']) => {
        return !names.has(command) || (rest.match(/--[a-z-]+/g) ?? []).some((option) => !options.has(option));
      })
      .map(([call]) => `${page}: ${call}`);
  });
  expect(wrong).toEqual([]);
});

it('names only pages of the settings that there are', () => {
  const files = sources.filter(({ file }) => /^web\/src\/shell\/settings\/(menu-)?pages\.ts$/.test(file));
  const labels = files.flatMap(({ text }) =>
    [...text.matchAll(/label: '([^']+)'/g)].map(([, label = '']) => label),
  );
  // Shows that the label pattern still fits the settings files.
  expect(labels).toContain('Kosten');
  // Takes up to 40 characters after the arrow, as the end of a label can't be seen in running
  // text. It is enough that they start with a known label.
  const wrong = pages.flatMap((page) =>
    [...textOf(page).matchAll(/\bEinstellungen [›→] (.{0,40})/g)]
      .filter(([, rest = '']) => !labels.some((label) => rest.startsWith(label)))
      .map(([path]) => `${page}: ${path}`),
  );
  expect(wrong).toEqual([]);
});

it('explains every environment variable that the sources read, or marks it as internal', () => {
  const explained = VARIABLES.flatMap(({ variables }) => variables.map(({ name }) => name));
  const namesIn = (pattern: RegExp) => new Set(sources.flatMap(({ text }) => text.match(pattern) ?? []));
  // Constants in the code whose own names start with `NORV_` are not environment variables, so
  // they are taken out of the names found.
  const constants = namesIn(/(?<=\bconst )NORV_\w+/g);
  // The last character must be a letter or digit, so a bare prefix such as `NORV_` in a text is
  // not counted as a variable.
  const read = [...namesIn(/\bNORV_[A-Z0-9_]*[A-Z0-9]\b/g)].filter((name) => !constants.has(name));
  const isKnown = (name: string) => explained.includes(name) || INTERNAL.has(name) || name in LEGACY_NAMES;
  expect(read.filter((name) => !isKnown(name)).sort()).toEqual([]);
  // The opposite direction: an entry whose name has vanished from the sources must leave the
  // tables too.
  expect([...explained, ...INTERNAL].filter((name) => !read.includes(name))).toEqual([]);
});

it('answers the questions that people ask', async () => {
  const sections = (await docSections(DOCS)) ?? [];
  const ranks = QUESTIONS.map(([question, page]) => {
    // Search results name files, while the questions name pages: `docs/help/d101.mdx` becomes
    // `help/d101`.
    const found = bestOf(searchDocs(question, sections)).map(({ file }) =>
      file.slice('docs/'.length, -'.mdx'.length),
    );
    return { question, found, rank: found.indexOf(page) };
  });
  // A rank of -1 means that the expected page was not among the results at all, which no question
  // may have. Rank 0 is the first place, and the next line lets at most five questions find their
  // page further down.
  expect(ranks.filter(({ rank }) => rank < 0)).toEqual([]);
  expect(ranks.filter(({ rank }) => rank > 0).length).toBeLessThanOrEqual(5);
});
