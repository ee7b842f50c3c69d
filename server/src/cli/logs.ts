import { existsSync } from 'node:fs';
import { join } from 'node:path';
import { type Installation, isStack } from '#services/installation/record.ts';
import { CliError } from './output.ts';
import { compose, runInherited } from './programs.ts';

const LINES = '200';

interface LogOptions {
  /** Continues to show new lines. */
  follow: boolean;
  /** Shows the logs of all services of a stack, not only of the daemon. */
  all: boolean;
}

export async function logs(installation: Installation, { follow, all }: LogOptions): Promise<void> {
  const { kind, dataDir } = installation;
  const following = follow ? ['-f'] : [];
  if (isStack(kind)) {
    const service = all || kind === 'relay' ? [] : ['norvd'];
    return compose(installation, ['logs', '--tail', LINES, ...following, ...service]);
  }
  if (kind === 'local-linux') {
    return runInherited('journalctl', ['-u', 'norvd', '-n', LINES, '--no-pager', ...following]);
  }
  // The desktop app writes the first file when it starts the daemon itself.
  const names = kind === 'source' ? ['norvd-app.log', 'norvd.log'] : ['norvd.log'];
  const files = names.map((name) => join(dataDir, name));
  const file = files.find(existsSync);
  if (!file) throw new CliError(`Kein Log unter ${files.at(-1)}`);
  return runInherited('tail', ['-n', LINES, ...following, file]);
}
