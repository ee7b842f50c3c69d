/**
 * Holds the output of a turn back until the person has finished talking. All output passes through here.
 * A pause may only be a breath between two sentences. The model and the speech synthesis start at once, but the
 * answer is sent only when the think pause is over and everything that the person said has been understood. If the
 * person goes on meanwhile, nothing of the answer was heard, so it can be dropped.
 */

import type { CallServerMessage } from '@norv/shared/call/protocol';
import type { CallSession } from './index.ts';
import type { Hold, Turn } from './turn.ts';

/** The longest time for which an open utterance holds answers back, in case the client never reports its end. */
const STUCK_SPEECH_MS = 30_000;

/** Runs `item` now or, while the answer is held back, later and in order. Drops it if the turn ends before. */
export function sendWhenReady(call: CallSession, turn: Turn, item: () => void): void {
  if (turn.isOver || call.ended) return;
  const { hold } = turn;
  if (hold && isHolding(call, hold)) {
    hold.queue.push(item);
    hold.firstQueuedAt ??= performance.now();
    armHold(call, hold);
    return;
  }
  if (hold) release(call, turn, hold);
  item();
}

/**
 * Sends a subtitle or the announcement of a sentence, or keeps it while the answer is held back. A newer subtitle
 * replaces one that has not been sent.
 */
export function textOut(call: CallSession, turn: Turn, message: CallServerMessage): void {
  if (turn.isOver || call.ended) return;
  if (message.type === 'text') turn.unsent = turn.unsent.filter(({ type }) => type !== 'text');
  turn.unsent.push(message);
  if (turn.hold && isHolding(call, turn.hold)) armHold(call, turn.hold);
  else flushText(call, turn);
}

/**
 * Sends held output if nothing holds it back any more. Call this when an utterance has been decided or discarded, and
 * when a hold's time is over.
 */
export function checkHolds(call: CallSession): void {
  const { turn } = call;
  if (!turn?.hold) return;
  if (turn.isOver || call.ended) clearHold(turn);
  else if (isHolding(call, turn.hold)) armHold(call, turn.hold);
  else if (turn.hold.queue.length > 0) release(call, turn, turn.hold);
  // Without sound yet, keep the hold, so that speech which begins now still holds the answer back.
  else flushText(call, turn);
}

export function clearHold(turn: Turn): void {
  if (turn.hold?.timer) clearTimeout(turn.hold.timer);
  turn.hold = null;
}

function isHolding({ utterance, openTranscripts }: CallSession, { until }: Hold): boolean {
  const now = performance.now();
  const isTalking = utterance !== null && now - utterance.startedAt < STUCK_SPEECH_MS;
  return now < until || isTalking || openTranscripts > 0;
}

/**
 * Plans the next check of a hold: at `until` or, if that is over, when the open utterance has lasted for
 * `STUCK_SPEECH_MS`. Nothing else needs a timer, because the end of an utterance or a transcript calls `checkHolds`.
 */
function armHold(call: CallSession, hold: Hold): void {
  if (hold.timer) return;
  const now = performance.now();
  const stuckAt = call.utterance && call.utterance.startedAt + STUCK_SPEECH_MS;
  // The time of the hold may have ended since the caller looked. Then the answer can be sent at once.
  const at = now < hold.until || !isHolding(call, hold) ? hold.until : stuckAt;
  if (at === null) return;
  hold.timer = setTimeout(
    () => {
      hold.timer = null;
      checkHolds(call);
    },
    Math.max(0, Math.ceil(at - now)),
  );
}

function release(call: CallSession, turn: Turn, hold: Hold): void {
  clearHold(turn);
  const now = performance.now();
  // The client needs the announcement of a sentence before its sound.
  flushText(call, turn);
  for (const item of hold.queue) {
    if (!turn.isOver) item();
  }
  const first = hold.firstQueuedAt;
  const waited =
    first === null ? ', nicht gehalten' : `, ${Math.round(now - first)} ms zurückgehalten (Denkpause)`;
  const ready = Math.round((first ?? now) - turn.startedAt);
  console.log(`[norvd] Anruf: Antwort ${turn.nr} — erste Ausgabe nach ${ready} ms${waited}`);
}

function flushText(call: CallSession, turn: Turn): void {
  if (turn.unsent.length === 0) return;
  const messages = turn.unsent;
  turn.unsent = [];
  turn.shown = true;
  for (const message of messages) call.send(message);
}
