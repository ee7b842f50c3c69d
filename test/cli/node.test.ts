import { spawn } from 'node:child_process';
import { once } from 'node:events';
import { existsSync, mkdirSync, writeFileSync } from 'node:fs';
import { join } from 'node:path';
import type { PairingCode } from '@norv/shared/records/pairing';
import { VERSION } from '@norv/shared/version';
import { beforeEach, describe, expect, test } from 'vitest';
import { DEPLOYMENT_PROGRAMS } from '../../tools/deployment-programs.mjs';
import { CLOSED_HOST, isolatedEnv } from '../daemon/environment.ts';
import { COMMAND_LINE_TOOL } from '../daemon/start.ts';
import { scratchFolder } from '../scratch-folder.ts';
import { type Box, canBox, hasDeploymentPrograms, openBox, until } from './box.ts';
import { startBoxRelay } from './relay.ts';

/**
 * The host must be the NORV_HOST that `beforeEach` writes to the settings.
 */
const DAEMON = 'http://172.17.0.1:4317';
const UNIT = '/etc/systemd/system/norvd-node.service';
/**
 * The same text is expected when the rule is added and, after `ufw delete`, when it is removed. If
 * the two differed, the rule would stay behind.
 */
const RULE = 'allow in on docker0 to any port 4318 proto tcp';

