import { execFile } from 'node:child_process';
import { mkdir, mkdtemp, readdir, rm, symlink } from 'node:fs/promises';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { fileURLToPath } from 'node:url';
import { promisify } from 'node:util';
import type { TestProject } from 'vitest/node';
import { oncePerRun } from '../../once-per-run.ts';

declare module 'vitest' {
  interface ProvidedContext {
    /** The path of an installation: this checkout, with the interface built from its present sources. */
    installation: string;
    /** The same with React's development version, whose warnings the tests in `journeys/` count as faults. */
    installationWithWarnings: string;
  }
}

const ROOT = fileURLToPath(new URL('../../..', import.meta.url));

/**
 * Builds the interface once per test run, into separate folders, so that several test runs don't disturb each other.
 * Most tests open the version that people get, because React's development version makes each page an eighth slower.
 */
export default async function setup(project: TestProject): Promise<() => Promise<void>> {
  const [people, warnings] = await oncePerRun('installations', () =>
    Promise.all([makeInstallation(project, 'production'), makeInstallation(project, 'development')]),
  );
  project.provide('installation', people.installation);
  project.provide('installationWithWarnings', warnings.installation);
  return async () => {
    await Promise.all([people.remove(), warnings.remove()]);
  };
}

async function makeInstallation(project: TestProject, version: 'production' | 'development') {
  const installation = await mkdtemp(join(tmpdir(), 'norv-installation-'));
  for (const name of await readdir(ROOT)) {
    if (name !== 'web') await symlink(join(ROOT, name), join(installation, name));
  }
  await mkdir(join(installation, 'web'));
  await symlink(join(ROOT, 'web/public'), join(installation, 'web/public'));

  const buildPage = async () => {
    // A process of its own, because the build reads the version from its environment.
    const script = join(import.meta.dirname, 'build-page.mjs');
    await promisify(execFile)(process.execPath, [script, join(installation, 'web/dist')], {
      env: { ...process.env, NODE_ENV: version },
    });
  };
  const remove = () => rm(installation, { recursive: true, force: true });
  await buildPage().catch(async (error) => {
    await remove();
    throw error;
  });
  project.onTestsRerun(buildPage);
  return { installation, remove };
}
