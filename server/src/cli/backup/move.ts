import { rmSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { childEnv } from '#base/processes/child-env.ts';
import { parseUrl } from '#base/url.ts';
import type { Installation } from '#services/installation/record.ts';
import { catchInterruption } from '../interruption.ts';
import { CliError, gray, ok, print, printText } from '../output.ts';
import { runInherited } from '../programs.ts';
import { backup } from './write.ts';

const REMOTE_FILE = '/tmp/norv-umzug.tar.gz';
/** Removes the package, which contains the master key, as soon as its data are imported, even if norvd doesn't start. */
const REMOTE_COMMAND = `sudo norvd import ${REMOTE_FILE} --no-start && sudo rm -f ${REMOTE_FILE} && sudo norvd start`;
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
  const env = childEnv();
  // Without this, Ctrl-C during the copy would leave the package with the master key behind.
  const interruption = catchInterruption();
  try {
    await backup(installation, { target: file, withKey: true, silent: true, mustBeImportable: true });
    print(`Kopiere nach ${destination}…`);
    await runInherited('scp', [...portOption('-P', port), file, `${destination}:${REMOTE_FILE}`], {
      env,
      signal: interruption.signal,
    });
  } finally {
    rmSync(file, { force: true });
    interruption.release();
  }
  print('Spiele auf dem Ziel ein…');
  await runInherited('ssh', ['-t', ...portOption('-p', port), destination, REMOTE_COMMAND], { env });
  ok(`Umzug fertig. Norvd läuft jetzt auf ${destination.split('@').at(-1)}.`);
  printText(
    gray('Diese Installation bleibt unverändert. Anhalten mit norvd stop, wenn du sie nicht mehr brauchst.'),
  );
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
