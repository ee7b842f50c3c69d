/** One attempt at a turn, from its run record to its end. */

import { errorText } from '@norv/shared/errors';
import type { Message } from '@norv/shared/records/message';
import { cut } from '@norv/shared/text';
import { ifStorable, NotStored } from '#db/outage.ts';
import { tx } from '#db/tx.ts';
import { abortedEnd, isAborted, limitOf } from '#runtime/adapter.ts';
import { Attachments } from '#services/files/attachments/index.ts';
import type { Engine } from '../index.ts';
import type { Recall, RunAgentOptions, RunTimer } from '../types.ts';
import { newProcess } from './cold.ts';
import { endOnceStored } from './ending.ts';
import { keptProcess } from './kept.ts';
import { finishTurn, said, startFailed } from './outcome.ts';
import { prepare, searchTextOf } from './prepare.ts';
import { nextAttempt } from './retry.ts';
import { limitChatSession } from './session-limit.ts';
import { readEvents } from './stream.ts';
import { type Answer, type Carrier, isStopped, type ReadyTurn, type Turn, type TurnInput } from './turn.ts';
import { NO_RESULT } from './turn-end.ts';

/** How much of an answer is shown on the artifact that it is about. */
const REPLY_MAX = 600;

/** Returns the next attempt when this one found its harness without quota. */
export async function runAgentWithin(engine: Engine, turn: Turn): Promise<RunAgentOptions | null> {
  const { bubble } = turn;
  const answer: Answer = {
    text: '',
    toolCalled: false,
    end: null,
    recalled: null,
    did: { commitments: 0, tasks: [] },
  };
  if (bubble) engine.liveTexts.set(bubble.messageId, answer);
  try {
    await carryOut(engine, turn, answer);
    let again: RunAgentOptions | null = null;
    await endOnceStored(engine, { ...turn, agentId: turn.agent.id }, () => {
      again = nextAttempt(engine, turn, answer);
      if (!again) finishTurn(engine, turn, answer);
    });
    return again;
  } finally {
    if (bubble) engine.liveTexts.delete(bubble.messageId);
  }
}

/** From here on people see that the agent works. When it can't be stored, nothing of it has happened. */
export function begin(engine: Engine, ready: ReadyTurn): Turn {
  const { store } = engine;
  const { chat, stored, agent, forOwner, runtime, options } = ready;
  const { call, wakeCall } = options;
  const occasion = occasionOf(engine, ready);

  // A call writes nothing into its chat before somebody hangs up, and who was woken may have nothing to say.
  const unseen = call || wakeCall;
  const { note, runId, response } = tx(store.db, () => {
    const text = unseen ? null : engine.harnessOrder.switchNote(chat.id, stored, agent, forOwner);
    const note = text ? store.addMessage({ chatId: chat.id, author: 'system', text }) : null;
    const runId = store.startRun({
      agentId: agent.id,
      chatId: chat.id,
      kind: 'short',
      runtime: runtime.name,
    });
    engine.runTimingSafe(runId, { queuedMs: options.queuedAt ?? engine.now().getTime(), warm: false });
    return { note, runId, response: unseen ? null : openBubble(engine, ready, runId) };
  });

  if (note) engine.emitMessage(note, false);
  if (response) {
    const type = response.id === options.retry?.responseId ? 'message.updated' : 'message.new';
    engine.emit({ type, message: response });
  }
  emitChat(engine, chat.id);
  if (call) call.runId = runId;
  ifStorable(() => engine.updateAgentStatus(agent.id));
  engine.foreignTurns.delete(chat.id);
  return { ...ready, ...occasion, runId, bubble: response && { messageId: response.id, chatId: chat.id } };
}

function occasionOf(
  engine: Engine,
  { chat, prompt, agent, external, options }: ReadyTurn,
): Pick<Turn, 'live' | 'withTools' | 'fromMessage' | 'original'> {
  const { store } = engine;
  const { group, call, wakeCall, chain, messageId } = options;
  const artifactId = options.artifactId ?? (wakeCall?.kind === 'artifact' ? wakeCall.artifactId : null);
  const live = artifactId && store.artifact(artifactId)?.live ? artifactId : null;
  const answered = call || wakeCall ? null : (messageId ?? store.newestHumanMessage(chat.id));
  const fromMessage = group ? group.fromMessage : answered;
  const request = fromMessage ? store.message(fromMessage) : null;
  return {
    live,
    withTools: engine.chatRun.on(agent, { group, wakeCall, call, external, chain, artifactId: live }),
    fromMessage,
    original: request ? Attachments.shortText(request) : (call?.searchText ?? prompt),
  };
}

/** The answer that will grow. A repetition takes over the one that stayed empty. */
function openBubble({ store }: Engine, { chat, agent, options }: ReadyTurn, runId: string): Message {
  const { group, retry } = options;
  const reused = retry?.responseId
    ? store.updateMessage(retry.responseId, { text: '', status: 'streaming', runId })
    : null;
  if (reused) return reused;
  const { id } = store.addMessage({
    chatId: chat.id,
    author: 'agent',
    agentId: agent.id,
    status: 'streaming',
    runId,
    threadId: group?.threadId,
  });
  if (group) store.setMessageGroup(id, { cycleId: group.cycleId });
  const message = store.message(id);
  if (!message) throw new Error('The new message is missing');
  return message;
}