describe.runIf(canBox())('this machine as a node', () => {
  let box: Box;
  // A new box for each test, because pairing, visibility and services leave traces that the other
  // test must not see.
  beforeEach(async () => {
    box = await openBox();
    box.write('/opt/norv/norv.env', 'NORV_MODE=server\nNORV_HOST=172.17.0.1\nCOMPOSE_PROFILES=web\n');
    box.write(`${box.home}/Code/app/README.md`, 'x');
    await box.norvd(['node', 'roots', 'add', `${box.home}/Code`]);
  });

  // The token is read on every call, so it is the one the running daemon has written. `T` is only
  // a claim about the reply and is not checked. A status other than 200 throws with the path and
  // the body, so a failure names the request.
  async function ask<T>(method: string, path: string, body?: object): Promise<T> {
    const headers = { 'content-type': 'application/json', 'x-norv-cli': box.read('/var/lib/norv/cli.token') };
    const reply = await box.ask(`${DAEMON}${path}`, {
      method,
      headers,
      ...(body && { body: JSON.stringify(body) }),
    });
    if (reply.status !== 200) throw new Error(`${path}: ${reply.status} ${reply.body}`);
    return JSON.parse(reply.body);
  }

  /** Runs the node as its service would, until the server can list a released folder through it. */
  async function useNode(): Promise<void> {
    // Not awaited here, because the command runs until it gets a signal. Its result is collected
    // after the `kill` below.
    const running = box.norvd(['node', 'run']);
    const [device] = await until(async () => {
      const nodes = await ask<{ deviceId: string; name: string }[]>('GET', '/api/nodes');
      return nodes.length > 0 ? nodes : null;
    });
    expect(device?.name).toBe('Rechner');
    const list = { deviceId: device?.deviceId, path: `${box.home}/Code` };
    // `app` is the folder created in `beforeEach`. The server can only know it by asking the node,
    // so this proves the whole way there and back.
    expect(JSON.stringify(await ask('POST', '/api/projects/list-folder', list))).toContain('app');

    // The lock covers disconnecting too, so a pairing cannot be removed while a node is using it.
    for (const action of ['run', 'disconnect']) {
      expect((await box.norvd(['node', action])).err).toMatch(/^✗ Ein Knoten läuft schon für diesen Ordner/);
    }
    // The lock holds the number of the node's own process. The signal goes straight to it, as it
    // would from a service manager.
    const { pid } = JSON.parse(box.read(`${box.home}/.norv-node/node.lock`));
    await box.run(['kill', String(pid)]);
    const { code, out } = await running;
    expect([code, out]).toEqual([0, expect.stringContaining('[knoten] SIGTERM — beende\n')]);
    // The server notices the end of the connection a little later. Waiting keeps the old node out
    // of whatever the test does next.
    await until(async () => (await ask<unknown[]>('GET', '/api/nodes')).length === 0);
  }

  test('connects to an open server, and is gone after disconnecting', async () => {
    const daemon = await box.startDaemon({ NORV_COMPUTER: 'on', NORV_PAIRING_CONFIRM: 'off' });
    expect((await box.norvd(['node', 'run'])).err).toBe(
      '✗ Nicht gekoppelt: norvd node connect <Einladung>\n',
    );
    // People also see a folder on a disk that is unplugged at the moment, because it is still released.
    const onDisk = `${box.home}/Disk/customers`;
    await box.run(['mkdir', '-p', onDisk]);
    await box.norvd(['node', 'roots', 'add', onDisk]);
    await box.run(['mv', `${box.home}/Disk`, `${box.home}/unplugged`]);
    // Removing a folder that was never released changes nothing, but it prints the list, in which
    // the moved folder must still appear.
    const { out: roots } = await box.norvd(['node', 'roots', 'remove', '/elsewhere']);
    expect(roots).toBe(
      `· War nicht freigegeben: /elsewhere\nFreigegebene Ordner (der Server darf darin Projektordner prüfen und auflisten):\n  ${box.home}/Code\n  ${onDisk}\n`,
    );

    // An active firewall is what makes the command add a rule. The record is emptied next, so that
    // the list below holds only what connecting has called.
    box.answer([{ call: '^ufw status', out: 'Status: active\n' }]);
    box.calls();
    const { code } = await ask<PairingCode>('POST', '/api/devices/pairing-code', {});
    // Use a link with the full address. A code with a short address works without https only for loopback, and this
    // server listens elsewhere.
    const link = `norv://pair?secret=&directUrl=${encodeURIComponent(DAEMON)}`;
    expect((await box.norvd(['node', 'connect', link])).err).toBe('✗ Code fehlt.\n');
    expect((await box.norvd(['node', 'connect', 'ABC@127.0.0.1'])).err).toBe('✗ Der Code ist zu kurz.\n');
    // The code is valid, but nothing answers at this address, as the daemon listens on 172.17.0.1.
    // The error must therefore be about reaching the server.
    expect((await box.norvd(['node', 'connect', `${code}@127.0.0.1:4317`])).err).toContain(
      'antwortet weder direkt',
    );
    const { secret } = await ask<PairingCode>('POST', '/api/devices/pairing-code', {});
    const connected = await box.norvd([
      'node',
      'connect',
      link.replace('secret=', `secret=${secret}`),
      '--name',
      'Rechner',
    ]);
    expect(connected.out).toContain(
      `✓ Als Knoten „Rechner“ mit ${DAEMON} gekoppelt\n✓ Knoten-Dienst läuft (systemd)\n`,
    );
    // The file holds the credentials of this node, so only its owner may read it.
    expect((await box.run(['stat', '-c', '%a', `${box.home}/.norv-node/node.json`])).out).toBe('600\n');
    // The order counts: systemd has to reload its units before it can enable and start the new
    // one, and the check whether it is active comes last. Docker calls are left out.
    expect(box.calls().filter((call) => !call.startsWith('docker'))).toEqual([
      'ufw status',
      `ufw ${RULE}`,
      'systemctl daemon-reload',
      'systemctl enable norvd-node',
      'systemctl restart norvd-node',
      'systemctl is-active norvd-node',
    ]);
    expect(box.read(UNIT)).toContain(`Environment=NORV_NODE_DIR=${box.home}/.norv-node\n`);
    expect((await box.norvd(['node'])).out).toContain(`✓ Knoten Rechner → ${DAEMON} (direkt)\n`);

    // The preloaded module makes the command take the macOS path, with launchd in place of
    // systemd. The separate folder keeps the first pairing untouched, and the space in its name
    // must survive into the service file.
    const env = {
      NODE_OPTIONS: `--import ${join(import.meta.dirname, '../fakes/macos.mjs')}`,
      NORV_NODE_DIR: `${box.home}/eigener Knoten`,
    };
    box.calls();
    box.answer([{ call: '^launchctl print', code: 113 }]);
    const again = await ask<PairingCode>('POST', '/api/devices/pairing-code', {});
    const onMac = await box.norvd(['node', 'connect', link.replace('secret=', `secret=${again.secret}`)], {
      env,
    });
    expect(onMac.out).toContain('✓ Knoten-Dienst läuft (launchd, auch wenn das Fenster zu ist)\n');
    const agent = `${box.home}/Library/LaunchAgents/io.ostrel.norvd-node.plist`;
    expect(box.read(agent)).toContain(`<string>${env.NORV_NODE_DIR}</string>`);
    // The prefix selects `bootout` and `bootstrap` and skips other calls such as `print`. An older
    // agent is removed before the new one is loaded. The 0 is root's user number.
    expect(box.calls().filter((call) => call.startsWith('launchctl b'))).toEqual([
      'launchctl bootout gui/0/io.ostrel.norvd-node',
      `launchctl bootstrap gui/0 ${agent}`,
    ]);
    const devices = await ask<{ id: string; revoked: string | null }[]>('GET', '/api/devices');
    const { deviceId } = JSON.parse(box.read(`${env.NORV_NODE_DIR}/node.json`));
    expect(devices.map(({ id }) => id)).toContain(deviceId);
    // The server ends the pairing on its own. The node must then report that, and disconnecting
    // must still remove the local service.
    await ask('DELETE', `/api/devices/${deviceId}`);
    expect((await box.norvd(['node'], { env })).out).toContain('hat die Kopplung beendet. Neu verbinden:');
    await box.norvd(['node', 'disconnect'], { env });
    expect(box.exists(agent)).toBe(false);

    expect((await box.norvd(['node', 'disconnect'], { asUser: true })).err).toBe('✗ Mit sudo ausführen.\n');
    // The refused call has deleted nothing, and neither did disconnecting the other folder.
    // `useNode` needs this pairing next.
    expect(box.exists(`${box.home}/.norv-node/node.json`)).toBe(true);
    await useNode();
    const active = async () =>
      (await ask<{ revoked: string | null }[]>('GET', '/api/devices')).filter((d) => !d.revoked);
    // The server knows a machine that is paired again by its key.
    const third = await ask<PairingCode>('POST', '/api/devices/pairing-code', {});
    await box.norvd(['node', 'connect', link.replace('secret=', `secret=${third.secret}`)]);
    // Still one active device after pairing a second time, so the existing entry was used again.
    expect(await active()).toHaveLength(1);
    const left = await box.norvd(['node', 'disconnect']);
    expect(left.out).toContain('✓ Knoten getrennt.');
    expect(left.out).toContain('Die Dateien vom Server sind auf diesem Rechner gelöscht.');
    expect(left.out).toContain('Gesprächsverläufe der Agenten liegen noch in Docker');
    expect(await active()).toEqual([]);
    expect(box.exists(`${box.home}/.norv-node/mirror`)).toBe(false);
    // Disconnecting undoes both steps from connecting, the service and the firewall rule. Other
    // calls may stand between them.
    expect(box.calls()).toEqual(
      expect.arrayContaining(['systemctl disable --now norvd-node', `ufw delete ${RULE}`]),
    );
    expect([box.exists(UNIT), box.exists(`${box.home}/.norv-node/node.json`)]).toEqual([false, false]);
    await daemon.stop();
  });

  test.runIf(hasDeploymentPrograms())(
    'connects to a hidden server through its relay and its file endpoint',
    async () => {
      // The relay picks its port first, since the settings need it before the visibility is
      // changed. Caddy follows after that command, because it reads its configuration from
      // /opt/norv/Caddyfile when it starts.
      const relay = await startBoxRelay(box);
      const port = new URL(relay.url).port;
      const settings = box.read('/opt/norv/norv.env');
      box.write('/opt/norv/norv.env', `${settings}NORV_RELAY_PORT=${port}\n`);
      await box.norvd(['visibility', 'hidden']);
      box.start([DEPLOYMENT_PROGRAMS.caddy, 'run', '--config', '/opt/norv/Caddyfile']);
      // The daemon reaches the relay directly, while the public address leads through Caddy on
      // port 80.
      const daemon = await box.startDaemon({
        ...{ NORV_COMPUTER: 'on', NORV_PAIRING_CONFIRM: 'off', NORV_NOSTR: 'on' },
        ...{ NORV_RELAY_URL: relay.url, NORV_RELAY_PUBLIC: 'ws://127.0.0.1/relay' },
      });
      // Early links can lack `pub=`, so a new code is requested until one has it. Each attempt
      // creates a code, and only the last link is used.
      const invitation = await until(async () => {
        const { link } = await ask<PairingCode>('POST', '/api/devices/pairing-code', {});
        return link.includes('pub=') ? link : null;
      });
      const { out, err } = await box.norvd(['node', 'connect', invitation, '--name', 'Rechner']);
      expect([err, out]).toEqual([
        '',
        expect.stringContaining('✓ Als Knoten „Rechner“ mit http://127.0.0.1 gekoppelt\n'),
      ]);
      expect((await box.norvd(['node', 'status'])).out).toContain('(verborgen, über /file)');
      await useNode();
      await daemon.stop();
      relay.stop();
    },
  );
});

