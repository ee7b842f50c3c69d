import { afterAll, afterEach } from 'vitest';
import { withSourcePositions } from './source-positions.ts';
import { runningDaemons, stopDaemons } from './start.ts';

// Print the daemons' logs when a test fails. Some failures happen only on other machines, and can't be repeated here.
afterEach(({ task }) => {
  if (task.result?.state !== 'fail') return;
  for (const daemon of runningDaemons())
    console.log(`${daemon.url} printed:\n${withSourcePositions(daemon.log())}`);
});

afterAll(stopDaemons);
