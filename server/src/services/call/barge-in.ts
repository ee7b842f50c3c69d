/**
 * Ends an answer when the person talks over it. The transcript and the next prompt then contain only the part that
 * the person heard.
 */

import { cut } from '@norv/shared/text';
import { clearHold } from './gate.ts';
import type { CallSession } from './index.ts';
import { atWordBoundary, interruptedMarker, unheardActionsMarker } from './texts.ts';
import { toolText } from './tool-text.ts';
import { heardText, settleWakeUp, spokenText, type Turn } from './turn.ts';

/** Shorter speech may be a mere acknowledgement such as "mhm", which does not interrupt the agent. */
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

/**
 * Handles the client's report that it has paused its playback. The client always gets a `continue` or a `cancel` in
 * reply.
 */
export function pausePlayback(call: CallSession, heard: string): void {
  const { turn } = call;
  if (!turn) {
    call.send({ type: 'continue' });
    return;
  }
  clearTimeout(call.pause?.timer);
  noteHeard(call, heard);
  call.playback.pause();
  const timer = setTimeout(() => {
    // When the agent is asking about a card, even a short word is an answer and not an acknowledgement.
    const mayBeShort = call.utterance !== null && turn.askedCard === null;
    if (mayBeShort) extendPause(call, OPEN_UTTERANCE_MS);
    else liftPause(call, 'barge-in');
  }, BACKCHANNEL_MS);
  call.pause = { turn, heard, timer };
}

/**
 * Call at the end of an utterance. After a short one, the pause lasts until its words are known, because they decide
 * whether the agent goes on.
 */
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
  // If another turn has begun meanwhile, a `cancel` would stop that one too.
  if (as === 'acknowledgement' || call.turn !== turn) {
    noteHeard(call, null);
    call.playback.resume();
    call.send({ type: 'continue' });
  } else if (turn.isOver) {
    // Synthesis is faster than playback: the client was still playing the last sentences.
    cancelPlayback(call, turn);
    if (turn.kind !== 'announcement') noteInterruption(call, turn, heard);
    call.setState('interrupted');
  } else {
    stopPlayback(call, heard);
  }
}

/** Stops the agent's answer because the person talked over it. `heard` is the text that the client played so far. */
export function stopPlayback(call: CallSession, heard: string): void {
  const { turn } = call;
  if (turn?.isOver) stopFinishedAnswer(call, heard);
  else if (turn?.kind === 'answer' && turn.hold) {
    // The client has no sound of this answer yet, so it was still playing an earlier one.
    dropUnheard(call, turn);
    call.setState('interrupted');
  } else interrupt(call, heard);
}

/** Shows the client the state after a pause that did not interrupt the agent. */
export function showStateAfterPause(call: CallSession): void {
  if (call.turn && !call.turn.isOver) call.setState('speaking');
  else call.showIdleState();
}

/** Stops the running turn. Without `heard`, the sound that was sent tells how much the person has heard. */
export function interrupt(call: CallSession, heard?: string): void {
  const { turn } = call;
  if (!turn || turn.isOver) return;
  if (call.pause?.turn === turn) {
    clearTimeout(call.pause.timer);
    call.pause = null;
  }
  // An unheard wake-up is returned to the engine and made again later, so it counts as no interruption.
  const comesAgain = turn.kind === 'wake-up' && !turn.heard && turn.tools.length === 0;
  if (heard !== undefined) noteHeard(call, heard);
  const played = heard ?? heardOf(call, turn);
  stopTurn(call, turn);
  if (turn.kind !== 'announcement' && !comesAgain) noteInterruption(call, turn, played);
  call.setState('interrupted');
}

/** Stops the playback of an answer that has ended on the daemon's side while the client is still playing it. */
export function stopFinishedAnswer(call: CallSession, heard?: string): void {
  const { turn } = call;
  if (!turn || !isFinishedAnswerPlaying(call)) return;
  const played = heard ?? heardOf(call, turn);
  cancelPlayback(call, turn);
  noteInterruption(call, turn, played);
}

/**
 * Whether the client is still playing an answer that has ended on the daemon's side. Synthesis is faster than
 * playback.
 */
export function isFinishedAnswerPlaying({ turn, playback }: CallSession): boolean {
  return turn?.isOver === true && turn.heard && turn.kind !== 'announcement' && playback.remainingMs() > 0;
}

