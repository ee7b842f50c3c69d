import type { Installation } from '#services/installation/record.ts';
import { bold, print } from './output.ts';
import { dataHome } from './status.ts';

/** Shows where the data lives. */
export function home(installation: Installation): void {
  print(`Datenheimat: ${bold(dataHome(installation))} (${installation.dataDir})`);
}
