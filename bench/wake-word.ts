/*
 * Enrols the wake word from three spoken samples, then feeds a minute of repeated speech to a
 * detector block by block and takes the processor time that this costs. Each run gets a new
 * detector, so no state carries over from the run before.
 */
import { heardSpeech } from '../test/fakes/voice.ts';
import { WakeWordDetector } from '../web/src/call/wake/detector.ts';
import { enrolWakeWord } from '../web/src/call/wake/enrolment.ts';
import { wakeTemplatesFromJson } from '../web/src/call/wake/match.ts';
import type { Benchmark } from './benchmark.ts';

const TIMES = 10;
const BLOCK = 2048;
const MINUTE = 60 * 16_000;
const SENTENCE = 'Heute Nachmittag treffen wir uns im Büro und besprechen den Plan für die nächste Woche.';

/** Measures the processor time of the wake word detection while somebody talks. It runs all day. */
export const wakeWord: Benchmark = {
  name: 'wake-word',
  async measure() {
    const { templates, threshold } = enrolWakeWord([0, 1, 2].map((take) => heardSpeech('Hey Norv', take)));
    const sentence = heardSpeech(SENTENCE);
    const speech = Float32Array.from(
      { length: MINUTE },
      (_, index) => sentence[index % sentence.length] ?? 0,
    );
    const values = Array.from({ length: TIMES }, () => {
      const detector = new WakeWordDetector(wakeTemplatesFromJson(templates), threshold);
      const begun = process.cpuUsage();
      // Takes whole blocks only: 468 fit into the 960,000 samples, and the last 1536 are left out.
      for (let start = 0; start + BLOCK <= MINUTE; start += BLOCK) {
        // The second argument is the block's end in milliseconds, at 16 samples each: 128 for the
        // first block.
        detector.push(speech.subarray(start, start + BLOCK), (start + BLOCK) / 16);
      }
      return process.cpuUsage(begun).user / 1000;
    });
    return [{ name: 'wake word in a minute of speech', unit: 'ms', values, under: { median: 1000 } }];
  },
};
