/** Posts the approval card of a task's call and waits for its decision. */

import { EFFECT_LABEL, reachesOutside } from '@norv/shared/approvals/effects';
import type { CardOf } from '@norv/shared/records/cards';
import { BROWSER_PREFIX } from '#runtime/browser-mcp.ts';
import { changeCard } from '#services/announce.ts';
import { reviewApproval } from '#services/approval/ceo/review.ts';
import { distinctTitle } from '#services/approval/distinct-title.ts';
import { versionToRun } from '#services/approval/policy/gate-order.ts';
import { approvalFilesKey } from '#services/approval/policy/planned-files.ts';
import { riskLine } from '#services/approval/policy/risk-line.ts';
import { fieldsOf } from '#services/approval/policy/text.ts';
import { findOpenCard } from '#services/approval/same-call.ts';
import { announceTaskNews } from '#services/ceo/task-news.ts';
import { CANCELLED, isRejectedByPerson, notApprovedResult, STOPPED } from '../cards/texts.ts';
import { canContinue, suspendRun } from '../cards/waits.ts';
import type { TasksEngine } from '../state.ts';
import { addStep, mustTask } from '../status.ts';
import type { CardOutcome, CheckResult } from '../types.ts';
import { isAccessKey } from './access.ts';
import { runApproved, tellChange, withInput } from './approved.ts';
import { askedCall, type Call, deny, heldByWords, otherPage, wording } from './call.ts';
import { ceoMayDecide } from './levels.ts';

/** Posts the card and waits. After a timeout or an abort the card stays open, and its decision starts a new run. */
export async function askPerson(engine: TasksEngine, call: Call, signal: AbortSignal): Promise<CheckResult> {
  const { store } = engine;
  const { run, tool, input } = call;
  const { approvalId, messageId, isNew, decided } = postCard(engine, call, signal);
  if (isNew) announceCard(engine, call, messageId);

  const outcome = await decided;
  if (outcome.kind === 'timeout') return deny(suspendRun(run));
  if (outcome.kind === 'aborted') return deny(STOPPED);
  // The click is newer than these words, but the person may not have thought of them. The approval stays valid.
  const held =
    outcome.kind === 'approved' && reachesOutside(call.classification.effect)
      ? heldByWords(engine, call, store.approval(approvalId))
      : null;
  if (held) return canContinue(engine, run) ? held : deny(CANCELLED);
  const isClick = outcome.kind === 'approved' && tool.startsWith(BROWSER_PREFIX);
  const obstacle = isClick ? await otherPage(engine, call, signal) : null;
  if (obstacle) return deny(canContinue(engine, run) ? obstacle : CANCELLED);
  // The approval of an access card was marked as used with its decision.
  const wasUsed =
    outcome.kind === 'approved' && !store.approvalConsumed(approvalId) && !isAccessKey(call.grant.key);
  if (!canContinue(engine, run)) return deny(CANCELLED);
  // Another call of this tool may have used the approval before this one continued.
  if (wasUsed) return askPerson(engine, call, signal);
  if (outcome.kind !== 'approved') {
    const message = notApprovedResult(outcome);
    if (outcome.kind !== 'instead') {
      return { behavior: 'deny', message, rejected: isRejectedByPerson(outcome) };
    }
    run.news.told(message);
    return { behavior: 'deny', message, instead: true };
  }
  const version = versionToRun({ tool, input, runDir: run.runDir }, outcome);
  if (outcome.changed) tellChange(engine, call, version, approvalId);
  return runApproved(engine, withInput(engine, call, version), approvalId, { addStep: false });
}

/** Lets the CEO decide the new card, or reports it to the person. */
function announceCard(engine: TasksEngine, call: Call, messageId: string): void {
  if (!ceoMayDecide(engine, call)) {
    announceTaskNews(engine, call.run.taskId, 'approval', messageId);
    return;
  }
  setImmediate(() => {
    reviewApproval(engine, messageId).catch((error) => console.warn('[norvd] CEO-Freigabe', error));
  });
}

/**
 * Stores approval, files, card and status in one transaction. The wait is registered before the events are emitted. If
 * an equal call has left its card open, the new call takes over that card.
 */
function postCard(
  engine: TasksEngine,
  call: Call,
  signal: AbortSignal,
): { approvalId: string; messageId: string; isNew: boolean; decided: Promise<CardOutcome> } {
  const { store, tasks } = engine;
  const { run, tool, input, preset, classification, grant, decision } = call;
  const { runId, taskId, agentId } = run;
  const { effect } = classification;
  const { chatId } = mustTask(engine, taskId);
  const { title: ownTitle, preview } = wording(engine, call);
  const asked = askedCall(engine, call);
  const open = preset?.fresh ? null : findOpenCard(engine, { taskId }, asked);
  return store.transaction(() => {
    const described = { ...asked, title: ownTitle, preview, messageId: open?.message.id };
    const title = distinctTitle(engine, chatId, described, classification.about);
    const approvalId =
      open?.card.approvalId ?? store.createApproval({ runId, taskId, agentId, tool, input, effect });
    if (open) store.renewApproval(approvalId, { runId, taskId, tool, input, effect });
    if (preset?.files) store.writeSetting(approvalFilesKey(approvalId), JSON.stringify(preset.files));
    const card: CardOf<'approval'> = {
      type: 'approval',
      approvalId,
      taskId,
      effect,
      title,
      tool,
      input: fieldsOf(input),
      preview,
      reason: decision.kind === 'allow' ? '' : decision.reason,
      risk: riskLine(tool, classification),
      status: 'open',
      grant,
      ...(classification.app && { app: classification.app }),
      ...(classification.confirmLabel && { confirmLabel: classification.confirmLabel }),
    };
    const message = open
      ? changeCard(engine, open.message.id, { ...open.card, ...card })
      : store.addMessage({ chatId, author: 'agent', agentId, taskId, card });
    if (!open) {
      store.setApprovalMessage(approvalId, message.id);
      store.afterCommit(() => engine.emitMessage(message, true));
    }

    addStep(
      engine,
      run,
      tool,
      effect,
      `${title} — wartet auf Freigabe (${EFFECT_LABEL[effect]})`,
      'waiting',
      input,
    );
    tasks.setStatus(taskId, 'waiting', { step: `wartet auf deine Freigabe: ${title}` });
    store.afterCommit(() => engine.updateAgentStatus(agentId));
    const decided = tasks.humanWait(run, message.id, signal);
    return { approvalId, messageId: message.id, isNew: !open, decided };
  });
}
