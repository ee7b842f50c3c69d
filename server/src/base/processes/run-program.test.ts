/*
 * Checks that the time limit of `run` also ends a program that ignores SIGTERM.
 */
import { expect, test } from 'vitest';
import { run } from './run-program.ts';

test('a program that can only be killed ends at its time limit', async () => {
  // `exec` turns the shell into `sleep`, which inherits the ignored signal.
  const ignoring = ['-c', 'trap "" TERM; exec sleep 5'];
  expect(await run('sh', ignoring, { timeout: 500, killSignal: 'SIGKILL' })).toMatchObject({ code: 1 });
});
