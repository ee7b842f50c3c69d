import type { AppState } from '@norv/shared/records/state';

export interface MonthCosts {
  /** The person's own. */
  own: number;
  /** What the line below the name says: for the owner with a limit, all that counts towards it. */
  shown: number;
  /** How much of the limit is used, at most 1. */
  share?: number;
}

/** Only the owner knows the costs of everybody, so only the owner sees a share of the limit. */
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
