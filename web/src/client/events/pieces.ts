import type { ServerEventOf } from '@norv/shared/events';

type Piece = ServerEventOf<'message.delta'>;

/**
 * Streamed text that isn't in the store yet, joined by message. It arrives many times between two frames, and
 * no view can show it sooner than the next one.
 */
const waiting = new Map<string, Piece[]>();
let frame: number | undefined;

/** Keeps a piece until the next frame, when `flush` is called. */
export function gatherPiece(piece: Piece, flush: () => void): void {
  const pieces = waiting.get(piece.messageId);
  const last = pieces?.at(-1);
  if (last && continues(last, piece)) last.delta += piece.delta;
  else if (pieces) pieces.push({ ...piece });
  else waiting.set(piece.messageId, [{ ...piece }]);
  frame ??= requestAnimationFrame(flush);
}

/** Hands over what has gathered, in order. */
export function takePieces(): Piece[] {
  if (frame !== undefined) cancelAnimationFrame(frame);
  frame = undefined;
  const pieces = [...waiting.values()].flat();
  waiting.clear();
  return pieces;
}

/** Forgets the pieces of a chat whose messages are replaced by newer ones. */
export function dropPieces(chatId: string): void {
  for (const [messageId, [first]] of waiting) {
    if (first?.chatId === chatId) waiting.delete(messageId);
  }
}

function continues(last: Piece, piece: Piece): boolean {
  if (last.at === undefined || piece.at === undefined) return last.at === piece.at;
  return last.at + last.delta.length === piece.at;
}
