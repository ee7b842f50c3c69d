import { afterAll } from 'vitest';
import { stopDaemons } from '../daemon/start.ts';
import { removeInstances } from './containers.ts';

afterAll(async () => {
  // Stop the daemons first, because a running one could start another container.
  try {
    await stopDaemons();
  } finally {
    await removeInstances();
  }
});
