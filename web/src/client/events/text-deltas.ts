import type { ServerEventOf } from '@norv/shared/events';

type TextDelta = ServerEventOf<'message.delta'>;

/**
 * Streamed text that isn't in the store yet, by message. Text arrives many times per frame, but no view can show it
 * before the next frame.
 */
const waiting = new Map<string, TextDelta[]>();
let frame: number | undefined;

/** Stores a piece of streamed text and calls `flush` in the next frame. */
export function queueDelta(piece: TextDelta, flush: () => void): void {
  const pieces = waiting.get(piece.messageId);
  const last = pieces?.at(-1);
  if (last && continues(last, piece)) last.delta += piece.delta;
  else if (pieces) pieces.push({ ...piece });
  else waiting.set(piece.messageId, [{ ...piece }]);
  frame ??= requestAnimationFrame(flush);
}

/** Returns and removes all stored pieces. Those of one message keep their order. */
export function takeDeltas(): TextDelta[] {
  if (frame !== undefined) cancelAnimationFrame(frame);
  frame = undefined;
  const pieces = [...waiting.values()].flat();
  waiting.clear();
  return pieces;
}

/** Discards the pieces of a chat, for when its messages are replaced by newer ones. */
export function dropDeltas(chatId: string): void {
  for (const [messageId, [first]] of waiting) {
    if (first?.chatId === chatId) waiting.delete(messageId);
  }
}

function continues(last: TextDelta, piece: TextDelta): boolean {
  if (last.at === undefined || piece.at === undefined) return last.at === piece.at;
  return last.at + last.delta.length === piece.at;
}
