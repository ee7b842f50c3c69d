/** Handles an utterance from its beginning until its meaning is decided. */

import type { Utterance } from '../voice/detection.ts';
import type { Transcript } from '../voice/speech.ts';
import { decideCard } from './approvals.ts';
import {
  awaitWords,
  BACKCHANNEL_MS,
  dropUnheard,
  interrupt,
  isFinishedAnswerPlaying,
  liftPause,
  showStateAfterPause,
  stopFinishedAnswer,
} from './barge-in.ts';
import { checkHolds } from './gate.ts';
import type { CallSession } from './index.ts';
import type { Turn } from './turn.ts';
import { startTurn } from './turns.ts';
import { classifyUtterance } from './utterance-meaning.ts';

/** How long an unfinished sentence waits for its rest, and words without an answer for a new utterance. */
const UNFINISHED_WAIT_MS = 1200;

export const NO_SPEECH_KEY =
  'Kein OpenAI-Key für die Spracherkennung hinterlegt (Einstellungen › Sprachmemos).';

export interface OpenUtterance {
  sound: Utterance;
  /** On the clock of `performance.now()`. */
  startedAt: number;
  /** The card that a yes or no would have decided when the person began to speak. */
  askedCard: string | null;
}

/** Words that sound unfinished and wait for the rest of the sentence. */
export interface PendingWords {
  text: string;
  sttMs: number;
  holdUntil: number;
}

export function speechStarted(call: CallSession): void {
  call.utterance?.sound.discard();
  call.utterance = {
    sound: call.detection.begin(),
    startedAt: performance.now(),
    askedCard: call.askedCard(),
  };
  stopWordsTimer(call);
  if (!call.isTurnRunning() || call.turn?.hold) call.setState('listening');
}

export function speechDiscarded(call: CallSession): void {
  call.utterance?.sound.discard();
  call.utterance = null;
  liftPause(call, 'acknowledgement');
  if (call.isTurnRunning() && call.turn?.hold) call.setState('thinking');
  removeSettledWords(call);
  checkHolds(call);
  resumeWords(call);
}

export function speechEnded(call: CallSession, durationMs: number, isManual: boolean): void {
  const { utterance } = call;
  if (!utterance) return;
  call.utterance = null;
  const endedAt = performance.now();
  const ended: EndedUtterance = {
    durationMs,
    endedAt,
    // Finish synchronously, so that the sound of the next utterance goes into a new buffer.
    transcript: utterance.sound.finish(),
    holdUntil: isManual ? endedAt : endedAt + call.thinkPauseMs,
    askedCard: utterance.askedCard,
    overFinishedAnswer: isFinishedAnswerPlaying(call),
  };
  call.openTranscripts++;
  awaitWords(call, durationMs);
  call.enqueue(async () => {
    try {
      await decide(call, ended);
    } finally {
      call.openTranscripts--;
      removeSettledWords(call);
      checkHolds(call);
      resumeWords(call);
    }
  });
}

/**
 * Removes the words of an acknowledgement or a noise from the screen, since they begin no turn. Words that wait for
 * the rest of their sentence stay.
 */
function removeSettledWords(call: CallSession): void {
  if (!call.utterance && call.openTranscripts === 0) call.showPartial(call.pending?.text ?? '');
}

interface EndedUtterance {
  durationMs: number;
  endedAt: number;
  transcript: ReturnType<Utterance['finish']>;
  holdUntil: number;
  askedCard: string | null;
  /** Whether the client was still playing an answer that had already ended on the daemon's side. */
  overFinishedAnswer: boolean;
}

/** Returns what to tell the person if nothing was recognised. The recogniser's hint about the key is for voice memos. */
function failureText(transcript: Transcript): string | null {
  if (transcript.status === 'ok') return null;
  return transcript.status === 'missing' ? NO_SPEECH_KEY : transcript.hint;
}

