/** Who made a commit. All addresses are of a domain that leads nowhere. */
export interface Identity {
  name: string;
  address: string;
}

/** The committer of every commit. */
export const SYSTEM: Identity = { name: 'Norvd', address: 'norvd@norv.invalid' };
const HUMAN: Identity = { name: 'Du', address: 'human@norv.invalid' };
const EDITOR: Identity = { name: 'Editor', address: 'editor@norv.invalid' };

/** Older histories carry this one. */
const FORMER_HUMAN_ADDRESS = 'pelko@norv.invalid';

const FIXED: ReadonlyMap<string, Identity> = new Map([
  ['human', HUMAN],
  // The value of a person in earlier versions.
  ['pelko', HUMAN],
  ['editor', EDITOR],
  ['norv', SYSTEM],
]);

/** Anybody but the fixed authors is an agent, by its name. Its address keeps it apart from people of that name. */
export function identityOf(author: string): Identity {
  const fixed = FIXED.get(author);
  if (fixed) return fixed;
  // Git refuses a name of which its own clean-up leaves nothing.
  const name = /[^\p{Cc}\s.,:;<>"\\']/u.test(author) ? author : 'Agent';
  return { name, address: `${author.toLowerCase().replace(/[^a-z0-9]+/g, '-')}@agents.norv.invalid` };
}

/** Whether this author value stands for somebody who is no agent. */
export function isFixedAuthor(author: string): boolean {
  return FIXED.has(author);
}

export function isHumanAddress(address: string): boolean {
  return address === HUMAN.address || address === FORMER_HUMAN_ADDRESS;
}
