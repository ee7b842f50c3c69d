/**
 * The page's side of a voice call.
 *
 * Keep in mind:
 * - A `CallClient` is one call: it connects and opens the microphone when it is made, and `close` hangs up and releases
 *   everything. Make and close it in one effect.
 * - `gate.ts` decides where utterances begin and end, from the level and a small neural network that is fetched only
 *   when a call starts; a call works without it.
 * - Sound leaves the microphone only within an utterance, so whatever changes the mode or mutes has to end the
 *   utterance.
 * - The player's audio clock tells what was heard (`heard.ts`), for subtitles and for interruptions alike.
 * - `usePlayback` reads levels and text once per frame, and nothing that is sent may depend on it, because hidden tabs
 *   draw no frames.
 * - Leaving the call's page hangs up, so `navigate` opens other pages in a new window during a call.
 * - The screen sets `pageCovered`, which makes sidebar and navigation inert.
 * - In browser tests, `test/browser/support/microphone.ts` gives a page a microphone with which a test speaks.
 */

import {
  AUDIO_HEADER_BYTES,
  CALL_TO_HIDDEN_SERVER,
  type CallClientMessage,
  type CallServerMessage,
  type SessionKind,
} from '@norv/shared/call/protocol';
import { MicrophoneCapture, type MicrophoneEvent, type Recording } from './microphone.ts';
import { CallAudioPlayer } from './player.ts';

/** Duration of speech during the agent's answer that pauses the playback. */
const BARGE_IN_VOICED_MS = 300;
/** How long the daemon may take to answer `paused`. */
const PAUSE_WATCHDOG_MS = 6000;
/** The daemon ends a call from which nothing has come for 25 s. */
const PING_MS = 8000;
/** Speech that is quieter than this share of the agent's own sound is its echo. */
const ECHO_LEVEL_RATIO = 0.35;

/** Codes with which a call's socket closes. All others are faults. */
export const CallClose = {
  /** The call was hung up. */
  hungUp: 1000,
  /** The daemon can't be reached, or refuses the call. */
  unreachable: 1006,
  /** The same person has begun another call. */
  takenOver: 4002,
  /** The desktop app reaches the server only over its relay, which can't carry a call. */
  hidden: CALL_TO_HIDDEN_SERVER,
  /** A quick call while the same person is in a full call. */
  busy: 4009,
} as const;

export interface CallClientOptions {
  agentId: string;
  /** Omit for a full call. */
  kind?: Extract<SessionKind, 'quick-call'>;
  /** The person holds a key while speaking. */
  holdToTalk?: boolean;
  /** Keeps what the microphone hears until the daemon is ready, and processes it then. */
  holdUntilReady?: boolean;
  /**
   * Sound that was recorded before the microphone's first block, which began at this time on the page's clock. Called
   * as soon as that block has come. Like the blocks that are held, the sound is processed when the daemon is ready.
   */
  preroll?: (firstBlockAt: number) => Promise<Recording | undefined>;
  /** Called when speech begins. Return false to discard that speech. */
  acceptSpeech?: () => boolean;
  /** Gets every message of the daemon, after the client has acted on it. */
  onMessage: (message: CallServerMessage) => void;
  /** The socket closed without a call of `close`. */
  onClose: (event: { code: number }) => void;
  /** The microphone can't be opened, or opened again after it has ended. The call continues without it. */
  onMicError: (error: unknown) => void;
  onSpeechStart?: () => void;
  /** An utterance was too short to be words. */
  onSpeechDiscarded?: () => void;
  /** The microphone heard the agent's own voice. */
  onEcho?: () => void;
}

/**
 * The page's side of a voice call. The constructor connects and opens the microphone; call `close` to hang up. Speech
 * is sent as utterances. When the person speaks during an answer, the playback pauses and the daemon decides whether
 * to continue it.
 */
