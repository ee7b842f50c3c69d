import { setTimeout as wait } from 'node:timers/promises';
import type { Benchmark } from './benchmark.ts';
import { scratchFolder, startBuilt } from './daemons.ts';
import { filledFolder } from './filled.ts';
import { USAGE_PROBE, usageOf } from './people.ts';
import { createRequester } from './requester.ts';

/** The wait until the daemon has finished its background work after the start. */
const REST_MS = 15_000;
const MINUTE_MS = 60_000;
const ASK_EVERY_MS = 2;

/** Measures a daemon that nobody uses: the processor time of its heartbeat, polls and sweeps, and its memory. */
export const idle: Benchmark = {
  name: 'quiet minute',
  async measure() {
    const { dataDir } = await filledFolder({ archive: true });
    const env = { NORV_HEARTBEAT: 'on' };
    const server = await startBuilt({ dataDir, env, args: USAGE_PROBE });
    const small = await startBuilt({ dataDir: scratchFolder(), env, args: USAGE_PROBE });
    await wait(REST_MS);
    const before = await usageOf({ server });
    await wait(MINUTE_MS);
    const after = await usageOf({ server });
    const smallMb = (await usageOf({ server: small })).mb;
    await small.kill();

    // Measure the response times in a separate minute, because the requests take processor time too.
    const ask = createRequester(`${server.url}/api/health`);
    const waits: number[] = [];
    const until = performance.now() + MINUTE_MS;
    while (performance.now() < until) {
      waits.push(await ask());
      await wait(ASK_EVERY_MS);
    }
    const cores = (after.cpuMs - before.cpuMs) / (after.upMs - before.upMs);
    return [
      { name: 'quiet minute, full folder: processor', unit: '%', values: [cores * 100], under: { max: 1 } },
      {
        name: 'quiet minute, full folder: event loop blocked',
        unit: 'ms',
        values: waits,
        under: { max: 25 },
      },
      { name: 'memory at rest, empty folder', unit: 'MB', values: [smallMb], under: { max: 130 } },
      { name: 'memory at rest, full folder', unit: 'MB', values: [after.mb], under: { max: 250 } },
    ];
  },
};
