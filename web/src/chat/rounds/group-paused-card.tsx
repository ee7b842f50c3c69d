import type { MessageCardProps } from '../../cards/card-frame.tsx';

/** Why a round rests, and how it goes on. */
export function GroupPausedCard(_: MessageCardProps<'group-paused'>): null {
  return null;
}
