/** The author of a commit. All addresses use a domain that does not exist. */
export interface Identity {
  name: string;
  address: string;
}

/** The committer of every commit. */
export const SYSTEM: Identity = { name: 'Norvd', address: 'norvd@norv.invalid' };
const HUMAN: Identity = { name: 'Du', address: 'human@norv.invalid' };
const EDITOR: Identity = { name: 'Editor', address: 'editor@norv.invalid' };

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
 * Returns the identity for an author. Any name except the fixed ones belongs to an agent. An agent's address
 * distinguishes it from a person with the same name.
 */
export function identityOf(author: string): Identity {
  const fixed = FIXED.get(author);
  if (fixed) return fixed;
  // Git refuses names of which nothing remains after its clean-up.
  const name = /[^\p{Cc}\s.,:;<>"\\']/u.test(author) ? author : 'Agent';
  return { name, address: `${author.toLowerCase().replace(/[^a-z0-9]+/g, '-')}@agents.norv.invalid` };
}

/** Whether this author is a fixed one, and not an agent. */
export function isFixedAuthor(author: string): boolean {
  return FIXED.has(author);
}

export function isHumanAddress(address: string): boolean {
  return address === HUMAN.address || address === FORMER_HUMAN_ADDRESS;
}