/** Stops the run of a turn, its speech and its playback. */
export function stopTurn(call: CallSession, turn: Turn): void {
  const hasActed = turn.tools.length > 0;
  if (turn.hold && !turn.isOver) {
    const ready = turn.hold.queue.length > 0 ? ' (Ton lag schon bereit)' : '';
    const acted = hasActed ? ', hatte schon gehandelt' : '';
    console.log(`[norvd] Anruf: Antwort ${turn.nr} verworfen, bevor sie zu hören war${ready}${acted}`);
  }
  const isUnheard = turn.hold !== null || (turn.kind === 'wake-up' && !turn.heard);
  if (isUnheard && !hasActed) {
    removeLine(call, turn);
    if (turn.shown && !turn.isOver) {
      call.send({ type: 'text', role: 'agent', turn: turn.nr, text: '', final: true });
    }
  } else if (turn.hold && !turn.isOver) {
    const latest = turn.unsent.find(({ type }) => type === 'text');
    if (latest) call.send(latest);
  }
  silence(turn);
  turn.cancelRun();
  cancelPlayback(call, turn);
  settleWakeUp(call, turn, { kind: turn.heard ? 'said' : 'returned' });
}

/** Ends the voice of a turn, but not its run. Nothing more of the turn is sent. */
export function silence(turn: Turn): void {
  turn.unsent = [];
  clearHold(turn);
  turn.isOver = true;
  if (turn.fillerTimer) clearTimeout(turn.fillerTimer);
  if (turn.audioTimer) clearTimeout(turn.audioTimer);
  const { tts } = turn;
  turn.tts = null;
  tts?.cancel();
}

/**
 * Stops the question about an approval card, because the person has said something else before they had heard which card
 * it is. The card is asked about again.
 */
export function postponeQuestion(call: CallSession, question: Turn): void {
  const { askedCard } = question;
  if (askedCard === null || !call.openApprovals.has(askedCard)) return;
  if (call.turn === question) {
    if (question.isOver) cancelPlayback(call, question);
    else stopTurn(call, question);
  }
  question.heardUntilStop = '';
  if (!call.unasked.includes(askedCard)) call.unasked.unshift(askedCard);
  call.updateAsked();
}

/**
 * Drops an answer of which the person heard nothing, because they went on talking. Its question is asked again
 * together with the new words. If the agent has already acted, the transcript and the next prompt name its actions
 * instead.
 */
export function dropUnheard(call: CallSession, turn: Turn): void {
  stopTurn(call, turn);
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
  // `played` may come from the client, so limit it to the length of the spoken text.
  const heard = cut(atWordBoundary(spoken, played), spoken.length);
  call.interruptions++;
  if (turn.line) Object.assign(turn.line, { text: heard, interrupted: true });
  else turn.line = call.addLine({ role: 'agent', text: heard, interrupted: true });
  call.marker = withMarker(heard ? null : turn.marker, interruptedMarker(heard, turn.tools));
  call.send({ type: 'text', role: 'agent', turn: turn.nr, text: heard, final: true });
}

/** The part of a turn that the person has heard by now, up to the last whole word. */
export function heardSoFar(call: CallSession, turn: Turn): string {
  return atWordBoundary(spokenText(turn), heardOf(call, turn));
}

/**
 * The text of the last heard turn that the person has heard by now. The client reports it when it pauses its playback.
 * Otherwise, the sound that was sent tells how far it is.
 */
export function heardOf({ playback }: CallSession, turn: Turn): string {
  if (!turn.heard) return '';
  if (turn.heardUntilStop !== null) return turn.heardUntilStop;
  const soundMs = turn.sentences.reduce((sum, sentence) => sum + sentence.soundMs, 0);
  return heardText(turn, Math.max(0, soundMs - playback.remainingMs()));
}

/** Keeps what the client reports to have played of the last heard turn; null when it plays on. */
function noteHeard({ lastHeard }: CallSession, heard: string | null): void {
  if (lastHeard) lastHeard.heardUntilStop = heard;
}

function withMarker(earlier: string | null, marker: string): string {
  return earlier ? `${earlier}\n${marker}` : marker;
}

function removeLine(call: CallSession, turn: Turn): void {
  const { line } = turn;
  if (line) call.transcript = call.transcript.filter((other) => other !== line);
  turn.line = null;
}

function cancelPlayback(call: CallSession, turn: Turn): void {
  const { lastHeard } = call;
  if (lastHeard) lastHeard.heardUntilStop ??= heardOf(call, lastHeard);
  call.playback.stop();
  call.send({ type: 'cancel', turn: turn.nr });
}
