/** Runs wake-ups: builds the prompt, passes them to rounds, and handles the agent's answer. */

import type { Agent } from '@norv/shared/records/agent';
import type { Chat } from '@norv/shared/records/chat';
import type { Message } from '@norv/shared/records/message';
import type { Commitment } from '@norv/shared/records/routine';
import type { Task } from '@norv/shared/records/task';
import { isCeo } from '@norv/shared/team/people';
import { skipDuringOutage } from '#db/outage.ts';
import type { RunDone, RunEnd } from '#runtime/adapter.ts';
import { emitCosts } from '#services/announce.ts';
import { publicRunError } from '#services/budget/texts.ts';
import type { GroupPostResult } from '#services/rounds/index.ts';
import type { RunOutcome } from '#services/routines/types.ts';
import { markBegun, unmarkBegun } from '#services/wake-ups.ts';
import type { Engine } from '../index.ts';
import { externalWake } from '../turn/costs.ts';
import { closeRun, NO_RESULT } from '../turn/turn-end.ts';
import type { WakeReason } from '../types.ts';
import { finishCommitment, settleCommitment } from './commitments.ts';
import { markTold, postponeCommitment, withStuckTask } from './waiting-commitments.ts';
import { APP_REQUEST_GONE, commitmentText, heartbeatText, type Occasion } from './wake-texts.ts';

/** Builds the prompt of a wake-up. Null if there is nothing left to do, in which case no turn runs. */
export function wakeCallText(engine: Engine, agentId: string, reason: WakeReason): string | null {
  const { store, routines, live, requests } = engine;
  switch (reason.kind) {
    case 'routine':
      return routines.wakeCallText(reason.routineId);
    case 'artifact':
      return live.wakeText(reason.artifactId, reason.trigger, agentId);
    case 'app':
      return requests.wakeCallText(reason.messageId) ?? APP_REQUEST_GONE;
    case 'heartbeat': {
      const agent = store.agent(agentId);
      return agent && heartbeatText(agent, live.heartbeatText(agentId));
    }
    case 'commitment': {
      const commitment = store.commitment(reason.commitmentId);
      const occasion = commitment && occasionOf(engine, commitment);
      // A person has resumed the stuck task meanwhile, so the commitment waits for its end again.
      if (occasion?.kind === 'task' && occasion.task && isWorking(occasion.task)) return null;
      return commitment && occasion && commitmentText(commitment, occasion);
    }
  }
}

function isWorking({ status }: Pick<Task, 'status'>): boolean {
  return status !== 'done' && status !== 'blocked' && status !== 'cancelled';
}

function occasionOf(engine: Engine, { agentId, taskId, trigger, due }: Commitment): Occasion {
  const { store } = engine;
  if (trigger === 'time') {
    const now = engine.now();
    return { kind: 'time', now, due: due ? new Date(due) : now };
  }
  const task = taskId ? store.task(taskId) : null;
  if (!task) return { kind: 'task', task: null };

  const colleague = task.agentId && task.agentId !== agentId ? store.agent(task.agentId) : null;
  const handBack = colleague !== null && !isCeo(agentId) && task.delegatedBy === agentId;
  const result = store.resultCard(task.id);
  const files = (handBack && task.status === 'done' && result?.files) || [];
  return {
    kind: 'task',
    task,
    colleague,
    handBack,
    result,
    handBackFiles: colleague && files.length > 0 ? engine.handBackFiles(task, files, colleague.name) : [],
    artifacts: store.artifacts({ taskId: task.id }),
  };
}

/** Reports the start of a wake-up's run to the cause that waits for it. */
export function wakeStarted({ routines }: Engine, reason: WakeReason, runId: string): void {
  if (reason.kind === 'routine') routines.runStarted(reason.routineId, runId);
}

/** Reports to the cause of a wake-up that the model has read it. */
export function wakeRead({ store, routines, requests }: Engine, reason: WakeReason): void {
  if (reason.kind === 'commitment') skipDuringOutage(() => markBegun(store, reason.commitmentId));
  if (reason.kind === 'routine') routines.runRead(reason.routineId);
  if (reason.kind === 'app') requests.wakeRead(reason.messageId);
}

