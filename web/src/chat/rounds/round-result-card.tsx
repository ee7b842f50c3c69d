import type { MessageCardProps } from '../../cards/card-frame.tsx';

/** What a work round has reached. */
export function RoundResultCard(_: MessageCardProps<'round-result'>): null {
  return null;
}
