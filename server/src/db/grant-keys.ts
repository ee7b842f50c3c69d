import { isOwner } from '@norv/shared/people';

/** Each person has their own computer and their own app connections. */
const PER_PERSON = ['mcp__computer_use__', 'mcp__apps__'];

/** Whether a permission of this kind counts for one person only. */
export function perUserGrant(key: string): boolean {
  return PER_PERSON.some((prefix) => key.startsWith(prefix));
}

/** The key under which a permission is stored. Those of the owner and those for everybody carry no person. */
export function grantKeyFor(person: string, key: string): string {
  return isOwner(person) || !perUserGrant(key) ? key : `@${person}|${key}`;
}

/** The person and the key in a stored key; without a person it is the owner's or everybody's. */
export function grantOf(stored: string): { person: string | null; key: string } {
  const [, person, key] = /^@([^|]+)\|(.*)$/s.exec(stored) ?? [];
  return person === undefined || key === undefined ? { person: null, key: stored } : { person, key };
}

/** Whether a stored permission is the person's to see and take back: their own, or one for everybody. */
export function ownGrant(stored: string, person: string): boolean {
  const { person: whose, key } = grantOf(stored);
  return whose === null ? isOwner(person) || !perUserGrant(key) : whose === person;
}

/** A `LIKE` pattern, with the backslash as escape character, for all remembered grants of one member. */
export function memberGrantsLike(person: string): string {
  return `@${person.replace(/[\\%_]/g, '\\$&')}|%`;
}
