import { matchScore } from '../../ui/command.tsx';
import type { Entry, EntryGroup } from './entries.tsx';

/** Most entries that are drawn for a search. */
const BEST = 50;
/** A match below this is only made of letters that happen to be there: "mail" in "theme farbig colorful". */
const NOISE = 0.01;
/** Of each group, while nothing is searched. */
const FIRST = 5;

/** What is drawn: the best matches, best groups first; without a search the beginning of each group. */
export function findEntries(groups: readonly EntryGroup[], search: string): EntryGroup[] {
  if (!search.trim()) {
    return groups.map(({ heading, entries }) => ({ heading, entries: entries.slice(0, FIRST) }));
  }
  const matches = groups
    .flatMap((group) => group.entries.map((entry) => ({ group, entry, score: scoreOf(entry, search) })))
    .filter(({ score }) => score > NOISE)
    .sort((a, b) => b.score - a.score)
    .slice(0, BEST);
  const found = new Map<EntryGroup, Entry[]>();
  for (const { group, entry } of matches) {
    const entries = found.get(group);
    if (entries) entries.push(entry);
    else found.set(group, [entry]);
  }
  return [...found].map(([{ heading }, entries]) => ({ heading, entries }));
}

/** The groups up to so many entries in all. */
export function firstEntries(groups: readonly EntryGroup[], count: number): EntryGroup[] {
  let left = count;
  return groups.flatMap(({ heading, entries }) => {
    const first = entries.slice(0, left);
    left -= first.length;
    return first.length > 0 ? { heading, entries: first } : [];
  });
}

/** Entries that are called like the search come first. Keywords say more, but lack marks such as "&". */
function scoreOf({ keywords, label }: Entry, search: string): number {
  return Math.max(matchScore(keywords, search), matchScore(label, search));
}
