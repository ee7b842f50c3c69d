/**
 * The contract between the daemon and speech providers: text in, sound out as 16-bit mono PCM at `RATE`.
 *
 * A `TtsSession` speaks one turn. Its sentences are synthesised strictly one after another, so all sound of a sentence
 * comes before any sound of the next.
 */

import { EventEmitter } from 'node:events';
import type { VoiceInfo } from '@norv/shared/team/voice';

/** Information about a provider. The daemon uses all providers in the same way and does not evaluate it. */
export interface Capabilities {
  /** Whether the provider accepts the text as a stream. */
  textStream: boolean;
  audioStream: boolean;
  /** The finest timing marks that the provider offers. */
  timestamp: 'word' | 'char' | 'none';
  /** Whether the provider offers cloned voices. */
  clone: boolean;
}

export interface SessionOptions {
  /** The provider's id of the voice. */
  voice: string;
  /** The provider's speech model; without one the adapter's default. */
  model?: string | null;
  /** ISO 639-1 code. */
  language: string;
  /** 1 is normal. */
  tempo?: number | null;
}

/** One provider, reached with one key. Create it once per call: creating it reads the key from the vault. */
export interface VoiceProvider {
  readonly id: string;
  readonly capabilities: Capabilities;
  voices(): Promise<VoiceInfo[]>;
  /** Opens a session for one turn. Its first sentence gets the number after `fromNr`. */
  session(options: SessionOptions, fromNr?: number): TtsSession;
}

/** Speaks one sentence. Aborting the signal ends the request. */
export type Synthesis = (text: string, options: SessionOptions, signal: AbortSignal) => AsyncIterable<Buffer>;

interface TtsEvents {
  /** A piece of a sentence's sound, never empty. */
  audio: [sentence: number, pcm: Buffer];
  /** The sentence has been synthesised completely. */
  'sentence-end': [sentence: number];
  /** A sentence failed, and the sentences after it were dropped. */
  failed: [error: Error];
  /** The last event, which is emitted once. */
  end: [];
}

export class TtsSession extends EventEmitter<TtsEvents> {
  readonly #synthesis: Synthesis;
  readonly #options: SessionOptions;
  readonly #abort = new AbortController();
  #queue: { sentence: number; text: string }[] = [];
  #isRunning = false;
  #isClosed = false;
  #isEndReported = false;
  #lastSentence: number;

  constructor(synthesis: Synthesis, options: SessionOptions, fromNr = 0) {
    super();
    this.#synthesis = synthesis;
    this.#options = options;
    this.#lastSentence = fromNr;
  }

  /** Queues a sentence and returns its number. After `close` or `cancel` the number is used up, and nothing is spoken. */
  send(text: string): number {
    const sentence = ++this.#lastSentence;
    if (!this.#isClosed) {
      this.#queue.push({ sentence, text });
      if (!this.#isRunning) void this.#work();
    }
    return sentence;
  }

  /** Call after the last sentence. `end` follows when all queued sentences have been spoken. */
  close(): void {
    this.#isClosed = true;
    this.#finish();
  }

  /** Stops at once and reports `end` before returning. No other event follows. */
  cancel(): void {
    this.#queue = [];
    this.#isClosed = true;
    this.#abort.abort();
    this.#finish();
  }

  async #work(): Promise<void> {
    const { signal } = this.#abort;
    let failure: unknown;
    this.#isRunning = true;
    try {
      for (let next = this.#queue.shift(); next && !signal.aborted; next = this.#queue.shift()) {
        await this.#speak(next.sentence, next.text, signal);
      }
    } catch (error) {
      failure = error ?? new Error('Unbekannter Fehler');
      this.#queue = [];
    }
    // Reset this before the event, because a listener may send the next sentence.
    this.#isRunning = false;
    if (failure && !signal.aborted) {
      this.emit('failed', failure instanceof Error ? failure : new Error(String(failure)));
    }
    if (this.#isClosed) this.#finish();
  }

  async #speak(sentence: number, text: string, signal: AbortSignal): Promise<void> {
    for await (const pcm of this.#synthesis(text, this.#options, signal)) {
      if (signal.aborted) return;
      if (pcm.length > 0) this.emit('audio', sentence, pcm);
    }
    if (!signal.aborted) this.emit('sentence-end', sentence);
  }

  #finish(): void {
    if (this.#isEndReported || (this.#isRunning && !this.#abort.signal.aborted)) return;
    this.#isEndReported = true;
    this.emit('end');
  }
}
