import { isSpeechLevel } from '../pipeline/gate.ts';
import { rootMeanSquare } from '../pipeline/pcm.ts';
import { WAKE_MIN_SPEECH_FRAMES } from './detector.ts';
import { featureFrames, normalizeFeatures, trimSpeech, WAKE_SAMPLE_RATE } from './features.ts';
import { joinSamples, startWakeMicrophone } from './listener.ts';
import { type WakeSensitivity, type WakeTemplate, wakeWordThreshold } from './match.ts';

/** Number of recordings of the wake word. */
export const WAKE_ENROL_TAKES = 5;
export const WAKE_TOO_LOUD_TEXT =
  'Im Hintergrund ist es zu laut — läuft Musik, ein Video oder eine Sprachausgabe? Bitte leiser machen und nochmal.';

const CANCELLED_TEXT = 'Abgebrochen.';
const UTTERANCE_PREROLL_MS = 250;
const UTTERANCE_END_SILENCE_MS = 600;
/** Longer speech is treated as background noise. */
const UTTERANCE_MAX_MS = 3000;
const LEVEL_GAIN = 12;
const TEMPLATE_MAX_FRAMES = 180;
/** Longer templates are too long for the wake word and indicate a loud background. */
const WAKE_TEMPLATE_MAX_FRAMES = 100;
const WAKE_MAX_SPREAD = 0.2;

export interface UtteranceOptions {
  /** How long to wait for the first word. */
  maxMs?: number;
  signal?: AbortSignal;
  /** Gets the microphone's level, 0 to 1. */
  onLevel?: (level: number) => void;
}

/**
 * Records one utterance, from just before its first word to the pause after it. Rejects with a German message when
 * nothing can be recorded. The microphone is always closed afterwards.
 */
export async function recordUtterance({
  maxMs = 6000,
  signal,
  onLevel,
}: UtteranceOptions = {}): Promise<Float32Array> {
  if (signal?.aborted) throw new Error(CANCELLED_TEXT);
  let isOpen = false;
  let cancel = () => {};
  let opening: Promise<() => void> | undefined;
  try {
    return await new Promise<Float32Array>((resolve, reject) => {
      cancel = () => reject(new Error(CANCELLED_TEXT));
      signal?.addEventListener('abort', cancel);
      const utterance = new Utterance(maxMs);
      opening = startWakeMicrophone((samples, time) => {
        if (!isOpen) return;
        const level = rootMeanSquare(samples);
        onLevel?.(Math.min(1, LEVEL_GAIN * level));
        try {
          if (utterance.add(samples, time, level)) resolve(joinSamples(utterance.blocks));
        } catch (error) {
          reject(error);
        }
      });
      opening.then(() => {
        isOpen = true;
      }, reject);
    });
  } finally {
    isOpen = false;
    signal?.removeEventListener('abort', cancel);
    opening?.then(
      (close) => close(),
      () => {},
    );
  }
}

/** The blocks of a recording, and where speech begins and ends in them. */
class Utterance {
  readonly blocks: Float32Array[] = [];
  readonly #maxMs: number;
  #firstAt: number | undefined;
  #speechAt: number | undefined;
  #silenceAt: number | undefined;
  /** The level of the background. */
  #noise = 0.004;

  constructor(maxMs: number) {
    this.#maxMs = maxMs;
  }

