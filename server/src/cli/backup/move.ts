import { rmSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { errorText } from '@norv/shared/errors';
import { childEnv } from '#base/processes/child-env.ts';
import { run } from '#base/processes/run-program.ts';
import { parseUrl } from '#base/url.ts';
import type { Installation } from '#services/installation/record.ts';
import { catchInterruption } from '../interruption.ts';
import { CliError, ok, print, printText, warn } from '../output.ts';
import { runInherited } from '../programs.ts';
import { backup } from './write.ts';

const REMOTE_FILE = '/tmp/norv-umzug.tar.gz';
/** Matches `host` or `user@host`. Neither part may begin with a hyphen, or `ssh` would treat it as an option. */
const DESTINATION = /^(?:[A-Za-z0-9_.][\w.-]*@)?[A-Za-z0-9_.][\w.-]*$/;

/**
 * Exports all data, copies the package to another machine over SSH and imports it there. The data on this machine stay
 * unchanged.
 */
export async function migrate(installation: Installation, target: string, port?: string): Promise<void> {
  const destination = destinationOf(target);
  if (port !== undefined && !/^\d{1,5}$/.test(port)) throw new CliError(`Ungültiger Port „${port}“.`);
  print('Erzeuge Umzugspaket (Datenbank, Agenten, Projekte, Tresor mit Master-Key)…');
  const file = join(tmpdir(), `norv-umzug-${Date.now()}.tar.gz`);
  // Without this, Ctrl-C would leave packages with the master key behind.
  const interruption = catchInterruption();
  try {
    await backup(installation, { target: file, withKey: true, silent: true, mustBeImportable: true });
    await importOn(destination, port, file, interruption.signal);
  } finally {
    rmSync(file, { force: true });
    interruption.release();
  }
  ok(`Umzug fertig. Norvd läuft jetzt auf ${destination.split('@').at(-1)}.`);
  warn('Dieselben Agenten arbeiten jetzt auf beiden Rechnern, und Mails können zweimal hinausgehen.');
  printText(`  ${howToEnd(installation)}`, 2);
  // The settings stay here, and a server without a target never complains that no copy arrives.
  if (installation.env.NORV_BACKUP_TARGET) {
    warn(
      'Trag NORV_BACKUP_TARGET und NORV_BACKUP_PASSWORD auch auf dem neuen Rechner ein. Sonst kommt kein Backup mehr außer Haus an.',
    );
  }
}

/** How to end Norvd on this machine for good. Only a server stays stopped when the machine starts again. */
function howToEnd({ kind }: Installation): string {
  switch (kind) {
    case 'server':
    case 'relay':
      return 'Halte Norvd hier an: sudo norvd stop';
    case 'local-linux':
      return 'Entferne Norvd hier, die Daten bleiben liegen: sudo norvd uninstall --keep-data';
    case 'mac':
      return 'Entferne Norvd hier, die Daten bleiben liegen: norvd uninstall --keep-data';
    case 'source':
      return 'Beende Norvd hier mit Strg+C oder in der Norvd-App.';
  }
}

/** Copies the package to the other machine and imports it there. If that fails, it removes the package there. */
async function importOn(
  destination: string,
  port: string | undefined,
  file: string,
  signal: AbortSignal,
): Promise<void> {
  const env = childEnv();
  const login = [...portOption('-p', port), destination];
  // Many servers with a login for root have no sudo.
  const sudo = destination.startsWith('root@') ? '' : 'sudo ';
  // Remove the package, which contains the master key, even if norvd doesn't start.
  const command = `${sudo}norvd import ${REMOTE_FILE} --no-start && ${sudo}rm -f ${REMOTE_FILE} && ${sudo}norvd start`;
  try {
    print(`Kopiere nach ${destination}…`);
    const copy = [...portOption('-P', port), file, `${destination}:${REMOTE_FILE}`];
    await runInherited('scp', copy, { env, signal });
    print('Spiele auf dem Ziel ein…');
    await runInherited('ssh', ['-t', ...login, command], { env, signal }).catch((error: unknown) => {
      warn(`Falls Norvd auf dem Ziel jetzt angehalten ist: ssh -t ${login.join(' ')} ${sudo}norvd start`);
      throw new CliError(errorText(error).replace(command, '…'));
    });
  } catch (error) {
    const remove = [...login, `rm -f ${REMOTE_FILE}`];
    const options = ['-o', 'BatchMode=yes', '-o', 'ConnectTimeout=10'];
    const { code } = await run('ssh', [...options, ...remove], { env, timeout: 20_000 });
    if (code !== 0) {
      warn(`Falls das Paket mit dem Master-Key noch auf dem Ziel liegt, entfern es: ssh ${remove.join(' ')}`);
    }
    throw error;
  }
}

function destinationOf(target: string): string {
  const text = target.trim();
  const host = /^https?:\/\//i.test(text) ? parseUrl(text)?.hostname : undefined;
  const destination = host ? `root@${host}` : text.replace(/^ssh:\/\//, '');
  if (DESTINATION.test(destination)) return destination;
  throw new CliError(`Ziel „${text}“ verstehe ich nicht. Beispiel: root@norv.example.org`);
}

function portOption(option: string, port: string | undefined): string[] {
  return port === undefined ? [] : [option, port];
}
