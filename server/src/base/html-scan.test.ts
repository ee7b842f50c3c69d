/*
 * Checks the HTML scanners in three ways: with fixed examples, against plain regular expressions
 * on generated texts, and for their running time on long repetitive input. The regular expressions
 * define the expected result, so a change in behaviour has to be made on both sides.
 */
import { expect, it } from 'vitest';
import {
  findOpenTag,
  hasClass,
  iconTags,
  openTagWithin,
  replaceBlocks,
  replaceHeadings,
  replaceTags,
} from './html-scan.ts';

// With a minimum of 1, `<>` stays, but `<<>` goes because its inner text is the second `<`. The
// pattern is only a prefix, so `<li` also takes `<link x>`.
it.each([
  ['a<b>c<>d<<>e<f', /</g, 1, 'a_c<>d_e<f'],
  ['<LI>a<link x>b<p>', /<li/gi, 0, '_a_b<p>'],
])('replaceTags replaces the tags of %s', (html, open, minInner, expected) => {
  expect(replaceTags(html, open, '_', minInner)).toBe(expected);
});

it('replaceTags refuses a pattern that is not global', () => {
  expect(() => replaceTags('<a>', /</, '')).toThrow('replaceTags: Anfangsmuster braucht das g-Flag');
});

// An opener without its own closer stays, and a block ends at the first closer. The long s in the
// last row must not count as an `s`.
it.each([
  ['<style>a<script x>b</SCRIPT>c', '<style>a_c'],
  ['<style>a<style>b</style>c</style>', '_c</style>'],
  ['<script>a</script >b</ſcript>', '<script>a</script >b</ſcript>'],
])('replaceBlocks replaces the closed blocks of %s', (html, expected) => {
  expect(replaceBlocks(html, ['script', 'style'], '_')).toBe(expected);
});

/** Some thousand short texts of tag fragments, the same in every run. */
function* randomHtml(fragments: readonly string[]): Generator<string> {
  let seed = 1;
  const random = (below: number) => {
    // The products stay below 2^53 and are therefore exact. The first step gives 48,271, and
    // 48,271 % 14 is 13, so the first text has 14 fragments.
    seed = (seed * 48_271) % 2_147_483_647;
    return seed % below;
  };
  for (let i = 0; i < 5_000; i++) {
    yield Array.from({ length: 1 + random(14) }, () => fragments[random(fragments.length)]).join('');
  }
}

/** Applies the plain regular expression from the position behind the start of its last match, as `hasClass` needs it. */
function overlappingMatches(s: string, pattern: RegExp): string[] {
  const found: string[] = [];
  for (let match = pattern.exec(s); match; match = pattern.exec(s)) {
    found.push(match[1] ?? '');
    // In `class="class="card"` the first match has the value `class=` and uses up the second
    // quote. Only a search from index 1 finds `card`. The pattern needs the g flag, or this loop
    // would never end.
    pattern.lastIndex = match.index + 1;
  }
  return found;
}

it('replaces the same blocks as the plain regular expression', () => {
  for (const html of randomHtml(['<b', '<B>', '</b>', '</B>', '<i', '</i>', '</i >', 'a', '>'])) {
    expect(replaceBlocks(html, ['b', 'i'], '_')).toBe(html.replace(/<(b|i)[\s\S]*?<\/\1>/gi, '_'));
  }
});

it('finds exactly what the plain regular expressions find', () => {
  const tags = [
    '<h1',
    '<H2',
    '<h3 x',
    '</h1>',
    '</H2>',
    '</h3 >',
    '<header',
    '<head',
    '<HEAD',
    '<i',
    '</i>',
    '</I>',
  ];
  // Lower-casing `İ` yields two characters, which would shift every index behind it.
  const rest = ['>', '/', ' ', '\n', '\u00a0', 'a', 'ſ', 'İ', 'class="', 'card', 'data-', '"', '-', '<'];
  for (const html of randomHtml([...tags, ...rest, '>', ' ', 'class="'])) {
    const mark = (level: number | string, inner: string) => `[${level}:${inner}]`;
    expect(replaceHeadings(html, mark)).toBe(
      html.replace(/<h([1-6])[^>]*>([\s\S]*?)<\/h\1>/gi, (_, level, inner) => mark(level, inner)),
    );
    // No fragment contains `!`, so comments, which this expression would not pass over, can't
    // occur.
    const head = /<head(?:\s[^>]*)?>/i.exec(html);
    expect(findOpenTag(html, 'head')).toEqual(head ? { index: head.index, text: head[0] } : undefined);
    expect(iconTags(html)).toEqual(
      [...html.matchAll(/<i\s([^>]{0,1000})>\s{0,50}<\/i>/g)].map((match) => ({
        index: match.index,
        end: match.index + match[0].length,
        all: match[0],
        inner: match[1],
      })),
    );
    expect(openTagWithin(html, 'head', 3)).toBe(/<head\b[^>]{0,3}>/i.exec(html)?.[0] ?? '');
    const values = overlappingMatches(html, /\bclass="([^"]*)"/g);
    expect(hasClass(html, 'card')).toBe(values.some((value) => value.split(/\s/).includes('card')));
  }
});

// `<!-->` is already a whole comment and `--!>` ends one, but `-- >` does not, so the last text
// has no tag.
it.each([
  ['<!-- Stile im <head> --><html><head lang="de">', '<head lang="de">'],
  ['<!--><head>', '<head>'],
  ['<!-- a --!><head>', '<head>'],
  ['<!-- <head> -- ><head>', undefined],
])('findOpenTag passes over the comments of %s', (html, expected) => {
  expect(findOpenTag(html, 'head')?.text).toBe(expected);
});

// With `<h1>`, 500,000 headings open and none closes. Searching to the end from each would read
// some 500 billion characters.
it.each([
  '<',
  '<script',
  '<style',
  '<h1',
  '<h1>',
  '<i ',
  '<i >',
  '<!--',
  '<!-->',
  '<head',
  '<html ',
  'class="',
  '"class="',
])('scans two megabytes of %s without stalling', (fragment) => {
  const html = fragment.repeat(2_000_000 / fragment.length);
  const scans: Record<string, () => unknown> = {
    replaceTags: () => replaceTags(html, /</g, '', 1),
    replaceBlocks: () => replaceBlocks(html, ['script', 'style'], ''),
    replaceHeadings: () => replaceHeadings(html, () => ''),
    findOpenTag: () => findOpenTag(html, 'head'),
    iconTags: () => iconTags(html),
    openTagWithin: () => openTagWithin(html, 'html', 500),
    hasClass: () => hasClass(html, 'card'),
  };
  for (const [name, scan] of Object.entries(scans)) {
    const start = performance.now();
    scan();
    // An idle machine takes under 50 ms. A quadratic search takes minutes.
    expect(performance.now() - start, name).toBeLessThan(1_000);
  }
});
