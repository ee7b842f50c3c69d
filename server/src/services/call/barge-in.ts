/**
 * Ends the agent's voice when the person talks over it. Its work goes on, because only words can call it off. The
 * transcript keeps the whole answer with a mark where the voice ended, and the next prompt says what the person heard.
 */

import { cut } from '@norv/shared/text';
import { attempt } from '#db/attempt.ts';
import { clearHold } from './gate.ts';
import type { CallSession } from './index.ts';
import { startedWork, tasksOfCall } from './started-work.ts';
import {
  atWordBoundary,
  interruptedMarker,
  joinWords,
  stoppedMarker,
  unheardActionsMarker,
} from './texts.ts';
import { toolText } from './tool-text.ts';
import { heardText, type Marker, settleWakeUp, spokenText, type Turn } from './turn.ts';

/** How long a pause may wait for the person's words. The client gives up after 6 seconds. */
const PAUSE_MS = 5000;

/** The client has paused its playback because the person talks. `heard` is the text that was played so far. */
export interface Pause {
  turn: Turn;
  heard: string;
  timer: NodeJS.Timeout;
}

/**
 * Handles the client's report that it has paused its playback. The client always gets a `continue` or a `cancel` in
 * reply, as soon as the person's words are known.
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
  call.setState('listening');
  call.pause = { turn, heard, timer: setTimeout(() => endPause(call, 'barge-in'), PAUSE_MS) };
}

export function endPause(call: CallSession, as: 'acknowledgement' | 'barge-in'): void {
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

/** Ends the agent's voice because the person talks over it. `heard` is the text that the client played so far. */
export function stopPlayback(call: CallSession, heard?: string): void {
  const { turn } = call;
  if (!turn) return;
  if (turn.isOver) {
    stopFinishedAnswer(call, heard);
    return;
  }
  // No work stands behind an announcement, and a report that the person has not heard is made again later.
  if (turn.kind === 'announcement' || (turn.kind === 'wake-up' && !turn.heard)) {
    interrupt(call, heard);
    return;
  }
  if (turn.kind === 'answer' && canBeAskedAgain(turn)) dropUnheard(call, turn);
  else {
    const played = endSound(call, turn, heard);
    silence(turn);
    cancelPlayback(call, turn);
    noteInterruption(call, turn, played);
    // Until its run has ended, the agent is still at work on the report, and its end settles it.
    if (turn.isSaid) settleWakeUp(call, turn, { kind: 'said' });
  }
  call.setState('interrupted');
}

/** Whether nothing is lost if the turn is dropped, and its question asked again together with the next words. */
function canBeAskedAgain({ callTurn, tools, heard, textOnly }: Turn): boolean {
  const hasBegun = callTurn?.runId !== undefined;
  // A speaker may only have paused for breath, but a typed question was complete.
  return tools.length === 0 && (!hasBegun || (!heard && !textOnly));
}

/** Whether the agent has anything to do for the person that a "Stopp" would end. */
export function hasWork(call: CallSession): boolean {
  const { turn, working, unheard, pending } = call;
  return working.length > 0 || unheard !== '' || pending !== null || startedWork(call, turn).length > 0;
}

/**
 * Drops what the person has told the agent to do and what is not done yet, because they said "Stopp". Call after
 * `stopPlayback`.
 */
export function callOff(call: CallSession): void {
  if (!hasWork(call)) return;
  const { turn, working } = call;
  const orders = [...working.map(({ question }) => question), call.unheard].filter(Boolean);
  const started = [...working, ...(turn && !working.includes(turn) ? [turn] : [])].flatMap((stopped) =>
    stopWork(call, stopped),
  );
  call.unheard = '';
  call.unheardTyped = '';
  call.pending = null;
  call.marker = withMarker(call.marker, () => {
    const goingOn = tasksOfCall(call).map(({ title }) => title);
    return stoppedMarker(started, orders, goingOn);
  });
}

/** Ends the agent's work on a turn, and what it has started for it. Returns the titles of what it has started. */
export function stopWork(call: CallSession, turn: Turn): string[] {
  turn.cancelRun();
  return startedWork(call, turn).map(({ title, stop }) => {
    attempt('Im Anruf Begonnenes stoppen', stop);
    return title;
  });
}

