import { defineConfig } from 'vitest/config';
import { BaseSequencer, type TestSpecification } from 'vitest/node';
import { findChromium } from './tools/chromium.mjs';

/** Setup for tests that start daemons. */
const WITH_DAEMON = {
  globalSetup: ['test/daemon/build.ts'],
  setupFiles: ['test/daemon/cleanup.ts'],
};

/**
 * Setup for tests that also open the interface in a browser. Each of them keeps about two cores busy, so they run after the
 * others and fewer at a time.
 */
const WITH_BROWSER = {
  globalSetup: [...WITH_DAEMON.globalSetup, 'test/browser/support/build.ts'],
  setupFiles: [...WITH_DAEMON.setupFiles, 'test/browser/support/cleanup.ts'],
  maxWorkers: '50%',
  sequence: { groupOrder: 2 },
};

/** Setup for tests that also start real containers, each of which runs a whole desktop. */
const WITH_CONTAINERS = {
  ...WITH_BROWSER,
  globalSetup: [...WITH_BROWSER.globalSetup, 'test/containers/images.ts'],
  setupFiles: [...WITH_BROWSER.setupFiles, 'test/containers/cleanup.ts'],
  sequence: { groupOrder: 1 },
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

/** The projects that run last, in the order of their longest files. */
const LAST_PROJECTS = ['desktop', 'browser'];

/** Vitest sorts projects by name. This starts long files earlier, so that the last worker is not left alone with one. */
class LongFilesFirst extends BaseSequencer {
  override async sort(files: TestSpecification[]): Promise<TestSpecification[]> {
    const place = ({ project }: TestSpecification) => LAST_PROJECTS.indexOf(project.name);
    return (await super.sort(files)).sort((a, b) => place(a) - place(b));
  }
}

export default defineConfig({
  // Workspace packages come from their sources: no test needs a build.
  resolve: { conditions: ['norv-source'] },
  ssr: { resolve: { conditions: ['norv-source'], externalConditions: ['norv-source'] } },
  test: {
    pool: 'forks',
    sequence: { sequencer: LongFilesFirst },
    reporters: ['default', './test/failed-tests.ts'],
    // All limits are generous, because tests are slow on a busy machine. Only a failing test waits until the limit.
    expect: { poll: { timeout: 60_000 } },
    projects: [
      {
        extends: true,
        test: {
          name: 'rules',
          include: ['{shared,packages/*,server,web,desktop}/src/**/*.test.{ts,tsx}', 'tools/**/*.test.ts'],
          setupFiles: ['test/wait-for.ts'],
          testTimeout: 60_000,
          hookTimeout: 60_000,
        },
      },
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
