/** Runs the approved version of a call exactly once. */

import { skipDuringOutage } from '#db/outage.ts';
import type { ApprovalRow } from '#db/store/approvals.ts';
import { hasRedactedSignature } from '#db/store/core.ts';
import { changedInput, changeOfCard } from '#services/approval/changed-input.ts';
import { versionToRun } from '#services/approval/policy/gate-order.ts';
import {
  type AskedCall,
  type FoundApproval,
  findApproval,
  isAskedAnew,
  isInTime,
} from '#services/approval/same-call.ts';
import { showUnused } from '#services/approval/unused.ts';
import { addWaitingPrompt, removeWaitingPrompts, unqueueDecision, type WaitingPrompt } from '../prompts.ts';
import type { TasksEngine } from '../state.ts';
import type { CheckResult } from '../types.ts';
import {
  type Action,
  addCallStep,
  askedCall,
  type Call,
  classifyInRun,
  denyBlocked,
  heldByWords,
} from './call.ts';

const BROKEN_SIGNATURE = 'Signatur geschwärzt — Link in dieser Fassung ungültig';

/**
 * Looks for an approval that was given for this action after its call had stopped waiting. The call then runs in the
 * approved version.
 *
 * Holds every action outside of Norvd back until the agent has read what may forbid it, also if the person has approved
 * it meanwhile.
 */
export function earlierApproval(engine: TasksEngine, call: Call): CheckResult | null {
  const asked = askedCall(engine, call);
  const isFresh = call.preset?.fresh === true;
  const found = isFresh ? null : findApproval(engine, { taskId: call.run.taskId }, asked);
  const actsOutside = call.run.news.mayActOutside(call.tool, call.classification.effect);
  const held = actsOutside ? heldByWords(engine, call, found?.approval) : null;
  if (held) return held;
  if (found) return runFound(engine, call, found);
  if (!isFresh) endOldApprovals(engine, call, asked);
  return null;
}

function runFound(
  engine: TasksEngine,
  call: Call,
  { approval, isApprovedVersion }: FoundApproval,
): CheckResult {
  const { run, tool, input, preset } = call;
  markUsed(engine, run.taskId, approval);
  if (isApprovedVersion) return runApproved(engine, call, approval.id, { addStep: true });

  const approved = { input: approval.inputChanged ?? approval.input, changed: true };
  const version = versionToRun({ tool, input, runDir: run.runDir }, approved);
  tellChange(engine, call, version, approval.id);
  const action = withInput(engine, call, version);
  // A preset describes the new call, but the step has to name the approved version, which runs.
  const card = preset && approval.messageId ? engine.store.message(approval.messageId)?.card : null;
  const classification =
    card?.type === 'approval' ? { ...action.classification, title: card.title } : action.classification;
  return runApproved(engine, { ...action, classification }, approval.id, { addStep: true });
}

/**
 * Shows on the cards of old approvals, and on one for the same action with another account, that nothing was carried
 * out. The person is asked anew.
 */
function endOldApprovals(engine: TasksEngine, call: Call, asked: AskedCall): void {
  const { store } = engine;
  const { taskId } = call.run;
  for (const approval of store.taskApprovals(taskId, call.tool, 'approved')) {
    const isValid =
      isInTime(engine, { taskId }, approval) && !isAskedAnew(engine, { taskId }, asked, approval);
    if (isValid) continue;
    markUsed(engine, taskId, approval);
    if (approval.messageId) showUnused(engine, approval.messageId);
  }
}

/** Marks the approval as used. Nobody has to tell the agent of it any more. */
function markUsed({ store }: TasksEngine, taskId: string, { id, messageId }: ApprovalRow): void {
  store.transaction(() => {
    store.approvalConsumed(id);
    unqueueDecision(store, taskId, messageId);
  });
}

/** Tells the agent what the person has changed on the card: with the answer of the call, a later one, or the next run. */
export function tellChange(
  engine: TasksEngine,
  { run: { taskId, news }, input: asked }: Action,
  approved: unknown,
  approvalId: string,
): void {
  const { store } = engine;
  const stored = (input: unknown) => store.maskedValue(input ?? {}, store.maskUser({ taskId }));
  const note = changedInput(stored(asked), stored(approved));
  if (!note) return;
  news.changed(note, () => {
    const card = store.approval(approvalId)?.messageId ?? undefined;
    const text = card ? changeOfCard(engine, card, note) : note;
    const prompt: WaitingPrompt = { from: 'norv', text, card };
    skipDuringOutage(() => addWaitingPrompt(store, taskId, prompt));
    return { text, onTold: () => skipDuringOutage(() => removeWaitingPrompts(store, taskId, [prompt])) };
  });
}

/**
 * Returns the action with another input. A preset classification is kept, because only the caller could make a new one.
 */
export function withInput(
  engine: TasksEngine,
  { run, tool, preset, classification }: Action,
  input: unknown,
): Action {
  return {
    run,
    tool,
    input,
    preset,
    classification: preset ? classification : classifyInRun(engine, run, tool, input),
  };
}

/**
 * Allows the approved version. Call after the approval was marked as consumed. Refuses the version if it is blocked by
 * now.
 */
export function runApproved(
  engine: TasksEngine,
  action: Action,
  approvalId: string,
  { addStep }: { addStep: boolean },
): CheckResult {
  if (action.classification.blocked !== undefined)
    return denyBlocked(engine, action, action.classification.blocked);
  if (hasRedactedSignature(JSON.stringify(action.input) ?? '')) {
    addCallStep(engine, action, ` (freigegeben; ${BROKEN_SIGNATURE})`, 'approved');
  } else if (addStep) {
    addCallStep(engine, action, ' (freigegeben)', 'approved');
  }
  const { tasks } = engine;
  const { taskId, news } = action.run;
  tasks.actionBegun(approvalId, news, tasks.state.runs.get(taskId)?.stop.signal);
  const files = tasks.approvalFiles(approvalId);
  return { behavior: 'allow', updatedInput: action.input, ...(files && { files }), approved: true };
}
