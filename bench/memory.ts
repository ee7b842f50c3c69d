import { setTimeout as wait } from 'node:timers/promises';
import { type Figure, median, type Reading } from './figure.ts';
import { type Ask, bareStage, daemonStage, openChats, type Stage, usageOf } from './talk.ts';

/** The wait until the daemon has finished its background work after the start. */
const REST_MS = 5000;
const AT_ONCE = 50;
/**
 * The number of last turns that a value is the median of. Memory use goes up and down with each garbage collection.
 */
const SAMPLED_TURNS = 200;

/** Measures the resident memory of the whole process, as the system counts it. No garbage collection is forced. */
export const memory: Figure = {
  name: 'memory',
  async measure() {
    const own = await course(await daemonStage());
    const bare = await course(await bareStage());
    const line = (name: string, at: keyof typeof own): Reading => ({
      name,
      unit: 'MB',
      values: [own[at]],
      floor: [bare[at]],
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

async function course(stage: Stage): Promise<{ rest: number; early: number; late: number }> {
  const chats = await openChats(stage);
  await wait(REST_MS);
  const rest = (await usageOf(stage)).mb;
  const early = await afterTurns(stage, chats, 1000);
  const late = await afterTurns(stage, chats, 9000);
  await stage.server.kill();
  return { rest, early, late };
}

/**
 * Runs this many turns, `AT_ONCE` at a time, and returns the memory during the last of them. The turns go through the
 * `idle` chats one after the other.
 */
async function afterTurns(stage: Stage, idle: Ask[], turns: number): Promise<number> {
  const samples: number[] = [];
  let left = turns;
  const talk = async () => {
    while (left > 0) {
      const number = left--;
      const ask = idle.shift()!;
      await (await ask(`Wie ist der Stand bei Nummer ${number}?`)).ended;
      idle.push(ask);
      if (number <= SAMPLED_TURNS && number % 10 === 0) samples.push((await usageOf(stage)).mb);
    }
  };
  await Promise.all(Array.from({ length: AT_ONCE }, talk));
  return median(samples);
}
