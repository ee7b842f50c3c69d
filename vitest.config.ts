import { readdirSync, readFileSync } from 'node:fs';
import { join } from 'node:path';
import { defineConfig } from 'vitest/config';
import { BaseSequencer, ForksPoolWorker, type TestSpecification, type WorkerRequest } from 'vitest/node';
import { findChromium } from './tools/chromium.mjs';

/** Setup for tests that start daemons. */
const WITH_DAEMON = {
  globalSetup: ['test/daemon/build.ts'],
  setupFiles: ['test/daemon/cleanup.ts'],
};

/** Setup for tests that also open the interface in a browser. */
const WITH_INTERFACE = {
  globalSetup: [...WITH_DAEMON.globalSetup, 'test/browser/support/build.ts'],
  setupFiles: [...WITH_DAEMON.setupFiles, 'test/browser/support/cleanup.ts'],
};

/** Each of these tests keeps about two cores busy, so they run after the others and fewer at a time. */
const WITH_BROWSER = { ...WITH_INTERFACE, maxWorkers: '75%', sequence: { groupOrder: 1 } };

/** Setup for tests that also start real containers. They often wait for the container engine. */
const WITH_CONTAINERS = {
  globalSetup: [...WITH_INTERFACE.globalSetup, 'test/containers/images.ts'],
  setupFiles: [...WITH_INTERFACE.setupFiles, 'test/containers/cleanup.ts'],
};

/** The project for the folder `test/<name>`. Its builds run only when one of its tests is selected. */
function folderProject(name: string, setup: typeof WITH_DAEMON, timeoutMs: number) {
  return {
    extends: true as const,
    test: {
      name,
      include: [`test/${name}/**/*.test.ts`],
      ...setup,
      testTimeout: timeoutMs,
      hookTimeout: timeoutMs,
    },
  };
}

/** Setup for the tests beside the code. */
const RULES = { setupFiles: ['test/wait-for.ts'], testTimeout: 60_000, hookTimeout: 60_000 };

/** The folders with tests beside the code. */
const SOURCES = ['shared/src', 'packages/nostr/src', 'server/src', 'web/src', 'desktop/src', 'tools'];

/**
 * The tests beside the code that replace modules, or prepare the process before modules are loaded. Each of these files
 * needs a process of its own.
 */
const ISOLATED = SOURCES.flatMap((folder) =>
  readdirSync(folder, { recursive: true, encoding: 'utf8' })
    .filter((name) => /\.test\.tsx?$/.test(name))
    .map((name) => join(folder, name)),
).filter((file) => /(vi\.mock|vi\.hoisted|\.resetModules|openFakePage)\(/.test(readFileSync(file, 'utf8')));

/** A process for several test files. Each leaves in-memory databases behind, so a new process replaces it after a while. */
class SharedProcess extends ForksPoolWorker {
  static readonly MAX_FILES = 40;
  override readonly name = 'shared';
  #files = 0;

  override send(message: WorkerRequest): void {
    if (message.type === 'run') this.#files += 1;
    super.send(message);
  }

  canReuse(): boolean {
    return this.#files < SharedProcess.MAX_FILES;
  }
}

/**
 * The files that run last, in this order. In calls, people speak in real time, so these files take minutes on any machine
 * and start first. The other projects follow in the order of their longest files.
 */
const LAST_FILES = [/browser\/(quick-call|calls)\.test/, /test\/desktop\//, /test\/browser\//];

/**
 * Vitest sorts projects by name. This starts long files earlier, so that the last worker is not left alone with one. Files
 * with containers alternate with others, because desktops that start at the same time would slow each other down.
 */
class LongFilesFirst extends BaseSequencer {
  override async sort(files: TestSpecification[]): Promise<TestSpecification[]> {
    const place = ({ moduleId }: TestSpecification) => LAST_FILES.findIndex((path) => path.test(moduleId));
    const sorted = (await super.sort(files)).sort((a, b) => place(a) - place(b));
    const others = sorted.filter(({ project }) => project.name !== 'containers');
    const containers = sorted.filter((file) => !others.includes(file));
    const pairs = others.flatMap((file) => [file, ...containers.splice(0, 1)]);
    return [...pairs, ...containers];
  }
}

export default defineConfig({
  // Workspace packages come from their sources: no test needs a build.
  resolve: { conditions: ['norv-source'] },
  ssr: { resolve: { conditions: ['norv-source'], externalConditions: ['norv-source'] } },
  test: {
    pool: 'forks',
    // Most tests of daemons and of the command line wait for other processes, so a worker for each core is not too many.
    maxWorkers: '100%',
    sequence: { sequencer: LongFilesFirst },
    reporters: ['default', './test/failed-tests.ts'],
    // Compiling the sources takes a quarter of a run with few files, so unchanged modules are kept for the next one.
    experimental: { fsModuleCache: true },
    // All limits are generous, because tests are slow on a busy machine. Only a failing test waits until the limit.
    expect: { poll: { timeout: 60_000 } },
    projects: [
      {
        extends: true,
        test: {
          ...RULES,
          name: 'rules',
          include: SOURCES.map((folder) => `${folder}/**/*.test.{ts,tsx}`),
          exclude: ISOLATED,
          // The files share a few processes, because loading the daemon's modules takes longer than most tests.
          isolate: false,
          pool: { name: 'shared', createPoolWorker: (options) => new SharedProcess(options) },
          setupFiles: [...RULES.setupFiles, 'test/clean-process.ts'],
        },
      },
      { extends: true, test: { ...RULES, name: 'isolated', include: ISOLATED } },
      folderProject('daemon', WITH_DAEMON, 120_000),
      folderProject('peers', WITH_DAEMON, 300_000),
      folderProject('containers', WITH_CONTAINERS, 600_000),
      folderProject('cli', WITH_DAEMON, 300_000),
      // Without Chromium these are left out, and `test/failed-tests.ts` says so.
      ...(findChromium() ? ['browser', 'desktop'] : []).map((name) =>
        folderProject(name, WITH_BROWSER, 300_000),
      ),
    ],
  },
});
