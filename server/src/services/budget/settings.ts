/**
 * The monthly cost limit of the whole workforce (this file), and its sharing among external runs (`external.ts`).
 *
 * The remaining amount is checked before a run starts, and the costs are booked when it ends. No new run starts once
 * the limit is reached. A harness process has a cap of its own, which is only a part of what is left
 * (`engine/turn/costs.ts`). Whether work goes on after that cap is up to the month (`canSpendMore`). The owner is
 * warned at 80 and 100 percent, once per month and limit.
 */

import { isRecord, parseJson } from '@norv/shared/json';
import { type BudgetSettings, MONTHLY_MAX_EUR } from '@norv/shared/records/settings';
import type { CostOverview } from '@norv/shared/records/state';
import { isOwner } from '@norv/shared/team/people';
import { HttpError } from '#base/http-error.ts';
import type { Unchecked } from '#base/unchecked.ts';
import { monthKey } from '#db/store/core.ts';
import type { Store } from '#db/store/index.ts';

const KEY = 'budget:settings';

/** The percentages of the monthly limit at which the owner is warned. */
const WARN_LEVELS = [80, 100] as const;

/** With less than this share of the limit left, the month counts as used up for a run that wants to go on. */
const WORTHWHILE_SHARE = 0.01;

/** The default of earlier releases. They stored it with every change of the switch, so it is not a person's choice. */
const OLD_DEFAULT_MONTHLY_EUR = 10;
/** The lowest limit that the migration of the old budgets can produce. */
const MIGRATION_MIN_EUR = 10;
/** The maximum that one agent's old budget adds to the new limit. */
const MIGRATION_AGENT_MAX_EUR = 1000;

/** Reads the monthly cost limit. By default it is on, with 10 euros. */
export function readBudgetSettings(store: Store): BudgetSettings {
  const stored = storedSettings(store);
  const monthlyEur = amount(stored?.monthlyEur);
  return {
    enabled: stored?.enabled !== false,
    monthlyEur: monthlyEur === null ? legacyMonthlyEur(store, stored).monthlyEur : capped(monthlyEur),
  };
}

/** Changes the given settings, or none if one of them is invalid. After an increase, the owner is warned again. */
export function updateBudgetSettings(store: Store, body: Unchecked<BudgetSettings>): BudgetSettings {
  const before = readBudgetSettings(store);
  const settings = { ...before };
  if (body.enabled !== undefined) {
    if (typeof body.enabled !== 'boolean') throw new HttpError(400, 'enabled muss true oder false sein');
    settings.enabled = body.enabled;
  }
  if (body.monthlyEur !== undefined) {
    const monthlyEur = amount(body.monthlyEur);
    if (monthlyEur === null) throw new HttpError(400, 'monthlyEur muss eine Zahl ab 0,01 sein');
    if (monthlyEur > MONTHLY_MAX_EUR) {
      throw new HttpError(400, `monthlyEur darf höchstens ${MONTHLY_MAX_EUR} sein`);
    }
    settings.monthlyEur = monthlyEur;
  }
  store.transaction(() => {
    store.writeSetting(KEY, JSON.stringify(settings));
    if (settings.monthlyEur > before.monthlyEur) store.writeSetting(warnedKey(), '[]');
    store.audit('human', 'budget.settings', null, settings);
  });
  return settings;
}

/** Euros left this month, possibly below zero; infinite while the limit is off. */
export function norvRemainingEur(store: Store): number {
  const { enabled, monthlyEur } = readBudgetSettings(store);
  return enabled ? monthlyEur - store.monthSpentEur() : Number.POSITIVE_INFINITY;
}

/**
 * Whether enough is left this month for a run that has reached its own spending cap to go on. Call once the run's costs
 * are booked.
 */
export function canSpendMore(store: Store): boolean {
  return norvRemainingEur(store) > readBudgetSettings(store).monthlyEur * WORTHWHILE_SHARE;
}

/**
 * Replaces the agents' budgets of earlier releases by one limit. Returns null if that has already happened. `notify`
 * is false for a new installation, whose owner needs no message about it.
 */
