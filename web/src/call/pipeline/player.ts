import { heardText, type Sentence } from './heard.ts';
import { CALL_PCM_RATE, rootMeanSquare } from './pcm.ts';

/** Subtitles run this far ahead of the sound. */
const SUBTITLE_LEAD_S = 0.12;
/** The agent's volume while the person speaks. */
const DUCK_GAIN = 0.25;
const DUCK_TIME_S = 0.012;
/** Sound that follows a gap begins a little later, so that the next frame arrives in time. */
const START_DELAY_S = 0.03;
const ANALYSER_SIZE = 512;
const LEVEL_GAIN = 4;

/**
 * Plays the agent's answer and tracks which part of it the person has heard. Without a speech provider the browser's
 * own voice speaks. All methods may be called at any time, also while the browser blocks sound.
 */
export class CallAudioPlayer {
  /**
   * True for calls that the browser's own voice speaks. Affects `isPlaying`; whether a single sentence is spoken by
   * the browser is stored with the sentence.
   */
  browser = false;
  /** ISO 639-1 code, for the browser's voice. */
  language = 'de';
  /** The turn that is being played. Sound of other turns is ignored. */
  turnNr = -1;

  readonly #context = new AudioContext();
  readonly #gain = this.#context.createGain();
  readonly #analyser = this.#context.createAnalyser();
  readonly #samples = new Float32Array(ANALYSER_SIZE);
  readonly #synthesis: SpeechSynthesis | undefined = globalThis.speechSynthesis;
  readonly #sources = new Set<AudioBufferSourceNode>();
  /**
   * Utterances that the browser is to speak. Without these references they could be garbage-collected, and their
   * events would not fire.
   */
  readonly #utterances = new Set<SpeechSynthesisUtterance>();
  readonly #speaking = new Set<SpeechSynthesisUtterance>();
  /** Sentences for the browser's voice, which wait until the sound before them has ended. */
  #unspoken: Sentence[] = [];
  #voice: SpeechSynthesisVoice | undefined;
  /** The end of all scheduled sound, on the audio context's clock. */
  #nextStartTime = 0;
  /** The current turn's sentences by number, in the order of their announcement. */
  #sentences = new Map<number, Sentence>();
  readonly #stoppedTurns = new Set<number>();
  /** The heard text of each stopped turn. */
  readonly #heardTexts = new Map<number, string>();
  #paused = false;
  /** `pause` has suspended the context, which takes a moment to run again. */
  #isSuspended = false;

  constructor() {
    this.#analyser.fftSize = ANALYSER_SIZE;
    this.#gain.connect(this.#analyser).connect(this.#context.destination);
    this.#synthesis?.addEventListener('voiceschanged', this.#chooseVoice);
    this.#chooseVoice();
  }

