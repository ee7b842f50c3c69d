import { expect, test } from 'vitest';
import { shownText } from './subtitles.ts';

test('an interrupted answer shows only its heard part, even before the daemon has shortened its text', () => {
  const line = { role: 'agent', turn: 1, text: 'Eins. Zwei. Drei.', isInterrupted: true } as const;
  const playback = { turn: 1, text: 'Eins.', isAudible: false, isBlocked: false };
  expect(shownText(line, playback, new Set([1]))).toBe('Eins.');
  // The next answer is playing, and the daemon has shortened the text.
  const cut = { ...line, text: 'Eins.' };
  expect(shownText(cut, { ...playback, turn: 2, text: 'Vier' }, new Set([1]))).toBe('Eins.');
});
