/** Stores the result of a turn and reports it to the requester: a chat, a round, a call or a wake-up. */

import { errorText } from '@norv/shared/errors';
import type { Message } from '@norv/shared/records/message';
import { attempt } from '#db/attempt.ts';
import { skipDuringOutage } from '#db/outage.ts';
import { REFUSED_MAX } from '#db/store/messages.ts';
import { areWordsRefused, isAborted, type RunEnd } from '#runtime/adapter.ts';
import { readableError } from '#services/budget/texts.ts';
import { noteForAgent, tellOfMissingFiles } from '#services/node/hub/run-files.ts';
import type { RunOutcome } from '#services/routines/types.ts';
import type { TaskFlags } from '#services/tasks/types.ts';
import { isSilent } from '#services/wake-ups.ts';
import { finishCallTurn } from '../call/call-turn.ts';
import type { Engine } from '../index.ts';
import { turnFlags } from '../tools/turn-flags.ts';
import type { Bubble, CallTurn } from '../types.ts';
import { safetyNet, tellOfMissingReminder } from '../wake/commitments.ts';
import { finishWakeCall } from '../wake/wake-calls.ts';
import { sessionOf } from './prepare.ts';
import { type Answer, isStopped, isWoken, removeStarting, type Turn } from './turn.ts';
import { finishAnswer, NO_RESULT } from './turn-end.ts';
import { noteAnswered } from './unanswered.ts';

/** A note that the agent reads as soon as the machine is back or the person writes again. */
const CUT_OFF =
  'Deine letzte Antwort brach ab, weil die Verbindung zu dem Rechner weg war, auf dem du gearbeitet hast. Sieh nach, ob dein letzter Schritt noch getan wurde, und mach jetzt da weiter, wo du aufgehört hast, wenn dein Gegenüber nichts anderes will. Später geht es nicht von selbst weiter. Was du dort zuletzt geschrieben hast, kann noch fehlen.';
/** The harness tells the agent that its last call was not carried out. But a mail that is under way still goes out. */
const STOPPED =
  'Dein Gegenüber hat deine letzte Antwort gestoppt. Ihr letzter Schritt kann trotzdem noch getan worden sein: Sieh nach, bevor du ihn wiederholst.';
/** A note for the agent's next turn, which is usually the same wake-up again. */
const WAKE_CUT_OFF =
  'Ein Weckruf brach ab, weil die Verbindung zu dem Rechner weg war, auf dem du gearbeitet hast. Kommt er noch einmal, sieh zuerst nach, welche Schritte schon getan sind, und wiederhole sie nicht. Was du dort zuletzt geschrieben hast, kann noch fehlen.';

export function finishTurn(engine: Engine, turn: Turn, answer: Answer): void {
  const { agent, chat, runId, bubble, options } = turn;
  const { call, wakeCall, onEnd } = options;
  const end: RunEnd = answer.end ?? { type: 'error', message: NO_RESULT };
  removeStarting(engine, turn);
  try {
    if (bubble) {
      finishBubble(engine, turn, bubble, answer, end);
    } else if (call) {
      finishCall(engine, turn, call, answer, end);
    } else if (wakeCall) {
      const isCutOff = answer.wasRead && answer.lostMachine !== null;
      const comesAgain = !answer.wasRead || isCutOff;
      const run = { runId, agent, chat, reason: wakeCall, begun: turn.mark.begun, comesAgain };
      const message = finishWakeCall(engine, run, said(answer, end), end, (outcome) => {
        if (isCutOff && outcome.kind === 'blocked') noteForAgent(engine.store, chat.id, WAKE_CUT_OFF);
        onEnd?.(outcome);
      });
      if (message) followUp(engine, turn, answer, message.text, message);
    }
    if (answer.compacted) engine.memory.forgetApplied(chat.id);
  } finally {
    engine.updateAgentStatus(agent.id);
  }
}

/** The answer's text: that of the final event if there is one, since the streamed text may hold abandoned attempts. */
export function said({ text }: Answer, end: RunEnd | null): string {
  return (end?.type === 'done' && end.text) || text;
}

