import { isRoot } from '#services/installation/machine.ts';
import type { Installation } from '#services/installation/record.ts';
import { CliError } from './output.ts';

/** Throws unless this user may change the installation. On a Mac, the installation belongs to its user. */
export function requireRoot({ kind }: Installation): void {
  if (kind !== 'mac' && kind !== 'source' && !isRoot()) throw new CliError('Mit sudo ausführen.');
}

/** Throws when the installation has settings that this user may not read. */
export function requireEntries({ unreadable, configFile }: Installation): void {
  if (unreadable) throw new CliError(`Keine Berechtigung für ${configFile} — mit sudo ausführen.`);
}
