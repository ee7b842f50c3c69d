import { isOwner } from '@norv/shared/people';
import type { CostOverview } from '@norv/shared/records/state';
import type { Store } from './db/store/index.ts';

/** A person's costs of this month; for the owner also the total that the cost limit is measured against. */
export function costsFor(store: Store, person: string): CostOverview {
  const costs = store.costs(person);
  return isOwner(person) ? { ...costs, norvMonthEur: store.monthSpentEur() } : costs;
}
