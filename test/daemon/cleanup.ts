import { afterAll, afterEach } from 'vitest';
import { runningDaemons, stopDaemons } from './start.ts';

// A failure that only happens elsewhere is read from what the daemon said.
afterEach(({ task }) => {
  if (task.result?.state !== 'fail') return;
  for (const daemon of runningDaemons()) console.log(`${daemon.url} printed:\n${daemon.log()}`);
});

afterAll(stopDaemons);
