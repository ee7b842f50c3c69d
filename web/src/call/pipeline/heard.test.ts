/*
 * Checks what `heardText` returns for the same sentences and clock in its two modes, with words
 * cut back or completed.
 */
import { expect, test } from 'vitest';
import { heardText, type Sentence } from './heard.ts';

/**
 * A sentence without `start` has no sound yet and counts as waiting; any other has one second of
 * sound so far.
 */
const sound = (text: string, start?: number, done = false): Sentence => ({
  text,
  ...(start !== undefined && { start }),
  duration: start === undefined ? 0 : 1,
  done,
  browser: false,
});
/**
 * Progress comes from `chars` and `done` here, so the clock has no influence.
 */
const browser = (text: string, chars?: number, done = false): Sentence => ({
  text,
  duration: 0,
  done,
  browser: true,
  ...(chars !== undefined && { chars }),
});

// At 1.45, 45 % of the 14 characters give 6, which is inside `zwei`: the heard text falls back to
// `eins`, the subtitle runs on to `eins zwei`.
test.each<[what: string, sentences: Sentence[], clock: number, heard: string, subtitle: string]>([
  ['in the middle of a word', [sound('eins zwei drei', 1)], 1.45, 'eins', 'eins zwei'],
  ['before the first word is complete', [sound('eins zwei drei', 1)], 1.1, '', 'eins'],
  ['between two sentences', [sound('Eins.', 1, true), sound('Zwei.', 3)], 2.5, 'Eins.', 'Eins.'],
  [
    'while more sound of a sentence is to come',
    [sound('eins zwei', 1), sound('Drei.')],
    2,
    'eins zwei',
    'eins zwei',
  ],
  // After a change of the voice, the daemon announces the sentence again.
  [
    'of a sentence that was replaced',
    [sound('Eins.', 1, true), sound('Zwei.'), browser('Zwei.', 5, true)],
    3,
    'Eins. Zwei.',
    'Eins. Zwei.',
  ],
  [
    'of the browser at its second word',
    [browser('eins zwei drei', 5), browser('Vier.')],
    0,
    'eins',
    'eins zwei',
  ],
])('the text heard %s', (_, sentences, clock, heard, subtitle) => {
  expect(heardText(sentences, clock, false)).toBe(heard);
  expect(heardText(sentences, clock, true)).toBe(subtitle);
});
