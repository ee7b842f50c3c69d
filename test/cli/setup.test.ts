import type { ChildProcess } from 'node:child_process';
import { once } from 'node:events';
import { join } from 'node:path';
import { newSecretKey, pubkeyOf } from '@norv/nostr/keys';
import { beforeEach, describe, expect, test } from 'vitest';
import { hasPrograms } from '../programs.ts';
import { type Box, canBox, openBox, until } from './box.ts';

const ENV = '/opt/norv/norv.env';
const DOMAIN = 'norv.example.org';
const ADDRESS = '198.51.100.7';
const DAEMON = 'http://172.17.0.1:4317';

/** A DNS server that answers every query with one address. */
const DNS = `
  const socket = require('node:dgram').createSocket('udp4');
  const record = Buffer.from([0xc0, 12, 0, 1, 0, 1, 0, 0, 0, 0, 0, 4, ${ADDRESS.replaceAll('.', ',')}]);
  socket.on('message', (question, sender) => {
    const head = Buffer.from([question[0], question[1], 0x81, 0x80, 0, 1, 0, 1, 0, 0, 0, 0]);
    const name = question.subarray(12, question.indexOf(0, 12) + 5);
    socket.send(Buffer.concat([head, name, record]), sender.port, sender.address);
  });
  socket.bind(53, '127.0.0.1', () => console.log('ready'));
`;

/** Plays a Caddy that closes each connection. A setup would wait 5 s for one that refuses them. */
const CLOSED_SITE = `
  const site = require('node:net').createServer((connection) => connection.destroy());
  site.listen(443, '${ADDRESS}', () => console.log('ready'));
  process.stdin.resume().on('end', () => process.exit());
`;

/**
 * Plays a restarted Caddy. It accepts connections only half a second after the setup's last call of Docker, and refuses
 * the first one because the certificate is not ready yet.
 */
const CADDY = `
  const { existsSync, readFileSync } = require('node:fs');
  const { createSecureContext } = require('node:tls');
  const [cert, key] = process.argv.slice(1, 3).map((file) => readFileSync(file));
  let visits = 0;
  const SNICallback = (name, answer) => {
    const isReady = name === '${DOMAIN}' && ++visits > 1;
    answer(null, createSecureContext(isReady ? { cert, key } : {}));
  };
  const site = require('node:https').createServer({ SNICallback }, (request, response) => {
    response.writeHead(404).end();
  });
  const look = setInterval(() => {
    if (!existsSync(process.argv[3])) return;
    clearInterval(look);
    setTimeout(() => site.listen(443, '${ADDRESS}'), 500);
  }, 50);
  console.log('ready');
`;

/** Stands in for the daemon's container, which Compose starts, restarts and removes. */
const docker = ({ home, tool }: Box) => `#!/bin/sh
is_running() { grep -q '^State:.[^Z]' /proc/$(cat ${home}/daemon.pid)/status; }
start() {
  NORV_RUNTIME=mock NORV_COMPUTER=off NORV_NOSTR=off NORV_PUSH=off setsid ${process.execPath} ${tool} run \\
    >>${home}/daemon.log 2>&1 </dev/null &
  echo $! >${home}/daemon.pid
}
stop() {
  kill $(cat ${home}/daemon.pid)
  while is_running; do sleep 0.1; done
}
case "$*" in
  *" up -d "*) is_running || start ;;
  *" restart norvd") stop; start ;;
  *" down "*) stop ;;
  *" ollama pull "*) touch ${home}/last-call ;;
esac 2>/dev/null
exec ${home}/bin/docker.log "$@"
`;

const NETWORK = `
  ip link add wan type veth peer name gate
  ip address add ${ADDRESS}/24 dev wan
  ip link set wan up
  ip link set gate up
`;

