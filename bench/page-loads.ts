import type { Benchmark } from './benchmark.ts';
import { FAKE_CLAUDE } from './fan-out.ts';
import { deferred, startDaemonWithPeople } from './people.ts';

const SNAPSHOTS = 50;
const GAP_MS = 10;
/** The length of the streamed answer. It has to last longer than all page loads. */
const WORDS = 1000;

/** Measures how far simultaneous page loads, as after a restart, delay the words of a streamed answer. */
export const pageLoads: Benchmark = {
  name: 'page loads',
  async measure() {
    const { people } = await startDaemonWithPeople(FAKE_CLAUDE);
    const [talker] = people;
    const chat = talker?.chats[0];
    if (!chat) throw new Error('The filled folder has no chat');

    const delays: number[] = [];
    const [started, ended] = [deferred<void>(), deferred<void>()];
    await talker.listen((event) => {
      if (event.type === 'message.updated' && event.message.status === 'done') ended.resolve();
      if (event.type !== 'message.delta') return;
      const saidAt = Number(event.delta.split(':')[1]);
      delays.push(Number(process.hrtime.bigint()) / 1e6 - saidAt);
      started.resolve();
    });
    await talker.post(chat, `${WORDS} Wörter, alle ${GAP_MS} ms, ab 0`);
    await started.value;

    const firstWord = delays.length;
    await Promise.all(Array.from({ length: SNAPSHOTS }, (_, i) => people[i % people.length]?.loadState()));
    const wordsUntilLoaded = delays.length;
    await ended.value;
    return [
      {
        name: `${SNAPSHOTS} snapshots at once: delay of a streamed word`,
        unit: 'ms',
        // Include the word after the last snapshot, because it may have waited for that one.
        values: delays.slice(firstWord, wordsUntilLoaded + 1),
        under: { max: 50 },
        also: { goal: 'loaded during the answer', met: wordsUntilLoaded < WORDS },
      },
    ];
  },
};
