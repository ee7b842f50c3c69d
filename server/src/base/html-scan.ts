/**
 * Finds and replaces tags in HTML from outside, in time linear in the text's length. The obvious regular expressions
 * search to the end of the text again for every `<` without a `>`, which blocks the event loop for minutes.
 * Malformed input is never an error: it is simply no match.
 */
import { lazily } from '@norv/shared/lazily';
import { escapeRegExp } from '@norv/shared/text';

/**
 * Replaces each tag, from a match of `open` through the next `>`, with `by`. A tag with fewer than `minInner`
 * characters between the two stays. Throws if `open` is not a global pattern.
 */
export function replaceTags(s: string, open: RegExp, by: string, minInner = 0): string {
  if (!open.global) throw new Error('replaceTags: Anfangsmuster braucht das g-Flag');
  const nextGt = gtFinder(s);
  let output = '';
  let copied = 0;
  open.lastIndex = 0;
  for (let start = open.exec(s); start; start = open.exec(s)) {
    const after = start.index + start[0].length;
    const gt = nextGt(after);
    if (gt < 0) break;
    if (gt - after < minInner) {
      open.lastIndex = start.index + 1;
      continue;
    }
    output += s.slice(copied, start.index) + by;
    copied = gt + 1;
    open.lastIndex = copied;
  }
  return output + s.slice(copied);
}

/**
 * Replaces each block, from `<name` through the next `</name>` in any case, with `by`. A start without an end tag
 * stays. The names must be lower case, and none may be the beginning of another.
 */
export function replaceBlocks(s: string, names: readonly string[], by: string): string {
  const endFinders = new Map(names.map((name) => [name, ciFinder(s, `</${name}>`)]));
  let open = startOfAny(names);
  let output = '';
  let copied = 0;
  for (let start = open.exec(s); start; start = open.exec(s)) {
    const name = start[0].slice(1).toLowerCase();
    const end = endFinders.get(name)?.(open.lastIndex) ?? -1;
    if (end < 0) {
      // No later block of this name can be complete, so only the other names are searched from here on.
      endFinders.delete(name);
      if (endFinders.size === 0) break;
      const from = open.lastIndex;
      open = startOfAny([...endFinders.keys()]);
      open.lastIndex = from;
      continue;
    }
    output += s.slice(copied, start.index) + by;
    copied = end + `</${name}>`.length;
    open.lastIndex = copied;
  }
  return output + s.slice(copied);
}

/** The entities of German texts. A soft hyphen disappears, because searches would not find the word around it. */
const entities = lazily(() => {
  const list =
    'lt=< gt=> quot=" apos=\' auml=ä ouml=ö uuml=ü Auml=Ä Ouml=Ö Uuml=Ü szlig=ß eacute=é euro=€ shy= ndash=– mdash=— hellip=… bdquo=„ ldquo=“ rdquo=” sbquo=‚ lsquo=‘ rsquo=’ middot=· bull=• times=× deg=° sect=§ rarr=→';
  return new Map(list.split(' ').map((entry) => entry.split('=') as [string, string]));
});

/**
 * Replaces the common HTML entities. `&amp;lt;` becomes `<`, because some pages and mails are escaped twice.
 */
export function decodeEntities(text: string): string {
  return text
    .replaceAll('&nbsp;', ' ')
    .replaceAll('&amp;', '&')
    .replace(/&(?:#(\d{2,6}|x[\da-f]{2,5})|([a-z]{2,6}));/gi, (entity, code?: string, name = '') => {
      if (!code) return entities().get(name) ?? entity;
      const character = String.fromCodePoint(Number(code.replace(/^x/i, '0x')));
      return character === '\u00ad' ? '' : character.replace(/[\p{Cc}\p{Cs}]/u, ' ');
    });
}

function startOfAny(names: readonly string[]): RegExp {
  return new RegExp(`<(?:${names.map(escapeRegExp).join('|')})`, 'gi');
}

/**
 * Replaces each heading, from `<h1` to `<h6` through the next end tag of its level, with what `by` returns for its
 * level and the HTML between its tags. A heading without an end tag stays.
 */
export function replaceHeadings(s: string, by: (level: number, inner: string) => string): string {
  const nextGt = gtFinder(s);
  const endFinders = [1, 2, 3, 4, 5, 6].map((level) => ciFinder(s, `</h${level}>`));
  const open = /<h[1-6]/gi;
  let output = '';
  let copied = 0;
  for (let start = open.exec(s); start; start = open.exec(s)) {
    const level = Number(start[0][2]);
    const gt = nextGt(open.lastIndex);
    if (gt < 0) break;
    const end = endFinders[level - 1]?.(gt + 1) ?? -1;
    if (end < 0) continue;
    output += s.slice(copied, start.index) + by(level, s.slice(gt + 1, end));
    copied = end + '</h1>'.length;
    open.lastIndex = copied;
  }
  return output + s.slice(copied);
}

