import { captureBlocks } from './capture.ts';
import { SPEECH_END_QUIET_MS, SpeechGate } from './gate.ts';
import { rootMeanSquare, toPcm24k } from './pcm.ts';
import { loadVoiceActivityModel, VoiceActivityModel } from './voice-activity.ts';

/** Sound from before the start of an utterance, which is sent with it. */
const LEAD_TIME_MS = 400;
/** Shorter utterances, and those with less voiced time, are reported as short. */
const SHORT_UTTERANCE_MS = 200;
const SHORT_VOICED_MS = 150;
/** Part of the quiet after an utterance that still counts as speech. */
const TRAILING_MS = 100;

/** About 20 ms. */
const BLOCK_SAMPLES = 1024;
const HELD_MS = 10_000;
/** The pieces in which a preroll is processed. */
const PREROLL_PIECE_S = 0.064;
const LEVEL_GAIN = 12;

export interface Recording {
  samples: Float32Array;
  rate: number;
}

interface Block extends Recording {
  /** When the last sample was heard, on the page's clock (`performance.now`). */
  time: number;
}

export type MicrophoneEvent =
  /** Sent for every block: the level for meters, 0 to 1. */
  | { type: 'level'; level: number }
  /** Speech to send: a little from before the start, and then the utterance. */
  | { type: 'pcm'; pcm: Int16Array<ArrayBuffer> }
  | { type: 'start' }
  /** Voiced time of the current utterance. Not sent while the person holds the talk key. */
  | { type: 'voiced'; ms: number }
  /** `short`: too short to be words. */
  | { type: 'end'; durationMs: number; short: boolean };

/** Words for the browser's refusals, whose own messages are in English. */
const REFUSALS: ReadonlyMap<string, string> = new Map([
  ['NotAllowedError', 'der Browser erlaubt es nicht'],
  ['NotFoundError', 'es ist keins angeschlossen'],
  ['NotReadableError', 'ein anderes Programm benutzt es'],
]);

/**
 * The microphone of a call. Reports utterances with their sound. An utterance is detected automatically, or begins
 * with `press` and ends with `releaseKey` while `hold` is set. Blocks are processed one after another.
 */
export class MicrophoneCapture {
  /** Set this before `start` to keep all blocks until `release` is called. */
  keepsBlocks = false;
  /** The root mean square of the last block. */
  rawLevel = 0;
  /** When the first block began, on the page's clock. */
  firstBlockAt: number | undefined;
  /** Called when the microphone has ended and no other one can be opened, with a reason to show. */
  onLost: ((error: unknown) => void) | undefined;
  /** Called once, with the time at which the first block began. */
  onFirstBlock: ((startedAt: number) => void) | undefined;

  readonly #emit: (event: MicrophoneEvent) => void;
  readonly #gate = new SpeechGate();
  #queue: Promise<void> = Promise.resolve();
  #vad: VoiceActivityModel | undefined;
  #context: AudioContext | undefined;
  #stream: MediaStream | undefined;
  #leadTime: Recording[] = [];
  #heldBlocks: Block[] = [];
  #hold = false;
  #muted = false;
  #unmutedAt = 0;
  #pressed = false;
  #stopped = false;

  constructor(emit: (event: MicrophoneEvent) => void) {
    this.#emit = emit;
  }

  /** Resolves when the microphone runs, and rejects with a reason to show when it cannot be opened. */
  async start(): Promise<void> {
    void this.#loadModel();
    await this.#open();
  }

