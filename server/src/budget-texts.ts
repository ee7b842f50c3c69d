/** Every sentence about the cost limit, and who may read amounts. What all spent together is the owner's alone. */

import { fmtEur } from '@norv/shared/format';
import { isOwner, OWNER_ID } from '@norv/shared/people';
import { type BudgetWarning, readBudgetSettings } from './budget-settings.ts';
import type { Store } from './db/store/index.ts';
import { ownerName } from './owner-profile.ts';

/** Why a run did not start, without amounts: everybody in the chat may read it. */
export const NORV_LIMIT_REASON = 'Kostengrenze erreicht (Einstellungen › Kosten)';

/** A harness stopped a run at what was left of the month. */
export const CLI_BUDGET_STOP = 'Rest der Kostengrenze erreicht';

/** Why a run that strangers caused did not start. */
export const EXTERNAL_HARNESS_STOP =
  'Läufe von außen (Webhook, Artefakt) nur mit Claude — nur dort prüft Norvd Freigaben';

/** Why a run that strangers caused has to wait. */
export const EXTERNAL_BUDGET_HELD =
  'Den Rest der Kostengrenze haben gerade andere Läufe von außen reserviert — es geht weiter, sobald einer fertig ist';

/** What people read when nothing is left of the month. */
export function norvLimitText(store: Store, forOwner: boolean): string {
  if (!forOwner) {
    return `Die Kostengrenze ist erreicht. ${ownerName(store) ?? 'Der Besitzer'} kann sie unter Einstellungen › Kosten erhöhen.`;
  }
  const spent = fmtEur(store.monthSpentEur());
  const limit = fmtEur(readBudgetSettings(store).monthlyEur);
  return `Die Kostengrenze ist erreicht: ${spent} von ${limit} diesen Monat. Erhöhe sie unter Einstellungen › Kosten.`;
}

/** The line that warns the owner. */
export function warningText({ level, spentEur, limitEur }: BudgetWarning): string {
  const amounts = `${fmtEur(spentEur)} von ${fmtEur(limitEur)} diesen Monat.`;
  if (level < 100) return `${level} % der Kostengrenze sind verbraucht: ${amounts}`;
  return `Die Kostengrenze ist erreicht: ${amounts} Neue Läufe starten erst wieder, wenn du sie unter Einstellungen › Kosten erhöhst (oder im nächsten Monat).`;
}

/**
 * A run's error as people may read it. A harness names the dollars that were left when it stops at its cap: from
 * them a member could work out what everybody spent.
 */
export function shownRunError(message: string): string {
  return /maximum budget|max_budget/i.test(message) ? CLI_BUDGET_STOP : message;
}

/** Whether nobody but the owner reads what is written into this chat. */
export function ownerOnlyChat(store: Store, chatId: string | null): boolean {
  return !store.sharedRound(chatId) && isOwner(store.chatOwner(chatId) ?? OWNER_ID);
}