  /** Browsers allow sound only after a click or a key: call this after each. */
  resume(): void {
    if (!this.#paused) this.#wake();
  }

  /**
   * Announces a sentence before its sound arrives. With `browser`, no sound will arrive and the browser's voice
   * speaks it.
   */
  sentence(turn: number, number: number, text: string, browser: boolean): void {
    // Every call begins with turn 0, so it cannot stay dismissed.
    if (turn === 0 && this.#stoppedTurns.delete(0)) {
      this.#heardTexts.delete(0);
      this.turnNr = -1;
    }
    if (this.#stoppedTurns.has(turn)) return;
    if (turn !== this.turnNr) {
      this.turnNr = turn;
      this.#sentences = new Map();
    }
    const sentence: Sentence = { text, duration: 0, done: false, browser };
    this.#sentences.set(number, sentence);
    if (!browser) return;
    this.#unspoken.push(sentence);
    this.#speakWaiting();
  }

  /** Marks a sentence whose sound has arrived completely. */
  sentenceEnd(turn: number, number: number): void {
    const sentence = turn === this.turnNr ? this.#sentences.get(number) : undefined;
    if (sentence) sentence.done = true;
  }

  /** Plays 16-bit PCM after all sound that is already scheduled. */
  audio(turn: number, number: number, samples: Int16Array): void {
    if (samples.length === 0 || turn !== this.turnNr || this.#stoppedTurns.has(turn)) return;
    const buffer = this.#context.createBuffer(1, samples.length, CALL_PCM_RATE);
    buffer.copyToChannel(
      Float32Array.from(samples, (sample) => sample / 32_768),
      0,
    );
    const source = this.#context.createBufferSource();
    source.buffer = buffer;
    source.connect(this.#gain);
    source.onended = () => {
      this.#sources.delete(source);
      this.#speakWaiting();
    };
    const start = Math.max(this.#context.currentTime + START_DELAY_S, this.#nextStartTime);
    source.start(start);
    this.#sources.add(source);
    this.#nextStartTime = start + buffer.duration;
    const sentence = this.#sentences.get(number);
    if (!sentence) return;
    sentence.start ??= start;
    sentence.duration = this.#nextStartTime - sentence.start;
  }

  /** Whether the agent is audible, or paused in the middle of an answer. */
  isPlaying(): boolean {
    if (this.browser && (this.#speaking.size > 0 || this.#synthesis?.speaking)) return true;
    return !this.blocked && this.#context.currentTime < this.#nextStartTime - 0.01;
  }

  /** Whether the browser blocks sound until the next click or key press. */
  get blocked(): boolean {
    return this.#context.state === 'suspended' && !this.#paused && !this.#isSuspended;
  }

  /** Makes the agent quieter while the person speaks. */
  duck(on: boolean): void {
    this.#gain.gain.setTargetAtTime(on ? DUCK_GAIN : 1, this.#context.currentTime, DUCK_TIME_S);
  }

  pause(): void {
    this.#isSuspended = !this.blocked;
    this.#paused = true;
    if (this.#utterances.size > 0) this.#synthesis?.pause();
    void this.#context.suspend().catch(() => {});
  }

  /** Continues after `pause`, at full volume. */
  continue(): void {
    this.#paused = false;
    this.duck(false);
    this.#wake();
  }

  /** Stops all sound and ignores everything more that arrives for the given turn. */
  stop(turn = this.turnNr): void {
    if (turn === this.turnNr && !this.#stoppedTurns.has(turn)) this.#heardTexts.set(turn, this.heard());
    this.#stoppedTurns.add(turn);
    for (const source of this.#sources) {
      source.onended = null;
      source.stop();
    }
    this.#sources.clear();
    this.#nextStartTime = 0;
    this.#unspoken = [];
    if (this.#utterances.size > 0) this.#synthesis?.cancel();
    this.#utterances.clear();
    this.#speaking.clear();
    this.#paused = false;
    this.#wake();
    this.#gain.gain.cancelScheduledValues(0);
    this.#gain.gain.setValueAtTime(1, this.#context.currentTime);
  }

  /** The agent's current volume, 0 to 1. The browser's own voice can't be measured, so it gets a simulated pulse. */
  level(): number {
    if (this.#speaking.size > 0) {
      return this.#paused ? 0 : 0.25 + 0.2 * Math.abs(Math.sin(performance.now() / 90));
    }
    this.#analyser.getFloatTimeDomainData(this.#samples);
    return Math.min(1, LEVEL_GAIN * rootMeanSquare(this.#samples));
  }

  /** The text of the current turn that the person has heard by now, up to the last whole word. */
  heard({ subtitle = false } = {}): string {
    if (this.#stoppedTurns.has(this.turnNr)) return this.#heardTexts.get(this.turnNr) ?? '';
    const clock = this.#context.currentTime + (subtitle ? SUBTITLE_LEAD_S : 0);
    return heardText([...this.#sentences.values()], clock, subtitle);
  }

  close(): void {
    if (this.#context.state === 'closed') return;
    this.#synthesis?.removeEventListener('voiceschanged', this.#chooseVoice);
    this.stop();
    void this.#context.close().catch(() => {});
  }

  /** Resumes the context without checking its state: it may still report "running" while a `suspend` is pending. */
  #wake(): void {
    if (this.#context.state !== 'closed') {
      const running = this.#context.resume().then(() => {
        if (!this.#paused) this.#isSuspended = false;
      });
      void running.catch(() => {});
    }
    this.#synthesis?.resume();
  }

  /** Lets the browser's voice speak the waiting sentences, unless other sound is still playing. */
  #speakWaiting(): void {
    if (this.#sources.size > 0) return;
    for (const sentence of this.#unspoken.splice(0)) this.#speak(sentence);
  }

  #speak(sentence: Sentence): void {
    if (!this.#synthesis) return;
    const utterance = new SpeechSynthesisUtterance(sentence.text);
    utterance.lang = this.language;
    if (!this.#voice?.lang.startsWith(this.language)) this.#chooseVoice();
    if (this.#voice) utterance.voice = this.#voice;
    utterance.onstart = () => {
      if (!this.#utterances.has(utterance)) return;
      sentence.chars = 0;
      this.#speaking.add(utterance);
    };
    utterance.onboundary = ({ charIndex }) => {
      sentence.chars = charIndex;
    };
    const end = () => {
      sentence.chars = sentence.text.length;
      sentence.done = true;
      this.#speaking.delete(utterance);
      this.#utterances.delete(utterance);
    };
    utterance.onend = end;
    utterance.onerror = end;
    this.#utterances.add(utterance);
    this.#synthesis.speak(utterance);
  }

  readonly #chooseVoice = (): void => {
    this.#voice = this.#synthesis?.getVoices().find(({ lang }) => lang.startsWith(this.language));
  };
}
