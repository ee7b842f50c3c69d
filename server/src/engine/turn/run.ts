/** Runs one attempt at a turn, from creating its run record to closing it. */

import { errorText } from '@norv/shared/errors';
import { plainMentions } from '@norv/shared/messages/mentions';
import type { Message } from '@norv/shared/records/message';
import { cut } from '@norv/shared/text';
import { nullOnAbort } from '#base/async/null-on-abort.ts';
import { StorageError, skipDuringOutage } from '#db/outage.ts';
import { tx } from '#db/tx.ts';
import { abortedEnd, isAborted, limitOf, type RunEnd } from '#runtime/adapter.ts';
import { isEndedSession } from '#runtime/session-ref.ts';
import { endInOurWords } from '#services/budget/texts.ts';
import { Attachments } from '#services/files/attachments/index.ts';
import { runsComputers } from '#services/node/lent-machines.ts';
import type { Engine } from '../index.ts';
import type { Recall, RunAgentOptions, RunTimer } from '../types.ts';
import { closeWarm } from '../warm/warm-close.ts';
import { continueInChat } from './continue-in-chat.ts';
import { endOnceStored } from './ending.ts';
import { BETWEEN_TURNS } from './equipment.ts';
import { newProcess } from './new-process.ts';
import { finishTurn, goesOnThere, said, startFailed } from './outcome.ts';
import { prepare, searchTextOf, sessionOf } from './prepare.ts';
import { nextAttempt } from './retry.ts';
import { limitChatSession } from './session-limit.ts';
import { noteRead, readEvents } from './stream.ts';
import {
  type Answer,
  isStopped,
  type ReadyTurn,
  type Turn,
  type TurnInput,
  type TurnProcess,
} from './turn.ts';
import { NO_RESULT } from './turn-end.ts';
import { warmProcess } from './warm-process.ts';

/** The maximum length of the reply shown on a live artifact. */
const REPLY_MAX_CHARS = 600;

/** Runs one attempt and closes its run. Returns the options for a retry if the quota was exhausted, otherwise null. */
export async function runAttempt(engine: Engine, turn: Turn): Promise<RunAgentOptions | null> {
  const { call } = turn.options;
  const answer: Answer = {
    text: '',
    shownText: '',
    activity: null,
    toolCalled: false,
    mayHaveWritten: false,
    wasRead: false,
    toldCards: { keys: [], entries: [] },
    toldUntil: null,
    reader: { chats: [], until: null, elsewhere: null, quoted: [] },
    compacted: false,
    end: null,
    lostMachine: null,
    recalled: null,
    counters: { commitments: 0, tasks: [] },
  };
  if (turn.bubble) engine.liveTexts.set(turn.bubble.messageId, answer);
  if (call) call.continueInChat = () => continueInChat(engine, turn, answer);
  try {
    await runHarness(engine, turn, answer);
    answer.end = endInOurWords(engine.store, turn.chat.id, withLostMachine(turn, answer));
    let retryOptions: RunAgentOptions | null = null;
    await endOnceStored(engine, { ...turn, agentId: turn.agent.id }, () => {
      retryOptions = nextAttempt(engine, turn, answer);
      if (!retryOptions) finishTurn(engine, turn, answer);
    });
    return retryOptions;
  } finally {
    if (call) call.continueInChat = undefined;
    if (turn.bubble) engine.liveTexts.delete(turn.bubble.messageId);
  }
}

/**
 * Creates the run record and the bubble in one transaction, then shows the agent as working. If the transaction
 * fails, nothing was stored or emitted, so the call can be repeated.
 */