/**
 * Finds the first start tag of a name outside of comments. `<header>` and a self-closing `<head/>` are no start tags
 * of `head`. Behind a comment that never ends, nothing is found.
 */
export function findOpenTag(s: string, name: string): { index: number; text: string } | undefined {
  const open = new RegExp(`<(?:!--|${escapeRegExp(name)}(?=[\\s>]))`, 'gi');
  for (let start = open.exec(s); start; start = open.exec(s)) {
    if (start[0] === '<!--') {
      const end = commentEnd(s, open.lastIndex);
      if (end < 0) return undefined;
      open.lastIndex = end;
      continue;
    }
    const gt = s.indexOf('>', open.lastIndex);
    return gt < 0 ? undefined : { index: start.index, text: s.slice(start.index, gt + 1) };
  }
  return undefined;
}

/** Returns the position after a comment whose content begins at `from`, or -1 if it never ends. */
function commentEnd(s: string, from: number): number {
  // Browsers read `<!-->` and `<!--->` as empty comments.
  const empty = /-?>/y;
  empty.lastIndex = from;
  if (empty.test(s)) return empty.lastIndex;
  const end = /--!?>/g;
  end.lastIndex = from;
  return end.test(s) ? end.lastIndex : -1;
}

/** An icon tag such as `<i data-icon="sun"></i>`, at `index` up to `end`. `inner` holds its attributes. */
export interface IconTag {
  index: number;
  end: number;
  all: string;
  inner: string;
}

/** Lists the `<i …></i>` tags, lower case only, that have up to 1,000 characters of attributes and no content. */
export function iconTags(s: string): IconTag[] {
  const nextGt = gtFinder(s);
  const open = /<i\s/g;
  const close = /\s{0,50}<\/i>/y;
  const tags: IconTag[] = [];
  for (let start = open.exec(s); start; start = open.exec(s)) {
    const gt = nextGt(open.lastIndex);
    if (gt < 0) break;
    if (gt - open.lastIndex > 1_000) continue;
    close.lastIndex = gt + 1;
    if (!close.test(s)) continue;
    const end = close.lastIndex;
    tags.push({
      index: start.index,
      end,
      all: s.slice(start.index, end),
      inner: s.slice(open.lastIndex, gt),
    });
    open.lastIndex = end;
  }
  return tags;
}

/** Returns the first tag of a name with at most `max` characters between the name and `>`, or an empty text. */
export function openTagWithin(s: string, name: string, max: number): string {
  const nextGt = gtFinder(s);
  const open = new RegExp(`<${escapeRegExp(name)}\\b`, 'gi');
  for (let start = open.exec(s); start; start = open.exec(s)) {
    const gt = nextGt(open.lastIndex);
    if (gt < 0) return '';
    if (gt - open.lastIndex <= max) return s.slice(start.index, gt + 1);
  }
  return '';
}

/** Says whether a `class="…"` attribute has the class. Only double quotes and lower case count. */
export function hasClass(s: string, name: string): boolean {
  const attribute = /\bclass="/g;
  while (attribute.test(s)) {
    const end = s.indexOf('"', attribute.lastIndex);
    if (end < 0) return false;
    // The search goes on inside the value, whose closing quote may open the value of another class attribute.
    if (s.slice(attribute.lastIndex, end).split(/\s/).includes(name)) return true;
  }
  return false;
}

/** Returns the position of the first occurrence at or after `from`, or -1. */
type Finder = (from: number) => number;

/** Caches the last result of a search, so that queries which move forward read the text only once. */
function finder(search: Finder): Finder {
  let searchedFrom = Number.POSITIVE_INFINITY;
  let found = -1;
  return (from) => {
    if (from < searchedFrom || (found >= 0 && found < from)) {
      searchedFrom = from;
      found = search(from);
    }
    return found;
  };
}

function gtFinder(s: string): Finder {
  return finder((from) => s.indexOf('>', from));
}

/** Finds a fixed text in any case. Without the `u` flag, no character outside ASCII equals an ASCII letter. */
function ciFinder(s: string, text: string): Finder {
  const pattern = new RegExp(escapeRegExp(text), 'gi');
  return finder((from) => {
    pattern.lastIndex = from;
    return pattern.exec(s)?.index ?? -1;
  });
}