export class CallClient {
  readonly player = new CallAudioPlayer();
  readonly mic = new MicrophoneCapture((event) => this.#hear(event));
  /** Turns whose playback is over. */
  readonly finishedTurns = new Set<number>();
  /** The microphone's level, 0 to 1. */
  levelIn = 0;
  /** An utterance is being sent. */
  talking = false;

  readonly #options: CallClientOptions;
  readonly #socket: WebSocket;
  /** The playback waits for the daemon's answer to `paused`. */
  #paused = false;
  #watchdog: ReturnType<typeof setTimeout> | undefined;
  readonly #pings = setInterval(() => this.send({ type: 'ping' }), PING_MS);
  /** The running utterance has paused the playback already. */
  #hasBarged = false;
  #closed = false;
  /** Settles after the microphone's first block. */
  readonly #preroll: Promise<Recording | undefined>;

  constructor(options: CallClientOptions) {
    this.#options = options;
    this.#socket = new WebSocket(callUrl(options));
    this.#socket.binaryType = 'arraybuffer';
    this.#socket.onmessage = ({ data }) => this.#receive(data);
    this.#socket.onclose = (event) => {
      clearInterval(this.#pings);
      if (!this.#closed) options.onClose(event);
    };
    this.mic.hold = options.holdToTalk ?? false;
    this.mic.keepsBlocks = options.holdUntilReady ?? false;
    this.#preroll = new Promise((resolve) => {
      this.mic.onFirstBlock = (startedAt) => resolve(options.preroll?.(startedAt));
    });
    this.player.resume();
    const reportMissingMic = (error: unknown) => {
      if (!this.#closed) options.onMicError(error);
    };
    this.mic.onLost = reportMissingMic;
    this.mic.start().then(() => this.#unlock(), reportMissingMic);
    window.addEventListener('pointerdown', this.#unlock);
    window.addEventListener('keydown', this.#unlock);
  }

  /** The socket is open. */
  get open(): boolean {
    return this.#socket.readyState === WebSocket.OPEN;
  }

  /** How loud the agent is, 0 to 1. */
  get levelOut(): number {
    return this.player.level();
  }

  /** Changes between holding a key to talk and speaking at any time. */
  set holdToTalk(hold: boolean) {
    this.mic.hold = hold;
  }

  /** Sends a message, or drops it while the socket isn't open. */
  send(message: CallClientMessage): void {
    if (this.open) this.#socket.send(JSON.stringify(message));
  }

  /** Call when the talk key is pressed. Interrupts an answer that is playing. */
  pressToTalk(): void {
    if (this.player.isPlaying()) {
      this.send({ type: 'interrupt', heard: this.player.heard() });
      this.#endPause(() => this.player.stop());
    }
    this.mic.press();
  }

  releaseToTalk(): void {
    this.mic.releaseKey();
  }

  /**
   * Hangs up, and releases microphone and sound. With `takeBack`, the agent drops all spoken words that it has not
   * begun to answer.
   */
  close({ takeBack = false } = {}): void {
    if (this.#closed) return;
    this.#closed = true;
    window.removeEventListener('pointerdown', this.#unlock);
    window.removeEventListener('keydown', this.#unlock);
    clearTimeout(this.#watchdog);
    clearInterval(this.#pings);
    if (this.open) this.send({ type: 'hang-up', takeBack });
    else this.#socket.close();
    this.mic.stop();
    this.player.close();
  }

  readonly #unlock = (): void => {
    if (!this.#closed) this.player.resume();
  };

  #receive(data: string | ArrayBuffer): void {
    if (this.#closed) return;
    if (typeof data !== 'string') {
      const header = new DataView(data);
      const samples = new Int16Array(data, AUDIO_HEADER_BYTES);
      this.player.audio(header.getUint32(0, true), header.getUint32(4, true), samples);
      return;
    }
    const message: CallServerMessage = JSON.parse(data);
    this.#act(message);
    this.#options.onMessage(message);
    if (message.type === 'ready') void this.#preroll.then((preroll) => this.mic.release(preroll));
  }

  #act(message: CallServerMessage): void {
    const { player, finishedTurns } = this;
    switch (message.type) {
      case 'ready':
        player.browser = message.voice === null;
        player.language = message.language || 'de';
        break;
      case 'voice':
        player.browser = message.voice === null;
        break;
      case 'text':
        if (message.role === 'agent' && message.turn === 0) finishedTurns.delete(0);
        break;
      case 'sentence':
        if (message.turn !== player.turnNr) {
          finishedTurns.delete(message.turn);
          if (this.#paused) this.#endPause(() => player.stop());
        }
        player.sentence(message.turn, message.sentence, message.text, message.browser ?? false);
        break;
      case 'sentence-end':
        player.sentenceEnd(message.turn, message.sentence);
        break;
      case 'turn-end':
        finishedTurns.add(message.turn);
        break;
      case 'continue':
        this.#endPause(() => player.continue());
        break;
      case 'cancel':
        this.#endPause(() => player.stop(message.turn));
        finishedTurns.add(message.turn);
    }
  }

  #endPause(then: () => void): void {
    clearTimeout(this.#watchdog);
    this.#paused = false;
    then();
  }

  #hear(event: MicrophoneEvent): void {
    switch (event.type) {
      case 'level':
        this.levelIn = event.level;
        break;
      case 'pcm':
        if (this.talking && this.open) this.#socket.send(event.pcm);
        break;
      case 'start':
        this.#beginSpeech();
        break;
      case 'voiced':
        if (event.ms >= BARGE_IN_VOICED_MS) this.#bargeIn();
        break;
      case 'end':
        if (this.talking) this.#endSpeech(event.durationMs, event.short);
    }
  }

  #beginSpeech(): void {
    const { mic, player } = this;
    const isAudible = player.isPlaying();
    if (isAudible && !mic.hold && mic.rawLevel < ECHO_LEVEL_RATIO * this.levelOut) {
      mic.dismiss();
      this.#options.onEcho?.();
      return;
    }
    if (this.#options.acceptSpeech?.() === false) {
      mic.dismiss();
      return;
    }
    this.talking = true;
    this.#hasBarged = false;
    this.send({ type: 'speech-start' });
    this.#options.onSpeechStart?.();
    if (isAudible) player.duck(true);
  }

  #bargeIn(): void {
    if (!this.talking || this.#paused || this.#hasBarged || !this.player.isPlaying()) return;
    this.#hasBarged = true;
    this.#paused = true;
    this.player.pause();
    this.#watchdog = setTimeout(() => this.#endPause(() => this.player.stop()), PAUSE_WATCHDOG_MS);
    this.send({ type: 'paused', heard: this.player.heard() });
  }

  /** While the playback is paused, short utterances are sent, too: the daemon's reply to them ends the pause. */
  #endSpeech(durationMs: number, isShort: boolean): void {
    this.talking = false;
    if (!this.#paused) this.player.duck(false);
    if (isShort && !this.#paused) {
      this.send({ type: 'speech-discard' });
      this.#options.onSpeechDiscarded?.();
      return;
    }
    this.send({ type: 'speech-end', durationMs, ...(this.mic.hold && { manual: true }) });
  }
}

function callUrl({ agentId, kind }: CallClientOptions): string {
  const scheme = location.protocol === 'https:' ? 'wss' : 'ws';
  const query = kind ? `?mode=${kind}` : '';
  return `${scheme}://${location.host}/api/agents/${encodeURIComponent(agentId)}/call${query}`;
}
