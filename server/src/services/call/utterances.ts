/** Handles an utterance from its beginning until its meaning is decided. */

import type { Timestamp } from '@norv/shared/records/timestamp';
import { now } from '#db/store/core.ts';
import type { Utterance } from '../voice/detection.ts';
import type { Transcript } from '../voice/speech.ts';
import { cardAskedAbout, decideCard } from './approvals.ts';
import {
  callOff,
  endPause,
  hasWork,
  isEndingInQuestion,
  isFinishedAnswerPlaying,
  postponeQuestion,
  showStateAfterPause,
  stopFinishedAnswer,
  stopPlayback,
} from './barge-in.ts';
import { checkHolds } from './gate.ts';
import type { CallSession } from './index.ts';
import { isStop } from './rules.ts';
import { joinWords } from './texts.ts';
import type { Turn } from './turn.ts';
import { startTurn } from './turns.ts';
import {
  BACKCHANNEL_MS,
  classifyUtterance,
  type UtteranceContext,
  type UtteranceMeaning,
} from './utterance-meaning.ts';

/** How long an unfinished sentence waits for its rest, and words without an answer for a new utterance. */
const UNFINISHED_WAIT_MS = 1200;

export const NO_SPEECH_KEY =
  'Kein OpenAI-Key für die Spracherkennung hinterlegt (Einstellungen › Sprachmemos).';

/** The client reports the end of an echo within this time after the agent's voice. */
const ECHO_END_MS = 1000;

const NOT_UNDERSTOOD = 'Einen Satz von dir habe ich nicht verstanden. Sag ihn bitte noch einmal.';

export interface OpenUtterance {
  sound: Utterance;
  /** On the clock of `performance.now()`. */
  startedAt: number;
  /** The card that a yes or no would have decided when the person began to speak. */
  askedCard: string | null;
  /** The question about a card that was being asked at that moment. */
  question: Turn | null;
  /** Whether the agent was just ending its answer with a question. */
  overLastQuestion: boolean;
  /** Whether the agent was talking when the person began to speak. */
  overVoice: boolean;
}

/** Words that sound unfinished and wait for the rest of the sentence. */
export interface PendingWords {
  text: string;
  time: Timestamp;
  sttMs: number;
  holdUntil: number;
}

export function speechStarted(call: CallSession): void {
  call.utterance?.sound.discard();
  call.utterance = {
    sound: call.detection.begin(),
    startedAt: performance.now(),
    askedCard: cardAskedAbout(call),
    question: call.turn?.askedCard && call.isSpeaking() ? call.turn : null,
    overLastQuestion: isEndingInQuestion(call),
    overVoice: call.playback.remainingMs() > 0,
  };
  stopWordsTimer(call);
  if (!call.isTurnRunning() || call.turn?.hold) call.setState('listening');
}

export function speechDiscarded(call: CallSession): void {
  call.utterance?.sound.discard();
  call.utterance = null;
  if (call.pause) {
    endPause(call, 'acknowledgement');
    showStateAfterPause(call);
  }
  if (call.isTurnRunning() && call.turn?.hold) call.setState('thinking');
  removeSettledWords(call);
  checkHolds(call);
  resumeWords(call);
}

