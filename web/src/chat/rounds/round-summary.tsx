import type { CardOf } from '@norv/shared/records/cards';
import type { GroupSummary } from '@norv/shared/records/round';

/** A thin line between messages that opens the summary of what was said before it. */
export function GroupSummaryCard(_: { card: CardOf<'group-summary'> }): null {
  return null;
}

/** The last summary of a round, for its panel. */
export function RoundSummaryBlock(_: { summary: GroupSummary }): null {
  return null;
}
