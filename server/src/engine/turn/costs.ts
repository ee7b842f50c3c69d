/** One monthly limit for everybody's runs, and the one place where costs are booked. */

import { fmtEur } from '@norv/shared/format';
import { OWNER_ID } from '@norv/shared/people';
import type { RunDone, RunEnd } from '#runtime/adapter.ts';
import { migrateBudgetSettings, norvRemainingEur } from '#services/budget/settings.ts';
import { EXTERNAL_HARNESS_STOP, norvLimitText, ownerOnlyChat } from '#services/budget/texts.ts';
import type { Engine } from '../index.ts';
import type { WakeReason } from '../types.ts';

/** Has to be exact: every booking so far counts. */
export function norvRemaining({ store }: Pick<Engine, 'store'>): number {
  return norvRemainingEur(store);
}

/** Amounts are for the owner's eyes: they appear only where nobody else reads the chat. */
export function norvLimitNote({ store }: Pick<Engine, 'store'>, chatId: string | null): string {
  return norvLimitText(store, ownerOnlyChat(store, chatId));
}

/**
 * The most dollars for one harness process; undefined while the limit is off. The harness counts only what this
 * process spends, also in a resumed session: so it is the whole remainder, whatever earlier turns cost.
 */
export function maxBudgetUsd({ cfg }: Pick<Engine, 'cfg'>, restEur: number): number | undefined {
  return Number.isFinite(restEur) ? Math.max(0.01, restEur / cfg.usdEur) : undefined;
}

export function bookCosts(
  engine: Pick<Engine, 'store' | 'cfg' | 'budgetWarning'>,
  runId: string,
  agentId: string | null,
  end: Pick<RunDone, 'usage' | 'sessionRef'>,
): void {
  noteCosts(engine, runId, agentId, end);
  engine.budgetWarning();
}

/** Only books, for a step that writes more. The warning belongs after it. */
export function noteCosts(
  { store, cfg }: Pick<Engine, 'store' | 'cfg'>,
  runId: string,
  agentId: string | null,
  { usage, sessionRef }: Pick<RunDone, 'usage' | 'sessionRef'>,
): void {
  store.bookCosts({ ...usage, runId, agentId, eur: usage.usd * cfg.usdEur, sessionRef });
}

/** A run that was stopped at its cap counts as well, or the next one would get the whole remainder again. */
export function bookFailed(
  engine: Pick<Engine, 'store' | 'bookCosts' | 'emit'>,
  runId: string,
  agentId: string | null,
  end: RunEnd | null,
): void {
  if (end?.type !== 'error' || !end.usage) return;
  engine.bookCosts(runId, agentId, { usage: end.usage, sessionRef: end.sessionRef ?? null });
  engine.emit({ type: 'costs.updated', costs: engine.store.costs(null) });
}

/** Once: the one limit takes the place of the budgets that agents had, and the owner is told. */
export function migrateBudgets(engine: Pick<Engine, 'store' | 'emitMessage'>): void {
  const { store } = engine;
  const message = store.transaction(() => {
    const migrated = migrateBudgetSettings(store);
    const chat = migrated?.notify ? store.norvChat(null, OWNER_ID) : null;
    if (!migrated || !chat) return null;
    const { enabled, monthlyEur } = migrated.settings;
    const text =
      `Kostengrenze gilt jetzt für das ganze Team${enabled ? '' : ' (zurzeit aus)'}: ${fmtEur(monthlyEur)}/Monat, ` +
      `diesen Monat schon ${fmtEur(store.monthSpentEur())}. Budgets pro Agent, Auftrag oder Lauf gibt es nicht ` +
      `mehr — ${enabled ? 'ändern' : 'einschalten'} unter Einstellungen › Kosten.`;
    return store.addMessage({ chatId: chat.id, author: 'system', text });
  });
  if (message) engine.emitMessage(message, false);
}

/** Whoever knows the address of an artifact or a webhook can cause such a wake-up. */
export function externalWake(
  { store }: Pick<Engine, 'store'>,
  reason: WakeReason | null | undefined,
): boolean {
  if (reason?.kind === 'artifact') return true;
  return reason?.kind === 'routine' && store.routine(reason.routineId)?.trigger === 'webhook';
}

/** Once a day and chat, since strangers decide how often it happens. */
export function externalHarnessNote(
  engine: Pick<Engine, 'store' | 'now' | 'emitMessage'>,
  chatId: string,
): void {
  const { store } = engine;
  const key = `external-harness:${chatId}`;
  const today = engine.now().toISOString().slice(0, 10);
  if (store.readHeartbeat(key)?.value === today) return;
  store.writeHeartbeat(key, today);
  const text = `Weckruf nicht gestartet: ${EXTERNAL_HARNESS_STOP}.`;
  engine.emitMessage(store.addMessage({ chatId, author: 'system', text }), true);
}
