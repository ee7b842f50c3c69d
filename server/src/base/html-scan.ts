/**
 * Finds and replaces tags in HTML from outside, in time linear in the text's length. The obvious regular expressions
 * search to the end of the text again for every `<` without a `>`, which blocks the event loop for minutes.
 * Malformed input is never an error: it is simply no match.
 */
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
  const open = new RegExp(`<(?:${names.map(escapeRegExp).join('|')})`, 'gi');
  let output = '';
  let copied = 0;
  for (let start = open.exec(s); start; start = open.exec(s)) {
    const name = start[0].slice(1).toLowerCase();
    const end = endFinders.get(name)?.(open.lastIndex) ?? -1;
    if (end < 0) continue;
    output += s.slice(copied, start.index) + by;
    copied = end + `</${name}>`.length;
    open.lastIndex = copied;
  }
  return output + s.slice(copied);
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