test('a node of the desktop app uses the image of its version, and ends when the app is killed', async () => {
  const home = scratchFolder('norv-node-');
  // A Norvd that ran on this Mac before its data were moved to a server has left its settings.
  const former = join(home, 'Library/Application Support/Norv/norvd');
  mkdirSync(former, { recursive: true });
  // The old settings name version 0.38.0. The expected image keeps the repository
  // `x/norv-computer` but carries the current version, so the stale tag must not win.
  writeFileSync(join(former, 'norv.env'), 'NORV_COMPUTER_IMAGE=x/norv-computer:0.38.0\n');
  // The pairing comes from the environment, so no connect step is needed. The node has to start
  // and print its line although no server answers at this address.
  const pairing = { address: `http://${CLOSED_HOST}`, route: 'direct', token: 'x', name: 'Mac' };
  const env = { ...isolatedEnv(home), NORV_NODE_DIR: home, NORV_NODE_CONFIG: JSON.stringify(pairing) };
  // `&` and `wait` keep the shell alive as the parent of the node. Without them the shell could be
  // replaced by the node, and the signal would hit the node itself.
  const app = spawn('sh', ['-c', `'${process.execPath}' '${COMMAND_LINE_TOOL}' node run & wait`], { env });
  let output = '';
  app.stdout.on('data', (text) => {
    output += text;
  });
  await expect.poll(() => output).toMatch(/\[knoten\] Mac → .*\n/);
  expect(output).toContain(` · Image x/norv-computer:${VERSION}\n`);
  // SIGKILL cannot be caught or passed on, so the node has to notice by itself that its parent is
  // gone.
  app.kill('SIGKILL');
  // The output closes only once the node has ended too.
  await once(app, 'close');
  expect(output).toContain('[knoten] Die Norvd-App läuft nicht mehr — beende\n');
  // The node ends in an orderly way and removes its lock, so the next start does not find the
  // folder taken.
  expect(existsSync(join(home, 'node.lock'))).toBe(false);
});
