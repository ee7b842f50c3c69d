/** Pure functions that determine a task's status at the end of a run. */

import { sections, sentences } from '#prompts/text.ts';
import { limitOf, type RunEnd } from '#runtime/adapter.ts';
import {
  CLI_BUDGET_STOP,
  EXTERNAL_SHARE_STOP,
  EXTERNAL_TIME_STOP,
  isAboutBudget,
  isCapReached,
} from '#services/budget/texts.ts';
import { runsComputers } from '#services/node/lent-machines.ts';
import type { RunContext } from '../state.ts';
import { WAIT_STEPS } from '../status.ts';
import type { PauseReason } from '../types.ts';
import type { EarlyEnd, Outcome } from './record.ts';

export const CANCELLED_BY_YOU = 'Von dir abgebrochen.';
const RESUME_NOTE = '„Fortsetzen“ macht an derselben Stelle weiter.';
/** The reason for the pause of a run that a person has stopped. */
export const PAUSED_DURING_RUN: PauseReason = { hint: `Angehalten. ${RESUME_NOTE}` };
/** The same reason for a round, where others read it, too. */
export const pausedBy = (name: string): PauseReason => ({ hint: `Von ${name} angehalten. ${RESUME_NOTE}` });
/** The hint of a blocked task whose last message says why there is no result, or asks something. */
export const SEE_LAST_MESSAGE =
  'Ohne Ergebnis beendet — sieh dir die letzte Nachricht an und antworte im Chat, um weiterzumachen.';
const NO_RESULT = {
  hint: SEE_LAST_MESSAGE,
  obstacle: 'Ohne Ergebnis beendet.',
};
/**
 * The prompt after a stop at the spending cap. Does not say whether the last tool call was carried out, because that is
 * unknown: the harness may have stopped right before it.
 */
const GO_ON_AFTER_CAP = 'Mach genau da weiter, wo du aufgehört hast.';

/**
 * The reasons for which a run that was cut off waits, and goes on by itself later. The first one that holds counts.
 * A new reason also needs code that starts these tasks again, as `machine-waits.ts` and `model-waits.ts` do.
 */
const WAITS: readonly { waitsFor: keyof typeof WAIT_STEPS; holds(facts: EndFacts): boolean }[] = [
  { waitsFor: 'mac', holds: ({ context: { machine } }) => !!machine && !runsComputers(machine) },
  { waitsFor: 'model', holds: ({ end }) => end?.type === 'error' && end.isUnreachable === true },
];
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
  /** The step that says who has to sign in to an app again before an approved action can run; null if none waits. */
  signInStep: string | null;
  /** A person has decided a card, and the run that tells the agent is queued. */
  hasUntoldDecisions: boolean;
  hasSupplements: boolean;
  /** The task has a result, from this run or an earlier one. */
  hasEarlierResult: boolean;
  hasClosingText: boolean;
  /** The agent was only to report something that has not happened. */
  hasNothingToSay: boolean;
  pauseReason: PauseReason | undefined;
  /** Why the harness has no quota left, and the name of the harness or model that can take over, if any. */
  quota: { reason: string; replacement: string | null };
  /** More of the month's budget is left than this run could spend. */
  canSpendMore: boolean;
  /** The run has cost something. A run that was refused at its first request would be refused again at once. */
  hasSpent: boolean;
  /** Says that the cost limit is reached, and how the task can go on. */
  limitHint: string;
}

export function outcomeOf(facts: EndFacts): Outcome {
  const { end, context } = facts;
  if (facts.isCancelled) return { status: 'cancelled' };
  if (end?.type === 'done') return afterDone(facts);
  if (end?.aborted) return afterAbort(facts);
  // A run that is cut off at its closing sentence has done its part. A run that had to end for a new app has not.
  const settled = context.restart && !context.result ? null : withoutFurtherWork(facts);
  if (settled) return settled;
  const wait = WAITS.find(({ holds }) => holds(facts));
  if (wait) return waitingFor(wait.waitsFor);
  if (end && limitOf(end)) return afterQuota(facts);
  if (end?.fault) return errorOutcome(facts.title, end.message, end.message);
  return afterError(facts, end?.message ?? 'Lauf ohne Ergebnis beendet');
}

/** The outcome of a run that goes on by itself once its obstacle is gone. */
export function waitingFor(waitsFor: keyof typeof WAIT_STEPS): Outcome {
  return { status: 'waiting', step: WAIT_STEPS[waitsFor], waitsFor, hint: null };
}

