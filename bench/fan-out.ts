import { setTimeout as wait } from 'node:timers/promises';
import { fileURLToPath } from 'node:url';
import type { ServerEvent } from '@norv/shared/events';
import type { Benchmark } from './benchmark.ts';
import {
  type BenchSetup,
  deferred,
  startBaselineWithPeople,
  startDaemonWithPeople,
  usageOf,
} from './people.ts';

const SOCKETS_EACH = 10;
const CHATS_EACH = 2;
/** The pause between two words in each of the twenty chats. Together they give 2,000 words a second. */
const GAP_MS = 10;
const WORDS = 2000;
/** The time that all twenty processes get to start, so that they speak at the same time. */
const START_MS = 4000;

/** The words come from a separate process for each chat and through its pipe, as those of a real harness do. */
export const FAKE_CLAUDE = {
  NORV_RUNTIME: 'claude-cli',
  NORV_CLAUDE_BIN: fileURLToPath(new URL('fake-claude.mjs', import.meta.url)),
  CLAUDE_CODE_OAUTH_TOKEN: 'none',
};

/** Ten people with ten sockets each, and two long answers for each of them at once. */
export const fanOut: Benchmark = {
  name: 'fan-out',
  async measure() {
    const own = await stream(await startDaemonWithPeople(FAKE_CLAUDE));
    const baseline = await stream(await startBaselineWithPeople(FAKE_CLAUDE));
    return [
      {
        name: '100 sockets, 2,000 words a second: delay',
        unit: 'ms',
        values: own.delays,
        baseline: baseline.delays,
        under: { p99: 50 },
        also: { goal: 'nothing lost', met: own.whole },
      },
      {
        name: '100 sockets, 2,000 words a second: processor',
        unit: 'cores',
        values: [own.cores],
        baseline: [baseline.cores],
        under: { max: 1 },
      },
    ];
  },
};

async function stream(setup: BenchSetup): Promise<{ delays: number[]; cores: number; whole: boolean }> {
  const delays: number[] = [];
  const listeners: Listener[] = [];
  for (const { chats, listen } of setup.people) {
    for (let i = 0; i < SOCKETS_EACH; i++) {
      const listener = new Listener(chats.slice(0, CHATS_EACH), delays);
      await listen((event) => listener.hear(event));
      listeners.push(listener);
    }
  }

  const begin = Date.now() + START_MS;
  const orders = setup.people.flatMap(({ chats, post }) =>
    chats.slice(0, CHATS_EACH).map((chat) => ({ chat, post })),
  );
  for (const [i, { chat, post }] of orders.entries()) {
    // Stagger the chats, because words that arrive together are cheaper to pass on.
    await post(chat, `${WORDS} Wörter, alle ${GAP_MS} ms, ab ${begin + (i % GAP_MS)}`);
  }
  await wait(begin - Date.now());
  const before = await usageOf(setup);
  const results = await Promise.all(listeners.map(({ whole }) => whole.value.catch(() => false)));
  const after = await usageOf(setup);
  await setup.server.kill();
  return {
    delays,
    cores: (after.cpuMs - before.cpuMs) / (after.upMs - before.upMs),
    whole: results.every(Boolean),
  };
}

/**
 * Checks one socket. It must get each word of its person's chats exactly once and in order, and no word of other
 * people's chats.
 */
class Listener {
  /** Whether all answers arrived complete. Resolves when they have ended, or at the first fault. */
  readonly whole = deferred<boolean>();
  readonly #open: Map<string, { words: number; text: string }>;
  readonly #delays: number[];

  constructor(chats: string[], delays: number[]) {
    this.#open = new Map(chats.map((chat) => [chat, { words: 0, text: '' }]));
    this.#delays = delays;
  }

  hear(event: ServerEvent): void {
    if (event.type === 'message.delta') this.#word(event.chatId, event.delta, event.at);
    if (event.type === 'message.updated') this.#end(event.message.chatId, event.message.text);
  }

  #word(chat: string, word: string, at?: number): void {
    const [number, said] = word.split(':').map(Number);
    this.#delays.push(Number(process.hrtime.bigint()) / 1e6 - said!);
    const answer = this.#open.get(chat);
    if (!answer || number !== answer.words || at !== answer.text.length) {
      this.whole.resolve(false);
      return;
    }
    answer.words += 1;
    answer.text += word;
  }

  #end(chat: string, stored: string): void {
    const answer = this.#open.get(chat);
    this.#open.delete(chat);
    if (answer?.words !== WORDS || answer.text !== stored) this.whole.resolve(false);
    else if (this.#open.size === 0) this.whole.resolve(true);
  }
}
