/**
 * Runs a test in a network namespace that has only loopback. The invalid values name addresses that services call, and
 * some vendors have no variable that redirects them. The test and its daemon must share the namespace, so the test
 * starts a second Vitest there that runs only this test. The tests of one file run side by side, each in its own
 * namespace.
 */
import { spawn } from 'node:child_process';
import { once } from 'node:events';
import { networkInterfaces } from 'node:os';
import { fileURLToPath } from 'node:url';
import { escapeRegExp } from '@norv/shared/text';
import { expect, test } from 'vitest';
import { hasPrograms } from '../../../programs.ts';
import { LONG_RUN, SEED } from '../run-options.ts';

const ROOT = fileURLToPath(new URL('../../../..', import.meta.url));

const TIMEOUT_MS = (LONG_RUN ? 240 : 30) * 60_000;

/** The options also create a process namespace, so that no process survives the end of `unshare`. */
const UNSHARE = ['--map-root-user', '--net', '--pid', '--fork', '--kill-child', '--mount-proc'];

export function testWithoutNetwork(title: string, body: () => Promise<void>): void {
  if (process.env.STAMINA_IN_NAMESPACE) {
    test(title, { timeout: TIMEOUT_MS }, async () => {
      expect(Object.keys(networkInterfaces())).toEqual(['lo']);
      await body();
    });
    return;
  }
  // The inner run times out first, and so can still report.
  const options = { timeout: TIMEOUT_MS + 60_000, concurrent: true };
  test.runIf(hasPrograms('unshare', 'ip'))(title, options, async ({ task, onTestFinished }) => {
    const vitest = [process.execPath, 'node_modules/vitest/vitest.mjs', 'run', task.file.filepath];
    const only = ['--testNamePattern', `${escapeRegExp(title)}$`];
    // The shell stays as process 1, where it collects the children of killed daemons.
    const shell = ['sh', '-c', 'ip link set lo up && "$@"; exit $?', 'sh'];
    const child = spawn('unshare', [...UNSHARE, ...shell, ...vitest, ...only], {
      cwd: ROOT,
      env: { ...process.env, STAMINA_IN_NAMESPACE: '1', STAMINA_SEED: String(SEED), NO_COLOR: '1' },
      stdio: ['ignore', 'pipe', 'pipe'],
    });
    onTestFinished(() => void child.kill('SIGKILL'));
    let output = '';
    for (const stream of [child.stdout, child.stderr]) {
      stream.setEncoding('utf8').on('data', (text: string) => {
        output += text;
      });
    }
    const [exitCode] = await once(child, 'close');
    if (exitCode !== 0 || !/Tests +1 passed/.test(output)) throw new Error(`In the namespace:\n${output}`);
  });
}
