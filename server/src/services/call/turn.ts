/** The records of one turn of a call: an answer to the person, a fixed announcement, or a report of the daemon. */

import type { CallServerMessage } from '@norv/shared/call/protocol';
import type { Timestamp } from '@norv/shared/records/timestamp';
import type { TranscriptLine } from '@norv/shared/team/voice';
import { attempt } from '#db/attempt.ts';
import { skipDuringOutage } from '#db/outage.ts';
import type { CallTurn, CallWakeResult } from '#engine/types.ts';
import { noteForAgent } from '../node/hub/run-files.ts';
import type { ResolvedVoice } from '../voice/index.ts';
import type { TtsSession } from '../voice/tts-session.ts';
import { SentenceChunker } from './chunker.ts';
import type { CallSession } from './index.ts';
import type { SilenceFilter } from './silence.ts';
import { type UnheardEnd, unheardActionsMarker } from './texts.ts';

/** How fast the agent is assumed to speak as long as its sound is not known. */
const CHARS_PER_S = 15;
/** How often to check whether the client has played a report. */
const PLAYED_CHECK_MS = 100;

interface Sentence {
  /** The number that the voice session gave to the sentence; 0 until it has one. */
  nr: number;
  text: string;
  /** Whether all sound has arrived from the provider, or the client speaks the sentence itself. */
  done: boolean;
  /** The length of the sound that was sent to the client. */
  soundMs: number;
}

/** Output that waits until it is certain that the person has finished. Only answers to spoken words have one. */
export interface Hold {
  /** The output waits at least until this time of `performance.now()`, the clock for all times of a turn. */
  until: number;
  timer: NodeJS.Timeout | null;
  /** Sound, ends of sentences and the end of the turn, in order. */
  queue: (() => void)[];
  firstQueuedAt: number | null;
}

/** A report of the daemon that the agent tells in its own words. */
export interface WakeCall {
  text: string;
  done(result: CallWakeResult): void;
  /** Called when the agent has begun. */
  onRead?: () => void;
}

/** Returns a note about the last answer. Call it when the next turn starts, because the answer may go on until then. */
export type Marker = () => string;

export interface Turn {
  readonly nr: number;
  readonly kind: 'answer' | 'announcement' | 'wake-up';
  /** The person's words. Empty for announcements and wake-ups. */
  readonly question: string;
  /** A typed question, whose answer is only shown. */
  readonly textOnly: boolean;
  /** The typed words of the question. */
  readonly typed: string;
  /** The approval card that this announcement asks about or explains. */
  readonly askedCard: string | null;
  /** The note about the previous answer with which the prompt began. */
  readonly marker: Marker | null;
  readonly startedAt: number;
  readonly chunker: SentenceChunker;
  /** The engine's side of the turn. Null for announcements. */
  callTurn: CallTurn | null;
  /** Ends the agent's work on this turn. */
  cancelRun(): void;

  voice: ResolvedVoice | null;
  /**
   * The session with the voice provider; null while the client speaks itself, and while a failed voice is being
   * replaced.
   */
  tts: TtsSession | null;
  /** Whether new sentences wait because a failed voice is being replaced. */
  awaitsVoice: boolean;
  readonly sentences: Sentence[];
  lastSentence: number;
  /** Whether the provider of the current voice has sent sound. */
  audioArrived: boolean;
  /** Whether the client has got sound. From then on, speech of the person counts as an interruption. */
  sent: boolean;
  /** Whether the client has got sound, a sentence to speak itself, or an answer to read. */
  heard: boolean;
  /** The text that was heard until the playback paused or stopped; null while the client plays on. */
  heardUntilStop: string | null;

  hold: Hold | null;
  /** Subtitles and announcements of sentences that the client has not got yet. */
  unsent: CallServerMessage[];
  /** Whether the client has got some subtitles or announcements of this turn. */
  shown: boolean;

  text: string;
  /** Set from sending a subtitle until the end of that tick of the event loop. */
  textTimer: NodeJS.Immediate | null;
  textIsDue: boolean;
  /** The tools with an effect that the agent has called. If the answer is dropped, the next prompt names them. */
  readonly tools: string[];
  /** When the agent called the first tool with an effect, on the clock of the store. */
  actedAt: Timestamp | null;
  line: TranscriptLine | null;
  sttMs: number;
  tokenMs: number | null;
  audioMs: number | null;

  /** Whether the agent has begun. */
  wasRead: boolean;
  /** Whether the turn has failed before that, for example at the cost limit. The call has kept its question. */
  isRefused: boolean;
  /** Whether the last sentence has been added. */
  closed: boolean;
  /** Whether nothing more of the turn is sent. The agent may still work on it. */
  isOver: boolean;
  /** How the answer has ended if its voice had ended before; null otherwise. */
  unheardEnd: UnheardEnd | null;
  /** The whole answer, once the model has finished. */
  finalText: string | null;
  fillerTimer: NodeJS.Timeout | null;
  hasFiller: boolean;
  audioTimer: NodeJS.Timeout | null;

