/**
 * A fresh Debian machine with its own systemd, without Node and without a network. Its changes are discarded after
 * the test file. Its `docker` command does nothing.
 */
import { execFile, execFileSync, spawn } from 'node:child_process';
import { once } from 'node:events';
import { join } from 'node:path';
import { afterAll } from 'vitest';
import { FRESH_MACHINE, hasFreshMachine } from '../../tools/fresh-machine.mjs';
import { hasPrograms } from '../programs.ts';
import { canBox, type Result, until } from './box.ts';

export const RELEASES = 'http://127.0.0.1:8099';

/** Serves a folder on the machine's loopback. */
const SERVER = `
  const { createReadStream, existsSync } = require('node:fs');
  require('node:http').createServer((request, response) => {
    const file = process.argv[1] + request.url;
    if (existsSync(file)) createReadStream(file).pipe(response);
    else response.writeHead(404).end();
  }).listen(8099, '127.0.0.1', () => console.log('ready'));
`;

const env = { ...process.env, CONTAINERS_CONF: join(import.meta.dirname, '../containers/containers.conf') };

export interface Machine {
  /** Runs a line of shell as root. */
  sh(command: string): Promise<Result>;
  /** Shuts the machine down and boots it again with the same files. */
  reboot(): Promise<void>;
}

export function canBoot(): boolean {
  return canBox() && hasPrograms('podman', '/usr/sbin/runc', 'mmdebstrap') && hasFreshMachine();
}

const open = new Set<() => void>();

afterAll(() => {
  for (const close of open) close();
});

/** Boots the machine, on which `folder` is served under `RELEASES`. */
export async function bootMachine(folder: string): Promise<Machine> {
  const podman = (...args: string[]) => execFileSync('podman', args, { env, encoding: 'utf8' }).trim();
  const options = ['--systemd=always', '--network', 'none', '--rootfs', `${FRESH_MACHINE}:O`];
  const id = podman('run', '-d', ...options, '/sbin/init');
  let server: ReturnType<typeof spawn> | undefined;
  open.add(() => {
    server?.kill();
    podman('rm', '-f', '-t', '0', id);
  });

  const sh: Machine['sh'] = (command) =>
    new Promise((resolve) => {
      execFile('podman', ['exec', id, 'sh', '-c', command], { env }, (error, out, err) => {
        resolve({ code: error ? Number(error.code) : 0, out, err });
      });
    });
  const settle = async () => {
    await until(async () => (await sh('systemctl is-system-running')).out.trim() === 'running');
    server?.kill();
    const pid = podman('inspect', '--format', '{{.State.Pid}}', id);
    server = spawn('nsenter', ['-t', pid, '--net', process.execPath, '-e', SERVER, folder]);
    if (server.stdout) await once(server.stdout, 'data');
  };
  await settle();
  await sh('printf "#!/bin/sh\\n" > /usr/bin/docker && chmod +x /usr/bin/docker');
  return {
    sh,
    async reboot() {
      podman('restart', '-t', '20', id);
      await settle();
    },
  };
}
