/**
 * `norvd setup` creates an installation on this machine or changes the existing one. The machine and the options
 * determine which of the setups in this folder runs.
 *
 * Keep in mind:
 * - Each setup checks and asks first, then writes files, then makes the running services match them.
 * - An answer comes from an option, else from `norv.env`, else from the person; with `--yes` or without a terminal
 *   nobody is asked. So a repeated setup changes nothing, and a new setting needs the same order.
 * - Talk to the person only through `dialog.ts`, which prints plain lines where there is no terminal.
 * - Each setup first ends the services of the other kinds of installation (`other-services.ts`), because a daemon in a
 *   container does not see the lock of a daemon outside.
 */

import { thisMachine } from '#services/installation/machine.ts';
import { type Args, flag } from '../args.ts';
import { CliError } from '../output.ts';

export async function setupCommand(args: Args): Promise<void> {
  const yes = flag(args, 'yes') || !process.stdin.isTTY;
  const role = roleOf(args);
  if (role === 'node') {
    throw new CliError(
      'Als Knoten verbindest du dieses Gerät in der Norvd-App mit „Mit meinem Server verbinden“ oder mit norvd node connect <code>@<adresse>.',
    );
  }
  switch (thisMachine().platform) {
    case 'linux':
      if (flag(args, 'relay-only')) return (await import('./relay.ts')).relaySetup(args, yes);
      if (role === 'local') return (await import('./local-linux.ts')).linuxLocalSetup(args);
      return (await import('./server.ts')).serverSetup(args, yes);
    case 'darwin':
      return (await import('./mac.ts')).macSetup(args, yes, role);
    default:
      throw new CliError(
        'Unter Windows installiert install.ps1 die App und bei Bedarf WSL2 — norvd setup läuft dann in der WSL-Distribution „norv“.',
      );
  }
}

function roleOf(args: Args): 'server' | 'node' | 'local' | null {
  if (flag(args, 'server')) return 'server';
  if (args.opt.has('node')) return 'node';
  return flag(args, 'local') ? 'local' : null;
}
