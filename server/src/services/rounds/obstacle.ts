import { joinNames } from '@norv/shared/text';
import { userName } from '#db/store/user-names.ts';
import type { RoundsEngine } from './types.ts';

/**
 * Returns the reason why nobody can wake an agent in a round now: the round is paused, or waits for a person. Null if
 * there is none, and for other chats.
 */
export function roundObstacle(
  { store, groups }: Pick<RoundsEngine, 'store' | 'groups'>,
  chatId: string,
): string | null {
  const round = store.isRound(chatId) ? groups.info(chatId) : null;
  if (round?.status === 'paused') return 'die Runde ist pausiert';
  if (round?.status !== 'waiting') return null;
  const people = (round.waitingFor ?? []).flatMap((person) => userName(store, person) ?? []);
  return `die Runde wartet auf ${joinNames(people) || 'eine Antwort'}`;
}
