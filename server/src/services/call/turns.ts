/** Runs one turn of the agent, and speaks its answer while it streams in. */

import { now } from '#db/store/core.ts';
import type { CallTurn } from '#engine/types.ts';
import { isAborted, type RunEnd } from '#runtime/adapter.ts';
import { readableError, shownRunError } from '#services/budget/texts.ts';
import { approvedTitles } from '#services/chat-tools/late.ts';
import { keepQuestion, noteUnheard } from './barge-in.ts';
import { textOut } from './gate.ts';
import type { CallSession } from './index.ts';
import { interjection } from './rules.ts';
import { SilenceFilter } from './silence.ts';
import { closeTurn, markHeard, openSpeech, say, sendLatency } from './speech.ts';
import {
  afterCallNote,
  CALL_RULES,
  CALL_WAKE_UP,
  joinWords,
  quickCallRules,
  withoutMcpPrefix,
} from './texts.ts';
import { toolText } from './tool-text.ts';
import { newTurn, settleWakeUp, spokenText, type Turn, type WakeCall } from './turn.ts';

/** When a tool takes longer than this, the agent speaks a filler sentence. */
const INTERJECTION_MS = 1500;
/** Said when the person has asked for more while the agent still works on something else. */
const STILL_WORKING = 'Einen Moment, ich bin gleich bei dir.';
/** Tools without an effect. An answer that used only these can be dropped without telling the person. */
const READ_ONLY_CALL_TOOLS: readonly string[] = ['recall'];
const SEARCH_TEXT_MAX = 500;

export interface TurnStart {
  /** The person's new words. Empty for a wake-up, and when only words are left whose answer was not heard. */
  text: string;
  /** How long recognition took. */
  sttMs: number;
  /** When the answer may be heard, on the clock of `performance.now()`; null if at once. */
  holdUntil: number | null;
  /** The typed words at the end of the text. If there are any, the answer is only shown. */
  typed?: string;
  wakeUp?: WakeCall;
}

export function startTurn(call: CallSession, start: TurnStart): void {
  const { text, sttMs, holdUntil, wakeUp = null } = start;
  const textOnly = Boolean(start.typed);
  const isQuickCall = call.kind === 'quick-call';
  // Words whose answer was dropped are already in the transcript, so only new words are added.
  const nr = text && !wakeUp ? call.recordWords(text) : ++call.turnNr;
  const question = wakeUp ? '' : joinWords(call.unheard, text);
  const typed = wakeUp ? '' : joinWords(call.unheardTyped, start.typed);
  const marker = wakeUp ? null : call.marker;
  const rules = isQuickCall ? quickCallRules(textOnly) : CALL_RULES;
  const content = () => (wakeUp ? [CALL_WAKE_UP, wakeUp.text] : [marker?.(), question]);
  if (!wakeUp) {
    call.unheard = '';
    call.unheardTyped = '';
    call.marker = null;
  }

  call.setState(wakeUp ? 'working' : 'thinking');
  const turn = newTurn({
    nr,
    kind: wakeUp ? 'wake-up' : 'answer',
    question,
    textOnly,
    typed,
    marker,
    sttMs,
    holdUntil,
    wakeUp,
    silence: wakeUp && new SilenceFilter(),
  });
  call.turn = turn;
  openSpeech(call, turn);
  const isAgentBusy = call.working.length > 0 || !call.callEngine.inUse();
  if (isAgentBusy && !wakeUp) armFiller(call, turn, STILL_WORKING);
  call.working = [...call.working, turn];
  const workEnded = () => {
    call.working = call.working.filter((other) => other !== turn);
  };

  const callTurn: CallTurn = {
    searchText: wakeUp ? wakeUp.text.slice(0, SEARCH_TEXT_MAX) : question,
    ...(wakeUp && { wakeCall: true }),
    onRead: () => {
      turn.wasRead = true;
      wakeUp?.onRead?.();
    },
    ...(isQuickCall && { quickCall: true }),
    ...(typed && typed === question && { typed: true }),
    onDelta: (delta) => takeText(call, turn, turn.silence ? turn.silence.push(delta) : delta),
    onTool: (name) => toolCalled(call, turn, name),
    onObstacle: (message) => {
      workEnded();
      settleWakeUp(call, turn, { kind: 'error', message });
      if (turn.isOver) return;
      keepUnread(call, turn);
      call.send({ type: 'error', message });
      sayFailure(call, turn, message);
      finishTurn(call, turn, null);
    },
    onEnd: ({ text: finalText, end }) => {
      workEnded();
      turn.finalText = finalText;
      for (const memory of callTurn.recalled ?? []) call.recalled.set(memory.chunkId, memory);
      finishTurn(call, turn, end);
    },
  };
  turn.callTurn = callTurn;
  call.engineTurns.push(callTurn);
  const prompt = () => {
    const note = afterCallNote(approvedTitles(call.engine, call.chat.id));
    return [rules, note, ...content()].filter(Boolean).join('\n\n');
  };
  const run = call.callEngine.turn(prompt, callTurn);
  turn.cancelRun = () => {
    workEnded();
    run.cancel();
  };
}

