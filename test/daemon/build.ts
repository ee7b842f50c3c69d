import { execFile } from 'node:child_process';
import { mkdtemp, rm } from 'node:fs/promises';
import { join } from 'node:path';
import { fileURLToPath } from 'node:url';
import { promisify } from 'node:util';
import { build as bundle } from 'esbuild';
import type { TestProject } from 'vitest/node';
import { oncePerRun } from '../once-per-run.ts';

const ROOT = fileURLToPath(new URL('../..', import.meta.url));

/** Programs that tests start as processes of their own, by the names of their bundles beside the daemon. */
const TEST_PROCESSES = {
  node: 'test/fakes/processes/node-process.ts',
  sandbox: 'test/peers/sandbox-main.ts',
};

/**
 * Builds the daemon from the present sources, as `npm start` does, once per test run. `TEST_DAEMON` passes its path
 * to `startDaemon`, and `testProcess` in `start.ts` finds the programs of `TEST_PROCESSES`.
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
    await Promise.all([
      promisify(execFile)(process.execPath, [join(ROOT, 'tools/build-daemon.mjs'), folder]),
      bundleProcesses(folder),
    ]);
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

/** Bundled, a program starts in a fraction of the processor time that its TypeScript sources would take. */
async function bundleProcesses(outdir: string): Promise<void> {
  await bundle({
    absWorkingDir: ROOT,
    entryPoints: TEST_PROCESSES,
    outdir,
    outExtension: { '.js': '.mjs' },
    bundle: true,
    platform: 'node',
    target: 'node20',
    format: 'esm',
    conditions: ['norv-source'],
    external: ['@parcel/watcher', 'better-sqlite3', 'bufferutil', 'utf-8-validate', 'playwright-core'],
    // Bundled CommonJS packages load Node's modules with it.
    banner: {
      js: "import { createRequire } from 'node:module'; const require = createRequire(import.meta.url);",
    },
    logLevel: 'warning',
  });
}
