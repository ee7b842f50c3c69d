/*
 * Puts Caddy with TLS in front of a daemon on this machine and starts Bridges that connect through
 * it. One certificate, made for the test, goes into Caddy's settings and, by an environment
 * variable, into each Bridge, so the system's own list of trusted certificates stays as it is. The
 * port is reserved first, because the domain in the settings contains it. Callers get the address
 * only once Caddy serves, and the processes, the port and the folder are given up when the test
 * finishes.
 */
import { type ChildProcess, execFileSync, spawn } from 'node:child_process';
import { once } from 'node:events';
import { mkdtempSync, rmSync, writeFileSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { createInterface } from 'node:readline';
import { expect, onTestFinished } from 'vitest';
import type { BridgeOptions } from '../../desktop/src/connection/bridge/index.ts';
import { caddyfile } from '../../server/src/cli/templates/caddy.ts';
import { DEPLOYMENT_PROGRAMS } from '../../tools/deployment-programs.mjs';
import { reservePort } from '../../tools/port.mjs';
import { isolatedEnv } from '../daemon/environment.ts';

/** The options turn off HTTP/3, because `reservePort` holds the UDP port of the same number. */
const OPTIONS = [
  'admin off',
  'auto_https disable_redirects',
  'skip_install_trust',
  'servers {',
  '\tprotocols h1 h2',
  '}',
].join('\n\t');

export interface Caddy {
  /** The server's address, with a certificate that only processes of this test trust. */
  address: string;
  /** Starts a Bridge that trusts it. */
  startBridge(options: Omit<BridgeOptions, 'port' | 'address'>): Promise<{
    origin: string;
    secret: string;
    process: ChildProcess;
  }>;
}

/** Starts the real Caddy in front of a daemon, with the settings of a hidden server. */
export async function startCaddy(daemonUrl: string, relayPort = 4): Promise<Caddy> {
  const home = mkdtempSync(join(tmpdir(), 'norv-caddy-'));
  const claim = await reservePort();
  const pem = join(home, 'localhost.pem');
  // The command is split at its spaces, so no argument may contain one. The key goes to `pem` and
  // the certificate to `pem.crt`.
  const command = `req -x509 -newkey ec -pkeyopt ec_paramgen_curve:P-256 -nodes -keyout ${pem} -out ${pem}.crt -subj /CN=localhost -addext subjectAltName=DNS:localhost`;
  execFileSync('openssl', command.split(' '), { stdio: 'pipe' });
  const domain = `localhost:${claim.port}`;
  const settings = caddyfile({
    domain,
    visibility: 'hidden',
    norvdHost: '127.0.0.1',
    port: Number(new URL(daemonUrl).port),
    relayPort,
    hooks: [],
    oauthOpen: false,
  })
    .replace('admin localhost:2019', OPTIONS)
    .replace(`${domain} {`, `${domain} {\n\tbind 127.0.0.1\n\ttls ${pem}.crt ${pem}`);
  writeFileSync(join(home, 'Caddyfile'), settings);
  const children: ChildProcess[] = [];
  // Every process is started here, so that the cleanup knows it. Values in `env` win over the
  // isolated environment.
  const start = (program: string, args: string[], env: Record<string, string> = {}) => {
    const child = spawn(program, args, {
      cwd: join(import.meta.dirname, '../..'),
      env: { ...isolatedEnv(home), ...env },
      stdio: ['ignore', 'pipe', 'pipe'],
    });
    children.push(child);
    return child;
  };
  // Register the cleanup before the first start, so that it also runs if Caddy never gets ready.
  onTestFinished(async () => {
    for (const child of children) {
      // A process that has ended sends no second `exit`, so waiting for it would never end.
      if (child.exitCode !== null || child.signalCode !== null) continue;
      child.kill('SIGKILL');
      // Wait for the end before the folder is removed, because the process may still use its
      // files.
      await once(child, 'exit');
    }
    claim.release();
    rmSync(home, { recursive: true, force: true, maxRetries: 10 });
  });
  const caddy = start(DEPLOYMENT_PROGRAMS.caddy, [
    'run',
    '--adapter',
    'caddyfile',
    '--config',
    join(home, 'Caddyfile'),
  ]);
  let log = '';
  // Read both streams, so that the message is found in either and no full pipe holds Caddy up.
  for (const stream of [caddy.stdout, caddy.stderr])
    stream?.on('data', (text) => {
      log += text;
    });
  await expect.poll(() => log).toContain('serving initial configuration');

  return {
    address: `https://${domain}`,
    async startBridge(options) {
      const bridge = start(
        process.execPath,
        ['--conditions=norv-source', '--import', 'tsx', 'test/fakes/processes/bridge-process.ts'],
        {
          NODE_EXTRA_CA_CERTS: `${pem}.crt`,
          TEST_BRIDGE: JSON.stringify({ ...options, port: 0, address: `https://${domain}` }),
        },
      );
      bridge.stderr?.pipe(process.stderr);
      if (!bridge.stdout) throw new Error('The Bridge has no output.');
      // The Bridge picks a free port because it is given 0, and reports its origin and secret as
      // JSON in its first line.
      const [line] = await once(createInterface(bridge.stdout), 'line');
      return { ...JSON.parse(line), process: bridge };
    },
  };
}
