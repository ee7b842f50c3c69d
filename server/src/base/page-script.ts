/** Scripts for pages that the daemon serves. They aren't built for browsers: each is one function. */

/**
 * The source of a function that runs in a page. Such a function may reach nothing outside itself, neither imports nor
 * constants of its file.
 */
export function sourceOf(script: (...given: never[]) => unknown): string {
  // Tools that run the sources without a build wrap functions in this helper, to keep their names.
  return `((__name) => (${script}))((named) => named)`;
}

/** A value as it may stand in a script of a page, whatever texts are in it. */
export function scriptValue(value: unknown): string {
  return JSON.stringify(value)
    .replaceAll('<', '\\u003c')
    .replaceAll('\u2028', '\\u2028')
    .replaceAll('\u2029', '\\u2029');
}
