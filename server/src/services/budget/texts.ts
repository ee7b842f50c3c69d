/**
 * The texts about the cost limit and failed runs, and who may read which. Only the owner may know what everybody spent
 * together, and only the owner can sign in to Claude.
 */

import { fmtEur } from '@norv/shared/format';
import { isOwner, OWNER_ID } from '@norv/shared/team/people';
import { berlin, berlinTimestamp, monthText } from '#base/time/berlin-time.ts';
import type { Store } from '#db/store/index.ts';
import type { RunEnd, RunFault } from '#runtime/adapter.ts';
import { ownerName } from '#services/people/profile.ts';
import { type BudgetWarning, canSpendMore, readBudgetSettings } from './settings.ts';

/** Why a run did not start. Contains no amounts, because everybody in the chat can read it. */
export const NORV_LIMIT_REASON = 'Kostengrenze erreicht (Einstellungen › Kosten)';

/** The error of a run that the harness stopped because the remaining budget was used up. */
export const CLI_BUDGET_STOP = 'Rest der Kostengrenze erreicht';

/** The error of an answer that was stopped at its own spending cap while the month has more. It may be complete. */
export const COSTLY_ANSWER_STOP =
  'Diese Antwort wurde angehalten, weil sie viel gekostet hat. Ist sie nicht fertig, schreib „weiter“.';

/** Why an external run did not start on a harness other than Claude. */
export const EXTERNAL_HARNESS_STOP =
  'Läufe von außen (Webhook, Artefakt) nur mit Claude — nur dort prüft Norvd Freigaben';

/** Why an external run has to wait. */
export const EXTERNAL_BUDGET_HELD =
  'Den Rest der Kostengrenze haben gerade andere Läufe von außen reserviert — es geht weiter, sobald einer fertig ist';

/** The step shown for an external task that waits for its share of the budget. */
export const WAITING_FOR_BUDGET =
  'wartet, bis andere Läufe von außen fertig sind (Rest der Kostengrenze reserviert)';

/** Why an external task was stopped: it has used up its own share of the budget. */
export const EXTERNAL_SHARE_STOP =
  'Anteil am Rest der Kostengrenze erreicht (Läufe von außen teilen sich den Rest)';

/** Why an external task was stopped: its run has reached the time limit. */
export const EXTERNAL_TIME_STOP =
  'Nach 15 Minuten angehalten — so lange läuft ein Auftrag von außen höchstens am Stück';

/**
 * The text that people read once the limit is reached. Names the month, because people may read it in the next one.
 * `runningEur` are the estimated costs of runs that have not ended, if the limit is reached only with them.
 */
export function norvLimitText(store: Store, forOwner: boolean, runningEur = 0): string {
  if (!forOwner) {
    return `Die Kostengrenze ist erreicht. ${ownerAsSubject(store)} kann sie unter Einstellungen › Kosten erhöhen.`;
  }
  const spent = fmtEur(store.monthSpentEur() + runningEur);
  const limit = fmtEur(readBudgetSettings(store).monthlyEur);
  return `Die Kostengrenze ist erreicht: ${spent} von ${limit} im ${monthText(Date.now())}. Erhöhe sie unter Einstellungen › Kosten.`;
}

/**
 * Says why the limit has stopped a task, and both ways to go on. A higher limit alone does not continue the task. The
 * text is still true in the next month.
 */
export function taskLimitText(store: Store, forOwner: boolean, now: Date): string {
  const raise = forOwner ? 'Erhöhe sie' : `${ownerAsSubject(store)} kann sie erhöhen`;
  return `Die Kostengrenze für ${monthText(now)} ist erreicht. ${raise}. Danach oder ab ${nextMonthText(now)} geht es mit „Fortsetzen“ weiter.`;
}

function nextMonthText(now: Date): string {
  const { year, month } = berlin(now);
  return monthText(berlinTimestamp(year, month + 1, 1, 12, 0));
}

function ownerAsSubject(store: Store): string {
  return ownerName(store) ?? 'Der Besitzer';
}

