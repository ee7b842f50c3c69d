/**
 * The commands that transfer the data of an installation: `backup`, `export`, `restore`, `import` and `move`. All of
 * them use one file format, which is implemented in `services/installation/package`.
 */
import { accessSync, constants, existsSync, statSync } from 'node:fs';
import { dirname, join, resolve } from 'node:path';
import { shortTimeText } from '#base/time/berlin-time.ts';
import { createImportCode } from '#services/installation/import/index.ts';
import { type Installation, isStack } from '#services/installation/record.ts';
import { type Args, flag, str } from '../args.ts';
import { showKey } from '../master-key.ts';
import { CliError, gray, print, printText } from '../output.ts';
import { isStackStopped } from '../stack.ts';
import { migrate } from './move.ts';
import { resticBackup } from './off-site.ts';
import { restoreBackup } from './restore.ts';
import { backup } from './write.ts';

/** People who miss one file take this command for the way to get it back. */
const ROLLS_BACK =
  'Das setzt alle Chats, Dateien und Einstellungen aller Menschen auf den Stand des Backups zurück. Einspielen?';

/** A computer may still hold data that moved to the server months ago. */
const REPLACES_TARGET =
  'Der Umzug ersetzt alle Chats, Dateien und Einstellungen aller Menschen, die auf dem Ziel schon liegen, durch die von diesem Rechner. Umziehen?';

export async function backupCommand(installation: Installation, args: Args): Promise<void> {
  if (flag(args, 'key')) return showKey(installation);
  const nightly = flag(args, 'auto');
  const file = await backup(installation, { silent: nightly, nightly });
  // A stopped server may have been replaced by another one, whose copies in the repository would then look older.
  if (nightly && isStack(installation.kind) && (await isStackStopped(installation))) return;
  // The backup before an update stays here, because the update would have to wait for its copy.
  await resticBackup(installation, file, nightly);
}

export async function exportCommand(installation: Installation, { pos }: Args): Promise<void> {
  const name = `norv-export-${new Date().toISOString().slice(0, 10)}.tar.gz`;
  // A script may pass an empty variable as the target. `backup` would take it for none, and write a backup without the
  // master key.
  const wished = pos[1] || name;
  const isFolder = statSync(wished, { throwIfNoEntry: false })?.isDirectory() === true;
  const target = isFolder ? join(wished, name) : wished;
  assertWritable(dirname(resolve(target)));
  if (existsSync(target) && !(await isConfirmed(`${target} gibt es schon. Ersetzen?`))) {
    return print('Nichts exportiert.');
  }
  await backup(installation, { target, withKey: true });
}

/** Asks on a terminal. Without one nobody can answer, and a script may write the same file every night. */
async function isConfirmed(question: string): Promise<boolean> {
  if (!process.stdin.isTTY || !process.stdout.isTTY) return true;
  const { askYesNo } = await import('../setup/dialog.ts');
  return askYesNo(question, false);
}

function assertWritable(folder: string): void {
  try {
    accessSync(folder, constants.W_OK);
  } catch {
    throw new CliError(
      `Kein Paket geschrieben: In ${folder} lässt sich nichts speichern. Der Ordner fehlt, oder der Datenträger ist schreibgeschützt.`,
    );
  }
}

/**
 * `restore` and `import` do the same. Only `import` can issue a code, and only `restore` asks first: a move imports over
 * a terminal, and must not wait there for an answer.
 */
export async function restoreCommand(installation: Installation, args: Args): Promise<void> {
  const [command, file] = args.pos;
  if (command === 'import' && flag(args, 'allow')) return allowImport(installation);
  if (!file) throw new CliError(`norvd ${command} <datei>`);
  if (command === 'restore' && existsSync(file) && !(await isConfirmed(ROLLS_BACK))) {
    return print('Nichts eingespielt.');
  }
  await restoreBackup(installation, file, { noStart: flag(args, 'no-start') });
}

export async function moveCommand(installation: Installation, args: Args): Promise<void> {
  const target = str(args, 'to') ?? args.pos[1];
  if (!target) throw new CliError('norvd move --to root@norv.example.org');
  if (!(await isConfirmed(REPLACES_TARGET))) return print('Nichts umgezogen.');
  await migrate(installation, target, str(args, 'port'));
}

/** Creates a code with which the desktop app may replace the data of this server once. */
function allowImport({ dataDir }: Installation): void {
  const { code, until } = createImportCode(dataDir);
  const time = shortTimeText(new Date(until));
  print(`Einmal-Code für den Datenimport: ${code}`);
  printText(
    gray(
      `Gültig bis ${time} (15 Minuten), genau einmal. In der Norvd-App eingeben: Einstellungen › Verbindung & Daten › Auf einen Server umziehen.`,
    ),
  );
}
