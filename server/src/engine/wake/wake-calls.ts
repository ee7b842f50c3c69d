/** Runs wake-ups: builds the prompt, passes them to rounds, and handles the agent's answer. */

import type { Agent } from '@norv/shared/records/agent';
import type { Chat } from '@norv/shared/records/chat';
import type { Message } from '@norv/shared/records/message';
import type { Commitment } from '@norv/shared/records/routine';
import type { Task } from '@norv/shared/records/task';
import { isCeo } from '@norv/shared/team/people';
import { retryUntilStored } from '#db/outage.ts';
import type { RunDone, RunEnd } from '#runtime/adapter.ts';
import { emitCosts } from '#services/announce.ts';
import { historyLines } from '#services/approval/later-words.ts';
import { bringBack } from '#services/news-place.ts';
import type { GroupPostResult } from '#services/rounds/index.ts';
import type { RunOutcome } from '#services/routines/types.ts';
import { workSoFar } from '#services/tasks/prompts.ts';
import { isSilent, SEE_WHAT_IS_DONE } from '#services/wake-ups.ts';
import type { Engine } from '../index.ts';
import { wakeUpFlags } from '../tools/turn-flags.ts';
import { withLastWords } from '../turn/context-texts.ts';
import { externalWake } from '../turn/costs.ts';
import { closeRun, NO_RESULT } from '../turn/turn-end.ts';
import { namingOthers } from '../turn/unanswered.ts';
import type { WakeOptions, WakeReason, WakeText } from '../types.ts';
import { wordsSince } from './commitments.ts';
import { wakePlace } from './place.ts';
import { APP_REQUEST_GONE, commitmentText, heartbeatText, type Occasion } from './wake-texts.ts';

/** A wake-up on its way to its agent. */
export interface WakeUp extends Omit<WakeOptions, 'externalHold'> {
  agentId: string;
  reason: WakeReason;
  /** Reports the outcome. Only the first one counts. */
  onEnd(outcome: RunOutcome): void;
}

/** The cause as it is when the turn begins. Null if there is nothing left to do. */
export function taken({ take, reason }: Pick<WakeUp, 'take' | 'reason'>): WakeReason | null {
  return take ? take() : reason;
}

/** Builds the prompt of a wake-up. Null if there is nothing left to do, in which case no turn runs. */
export function wakeCallText(engine: Engine, agentId: string, reason: WakeReason): WakeText | null {
  const { store, routines, live, requests } = engine;
  switch (reason.kind) {
    case 'routine':
      return withoutWords(routines.wakeCallText(reason.routineId, reason.calls));
    case 'artifact':
      return withoutWords(live.wakeText(reason.artifactId, reason.trigger, agentId));
    case 'app':
      return withoutWords(requests.wakeCallText(reason.messageId) ?? APP_REQUEST_GONE);
    case 'heartbeat': {
      const agent = store.agent(agentId);
      return withoutWords(agent && heartbeatText(agent, live.heartbeatText(agentId)));
    }
    case 'commitment': {
      const commitment = store.commitment(reason.commitmentId);
      if (commitment?.status !== 'open') return null;
      const occasion = occasionOf(engine, commitment);
      // A person has resumed the stuck task meanwhile, so the commitment waits for its end again.
      if (occasion.kind === 'task' && occasion.task && isWorking(occasion.task)) return null;
      const project = wakePlace(engine, agentId, reason)?.project;
      const chat = store.chat(commitment.chatId);
      const words = wordsSince(engine, commitment);
      const quoted = chat ? namingOthers(engine, chat, words) : words;
      return { text: commitmentText(commitment, occasion, project, historyLines(quoted)), quoted };
    }
  }
}

function withoutWords(text: string | null): WakeText | null {
  return text === null ? null : { text, quoted: [] };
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
    task: withLastWords(store, task),
    colleague,
    handBack,
    result,
    done: colleague && task.status !== 'done' ? workSoFar(engine, task) : '',
    handBackFiles: colleague && files.length > 0 ? engine.handBackFiles(task, files, colleague.name) : [],
    artifacts: store.artifacts({ taskId: task.id }),
  };
}

