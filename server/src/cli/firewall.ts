/** Configures the firewall `ufw`. A failure of `ufw` is never an error of the command that uses these functions. */
import type { Visibility } from '#base/mode.ts';
import { run } from '#base/processes/run-program.ts';
import { commandExists } from './programs.ts';
import type { Route } from './setup/questions.ts';

const INSTALL_MS = 3 * 60_000;
export const CADDY_PORTS = ['80/tcp', '443/tcp', '443/udp'];

/** Closes every port that this server does not need. Returns a warning if the person has to do it. */
export async function closePorts(route: Route, visibility: Visibility, port: number): Promise<string | null> {
  if (!(await commandExists('ufw'))) {
    await run('apt-get', ['install', '-y', '-qq', 'ufw'], { timeout: INSTALL_MS });
  }
  if (!(await commandExists('ufw'))) {
    return 'ufw nicht verfügbar — Firewall bitte selbst einrichten (Hetzner Cloud Firewall).';
  }
  const open = [
    ...(await sshPorts()).map((ssh) => `${ssh}/tcp`),
    ...(route === 'domain' && visibility !== 'invisible' ? CADDY_PORTS : []),
    ...(route === 'local' ? [`${port}/tcp`] : []),
  ];
  const ufw = (...args: string[]) => run('ufw', args);
  await ufw('default', 'deny', 'incoming');
  await ufw('default', 'allow', 'outgoing');
  for (const rule of open) await ufw('allow', rule);
  if (route === 'tailscale') await ufw('allow', 'in', 'on', 'tailscale0');
  await ufw('--force', 'enable');
  await ufw(...containerRule(port));
  return null;
}

/** The ports of all SSH servers. They must stay open, or nobody could sign in to this machine any more. */
async function sshPorts(): Promise<string[]> {
  // Some versions of `sshd` print nothing without `-C` if their settings depend on the connection.
  const { out } = await run('sshd', ['-T', '-C', 'user=root,host=localhost,addr=127.0.0.1']);
  const configured = out.matchAll(/^(?:port |listenaddress .*:)(\d+)$/gim);
  return [...new Set(['22', ...[...configured].map(([, port = '']) => port)])];
}

/** Opens this port of the host for agents' containers, if the firewall is active. */
export async function allowContainers(port: number | string): Promise<void> {
  const { out } = await run('ufw', ['status'], { env: { ...process.env, LC_ALL: 'C' } });
  if (/^Status: active/m.test(out)) await run('ufw', containerRule(port));
}

export async function disallowContainers(port: number | string): Promise<void> {
  await run('ufw', ['delete', ...containerRule(port)]);
}

function containerRule(port: number | string): string[] {
  return ['allow', 'in', 'on', 'docker0', 'to', 'any', 'port', String(port), 'proto', 'tcp'];
}