export function begin(engine: Engine, ready: ReadyTurn): Turn {
  const { store } = engine;
  const { chat, storedAgent, agent, forOwner, runtime, options } = ready;
  const { call, wakeCall } = options;
  const context = resolveTurnContext(engine, ready);

  // No bubble: a call writes to its chat only after hang-up, and a woken agent may have nothing to say. The retry of an
  // answer that goes on after hang-up has one.
  const hasNoBubble = (call && !options.retry?.responseId) || wakeCall;
  const { note, runId, response } = tx(store.db, () => {
    const text = hasNoBubble ? null : engine.harnessOrder.switchNote(chat.id, storedAgent, agent, forOwner);
    const note = text ? store.addMessage({ chatId: chat.id, author: 'system', text }) : null;
    const runId = store.startRun({
      agentId: agent.id,
      chatId: chat.id,
      kind: 'short',
      runtime: runtime.name,
      queuedMs: options.queuedAt ?? engine.now().getTime(),
    });
    const response = hasNoBubble ? null : openBubble(engine, ready, runId);
    options.onAnswerOpened?.(response?.id ?? null);
    return { note, runId, response };
  });

  if (note) engine.emitMessage(note, false);
  if (response) {
    const type = response.id === options.retry?.responseId ? 'message.updated' : 'message.new';
    engine.emit({ type, message: response });
  }
  emitChat(engine, chat.id);
  if (call) call.runId = runId;
  skipDuringOutage(() => engine.updateAgentStatus(agent.id));
  engine.foreignTurns.delete(chat.id);
  return { ...ready, ...context, runId, bubble: response && { messageId: response.id, chatId: chat.id } };
}

function resolveTurnContext(
  engine: Engine,
  { chat, prompt, agent, external, options }: ReadyTurn,
): Pick<Turn, 'liveArtifactId' | 'withTools' | 'fromMessage' | 'original'> {
  const { store } = engine;
  const { group, call, wakeCall, chain, messageId, cards } = options;
  const wakingId = wakeCall?.kind === 'artifact' ? wakeCall.artifactId : group?.artifactId;
  const requestedId = options.artifactId ?? wakingId ?? null;
  const liveArtifactId = requestedId && store.artifact(requestedId)?.live ? requestedId : null;
  const newestMessageId = () => (cards ? cards.lastMessageId : store.newestHumanMessage(chat.id));
  const answeredMessageId = call || wakeCall ? null : (messageId ?? newestMessageId());
  const fromMessage = group ? group.fromMessage : answeredMessageId;
  const request = fromMessage ? store.message(fromMessage) : null;
  return {
    liveArtifactId,
    withTools: engine.chatRun.on(agent, {
      group,
      wakeCall,
      call,
      external,
      chain,
      artifactId: liveArtifactId,
    }),
    fromMessage,
    original: request ? Attachments.shortText(request) : (call?.searchText ?? prompt),
  };
}

/** Creates the message that the answer streams into. A retry reuses the previous attempt's empty message. */
function openBubble({ store }: Engine, { chat, agent, options }: ReadyTurn, runId: string): Message {
  const { group, retry } = options;
  const reused = retry?.responseId
    ? store.updateMessage(retry.responseId, { text: '', status: 'streaming', runId })
    : null;
  if (reused) return reused;
  const added = store.addMessage({
    chatId: chat.id,
    author: 'agent',
    agentId: agent.id,
    status: 'streaming',
    runId,
    threadId: group?.threadId,
  });
  if (!group) return added;
  store.setMessageGroup(added.id, { cycleId: group.cycleId });
  const message = store.message(added.id);
  if (!message) throw new Error('The new message is missing');
  return message;
}

