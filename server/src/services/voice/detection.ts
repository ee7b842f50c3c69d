/**
 * Recognises the speech of one call. Each utterance is streamed to the recognition service while the person speaks,
 * and also kept in memory: if the stream cannot be used, it is transcribed as a file, like a voice memo.
 *
 * The service transcribes the content of its input buffer at each commit. An utterance that began before the
 * connection was open is therefore sent as a whole at its end. Utterances that begin before this has happened are
 * also kept until their end, because sending it clears the buffer.
 */

import { errorText } from '@norv/shared/errors';
import { fields, parseJson, textOf } from '@norv/shared/json';
import { WebSocket } from 'ws';
import { withoutKey } from '#base/http-client/requests.ts';
import { RATE } from './audio/pcm.ts';
import { Recording } from './audio/recording.ts';
import { wavFrom } from './audio/wav.ts';
import { type Speech, type Transcript, VOICE_MEMO_MAX } from './speech.ts';

const CONNECT_TIMEOUT_MS = 5_000;
const COMMIT_TIMEOUT_MS = 4_000;
const MESSAGE_MAX_BYTES = 4_000_000;

const CLOSED = 'Verbindung zur Erkennung geschlossen';
const TIMED_OUT = 'Zeitüberschreitung der Erkennung';

export interface DetectionOptions {
  /** The address of the recognition service, in place of the configured one. */
  url?: string;
  /** The language that is spoken, as an ISO 639-1 code. */
  language?: () => string;
}

/** One utterance, from the moment when the person begins to speak. Call either `finish` or `discard`. */
export interface Utterance {
  /** Sound as the client sends it: 16-bit mono PCM at `RATE`. */
  append(pcm: Uint8Array): void;
  /** Drops the utterance because it was only a noise, or because another one has begun. */
  discard(): void;
  /** Returns the recognised text, which is empty for silence. Never rejects. */
  finish(): Promise<Transcript>;
}

interface PendingTranscript {
  resolve(text: string): void;
  reject(error: Error): void;
  timer: NodeJS.Timeout;
}

export class Detection {
  readonly #speech: Pick<Speech, 'openAiKey' | 'transcript' | 'realtime'>;
  readonly #onPartial: (text: string) => void;
  readonly #url: string;
  readonly #language: (() => string) | undefined;

  #key: string | null = null;
  #socket: WebSocket | null = null;
  /** The latest attempt to connect. Null once its socket has closed. */
  #connection: Promise<boolean> | null = null;
  /** Once set, every utterance of this call is transcribed from its file. */
  #isBroken = false;
  /** Committed utterances, which the service answers in this order. */
  readonly #pending: PendingTranscript[] = [];
  #partText = '';
  /** Finished utterances whose sound has not been sent yet. */
  #undelivered = 0;

  constructor(
    speech: Pick<Speech, 'openAiKey' | 'transcript' | 'realtime'>,
    onPartial: (text: string) => void,
    { url, language }: DetectionOptions = {},
  ) {
    this.#speech = speech;
    this.#onPartial = onPartial;
    this.#url = url ?? speech.realtime.url;
    this.#language = language;
  }

