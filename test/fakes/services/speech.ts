/**
 * A stand-in for speech services on 127.0.0.1. Point a daemon to it with `NORV_OPENAI_URL`, or add it as a speech server
 * of one's own. It speaks the OpenAI interface (voices, transcription, streaming recognition), the ones of ElevenLabs
 * and Telnyx, and any path that ends in `/speak` for request templates.
 *
 * Speech is not understood: the answers are the texts in `transcripts`. By default it speaks a tone whose length
 * follows from the text. With `sound = spoken` it really speaks.
 */

import { spawnSync } from 'node:child_process';
import { once } from 'node:events';
import { createServer, type IncomingHttpHeaders, type IncomingMessage, type ServerResponse } from 'node:http';
import { setTimeout as wait } from 'node:timers/promises';
import { type WebSocket, WebSocketServer } from 'ws';
import { RATE } from '../../../server/src/services/voice/audio/pcm.ts';
import { wavFrom } from '../../../server/src/services/voice/audio/wav.ts';

type SpeechService = 'voices' | 'speech' | 'transcription' | 'realtime';

interface SpeechRequest {
  service: SpeechService | null;
  method: string;
  /** Path and query as they arrived. */
  path: string;
  headers: IncomingHttpHeaders;
  /** The JSON body; undefined for a recording. */
  body: Record<string, unknown> | undefined;
}

/** A recording that was sent for transcription. */
interface SentRecording {
  name: string;
  type: string;
  fields: Record<string, string>;
  data: Buffer;
}

export interface FakeSpeech {
  /** The base address of the OpenAI interface and of ElevenLabs, which ends in `/v1`. */
  url: string;
  telnyxUrl: string;
  requests: SpeechRequest[];
  recordings: SentRecording[];
  /** The sound of each utterance that was committed on a realtime socket. */
  utterances: Buffer[];
  /** The types of all messages on realtime sockets, in order. */
  messages: string[];
  /** The words of recordings and utterances, in order. When the list is empty, they say "Hallo". */
  transcripts: string[];
  /** The answer to a request for the list of voices. */
  voices: unknown;
  /** Makes the answer to a sentence. */
  sound: (text: string, format: unknown) => Buffer | Promise<Buffer>;
  soundType: string;
  /** Sends sound in pieces of this many bytes instead of all at once. */
  pieceBytes: number | null;
  /** Services that take requests and never answer. */
  stalled: Set<SpeechService>;
  /** How long the realtime service takes for a transcript. */
  transcriptMs: number;
  /** Realtime commits are refused because they hold no speech. */
  hearsSilence: boolean;
  /** Realtime sockets are closed at a commit. */
  closesAtCommit: boolean;
  /** Requests for speech with one of these fields are answered with 422. */
  refusesFields: string[];
  /** A service refuses its nth request and all later ones, and repeats the key that it got. */
  refusesFrom: Partial<Record<SpeechService, number>>;
  /** The header with the key, where it is not one of the usual ones. */
  repeatsHeader: string | null;
  /** Ends all realtime connections, as services do after a while, and waits until the clients know. */
  closeSockets(): Promise<void>;
  close(): void;
}

/** 16-bit mono PCM at `RATE`, 40 ms per character and at least a tenth of a second. */
export function tone(text: string): Buffer {
  const samples = new Int16Array(Math.max(RATE / 10, Math.round(text.length * 0.04 * RATE)));
  for (let i = 0; i < samples.length; i++) samples[i] = 9_000 * Math.sin((i * 440 * 2 * Math.PI) / RATE);
  return Buffer.from(samples.buffer);
}

/**
 * German speech from `espeak-ng`: a WAV of 22,050 Hz whose header has a placeholder for the length. `speed` is in words per
 * minute, and `pitch` goes from 0 to 99.
 */
export function spoken(text: string, { speed = 175, pitch = 50 } = {}): Buffer {
  const options = ['-v', 'de', '-s', `${speed}`, '-p', `${pitch}`, '--stdout'];
  const { stdout, error } = spawnSync('espeak-ng', options, { input: text });
  if (error) throw error;
  return stdout;
}

export async function startSpeech(): Promise<FakeSpeech> {
  const server = createServer((request, response) => {
    answer(speech, request, response).catch((error: Error) => response.destroy(error));
  });
  const sockets = new WebSocketServer({ noServer: true });
  server.on('upgrade', (request, connection, head) => {
    note(speech, request, 'realtime');
    const refused = refusal(speech, 'realtime', request);
    if (speech.stalled.has('realtime')) return;
    sockets.handleUpgrade(request, connection, head, (socket) => recognise(speech, socket, refused));
  });
  await once(server.listen(0, '127.0.0.1'), 'listening');
  const address = server.address();
  const origin = `http://127.0.0.1:${typeof address === 'object' ? address?.port : ''}`;
  const speech: FakeSpeech = {
    url: `${origin}/v1`,
    telnyxUrl: `${origin}/v2/text-to-speech`,
    requests: [],
    recordings: [],
    utterances: [],
    messages: [],
    transcripts: [],
    voices: { voices: ['df_anna', 'dm_bernd'] },
    sound: (text, format) => (format === 'wav' ? wavFrom(tone(text)) : tone(text)),
    soundType: 'application/octet-stream',
    pieceBytes: null,
    stalled: new Set(),
    transcriptMs: 0,
    hearsSilence: false,
    closesAtCommit: false,
    refusesFields: [],
    refusesFrom: {},
    repeatsHeader: null,
    async closeSockets() {
      await Promise.all(
        [...sockets.clients].map((socket) => {
          socket.close();
          return once(socket, 'close');
        }),
      );
    },
    close() {
      for (const socket of sockets.clients) socket.terminate();
      server.close();
      server.closeAllConnections();
    },
  };
  return speech;
}