/** Passes the wake-up to the round, which schedules the turn and may drop it when people write. */
export function wakeInRound(engine: Engine, chat: Chat, wakeUp: WakeUp): void {
  const { agentId, onAnswerOpened, onStart, onRead, onEnd } = wakeUp;
  const reason = taken(wakeUp);
  const text = reason && engine.wakeCallText(agentId, reason)?.text;
  if (!text) {
    onEnd({ kind: 'none' });
    return;
  }
  let isNeeded = true;
  const answer = engine.groups.wake(
    chat.id,
    agentId,
    text,
    (result) => {
      if (!isNeeded) {
        void retryUntilStored(() => onEnd({ kind: 'none' }));
        return;
      }
      noteTasks(engine, reason, result);
      ringForReminder(engine, reason, result);
      const post = engine.store.message(result?.messageId ?? '');
      const shown = post !== null && hasShown(engine, agentId, chat.id, Date.parse(post.created));
      const isUnsaid = result?.isEmpty && !shown && isForTime(engine.store, reason);
      const outcome = outcomeOf(isUnsaid ? { ...result, ok: false, error: UNSAID } : result, shown);
      void retryUntilStored(() => onEnd(outcome));
    },
    {
      external: externalWake(engine, reason),
      flags: wakeUpFlags(engine, agentId, reason),
      // The turn may stand in the round for hours, for example during a pause.
      currentText: () => {
        const current = engine.wakeCallText(agentId, reason);
        isNeeded = current !== null || isAccepted(reason);
        return current?.text ?? null;
      },
      ...(reason.kind === 'artifact' && { artifactId: reason.artifactId, orders: reason.orders }),
      ...{ onAnswerOpened, onStart, onRead },
    },
  );
  if (answer === 'busy') {
    onEnd({ kind: 'blocked', reason: 'Die Runde ist pausiert oder wartet auf eine Antwort' });
  }
  if (answer === 'gone') {
    onEnd(
      reason.kind === 'routine'
        ? { kind: 'blocked', reason: 'Der Agent ist nicht mehr in der Runde' }
        : { kind: 'error', reason: 'Nicht mehr in der Runde' },
    );
  }
}

/**
 * Whether the wake-up is for calls of a webhook or work of a live page. They wait until a person switches the routine
 * or the page on again.
 */
function isAccepted(reason: WakeReason): boolean {
  return reason.kind === 'artifact' || (reason.kind === 'routine' && reason.calls !== undefined);
}

/** Notifies phones of a reminder. Other posts in rounds are silent. */
function ringForReminder(
  { store, push }: Engine,
  { kind }: WakeReason,
  result: GroupPostResult | undefined,
): void {
  if (kind !== 'commitment' && kind !== 'routine') return;
  const message = result?.ok && result.passed === null && result.messageId && store.message(result.messageId);
  if (message) push?.notice(message);
}

/** Notes the tasks that an artifact's wake-up created. Otherwise their end would wake the artifact again. */
function noteTasks({ rules }: Engine, reason: WakeReason, result: GroupPostResult | undefined): void {
  if (reason.kind !== 'artifact') return;
  for (const taskId of result?.tasks ?? []) rules.noteWakeTask(taskId, reason.artifactId);
}

function outcomeOf(result: GroupPostResult | undefined, shown: boolean): RunOutcome {
  if (!result) {
    const reason = 'Die Runde ist weitergegangen, bevor die Routine dran war';
    return { kind: 'blocked', reason, again: 'later' };
  }
  const { ok, passed, error = 'Fehler in der Runde', stopped, runId, unread } = result;
  if (unread && !stopped) return { kind: 'blocked', reason: error };
  if (!ok) return { kind: 'error', reason: error, runId, stopped };
  return { kind: passed === null || shown ? 'ok' : 'silent', runId };
}

interface WakeRun {
  runId: string;
  agent: Agent;
  chat: Chat;
  reason: WakeReason;
  /** When the turn began, in epoch milliseconds. */
  begun: number;
  /** Whether a failed run is repeated unless a person stops it: the agent has not begun, or has lost its machine. */
  comesAgain: boolean;
}

const UNSAID = `der Agent hat nichts dazu geschrieben. ${SEE_WHAT_IS_DONE}`;
/** How many of a chat's newest messages are searched for what the agent has shown in its turn. */
const SHOWN_MAX = 20;

/**
 * Closes the run of a wake-up and posts the agent's answer, if there is one, which is returned. Failures are not posted
 * as messages. `onEnd` gets the outcome in the transaction that stores it.
 */
export function finishWakeCall(
  engine: Engine,
  run: WakeRun,
  text: string,
  runEnd: RunEnd | null,
  onEnd: (outcome: RunOutcome) => void,
): Message | null {
  const isUnsaid =
    runEnd?.type === 'done' &&
    !text.trim() &&
    isForTime(engine.store, run.reason) &&
    !hasShown(engine, run.agent.id, run.chat.id, run.begun);
  const end: RunEnd | null = isUnsaid ? { ...runEnd, type: 'error', message: UNSAID } : runEnd;
  const message = end?.type === 'done' ? answered(engine, run, text.trim(), end, onEnd) : null;
  if (end?.type !== 'done') failed(engine, run, end, onEnd);
  const updated = engine.store.chat(run.chat.id);
  if (updated) engine.emit({ type: 'chat.updated', chat: updated });
  return message;
}

