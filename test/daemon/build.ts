import { execFile } from 'node:child_process';
import { mkdtemp, rm } from 'node:fs/promises';
import { join } from 'node:path';
import { fileURLToPath } from 'node:url';
import { promisify } from 'node:util';
import type { TestProject } from 'vitest/node';
import { oncePerRun } from '../once-per-run.ts';

const ROOT = fileURLToPath(new URL('../..', import.meta.url));

/**
 * Builds the daemon from the present sources, as `npm start` does, once per test run. `TEST_DAEMON` passes its path
 * to `startDaemon`.
 */
export default async function setup(project: TestProject): Promise<() => Promise<void>> {
  // A run that a test starts in a namespace inherits the build of the outer run.
  if (process.env.STAMINA_IN_NAMESPACE && process.env.TEST_DAEMON) return async () => {};
  return oncePerRun('daemon', () => build(project));
}

async function build(project: TestProject): Promise<() => Promise<void>> {
  // The folder lies below `node_modules`, so that the daemon finds its packages.
  const folder = await mkdtemp(join(ROOT, 'node_modules/.daemon-'));
  const buildDaemon = async () => {
    await promisify(execFile)(process.execPath, [join(ROOT, 'tools/build-daemon.mjs'), folder]);
  };
  const remove = () => rm(folder, { recursive: true, force: true });
  await buildDaemon().catch(async (error) => {
    await remove();
    throw error;
  });
  project.onTestsRerun(buildDaemon);
  process.env.TEST_DAEMON = join(folder, 'main.mjs');
  return remove;
}
