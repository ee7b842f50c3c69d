import { hash } from 'node:crypto';
import type { VoiceCandidate, VoiceWish } from '@norv/shared/team/voice';
import { languageCode, MULTILINGUAL, speaksLanguage } from './languages.ts';

const CHOICES = 3;

export interface AssignOptions {
  /**
   * Breaks ties, so that an agent always gets the same voice. For an agent that does not exist yet, use any stable
   * text.
   */
  agentId: string;
  /** Voices of other agents, as `voiceRef` gives them. They are chosen only if no other is left. */
  taken: ReadonlySet<string>;
  /** The id of the preferred provider. */
  preferred?: string | null;
  /** The main language, which counts if the wish names none. */
  language?: string;
}

/** A reference to a voice that is unique across providers. */
export function voiceRef(provider: string, voice: string): string {
  return `${provider}/${voice}`;
}

/** The best voices for a wish, at most three, best first. */
export function assignVoice(
  wish: VoiceWish,
  candidates: readonly VoiceCandidate[],
  { agentId, taken, preferred, language: mainLanguage }: AssignOptions,
): VoiceCandidate[] {
  const language = languageCode(wish.language) ?? mainLanguage ?? 'de';
  const pool = preferring(
    preferring(candidates, ({ languages }) => speaksLanguage(languages, language)),
    ({ gender }) => !wish.gender || wish.gender === 'neutral' || gender === wish.gender,
  );

  const score = ({ provider, id, age, traits = [], languages = [], gender }: VoiceCandidate): number => {
    let points = taken.has(voiceRef(provider, id)) ? -100 : 0;
    if (wish.age && age === wish.age) points += 3;
    for (const trait of wish.character ?? []) if (traits.includes(trait)) points += 2;
    if (preferred && provider === preferred) points += 4;
    if (languages.includes(language)) points += 6;
    else if (!languages.includes(MULTILINGUAL)) points -= 2;
    if (wish.gender === 'neutral' && gender === 'neutral') points += 2;
    return points;
  };

  // Find the best ones in one pass without sorting: a provider can have thousands of voices, and hashing all of them
  // would be slow.
  const best: Ranked[] = [];
  for (const candidate of pool) {
    const points = score(candidate);
    const last = best[CHOICES - 1];
    if (last && points < last.points) continue;
    const ranked = { candidate, points, tieBreak: tieBreak(agentId, candidate) };
    const place = best.findIndex((other) => isBetter(ranked, other));
    best.splice(place < 0 ? best.length : place, 0, ranked);
    best.length = Math.min(best.length, CHOICES);
  }
  return best.map(({ candidate }) => candidate);
}

interface Ranked {
  candidate: VoiceCandidate;
  points: number;
  tieBreak: string;
}

function isBetter(one: Ranked, other: Ranked): boolean {
  return one.points === other.points ? one.tieBreak < other.tieBreak : one.points > other.points;
}

/** The items that fit, or all if none does. */
function preferring<T>(items: readonly T[], fits: (item: T) => boolean): readonly T[] {
  const fitting = items.filter(fits);
  return fitting.length > 0 ? fitting : items;
}

/** The first four bytes of a hash, as characters, which sort like the number and are the fastest to create. */
function tieBreak(agentId: string, { provider, id }: VoiceCandidate): string {
  return hash('sha256', `${agentId}:${voiceRef(provider, id)}`, 'binary').slice(0, 4);
}
