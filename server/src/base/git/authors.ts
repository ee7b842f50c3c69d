import { isUserId } from '@norv/shared/team/people';

/** The author of a commit. All addresses use a domain that does not exist. */
export interface Identity {
  name: string;
  address: string;
}

/** The committer of every commit. */
export const SYSTEM: Identity = { name: 'Norvd', address: 'norvd@norv.invalid' };
/** A person whose id is not known. Older commits have the name "Du". */
const HUMAN: Identity = { name: 'Mensch', address: 'human@norv.invalid' };
const EDITOR: Identity = { name: 'Editor', address: 'editor@norv.invalid' };

/** The addresses of people begin with their ids: names change, and two people may have the same one. */
const PEOPLE = '@people.norv.invalid';

/** The address of people in older histories. */
const FORMER_HUMAN_ADDRESS = 'pelko@norv.invalid';

const FIXED: ReadonlyMap<string, Identity> = new Map([
  ['human', HUMAN],
  // The name of people in older versions.
  ['pelko', HUMAN],
  ['editor', EDITOR],
  ['norv', SYSTEM],
]);

/**
 * Returns the identity for an author: a fixed one, the id of a person, or else the name of an agent. An agent's address
 * distinguishes it from a person with the same name.
 */
export function identityOf(author: string): Identity {
  const fixed = FIXED.get(author);
  if (fixed) return fixed;
  if (isUserId(author)) return { name: HUMAN.name, address: `${author}${PEOPLE}` };
  // Git refuses names of which nothing remains after its clean-up.
  const name = /[^\p{Cc}\s.,:;<>"\\']/u.test(author) ? author : 'Agent';
  return { name, address: `${author.toLowerCase().replace(/[^a-z0-9]+/g, '-')}@agents.norv.invalid` };
}

/** Whether this author is a fixed one or a person, and not an agent. */
export function isFixedAuthor(author: string): boolean {
  return FIXED.has(author) || isUserId(author);
}

/** The id of the person with this address. Null for agents, for programs, and for people in older histories. */
export function personAt(address: string): string | null {
  const person = address.endsWith(PEOPLE) ? address.slice(0, -PEOPLE.length) : '';
  return isUserId(person) ? person : null;
}

export function isHumanAddress(address: string): boolean {
  return address === HUMAN.address || address === FORMER_HUMAN_ADDRESS || personAt(address) !== null;
}
