/** Books the costs of runs and applies the monthly limit, which all people share. All bookings go through this file. */

import { join } from 'node:path';
import { fmtEur } from '@norv/shared/format';
import { OWNER_ID } from '@norv/shared/team/people';
import type { RunDone, RunEnd } from '#runtime/adapter.ts';
import { PriceList } from '#runtime/prices.ts';
import { tellPeople } from '#services/announce.ts';
import { estimatedUsage, storedEstimate } from '#services/budget/estimates.ts';
import { migrateBudgetSettings, norvRemainingEur } from '#services/budget/settings.ts';
import { EXTERNAL_HARNESS_STOP, norvLimitText, ownerOnlyChat } from '#services/budget/texts.ts';
import type { LlmBooks } from '#services/harness/llm-proxy/index.ts';
import type { Engine } from '../index.ts';
import type { WakeReason } from '../types.ts';

/** Must include every booking so far, so do not cache the result. */
export function norvRemaining({ store }: Pick<Engine, 'store'>): number {
  return norvRemainingEur(store);
}

export function norvLimitNote(
  { store }: Pick<Engine, 'store'>,
  chatId: string | null,
  runningEur?: number,
): string {
  return norvLimitText(store, ownerOnlyChat(store, chatId), runningEur);
}

/**
 * The cap is the largest power of two within the remaining budget. The harness tells the model its cap, from which a
 * member could otherwise calculate to the cent what everybody has spent. The harness counts only the spending of this
 * process, even in a resumed session.
 */
export function maxBudgetUsd(
  { daemonOptions }: Pick<Engine, 'daemonOptions'>,
  budgetLeftEur: number,
): number | undefined {
  if (!Number.isFinite(budgetLeftEur)) return undefined;
  const leftUsd = Math.max(MIN_CAP_USD, budgetLeftEur / daemonOptions.usdEur);
  return Math.max(MIN_CAP_USD, 2 ** Math.floor(Math.log2(leftUsd)));
}

const MIN_CAP_USD = 0.01;

/**
 * Whether a process that was started when `startedWithEur` were left this month can serve another turn. More may be
 * left in a new month or after a change of the limit, and after much spending the process's own cap is nearly reached.
 */
export function budgetStillFits(engine: Pick<Engine, 'norvRemaining'>, startedWithEur: number): boolean {
  const leftEur = engine.norvRemaining();
  return leftEur <= startedWithEur && leftEur >= startedWithEur * KEPT_SHARE;
}

/** A process keeps serving turns as long as this share of what was left at its start is still left. */
const KEPT_SHARE = 0.75;

export function bookCosts(
  engine: Pick<Engine, 'store' | 'daemonOptions' | 'budgetWarning' | 'emitMessage' | 'push'>,
  runId: string,
  agentId: string | null,
  end: Pick<RunDone, 'usage' | 'sessionRef'>,
): void {
  noteCosts(engine, runId, agentId, end);
  engine.budgetWarning();
}

/** Books costs without the budget warning, for use in a transaction. Call `budgetWarning` after the commit. */
export function noteCosts(
  { store, daemonOptions }: Pick<Engine, 'store' | 'daemonOptions'>,
  runId: string,
  agentId: string | null,
  { usage, sessionRef }: Pick<RunDone, 'usage' | 'sessionRef'>,
): void {
  store.bookCosts({ ...usage, runId, agentId, eur: usage.usd * daemonOptions.usdEur, sessionRef });
}

/** Without this booking, a run that hit its cap would leave the whole budget to the next one. */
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

/** One-time migration from per-agent budgets to the shared limit, with a note to the owner. */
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

/** Whether outsiders can trigger this wake-up. Anybody with the URL of an artifact or a webhook can. */
export function externalWake(
  { store }: Pick<Engine, 'store'>,
  reason: WakeReason | null | undefined,
): boolean {
  if (reason?.kind === 'artifact') return true;
  return reason?.kind === 'routine' && store.routine(reason.routineId)?.trigger === 'webhook';
}

/**
 * Posts a note that a wake-up by outsiders did not start, because it cannot run on this harness. At most once per chat
 * and day, since outsiders control the rate.
 */
export function externalHarnessNote(
  engine: Pick<Engine, 'store' | 'now' | 'emitMessage' | 'push'>,
  chatId: string,
): void {
  const { store } = engine;
  const key = `external-harness:${chatId}`;
  const today = engine.now().toISOString().slice(0, 10);
  if (store.readSetting(key)?.value === today) return;
  store.writeSetting(key, today);
  tellPeople(engine, chatId, `Weckruf nicht gestartet: ${EXTERNAL_HARNESS_STOP}.`);
}

/** The books for the model proxy, which counts what the requests of agents' containers cost. */
export function llmBooks(
  engine: Pick<Engine, 'store' | 'daemonOptions' | 'norvRemaining' | 'bookCosts' | 'emit'>,
): LlmBooks {
  const { store, daemonOptions } = engine;
  return {
    prices: new PriceList(join(daemonOptions.dataDir, 'prices.json')),
    remaining: () => engine.norvRemaining() / daemonOptions.usdEur,
    booked: (runIds) => store.costsForRuns(runIds) / daemonOptions.usdEur,
    pending: (runIds) => runIds.reduce((usd, id) => usd + storedEstimate(engine, id), 0),
    haveEnded: (runIds) => runIds.every((id) => store.runStatus(id) !== 'running'),
    book(usd, { runId, agentId, model }) {
      console.warn(
        `[norvd] ${fmtEur(usd * daemonOptions.usdEur)} verbraucht, die kein Lauf gemeldet hat (${agentId ?? 'norv'})`,
      );
      engine.bookCosts(runId, agentId, { usage: estimatedUsage(usd, model), sessionRef: null });
      engine.emit({ type: 'costs.updated', costs: store.costs(null) });
    },
  };
}
