import { expect, test } from 'vitest';
import { shownText } from './subtitles.ts';

test('of an interrupted answer only the heard part is shown, also before the daemon has cut its text', () => {
  const line = { role: 'agent', turn: 1, text: 'Eins. Zwei. Drei.', isInterrupted: true } as const;
  const playback = { turn: 1, text: 'Eins.', isAudible: false, isBlocked: false };
  expect(shownText(line, playback, new Set([1]))).toBe('Eins.');
  // The next answer plays, and the text has been cut.
  const cut = { ...line, text: 'Eins.' };
  expect(shownText(cut, { ...playback, turn: 2, text: 'Vier' }, new Set([1]))).toBe('Eins.');
});
