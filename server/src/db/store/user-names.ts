import { fields, parseJson } from '@norv/shared/json';
import { formerName, isOwner, USER_NAME_MAX } from '@norv/shared/team/people';
import { cut } from '@norv/shared/text';
import type { Store } from './index.ts';

export const PROFILE_KEY = 'owner:profile';

const UNNAMED = 'Nutzer';

/** Invisible characters and those that change the writing direction. With them, a name could look like another one. */
export const INVISIBLE = /[\p{Default_Ignorable_Code_Point}\u061C\u200E\u200F\u202A-\u202E\u2066-\u2069]/gu;

/** Joiners and variation selectors, which Persian writing and emoji need. */
const DISPLAY_KEEP = new Set(['\u200C', '\u200D', '\uFE0E', '\uFE0F']);

/** Characters that are unsafe in system prompts, which contain the names unescaped. */
// biome-ignore lint/suspicious/noControlCharactersInRegex: they are what is taken out
const UNSAFE_IN_PROMPTS = /[\u0000-\u001F\u007F-\u009F<>`]/g;

/** A person's name as agents use it. Null if no name is given or the person was removed. */
export function userName(store: Store, person: string | null): string | null {
  return !person || isOwner(person) ? ownerName(store) : (store.user(person)?.name ?? null);
}

/** The person's name in transcripts. Those who have left the team keep theirs, and people without one are "Nutzer". */
export function userLabel(store: Store, person: string | null): string {
  const name = userName(store, person);
  if (name !== null || !person) return name ?? UNNAMED;
  const former = store.removedUser(person);
  return former ? formerName(former.name) : UNNAMED;
}

/** The agent's name in transcripts. Archived agents keep theirs. "Agent" when the store doesn't know it. */
export function agentLabel(store: Store, agentId: string | null): string {
  const agent = agentId ? store.agent(agentId) : null;
  if (!agent) return 'Agent';
  return store.archived(agent.id) ? formerName(agent.name) : agent.name;
}

/** The owner's name. It is stored in the key-value table; members' names are in the table of people. */
export function ownerName(store: Store): string | null {
  return displayName(fields(parseJson(store.readSetting(PROFILE_KEY)?.value)).name);
}

/** Cleans a typed name for display. Null if nothing of it remains. */
export function displayName(raw: unknown): string | null {
  if (typeof raw !== 'string') return null;
  const name = raw
    .normalize('NFKC')
    .replace(INVISIBLE, (character) => (DISPLAY_KEEP.has(character) ? character : ''))
    .replace(UNSAFE_IN_PROMPTS, ' ')
    .replace(/\s+/g, ' ')
    .trim()
    // Removing characters may have put a letter next to a combining accent, so normalise again.
    .normalize('NFKC');
  return cut(name, USER_NAME_MAX) || null;
}
