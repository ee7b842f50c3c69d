import { defineConfig } from 'vitest/config';

export default defineConfig({
  // Workspace packages come from their sources: no test needs a build.
  resolve: { conditions: ['norv-source'] },
  ssr: { resolve: { conditions: ['norv-source'], externalConditions: ['norv-source'] } },
  test: {
    pool: 'forks',
    // All limits are generous: on a busy machine a minute is soon over, and only a failure waits for its end.
    expect: { poll: { timeout: 60_000 } },
    projects: [
      {
        extends: true,
        test: {
          name: 'rules',
          include: ['{shared,server,web}/src/**/*.test.{ts,tsx}'],
          testTimeout: 60_000,
        },
      },
      {
        extends: true,
        test: {
          name: 'daemon',
          include: ['test/daemon/**/*.test.ts'],
          globalSetup: ['test/daemon/build.ts'],
          setupFiles: ['test/daemon/cleanup.ts'],
          testTimeout: 120_000,
          hookTimeout: 120_000,
        },
      },
      {
        extends: true,
        test: {
          name: 'browser',
          include: ['test/browser/**/*.test.ts'],
          globalSetup: ['test/daemon/build.ts', 'test/browser/build.ts'],
          setupFiles: ['test/daemon/cleanup.ts', 'test/browser/cleanup.ts'],
          testTimeout: 300_000,
          hookTimeout: 300_000,
        },
      },
    ],
  },
});
