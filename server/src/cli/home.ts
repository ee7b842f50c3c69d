import type { Installation } from '#services/installation/record.ts';
import { bold, gray, print, printText } from './output.ts';
import { dataHome } from './status.ts';

/** Shows where the data lives. */
export function home(installation: Installation): void {
  print(`Datenheimat: ${bold(dataHome(installation))} (${installation.dataDir})`);
  printText(
    gray('Modus A. Ein Mac als Datenheimat mit Server als Ausweiche (Modus B/C) kommt mit Phase I5.'),
  );
}
