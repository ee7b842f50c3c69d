import { existsSync, readFileSync, writeFileSync } from 'node:fs';
import { join } from 'node:path';
import type { Installation } from '#services/installation/record.ts';
import { bold, CliError, gray, print, printText } from './output.ts';

/** The name of a file in the data folder. It tells the doctor that a person has seen the key and could back it up. */
export const BACKED_UP_MARKER = '.master-key-backed-up';

export async function showKey({ dataDir }: Installation): Promise<void> {
  const file = join(dataDir, 'master.key');
  if (!existsSync(file)) {
    throw new CliError(`Kein Master-Key unter ${file} (kommt er aus NORV_SECRETS_MASTER_KEY?).`);
  }
  const key = readFileSync(file, 'utf8').trim();
  const { default: qrcode } = await import('qrcode');
  print(`${bold('Master-Key')} ${gray(`(${file})`)}\n\n  ${key}\n`);
  print(await qrcode.toString(key, { type: 'utf8' }));
  printText(
    gray(
      'Ausdrucken oder in einen Passwort-Manager legen. Ohne ihn sind gespeicherte Zugänge nach einem Serververlust weg.',
    ),
  );
  writeFileSync(join(dataDir, BACKED_UP_MARKER), new Date().toISOString(), { mode: 0o600 });
}