/** `isCutOff`: the line broke, so the person may have said more. */
export function speechEnded(
  call: CallSession,
  durationMs: number,
  isManual: boolean,
  isCutOff = false,
): void {
  const { utterance } = call;
  if (!utterance) return;
  call.utterance = null;
  const endedAt = performance.now();
  const ended: EndedUtterance = {
    isCutOff,
    durationMs,
    endedAt,
    // Finish synchronously, so that the sound of the next utterance goes into a new buffer.
    transcript: utterance.sound.finish(),
    holdUntil: isManual ? endedAt : endedAt + call.thinkPauseMs,
    askedCard: utterance.askedCard,
    question: utterance.question,
    overLastQuestion: utterance.overLastQuestion,
    mayBeEcho: utterance.overVoice && call.playback.silentMs() < ECHO_END_MS,
    overFinishedAnswer: isFinishedAnswerPlaying(call),
    answer: answerState(call),
  };
  call.openTranscripts++;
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

interface EndedUtterance extends Pick<OpenUtterance, 'askedCard' | 'question' | 'overLastQuestion'> {
  isCutOff: boolean;
  durationMs: number;
  endedAt: number;
  transcript: ReturnType<Utterance['finish']>;
  holdUntil: number;
  /** The running answer at that time. */
  answer: AnswerState;
  /** Whether the agent was talking all the time, so that the client may have heard its voice. */
  mayBeEcho: boolean;
  /** Whether the client was still playing an answer that had already ended on the daemon's side. */
  overFinishedAnswer: boolean;
}

type AnswerState = Pick<UtteranceContext, 'answerIsHeld' | 'answerIsOpen'> & {
  isAudible: boolean;
};

function answerState(call: CallSession): AnswerState {
  const answer = runningAnswer(call);
  return {
    isAudible: answer?.sent === true,
    answerIsHeld: answer?.hold != null,
    answerIsOpen: call.working.length > 0 || answer?.heard === false,
  };
}

/**
 * Returns what to tell the person if nothing was recognised. The recogniser's hint about the key is for voice memos.
 */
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
  const failure = failureText(transcript);
  const text = transcript.status === 'ok' ? transcript.text.trim() : '';
  const answer = runningAnswer(call);
  const { isAudible, ...state } = call.ended ? ended.answer : answerState(call);
  const meaning = classifyUtterance({
    text,
    hasFailed: failure !== null,
    durationMs,
    pauseIsOpen: pause !== null && call.pause === pause,
    overSpeech: isAudible || ended.overFinishedAnswer,
    ...state,
    askedCard: stillAsked(call, ended),
    overQuestion: ended.question !== null || ended.overLastQuestion,
    hasWork: hasWork(call) || state.answerIsOpen || call.lastWords?.hasWords === true,
    pendingText: call.ended ? '' : (call.pending?.text ?? ''),
    agentName: call.agent.name,
  });
  if (call.ended) {
    keepWords(call, ended, { text, meaning, failure });
    return;
  }

  switch (meaning.kind) {
    case 'acknowledgement':
      endPause(call, 'acknowledgement');
      call.send({ type: 'nod' });
      showStateAfterPause(call);
      return;
    case 'noise':
      if (failure) tellFailure(call, ended, failure);
      endPause(call, 'acknowledgement');
      showStateAfterPause(call);
      return;
    case 'failure':
    case 'silence':
      if (failure) tellFailure(call, ended, failure);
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
    case 'farewell':
      endPause(call, 'acknowledgement');
      call.recordWords(text, 'settled');
      if (answer?.sent) showStateAfterPause(call);
      else call.setState('thinking');
      return;
  }

  endPause(call, 'barge-in');
  // The client does not pause its playback for a short word such as "Stopp", so stop it here.
  if (runningAnswer(call)) stopPlayback(call);
  else if (durationMs < BACKCHANNEL_MS) stopFinishedAnswer(call);
  if (meaning.kind === 'stop') callOff(call);
  if (meaning.kind === 'decision') {
    call.recordWords(text, 'settled');
    decideCard(call, meaning.messageId, meaning.approve, 'voice');
    return;
  }
  if (ended.question && ended.askedCard === null) postponeQuestion(call, ended.question);
  const sttMs = call.pending?.sttMs ?? Math.round(performance.now() - ended.endedAt);
  const words = { text: meaning.text, sttMs, holdUntil };
  if (meaning.kind === 'unfinished') {
    call.showPartial(words.text);
    call.pending = { ...words, time: now() };
    return;
  }
  call.pending = null;
  startTurn(call, words);
}

/**
 * Shows why an utterance was not recognised, and lets the agent say so, because somebody on the phone sees no screen.
 * Nothing is said about an echo, because the sentence would cause the next one. A person who talks over the agent hears
 * that it goes on.
 */
function tellFailure(call: CallSession, { mayBeEcho }: EndedUtterance, failure: string): void {
  call.send({ type: 'error', message: failure });
  if (!mayBeEcho) call.notices.set(failure === NO_SPEECH_KEY ? failure : NOT_UNDERSTOOD, failure);
}

/** The card that a yes or no in this utterance decides. */
function stillAsked(call: CallSession, { askedCard }: EndedUtterance): string | null {
  if (askedCard === null || !call.openApprovals.has(askedCard)) return null;
  // The client may have reported since that it had not played the card's title.
  const isCorrected = call.lastHeard?.askedCard === askedCard && cardAskedAbout(call) === null;
  return isCorrected ? null : askedCard;
}

/** Handles an utterance that was recognised after the person had hung up. */
function keepWords(
  call: CallSession,
  { isCutOff }: EndedUtterance,
  heard: { text: string; meaning: UtteranceMeaning; failure: string | null },
): void {
  const { lastWords } = call;
  const { text, meaning, failure } = heard;
  if (!lastWords?.takesSpeech) return;
  if (failure !== null) {
    lastWords.fail(failure);
    return;
  }
  switch (meaning.kind) {
    case 'decision':
      // The rest of a sentence that was cut off could have changed its meaning.
      if (isCutOff) lastWords.add(text, isCutOff);
      else lastWords.addDecision(text, () => decideCard(call, meaning.messageId, meaning.approve, 'voice'));
      return;
    case 'stop':
      lastWords.callOff(text);
      return;
    case 'unfinished':
    case 'question':
      lastWords.add(text, isCutOff);
  }
}

/** Answers a question that was typed in a quick call. */
export function textTyped(call: CallSession, typed: string): void {
  call.enqueue(() => {
    const callsOff = isStop(typed, call.agent.name);
    if (call.ended) {
      if (callsOff) call.lastWords?.callOff(typed);
      else call.lastWords?.add(typed);
      return;
    }
    endPause(call, 'barge-in');
    stopPlayback(call);
    if (callsOff) callOff(call);
    const text = joinWords(call.pending?.text, typed);
    call.pending = null;
    stopWordsTimer(call);
    startTurn(call, { text, typed, sttMs: 0, holdUntil: null });
  });
}

/**
 * Answers words that have no answer yet, after a short wait: an unfinished sentence whose rest never came, or words
 * whose answer was dropped for an utterance that asked nothing. Call this whenever an utterance has been dealt with.
 */
function resumeWords(call: CallSession): void {
  stopWordsTimer(call);
  // A question that was refused is not refused again before the person says more.
  const hasWords = call.pending !== null || (call.unheard !== '' && !call.turn?.isRefused);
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

function runningAnswer({ turn }: CallSession): Turn | null {
  return turn && !turn.isOver && turn.kind !== 'announcement' ? turn : null;
}
