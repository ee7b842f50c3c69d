/**
 * The messages of a voice call. Daemon and client exchange them as JSON text frames on one WebSocket per call,
 * `/api/agents/:id/call`, with `?mode=quick-call` for a quick call.
 *
 * Sound travels in binary frames: 16-bit little-endian PCM, mono, 24,000 samples per second. The client sends bare
 * samples, and only between `speech-start` and `speech-end` or `speech-discard`. The daemon puts a header of
 * `AUDIO_HEADER_BYTES` in front: the numbers of the turn and of the sentence, each an unsigned 32-bit little-endian
 * integer.
 *
 * Turns are numbered from 1 within a call, and the greeting is turn 0. Sentences are numbered from 1 within a turn.
 */

export const AUDIO_HEADER_BYTES = 8;

/** The reasons that a voice call records with a decision. They say how it was made, and not why. */
export const CALL_RATIONALE = { voice: 'Im Anruf per Stimme', click: 'Im Anruf' } as const;

/** A full call, or a short one from the corner of the screen, which has no greeting and takes typed questions too. */
export type SessionKind = 'call' | 'quick-call';

/** Whether the client finds the ends of utterances itself, or the person holds a button while speaking. */
export type CallMode = 'hands-free' | 'hold';

export type CallState =
  /** Set by the client until `ready`; the daemon never sends it. */
  | 'connecting'
  | 'idle'
  | 'listening'
  | 'thinking'
  | 'speaking'
  | 'working'
  /** Approvals are open, and nothing runs. */
  | 'waiting'
  /** A task or an approval was completed. After 1.5 seconds `waiting` or `idle` follows. */
  | 'done'
  | 'interrupted';

/** Durations in milliseconds. */
export interface CallLatency {
  /** From the end of the utterance to its transcript. */
  stt: number | null;
  /** From the transcript to the model's first text. */
  token: number | null;
  /** From the transcript to the first sound of the speech provider. */
  firstAudio: number | null;
}

export interface CallVoice {
  /** The id of the speech provider. */
  provider: string;
  /** The provider's id of the voice. */
  voice: string;
}

export type CallClientMessage =
  /** An utterance begins; one that is still open is dropped. */
  | { type: 'speech-start' }
  /** `manual`: the person released the button and has finished, so the answer need not wait for more words. */
  | { type: 'speech-end'; durationMs: number; manual?: boolean }
  /** The sound since `speech-start` was no speech. */
  | { type: 'speech-discard' }
  /**
   * The person talks while the agent is heard, and the client has paused its playback. Once the daemon knows the words,
   * it answers with `continue` or `cancel`. `heard` is the agent's text up to the last word that was played.
   */
  | { type: 'paused'; heard: string }
  /** Ends the agent's voice at once. The agent's work goes on. */
  | { type: 'interrupt'; heard: string }
  /** From now on, the person has to hold a button while speaking, because the microphone hears the agent's voice. */
  | { type: 'echo' }
  /** A click on one of the buttons of an approval. */
  | { type: 'approval'; messageId: string; approve: boolean }
  /** A typed question, in quick calls only. Its answer comes as text without sound. */
  | { type: 'input'; text: string }
  /**
   * Shows regularly that the client is there. On a slow line, its answers to the daemon's pings wait until the agent's
   * voice has arrived.
   */
  | { type: 'ping' }
  /**
   * `takeBack`: drop spoken words that the agent has not begun to answer, since the call may have been opened by mistake.
   */
  | { type: 'hang-up'; takeBack?: boolean };

/** The code with which the desktop app closes a call's socket, because a hidden server can't be called. */
export const CALL_TO_HIDDEN_SERVER = 4010;

export type CallServerMessage =
  | {
      /** The first message of every call. */
      type: 'ready';
      agentId: string;
      /** The chat that is called, and that gets the record of the call. */
      chatId: string;
      /** Null: the client speaks the sentences with its own voice. */
      voice: CallVoice | null;
      /** ISO 639-1 code. */
      language: string;
      /** Whether the agent's process is already running. */
      warm: boolean;
      hint: string | null;
      /** Empty in a quick call. */
      greeting: string;
      kind: SessionKind;
    }
  /** `detail` is what a tool does with `working`, and the title of a task with `done`. */
  | { type: 'state'; state: CallState; detail?: string }
  /** The words so far of an utterance that is not complete. */
  | { type: 'partial'; text: string }
  /** A subtitle, which replaces the earlier one of the same role and turn. An empty final text removes it. */
  | { type: 'text'; role: 'human' | 'agent'; turn: number; text: string; final: boolean }
  /** Comes before the sound of the sentence. `browser`: there is none, and the client speaks the sentence itself. */
  | { type: 'sentence'; turn: number; sentence: number; text: string; browser?: boolean }
  /** The sound of the sentence is complete. */
  | { type: 'sentence-end'; turn: number; sentence: number }
  /** Nothing more of this turn follows. */
  | { type: 'turn-end'; turn: number }
  | { type: 'latency'; turn: number; latency: CallLatency }
  /** The answer to `paused` after noise or a mere "mhm": go on playing. */
  | { type: 'continue' }
  /** The daemon has stopped this turn: drop its sound. Also an answer to `paused`. */
  | { type: 'cancel'; turn: number }
  /** The person said something like "mhm". */
  | { type: 'nod' }
  /** The call has another voice from now on; null is the client's own. */
  | { type: 'voice'; voice: CallVoice | null }
  | {
      /** An approval card of the chat is open. */
      type: 'approval';
      messageId: string;
      title: string;
      /** Whether a spoken "ja" is sufficient. */
      byVoice: boolean;
      /** Only the card itself, with its full text, can approve this. */
      appOnly?: true;
    }
  /**
   * The approval that a spoken yes or no would decide now: the one whose title was played last. Null if there is none. Sent
   * when it changes.
   */
  | { type: 'asked'; messageId: string | null }
  | { type: 'hint'; message: string }
  | { type: 'error'; message: string }
  /** The call is over. Null: nothing was stored, because nothing was said. */
  | { type: 'end'; messageId: string | null };