/** Gets a process, runs the turn in it and fills in `answer`. If the start fails, closes the run and rethrows. */
async function runHarness(engine: Engine, turn: Turn, answer: Answer): Promise<void> {
  const { chat, runId, liveArtifactId, options } = turn;
  const timer = engine.runTiming(runId, () => turn.bubble);
  let turnProcess: TurnProcess | null = null;
  try {
    const usesChatProcess = !options.group && !options.ownProcess;
    const sessionWasReset =
      usesChatProcess && limitChatSession(engine.store, chat.id, engine.now().getTime());
    // Memory search runs during start-up. It skips what the session has seen, so reset an oversized session first.
    const recall = startRecall(engine, turn);
    if (sessionWasReset) await closeWarm(engine, chat.id);
    // Calls go on without newer files, because their people do not wait.
    if (!options.call) await nullOnAbort(engine.mirror.beforeTurn(chat.projectId), turn.mark.stop.signal);

    turnProcess = await acquireProcess(engine, turn);
    const { counters, withoutComputer } = turnProcess;
    if (withoutComputer) postNote(engine, turn, withoutComputer);
    const countsBefore = { commitments: counters.commitments, tasks: counters.tasks.length };
    const { recalled, toldCards, toldUntil, reader, ...input } = await prepare(
      engine,
      turn,
      turnProcess,
      recall,
    );
    answer.recalled = recalled;
    answer.toldCards = toldCards;
    answer.toldUntil = toldUntil;
    answer.reader = reader;
    if (options.call) options.call.recalled = recalled?.used;

    await runInProcess(engine, turn, turnProcess, input, timer, answer);
    const { fallback } = turnProcess;
    if (fallback && failedBeforeOutput(answer) && fallback.isUseful()) {
      const { end } = answer;
      turnProcess.release();
      turnProcess = null;
      // Book the failed attempt now: the new process may use another session, or never report a figure.
      if (end?.usage?.usd) skipDuringOutage(() => engine.bookFailed(runId, turn.agent.id, end));
      await fallback.discard(end?.type === 'error' ? end.message : NO_RESULT);
      turnProcess = await newProcess(engine, turn, counters);
      if (turnProcess.withoutComputer && !withoutComputer)
        postNote(engine, turn, turnProcess.withoutComputer);
      answer.end = null;
      // The failed process may have given up the session that it resumed.
      const sessionNow = sessionOf(engine, turn);
      const sessionRef = isEndedSession(sessionNow) ? sessionNow : input.sessionRef;
      await runInProcess(engine, turn, turnProcess, { ...input, sessionRef }, timer, answer);
    }
    const { machine } = turnProcess;
    if (machine && !runsComputers(machine)) answer.lostMachine = machine;
    answer.counters = {
      commitments: counters.commitments - countsBefore.commitments,
      tasks: counters.tasks.slice(countsBefore.tasks),
      passed: counters.passed,
    };
  } catch (error) {
    if (!isStopped(turn)) {
      await endOnceStored(engine, { ...turn, agentId: turn.agent.id }, () =>
        startFailed(engine, turn, error),
      );
      throw error;
    }
    answer.end = abortedEnd();
  } finally {
    if (turnProcess?.gate && answer.toolCalled) void engine.chatRun.commitProject(turnProcess.gate);
    void engine.ownFolders.afterRun(runId);
    turnProcess?.release();
    timer.store();
    if (liveArtifactId) reportArtifactIdle(engine, turn, liveArtifactId, answer);
  }
}

/** Says in plain words that the turn has lost its machine. The command line's error only names the process. */
function withLostMachine(turn: Turn, answer: Answer): RunEnd | null {
  const { end, lostMachine } = answer;
  if (!lostMachine || end?.type === 'done' || (end && isAborted(end))) return end;
  const { closed, hello } = lostMachine;
  const [reason, condition] = closed
    ? [`Die Verbindung zu ${hello.name} ist abgebrochen.`, 'die Verbindung wieder da ist']
    : [`Docker auf ${hello.name} läuft nicht mehr.`, 'es wieder läuft'];
  const outlook = goesOnThere(turn, answer)
    ? ` Es geht weiter, sobald ${condition} oder du etwas schreibst.`
    : '';
  const message = reason + outlook;
  return { ...end, type: 'error', message };
}

/** Posts a system line beside the answer. Calls and wake-ups have no bubble, and write nothing to the chat here. */
function postNote(engine: Engine, { bubble, options }: Turn, text: string): void {
  if (!bubble) return;
  const note = { chatId: bubble.chatId, author: 'system', text, threadId: options.group?.threadId } as const;
  skipDuringOutage(() => engine.emitMessage(engine.store.addMessage(note), false));
}

