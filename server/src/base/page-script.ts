/** Scripts for pages that the daemon serves. They are not bundled for browsers: each one is a single function. */

/**
 * Returns the source code of a function that runs in a page. The function must not use anything outside itself, neither
 * imports nor constants of its file.
 */
export function sourceOf(script: (...given: never[]) => unknown): string {
  // Tools that run the sources without a build add calls of the helper `__name` to functions.
  return `((__name) => (${script}))((named) => named)`;
}

/** Formats a value for a page's script, so that no text in it can end the script. */
export function scriptValue(value: unknown): string {
  return JSON.stringify(value)
    .replaceAll('<', '\\u003c')
    .replaceAll('\u2028', '\\u2028')
    .replaceAll('\u2029', '\\u2029');
}
