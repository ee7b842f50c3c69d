/**
 * Runs the real agent command lines where they can reach nothing of the person who runs the tests.
 *
 * The scripted model, the daemon and the command lines run as `nobody` in new network, PID and mount namespaces. Only
 * loopback is up, no variable is inherited, `HOME` is a fresh folder, and the machine's home and temporary folders are
 * covered. The test stays outside: it answers the model's requests over an IPC channel, and reaches the daemon through
 * a Unix socket. `sandbox-main.ts` is the process inside.
 */

import { spawn } from 'node:child_process';
import { once } from 'node:events';
import { chmodSync, chownSync, mkdtempSync, rmSync } from 'node:fs';
import { createConnection, createServer } from 'node:net';
import { homedir, tmpdir } from 'node:os';
import { dirname, join, relative } from 'node:path';
import { pipeline } from 'node:stream';
import { fileURLToPath } from 'node:url';
import { fields } from '@norv/shared/json';
import { onTestFailed, onTestFinished } from 'vitest';
import { AGENT_CLI_CACHE, agentClisInstalled, canRunAgentClis } from '../../tools/agent-clis.mjs';
import { type Caller, callerAt, testProcess } from '../daemon/start.ts';
import type { ModelRequest, ModelScript } from '../fakes/services/model.ts';
import { hasPrograms, met } from '../programs.ts';
import { type Call, connect } from './ipc.ts';
import type { SandboxHandlers } from './sandbox-main.ts';

const ROOT = fileURLToPath(new URL('../..', import.meta.url));
const NOBODY = 65534;

/** Runs as root in the new namespaces. `--pdeathsig` renews `--kill-child`, which the change of user would cancel. */
const ENTER = `
root=$1 clis=$2 home=$3 node=$4 real_home=$5 program=$6
ip link set lo up
mount -t tmpfs -o mode=755 none /mnt
mkdir /mnt/repo /mnt/home
share() { if [ -d "$1" ]; then mkdir "$2"; else touch "$2"; fi; mount --bind -o ro "$1" "$2"; }
for entry in "$root"/*; do share "$entry" "/mnt/repo/\${entry##*/}"; done
share "$clis" /mnt/clis
share "$node" /mnt/node
mount --bind "$home" /mnt/home
# Otherwise Codex waits five seconds at each end for names that nobody can resolve here.
echo 'options timeout:0' > /mnt/resolv.conf
mount --bind /mnt/resolv.conf /etc/resolv.conf
cd /mnt/repo
for folder in "$root" "$real_home" /root /home /run /tmp /var/tmp; do
  if [ -d "$folder" ]; then mount -t tmpfs none "$folder"; fi
done
unset OLDPWD
exec setpriv --reuid=${NOBODY} --regid=${NOBODY} --clear-groups --no-new-privs --pdeathsig=SIGKILL \\
  /mnt/node "$program"
`;

export interface Sandbox {
  /** The sandbox's home folder as the test sees it. Inside it is `/mnt/home`. */
  home: string;
  /** Every request that the model has received. */
  requests: ModelRequest[];
  /** Decides the model's replies. A test may replace it at any time. */
  script: ModelScript;
  call: Call<SandboxHandlers>;
  /** Starts a daemon whose agents answer through the real Claude command line. Its data folder is `~/.norv`. */
  startDaemon(env?: Record<string, string>): Promise<Caller & { url: string }>;
}

/** Like `hasPrograms`: prints why the tests are skipped, and throws with `CI=true`. */
export function hasSandbox(): boolean {
  const reason = 'the real agent command lines need root on x86-64 Linux, and `node tools/prepare.mjs test`';
  return met(canRunAgentClis() && agentClisInstalled(), reason) && hasPrograms('unshare', 'setpriv', 'ip');
}

/** Starts a sandbox, which ends with the current test, together with every process in it. */
export async function startSandbox(): Promise<Sandbox> {
  const home = mkdtempSync(join(tmpdir(), 'norv-sandbox-'));
  chownSync(home, NOBODY, NOBODY);
  const namespaces = ['--net', '--pid', '--mount', '--mount-proc', '--fork', '--kill-child'];
  const entry = testProcess('sandbox');
  chmodSync(dirname(entry), 0o755);
  const paths = [ROOT, AGENT_CLI_CACHE, home, process.execPath, homedir(), relative(ROOT, entry)];
  const child = spawn('unshare', [...namespaces, 'sh', '-ec', ENTER, 'sh', ...paths], {
    cwd: '/',
    env: { PATH: '/usr/sbin:/usr/bin:/sbin:/bin', HOME: '/mnt/home' },
    stdio: ['ignore', 'pipe', 'pipe', 'ipc'],
  });
  const closed = once(child, 'close');
  let log = '';
  for (const stream of [child.stdout, child.stderr]) {
    stream?.setEncoding('utf8').on('data', (text: string) => {
      log += text;
    });
  }
  onTestFailed(() => console.log(`The sandbox printed:\n${log}`));
  onTestFinished(async () => {
    child.kill('SIGKILL');
    await closed;
    rmSync(home, { recursive: true, force: true, maxRetries: 10 });
  });

  const ready = new Promise<void>((resolve, reject) => {
    child.once('message', () => resolve());
    child.once('close', () => reject(new Error(`The sandbox did not start:\n${log}`)));
  });
  const sandbox: Sandbox = {
    home,
    requests: [],
    script: () => ({ text: 'Gern.' }),
    call: connect<SandboxHandlers>(child, {
      reply: (request: ModelRequest) => {
        sandbox.requests.push(request);
        return sandbox.script(request);
      },
    }),
    startDaemon: (env = {}) => startDaemon(sandbox, env),
  };
  await ready;
  return sandbox;
}

/** The daemon gets the same port inside as its relay has outside, so that the `Host` header fits. */
async function startDaemon({ home, call }: Sandbox, env: Record<string, string>) {
  const { TEST_DAEMON } = process.env;
  if (!TEST_DAEMON) throw new Error('The daemon was not built for this test run');
  const relay = createServer((client) => {
    pipeline(client, createConnection(join(home, 'daemon.sock')), client, () => {});
  });
  await once(relay.listen(0, '127.0.0.1'), 'listening');
  onTestFinished(() => void relay.close());
  const port = Number(fields(relay.address()).port);
  await call('startDaemon', { entry: relative(ROOT, TEST_DAEMON), port, env });
  const url = `http://127.0.0.1:${port}`;
  return { url, ...callerAt(url) };
}
