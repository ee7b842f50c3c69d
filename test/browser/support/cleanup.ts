/*
 * Closes each test's pages afterwards, and stops the browser and the fake daemons once the tests
 * of a file are done.
 */
import { fileURLToPath } from 'node:url';
import { afterAll, afterEach } from 'vitest';
import { stopFakeDaemons } from '../../fakes/daemon/daemon.ts';
import { closeBrowser, closePages } from './page.ts';

const FAILURES = fileURLToPath(new URL('../../failures/', import.meta.url));

afterEach(async ({ task }) => {
  const failed = task.result?.state === 'fail';
  const errors = await closePages(failed ? FAILURES + task.name.replace(/[^\p{L}\d]+/gu, '-') : null);
  // A test that has already failed keeps its own error.
  if (errors[0] && !failed) throw errors[0];
});

afterAll(closeBrowser);
afterAll(stopFakeDaemons);
