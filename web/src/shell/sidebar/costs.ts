import type { AppState } from '@norv/shared/records/state';

export interface MonthCosts {
  /** The costs of the person's own work. */
  own: number;
  /** The costs to display. For an owner with a cost limit these are all costs that count towards it. */
  shown: number;
  /** The used share of the limit, at most 1. */
  share?: number;
}

/**
 * The costs of the current month. Only the owner gets a share of the limit, because only the owner knows everybody's
 * costs.
 */
export function monthCosts(
  { costs, budgets }: Pick<AppState, 'costs' | 'budgets'>,
  owner: boolean,
): MonthCosts {
  const own = costs?.monthEur ?? 0;
  const all = costs?.norvMonthEur;
  if (!owner || all === undefined || !budgets?.enabled || !(budgets.monthlyEur > 0))
    return { own, shown: own };
  return { own, shown: all, share: Math.min(1, all / budgets.monthlyEur) };
}
