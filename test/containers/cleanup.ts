import { afterAll } from 'vitest';
import { stopDaemons } from '../daemon/start.ts';
import { removeInstances } from './containers.ts';

afterAll(async () => {
  // A daemon that still runs could start another container.
  await stopDaemons();
  await removeInstances();
});