  /** Begins an utterance, and connects if there is no connection yet. */
  begin(): Utterance {
    void this.#connect();
    const recording = new Recording(VOICE_MEMO_MAX);
    let isDiscarded = false;
    // Do not stream yet while an earlier utterance waits to be sent as a whole, because that clears the service's
    // buffer.
    let isStreamed = this.#undelivered === 0;
    return {
      append: (pcm) => {
        if (isDiscarded) return;
        recording.append(pcm);
        isStreamed &&= this.#isOpen();
        if (isStreamed) this.#sendSound(pcm);
      },
      discard: () => {
        isDiscarded = true;
        recording.clear();
        this.#partText = '';
        if (isStreamed && this.#isOpen()) this.#send({ type: 'input_audio_buffer.clear' });
      },
      finish: async () => {
        const sound = recording.sound();
        if (sound.length === 0) return { status: 'ok', text: '' };
        const recognised = isStreamed && this.#isOpen() ? this.#commit() : this.#deliver(sound);
        const text = await recognised.catch((error: unknown) => this.#break(errorText(error)));
        return text === null ? this.#transcribe(sound) : { status: 'ok', text };
      },
    };
  }

  /** Ends the recognition. Utterances that are still waiting are transcribed from their files. */
  close(): void {
    this.#isBroken = true;
    this.#socket?.close();
  }

  /** Sends a whole utterance at its end, and connects again if necessary. Null if there is no connection. */
  async #deliver(sound: Buffer): Promise<string | null> {
    let transcript: Promise<string>;
    this.#undelivered++;
    try {
      if (!(await this.#connect())) return null;
      this.#send({ type: 'input_audio_buffer.clear' });
      this.#sendSound(sound);
      transcript = this.#commit();
    } finally {
      this.#undelivered--;
    }
    return transcript;
  }

  /**
   * Ends the utterance in the service's buffer. The commit is sent before this returns, because sound of the next
   * utterance may arrive in the same tick.
   */
  #commit(): Promise<string> {
    if (!this.#isOpen()) return Promise.reject(new Error(CLOSED));
    this.#partText = '';
    return new Promise((resolve, reject) => {
      // Transcripts are matched by their order. If one is missing, the stream cannot be used any more.
      const timer = setTimeout(() => this.#break(TIMED_OUT), COMMIT_TIMEOUT_MS);
      this.#pending.push({ resolve, reject, timer });
      this.#send({ type: 'input_audio_buffer.commit' });
    });
  }

  async #transcribe(sound: Buffer): Promise<Transcript> {
    const [wav, language] = [wavFrom(sound), this.#language?.()];
    const transcript = await this.#speech.transcript(wav, 'call.wav', 'audio/wav', language, this.#key);
    // A voice memo without words has failed, but most utterances without words are noises.
    return transcript.status === 'error' && transcript.isWordless ? { status: 'ok', text: '' } : transcript;
  }

  #connect(): Promise<boolean> {
    if (this.#isBroken) return Promise.resolve(false);
    // The service has closed the connection, but the socket's `close` event has not come yet.
    if (this.#socket && this.#socket.readyState > WebSocket.OPEN) this.#forgetSocket();
    this.#key ??= this.#speech.openAiKey();
    if (!this.#key) return Promise.resolve(false);
    this.#connection ??= this.#open(this.#key);
    return this.#connection;
  }

  #open(key: string): Promise<boolean> {
    return new Promise((resolve) => {
      let socket: WebSocket;
      try {
        socket = new WebSocket(this.#url, {
          headers: { authorization: `Bearer ${key}` },
          maxPayload: MESSAGE_MAX_BYTES,
          perMessageDeflate: false,
        });
      } catch (error) {
        this.#break(errorText(error));
        resolve(false);
        return;
      }
      this.#socket = socket;
      const timer = setTimeout(() => {
        this.#break('Keine Verbindung zur Erkennung');
        socket.terminate();
      }, CONNECT_TIMEOUT_MS);
      socket.on('open', () => {
        clearTimeout(timer);
        this.#send(this.#sessionUpdate());
        resolve(true);
      });
      socket.on('message', (data) => this.#receive(fields(parseJson(String(data)))));
      socket.on('error', (error) => {
        if (this.#socket === socket) this.#break(error.message);
      });
      socket.on('close', () => {
        clearTimeout(timer);
        if (this.#socket === socket) this.#forgetSocket();
        resolve(false);
      });
    });
  }

  #forgetSocket(): void {
    this.#socket = null;
    this.#connection = null;
    this.#rejectPending(CLOSED);
  }

  #sessionUpdate(): object {
    const input = {
      format: { type: 'audio/pcm', rate: RATE },
      transcription: { model: this.#speech.realtime.model, language: this.#language?.() || 'de' },
      turn_detection: null,
    };
    return { type: 'session.update', session: { type: 'transcription', audio: { input } } };
  }

  #receive(message: Record<string, unknown>): void {
    switch (message.type) {
      case 'conversation.item.input_audio_transcription.delta':
        if (typeof message.delta !== 'string' || message.delta === '') return;
        this.#partText += message.delta;
        this.#onPartial(this.#partText);
        return;
      case 'conversation.item.input_audio_transcription.completed':
        this.#partText = '';
        this.#resolveNext(textOf(message.transcript));
        return;
      case 'error':
      case 'conversation.item.input_audio_transcription.failed': {
        const reason = String(fields(message.error).message || message.message || 'Fehler der Erkennung');
        // The service reports an error for an utterance without speech.
        if (/buffer too small|empty/i.test(reason)) this.#resolveNext('');
        else this.#break(reason);
      }
    }
  }

  #resolveNext(text: string): void {
    const next = this.#pending.shift();
    clearTimeout(next?.timer);
    next?.resolve(text);
  }

  #rejectPending(reason: string): void {
    for (const { reject, timer } of this.#pending.splice(0)) {
      clearTimeout(timer);
      reject(new Error(reason));
    }
  }

  /** Stops using the stream for the rest of the call, and logs the reason once. */
  #break(reason: string): null {
    if (!this.#isBroken) {
      const shown = withoutKey(reason, this.#key);
      console.warn(`[norvd] Anruf: gestreamte Erkennung gescheitert, weiter per Abschrift — ${shown}`);
    }
    this.#isBroken = true;
    this.#rejectPending(reason);
    this.#socket?.close();
    return null;
  }

  #isOpen(): boolean {
    return !this.#isBroken && this.#socket?.readyState === WebSocket.OPEN;
  }

  #sendSound(pcm: Uint8Array): void {
    const audio = Buffer.from(pcm.buffer, pcm.byteOffset, pcm.byteLength).toString('base64');
    this.#send({ type: 'input_audio_buffer.append', audio });
  }

  #send(message: object): void {
    this.#socket?.send(JSON.stringify(message));
  }
}