async function decide(call: CallSession, ended: EndedUtterance): Promise<void> {
  const { durationMs, holdUntil } = ended;
  call.sttMs += durationMs;
  const { pause } = call;
  call.setState(pause ? 'listening' : 'thinking');
  const transcript = await ended.transcript;
  if (call.ended) return;

  const failure = failureText(transcript);
  const text = transcript.status === 'ok' ? transcript.text.trim() : '';
  const answer = runningAnswer(call);
  const pauseIsOpen = pause !== null && call.pause === pause;
  const { askedCard } = ended;
  const isAsked = askedCard !== null && call.openApprovals.has(askedCard);
  const meaning = classifyUtterance({
    text,
    hasFailed: failure !== null,
    durationMs,
    pauseIsOpen,
    overSpeech: answer?.sent === true || ended.overFinishedAnswer,
    answerIsHeld: answer?.hold != null,
    askedCard: isAsked ? askedCard : null,
    overQuestion: isAsked && pause?.turn.askedCard === askedCard,
    pendingText: call.pending?.text ?? '',
  });

  switch (meaning.kind) {
    case 'acknowledgement':
      liftPause(call, 'acknowledgement');
      call.send({ type: 'nod' });
      showStateAfterPause(call);
      return;
    case 'noise':
      if (failure) call.send({ type: 'error', message: failure });
      liftPause(call, 'acknowledgement');
      showStateAfterPause(call);
      return;
    case 'failure':
    case 'silence':
      if (failure) call.send({ type: 'error', message: failure });
      if (!answer || answer.isOver) call.showIdleState();
      else call.setState(answer.sent ? 'speaking' : 'thinking');
      return;
    case 'hesitation':
      if (answer?.hold) answer.hold.until = Math.max(answer.hold.until, holdUntil);
      call.setState('thinking');
      return;
    case 'early-acknowledgement':
      call.setState('thinking');
      return;
  }

  liftPause(call, 'barge-in');
  stopAnswer(call, durationMs);
  if (meaning.kind === 'decision') {
    call.recordWords(text);
    decideCard(call, meaning.messageId, meaning.approve, 'voice');
    return;
  }
  const sttMs = call.pending?.sttMs ?? Math.round(performance.now() - ended.endedAt);
  const words = { text: meaning.text, sttMs, holdUntil };
  if (meaning.kind === 'unfinished') {
    call.showPartial(words.text);
    call.pending = words;
    return;
  }
  call.pending = null;
  startTurn(call, words);
}

/** Answers a question that was typed in a quick call. */
export function textTyped(call: CallSession, typed: string): void {
  call.enqueue(() => {
    if (call.ended) return;
    liftPause(call, 'barge-in');
    const { turn } = call;
    if (turn && !turn.isOver) {
      const isNoticed = turn.kind === 'announcement' || turn.sent || turn.textOnly;
      if (isNoticed) interrupt(call);
      else dropUnheard(call, turn);
    } else stopFinishedAnswer(call);
    const spoken = call.pending?.text;
    call.pending = null;
    stopWordsTimer(call);
    const text = [spoken, typed].filter(Boolean).join(' ');
    startTurn(call, { text, sttMs: 0, holdUntil: null, textOnly: true, hasSpokenPart: Boolean(spoken) });
  });
}

/**
 * Answers words that have no answer yet, after a short wait: an unfinished sentence whose rest never came, or words
 * whose answer was dropped for an utterance that asked nothing. Call this whenever an utterance has been dealt with.
 */
function resumeWords(call: CallSession): void {
  stopWordsTimer(call);
  const hasWords = call.pending !== null || call.unheard !== '';
  if (!hasWords || call.ended || call.utterance || call.openTranscripts > 0 || runningAnswer(call)) return;
  call.wordsTimer = setTimeout(() => {
    call.wordsTimer = null;
    // Let the announcement that is being spoken finish first.
    if (call.isTurnRunning()) {
      resumeWords(call);
      return;
    }
    const { text, sttMs, holdUntil } = call.pending ?? { text: '', sttMs: 0, holdUntil: performance.now() };
    call.pending = null;
    call.enqueue(() => {
      if (!call.ended) startTurn(call, { text, sttMs, holdUntil });
    });
  }, UNFINISHED_WAIT_MS);
}

export function stopWordsTimer(call: CallSession): void {
  if (call.wordsTimer) clearTimeout(call.wordsTimer);
  call.wordsTimer = null;
}

/** Ends the answer because the person has said something new. */
function stopAnswer(call: CallSession, durationMs: number): void {
  const answer = runningAnswer(call);
  // The client does not pause its playback for a short word such as "Stopp", so stop it here.
  if (!answer && durationMs < BACKCHANNEL_MS) stopFinishedAnswer(call);
  else if (!answer) return;
  else if (answer.sent) interrupt(call);
  else dropUnheard(call, answer);
}

function runningAnswer({ turn }: CallSession): Turn | null {
  return turn && !turn.isOver && turn.kind !== 'announcement' ? turn : null;
}