/** Brings the turn to its harness and reads what comes of it. Fails when it doesn't get there. */
async function carryOut(engine: Engine, turn: Turn, answer: Answer): Promise<void> {
  const { chat, runId, live, options } = turn;
  const timer = engine.runTiming(runId, turn.bubble);
  let carrier: Carrier | null = null;
  try {
    const tooLarge = !options.group && limitChatSession(engine.store, chat.id, engine.now().getTime());
    // It runs while computer and harness start, and leaves out what the session knows: that has to be settled.
    const recall = startRecall(engine, turn);
    if (tooLarge) await engine.closeWarm(chat.id);

    carrier = await findCarrier(engine, turn);
    const { counters } = carrier;
    const before = { commitments: counters.commitments, tasks: counters.tasks.length };
    const { recalled, ...input } = await prepare(engine, turn, carrier, recall);
    answer.recalled = recalled;
    if (options.call) options.call.recalled = recalled?.used;

    await carry(engine, turn, carrier, input, timer, answer);
    const { giveUp } = carrier;
    if (giveUp && diedAtOnce(answer)) {
      const reason = answer.end?.type === 'error' ? answer.end.message : NO_RESULT;
      console.warn('[norvd] warmer Chat-Prozess gescheitert, Turn läuft kalt —', reason);
      carrier.done();
      carrier = null;
      await giveUp();
      carrier = await newProcess(engine, turn, counters);
      answer.end = null;
      await carry(engine, turn, carrier, input, timer, answer);
    }
    answer.did = {
      commitments: counters.commitments - before.commitments,
      tasks: counters.tasks.slice(before.tasks),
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
    carrier?.done();
    if (live) noteIdle(engine, turn, live, answer);
  }
}

function startRecall(engine: Engine, turn: Turn): Promise<Recall | null> {
  const { agent, chat, options } = turn;
  const recall = engine.recall(agent, chat, searchTextOf(turn), options.wakeCall ?? null);
  // Nobody waits for it when the start fails.
  recall.catch(() => {});
  return recall;
}

/** Never two processes on one session. */
async function findCarrier(engine: Engine, turn: Turn): Promise<Carrier> {
  const kept = await keptProcess(engine, turn);
  if (kept) return kept;
  if (isStopped(turn)) throw new Error('Stopped before it had a process');
  await engine.closeWarm(turn.chat.id);
  return newProcess(engine, turn);
}

/** Starts the model's turn, unless somebody has stopped it on its way here. */
async function carry(
  engine: Engine,
  turn: Turn,
  carrier: Carrier,
  input: TurnInput,
  timer: RunTimer,
  answer: Answer,
): Promise<void> {
  const { chat, agent, runId, live, options } = turn;
  if (isStopped(turn)) {
    answer.end = abortedEnd();
    return;
  }
  const spawnedMs = carrier.spawnedMs();
  const handle = carrier.start(input);
  try {
    engine.active.set(chat.id, { runId, agentId: agent.id, cancel: () => handle.cancel() });
    const promptMs = engine.now().getTime();
    engine.runTimingSafe(runId, spawnedMs === null ? { promptMs, warm: true } : { promptMs, spawnedMs });
    options.onStart?.(runId);
    // Whatever happens from here on, it was started.
    options.onOutcome?.({ kind: 'error', reason: NO_RESULT, runId });
    if (isStopped(turn)) handle.cancel();
    emitChat(engine, chat.id);
    if (live) {
      const label = 'liest das Artefakt';
      engine.live.activity({ artifactId: live, agentId: agent.id, state: 'working', label });
    }
    await readEvents(engine, turn, carrier, handle, input.hash, timer, answer);
    if (answer.end?.type === 'done' && !options.group) {
      // A kept process names its session only once, and has just read the instructions of now.
      ifStorable(() => engine.store.setSystemHash('chat', chat.id, input.hash));
    }
  } catch (error) {
    handle.cancel();
    console.error('[norvd] Antwort abgebrochen', error instanceof NotStored ? error.message : error);
    answer.end = { type: 'error', message: errorText(error) };
  } finally {
    // Another run of the chat may have taken its place.
    if (engine.active.get(chat.id)?.runId === runId) engine.active.delete(chat.id);
  }
}

/** A kept process that failed before it did anything: the turn can safely run once more. */
function diedAtOnce({ text, toolCalled, end }: Answer): boolean {
  if (text || toolCalled || end?.type === 'done') return false;
  return !end || !(isAborted(end) || limitOf(end));
}

function noteIdle(engine: Engine, { agent }: Turn, artifactId: string, answer: Answer): void {
  const text = said(answer, answer.end).trim();
  const reply = text && !text.startsWith('STILL') ? cut(text, REPLY_MAX) : null;
  engine.live.activity({ artifactId, agentId: agent.id, state: 'idle', reply });
}

function emitChat(engine: Engine, chatId: string): void {
  const chat = engine.store.chat(chatId);
  if (chat) engine.emit({ type: 'chat.updated', chat });
}
