import type { ServerEventOf } from '@norv/shared/events';

type TextDelta = ServerEventOf<'message.delta'>;

/**
 * Streamed text that isn't in the store yet, by message. Text arrives many times per frame, but no view can show it
 * before the next frame.
 */
const waiting = new Map<string, TextDelta[]>();
let frame: number | undefined;

/** Stores a piece of streamed text and calls `flush` in the next frame. */
export function queueDelta(delta: TextDelta, flush: () => void): void {
  const deltas = waiting.get(delta.messageId);
  const last = deltas?.at(-1);
  if (last && continues(last, delta)) last.delta += delta.delta;
  else if (deltas) deltas.push({ ...delta });
  else waiting.set(delta.messageId, [{ ...delta }]);
  frame ??= requestAnimationFrame(flush);
}

/** Returns and removes all stored deltas. Those of one message keep their order. */
export function takeDeltas(): TextDelta[] {
  if (frame !== undefined) cancelAnimationFrame(frame);
  frame = undefined;
  const deltas = [...waiting.values()].flat();
  waiting.clear();
  return deltas;
}

/** Discards the deltas of a chat, for when its messages are replaced by newer ones. */
export function dropDeltas(chatId: string): void {
  for (const [messageId, [first]] of waiting) {
    if (first?.chatId === chatId) waiting.delete(messageId);
  }
}

function continues(last: TextDelta, delta: TextDelta): boolean {
  if (last.at === undefined || delta.at === undefined) return last.at === delta.at;
  return last.at + last.delta.length === delta.at;
}