/** Passes the wake-up to the round, which schedules the turn and may drop it when people write. */
export function wakeInRound(engine: Engine, chat: Chat, agentId: string, cause: WakeReason): void {
  const reason = withStuckTask(engine, cause);
  const text = engine.wakeCallText(agentId, reason);
  if (text === null) {
    settleInRound(engine, reason, { kind: 'none' });
    return;
  }
  const answer = engine.groups.wake(
    chat.id,
    agentId,
    text,
    (result) => {
      noteTasks(engine, reason, result);
      settleInRound(engine, reason, outcomeOf(result));
    },
    {
      external: externalWake(engine, reason),
      ...(reason.kind === 'artifact' && { artifactId: reason.artifactId, chain: reason.chain }),
      onStart: (runId) => wakeStarted(engine, reason, runId),
      onRead: () => wakeRead(engine, reason),
    },
  );
  switch (answer) {
    case 'queued':
      return;
    case 'busy':
      settleInRound(engine, reason, {
        kind: 'blocked',
        reason: 'Die Runde ist pausiert oder wartet auf eine Antwort',
      });
      return;
    case 'gone':
      if (reason.kind === 'commitment') {
        finishCommitment(engine, reason.commitmentId, 'expired', 'Nicht mehr in der Runde');
      } else {
        settleInRound(engine, reason, {
          kind: 'blocked',
          reason: 'Der Agent ist nicht mehr in der Runde',
        });
      }
  }
}

/** Notes the tasks that an artifact's wake-up created. Otherwise their end would wake the artifact again. */
function noteTasks({ rules }: Engine, reason: WakeReason, result: GroupPostResult | undefined): void {
  if (reason.kind !== 'artifact') return;
  for (const taskId of result?.tasks ?? []) rules.noteWakeTask(taskId, reason.artifactId);
}

/** In a round, `unread` means that the agent got its turn and could not begin. */
type RoundOutcome = RunOutcome | { kind: 'unread'; reason: string };

function outcomeOf(result: GroupPostResult | undefined): RoundOutcome {
  if (!result) {
    return { kind: 'blocked', reason: 'Die Runde ist weitergegangen, bevor die Routine dran war' };
  }
  const { ok, passed, error = 'Fehler in der Runde', stopped, runId, unread } = result;
  if (unread && !stopped) return { kind: 'unread', reason: error };
  if (!ok) return { kind: 'error', reason: error, runId, stopped };
  return { kind: passed === null ? 'ok' : 'silent', runId };
}

/** Reports the outcome to the routine or commitment. A commitment that never got its turn is tried again later. */
function settleInRound(engine: Engine, reason: WakeReason, end: RoundOutcome): void {
  const outcome: RunOutcome = end.kind === 'unread' ? { kind: 'blocked', reason: end.reason } : end;
  if (reason.kind === 'routine') engine.routines.runEnd(reason.routineId, outcome);
  if (reason.kind === 'app') engine.requests.wakeEnded(reason.messageId, outcome, end.kind === 'unread');
  if (reason.kind !== 'commitment') return;
  const { commitmentId } = reason;
  if (end.kind === 'unread') {
    postponeCommitment(engine, commitmentId, end.reason);
  } else if (outcome.kind === 'blocked' || outcome.kind === 'none') {
    engine.woken.delete(commitmentId);
  } else if (outcome.kind === 'error') {
    finishCommitment(
      engine,
      commitmentId,
      'expired',
      outcome.stopped ? STOPPED : publicRunError(engine.store, outcome.reason),
    );
  } else {
    commitmentAnswered(engine, reason);
  }
}

const STOPPED = 'von dir gestoppt';

interface WakeRun {
  runId: string;
  agent: Agent;
  chat: Chat;
  reason: WakeReason;
  commitmentId: string | null;
  isRead: boolean;
}

/**
 * Closes the run of a wake-up and posts the agent's answer, if there is one. Failures are not posted as messages.
 * `isRead` says whether the agent has begun.
 */
export function finishWakeCall(
  engine: Engine,
  runId: string,
  agent: Agent,
  chat: Chat,
  text: string,
  end: RunEnd | null,
  reason: WakeReason,
  commitmentId: string | null,
  isRead = true,
): RunOutcome {
  const run = { runId, agent, chat, reason, commitmentId, isRead };
  const outcome = end?.type === 'done' ? answered(engine, run, text.trim(), end) : failed(engine, run, end);
  const updated = engine.store.chat(chat.id);
  if (updated) engine.emit({ type: 'chat.updated', chat: updated });
  return outcome;
}

