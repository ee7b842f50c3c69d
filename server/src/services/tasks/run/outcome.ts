/** Pure functions that determine a task's status at the end of a run. */

import { sections } from '#prompts/text.ts';
import { limitOf, type RunEnd } from '#runtime/adapter.ts';
import { CLI_BUDGET_STOP, EXTERNAL_SHARE_STOP, EXTERNAL_TIME_STOP } from '#services/budget/texts.ts';
import type { RunContext } from '../state.ts';
import type { EarlyEnd, Outcome } from './record.ts';

export const PAUSED_BY_YOU = 'Von dir angehalten.';
export const CANCELLED_BY_YOU = 'Von dir abgebrochen.';
const RESUME_NOTE = '„Fortsetzen“ macht an derselben Stelle weiter.';
export const NO_RESULT_HINT =
  'Ohne Ergebnis beendet — sieh dir die letzte Nachricht an und antworte im Chat, um weiterzumachen.';
const WAITING_FOR_YOU: Outcome = { status: 'waiting', step: 'wartet auf dich' };

/**
 * The end of a run that was paused, cancelled or stopped during its preparation. The call that stopped it has already
 * set the task's status.
 */
export const STOPPED = {
  kind: 'early',
  outcome: null,
  runEnd: { type: 'error', message: CANCELLED_BY_YOU, aborted: true },
} as const satisfies EarlyEnd;

export interface EndFacts {
  title: string;
  isCancelled: boolean;
  end: RunEnd | null;
  context: RunContext;
  hasOpenCards: boolean;
  /** A person has decided a card, and the run that tells the agent is queued. */
  hasUntoldDecisions: boolean;
  hasSupplements: boolean;
  /** The task has a result, from this run or an earlier one. */
  hasEarlierResult: boolean;
  hasClosingText: boolean;
  pauseHint: string | undefined;
  /** Why the harness has no quota left, and the name of the harness that can take over, if any. */
  quota: { reason: string; nextHarness: string | null };
  /** The run was limited to a share of the remaining budget, as external runs are. */
  hadShareOnly: boolean;
  /** The sentence that says who can raise the cost limit. */
  raiseHint: string;
}

export function outcomeOf(facts: EndFacts): Outcome {
  const { end } = facts;
  if (facts.isCancelled) return { status: 'cancelled' };
  if (end?.type === 'done') return afterDone(facts);
  if (end?.aborted) return afterAbort(facts);
  if (end && limitOf(end)) return afterQuota(facts);
  if (end?.fault) return withoutLineTwice(facts, errorOutcome(facts.title, end.message, end.message));
  return afterError(facts, end?.message ?? 'Lauf ohne Ergebnis beendet');
}

/** The hint of a task whose run was paused. A specific hint, such as that of a mission, replaces the default. */
export function pausedHint(hint: string | undefined): string {
  return hint && hint !== PAUSED_BY_YOU ? hint : `Angehalten. ${RESUME_NOTE}`;
}

export function errorOutcome(title: string, reason: string, hint = `Fehler: ${reason}`): Outcome {
  return {
    status: 'blocked',
    hint,
    line: { author: 'system', text: `„${title}“ ist hängen geblieben: ${reason}` },
  };
}

function afterDone(facts: EndFacts): Outcome {
  const { context, hasOpenCards, hasUntoldDecisions, hasSupplements, hasEarlierResult } = facts;
  const { result, restart, checkReturned, supplementReturned } = context;
  if (restart && !result) {
    return goOn('macht mit den neuen Werkzeugen weiter', `${restart} Mach mit dem Auftrag weiter.`);
  }
  if (context.paused || hasOpenCards) return WAITING_FOR_YOU;
  if (hasUntoldDecisions) return { status: 'running', step: 'macht mit deiner Entscheidung weiter' };
  if (result) return { status: 'done', step: null, planDone: true };
  if (checkReturned) return goOn('bessert nach', sections(checkReturned, supplementReturned));
  if (supplementReturned || hasSupplements) {
    return goOn('macht mit deiner Ergänzung weiter', supplementReturned ?? '');
  }
  if (hasEarlierResult) return { status: 'done', step: null, planDone: true };
  return { status: 'blocked', hint: NO_RESULT_HINT, step: null };
}

function goOn(step: string, followUp: string): Outcome {
  return { status: 'running', step, followUp };
}

function afterAbort({ title, context, pauseHint }: EndFacts): Outcome {
  if (context.timedOut) {
    const line = { author: 'system', text: `„${title}“: ${EXTERNAL_TIME_STOP}.` } as const;
    return { status: 'paused', hint: `${EXTERNAL_TIME_STOP}. ${RESUME_NOTE}`, line };
  }
  return context.pauseEnforced ? WAITING_FOR_YOU : { status: 'paused', hint: pausedHint(pauseHint) };
}

function afterQuota({ title, quota: { reason, nextHarness } }: EndFacts): Outcome {
  const outlook = nextHarness
    ? `„Fortsetzen“ läuft auf ${nextHarness} weiter.`
    : 'Kein Ersatz verfügbar — danach „Fortsetzen“.';
  const hint = `${reason}. ${outlook}`;
  return { status: 'blocked', hint, line: { author: 'system', text: `„${title}“ angehalten: ${hint}` } };
}

function afterError(facts: EndFacts, message: string): Outcome {
  const outcome = /budget/i.test(message) ? budgetStop(facts) : errorOutcome(facts.title, message);
  return withoutLineTwice(facts, outcome);
}

/** Leaves out the line for the chat if the agent's last words are already there. */
function withoutLineTwice({ hasClosingText }: EndFacts, outcome: Outcome): Outcome {
  return hasClosingText ? { ...outcome, line: undefined } : outcome;
}

function budgetStop({ title, hadShareOnly, raiseHint }: EndFacts): Outcome {
  return hadShareOnly
    ? errorOutcome(
        title,
        EXTERNAL_SHARE_STOP,
        `${EXTERNAL_SHARE_STOP}. „Fortsetzen“ macht mit einem neuen Anteil weiter.`,
      )
    : errorOutcome(title, CLI_BUDGET_STOP, `${CLI_BUDGET_STOP}. ${raiseHint}, dann „Fortsetzen“.`);
}
