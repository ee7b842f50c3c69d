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

/** A package without its trailing `@version`. The `@` of a scope stays. */
export function withoutVersion(name: string): string {
  const at = name.indexOf('@', Math.max(1, name.lastIndexOf('/')));
  return at < 0 ? name : name.slice(0, at);
}

export function capitalise(name: string): string {
  return name.charAt(0).toUpperCase() + name.slice(1);
}
