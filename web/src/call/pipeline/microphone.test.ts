/*
 * Runs `MicrophoneCapture` without a device or model by releasing a recording into it, and counts
 * the events that come out.
 */
import { expect, test, vi } from 'vitest';
import { MicrophoneCapture, type MicrophoneEvent } from './microphone.ts';

const RATE = 16_000;

test('when speech is dismissed as an echo, its sound is kept for the next utterance', async () => {
  const events: MicrophoneEvent[] = [];
  const mic = new MicrophoneCapture((event) => {
    events.push(event);
    if (event.type === 'start' && starts() === 1) mic.dismiss();
  });
  const starts = () => events.filter(({ type }) => type === 'start').length;
  const levels = () => events.filter(({ type }) => type === 'level').length;

  // Without this, `release` returns at once and processes nothing.
  mic.keepsBlocks = true;
  // Four blocks of 64 ms, each of which is enough for a start.
  mic.release({ samples: new Float32Array(RATE * 0.256).fill(0.2), rate: RATE });
  await vi.waitFor(() => expect(levels()).toBe(4));
  expect(starts()).toBe(2);
  // The dismissed first piece must be sent with the second start, so all 0.256 s arrive.
  const sent = events.reduce((sum, event) => sum + (event.type === 'pcm' ? event.pcm.length : 0), 0);
  expect(sent / 24_000).toBeCloseTo(0.256, 3);
});
