/** Ends answers that the person talks over. Transcript and next prompt get what was heard of them. */

import { cut } from '@norv/shared/text';
import { forgetHold } from './gate.ts';
import type { CallSession } from './index.ts';
import { atWordBoundary, interruptedMarker, unheardActionsMarker } from './texts.ts';
import { toolText } from './tool-text.ts';
import { heardText, settleWakeUp, spokenText, type Turn } from './turn.ts';

/** Speech that is shorter than this may be a mere "mhm". */
export const BACKCHANNEL_MS = 700;
/** The client ends an utterance after 550 ms of silence, so the end of a short one may come after `BACKCHANNEL_MS`. */
const OPEN_UTTERANCE_MS = 300;
/** The longest wait for the words of a short utterance. The client gives up after 6 seconds. */
const DECISION_MS = 5000;

/** The client has paused its playback because the person talks. `heard` is the text that was played so far. */
export interface Pause {
  turn: Turn;
  heard: string;
  timer: NodeJS.Timeout;
}

/** Opens a pause. Every pause is answered with `continue` or `cancel`. */
export function pausePlayback(call: CallSession, heard: string): void {
  const { turn } = call;
  if (!turn) {
    call.send({ type: 'continue' });
    return;
  }
  clearTimeout(call.pause?.timer);
  call.playback.pause();
  const timer = setTimeout(() => {
    // Over a question about a card even a short word is an answer.
    const mayBeShort = call.utterance !== null && turn.askedCard === null;
    if (mayBeShort) extendPause(call, OPEN_UTTERANCE_MS);
    else liftPause(call, 'barge-in');
  }, BACKCHANNEL_MS);
  call.pause = { turn, heard, timer };
}

/** Call at the end of an utterance. After a short one, its words answer the pause. */
export function awaitWords(call: CallSession, durationMs: number): void {
  if (durationMs < BACKCHANNEL_MS && call.pause?.turn.askedCard === null) extendPause(call, DECISION_MS);
}

function extendPause(call: CallSession, ms: number): void {
  if (!call.pause) return;
  clearTimeout(call.pause.timer);
  call.pause.timer = setTimeout(() => liftPause(call, 'barge-in'), ms);
}

export function liftPause(call: CallSession, as: 'acknowledgement' | 'barge-in'): void {
  const { pause } = call;
  if (!pause) return;
  clearTimeout(pause.timer);
  call.pause = null;
  const { turn, heard } = pause;
  // A `cancel` would also stop the turn that has begun meanwhile.
  if (as === 'acknowledgement' || call.turn !== turn) {
    call.playback.resume();
    call.send({ type: 'continue' });
  } else if (turn.over) {
    // Synthesis is faster than playback: the client was still playing the last sentences.
    cancelPlayback(call, turn);
    if (turn.kind !== 'announcement') noteInterruption(call, turn, heard);
    call.setState('interrupted');
  } else {
    stopPlayback(call, heard);
  }
}

/** The person has stopped the agent. `heard` is what the client says was played. */
export function stopPlayback(call: CallSession, heard: string): void {
  const { turn } = call;
  if (turn?.over) stopFinishedAnswer(call, heard);
  else if (turn?.kind === 'answer' && turn.hold) {
    // The client was still playing something earlier.
    dropUnheard(call, turn);
    call.setState('interrupted');
  } else interrupt(call, heard);
}

/** The state after a pause that changed nothing. */
export function showStateAfterPause(call: CallSession): void {
  if (call.turn && !call.turn.over) call.setState('speaking');
  else call.showRest();
}

/** Stops the running turn. Without `heard`, the sound that was sent tells how much the person has heard. */
export function interrupt(call: CallSession, heard?: string): void {
  const { turn } = call;
  if (!turn || turn.over) return;
  if (call.pause?.turn === turn) {
    clearTimeout(call.pause.timer);
    call.pause = null;
  }
  // A report that nobody heard comes again, as if it had never been made.
  const comesAgain = turn.kind === 'wake-up' && !turn.heard && turn.tools.length === 0;
  const played = heard ?? playedText(call, turn);
  dismiss(call, turn);
  if (turn.kind !== 'announcement' && !comesAgain) noteInterruption(call, turn, played);
  call.setState('interrupted');
}

/** Stops the playback of an answer that has ended here, and that the client is still playing. */
export function stopFinishedAnswer(call: CallSession, heard?: string): void {
  const { turn } = call;
  if (!turn || !isFinishedAnswerPlaying(call)) return;
  const played = heard ?? playedText(call, turn);
  cancelPlayback(call, turn);
  noteInterruption(call, turn, played);
}

