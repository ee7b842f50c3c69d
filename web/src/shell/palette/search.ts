import { matchScore } from '../../ui/layers/command.tsx';
import type { Entry, EntryGroup } from './entries.tsx';

/** Maximum number of displayed search results. */
const BEST = 50;
/** Scores up to this are matches of scattered letters, such as "mail" in "theme farbig colorful". */
const NOISE = 0.01;
/** Number of entries per group while nothing is searched. */
const FIRST = 5;

/**
 * Returns the entries to display: the best matches with the best group first, or the first entries of each group
 * without a search.
 */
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

/** Shortens the groups to `count` entries in total. */
export function firstEntries(groups: readonly EntryGroup[], count: number): EntryGroup[] {
  let left = count;
  return groups.flatMap(({ heading, entries }) => {
    const first = entries.slice(0, left);
    left -= first.length;
    return first.length > 0 ? { heading, entries: first } : [];
  });
}

/**
 * The score of an entry, which is the higher one of its keywords and label. Labels match names exactly, and keywords
 * lack characters such as "&".
 */
function scoreOf({ keywords, label }: Entry, search: string): number {
  return Math.max(matchScore(keywords, search), matchScore(label, search));
}
