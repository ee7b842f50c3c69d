import { DEBIAN_PACKAGES, isInstalled } from '../tools/prepare.mjs';

/**
 * Declares the programs or files that a test needs: `describe.runIf(hasPrograms('pdftotext'))(…)`, or the same with
 * `test`. When one is missing, this prints a line that names its Debian package and returns false; with `CI=true` it
 * throws instead. Every name must be an entry of `DEBIAN_PACKAGES` in `tools/prepare.mjs`.
 */
export function hasPrograms(...programs: string[]): boolean {
  const missing = programs
    .map((program) => ({ program, debianPackage: packageOf(program) }))
    .filter(({ program }) => !isInstalled(program));
  if (missing.length === 0) return true;

  const names = missing.map(({ program }) => program).join(', ');
  const packages = [...new Set(missing.map(({ debianPackage }) => debianPackage))].join(' ');
  const reason = `${names} not found (Debian: apt-get install ${packages})`;
  if (process.env.CI === 'true') throw new Error(reason);
  // Write to standard error directly, because some reporters hide the console output of files without a failure.
  process.stderr.write(`Tests skipped: ${reason}\n`);
  return false;
}

function packageOf(program: string): string {
  const row = Object.entries(DEBIAN_PACKAGES).find(([, entries]) => entries.includes(program));
  if (!row) throw new Error(`Add ${program} to DEBIAN_PACKAGES in tools/prepare.mjs.`);
  return row[0];
}
