/*
 * Feeds `SpeechGate` made-up levels and probabilities, with no audio or model, and checks at which
 * block utterances start and end.
 */
import { expect, test } from 'vitest';
import { SpeechGate } from './gate.ts';

/**
 * Three blocks last 63.9 ms and pass the 60 ms needed without a model; with one, 90 ms take five.
 */
const BLOCK_MS = 21.3;

/** Feeds blocks of a level and an optional probability, and returns each start and end with its block number. */
function run(blocks: [level: number, probability?: number][]): string[] {
  const gate = new SpeechGate();
  return blocks.flatMap(([level, probability], index) => {
    // Times start above 0 because the gate uses 0 for "no quiet yet".
    const change = gate.step(level, probability, 1000 + index * BLOCK_MS, BLOCK_MS);
    return change ? [`${change} ${index + 1}`] : [];
  });
}
const times = (count: number, ...block: [number, number?]): [number, number?][] => Array(count).fill(block);

// Quiet begins at block 4, and block 30 comes 26 × 21.3 = 553.8 ms later.
test.each<[what: string, blocks: [number, number?][], changes: string[]]>([
  ['three loud blocks start an utterance without the model', times(3, 0.2), ['start 3']],
  ['five blocks start one with the model', times(5, 0.2, 0.9), ['start 5']],
  ['noise that is no speech starts none', times(50, 0.2, 0.1), []],
  ['a quiet block only delays the start', [[0.2], [0.2], [0], [0.2], [0.2]], ['start 5']],
  ['quiet of 550 ms ends it', [...times(3, 0.2), ...times(27, 0)], ['start 3', 'end 30']],
  ['a doubtful block keeps it running', [...times(5, 0.2, 0.9), ...times(40, 0.2, 0.4)], ['start 5']],
  ['a steady hum becomes background', [...times(200, 0.011), ...times(20, 0.03)], []],
])('%s', (_, blocks, changes) => {
  expect(run(blocks)).toEqual(changes);
});