  /**
   * Adds the next block. Returns true when the utterance is complete, and throws when nothing was said or the speech
   * doesn't end.
   */
  add(samples: Float32Array, time: number, level: number): boolean {
    const isSpeaking = isSpeechLevel(level, this.#noise);
    this.blocks.push(samples);
    if (this.#speechAt === undefined) {
      this.#wait(samples.length, time, level, isSpeaking);
      return false;
    }
    this.#silenceAt = isSpeaking ? undefined : (this.#silenceAt ?? time);
    if (this.#silenceAt !== undefined && time - this.#silenceAt > UTTERANCE_END_SILENCE_MS) return true;
    if (time - this.#speechAt > UTTERANCE_MAX_MS) throw new Error(WAKE_TOO_LOUD_TEXT);
    return false;
  }

  #wait(blockSize: number, time: number, level: number, isSpeaking: boolean): void {
    this.#noise = 0.9 * this.#noise + 0.1 * Math.min(level, 0.05);
    const prerollSize = (UTTERANCE_PREROLL_MS / 1000) * WAKE_SAMPLE_RATE;
    while ((this.blocks.length - 1) * blockSize > prerollSize) this.blocks.shift();
    this.#firstAt ??= time;
    if (isSpeaking) this.#speechAt = time;
    else if (time - this.#firstAt > this.#maxMs) {
      throw new Error('Nichts gehört — sprich etwas näher ans Mikro.');
    }
  }
}

/** Makes the template of one recording, or returns null when it contains too little or too much speech. */
function templateFromRecording(samples: Float32Array): WakeTemplate | null {
  const frames = trimSpeech(featureFrames(samples));
  const isUsable = frames.length >= WAKE_MIN_SPEECH_FRAMES && frames.length <= TEMPLATE_MAX_FRAMES;
  return isUsable ? normalizeFeatures(frames) : null;
}

export interface Enrolment {
  /** The templates as plain numbers, as the desktop app stores them. */
  templates: number[][][];
  threshold: number;
  spread: number;
}

/**
 * Returns the templates of the three most similar recordings. Throws a German message when the recordings are not
 * good enough.
 */
export function enrolWakeWord(
  recordings: readonly Float32Array[],
  sensitivity: WakeSensitivity = 'normal',
): Enrolment {
  const templates = recordings.map(templateFromRecording).filter((template) => template !== null);
  const usable = templates.filter(({ length }) => length <= WAKE_TEMPLATE_MAX_FRAMES);
  if (usable.length < 3) {
    if (templates.length - usable.length >= 2) throw new Error(WAKE_TOO_LOUD_TEXT);
    throw new Error(
      `Nur ${usable.length} von ${recordings.length} Aufnahmen waren brauchbar (zu kurz, zu lang oder zu laut im Hintergrund) — bitte nochmal.`,
    );
  }
  const candidates = triples(usable).map((triple) => ({
    triple,
    ...wakeWordThreshold(triple, sensitivity),
  }));
  const best = candidates.reduce((a, b) => (b.spread < a.spread ? b : a));
  if (best.spread > WAKE_MAX_SPREAD) {
    throw new Error(
      `Die Aufnahmen klingen zu unterschiedlich (Streuung ${best.spread.toFixed(3)}) — sag jedes Mal gleich „Hey Norv“, am besten in Ruhe.`,
    );
  }
  const { threshold, spread } = best;
  return { templates: best.triple.map(toStored), threshold, spread };
}

/** All combinations of three, in order. */
function triples<T>(items: readonly T[]): T[][] {
  return items.flatMap((a, i) =>
    items.slice(i + 1).flatMap((b, j) => items.slice(i + j + 2).map((c) => [a, b, c])),
  );
}

function toStored(template: WakeTemplate): number[][] {
  return template.map((vector) => Array.from(vector, (value) => Math.round(value * 1000) / 1000));
}

/** Encodes a recording as a WAV file of 16-bit samples. */
export function encodeWav(samples: Float32Array): Uint8Array<ArrayBuffer> {
  const size = 2 * samples.length;
  const file = new DataView(new ArrayBuffer(44 + size));
  const text = (offset: number, value: string) => {
    for (const [index, letter] of [...value].entries()) file.setUint8(offset + index, letter.charCodeAt(0));
  };
  text(0, 'RIFF');
  file.setUint32(4, 36 + size, true);
  text(8, 'WAVEfmt ');
  file.setUint32(16, 16, true);
  // Format 1 (PCM), one channel.
  file.setUint16(20, 1, true);
  file.setUint16(22, 1, true);
  file.setUint32(24, WAKE_SAMPLE_RATE, true);
  file.setUint32(28, 2 * WAKE_SAMPLE_RATE, true);
  file.setUint16(32, 2, true);
  file.setUint16(34, 16, true);
  text(36, 'data');
  file.setUint32(40, size, true);
  for (const [index, sample] of samples.entries()) {
    file.setInt16(44 + 2 * index, Math.max(-1, Math.min(1, sample)) * 32_767, true);
  }
  return new Uint8Array(file.buffer);
}
