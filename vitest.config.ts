import { defineConfig } from 'vitest/config';

export default defineConfig({
  // Workspace packages come from their sources: no test needs a build.
  resolve: { conditions: ['norv-source'] },
  ssr: { resolve: { conditions: ['norv-source'], externalConditions: ['norv-source'] } },
  test: {
    pool: 'forks',
    // Beside others on a busy machine a second is soon over.
    expect: { poll: { timeout: 15_000 } },
    projects: [
      {
        extends: true,
        test: {
          name: 'rules',
          include: ['{shared,server,web}/src/**/*.test.{ts,tsx}'],
          // Some start git or write to a busy disk.
          testTimeout: 20_000,
        },
      },
      {
        extends: true,
        test: {
          name: 'daemon',
          include: ['test/daemon/**/*.test.ts'],
          globalSetup: ['test/daemon/build.ts'],
          setupFiles: ['test/daemon/cleanup.ts'],
          testTimeout: 30_000,
          hookTimeout: 30_000,
        },
      },
      {
        extends: true,
        test: {
          name: 'browser',
          include: ['test/browser/**/*.test.ts'],
          globalSetup: ['test/daemon/build.ts', 'test/browser/build.ts'],
          setupFiles: ['test/daemon/cleanup.ts', 'test/browser/cleanup.ts'],
          testTimeout: 60_000,
          hookTimeout: 60_000,
        },
      },
    ],
  },
});
