/**
 * Filters the front matter of a `SKILL.md` before the Claude command line reads it. Keys such as `allowed-tools` and
 * `hooks` would let a skill run tools and commands without the daemon's approval.
 */

import { isMap, isScalar } from 'yaml';
import { HEADER_MAX, parseYaml } from '#base/files/front-matter.ts';

/** The only front matter keys that reach the Claude command line. */
const SAFE_FRONTMATTER: ReadonlySet<unknown> = new Set([
  'name',
  'description',
  'when_to_use',
  'argument-hint',
  'license',
  'version',
  'metadata',
  'category',
  'norv_name',
  'compatibility',
  'user-invocable',
  'disable-model-invocation',
]);

const OPENING = /^\uFEFF?\s*---\s*\n/;
const CLOSING = /^---[ \t]*$(?:\r\n|[\n\r\u2028\u2029])?/m;
/** Every character that some version of YAML reads as a line break. */
const LINE_BREAK = /\r\n|[\n\r\u0085\u2028\u2029]/;
const LAST_LINE_BREAK = /(?:\r\n|[\n\r\u0085\u2028\u2029])$/;
/** A key at the left edge. YAML ends a key only at a colon with white space or nothing behind it. */
const KEY = /^(["']?)([A-Za-z_][\w-]*)\1[ \t]*:(?=[ \t]|$)/;

/**
 * The text with a front matter that holds only safe keys. A text without front matter stays as it is, and one whose
 * front matter does not end loses its body. Filtering a filtered text changes nothing.
 */
export function safeSkillMd(text: string): string {
  const opening = OPENING.exec(text);
  if (!opening) return text;
  const rest = text.slice(opening[0].length);
  const closing = CLOSING.exec(rest);
  const header = closing ? rest.slice(0, closing.index) : rest;
  const body = closing ? rest.slice(closing.index + closing[0].length) : '';
  const safeHeader = safeLines(header.replace(LAST_LINE_BREAK, '')).join('\n');
  return `---\n${hasOnlySafeKeys(safeHeader) ? safeHeader : ''}\n---\n${body}`;
}

/** The lines of the safe keys. Indented lines and list items belong to the key above them. */
function safeLines(header: string): string[] {
  let keep = false;
  return header.split(LINE_BREAK).filter((line) => {
    // Only blanks and tabs indent. A line that begins with another kind of space is a key of its own to YAML.
    if (line === '' || line.startsWith(' ') || line.startsWith('\t')) return keep;
    const key = KEY.exec(line);
    keep = key ? SAFE_FRONTMATTER.has(key[2]) : keep && line.startsWith('- ');
    return keep;
  });
}

/**
 * Checks the filtered lines with a real parser. In broken YAML, a tolerant parser may take an indented line for a key
 * of its own. Such a header is dropped as a whole.
 */
function hasOnlySafeKeys(header: string): boolean {
  if (header.length > HEADER_MAX) return false;
  try {
    const { contents } = parseYaml(header, { prettyErrors: false });
    return (
      !isMap(contents) || contents.items.every(({ key }) => isScalar(key) && SAFE_FRONTMATTER.has(key.value))
    );
  } catch {
    // The parser's stack overflows on deep nesting.
    return false;
  }
}
