/**
 * `norvd setup` creates an installation on this machine or changes the existing one. The machine and the options
 * determine which of the setups in this folder runs.
 */
import { thisMachine } from '#services/installation/machine.ts';
import { type Args, flag, str } from '../args.ts';
import { CliError } from '../output.ts';

export async function setupCommand(args: Args): Promise<void> {
  const yes = flag(args, 'yes') || !process.stdin.isTTY;
  const role = roleOf(args);
  if (role === 'node') {
    throw new CliError(
      'Knoten (Mac arbeitet für einen Server) kommt mit Phase I4. Bis dahin: Norv.app → „Mit meinem Server verbinden“.',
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
  if (str(args, 'node')) return 'node';
  return flag(args, 'local') ? 'local' : null;
}
