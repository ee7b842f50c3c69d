/** The records of one turn of a call: an answer to the person, a fixed announcement, or a report of the daemon. */

import type { CallServerMessage } from '@norv/shared/call/protocol';
import type { TranscriptLine } from '@norv/shared/voice';
import { attempt } from '#db/attempt.ts';
import type { CallWakeResult } from '#engine/types.ts';
import type { ResolvedVoice } from '../voice/index.ts';
import type { TtsSession } from '../voice/tts-session.ts';
import { SentenceChunker } from './chunker.ts';
import type { SilenceFilter } from './silence.ts';

export interface Sentence {
  /** 0 until it has been handed to a voice. */
  nr: number;
  text: string;
  /** Its sound is complete, or the client speaks it. */
  done: boolean;
  /** How much sound of it the client has got. */
  soundMs: number;
}

/** Output that waits until it is certain that the person has finished. Only answers to spoken words have one. */
export interface Hold {
  /** On the clock of `performance.now()`, like all times of a turn. */
  until: number;
  timer: NodeJS.Timeout | null;
  /** Sound, ends of sentences and the end of the turn, in order. */
  queue: (() => void)[];
  firstQueuedAt: number | null;
}

/** A report of the daemon that the agent tells in its own words. */
export interface WakeUp {
  text: string;
  done(result: CallWakeResult): void;
}

export interface Turn {
  readonly nr: number;
  readonly kind: 'answer' | 'announcement' | 'wake-up';
  /** The person's words. Empty for announcements and wake-ups. */
  readonly question: string;
  /** A typed question, whose answer is only shown. */
  readonly textOnly: boolean;
  /** The approval card whose question this announcement is, or which it explains. */
  readonly askedCard: string | null;
  /** The note that the prompt began with. */
  readonly marker: string | null;
  readonly startedAt: number;
  readonly chunker: SentenceChunker;
  cancelRun(): void;

  voice: ResolvedVoice | null;
  /** Null while the client speaks, and while another voice is looked for. */
  tts: TtsSession | null;
  /** New sentences wait until another voice has been found. */
  awaitsVoice: boolean;
  readonly sentences: Sentence[];
  lastSentence: number;
  /** The provider of the present voice has sent sound. */
  audioArrived: boolean;
  /** The client has got sound. From now on the person who speaks interrupts the agent. */
  sent: boolean;
  /** The client has got sound, a sentence to speak itself, or an answer to read. */
  heard: boolean;

  hold: Hold | null;
  /** Subtitles and announcements of sentences that the client has not got yet. */
  unsent: CallServerMessage[];
  /** The client has got some of them. */
  shown: boolean;

  text: string;
  /** Set while a subtitle was sent in this tick. */
  textTimer: NodeJS.Immediate | null;
  textIsDue: boolean;
  /** Tools that had an effect. An answer with such tools is never dropped in silence. */
  readonly tools: string[];
  line: TranscriptLine | null;
  sttMs: number;
  tokenMs: number | null;
  audioMs: number | null;

  /** No more sentences follow. */
  closed: boolean;
  over: boolean;
  fillerTimer: NodeJS.Timeout | null;
  hasFiller: boolean;
  audioTimer: NodeJS.Timeout | null;

  /** Null once its outcome has been reported. */
  wakeUp: WakeUp | null;
  readonly silence: SilenceFilter | null;
  /** The report was made, and counts as soon as the person hears it. */
  isSaid: boolean;
}

export type TurnValues = Pick<Turn, 'nr' | 'kind'> &
  Partial<Pick<Turn, 'question' | 'textOnly' | 'askedCard' | 'marker' | 'sttMs' | 'wakeUp' | 'silence'>> & {
    /** When the output may begin; null if it may begin at once. */
    holdUntil?: number | null;
  };

export function newTurn({ holdUntil = null, ...values }: TurnValues): Turn {
  return {
    question: '',
    textOnly: false,
    askedCard: null,
    marker: null,
    sttMs: 0,
    wakeUp: null,
    silence: null,
    ...values,
    startedAt: performance.now(),
    chunker: new SentenceChunker(),
    cancelRun: () => {},
    voice: null,
    tts: null,
    awaitsVoice: false,
    sentences: [],
    lastSentence: 0,
    audioArrived: false,
    sent: false,
    heard: false,
    hold: holdUntil === null ? null : { until: holdUntil, timer: null, queue: [], firstQueuedAt: null },
    unsent: [],
    shown: false,
    text: '',
    textTimer: null,
    textIsDue: false,
    tools: [],
    line: null,
    tokenMs: null,
    audioMs: null,
    closed: false,
    over: false,
    fillerTimer: null,
    hasFiller: false,
    audioTimer: null,
    isSaid: false,
  };
}

/** Reports what became of a turn's wake-up. Only the first report counts. */
export function settleWakeUp(turn: Turn, result: CallWakeResult): void {
  const { wakeUp } = turn;
  turn.wakeUp = null;
  if (wakeUp) reportWakeUp(wakeUp, result);
}

/** The engine stores the outcome. If it cannot, the call goes on all the same. */
export function reportWakeUp(wakeUp: WakeUp, result: CallWakeResult): void {
  attempt('Meldung im Anruf', () => wakeUp.done(result));
}

/** All sentences of the turn as one text. */
export function spokenText({ sentences }: Turn): string {
  return sentences.map(({ text }) => text).join(' ');
}

/** The part of the turn's text that was heard after so many milliseconds of its sound. */
export function heardText({ sentences }: Turn, playedMs: number): string {
  const heard: string[] = [];
  let left = playedMs;
  for (const { text, done, soundMs } of sentences) {
    if (!done || left < soundMs) {
      heard.push(soundMs > 0 ? text.slice(0, Math.floor((text.length * left) / soundMs)) : '');
      break;
    }
    heard.push(text);
    left -= soundMs;
  }
  return heard.join(' ');
}
