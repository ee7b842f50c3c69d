import { startDaemon, stopDaemons } from '../test/daemon/start.ts';
import type { Figure } from './run.ts';

/** From the start of the process, with an empty data folder, to its first answer. */
export const startToFirstAnswer: Figure = {
  name: 'start to first answer',
  times: 15,
  async measure() {
    const begun = performance.now();
    await startDaemon({ args: ['server/dist/main.js'] });
    const taken = performance.now() - begun;
    await stopDaemons();
    return taken;
  },
};
