import { escapeRegExp, trimTrailing } from '@norv/shared/text';

/** The last component of a path, ignoring slashes at its end. */
export function fileName(word: string): string {
  const path = trimTrailing(word, '/');
  return path.slice(path.lastIndexOf('/') + 1);
}

/**
 * Turns a table of names into a test for whole names that ignores the case of ASCII letters. A text that ends in `*`
 * matches any continuation, and a pattern has to match the whole name.
 */
export function nameList(names: readonly (string | RegExp)[]): (name: string) => boolean {
  const alternatives = names.map((name) => {
    if (name instanceof RegExp) return `(?:${name.source})$`;
    return name.endsWith('*') ? escapeRegExp(name.slice(0, -1)) : `${escapeRegExp(name)}$`;
  });
  const pattern = new RegExp(`^(?:${alternatives.join('|')})`, 'i');
  return (name) => pattern.test(name);
}
