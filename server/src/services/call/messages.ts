/** Validates the messages of a client. */

import type { CallClientMessage } from '@norv/shared/call/protocol';
import { isRecord, parseJson, textOf } from '@norv/shared/json';
import { MESSAGE_MAX } from '@norv/shared/limits';
import { cut } from '@norv/shared/text';

/** The longest text that a client may report as played. It goes into the next prompt. */
const HEARD_MAX = 20_000;
const UTTERANCE_MAX_MS = 3_600_000;

/** Returns null for everything that is not a valid message of a call. */
export function readClientMessage(json: string): CallClientMessage | null {
  const message = parseJson(json);
  if (!isRecord(message)) return null;
  const { type } = message;
  switch (type) {
    case 'speech-start':
    case 'speech-discard':
    case 'echo':
      return { type };
    case 'hang-up':
      return { type, takeBack: message.takeBack === true };
    case 'speech-end':
      return { type, durationMs: duration(message.durationMs), manual: message.manual === true };
    case 'paused':
    case 'interrupt':
      return { type, heard: cut(textOf(message.heard), HEARD_MAX) };
    case 'approval':
      // A click without a valid decision must not count as a rejection.
      if (typeof message.approve !== 'boolean') return null;
      return { type, messageId: textOf(message.messageId), approve: message.approve };
    case 'input':
      return { type, text: cut(textOf(message.text).trim(), MESSAGE_MAX) };
    default:
      return null;
  }
}

function duration(value: unknown): number {
  if (typeof value !== 'number' || !Number.isFinite(value)) return 0;
  return Math.min(Math.max(value, 0), UTTERANCE_MAX_MS);
}