export function migrateBudgetSettings(store: Store): { settings: BudgetSettings; notify: boolean } | null {
  const stored = storedSettings(store);
  if (amount(stored?.monthlyEur) !== null) return null;
  const { monthlyEur, from } = legacyMonthlyEur(store, stored);
  const settings = { enabled: stored?.enabled !== false, monthlyEur };
  const agents = store.agents().length;
  store.transaction(() => {
    store.writeSetting(KEY, JSON.stringify(settings));
    store.audit('norv', 'budget.migrated', null, { ...settings, from, agents });
  });
  return { settings, notify: stored !== null || agents > 0 };
}

/** A warning level that this month's spending has reached. */
export interface BudgetWarning {
  level: (typeof WARN_LEVELS)[number];
  spentEur: number;
  limitEur: number;
}

/**
 * Returns the highest warning level that spending has reached since the last call, or null. Marks it and all lower
 * levels as reported for this month.
 */
export function crossedWarning(store: Store, now = new Date()): BudgetWarning | null {
  const { enabled, monthlyEur: limitEur } = readBudgetSettings(store);
  if (!enabled) return null;
  const spentEur = store.monthSpentEur();
  const key = warnedKey(now);
  const warned = warnedLevels(store, key);
  const reached = WARN_LEVELS.filter(
    (level) => spentEur >= (limitEur * level) / 100 && !warned.includes(level),
  );
  const level = reached.at(-1);
  if (level === undefined) return null;
  store.writeSetting(key, JSON.stringify([...warned, ...reached]));
  return { level, spentEur, limitEur };
}

/** The key-value entry with the levels that were already reported in a month. */
function warnedKey(at?: Date): string {
  return `budget:warned:${monthKey(at)}`;
}

function warnedLevels(store: Store, key: string): number[] {
  const levels = parseJson(store.readSetting(key)?.value);
  return Array.isArray(levels) ? levels.filter((level) => typeof level === 'number') : [];
}

/** A person's costs of this month; for the owner also the total that the cost limit is measured against. */
export function costsFor(store: Store, person: string): CostOverview {
  const costs = store.costs(person);
  return isOwner(person) ? { ...costs, norvMonthEur: store.monthSpentEur() } : costs;
}

interface StoredSettings {
  enabled?: unknown;
  monthlyEur?: unknown;
  defaultMonthlyEur?: unknown;
}

function storedSettings(store: Store): StoredSettings | null {
  const stored = parseJson(store.readSetting(KEY)?.value);
  return isRecord(stored) ? stored : null;
}

/** Rounds an amount to whole cents. Null if it is not a number or less than one cent. */
function amount(value: unknown): number | null {
  if (typeof value !== 'number' || !Number.isFinite(value)) return null;
  const cents = Math.round(value * 100);
  return cents >= 1 ? cents / 100 : null;
}

function capped(eur: number): number {
  return Math.min(eur, MONTHLY_MAX_EUR);
}

function legacyMonthlyEur(
  store: Store,
  stored: StoredSettings | null,
): { monthlyEur: number; from: 'defaultMonthlyEur' | 'agents' } {
  const chosen = amount(stored?.defaultMonthlyEur);
  if (chosen !== null && chosen !== OLD_DEFAULT_MONTHLY_EUR) {
    return { monthlyEur: capped(chosen), from: 'defaultMonthlyEur' };
  }
  const sum = store
    .agents()
    .map(({ monthlyBudgetEur }) => (Number.isFinite(monthlyBudgetEur) ? monthlyBudgetEur : 0))
    .reduce((total, eur) => total + Math.min(Math.max(eur, 0), MIGRATION_AGENT_MAX_EUR), 0);
  // Round to cents first. Otherwise a rounding error of the addition would add a whole euro.
  const euros = Math.ceil(Math.round(sum * 100) / 100);
  return { monthlyEur: capped(Math.max(euros, MIGRATION_MIN_EUR)), from: 'agents' };
}
