import type { CallLatency, CallServerMessage, CallState, CallVoice } from '@norv/shared/call/protocol';

const LINES_MAX = 12;

/** One side's words in one turn. */
export interface TranscriptLine {
  role: 'human' | 'agent';
  turn: number;
  text: string;
  isInterrupted: boolean;
}

/** What the daemon has told about the running call. */
export interface CallProgress {
  state: CallState;
  /** What the agent does while it works, or the title of the task that is done. */
  detail: string | undefined;
  /** The chat that is called; null until the daemon is ready. */
  chatId: string | null;
  lines: readonly TranscriptLine[];
  /** The words so far of what the person is saying. */
  partial: string;
  latency: CallLatency;
  /** Null is the browser's own voice. */
  voice: CallVoice | null;
  /** The agent's process was running before the call; null until the daemon is ready. */
  isWarm: boolean | null;
  /** Counts the nods of the figure. */
  nods: number;
  /** By message: whether a spoken yes is enough for an approval. */
  byVoice: Readonly<Record<string, boolean>>;
  /** The approval that a spoken yes or no would decide now. */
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
  /** The person began to speak, or made a noise that was no speech. */
  | { type: 'speech-started' | 'speech-discarded' };

/** The call after an event. Always a new object after `turn-end` and `cancel`, because the subtitles change with them. */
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

/** Puts a text in the place of the earlier one of the same turn. The greeting, turn 0, has none. */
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
