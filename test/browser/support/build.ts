import { mkdir, mkdtemp, readdir, rm, symlink } from 'node:fs/promises';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { fileURLToPath } from 'node:url';
import { build } from 'vite';
import type { TestProject } from 'vitest/node';
import { oncePerRun } from '../../once-per-run.ts';

declare module 'vitest' {
  interface ProvidedContext {
    /** The path of an installation: this checkout, with the interface built from its present sources. */
    installation: string;
  }
}

const ROOT = fileURLToPath(new URL('../../..', import.meta.url));

/**
 * Builds the interface once per test run, into a separate folder, so that several test runs don't disturb each other.
 * Vitest's NODE_ENV selects React's development version. It costs about 6 % of the tests' time, and the tests in
 * `journeys/` count its warnings as faults.
 */
export default async function setup(project: TestProject): Promise<() => Promise<void>> {
  const { installation, remove } = await oncePerRun('installation', () => makeInstallation(project));
  project.provide('installation', installation);
  return remove;
}

async function makeInstallation(project: TestProject) {
  const installation = await mkdtemp(join(tmpdir(), 'norv-installation-'));
  for (const name of await readdir(ROOT)) {
    if (name !== 'web') await symlink(join(ROOT, name), join(installation, name));
  }
  await mkdir(join(installation, 'web'));
  await symlink(join(ROOT, 'web/public'), join(installation, 'web/public'));

  const buildWeb = () =>
    build({
      root: join(ROOT, 'web'),
      logLevel: 'warn',
      build: {
        outDir: join(installation, 'web/dist'),
        emptyOutDir: true,
        reportCompressedSize: false,
        // Also build the gallery, the page that shows every control.
        rolldownOptions: { input: [join(ROOT, 'web/index.html'), join(ROOT, 'web/gallery/index.html')] },
      },
    });
  const remove = () => rm(installation, { recursive: true, force: true });
  await buildWeb().catch(async (error) => {
    await remove();
    throw error;
  });
  project.onTestsRerun(async () => {
    await buildWeb();
  });
  return { installation, remove };
}
