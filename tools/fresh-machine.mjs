/**
 * The root folder of a Debian with systemd and no Node, on which tests run the installer as on a new machine. It is made
 * once and kept in a cache; `test/cli/machine.ts` boots copies of it.
 */
import { existsSync, mkdtempSync, renameSync, rmSync } from 'node:fs';
import { dirname, join } from 'node:path';
import { writeDebian } from './container-images.mjs';

export const FRESH_MACHINE = '/var/cache/norv-tests/fresh-machine-1';

export function hasFreshMachine() {
  return existsSync(FRESH_MACHINE);
}

/** Needs root on Debian. */
export function makeFreshMachine() {
  console.log('Eine leere Debian-Maschine für die Tests wird angelegt. Das dauert eine Minute …');
  const work = mkdtempSync(`${dirname(FRESH_MACHINE)}/unfinished-`);
  try {
    writeDebian(work, join(work, 'root'), [
      'systemd',
      'systemd-sysv',
      'curl',
      'ca-certificates',
      'git',
      'acl',
    ]);
    renameSync(join(work, 'root'), FRESH_MACHINE);
  } finally {
    rmSync(work, { recursive: true, force: true });
  }
}
