import { fields, parseJson } from '@norv/shared/json';
import { isOwner, OWNER_NAME_MAX } from '@norv/shared/people';
import { cut } from '@norv/shared/text';
import type { Store } from './index.ts';

export const PROFILE_KEY = 'owner:profile';

/** Invisible characters and such that turn the direction: with them a name could pose as another one. */
export const INVISIBLE = /[\p{Default_Ignorable_Code_Point}\u061C\u200E\u200F\u202A-\u202E\u2066-\u2069]/gu;

/** Persian writing and emoji need these joiners and variation selectors. */
const DISPLAY_KEEP = new Set(['\u200C', '\u200D', '\uFE0E', '\uFE0F']);

/** Names stand in system prompts as they are. */
// biome-ignore lint/suspicious/noControlCharactersInRegex: they are what is taken out
const UNSAFE_IN_PROMPTS = /[\u0000-\u001F\u007F-\u009F<>`]/g;

/** A person's name as agents say it; null when none is given or the person was removed. */
export function userName(store: Store, person: string | null): string | null {
  return !person || isOwner(person) ? ownerName(store) : (store.user(person)?.name ?? null);
}

/** The owner's name stands in the key-value table, that of a member in the table of people. */
export function ownerName(store: Store): string | null {
  return displayName(fields(parseJson(store.readHeartbeat(PROFILE_KEY)?.value)).name);
}

/** The form in which a typed name is shown; null when nothing of it remains. */
export function displayName(raw: unknown): string | null {
  if (typeof raw !== 'string') return null;
  const name = raw
    .normalize('NFKC')
    .replace(INVISIBLE, (character) => (DISPLAY_KEEP.has(character) ? character : ''))
    .replace(UNSAFE_IN_PROMPTS, ' ')
    .replace(/\s+/g, ' ')
    .trim()
    // A letter and an accent may only now stand side by side.
    .normalize('NFKC');
  return cut(name, OWNER_NAME_MAX) || null;
}
