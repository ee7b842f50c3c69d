import type { CallClientMessage, CallServerMessage } from '@norv/shared/call/protocol';
import { WebSocket } from 'ws';
import type { FakeSpeech } from '../fakes/services/speech.ts';

const WAIT_LIMIT_MS = 15_000;

/** The sound of one sentence, with the number of its turn and its number in that turn. */
interface Sound {
  type: 'sound';
  turn: number;
  sentence: number;
  bytes: number;
}

type Received = (CallServerMessage | Sound) & { atMs: number };
type ReceivedOf<T extends Received['type']> = Extract<Received, { type: T }>;

/** A client for voice calls. It sends utterances over the socket, and keeps all messages that arrive. */
export interface TestCall {
  received: Received[];
  /** Returns the first message of this type that fits and was not returned before. Waits for it if necessary. */
  next<T extends Received['type']>(
    type: T,
    fits?: (message: ReceivedOf<T>) => boolean,
  ): Promise<ReceivedOf<T>>;
  /** All messages of this type so far. */
  all<T extends Received['type']>(type: T): ReceivedOf<T>[];
  send(message: CallClientMessage): void;
  /** Starts an utterance and sends a little sound. */
  begin(): void;
  /** Ends the utterance, which the recognition will understand as `text`. Returns the time. */
  end(text: string, options?: { durationMs?: number; manual?: boolean }): number;
  /** Sends a whole utterance. */
  say(text: string, options?: { durationMs?: number; manual?: boolean }): number;
  /** Resolves to the code with which the socket was closed. */
  closed: Promise<number>;
  /** Ends the connection without a closing frame. */
  close(): void;
  /** Closes the socket like a browser whose tab is closed. */
  closeTab(): void;
  /** Receives and answers nothing any more, like a phone that has changed its network. */
  loseLine(): void;
}

/** Calls an agent. `speech` is the stand-in that the daemon uses for speech recognition. */
export function openCall(
  url: string,
  agentId: string,
  speech: Pick<FakeSpeech, 'transcripts'>,
  { query = '', headers = {} }: { query?: string; headers?: Record<string, string> } = {},
): TestCall {
  const socket = new WebSocket(`${url.replace('http', 'ws')}/api/agents/${agentId}/call${query}`, {
    headers,
  });
  const received: Received[] = [];
  const fresh: Received[] = [];
  const waiting = new Set<() => void>();
  socket.on('message', (data: Buffer, isBinary) => {
    const message = isBinary
      ? { type: 'sound', turn: data.readUInt32LE(0), sentence: data.readUInt32LE(4), bytes: data.length - 8 }
      : JSON.parse(data.toString());
    const noted = { ...message, atMs: performance.now() };
    received.push(noted);
    fresh.push(noted);
    for (const look of [...waiting]) look();
  });
  socket.on('error', () => {});
  const closed = new Promise<number>((resolve) => {
    socket.on('close', (code) => resolve(code));
  });

  const call: TestCall = {
    received,
    closed,
    next: (type, fits = () => true) =>
      new Promise((resolve, reject) => {
        const look = () => {
          const index = fresh.findIndex((message) => isOf(message, type) && fits(message));
          const [found] = index < 0 ? [] : fresh.splice(index, 1);
          if (!found || !isOf(found, type)) return;
          waiting.delete(look);
          clearTimeout(timer);
          resolve(found);
        };
        const timer = setTimeout(() => {
          waiting.delete(look);
          const came = received.map((message) => JSON.stringify(message)).join('\n');
          reject(new Error(`No "${type}" came, but:\n${came}`));
        }, WAIT_LIMIT_MS);
        waiting.add(look);
        look();
      }),
    all: (type) => received.filter((message) => isOf(message, type)),
    send: (message) => socket.send(JSON.stringify(message)),
    begin: () => {
      call.send({ type: 'speech-start' });
      socket.send(Buffer.alloc(4800));
    },
    end: (text, { durationMs = 1000, manual = false } = {}) => {
      speech.transcripts.push(text);
      const at = performance.now();
      call.send({ type: 'speech-end', durationMs, ...(manual && { manual }) });
      return at;
    },
    say: (text, options) => {
      call.begin();
      return call.end(text, options);
    },
    close: () => socket.terminate(),
    closeTab: () => socket.close(1001),
    loseLine: () => socket.pause(),
  };
  return call;
}

function isOf<T extends Received['type']>(message: Received, type: T): message is ReceivedOf<T> {
  return message.type === type;
}