/**
 * Whether the agent has shown something in the chat since its turn began, such as a card. Ask this after a turn without
 * a word. Models end some turns so after a tool call, while an agent that has nothing to say answers "STILL".
 */
function hasShown({ store }: Engine, agentId: string, chatId: string, begun: number): boolean {
  return store
    .messages(chatId, SHOWN_MAX, true)
    .filter(({ created }) => Date.parse(created) >= begun)
    .some((message) => message.agentId === agentId && message.card?.type !== 'group-note');
}

/** Whether the turn was for a reminder or a scheduled routine. */
function isForTime(store: Engine['store'], reason: WakeReason): boolean {
  if (reason.kind === 'routine') return store.routine(reason.routineId)?.trigger === 'time';
  return reason.kind === 'commitment' && store.commitment(reason.commitmentId)?.trigger === 'time';
}

function answered(
  engine: Engine,
  { runId, agent, chat, reason, begun }: WakeRun,
  text: string,
  end: RunDone,
  onEnd: (outcome: RunOutcome) => void,
): Message | null {
  const { store } = engine;
  const silent = isSilent(text);
  const project = silent ? null : wakePlace(engine, agent.id, reason)?.project;
  const shown = project && !text.includes(project) ? `Zum archivierten Projekt „${project}“: ${text}` : text;
  // Store the answer and the end of its cause together. After a crash in between, the agent would be woken again.
  const message = closeRun(engine, runId, agent.id, end, () => {
    const kind = silent && !hasShown(engine, agent.id, chat.id, begun) ? 'silent' : 'ok';
    onEnd({ kind, runId });
    if (reason.kind === 'heartbeat' && !silent) countUnanswered(engine, agent.id);
    const { action, object } = auditOf(store, agent, reason);
    store.audit(agent.id, action, object, { silent });
    if (silent) return null;
    bringBack(store, store.chat(chat.id) ?? chat);
    return store.addMessage({ chatId: chat.id, author: 'agent', agentId: agent.id, text: shown, runId });
  });
  emitCosts(engine, chat.projectId);
  // A reminder rings even if a page has shown it, because its person may have just left. Phones ring once for a
  // message, so this call comes before the event.
  if (message && (reason.kind === 'routine' || isForTime(store, reason))) engine.push?.notice(message);
  if (message) engine.emitMessage(message, false);
  return message;
}

function countUnanswered({ store }: Engine, agentId: string): void {
  const key = `unanswered:${agentId}`;
  store.writeSetting(key, String(Number(store.readSetting(key)?.value ?? 0) + 1));
}

function auditOf(
  store: Engine['store'],
  agent: Agent,
  reason: WakeReason,
): { action: string; object: string } {
  switch (reason.kind) {
    case 'heartbeat':
      return { action: 'heartbeat.run', object: agent.id };
    case 'app':
      return { action: 'app.wake_call', object: agent.id };
    case 'routine':
      return { action: 'routine.run', object: reason.routineId };
    case 'artifact':
      return { action: 'artifact.wake_call', object: reason.artifactId };
    case 'commitment': {
      const isCancelled = store.commitment(reason.commitmentId)?.status === 'cancelled';
      return {
        action: isCancelled ? 'commitment.cancelled' : 'commitment.fulfilled',
        object: reason.commitmentId,
      };
    }
  }
}

function failed(
  engine: Engine,
  { runId, agent, chat, reason, comesAgain }: WakeRun,
  end: RunEnd | null,
  onEnd: (outcome: RunOutcome) => void,
): void {
  const message = end?.type === 'error' ? end.message : NO_RESULT;
  closeRun(engine, runId, agent.id, end, (status) => {
    const stopped = status === 'cancelled';
    onEnd(
      comesAgain && !stopped
        ? { kind: 'blocked', reason: message }
        : { kind: 'error', reason: message, runId, stopped },
    );
    return null;
  });
  if (end?.usage) emitCosts(engine, chat.projectId);
  if (reason.kind === 'commitment') return;
  const occasion = LOG_NAME[reason.kind] ?? 'Herzschlag';
  console.warn(`[norvd] ${occasion}-Lauf fehlgeschlagen`, agent.name, message);
}

const LOG_NAME: Partial<Record<WakeReason['kind'], string>> = { routine: 'Routine', artifact: 'Artefakt' };
