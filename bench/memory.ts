import { setTimeout as wait } from 'node:timers/promises';
import { type Benchmark, median, type Reading } from './benchmark.ts';
import {
  type Ask,
  type BenchSetup,
  openChats,
  startBaselineWithPeople,
  startDaemonWithPeople,
  usageOf,
} from './people.ts';

/** The wait until the daemon has finished its background work after the start. */
const REST_MS = 5000;
const AT_ONCE = 50;
/**
 * The number of last turns that a value is the median of. Memory use goes up and down with each garbage collection.
 */
const SAMPLED_TURNS = 200;

/** Measures the resident memory of the whole process, as the system counts it. No garbage collection is forced. */
export const memory: Benchmark = {
  name: 'memory',
  async measure() {
    const own = await measureMemory(await startDaemonWithPeople());
    const baseline = await measureMemory(await startBaselineWithPeople());
    const line = (name: string, at: keyof typeof own): Reading => ({
      name,
      unit: 'MB',
      values: [own[at]],
      baseline: [baseline[at]],
    });
    return [
      { ...line('memory at rest', 'rest'), under: { max: 130 } },
      line('memory after 1,000 turns', 'early'),
      line('memory after 10,000 turns', 'late'),
      {
        name: 'memory after 10,000 turns, above 1,000',
        unit: '%',
        values: [(own.late / own.early - 1) * 100],
        under: { max: 10 },
      },
    ];
  },
};

async function measureMemory(setup: BenchSetup): Promise<{ rest: number; early: number; late: number }> {
  const chats = await openChats(setup);
  await wait(REST_MS);
  const rest = (await usageOf(setup)).mb;
  const early = await afterTurns(setup, chats, 1000);
  const late = await afterTurns(setup, chats, 9000);
  await setup.server.kill();
  return { rest, early, late };
}

/**
 * Runs this many turns, `AT_ONCE` at a time, and returns the memory during the last of them. The turns go through the
 * `idle` chats one after the other.
 */
async function afterTurns(setup: BenchSetup, idle: Ask[], turns: number): Promise<number> {
  const samples: number[] = [];
  let left = turns;
  const talk = async () => {
    while (left > 0) {
      const number = left--;
      const ask = idle.shift()!;
      await (await ask(`Wie ist der Stand bei Nummer ${number}?`)).ended;
      idle.push(ask);
      if (number <= SAMPLED_TURNS && number % 10 === 0) samples.push((await usageOf(setup)).mb);
    }
  };
  await Promise.all(Array.from({ length: AT_ONCE }, talk));
  return median(samples);
}