/** The messages since the agent's last answer or post. The vendor may have refused any of them. */
function newMessages({ store }: Engine, { agent, chat, fromMessage, options }: Turn): string[] {
  const messages = options.group
    ? store.messagesAfter(chat.id, store.groupSession(chat.id, agent.id).readUntil, REFUSED_MAX)
    : store.unansweredUntil(chat.id, fromMessage ?? '', null, REFUSED_MAX);
  return messages.map(({ id }) => id);
}

function leaveOutRefused(engine: Engine, turn: Turn): void {
  const { store, memory } = engine;
  const { agent, chat, options } = turn;
  const refused = newMessages(engine, turn);
  store.leaveOutRefused(chat.id, refused);
  if (!options.group) return;
  // A search would bring them back into a prompt. Agents' posts among them have been read, and stay.
  for (const id of refused) if (store.message(id)?.author === 'human') memory.removeSource('message', id);
  // The vendor would also refuse the other agents that have yet to read the message. Messages that an agent of the
  // round has read are harmless.
  const unread = store.messagesAfter(chat.id, store.newestReadInRound(chat.id), REFUSED_MAX);
  const messageIds = unread.map(({ id }) => id);
  store.leaveOutRefused(chat.id, messageIds, agent.harness);
}

function finishBubble(engine: Engine, turn: Turn, { messageId }: Bubble, answer: Answer, end: RunEnd): void {
  const { store } = engine;
  const { agent, chat, runId, options } = turn;
  const { group } = options;
  const { recalled, counters } = answer;
  const done = end.type === 'done';
  // An agent that was woken answers "STILL" when it has nothing to say.
  const isSilentWake = group?.wake === true && isSilent(said(answer, end).trim());
  const passed = group && done ? (counters.passed ?? (isSilentWake ? '' : null)) : null;

  if (done && recalled?.used.length) store.updateMessage(messageId, { recalled: recalled.used });
  const finalText = passed === null ? undefined : '';
  finishAnswer(engine, runId, agent.id, messageId, answer.text, end, finalText, () => {
    // A stop has ended the decisions that the turn knew. After a failure, a later turn tells them again.
    if (done || isStopped(turn)) engine.chatRun.cardsTold(answer.toldCards);
    if (areWordsRefused(end)) leaveOutRefused(engine, turn);
    if (goesOnThere(turn, answer) && !done && options.messageId) {
      const { deviceId } = answer.lostMachine ?? {};
      const entry = { cause: 'machine', ref: options.messageId, agentId: agent.id, chatId: chat.id } as const;
      engine.waiting.add({ ...entry, text: deviceId });
      noteForAgent(store, chat.id, CUT_OFF, { isForAnswer: true });
    }
    options.onEnd?.(outcomeOf(turn, answer, end));
  });
  // A person who stops a turn expects no other reaction to the message, and no later attempt.
  if (isStopped(turn)) {
    noteAnswered(engine, turn, answer);
    const mayHaveActed = answer.toolCalled && !group;
    if (mayHaveActed) skipDuringOutage(() => noteForAgent(store, chat.id, STOPPED, { isForAnswer: true }));
  }
  if (passed !== null) {
    const text = passed ? `${agent.name} passt: ${passed}` : `${agent.name} passt`;
    const card = { type: 'group-note', kind: 'pass', agentId: agent.id, text } as const;
    const message = store.updateMessage(messageId, { card });
    if (message) engine.emit({ type: 'message.updated', message });
  }

  const message = store.message(messageId);
  // A pass has no text, and the answers of the others are archived with the same question.
  if (done && message) followUp(engine, turn, answer, message.text, passed === null ? message : null);
  // The agent has read the question, so no later turn answers it.
  else if (message && answer.wasRead) attempt('Nach einer Antwort', () => archive(engine, turn, message));
  group?.onEnd({
    messageId,
    text: message?.text ?? '',
    passed,
    isEmpty: isSilentWake && counters.passed === undefined && said(answer, end).trim() === '',
    ok: done,
    ...(end.type === 'error' && {
      error: readableError(engine.store, end.message, end.isUnreachable),
      stopped: isAborted(end),
      isUnreachable: end.isUnreachable,
      isCutOff: answer.lostMachine !== null && !isAborted(end),
    }),
    runId,
    tasks: counters.tasks,
    flags: flagsOf(engine, turn),
  });
}

/**
 * Whether the agent has already worked on a person's message when its machine was lost. Its session and its newest files
 * are there, so it goes on there.
 */