export function errorOutcome(title: string, reason: string, hint = `Fehler: ${reason}`): Outcome {
  return {
    status: 'blocked',
    hint,
    line: { author: 'system', text: `„${title}“ ist hängen geblieben: ${reason}` },
  };
}

function afterDone(facts: EndFacts): Outcome {
  const { title, context, hasSupplements, hasClosingText } = facts;
  const { result, restart, checkReturned, supplementReturned } = context;
  if (restart && !result) {
    return goOn('macht mit den neuen Werkzeugen weiter', `${restart} Mach mit dem Auftrag weiter.`);
  }
  const settled = withoutFurtherWork(facts);
  if (settled) return settled;
  if (checkReturned) return goOn('bessert nach', sections(checkReturned, supplementReturned));
  if (supplementReturned || hasSupplements) {
    return goOn('macht mit deiner Ergänzung weiter', supplementReturned ?? '');
  }
  if (facts.hasEarlierResult || facts.hasNothingToSay) return { status: 'done', step: null, planDone: true };
  // The agent's last words say why there is no result.
  const line = hasClosingText
    ? undefined
    : ({ author: 'system', text: `„${title}“ endete ohne Ergebnis.` } as const);
  return { status: 'blocked', ...NO_RESULT, step: null, line };
}

/** The outcome of a run that has done its part: it waits for a person or has delivered the result. Null for others. */
function withoutFurtherWork({
  context,
  hasOpenCards,
  hasUntoldDecisions,
  signInStep,
}: EndFacts): Outcome | null {
  if (hasOpenCards) return WAITING_FOR_YOU;
  const signIn: Outcome | null = signInStep === null ? null : { status: 'waiting', step: signInStep };
  if (context.paused) return signIn ?? WAITING_FOR_YOU;
  if (hasUntoldDecisions) return { status: 'running', step: 'macht mit deiner Entscheidung weiter' };
  if (context.result) return { status: 'done', step: null, planDone: true };
  return signIn;
}

function goOn(step: string, followUp: string): Outcome {
  return { status: 'running', step, followUp };
}

function afterAbort({ title, context, pauseReason }: EndFacts): Outcome {
  if (context.timedOut) {
    const line = { author: 'system', text: `„${title}“: ${EXTERNAL_TIME_STOP}.` } as const;
    return { status: 'paused', hint: `${EXTERNAL_TIME_STOP}. ${RESUME_NOTE}`, line };
  }
  return context.pauseEnforced
    ? WAITING_FOR_YOU
    : { status: 'paused', ...(pauseReason ?? PAUSED_DURING_RUN) };
}

function afterQuota({ title, quota: { reason, replacement } }: EndFacts): Outcome {
  const outlook = replacement
    ? `„Fortsetzen“ läuft auf ${replacement} weiter.`
    : 'Kein Ersatz verfügbar — danach „Fortsetzen“.';
  const hint = `${reason}. ${outlook}`;
  return {
    status: 'blocked',
    hint,
    obstacle: `${reason}.`,
    line: { author: 'system', text: `„${title}“ angehalten: ${hint}` },
  };
}

function afterError(facts: EndFacts, message: string): Outcome {
  if (isCapReached(message)) return afterCap(facts);
  return isAboutBudget(message) ? budgetStop(facts) : errorOutcome(facts.title, message);
}

/**
 * The cap is only a part of the month's budget: while more is left, the task goes on. A task from outside waits for a
 * person instead.
 */
function afterCap(facts: EndFacts): Outcome {
  const { context, canSpendMore, hasSpent } = facts;
  const { restart, external } = context;
  if (canSpendMore && hasSpent && !external) {
    return goOn('macht weiter', sentences(restart, GO_ON_AFTER_CAP));
  }
  return budgetStop(facts);
}

function budgetStop({ title, context, canSpendMore, limitHint }: EndFacts): Outcome {
  const [reason, hint] =
    context.external && canSpendMore
      ? [EXTERNAL_SHARE_STOP, `${EXTERNAL_SHARE_STOP}. „Fortsetzen“ macht mit einem neuen Anteil weiter.`]
      : [CLI_BUDGET_STOP, limitHint];
  return { ...errorOutcome(title, reason, hint), obstacle: `${reason}.` };
}