/** Shows the client the state after a pause that did not interrupt the agent. */
export function showStateAfterPause(call: CallSession): void {
  if (call.turn && !call.turn.isOver) call.setState('speaking');
  else call.showIdleState();
}

/**
 * Stops the running turn with its work. Without `heard`, the sound that was sent tells how much the person has heard.
 */
export function interrupt(call: CallSession, heard?: string): void {
  const { turn } = call;
  if (!turn || turn.isOver) return;
  // An unheard wake-up is returned to the engine and made again later, so it counts as no interruption.
  const comesAgain = turn.kind === 'wake-up' && !turn.heard && turn.tools.length === 0;
  const played = endSound(call, turn, heard);
  stopTurn(call, turn);
  if (turn.kind !== 'announcement' && !comesAgain) noteInterruption(call, turn, played);
  call.setState('interrupted');
}

/** Forgets a pause of this turn, and returns the text of the turn that the person has heard. */
function endSound(call: CallSession, turn: Turn, heard?: string): string {
  if (call.pause?.turn === turn) {
    clearTimeout(call.pause.timer);
    call.pause = null;
  }
  if (heard !== undefined) noteHeard(call, heard);
  return heard ?? heardOf(call, turn);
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

/** Whether the client is playing the second half of a question with which the agent has ended its answer. */
export function isEndingInQuestion(call: CallSession): boolean {
  const { turn } = call;
  const last = turn?.sentences.at(-1)?.text ?? '';
  if (!turn || !last.endsWith('?') || !isFinishedAnswerPlaying(call)) return false;
  return heardOf(call, turn).length >= spokenText(turn).length - last.length / 2;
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
  settleWakeUp(call, turn, { kind: 'returned' });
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
 * Stops the question about an approval card, because the person has said something else before they had heard which
 * card it is. The card is asked about again.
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

/** Drops an answer that has done nothing yet. Its question is asked again together with the person's next words. */
export function dropUnheard(call: CallSession, turn: Turn): void {
  stopTurn(call, turn);
  if (!turn.isRefused) keepQuestion(call, turn);
}

/** Keeps a question that the agent has not got. The next turn takes it, or a message in the chat after the call. */
export function keepQuestion(call: CallSession, turn: Turn): void {
  call.unheard = joinWords(call.unheard, turn.question);
  call.unheardTyped = joinWords(call.unheardTyped, turn.typed);
  call.marker ??= turn.marker;
}

function noteInterruption(call: CallSession, turn: Turn, played: string): void {
  const spoken = spokenText(turn);
  // `played` may come from the client, so limit it to the length of the spoken text.
  const heard = cut(atWordBoundary(spoken, played), spoken.length);
  call.interruptions++;
  if (turn.line) Object.assign(turn.line, { text: heard, interrupted: true });
  else turn.line = call.addLine({ role: 'agent', text: heard, interrupted: true });
  noteUnheard(call, turn);
  const { tools } = turn;
  call.marker = withMarker(heard ? null : turn.marker, () => {
    if (!turn.heard && tools.length > 0 && turn.unheardEnd !== 'failed') return unheardActionsMarker(tools);
    return interruptedMarker(heard, tools, turn.unheardEnd);
  });
  call.send({ type: 'text', role: 'agent', turn: turn.nr, text: heard, final: true });
}

/** Adds to the transcript what the agent has said since its voice ended, or what it did if it has said nothing. */
export function noteUnheard(call: CallSession, turn: Turn): void {
  const { line, tools } = turn;
  if (!line?.interrupted) return;
  const spoken = spokenText(turn);
  const rest = spoken.startsWith(line.text) ? spoken.slice(line.text.length).trim() : spoken;
  const done = spoken || tools.length === 0 ? '' : `(${tools.map(toolText).join(', ')})`;
  call.setUnheard(line, rest || done);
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

function withMarker(earlier: Marker | null, marker: Marker): Marker {
  return earlier ? () => `${earlier()}\n${marker()}` : marker;
}

export function removeLine(call: CallSession, turn: Turn): void {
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
