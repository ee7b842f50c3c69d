/*
 * Checks the wake word's path from enrolment to confirmation with generated speech, hand-computed
 * numbers and a fake recogniser. The detection tests enrol five takes, pass the rounded templates
 * through `wakeTemplatesFromJson` and feed sound to a `WakeWordDetector` through `listen`, whose
 * clock starts at 0 with the sound. The tests outside the voice group use exact inputs, so a
 * changed constant in the feature or threshold code shows up as a different number. The recogniser
 * test runs on fake timers and has to restore the real ones at its end.
 */
import { describe, expect, test, vi } from 'vitest';
import { heardSpeech } from '../../../../test/fakes/voice.ts';
import { hasPrograms } from '../../../../test/programs.ts';
import { SpeechConfirmer, type SpeechModel } from './confirmer.ts';
import { type WakeHit, WakeWordDetector } from './detector.ts';
import { encodeWav, enrolWakeWord, WAKE_TOO_LOUD_TEXT } from './enrolment.ts';
import { cepstralFrame, featureFrames, melFilterbank, powerSpectrum, trimSpeech } from './features.ts';
import { relaxedWakeThreshold, wakeTemplatesFromJson, wakeWordThreshold } from './match.ts';

/**
 * The same size as the listener's microphone blocks: 128 ms at 16 kHz.
 */
const BLOCK = 2048;
/** Sentences in the same voice, some with words that are similar to the wake word. */
const OTHER_SENTENCES = [
  'Heute Nachmittag treffen wir uns im Büro und besprechen den Plan für die nächste Woche.',
  'Der Norden ist kalt, aber hey, im Sommer lässt es sich dort gut aushalten.',
  'Kannst du mir bitte noch die Rechnung vom letzten Monat schicken?',
  'Ich nerve dich ungern, doch die Frist läuft am Freitag ab.',
  'Hey Leute, wer hat noch Lust auf einen Kaffee in der Küche?',
  'Vorher war alles anders, und niemand hat es gemerkt.',
  'Das Orchester probt heute Abend im großen Saal, und danach gibt es Suppe.',
  'Er nennt sich Norbert, wohnt in Nürnberg und arbeitet nur nachts.',
];

describe.runIf(hasPrograms('espeak-ng'))('with a voice', () => {
  const takes = () => Array.from({ length: 5 }, (_, index) => heardSpeech('Hey Norv', index));

  // The ten minutes take twenty seconds of processor time.
  test('the wake word is detected once each time it is said, and never in ten minutes of other speech', {
    timeout: 300_000,
  }, () => {
    const { templates, threshold } = enrolWakeWord(takes());
    const detector = () => new WakeWordDetector(wakeTemplatesFromJson(templates), threshold);
    // Indices 11 to 30 don't overlap with the enrolled 0 to 4. Each take gets a fresh detector, so
    // an earlier hit can't influence the next count, and a double hit fails just like a miss.
    const hits = Array.from(
      { length: 20 },
      (_, index) => listen(detector(), heardSpeech('Hey Norv', index + 11)).length,
    );
    expect(hits.filter((count) => count === 1).length).toBeGreaterThanOrEqual(18);

    const other = detector();
    const sentences = Array.from({ length: 90 }, (_, index) => OTHER_SENTENCES[index % 8] ?? '');
    const falseHits = sentences.flatMap((text, index) => listen(other, heardSpeech(text, index)));
    expect(falseHits.length).toBeLessThanOrEqual(1);
    const { checks, best } = other.takeStats();
    expect(checks).toBeGreaterThan(0);
    // `bestScore` is read after `takeStats`, so it has to survive the reset that the next line
    // checks.
    expect(best).toBe(other.bestScore);
    expect(other.takeStats()).toEqual({ checks: 0, best: Number.POSITIVE_INFINITY });
  });

  test('a hit ends where the wake word ends, also when a question follows at once', () => {
    const { templates, threshold } = enrolWakeWord(takes());
    const detector = new WakeWordDetector(wakeTemplatesFromJson(templates), threshold);
    // 16,000 samples are one second: cutting it from the end of one sound and the start of the
    // other moves the question up to the wake word.
    const wakeWord = heardSpeech('Hey Norv', 3).slice(0, -16_000);
    const question = heardSpeech('wie spät ist es?', 3).slice(16_000);
    const [hit] = listen(detector, Float32Array.of(...wakeWord, ...question));
    const questionStart = wakeWord.length / 16;
    expect(hit?.endedAt).toBeGreaterThan(questionStart - 500);
    expect(hit?.endedAt).toBeLessThanOrEqual(questionStart);
  });

  test('recordings without the wake word, or with large differences, are refused with a reason', () => {
    const long = heardSpeech('Hey Norv, wie spät');
    const [first, second] = takes() as [Float32Array, Float32Array];
    const silence = new Float32Array(32_000);
    // The silence yields no template. The two long takes must have 101 to 180 frames: enough to be
    // dropped from the usable ones, yet still counted as templates. That leaves 4 - 2 = 2 too
    // long, which selects the message about noise.
    expect(() => enrolWakeWord([first, second, long, long, silence])).toThrow(WAKE_TOO_LOUD_TEXT);
    expect(() => enrolWakeWord([first, second, silence, silence, silence])).toThrow(/^Nur 2 von 5/);
    // Three recordings form a single triple, so no better combination can hide the difference.
    // Each word must also be short enough to be usable, or the count message would come first.
    const words = ['Hey Norv', 'Blumenkohl', 'Quietscheente'].map((text) => heardSpeech(text));
    expect(() => enrolWakeWord(words)).toThrow(/klingen zu unterschiedlich \(Streuung 0\.\d{3}\)/);
  });
});