function takeText(call: CallSession, turn: Turn, delta: string): void {
  if (!delta) return;
  if (turn.isOver) {
    keepUnheard(call, turn, turn.chunker.push(delta));
    return;
  }
  if (turn.tokenMs === null) {
    turn.tokenMs = Math.round(performance.now() - turn.startedAt);
    sendLatency(call, turn, { stt: turn.sttMs, token: turn.tokenMs, firstAudio: null });
  }
  clearFiller(turn);
  turn.text += delta;
  showText(call, turn);
  for (const sentence of turn.chunker.push(delta)) say(call, turn, sentence);
}

/** Keeps what the agent says after its voice has ended. */
function keepUnheard(call: CallSession, turn: Turn, sentences: readonly string[]): void {
  for (const text of sentences) turn.sentences.push({ nr: 0, text, done: true, soundMs: 0 });
  noteUnheard(call, turn);
}

/** Sends the whole answer so far, at most once per tick: a harness writes many words at once. */
function showText(call: CallSession, turn: Turn): void {
  if (turn.textTimer) {
    turn.textIsDue = true;
    return;
  }
  turn.textIsDue = false;
  sendText(call, turn, turn.text, false);
  turn.textTimer = setImmediate(() => {
    turn.textTimer = null;
    if (turn.textIsDue) showText(call, turn);
  });
}

function sendText(call: CallSession, turn: Turn, text: string, final: boolean): void {
  // The answer to a typed question is only shown, so it counts as heard now.
  if (turn.textOnly && !turn.isOver && text) markHeard(call, turn);
  textOut(call, turn, { type: 'text', role: 'agent', turn: turn.nr, text, final });
}

function toolCalled(call: CallSession, turn: Turn, name: string): void {
  if (!READ_ONLY_CALL_TOOLS.includes(withoutMcpPrefix(name))) {
    turn.tools.push(name);
    turn.actedAt ??= now();
  }
  if (turn.isOver) return;
  call.setState('working', toolText(name));
  clearFiller(turn);
  if (!turn.hasFiller) armFiller(call, turn, interjection(turn.nr));
}

/** Lets the agent say this sentence if nothing else comes for a while. */
function armFiller(call: CallSession, turn: Turn, sentence: string): void {
  turn.fillerTimer = setTimeout(() => {
    turn.fillerTimer = null;
    if (turn.isOver || turn.sentences.some(({ done }) => !done)) return;
    turn.hasFiller = true;
    say(call, turn, sentence);
    if (turn.textOnly) sendText(call, turn, sentence, false);
  }, INTERJECTION_MS);
}

function clearFiller(turn: Turn): void {
  if (turn.fillerTimer) clearTimeout(turn.fillerTimer);
  turn.fillerTimer = null;
}

/** The model has finished. The turn goes on until everything has been spoken. */
function finishTurn(call: CallSession, turn: Turn, end: RunEnd | null): void {
  clearFiller(turn);
  if (turn.silence) takeText(call, turn, turn.silence.end());
  turn.textIsDue = false;
  if (turn.kind === 'wake-up') settleReport(call, turn, end);
  if (turn.isOver) {
    const rest = turn.chunker.flush();
    keepUnheard(call, turn, rest ? [rest] : []);
    if (turn.kind !== 'answer' || !end || isAborted(end)) return;
    turn.unheardEnd = end.type === 'done' ? 'done' : 'failed';
    showFailure(call, end);
    return;
  }
  if (turn.kind === 'wake-up' && !turn.text.trim()) {
    closeTurn(call, turn);
    return;
  }
  showFailure(call, end);
  if (end?.type === 'error' && !isAborted(end)) {
    keepUnread(call, turn);
    const reason = readableError(call.engine.store, end.message, end.isUnreachable);
    sayFailure(call, turn, `Das hat nicht geklappt: ${reason}`);
  }
  const rest = turn.chunker.flush();
  if (rest) say(call, turn, rest);
  // The spoken sentences lack web addresses, and a typed question may have asked for one.
  const said = turn.textOnly ? turn.text.trim() : spokenText(turn);
  if (said) turn.line = call.addLine({ role: 'agent', text: said });
  sendText(call, turn, said || turn.text, true);
  closeTurn(call, turn);
}

/** Keeps the question of a turn that has failed before the agent had begun, so that nothing is done twice. */
function keepUnread(call: CallSession, turn: Turn): void {
  if (turn.wasRead) return;
  turn.isRefused = true;
  keepQuestion(call, turn);
}

function showFailure(call: CallSession, end: RunEnd | null): void {
  if (end?.type !== 'error' || isAborted(end)) return;
  call.send({ type: 'error', message: shownRunError(call.engine.store, end.message) });
}

/** Adds to an answer why it failed, because somebody on the phone sees no screen. People also read it in the record. */
function sayFailure(call: CallSession, turn: Turn, reason: string): void {
  if (turn.kind === 'answer') takeText(call, turn, turn.text ? `\n${reason}` : reason);
}

/**
 * Reports the outcome of a wake-up when the run has ended. A complete report counts as made only once all of it has
 * been sent.
 */
function settleReport(call: CallSession, turn: Turn, end: RunEnd | null): void {
  if (!end || isAborted(end))
    settleWakeUp(call, turn, { kind: turn.heard && !call.ended ? 'said' : 'returned' });
  else if (end.type === 'error')
    settleWakeUp(call, turn, { kind: 'error', message: shownRunError(call.engine.store, end.message) });
  else if (!turn.text.trim()) settleWakeUp(call, turn, { kind: 'silent' });
  else if (turn.isOver) settleWakeUp(call, turn, { kind: turn.heard ? 'said' : 'returned' });
  else turn.isSaid = true;
}