/** Synthesis is faster than playback, so the client often still plays an answer that has ended here. */
export function isFinishedAnswerPlaying({ turn, playback }: CallSession): boolean {
  return turn?.over === true && turn.heard && turn.kind !== 'announcement' && playback.remainingMs() > 0;
}

/** Stops the run of a turn, its speech and its playback. */
export function dismiss(call: CallSession, turn: Turn): void {
  const hasActed = turn.tools.length > 0;
  if (turn.hold && !turn.over) {
    const ready = turn.hold.queue.length > 0 ? ' (Ton lag schon bereit)' : '';
    const acted = hasActed ? ', hatte schon gehandelt' : '';
    console.log(`[norvd] Anruf: Antwort ${turn.nr} verworfen, bevor sie zu hören war${ready}${acted}`);
  }
  const isUnheard = turn.hold !== null || (turn.kind === 'wake-up' && !turn.heard);
  if (isUnheard && !hasActed) {
    forgetLine(call, turn);
    if (turn.shown && !turn.over) {
      call.send({ type: 'text', role: 'agent', turn: turn.nr, text: '', final: true });
    }
  } else if (turn.hold && !turn.over) {
    const latest = turn.unsent.find(({ type }) => type === 'text');
    if (latest) call.send(latest);
  }
  turn.unsent = [];
  forgetHold(turn);
  turn.over = true;
  if (turn.fillerTimer) clearTimeout(turn.fillerTimer);
  if (turn.audioTimer) clearTimeout(turn.audioTimer);
  turn.cancelRun();
  const { tts } = turn;
  turn.tts = null;
  tts?.cancel();
  cancelPlayback(call, turn);
  // An approval whose question was not heard is asked again.
  if (turn.askedCard && !turn.heard) call.unasked.unshift(turn.askedCard);
  settleWakeUp(turn, { kind: turn.heard ? 'said' : 'returned' });
}

/**
 * Drops an answer of which the person heard nothing, because they went on. Its question is asked again together with
 * the new words, unless the agent has already acted: then the transcript and the next prompt say so.
 */
export function dropUnheard(call: CallSession, turn: Turn): void {
  dismiss(call, turn);
  if (turn.tools.length === 0) {
    call.unheard = [call.unheard, turn.question].filter(Boolean).join(' ');
    call.marker ??= turn.marker;
    return;
  }
  if (turn.line) turn.line.interrupted = true;
  else {
    const done = turn.tools.map(toolText).join(', ');
    call.addLine({ role: 'agent', text: spokenText(turn) || `(${done})`, interrupted: true });
  }
  call.interruptions++;
  call.marker = withMarker(turn.marker, unheardActionsMarker(turn.tools));
}

function noteInterruption(call: CallSession, turn: Turn, played: string): void {
  const spoken = spokenText(turn);
  // Only the client's word says what was played, and nobody can have heard more than was spoken.
  const heard = cut(atWordBoundary(spoken, played), spoken.length);
  call.interruptions++;
  if (turn.line) Object.assign(turn.line, { text: heard, interrupted: true });
  else turn.line = call.addLine({ role: 'agent', text: heard, interrupted: true });
  call.marker = withMarker(heard ? null : turn.marker, interruptedMarker(heard, turn.tools));
  call.send({ type: 'text', role: 'agent', turn: turn.nr, text: heard, final: true });
}

/** The part of a turn that the person has heard by now, up to the last whole word. */
export function heardSoFar(call: CallSession, turn: Turn): string {
  return atWordBoundary(spokenText(turn), playedText(call, turn));
}

function playedText({ playback }: CallSession, turn: Turn): string {
  if (!turn.heard) return '';
  const soundMs = turn.sentences.reduce((sum, sentence) => sum + sentence.soundMs, 0);
  return heardText(turn, Math.max(0, soundMs - playback.remainingMs()));
}

function withMarker(earlier: string | null, marker: string): string {
  return earlier ? `${earlier}\n${marker}` : marker;
}

function forgetLine(call: CallSession, turn: Turn): void {
  const { line } = turn;
  if (line) call.transcript = call.transcript.filter((other) => other !== line);
  turn.line = null;
}

function cancelPlayback(call: CallSession, turn: Turn): void {
  call.playback.stop();
  call.send({ type: 'cancel', turn: turn.nr });
}
