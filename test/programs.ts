import { appendFileSync } from 'node:fs';
import { dirname } from 'node:path';
import { DEBIAN_PACKAGES, isInstalled } from '../tools/prepare.mjs';

/**
 * Declares the programs or files that a test needs: `describe.runIf(hasPrograms('pdftotext'))(…)`, or the same with
 * `test`. When one is missing, this returns false like `met`, with its Debian package as the reason. Every name must be an entry of `DEBIAN_PACKAGES` in `tools/prepare.mjs`.
 */
export function hasPrograms(...programs: string[]): boolean {
  const missing = programs
    .map((program) => ({ program, debianPackage: packageOf(program) }))
    .filter(({ program }) => !isInstalled(program));
  if (missing.length === 0) return true;

  const names = missing.map(({ program }) => program).join(', ');
  const packages = [...new Set(missing.map(({ debianPackage }) => debianPackage))].join(' ');
  return met(false, `${names} not found (Debian: apt-get install ${packages})`);
}

/**
 * Returns whether this machine meets a condition of some tests. If it doesn't, the end of the run's log names the
 * tests' folder with the reason, which says how to get them; with `CI=true` this throws instead.
 */
export function met(condition: boolean, reason: string): boolean {
  if (condition) return true;
  if (process.env.CI === 'true') throw new Error(reason);
  const file = /[^\s(:]+\.test\.tsx?/.exec(new Error().stack ?? '')?.[0] ?? '';
  const skipped = { folder: dirname(file), reason };
  if (process.env.TEST_SKIPPED) appendFileSync(process.env.TEST_SKIPPED, `${JSON.stringify(skipped)}\n`);
  return false;
}

function packageOf(program: string): string {
  const row = Object.entries(DEBIAN_PACKAGES).find(([, entries]) => entries.includes(program));
  if (!row) throw new Error(`Add ${program} to DEBIAN_PACKAGES in tools/prepare.mjs.`);
  return row[0];
}
