import { isOwner } from '@norv/shared/team/people';

/** The prefixes of tools that belong to one person: their own computer and their own app connections. */
const PER_PERSON = ['mcp__computer_use__', 'mcp__apps__'];

/** Whether a grant for this tool applies to one person only. */
export function perUserGrant(key: string): boolean {
  return PER_PERSON.some((prefix) => key.startsWith(prefix));
}

/**
 * The key under which a grant is stored. The keys of the owner's grants, and of grants for everybody, contain no
 * person.
 */
export function grantKeyFor(person: string, key: string): string {
  return isOwner(person) || !perUserGrant(key) ? key : `@${person}|${key}`;
}

/** Splits a stored key into person and key. `person` is null for the owner's grants and for those for everybody. */
export function grantOf(stored: string): { person: string | null; key: string } {
  const [, person, key] = /^@([^|]+)\|(.*)$/s.exec(stored) ?? [];
  return person === undefined || key === undefined ? { person: null, key: stored } : { person, key };
}

/** Whether the person may see and revoke a stored grant: it is their own, or it applies to everybody. */
export function ownGrant(stored: string, person: string): boolean {
  const { person: whose, key } = grantOf(stored);
  return whose === null ? isOwner(person) || !perUserGrant(key) : whose === person;
}

/** A `LIKE` pattern that matches all stored grants of one member. Use it with the backslash as escape character. */
export function memberGrantsLike(person: string): string {
  return `@${person.replace(/[\\%_]/g, '\\$&')}|%`;
}
