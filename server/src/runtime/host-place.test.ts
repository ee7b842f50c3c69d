import { once } from 'node:events';
import { tmpdir } from 'node:os';
import { expect, test } from 'vitest';
import { endHostProcesses, hostPlace } from './host-place.ts';

test('the end of the daemon ends what it started, also what ignores an interrupt', async () => {
  const script = 'process.on("SIGINT", () => {}); setInterval(() => {}, 1000); console.log("ready")';
  const process = hostPlace().start('node', ['-e', script], { cwd: tmpdir(), env: {} });
  await once(process.stdout, 'data');
  const ended = new Promise((resolve) => process.on('close', resolve));
  endHostProcesses();
  expect(await ended).toBeNull();
});
