import type { CallLatency, CallServerMessage, CallState, CallVoice } from '@norv/shared/call/protocol';

const LINES_MAX = 12;

/** The words of the person or the agent in one turn. */
export interface TranscriptLine {
  role: 'human' | 'agent';
  turn: number;
  text: string;
  isInterrupted: boolean;
}

/** The state of the call as reported by the daemon. */
export interface CallProgress {
  state: CallState;
  /** The agent's current activity, or the title of the task that has ended. */
  detail: string | undefined;
  /** The chat to which the call belongs. Null until the daemon is ready. */
  chatId: string | null;
  lines: readonly TranscriptLine[];
  /** The words recognised so far while the person is speaking. */
  partial: string;
  latency: CallLatency;
  /** Null for the browser's own voice. */
  voice: CallVoice | null;
  /** The agent's process was running before the call; null until the daemon is ready. */
  isWarm: boolean | null;
  /** Increased whenever the figure should nod. */
  nods: number;
  /** By message id: whether a spoken yes is enough for the approval. */
  byVoice: Readonly<Record<string, boolean>>;
  /** The id of the approval that a spoken yes or no would decide now. */
  askedId: string | null;
}

export const NEW_CALL: CallProgress = {
  state: 'connecting',
  detail: undefined,
  chatId: null,
  lines: [],
  partial: '',
  latency: { stt: null, token: null, firstAudio: null },
  voice: null,
  isWarm: null,
  nods: 0,
  byVoice: {},
  askedId: null,
};

export type CallEvent =
  | CallServerMessage
  /** The person began to speak, or the detected sound was too short to be speech. */
  | { type: 'speech-started' | 'speech-discarded' };

/**
 * Returns the state after an event. `turn-end` and `cancel` always give a new object, so that the subtitles render
 * again.
 */
export function nextProgress(call: CallProgress, event: CallEvent): CallProgress {
  switch (event.type) {
    case 'ready':
      return { ...call, state: 'idle', chatId: event.chatId, voice: event.voice, isWarm: event.warm };
    case 'state':
      return { ...call, state: event.state, detail: event.detail };
    case 'speech-started': {
      const isResting = ['idle', 'interrupted', 'waiting', 'done'].includes(call.state);
      return isResting ? { ...call, state: 'listening' } : call;
    }
    case 'speech-discarded':
      return call.state === 'listening' ? { ...call, state: 'idle' } : call;
    case 'partial':
      return { ...call, partial: event.text };
    case 'text':
      return {
        ...call,
        partial: event.role === 'human' ? '' : call.partial,
        lines: withText(call.lines, event),
      };
    case 'turn-end':
      return { ...call };
    case 'cancel':
      return { ...call, lines: call.lines.map((line) => interrupted(line, event.turn)) };
    case 'latency': {
      const { stt, token, firstAudio } = event.latency;
      const { latency } = call;
      return { ...call, latency: { stt: stt ?? latency.stt, token: token ?? latency.token, firstAudio } };
    }
    case 'nod':
      return { ...call, nods: call.nods + 1 };
    case 'voice':
      return { ...call, voice: event.voice };
    case 'approval':
      return { ...call, byVoice: { ...call.byVoice, [event.messageId]: event.byVoice } };
    case 'asked':
      return { ...call, askedId: event.messageId };
    default:
      return call;
  }
}

/** Replaces the text of the same turn and speaker, or appends a new line. The greeting, turn 0, is always appended. */
function withText(
  lines: readonly TranscriptLine[],
  { role, turn, text }: Extract<CallServerMessage, { type: 'text' }>,
): readonly TranscriptLine[] {
  const index = turn === 0 ? -1 : lines.findIndex((line) => line.role === role && line.turn === turn);
  const line = lines[index];
  if (line) return lines.with(index, { ...line, text });
  return [...lines, { role, turn, text, isInterrupted: false }].slice(-LINES_MAX);
}

function interrupted(line: TranscriptLine, turn: number): TranscriptLine {
  return line.role === 'agent' && line.turn === turn && turn > 0 ? { ...line, isInterrupted: true } : line;
}