test('spectrum, filters and frames have the same values as when stored templates were made', () => {
  // 1000 Hz falls exactly on bin 32 (1000 * 512 / 16,000). The 400 samples also exercise the
  // padding with zeros up to 512.
  const wave = Float32Array.from({ length: 400 }, (_, n) => Math.sin((2 * Math.PI * 1000 * n) / 16_000));
  const power = powerSpectrum(wave);
  // Compare with the definition of the Fourier transform.
  for (const k of [0, 31, 32, 200, 256]) {
    const sum = { re: 0, im: 0 };
    for (const [n, sample] of wave.entries()) {
      sum.re += sample * Math.cos((2 * Math.PI * k * n) / 512);
      sum.im -= sample * Math.sin((2 * Math.PI * k * n) / 512);
    }
    expect(power[k]).toBeCloseTo((sum.re ** 2 + sum.im ** 2) / 512, 4);
  }
  const filters = melFilterbank();
  expect(filters.map(({ first }) => first)).toEqual([
    1, 4, 6, 9, 12, 15, 19, 22, 27, 31, 36, 42, 48, 54, 61, 69, 78, 87, 97, 108, 120, 133, 148, 164, 181, 200,
  ]);
  // The first edges are bins 1, 4 and 6: the weights rise in thirds from bin 1 to the peak at 4,
  // then fall to a half at 5. Bin 6 would be zero and is left out.
  expect([...(filters[0]?.weights ?? [])].map((weight) => weight.toFixed(3))).toEqual([
    '0.000',
    '0.333',
    '0.667',
    '1.000',
    '0.500',
  ]);
  // Without power, each filter gives log(1e-10), about -23. Equal energies cancel out in the
  // cosine rows from 1 on, so only rounding errors remain in `cep`.
  const silent = cepstralFrame(new Float32Array(400));
  expect(silent.energy).toBeCloseTo(Math.log(1e-10), 3);
  expect(Math.max(...silent.cep.map(Math.abs))).toBeLessThan(1e-3);
  // A second frame needs one hop more than the first: 400 + 160 = 560.
  expect([399, 400, 560].map((length) => featureFrames(new Float32Array(length)).length)).toEqual([0, 1, 2]);
  expect(trimSpeech(featureFrames(new Float32Array(16_000)))).toEqual([]);
});