  /** Null once its outcome has been reported. */
  wakeUp: WakeCall | null;
  readonly silence: SilenceFilter | null;
  /** Whether the run of the report has ended, and the report is complete. It may not yet be sent as a whole. */
  isSaid: boolean;
}

export type TurnValues = Pick<Turn, 'nr' | 'kind'> &
  Partial<
    Pick<Turn, 'question' | 'textOnly' | 'typed' | 'askedCard' | 'marker' | 'sttMs' | 'wakeUp' | 'silence'>
  > & {
    /** When the output may begin; null if it may begin at once. */
    holdUntil?: number | null;
  };

export function newTurn({ holdUntil = null, ...values }: TurnValues): Turn {
  return {
    question: '',
    textOnly: false,
    typed: '',
    askedCard: null,
    marker: null,
    sttMs: 0,
    wakeUp: null,
    silence: null,
    ...values,
    startedAt: performance.now(),
    chunker: new SentenceChunker(),
    callTurn: null,
    cancelRun: () => {},
    voice: null,
    tts: null,
    awaitsVoice: false,
    sentences: [],
    lastSentence: 0,
    audioArrived: false,
    sent: false,
    heard: false,
    heardUntilStop: null,
    hold: holdUntil === null ? null : { until: holdUntil, timer: null, queue: [], firstQueuedAt: null },
    unsent: [],
    shown: false,
    text: '',
    textTimer: null,
    textIsDue: false,
    tools: [],
    actedAt: null,
    line: null,
    tokenMs: null,
    audioMs: null,
    wasRead: false,
    isRefused: false,
    closed: false,
    isOver: false,
    unheardEnd: null,
    finalText: null,
    fillerTimer: null,
    hasFiller: false,
    audioTimer: null,
    isSaid: false,
  };
}

/**
 * Reports the outcome of a turn's wake-up to the engine. Later reports are ignored. What was said counts only once the
 * client has received and played it, and otherwise comes again in the chat. The agent then reads what it has done
 * already.
 */
export function settleWakeUp(call: CallSession, turn: Turn, result: CallWakeResult): void {
  const { engine, chat, presence } = call;
  const { wakeUp, tools } = turn;
  if (!wakeUp) return;
  const isSaid = result.kind === 'said';
  const isUnheard = isSaid && (call.isSpeaking() || isCutShort(call, turn));
  if (isUnheard && !call.ended) {
    const settle = () => settleWakeUp(call, turn, call.ended ? { kind: 'returned' } : result);
    setTimeout(settle, PLAYED_CHECK_MS);
    return;
  }
  turn.wakeUp = null;
  const report = (outcome: CallWakeResult) => {
    if (outcome.kind === 'returned' && tools.length > 0) {
      skipDuringOutage(() => noteForAgent(engine.store, chat.id, unheardActionsMarker(tools)));
    }
    reportWakeUp(wakeUp, outcome);
  };
  if (isUnheard) report({ kind: 'returned' });
  else if (isSaid) presence.ask((isThere) => report(isThere ? result : { kind: 'returned' }));
  else report(result);
}

/**
 * Whether the person has stopped a report and missed a part of it. The agent learns that with their next words, so the
 * report counts once they have heard an answer.
 */
function isCutShort({ lastHeard }: CallSession, { line }: Turn): boolean {
  return Boolean(line?.unheard) && lastHeard?.kind !== 'answer';
}

/** Hands the outcome to the engine, which stores it. A failure is only logged, and the call goes on. */
export function reportWakeUp(wakeUp: WakeCall, result: CallWakeResult): void {
  attempt('Meldung im Anruf', () => wakeUp.done(result));
}

/** All sentences of the turn as one text. */
export function spokenText({ sentences }: Turn): string {
  return sentences.map(({ text }) => text).join(' ');
}

/** The estimated time that it takes to speak the text. */
export function speakingMs(text: string): number {
  return (text.length / CHARS_PER_S) * 1000;
}

/** The part of the turn's text that was heard after `playedMs` of its sound. */
export function heardText({ sentences }: Turn, playedMs: number): string {
  const heard: string[] = [];
  let left = playedMs;
  for (const { text, done, soundMs } of sentences) {
    if (!done || left < soundMs) {
      // More sound of the sentence may follow.
      const wholeMs = done ? soundMs : Math.max(soundMs, speakingMs(text));
      heard.push(wholeMs > 0 ? text.slice(0, Math.floor((text.length * left) / wholeMs)) : '');
      break;
    }
    heard.push(text);
    left -= soundMs;
  }
  return heard.join(' ');
}