const SERVICES: [RegExp, SpeechService][] = [
  [/\/voices$/, 'voices'],
  [/\/transcriptions$/, 'transcription'],
  [/\/speech$|\/stream$|\/speak$/, 'speech'],
];

async function answer(speech: FakeSpeech, request: IncomingMessage, response: ServerResponse): Promise<void> {
  const { pathname } = new URL(request.url ?? '/', speech.url);
  const service = SERVICES.find(([path]) => path.test(pathname))?.[1] ?? null;
  const noted = note(speech, request, service);
  const body = Buffer.concat(await request.toArray());
  if (service === 'transcription') await noteRecording(speech, request, body);
  else if (body.length > 0) noted.body = JSON.parse(body.toString());

  if (!service) return void response.writeHead(404).end();
  if (speech.stalled.has(service)) return;
  const refused = refusal(speech, service, request);
  if (refused) return sendJson(response, 401, { error: { message: refused } });
  if (service === 'voices') return sendJson(response, 200, speech.voices);
  if (service === 'transcription') {
    const text = nextTranscript(speech);
    return sendJson(response, 200, {
      text,
      usage: { type: 'tokens', output_tokens: text.split(' ').length },
    });
  }
  const unknown = speech.refusesFields.find((field) => Object.hasOwn(noted.body ?? {}, field));
  if (unknown) return sendJson(response, 422, { detail: `Unknown field ${unknown}` });
  return sendSound(speech, noted.body ?? {}, response);
}

function note(speech: FakeSpeech, request: IncomingMessage, service: SpeechService | null): SpeechRequest {
  const { method = '', url: path = '', headers } = request;
  const noted: SpeechRequest = { service, method, path, headers, body: undefined };
  speech.requests.push(noted);
  return noted;
}

async function noteRecording(speech: FakeSpeech, request: IncomingMessage, body: Buffer): Promise<void> {
  const headers = { 'content-type': request.headers['content-type'] ?? '' };
  const form = await new Response(new Uint8Array(body), { headers }).formData();
  const file = form.get('file');
  if (!(file instanceof File)) throw new Error('The request has no file');
  const fields = [...form].flatMap(([name, value]) => (typeof value === 'string' ? [[name, value]] : []));
  speech.recordings.push({
    name: file.name,
    type: file.type,
    fields: Object.fromEntries(fields),
    data: Buffer.from(await file.arrayBuffer()),
  });
}

/** The message with which a service refuses this request, if it does. */
function refusal(
  speech: FakeSpeech,
  service: SpeechService,
  { headers, url }: IncomingMessage,
): string | null {
  const count = speech.requests.filter((request) => request.service === service).length;
  if (count < (speech.refusesFrom[service] ?? Number.POSITIVE_INFINITY)) return null;
  const key = headers[speech.repeatsHeader ?? 'xi-api-key'] ?? headers.authorization ?? url;
  return `Incorrect API key provided: ${key}`;
}

function nextTranscript(speech: FakeSpeech): string {
  return speech.transcripts.shift() ?? 'Hallo';
}

function sendJson(response: ServerResponse, status: number, value: unknown): void {
  response.writeHead(status, { 'content-type': 'application/json' }).end(JSON.stringify(value));
}

async function sendSound(
  speech: FakeSpeech,
  body: Record<string, unknown>,
  response: ServerResponse,
): Promise<void> {
  const sound = await speech.sound(String(body.input ?? body.text ?? ''), body.response_format);
  response.writeHead(200, { 'content-type': speech.soundType });
  const size = speech.pieceBytes ?? sound.length;
  for (let start = 0; start < sound.length && !response.destroyed; start += size) {
    response.write(sound.subarray(start, start + size));
    // Lets each piece leave on its own.
    if (speech.pieceBytes) await wait(1);
  }
  response.end();
}

/** The service's side of one realtime socket. */
function recognise(speech: FakeSpeech, socket: WebSocket, refused: string | null): void {
  let heard: Buffer[] = [];
  const send = (type: string, values: object) => socket.send(JSON.stringify({ type, ...values }));
  const commit = (utterance: Buffer) => {
    if (speech.closesAtCommit) return socket.close();
    if (utterance.length === 0 || speech.hearsSilence) {
      return send('error', { error: { message: 'Error committing input audio buffer: buffer too small.' } });
    }
    speech.utterances.push(utterance);
    const transcript = nextTranscript(speech);
    for (const delta of transcript.split(/(?<= )/)) {
      send('conversation.item.input_audio_transcription.delta', { delta });
    }
    return send('conversation.item.input_audio_transcription.completed', { transcript });
  };
  socket.on('message', (data) => {
    const message = JSON.parse(String(data));
    speech.messages.push(message.type);
    if (refused) return send('error', { error: { message: refused } });
    if (message.type === 'input_audio_buffer.append') heard.push(Buffer.from(message.audio, 'base64'));
    if (message.type === 'input_audio_buffer.clear') heard = [];
    // `stalled` may be set after the connection stands.
    if (message.type === 'input_audio_buffer.commit' && !speech.stalled.has('realtime')) {
      const utterance = Buffer.concat(heard);
      heard = [];
      if (speech.transcriptMs > 0) setTimeout(commit, speech.transcriptMs, utterance);
      else commit(utterance);
    }
  });
}
