import { mkdtemp, rm } from 'node:fs/promises';
import { join } from 'node:path';
import { fileURLToPath } from 'node:url';
import { build } from 'vite';
import type { TestProject } from 'vitest/node';

const ROOT = fileURLToPath(new URL('../..', import.meta.url));

/**
 * Puts the daemon's present sources into one file, once per run: so it starts three times as fast as from the sources
 * themselves. `startDaemon` finds it by the variable.
 */
export default async function setup(project: TestProject): Promise<() => Promise<void>> {
  // Where the packages are found that it imports.
  const folder = await mkdtemp(join(ROOT, 'node_modules/.daemon-'));
  const buildDaemon = async () => {
    await build({
      configFile: false,
      root: join(ROOT, 'server'),
      logLevel: 'warn',
      resolve: { conditions: ['norv-source'] },
      ssr: { noExternal: [/^@norv\//], resolve: { conditions: ['norv-source'] } },
      build: {
        ssr: 'src/main.ts',
        outDir: folder,
        emptyOutDir: true,
        minify: false,
        sourcemap: true,
        target: 'node20',
      },
    });
  };
  await buildDaemon();
  project.onTestsRerun(buildDaemon);
  process.env.TEST_DAEMON = join(folder, 'main.js');
  return () => rm(folder, { recursive: true, force: true });
}
