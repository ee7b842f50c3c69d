/** Simulated people who write and listen. They work with the daemon and with the baseline server alike. */

import { once } from 'node:events';
import { Agent, request } from 'node:http';
import type { ServerEvent } from '@norv/shared/events';
import { MONTHLY_MAX_EUR } from '@norv/shared/records/settings';
import { WebSocket } from 'ws';
import { FROM_OUTSIDE, type TestDaemon } from '../test/daemon/start.ts';
import { deviceOf, startBaseline, startBuilt } from './daemons.ts';
import { filledFolder } from './filled.ts';
import { createRequester } from './requester.ts';

/** Node's arguments for a server that `usageOf` asks. */
export const USAGE_PROBE = ['--import', new URL('usage.mjs', import.meta.url).href];
const SILENCE_LIMIT_MS = 120_000;

/** A server on a filled folder, and its ten people. */
export interface BenchSetup {
  server: TestDaemon;
  people: Person[];
}

interface Person {
  /** The person's chats with the twenty shared agents. */
  chats: string[];
  /** Sends a message. Rejects unless the server accepts it. */
  post(chat: string, text: string): Promise<void>;
  /** Loads the state over a new connection, and reads it to its end. */
  loadState(): Promise<unknown>;
  /** Opens one more socket, which lasts as long as the server. */
  listen(hear: (event: ServerEvent) => void): Promise<void>;
}

/**
 * Starts the daemon on a filled folder, with a paired phone for each person. The cost limit is on, as it is by
 * default, but too high to be reached.
 */
export async function startDaemonWithPeople(env: Record<string, string> = {}): Promise<BenchSetup> {
  const { dataDir, sharedChats } = await filledFolder();
  const server = await startBuilt({ dataDir, env, args: USAGE_PROBE });
  await server.api('PUT', '/api/budget-settings', { enabled: true, monthlyEur: MONTHLY_MAX_EUR });
  const people: Person[] = [];
  for (const [id, chats] of Object.entries(sharedChats)) {
    const { token } = await deviceOf(server, id);
    people.push(person(server, token, chats, (chat) => `/api/chats/${chat}/messages`));
  }
  return { server, people };
}

export async function startBaselineWithPeople(env: Record<string, string> = {}): Promise<BenchSetup> {
  const { dataDir, sharedChats } = await filledFolder();
  const server = await startBaseline({ dataDir, env, args: USAGE_PROBE });
  const people = Object.entries(sharedChats).map(([id, chats]) =>
    person(server, id, chats, (chat) => `/messages?chat=${chat}`),
  );
  return { server, people };
}

/**
 * Creates a person who talks to the server. It uses `node:http` and `ws` directly, because the overhead of `fetch`
 * and of the tests' sockets would count as the server's time.
 */
function person(
  server: TestDaemon,
  token: string,
  chats: string[],
  pathOf: (chat: string) => string,
): Person {
  const headers = { ...FROM_OUTSIDE, authorization: `Bearer ${token}` };
  // The timeout lets the agent drop an idle connection before the server closes it.
  const agent = new Agent({ keepAlive: true, timeout: SILENCE_LIMIT_MS });
  const options = { method: 'POST', agent, headers: { ...headers, 'content-type': 'application/json' } };
  return {
    chats,
    async post(chat, text) {
      const call = request(server.url + pathOf(chat), options).end(JSON.stringify({ text }));
      const [response] = await once(call, 'response');
      await once(response.resume(), 'end');
      if (response.statusCode !== 200) throw new Error(`The message got ${response.statusCode}`);
    },
    loadState: () => createRequester(`${server.url}/api/state`, headers)(),
    async listen(hear) {
      const socket = new WebSocket(`${server.url.replace('http', 'ws')}/ws`, { headers });
      socket.on('message', (data) => hear(JSON.parse(String(data))));
      await once(socket, 'open');
      // Errors are ignored here. Code that waits for an event of this socket fails by its time limit.
      socket.on('error', () => {});
    },
  };
}

/** One turn in a chat: the milliseconds from the message to the first word, and the end of the answer. */
export type Ask = (text: string) => Promise<{ firstWordMs: number; ended: Promise<void> }>;

/**
 * Opens a socket for each person, and returns a function for each chat. Neighbouring chats belong to different
 * people.
 */
export async function openChats({ people }: BenchSetup): Promise<Ask[]> {
  const waiting = new Map<string, { word(at: number): void; end(status: string): void }>();
  for (const { listen } of people) {
    await listen((event) => {
      if (event.type === 'message.delta') waiting.get(event.chatId)?.word(performance.now());
      if (event.type === 'message.updated') waiting.get(event.message.chatId)?.end(event.message.status);
    });
  }
  const askIn =
    ({ post }: Person, chat: string): Ask =>
    async (text) => {
      const [word, end] = [deferred<number>(), deferred<string>()];
      waiting.set(chat, { word: word.resolve, end: end.resolve });
      const begun = performance.now();
      await post(chat, text);
      const firstWordMs = (await word.value) - begun;
      const ended = end.value.then((status) => {
        if (status !== 'done') throw new Error(`An answer ended as "${status}"`);
      });
      return { firstWordMs, ended };
    };
  return people
    .flatMap((one) => one.chats.map((chat, rank) => ({ rank, ask: askIn(one, chat) })))
    .sort((a, b) => a.rank - b.rank)
    .map(({ ask }) => ask);
}

/** Creates a promise that `resolve` fulfils. It rejects after `SILENCE_LIMIT_MS`. */
export function deferred<T>(): { value: Promise<T>; resolve(value: T): void } {
  let fulfil = (_value: T) => {};
  const value = new Promise<T>((resolve, reject) => {
    const limit = setTimeout(() => reject(new Error('Waited in vain')), SILENCE_LIMIT_MS).unref();
    fulfil = (value) => {
      clearTimeout(limit);
      resolve(value);
    };
  });
  // Avoid an unhandled rejection when no code waits for the value any more.
  value.catch(() => {});
  return { value, resolve: fulfil };
}

/** The resident memory of the server now, and the processor time of all its threads since its start. */
export async function usageOf({
  server,
}: Pick<BenchSetup, 'server'>): Promise<{ mb: number; cpuMs: number; upMs: number }> {
  const from = server.log().length;
  server.process.kill('SIGUSR2');
  for (;;) {
    await once(server.process.stdout!, 'data', { signal: AbortSignal.timeout(SILENCE_LIMIT_MS) });
    const [, mb, cpuMs, upMs] = /^usage (\S+) (\S+) (\S+)\n/m.exec(server.log().slice(from)) ?? [];
    if (upMs) return { mb: Number(mb), cpuMs: Number(cpuMs), upMs: Number(upMs) };
  }
}