  async #open(): Promise<void> {
    const devices: MediaDevices | undefined = navigator.mediaDevices;
    if (!devices) throw new Error('der Browser erlaubt es nur über https oder localhost');
    const stream = await devices
      .getUserMedia({ audio: { echoCancellation: true, noiseSuppression: true, autoGainControl: true } })
      .catch((error: unknown) => {
        const reason = error instanceof DOMException && REFUSALS.get(error.name);
        throw reason ? new Error(reason, { cause: error }) : error;
      });
    if (this.#stopped) {
      stopTracks(stream);
      return;
    }
    this.#stream = stream;
    // A headset that is switched off ends the track.
    for (const track of stream.getTracks()) track.addEventListener('ended', () => void this.#reopen());
    const context = new AudioContext();
    this.#context = context;
    if (context.state === 'suspended') void context.resume().catch(() => {});
    try {
      await captureBlocks(context.createMediaStreamSource(stream), BLOCK_SAMPLES, (samples, time) =>
        this.#take({ samples, rate: context.sampleRate, time }),
      );
    } catch (error) {
      if (this.#stopped) return;
      this.stop();
      throw error;
    }
  }

  async #reopen(): Promise<void> {
    if (this.#stopped) return;
    this.#endByHand();
    this.#pressed = false;
    this.#emit({ type: 'level', level: 0 });
    void this.#context?.close().catch(() => {});
    try {
      await this.#open();
    } catch (error) {
      if (!this.#stopped) this.onLost?.(error);
    }
  }

  stop(): void {
    this.#stopped = true;
    this.#enqueue(() => {
      void this.#vad?.dispose();
      this.#vad = undefined;
    });
    if (this.#stream) stopTracks(this.#stream);
    void this.#context?.close().catch(() => {});
  }

  /** Whether the person holds a key while talking. A change ends the running utterance. */
  get hold(): boolean {
    return this.#hold;
  }

  set hold(hold: boolean) {
    if (hold === this.#hold) return;
    this.#endByHand();
    this.#pressed = false;
    this.#hold = hold;
    this.#enqueue(() => this.#vad?.reset());
  }

  /** While this is set, recorded sound is replaced by silence. Muting ends the current utterance. */
  get muted(): boolean {
    return this.#muted;
  }

  set muted(muted: boolean) {
    if (muted === this.#muted) return;
    this.#muted = muted;
    if (!muted) {
      this.#unmutedAt = performance.now();
      return;
    }
    this.#endByHand();
    this.#leadTime = [];
    this.#enqueue(() => this.#vad?.reset());
  }

  press(): void {
    if (!this.#hold || this.#pressed) return;
    this.#pressed = true;
    this.#gate.begin(performance.now());
    this.#begin();
  }

  releaseKey(): void {
    if (!this.#pressed) return;
    this.#pressed = false;
    this.#endByHand();
  }

  /**
   * Drops the utterance that has just started. When this is called while handling `start`, the sound from before the
   * start is kept, because the next utterance may begin in it.
   */
  dismiss(): void {
    this.#gate.stop();
  }

  /**
   * Processes the blocks that were kept because of `keepsBlocks`, after the given recording, which ended where they
   * begin.
   */
  release(preroll?: Recording): void {
    if (!this.keepsBlocks) return;
    this.keepsBlocks = false;
    const end = this.firstBlockAt ?? performance.now();
    if (preroll) {
      const { samples, rate } = preroll;
      const size = Math.round(rate * PREROLL_PIECE_S);
      for (let start = 0; start < samples.length; start += size) {
        const piece = samples.slice(start, start + size);
        const remaining = samples.length - start - piece.length;
        this.#enqueueBlock({ samples: piece, rate, time: end - (remaining / rate) * 1000 });
      }
    }
    for (const block of this.#heldBlocks) this.#enqueueBlock(block);
    this.#heldBlocks = [];
  }

  async #loadModel(): Promise<void> {
    try {
      const loaded = await loadVoiceActivityModel();
      if (!loaded || this.#stopped) return;
      const vad = await VoiceActivityModel.create(loaded);
      this.#enqueue(() => {
        if (this.#stopped) void vad.dispose();
        else this.#vad = vad;
      });
    } catch (error) {
      console.warn('[norv] Stimmerkennung startet nicht, es zählt nur der Pegel', error);
    }
  }

  /** Receives each recorded block, which can arrive late when the page is busy. */
  #take(block: Block): void {
    if (this.#stopped) return;
    const start = block.time - durationOf([block]);
    if (this.firstBlockAt === undefined) {
      this.firstBlockAt = start;
      this.onFirstBlock?.(start);
    }
    // A block that was recorded while muted may arrive after unmuting.
    if (this.#muted || start < this.#unmutedAt) block.samples.fill(0);
    if (!this.keepsBlocks) {
      this.#enqueueBlock(block);
      return;
    }
    this.#heldBlocks.push(block);
    if (durationOf(this.#heldBlocks) > HELD_MS) this.#heldBlocks.shift();
  }

  #enqueueBlock(block: Block): void {
    this.#enqueue(() => this.#process(block));
  }

  #enqueue(step: () => unknown): void {
    this.#queue = this.#queue.then(step).then(
      () => {},
      (error: unknown) => {
        console.warn('[norv] Stimmerkennung ausgefallen, es zählt nur der Pegel', error);
        void this.#vad?.dispose();
        this.#vad = undefined;
      },
    );
  }

  async #process({ samples, rate, time }: Block): Promise<void> {
    if (this.#stopped) return;
    const level = this.#muted ? 0 : rootMeanSquare(samples);
    this.rawLevel = level;
    this.#emit({ type: 'level', level: Math.min(1, level * LEVEL_GAIN) });
    const isWatched = () => !this.#hold && !this.#muted;
    const probability = isWatched() ? await this.#vad?.feed(samples, rate) : undefined;
    if (this.#stopped) return;

    if (this.#muted) samples.fill(0);
    if (this.#gate.speaks) {
      this.#emit({ type: 'pcm', pcm: toPcm24k(samples, rate) });
    } else {
      this.#leadTime.push({ samples, rate });
      while (this.#leadTime.length > 1 && durationOf(this.#leadTime) > LEAD_TIME_MS) this.#leadTime.shift();
    }
    if (isWatched()) this.#detect(level, probability, time, (samples.length / rate) * 1000);
  }

  #detect(level: number, probability: number | undefined, time: number, durationMs: number): void {
    const gate = this.#gate;
    const voicedBefore = gate.voicedMs;
    const change = gate.step(level, probability, time, durationMs);
    if (change === 'start') this.#begin();
    if (change === 'end') this.#end(time - SPEECH_END_QUIET_MS + TRAILING_MS);
    if (gate.speaks && gate.voicedMs !== voicedBefore) this.#emit({ type: 'voiced', ms: gate.voicedMs });
  }

  #begin(): void {
    this.#emit({ type: 'start' });
    if (!this.#gate.speaks) return;
    const leadTime = this.#leadTime;
    this.#leadTime = [];
    for (const { samples, rate } of leadTime) this.#emit({ type: 'pcm', pcm: toPcm24k(samples, rate) });
  }

  #endByHand(): void {
    if (!this.#gate.speaks) return;
    this.#gate.stop();
    this.#end(performance.now());
  }

  #end(time: number): void {
    const { speechStart, voicedMs, modelUsed } = this.#gate;
    const durationMs = Math.max(0, Math.round(time - speechStart));
    const isShort = durationMs < SHORT_UTTERANCE_MS || (modelUsed && voicedMs < SHORT_VOICED_MS);
    this.#emit({ type: 'end', durationMs, short: !this.#hold && isShort });
  }
}

function durationOf(recordings: readonly Recording[]): number {
  return recordings.reduce((sum, { samples, rate }) => sum + (samples.length / rate) * 1000, 0);
}

function stopTracks(stream: MediaStream): void {
  for (const track of stream.getTracks()) track.stop();
}
