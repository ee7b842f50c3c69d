/**
 * Migrates installations that still use German names. Every command does this first; on a current installation it only
 * reads a few small files. Each step looks for the old name and does nothing without permission to write. Steps can be
 * repeated, so the next command continues after an interruption.
 */
import { existsSync } from 'node:fs';
import { join } from 'node:path';
import { errorText } from '@norv/shared/errors';
import { migrateEnvRecord } from '#services/installation/legacy-env.ts';
import { thisMachine } from '#services/installation/machine.ts';
import { type Installation, kindFromEnv } from '#services/installation/record.ts';
import { SYSTEMD_DIR } from '../places.ts';
import { migrateEnvFile } from './env-file.ts';
import { LEGACY_NODE_DIR, migrateNodeDir, migrateNodeService } from './node.ts';
import { migratePackageLink } from './package-link.ts';
import { regenerateStackFiles, regenerateTimers } from './stack-files.ts';

export type Log = (line: string) => void;

/** Never throws. `installation` has the current names afterwards, even if the files could not be written. */
export async function migrateInstallation(installation: Installation, log: Log): Promise<void> {
  const { home } = thisMachine();
  migrateEnvRecord(installation.env);
  installation.kind = kindFromEnv(installation.kind, installation.env);
  try {
    migratePackageLink(installation, log);
    // The old stack files use the old variables, so both must change together or not at all.
    const isStackCurrent = await regenerateStackFiles(installation, { force: false, log });
    if (isStackCurrent) migrateEnvFile(installation.configFile, log);
    await regenerateTimers(installation, { force: false, log });
    migrateNodeDir(home, log);
    if (!existsSync(join(home, LEGACY_NODE_DIR))) await migrateNodeService(home, SYSTEMD_DIR, log);
  } catch (error) {
    log(
      `Umstellung auf englische Namen unvollständig: ${errorText(error)} — nächster Versuch beim nächsten norvd-Befehl`,
    );
  }
}