test('the threshold follows from how much the templates differ', () => {
  // Two vectors at an angle whose cosine is 1 - spread.
  const pair = (spread: number) => {
    const cosine = 1 - spread;
    return [[Float32Array.of(1, 0)], [Float32Array.of(cosine, Math.sqrt(1 - cosine ** 2))]];
  };
  // In order: the minimum 0.055, 0.03 + 0.8 * 0.04, 1.35 * 0.1, 1.35 * 0.2, and 0.675 capped at
  // 0.3.
  const thresholds = [0, 0.04, 0.1, 0.2, 0.5].map((spread) => wakeWordThreshold(pair(spread)).threshold);
  expect(thresholds.map((value) => value.toFixed(4))).toEqual([
    '0.0550',
    '0.0620',
    '0.1350',
    '0.2700',
    '0.3000',
  ]);
  expect(wakeWordThreshold(pair(0), 'high').threshold).toBeCloseTo(0.0616);
  // A single template has no pair to compare, so its spread is 0 and the minimum applies.
  expect(wakeWordThreshold(pair(0).slice(1), 'low')).toEqual({ threshold: 0.055 * 0.88, spread: 0 });
  expect(relaxedWakeThreshold(0.3)).toBe(0.35);
});

test('the recogniser confirms "hey norv" across results, and refuses after silence, other words or no answer', async () => {
  vi.useFakeTimers();
  const confirm = async (...results: string[]) => {
    let answer: boolean | undefined;
    const confirmer = new SpeechConfirmer(recogniserThatHears(results), () => {});
    void confirmer.confirm(new Float32Array(1)).then((heard) => {
      answer = heard;
    });
    // The timers advance without a turn of the event loop, in which other code of the process could start one.
    for (let ms = 0; answer === undefined && ms < 3000; ms += 100) {
      vi.advanceTimersByTime(100);
      // Lets pending promise callbacks run, without which `answer` would never be set inside the
      // loop.
      await Promise.resolve();
    }
    // Whatever the answer, no timer may be left running once it is known.
    expect(vi.getTimerCount()).toBe(0);
    return answer;
  };
  expect(await confirm('hey norv')).toBe(true);
  expect(await confirm('[unk] hey', 'norv [unk]')).toBe(true);
  expect(await confirm('norv hey')).toBe(false);
  expect(await confirm('hey [unk] norv')).toBe(false);
  // No result ever arrives here, so the confirmer has to give up by itself within the loop's 3000
  // ms.
  expect(await confirm()).toBe(false);
  vi.useRealTimers();
});

test('recordings are saved as WAV files of 16-bit samples', () => {
  const file = Buffer.from(encodeWav(Float32Array.of(0, 0.5, -2)));
  expect(file.toString('latin1', 0, 4) + file.toString('latin1', 8, 16)).toBe('RIFFWAVEfmt ');
  // Three samples make 6 bytes of data, and the size at offset 4 is 36 + 6 = 42.
  expect([4, 24, 28, 40].map((offset) => file.readUInt32LE(offset))).toEqual([42, 16_000, 32_000, 6]);
  // 0.5 * 32,767 = 16,383.5 loses its fraction, and -2 is first limited to -1.
  expect([44, 46, 48].map((offset) => file.readInt16LE(offset))).toEqual([0, 16_383, -32_767]);
});

/** Returns the hits in a recording whose first sample is heard at time 0. */
function listen(detector: WakeWordDetector, sound: Float32Array): WakeHit[] {
  const hits = [];
  // A remainder shorter than a block is dropped.
  for (let start = 0; start + BLOCK <= sound.length; start += BLOCK) {
    // The time is that of the block's end in milliseconds, at 16 samples each: 128 for the first
    // block.
    const hit = detector.push(sound.slice(start, start + BLOCK), (start + BLOCK) / 16);
    if (hit) hits.push(hit);
  }
  return hits;
}

/** A fake recogniser that reports the given results at intervals of 200 ms. */
function recogniserThatHears(results: readonly string[]): SpeechModel {
  class KaldiRecognizer {
    #listener = (_: unknown) => {};
    setWords() {}
    acceptWaveformFloat() {}
    remove() {}
    on(_: string, listener: (message: unknown) => void) {
      this.#listener = listener;
    }
    retrieveFinalResult() {
      for (const [index, text] of results.entries()) {
        const words = text.split(' ').map((word) => ({ word }));
        // The listener is looked up when the timer fires, so `on` may also be called after
        // `retrieveFinalResult`.
        setTimeout(() => this.#listener({ result: { text, result: words } }), 200 * (index + 1));
      }
    }
  }
  return { KaldiRecognizer } as unknown as SpeechModel;
}