/** The text of a budget warning to the owner, who may read it in the next month. */
export function warningText({ level, spentEur, limitEur }: BudgetWarning, now = new Date()): string {
  const amounts = `${fmtEur(spentEur)} von ${fmtEur(limitEur)} im ${monthText(now)}.`;
  if (level < 100) return `${level} % der Kostengrenze sind verbraucht: ${amounts}`;
  return `Die Kostengrenze ist erreicht: ${amounts} Neue Läufe starten erst wieder, wenn du sie unter Einstellungen › Kosten erhöhst (oder ab ${nextMonthText(now)}).`;
}

/**
 * A run's error as people may read it. When a harness stops at its spending cap, its error names the remaining dollars,
 * from which a member could calculate what everybody spent. Call once the run's costs are booked.
 */
export function shownRunError(store: Store, message: string): string {
  if (!isCapReached(message)) return message;
  return canSpendMore(store) ? COSTLY_ANSWER_STOP : CLI_BUDGET_STOP;
}

/**
 * A run's error as everybody in the chat may read it. Vendors report an overload as JSON, and the end of a quota in
 * English. Their own errors about a budget may name amounts.
 */
export function readableError(store: Store, error: string, isUnreachable = false): string {
  const text = shownRunError(store, error);
  if (isAboutBudget(text)) return CLI_BUDGET_STOP;
  if (/overloaded|\b529\b/i.test(text)) return 'das Modell ist überlastet';
  if (/\binternet\b/.test(text)) return 'das Modell ist nicht zu erreichen, vielleicht fehlt das Internet';
  if (isUnreachable || /^(?:API Error|Request timed out|Unable to connect)|[{}]/.test(text))
    return 'das Modell antwortet gerade nicht';
  if (/\b(?:usage|session|weekly) limit\b/i.test(text)) return 'das Kontingent des Modells ist aufgebraucht';
  return text;
}

/** Whether a run was stopped at its own spending cap. Searches the harness's own words, which come without an id. */
export function isCapReached(message: string): boolean {
  return /maximum budget|max_budget/i.test(message);
}

/** Whether a harness's error is about a budget: the run's cap, or a limit that the vendor's account has. */
export function isAboutBudget(message: string): boolean {
  return /budget/i.test(message);
}

/**
 * Tells the owner where to sign in to Claude. The settings know only whether there is a login, and call Claude ready also
 * if the vendor refuses that login, for example because it has expired.
 */
export const SIGN_IN_TO_CLAUDE =
  'Claude ist nicht angemeldet: Einstellungen › Modelle & Anmeldung › Claude, dort ein neues Token aus `claude setup-token` hinterlegen, auch wenn „bereit“ dabeisteht (Hilfe: D301).';

/** Replaces the harness's error message by a sentence for the chat's people if the error has a `fault`. */
export function endInOurWords<T extends RunEnd | null>(store: Store, chatId: string, end: T): T {
  if (end?.type !== 'error' || !end.fault || end.aborted) return end;
  return { ...end, message: faultText(store, chatId, end.fault) };
}

function faultText(store: Store, chatId: string, fault: RunFault): string {
  switch (fault) {
    case 'login':
      return ownerOnlyChat(store, chatId)
        ? SIGN_IN_TO_CLAUDE
        : `Claude ist nicht angemeldet. ${ownerAsSubject(store)} kann das unter Einstellungen › Modelle & Anmeldung mit einem neuen Token ändern, auch wenn dort „bereit“ steht.`;
    case 'image':
      return 'Ein Bild ließ sich nicht lesen, weil es beschädigt oder zu groß war. Schreib einfach weiter, oder schick es noch einmal als JPG oder PNG.';
    case 'files':
      return 'Die Bilder und Dateien waren zusammen zu groß. Schreib einfach weiter, oder schick sie in kleineren Teilen noch einmal.';
    case 'length':
      return 'Das war zu viel Text auf einmal. Schick ihn in kleineren Teilen.';
    case 'flagged':
      return 'Der Anbieter des Modells hat die Antwort auf diese Nachricht abgelehnt. Formulier sie anders, oder schreib einfach weiter.';
  }
}

/** Whether the owner is the only person who reads this chat. */
export function ownerOnlyChat(store: Store, chatId: string | null): boolean {
  return !store.sharedRound(chatId) && isOwner(store.chatOwner(chatId) ?? OWNER_ID);
}
