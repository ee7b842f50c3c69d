/** Every sentence about the cost limit, and who may read amounts. What all spent together is the owner's alone. */

import { fmtEur } from '@norv/shared/format';
import { isOwner, OWNER_ID } from '@norv/shared/people';
import type { Store } from '#db/store/index.ts';
import { ownerName } from '#services/people/profile.ts';
import { type BudgetWarning, readBudgetSettings } from './settings.ts';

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

/** The step of a task from outside that waits for its share. */
export const WAITING_FOR_BUDGET =
  'wartet, bis andere Läufe von außen fertig sind (Rest der Kostengrenze reserviert)';

/** A task from outside was stopped at its own share, while others still have theirs. */
export const EXTERNAL_SHARE_STOP =
  'Anteil am Rest der Kostengrenze erreicht (Läufe von außen teilen sich den Rest)';

/** A task from outside has worked for as long as one may without a break. */
export const EXTERNAL_TIME_STOP =
  'Nach 15 Minuten angehalten — so lange läuft ein Auftrag von außen höchstens am Stück';

/** What people read when nothing is left of the month. */
export function norvLimitText(store: Store, forOwner: boolean): string {
  if (!forOwner) {
    return `Die Kostengrenze ist erreicht. ${whoRaises(store)} kann sie unter Einstellungen › Kosten erhöhen.`;
  }
  const spent = fmtEur(store.monthSpentEur());
  const limit = fmtEur(readBudgetSettings(store).monthlyEur);
  return `Die Kostengrenze ist erreicht: ${spent} von ${limit} diesen Monat. Erhöhe sie unter Einstellungen › Kosten.`;
}

/** Who can raise the limit, without a full stop: more may follow. */
export function raiseHint(store: Store, forOwner: boolean): string {
  return forOwner
    ? 'Erhöhe die Kostengrenze unter Einstellungen › Kosten'
    : `${whoRaises(store)} kann die Kostengrenze unter Einstellungen › Kosten erhöhen`;
}

function whoRaises(store: Store): string {
  return ownerName(store) ?? 'Der Besitzer';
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