function startRecall(engine: Engine, turn: Turn): Promise<Recall | null> {
  const { agent, chat, options } = turn;
  const recall = engine.recall(agent, chat, searchTextOf(turn), options.wakeCall ?? null);
  // Avoid an unhandled rejection: nothing awaits the search if the start fails.
  recall.catch(() => {});
  return recall;
}

/** Returns the warm process or a new one. Closes the warm one first, since two processes must not share a session. */
async function acquireProcess(engine: Engine, turn: Turn): Promise<TurnProcess> {
  const { ownProcess } = turn.options;
  const warm = await (ownProcess ? ownProcess(turn) : warmProcess(engine, turn));
  if (warm) return warm;
  if (isStopped(turn)) throw new Error('Stopped before it had a process');
  await closeWarm(engine, turn.chat.id);
  return newProcess(engine, turn);
}

/**
 * Sends the input to the process and streams the answer, unless the turn was stopped. Stream errors go to
 * `answer.end`.
 */
async function runInProcess(
  engine: Engine,
  turn: Turn,
  turnProcess: TurnProcess,
  input: TurnInput,
  timer: RunTimer,
  answer: Answer,
): Promise<void> {
  const { chat, agent, runId, liveArtifactId, options } = turn;
  if (isStopped(turn)) {
    answer.end = abortedEnd();
    return;
  }
  const spawnedMs = turnProcess.spawnedMs();
  const { stop } = turn.mark;
  turnProcess.bindToTurn(stop.signal, {
    runId,
    reader: answer.reader,
    onCall: () => noteRead(engine, turn, answer),
  });
  const handle = turnProcess.start(input);
  const cancelRun = () => handle.cancel();
  stop.signal.addEventListener('abort', cancelRun);
  try {
    engine.active.set(chat.id, { runId, agentId: agent.id, cancel: () => stop.abort() });
    const promptMs = engine.now().getTime();
    timer.note(
      { promptMs, ...(spawnedMs === null ? { warm: true } : { spawnedMs }), systemHash: input.hash },
      () => ({ toolHash: turnProcess.toolHash() }),
    );
    options.onStart?.(runId);
    if (isStopped(turn)) stop.abort();
    if (liveArtifactId) {
      const label = 'liest das Artefakt';
      engine.live.activity({ artifactId: liveArtifactId, agentId: agent.id, state: 'working', label });
    }
    await readEvents(engine, turn, turnProcess, handle, input.hash, timer, answer);
    if (answer.end?.type === 'done' && !options.group && !answer.compacted) {
      // A warm process reports its session only once, so record here that it has seen the current system prompt.
      skipDuringOutage(() => engine.store.setSystemHash('chat', chat.id, input.hash));
    }
  } catch (error) {
    handle.cancel();
    console.error('[norvd] Antwort abgebrochen', error instanceof StorageError ? error.message : error);
    answer.end = { type: 'error', message: errorText(error) };
  } finally {
    stop.signal.removeEventListener('abort', cancelRun);
    // A warm process may go on by itself. It gets no tools until its next turn.
    turnProcess.bindToTurn(BETWEEN_TURNS);
    // Another run of the chat may have replaced the entry.
    if (engine.active.get(chat.id)?.runId === runId) engine.active.delete(chat.id);
  }
}

/** Whether the process failed before any text or tool call, so that the turn can safely run again. */
function failedBeforeOutput({ text, toolCalled, end }: Answer): boolean {
  if (text || toolCalled || end?.type === 'done') return false;
  return !end || !(isAborted(end) || limitOf(end));
}

function reportArtifactIdle(engine: Engine, { agent, chat }: Turn, artifactId: string, answer: Answer): void {
  const text = engine.store.mask(said(answer, answer.end), engine.maskUserFor(chat.id)).trim();
  const reply = text && !text.startsWith('STILL') ? cut(plainMentions(text), REPLY_MAX_CHARS) : null;
  engine.live.activity({ artifactId, agentId: agent.id, state: 'idle', reply });
}

function emitChat(engine: Engine, chatId: string): void {
  const chat = engine.store.chat(chatId);
  if (chat) engine.emit({ type: 'chat.updated', chat });
}