function answered(engine: Engine, run: WakeRun, text: string, end: RunDone): RunOutcome {
  const { runId, agent, chat, reason, commitmentId } = run;
  const { store } = engine;
  const silent = isSilent(text);
  // Store the answer and the settled commitment together. After a crash in between, the agent would be woken again.
  const { message, card } = closeRun(engine, runId, agent.id, end, () => {
    const card = reason.kind === 'commitment' ? settleAnswered(store, reason) : null;
    endBegun(store, reason);
    if (reason.kind === 'heartbeat' && !silent) countUnanswered(engine, agent.id);
    const { action, object } = auditOf(agent, reason);
    store.audit(agent.id, action, object, { silent });
    const message = silent
      ? null
      : store.addMessage({ chatId: chat.id, author: 'agent', agentId: agent.id, text, runId });
    return { message, card };
  });
  if (commitmentId) engine.woken.delete(commitmentId);
  emitCosts(engine, chat.projectId);
  if (message) engine.emitMessage(message, false);
  if (card) engine.emit({ type: 'message.updated', message: card });
  return { kind: silent ? 'silent' : 'ok', runId };
}

/** Settles a commitment whose agent has answered. If its task is stuck, it stays open for the result. */
function settleAnswered(
  store: Engine['store'],
  { commitmentId, isTaskStuck }: Extract<WakeReason, { kind: 'commitment' }>,
): Message | null {
  return isTaskStuck
    ? markTold(store, commitmentId)
    : settleCommitment(store, commitmentId, 'fulfilled').card;
}

/** Like `settleAnswered`, for an answer that was stored or spoken before. */
export function commitmentAnswered(
  engine: Engine,
  reason: Extract<WakeReason, { kind: 'commitment' }>,
): void {
  engine.woken.delete(reason.commitmentId);
  const card = engine.store.transaction(() => settleAnswered(engine.store, reason));
  if (card) engine.emit({ type: 'message.updated', message: card });
}

/** Removes the entry of a begun wake-up. That of a commitment goes when it is settled. */
function endBegun(store: Engine['store'], reason: WakeReason): void {
  if (reason.kind === 'routine') unmarkBegun(store, reason.routineId);
  if (reason.kind === 'app') unmarkBegun(store, reason.messageId);
}

/** Whether the agent has nothing to say. Models may add a full stop or a short remark to the requested word. */
export function isSilent(text: string): boolean {
  return text === '' || /^still[.!]?$/i.test(text) || (text.length < 40 && /^STILL\b/.test(text));
}

function countUnanswered({ store }: Engine, agentId: string): void {
  const key = `unanswered:${agentId}`;
  store.writeSetting(key, String(Number(store.readSetting(key)?.value ?? 0) + 1));
}

function auditOf(agent: Agent, reason: WakeReason): { action: string; object: string } {
  switch (reason.kind) {
    case 'heartbeat':
      return { action: 'heartbeat.run', object: agent.id };
    case 'app':
      return { action: 'app.wake_call', object: agent.id };
    case 'routine':
      return { action: 'routine.run', object: reason.routineId };
    case 'artifact':
      return { action: 'artifact.wake_call', object: reason.artifactId };
    case 'commitment':
      return { action: 'commitment.fulfilled', object: reason.commitmentId };
  }
}

function failed(engine: Engine, run: WakeRun, end: RunEnd | null): RunOutcome {
  const { runId, agent, reason, commitmentId, isRead } = run;
  const message = end?.type === 'error' ? end.message : NO_RESULT;
  const stopped = closeRun(engine, runId, agent.id, end, (status) => {
    endBegun(engine.store, reason);
    return status === 'cancelled';
  });
  if (end?.usage) emitCosts(engine, run.chat.projectId);
  if (commitmentId && !isRead && !stopped) {
    postponeCommitment(engine, commitmentId, message);
  } else if (commitmentId) {
    finishCommitment(
      engine,
      commitmentId,
      'expired',
      stopped ? STOPPED : publicRunError(engine.store, message),
    );
  } else {
    const occasion = LOG_NAME[reason.kind] ?? 'Herzschlag';
    console.warn(`[norvd] ${occasion}-Lauf fehlgeschlagen`, agent.name, message);
  }
  return { kind: 'error', reason: message, runId, stopped };
}

const LOG_NAME: Partial<Record<WakeReason['kind'], string>> = { routine: 'Routine', artifact: 'Artefakt' };