describe.runIf(canBox())('norvd setup', () => {
  let box: Box;
  let closedSite: ChildProcess;

  beforeEach(async () => {
    box = await openBox();
    await box.run(['mv', `${box.home}/bin/docker`, `${box.home}/bin/docker.log`]);
    box.write(`${box.home}/bin/docker`, docker(box), 0o755);
    box.write('/etc/resolv.conf', 'nameserver 127.0.0.1\n');
    expect(await box.run(['sh', '-ec', NETWORK])).toMatchObject({ code: 0 });
    const dns = box.start([process.execPath, '-e', DNS]);
    closedSite = box.start([process.execPath, '-e', CLOSED_SITE]);
    const isReady = ({ stdout }: ChildProcess) => new Promise((resolve) => stdout?.once('data', resolve));
    await Promise.all([dns, closedSite].map(isReady));
  });

  // The box shares `/tmp` with this machine, where other tests have folders of the same name.
  const setup = (...args: string[]) => box.norvd(['setup', ...args], { env: { TMPDIR: box.home } });
  const settings = () => box.read(ENV).split('\n');
  const pair = async (code: string) => {
    const body = JSON.stringify({
      code,
      deviceName: 'Handy',
      platform: 'ios',
      pubkey: pubkeyOf(newSecretKey()),
    });
    const headers = { 'content-type': 'application/json' };
    return (await box.ask(`${DAEMON}/api/devices/pair`, { method: 'POST', headers, body })).status;
  };

  test('makes a server whose code pairs a device, and changes nothing the second time', async () => {
    box.answer([{ call: '^sshd', out: 'port 2222\nlistenaddress 0.0.0.0:2200\n' }]);
    const first = await setup('--yes', '--domain', DOMAIN);
    expect(first).toMatchObject({ code: 0, err: '' });
    expect(await pair(/Code: +(\S+)/.exec(first.out)?.[1] ?? '')).toBe(200);
    const calls = box.calls();
    // The database of an earlier installation is removed, because it has another password.
    expect(calls).toContain('docker.log volume rm norv_relay-db');
    const opened = calls.slice(0, calls.indexOf('ufw --force enable'));
    expect(opened).toEqual(
      expect.arrayContaining(['ufw allow 22/tcp', 'ufw allow 2222/tcp', 'ufw allow 2200/tcp']),
    );
    // The setup writes the relay's allow list. Without one, the relay would admit everybody until the daemon has
    // written it.
    expect(box.read('/var/lib/norv/relay/settings.yaml')).toMatch(/whitelist:\n +- [0-9a-f]{64}\n/);

    // After some years, the data fill most of the disk.
    await box.run(['mount', '-o', 'remount,size=10g', box.home]);
    const before = box.read(ENV);
    expect(await setup()).toMatchObject({ code: 0 });
    expect(box.read(ENV)).toBe(before);
    expect(box.calls()).not.toContain('docker.log volume rm norv_relay-db');
    expect((await box.run(['stat', '-c', '%a', ENV])).out).toBe('600\n');

    // Both services restart: the daemon reads the new setup code, and Caddy its new configuration.
    await setup('--visibility', 'open', '--setup-code', 'K7QM-2XWD-9RTA', '--domain', `neu.${DOMAIN}`);
    expect(box.read('/opt/norv/Caddyfile')).toContain(`\nneu.${DOMAIN} {\n`);
    expect(settings()).toContain(`NORV_WEBHOOK_BASE_URL=https://neu.${DOMAIN}`);
    const stack = box.calls().flatMap((call) => / (restart \w+)$/.exec(call)?.[1] ?? []);
    expect(stack).toEqual(['restart caddy', 'restart norvd']);
    expect((await setup('--setup-code', 'kurz')).err).toBe('✗ --setup-code braucht mindestens 12 Zeichen.\n');
  });

  test.runIf(hasPrograms('openssl'))(
    'waits for Caddy and its certificate before checking from outside',
    async () => {
      const [cert, key] = [`${box.home}/cert.pem`, `${box.home}/key.pem`];
      const newKey = ['-newkey', 'ec', '-pkeyopt', 'ec_paramgen_curve:prime256v1', '-nodes', '-keyout', key];
      const self = ['-x509', '-subj', '/CN=x', '-addext', `subjectAltName=DNS:${DOMAIN}`, '-out', cert];
      await box.run(['openssl', 'req', ...newKey, ...self]);
      closedSite.stdin?.end();
      await once(closedSite, 'close');
      const caddy = box.start([process.execPath, '-e', CADDY, cert, key, `${box.home}/last-call`]);
      await new Promise((resolve) => caddy.stdout?.once('data', resolve));
      const env = { NODE_EXTRA_CA_CERTS: cert };
      const { out } = await box.norvd(['setup', '--yes', '--domain', DOMAIN], { env });
      expect(out).toContain('✓ HTTPS-Zertifikat ist da\n✓ Von außen geprüft: nur /relay antwortet\n');
    },
  );

  test("replaces a domain's web server by Tailscale, and reveals neither key nor token", async () => {
    const [key, token] = ['tskey-auth-secret', `sk-ant-oat01-${'x'.repeat(30)}`];
    await setup('--yes', '--domain', DOMAIN);
    box.answer([{ call: '^tailscale up', code: 1, err: `invalid key: ${key}\n` }]);
    const refused = await setup('--tailscale-key', key, '--claude-token', token);
    expect([refused.code, refused.err]).toEqual([
      1,
      '✗ Tailscale-Anmeldung fehlgeschlagen: invalid key: …\n',
    ]);
    expect(box.calls().join('\n')).not.toContain(key);

    const status = { BackendState: 'Running', Self: { DNSName: 'norv.tail.ts.net.' } };
    box.answer([{ call: '^tailscale status', out: JSON.stringify(status) }]);
    const { out, err } = await setup('--tailscale-key', key, '--claude-token', token);
    expect(out).toContain('✓ Tailscale verbunden');
    expect(out + err).not.toMatch(/tskey|xxxx/);
    // The search also has to find the file that has the settings.
    const search = `grep -rlE '^NORV_TAILSCALE=on|${key}|${token}' ${box.changed}; ls -d ${box.home}/norv-setup-*`;
    expect((await box.run(['sh', '-c', search])).out).toMatch(/^\S+\/norv\/norv\.env\n$/);

    box.calls();
    await setup();
    expect(settings()).toEqual(
      expect.arrayContaining([
        'COMPOSE_PROFILES=memory',
        `NORV_DOMAIN=${DOMAIN}`,
        'NORV_RELAY_PUBLIC=wss://norv.tail.ts.net/relay',
        'NORV_TAILSCALE=on',
      ]),
    );
    expect(box.calls().join('\n')).toMatch(/ rm -sf caddy\n/);
    // Sign-ins of apps and webhooks would otherwise still lead to the domain, where nothing answers any more.
    expect(settings().join('\n')).not.toContain(`https://${DOMAIN}`);
  });

  test('leaves no Tailscale key behind when it is interrupted', async () => {
    const program = `${box.home}/bin/tailscale`;
    await box.run(['rm', program]);
    box.write(program, '#!/bin/sh\n[ "$1" = up ] || exit 0\nkill $PPID\nexec sleep 20\n', 0o755);
    const { code, err } = await setup('--yes', '--tailscale-key', 'tskey-auth-secret');
    expect([code, err]).toEqual([1, '✗ Tailscale-Anmeldung abgebrochen.\n']);
    expect((await box.run(['sh', '-c', `ls -d ${box.home}/norv-setup-*`])).out).toBe('');
  });

  test('never leaves a server and a local installation running beside each other', async () => {
    await setup('--yes', '--domain', DOMAIN);
    box.calls();
    const unit = '/etc/systemd/system/norvd.service';
    box.answer([{ call: '^ufw status', out: 'Status: active\n' }]);
    const local = setup('--local');
    await until(() => box.exists(unit));
    // Start the daemon, as the systemd unit would.
    await box.startDaemon();
    expect(await local).toMatchObject({ code: 0, err: '' });
    // Claude's command line installs itself into this folder.
    expect(box.read(unit)).toMatch(/^Environment=PATH=.*:\/bin:.*\/.local\/bin$/m);
    const calls = box.calls();
    const order = [/ down /, /^systemctl disable --now norv-backup.timer/, /^systemctl restart norvd$/];
    const places = order.map((pattern) => calls.findIndex((call) => pattern.test(call)));
    expect(places).toEqual([...places].sort((a, b) => a - b));
    expect(places).not.toContain(-1);
    expect(calls).toContain('ufw allow in on docker0 to any port 4317 proto tcp');
    const kept = (await box.run(['sh', '-c', 'stat -c "%a %n" /opt/norv/norv.env.bak-*'])).out;
    expect(kept).toMatch(/^600 /);
  });

  test('takes over the data of a local installation, and says when Norvd no longer runs', async () => {
    const dataDir = '/var/lib/eigene-daten';
    const key = Buffer.alloc(32, 7).toString('base64');
    const own = `NORV_PORT=4400\nNORV_SECRETS_MASTER_KEY=${key}\nNORV_BACKUP_TARGET=/mnt\n`;
    box.write(ENV, 'NORV_MODE=local\nNORV_SECRETS_MASTER_KEY_FILE=/mnt/fehlt\n');
    expect((await setup('--yes', '--domain', DOMAIN)).err).toBe(
      '✗ Der Master-Key in /mnt/fehlt ist nicht lesbar. Es wurde nichts geändert.\n',
    );
    box.write(ENV, `NORV_MODE=local\nNORV_NOSTR=off\nNORV_DATA_DIR=${dataDir}\n${own}`);
    box.write('/etc/systemd/system/norvd.service', '');
    const before = box.read(ENV);
    const local = await box.startDaemon();
    const ask = async (host: string, method: string, path: string, body = {}, headers = {}) => {
      const own = { 'content-type': 'application/json', 'x-norv-cli': box.read(`${dataDir}/cli.token`) };
      const options = { method, headers: { ...own, ...headers }, body: JSON.stringify(body) };
      return box.ask(`http://${host}:4400/api/${path}`, options);
    };
    await ask('127.0.0.1', 'PUT', 'harness/codex/api-key', { key: 'sk-GUTERSCHLUESSEL0123456789' });
    await ask('127.0.0.1', 'POST', 'agents', { name: 'Ada', role: 'Rechnet' });
    const { code } = JSON.parse((await ask('127.0.0.1', 'POST', 'devices/pairing-code')).body);
    const phone = { code, deviceName: 'Handy', platform: 'ios' };
    const { token } = JSON.parse((await ask('127.0.0.1', 'POST', 'devices/pair', phone)).body);
    await local.stop();
    expect((await setup('--yes', '--domain', DOMAIN, '--setup-code', 'geheim')).err).toContain('12 Zeichen');
    expect((await setup('--yes', '--domain', 'name@example.org')).err).toBe(
      `✗ „name@example.org“ ist keine Domain. Beispiel: --domain ${DOMAIN}\n`,
    );
    expect([box.read(ENV), box.exists('/etc/systemd/system/norvd.service')]).toEqual([before, true]);

    box.answer([{ call: ' pull --quiet$', code: 1 }]);
    const failed = await setup('--yes', '--domain', `https://${DOMAIN.toUpperCase()}/`);
    expect(failed.out).toContain(`· Übernimmt die Daten in ${dataDir}\n`);
    expect(failed.err).toContain('. Norvd läuft jetzt nicht. Noch einmal versuchen: sudo norvd setup\n');
    box.answer([]);
    expect(await setup()).toMatchObject({ code: 0, err: '' });
    expect(settings()).toEqual(expect.arrayContaining(own.trim().split('\n')));
    expect(settings()).toEqual(
      expect.arrayContaining([`NORV_DATA_DIR=${dataDir}`, `NORV_DOMAIN=${DOMAIN}`, 'NORV_MODE=server']),
    );
    expect(box.read(ENV)).not.toContain('NORV_NOSTR');
    const outside = { authorization: `Bearer ${token}`, 'x-forwarded-for': '203.0.113.7' };
    const state = await box.ask('http://172.17.0.1:4400/api/state', { headers: outside });
    expect([state.status, state.body]).toEqual([200, expect.stringContaining('"Ada"')]);
    expect((await box.norvd(['doctor'])).out).toContain('✓ D501  Master-Key aus der Umgebung\n');
  });

  test('prints the command that connects a main server to the relay, and keeps the same key when repeated', async () => {
    const norvdPub = pubkeyOf(newSecretKey());
    const line = async () => {
      const { out } = await setup('--relay-only', '--norvd-pub', norvdPub, '--domain', DOMAIN);
      return / {2}sudo norvd (visibility .*)/.exec(out)?.[1] ?? '';
    };
    const printed = await line();
    expect(await line()).toBe(printed);
    expect(box.read('/var/lib/norv/relay/settings.yaml')).toContain(`relay_url: wss://${DOMAIN}/relay\n`);
    expect(await setup('--relay-only', '--norvd-pub', norvdPub.toUpperCase())).toMatchObject({ code: 1 });

    const main = await openBox();
    main.write(ENV, 'NORV_MODE=server\nCOMPOSE_PROFILES=web\n');
    expect(await main.norvd(printed.split(' '))).toMatchObject({ code: 0, err: '' });
    expect(main.read(ENV)).toContain(`NORV_RELAY_URL=wss://${DOMAIN}/relay\n`);
  });

  test('sets up a Mac with the daemon or only the command line tool, and can be repeated', async () => {
    const env = { NODE_OPTIONS: `--import ${join(import.meta.dirname, '../fakes/macos.mjs')}` };
    const mac = (...args: string[]) => box.norvd(['setup', '--yes', ...args], { env });
    const base = `${box.home}/Library/Application Support/Norv/norvd`;
    box.answer([{ call: '^sw_vers', out: '13.6\n' }]);
    expect((await mac()).err).toBe('✗ macOS 13.6 — Norvd braucht macOS 14 oder neuer.\n');
    expect(box.exists(base)).toBe(false);

    box.answer([
      { call: '^sw_vers', out: '14.0\n' },
      { call: '^launchctl print', code: 113 },
    ]);
    expect((await mac('--server-url', 'x')).out).toContain('Norvd-App → „Mit meinem Server verbinden“');
    expect(box.read(`${base}/norv.env`)).toContain('NORV_ROLE=client\n');

    // Start the daemon, as the launch agent would.
    await box.startDaemon({ NORV_DATA_DIR: `${box.home}/.norv` });
    await mac();
    const second = await mac();
    expect([second.err, second.out]).toEqual(['', expect.stringContaining('norvd läuft als Dienst')]);
    const loads = box.calls().filter((call) => /^launchctl (bootout|bootstrap)/.test(call));
    expect(loads.map((call) => call.split(' ')[1])).toEqual(['bootout', 'bootstrap', 'bootout', 'bootstrap']);
    expect(box.read(`${box.home}/Library/LaunchAgents/io.ostrel.norvd.plist`)).toContain(
      `${base}/package/bin/norvd`,
    );
  });

  test('refuses before it writes anything when an answer is missing', async () => {
    expect((await setup('--yes')).err).toContain('✗ Ohne Rückfragen braucht es --domain');
    expect((await setup('--node', '--yes', '--domain', DOMAIN)).err).toContain('norvd node connect');
    expect((await setup('--yes', '--domain', DOMAIN, '--visibility', 'invisible')).err).toContain(
      '--relay wss://',
    );
    expect((await setup('--yes', '--relay-only')).err).toContain('--norvd-pub <64 Hex-Zeichen>');
    await box.run(['mount', '-o', 'remount,size=10g', box.home]);
    expect((await setup('--yes', '--domain', DOMAIN)).err).toMatch(
      / GB frei, Norvd braucht mindestens 20 GB/,
    );
    expect(box.exists(ENV)).toBe(false);
  });
});
