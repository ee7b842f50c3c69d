/**
 * The source of a function, for the scripts that the live view loads. They aren't built for browsers: each is one
 * function that reaches nothing outside itself.
 */
export function sourceOf(script: (...given: never[]) => unknown): string {
  // What runs the sources without a build wraps functions in this helper, to keep their names.
  return `((__name) => (${script}))((named) => named)`;
}

/** A value as it may stand in a script of a page. */
export function scriptValue(value: unknown): string {
  return JSON.stringify(value).replaceAll('<', '\\u003c');
}
