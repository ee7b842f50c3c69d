/** A `LIKE` pattern, with the backslash as escape character, for all remembered grants of one member. */
export function memberGrantsLike(person: string): string {
  return `@${person.replace(/[\\%_]/g, '\\$&')}|%`;
}