export function goesOnThere(turn: Turn, { lostMachine, text, toolCalled }: Answer): boolean {
  const { messageId, group, call, wakeCall } = turn.options;
  const isMessage = messageId !== undefined && !group && !call && !wakeCall;
  return lostMachine !== null && isMessage && !isStopped(turn) && (text !== '' || toolCalled);
}

function outcomeOf(turn: Turn, { wasRead }: Answer, end: RunEnd): RunOutcome {
  const { runId } = turn;
  if (end.type === 'done') return { kind: 'ok', runId };
  const stopped = isStopped(turn);
  if (!wasRead && !stopped) return { kind: 'blocked', reason: end.message };
  return { kind: 'error', reason: end.message, runId, stopped };
}

function finishCall(engine: Engine, turn: Turn, call: CallTurn, answer: Answer, end: RunEnd): void {
  const { agent, chat, runId } = turn;
  const text = said(answer, end);
  finishCallTurn(engine, runId, agent, chat, end);
  // The call archives its transcript when it ends.
  if (end.type === 'done') followUp(engine, turn, answer, text, null);
  call.onEnd({ text, end });
}

/**
 * Does what follows every answer, wherever the agent has given it: a promise without a commitment gets one, and the
 * archive gets the `message`. The answer is stored already, so a failure in here is only logged.
 */
function followUp(engine: Engine, turn: Turn, answer: Answer, text: string, message: Message | null): void {
  const { agent, chat, external, runId, options } = turn;
  const { lostMachine, mayHaveWritten } = answer;
  const { commitments, tasks } = answer.counters;
  if (lostMachine && mayHaveWritten) {
    const { deviceId } = lostMachine;
    attempt('Nach einer Antwort', () => tellOfMissingFiles(engine, { deviceId, runId, chatId: chat.id }));
  }
  attempt('Nach einer Antwort', () => {
    if (!commitments && !external) {
      safetyNet(engine, agent, chat, text, tasks, flagsOf(engine, turn));
      if (!isWoken(options) && !answer.toolCalled) tellOfMissingReminder(engine, agent, chat, text);
    }
    if (message) archive(engine, turn, message);
    rememberRecalled(engine, turn, answer);
  });
}

/** Archives an answer with its question. Facts are taken only from complete answers that no outsider has caused. */
function archive({ store, memory }: Engine, { chat, external, fromMessage }: Turn, answer: Message): void {
  const question = fromMessage ? store.message(fromMessage) : null;
  memory.indexPass(chat, question, answer, { harvest: !external && answer.status === 'done' });
}

/** On whose word the agent has answered. */
function flagsOf(engine: Engine, { agent, chat, external, options }: Turn): TaskFlags {
  const { chain = [], wakeCall = null, call, group } = options;
  return turnFlags(engine, {
    ...{ agent, chat, chain, wakeCall, external: external !== null },
    round: group?.flags,
    call: call !== undefined,
    unasked: call?.wakeCall === true,
  });
}

/** Records which memories the session has seen, so that later turns do not repeat them. */
function rememberRecalled(engine: Engine, turn: Turn, { recalled }: Answer): void {
  if (!recalled?.used.length) return;
  const chunkIds = recalled.used.map(({ chunkId }) => chunkId);
  engine.memory.rememberApplied(turn.chat.id, sessionOf(engine, turn), chunkIds);
}

/** Closes a run whose harness never started, and tells the round if there is one. The caller rethrows the error. */
export function startFailed(engine: Engine, turn: Turn, error: unknown): void {
  const { store } = engine;
  const { agent, chat, runId, bubble, options } = turn;
  const message = `Start gescheitert: ${errorText(error)}`;
  removeStarting(engine, turn);
  const report = () => options.onEnd?.({ kind: 'blocked', reason: message });
  if (bubble) {
    const end = { type: 'error', message } as const;
    finishAnswer(engine, runId, agent.id, bubble.messageId, '', end, undefined, report);
  } else {
    store.transaction(() => {
      store.endRun(runId, 'error', { error: message });
      report();
    });
    const updated = store.chat(chat.id);
    if (updated) engine.emit({ type: 'chat.updated', chat: updated });
  }
  engine.updateAgentStatus(agent.id);
  options.group?.onEnd({
    messageId: bubble?.messageId ?? null,
    text: '',
    passed: null,
    ok: false,
    error: message,
    runId,
  });
}
