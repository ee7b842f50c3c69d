/** The probability of speech that a block needs to count as voiced, before and during an utterance. */
const VAD_START_PROBABILITY = 0.5;
const VAD_STAY_PROBABILITY = 0.35;
/** Continuous quiet that ends an utterance. */
export const SPEECH_END_QUIET_MS = 550;
/** Voiced time that starts an utterance. */
const ONSET_MS_WITH_MODEL = 90;
const ONSET_MS_LEVEL_ONLY = 60;

/** Levels below the minimum are never speech, nor are levels below this multiple of the noise floor. */
const LEVEL_MIN = 0.012;
const ABOVE_NOISE = 3.2;
/** The noise floor follows each block with this weight. Loud blocks count with at most this level. */
const NOISE_MAX = 0.05;
const NOISE_WEIGHT = 0.03;

/** Whether a level is loud enough for speech above the given background. */
export function isSpeechLevel(level: number, noiseFloor: number): boolean {
  return level > Math.max(LEVEL_MIN, ABOVE_NOISE * noiseFloor);
}

/**
 * Decides where utterances start and end. Levels are root mean squares and times are milliseconds. Without a
 * probability of speech the level alone decides.
 */
export class SpeechGate {
  speaks = false;
  /** Voiced time of the running utterance. */
  voicedMs = 0;
  /** Whether the running utterance had a probability. */
  modelUsed = false;
  speechStart = 0;
  #noiseFloor = 0.004;
  #onsetMs = 0;
  #quietSince = 0;

  /**
   * Processes the next block, whose last sample was heard at `time`. Returns whether an utterance starts or ends with
   * it.
   */
  step(
    level: number,
    probability: number | undefined,
    time: number,
    durationMs: number,
  ): 'start' | 'end' | undefined {
    if (!this.speaks) {
      this.#noiseFloor += (Math.min(level, NOISE_MAX) - this.#noiseFloor) * NOISE_WEIGHT;
    }
    const needed = this.speaks ? VAD_STAY_PROBABILITY : VAD_START_PROBABILITY;
    const isLoud = isSpeechLevel(level, this.#noiseFloor);
    const isVoiced = isLoud && (probability ?? 1) >= needed;
    return this.speaks
      ? this.#goOn(isVoiced, probability !== undefined, time, durationMs)
      : this.#wait(isVoiced, probability !== undefined, time, durationMs);
  }

  /** Starts an utterance regardless of the level, for the talk key. */
  begin(time: number): void {
    this.#start(time, 0, false);
  }

  /** Ends the utterance without reporting it. */
  stop(): void {
    this.speaks = false;
    this.#onsetMs = 0;
    this.#quietSince = 0;
  }

  #goOn(isVoiced: boolean, hasModel: boolean, time: number, durationMs: number): 'end' | undefined {
    if (hasModel) this.modelUsed = true;
    if (isVoiced) {
      this.voicedMs += durationMs;
      this.#quietSince = 0;
      return undefined;
    }
    if (this.#quietSince === 0) this.#quietSince = time;
    if (time - this.#quietSince < SPEECH_END_QUIET_MS) return undefined;
    this.stop();
    return 'end';
  }

  #wait(isVoiced: boolean, hasModel: boolean, time: number, durationMs: number): 'start' | undefined {
    this.#onsetMs = Math.max(0, this.#onsetMs + (isVoiced ? durationMs : -durationMs));
    if (this.#onsetMs < (hasModel ? ONSET_MS_WITH_MODEL : ONSET_MS_LEVEL_ONLY)) return undefined;
    this.#start(time, this.#onsetMs, hasModel);
    return 'start';
  }

  #start(time: number, voicedMs: number, modelUsed: boolean): void {
    this.speaks = true;
    this.speechStart = time;
    this.voicedMs = voicedMs;
    this.modelUsed = modelUsed;
    this.#onsetMs = 0;
    this.#quietSince = 0;
  }
}
