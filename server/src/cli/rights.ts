import { statSync } from 'node:fs';
import { isRoot } from '#services/installation/machine.ts';
import type { Installation } from '#services/installation/record.ts';
import { CliError } from './output.ts';

/**
 * Throws unless this user may change the installation. On a Mac, the installation belongs to its user. `sudo` keeps the
 * home folder there, and the daemon could not read what root has written into it.
 */
export function requireRoot({ kind, dataDir }: Installation): void {
  if (kind !== 'mac' && kind !== 'source') {
    if (!isRoot()) throw new CliError('Mit sudo ausführen.');
  } else if (isRoot() && statSync(dataDir, { throwIfNoEntry: false })?.uid) {
    throw new CliError('Ohne sudo ausführen. Sonst kann Norvd seine Daten nicht mehr lesen.');
  }
}

/** Throws when the installation has settings that this user may not read. */
export function requireEntries({ unreadable, configFile }: Installation): void {
  if (unreadable) throw new CliError(`Keine Berechtigung für ${configFile} — mit sudo ausführen.`);
}
