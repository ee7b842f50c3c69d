/*
 * Pins down when an `EventBuffer` can replay from a given number and when it answers null. The
 * expected numbers follow from two limits, the count of kept events and their total text, and from
 * transient events using up a number without being kept.
 */
import type { ServerEvent } from '@norv/shared/events';
import { expect, test } from 'vitest';
import { aMessage } from '../../../../test/fakes/records.ts';
import { EventBuffer } from './buffer.ts';

const kept: ServerEvent = { type: 'devices.updated' };
const typing: ServerEvent = { type: 'chat.typing', chatId: 'chat_1', userId: 'usr_1', on: true };

function filled(count: number, size?: number): EventBuffer {
  const buffer = new EventBuffer(size);
  for (let i = 0; i < count; i++) buffer.record(kept);
  return buffer;
}

test('a client that reconnects gets the missed events, or is told to reload', () => {
  const buffer = new EventBuffer();
  expect(buffer.since(0, buffer.boot)).toEqual([]);
  expect(buffer.since(1, buffer.boot)).toBeNull();

  // Kept events get the odd numbers 1 to 4001 and typing gets the even ones. The 2001st kept event
  // pushes out number 1, so 0 is too old, while 1 still yields 3, 5 and so on up to 4001.
  for (let i = 0; i < 2001; i++) {
    buffer.record(kept);
    buffer.record(typing);
  }
  expect(buffer.current).toBe(4002);
  expect(buffer.since(0, buffer.boot)).toBeNull();
  const missed = buffer.since(1, buffer.boot);
  expect(missed?.map(({ seq }) => seq)).toEqual(Array.from({ length: 2000 }, (_, i) => 3 + 2 * i));
});

test('huge messages push out older events before the buffer is full', () => {
  const buffer = new EventBuffer();
  // Four such messages hold about 15.6 million code units and a fifth would pass 16 million, so
  // only 7 to 10 remain.
  const message = aMessage({ text: 'x'.repeat(3_900_000) });
  for (let i = 0; i < 10; i++) buffer.record({ type: 'message.new', message });
  expect(buffer.since(5)).toBeNull();
  expect(buffer.since(6)?.map(({ seq }) => seq)).toEqual([7, 8, 9, 10]);
});

test('streamed text gets a number but is not replayed', () => {
  const buffer = filled(3);
  const delta = buffer.record({ type: 'message.delta', messageId: 'msg_1', chatId: 'chat_1', delta: 'a' });
  expect(delta.seq).toBe(4);
  expect(buffer.since(3)).toEqual([]);
  expect(buffer.since(2)).toEqual([{ seq: 3, event: kept }]);
});

test('numbers that this buffer has not given out require a reload', () => {
  // Numbers 5 to 9 stay and 4 is the last one dropped, so 3 is too old, 4 still works and 10 lies
  // ahead.
  const buffer = filled(9, 5);
  expect(buffer.boot).toMatch(/^[\w-]{8}$/);
  expect(new EventBuffer().boot).not.toBe(buffer.boot);
  expect(buffer.since(6, new EventBuffer().boot)).toBeNull();
  expect([1.5, -1, Number.NaN, 3, 10].map((since) => buffer.since(since))).toEqual(Array(5).fill(null));
  expect(buffer.since(6, '')).toHaveLength(3);
  expect(buffer.since(4)).toHaveLength(5);
});
