import { setTimeout as wait } from 'node:timers/promises';
import { alternate, type Benchmark } from './benchmark.ts';
import { type BenchSetup, openChats, startBaselineWithPeople, startDaemonWithPeople } from './people.ts';

const TIMES = 1000;
/**
 * The pause between two messages. It is so short that about ten earlier answers are still being written when a
 * message arrives.
 */
const PAUSE_MS = 20;

/**
 * Measures the time from sending a message to the first word of its answer on the sender's socket, from a daemon's
 * very first turn on. Each message goes to another chat, so that none finds a warm process. The mock runtime says its
 * first word at once.
 */
export const firstWord: Benchmark = {
  name: 'first word',
  async measure() {
    const [own, baseline] = [await startDaemonWithPeople(), await startBaselineWithPeople()];
    const ask = async (question: (turn: number) => string) => {
      const [ownRequester, baselineRequester] = [
        await openRequester(own, question),
        await openRequester(baseline, question),
      ];
      const times = await alternate(TIMES, ownRequester.next, baselineRequester.next);
      await Promise.all([ownRequester.ended(), baselineRequester.ended()]);
      return times;
    };
    // A message without content words causes no memory search.
    const plain = await ask(() => 'Und wie ist es jetzt?');
    const recalling = await ask((turn) => `Wie ist der Stand bei Nummer ${turn}?`);
    return [
      { name: 'message to its first word', unit: 'ms', ...plain, under: { median: 5, p99: 20 } },
      { name: 'message to its first word, with recall', unit: 'ms', ...recalling },
    ];
  },
};

async function openRequester(
  setup: BenchSetup,
  question: (turn: number) => string,
): Promise<{ next(): Promise<number>; ended(): Promise<unknown> }> {
  const chats = (await openChats(setup)).map((ask) => ({ ask, ended: Promise.resolve() }));
  let turn = 0;
  const next = async () => {
    const chat = chats[turn++ % chats.length]!;
    await Promise.all([chat.ended, wait(PAUSE_MS)]);
    const { firstWordMs, ended } = await chat.ask(question(turn));
    chat.ended = ended;
    return firstWordMs;
  };
  return { next, ended: () => Promise.all(chats.map(({ ended }) => ended)) };
}
