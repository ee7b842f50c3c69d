import { execFileSync } from 'node:child_process';
import { createHash } from 'node:crypto';
import { copyFileSync, mkdirSync, mkdtempSync, readFileSync, rmSync, writeFileSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import Database from 'better-sqlite3';
import { beforeEach, describe, expect, test } from 'vitest';
import { type Box, canBox, openBox, until } from './box.ts';

const ENV = '/opt/norv/norv.env';
const DATA = '/var/lib/norv';
const RELEASES = 'http://127.0.0.1:8099';
const ARCH = process.arch === 'arm64' ? 'arm64' : 'x64';
const packageName = (version: string) => `norvd-${version}-linux-${ARCH}.tar.gz`;

/** Serves the release folder, and plays a daemon whose version is stored in a file. */
const SERVERS = `
  const { createServer } = require('node:http');
  const { readFileSync } = require('node:fs');
  const [folder, versionFile] = process.argv.slice(1);
  createServer((request, response) => {
    try { response.end(readFileSync(folder + request.url)); } catch { response.writeHead(404).end(); }
  }).listen(8099, '127.0.0.1');
  for (const host of ['127.0.0.1', '172.17.0.1']) createServer((request, response) => {
    try { response.end(JSON.stringify({ version: readFileSync(versionFile, 'utf8').trim() })); }
    catch { response.destroy(); }
  }).listen(4317, host, () => console.log('ready'));
`;

describe.runIf(canBox())('an update', () => {
  let box: Box;
  const releases = () => `${box.home}/releases`;

  beforeEach(async () => {
    box = await openBox();
    mkdirSync(box.path(DATA), { recursive: true });
    const folder = mkdtempSync(join(tmpdir(), 'norv-update-'));
    new Database(join(folder, 'norv.db')).exec('CREATE TABLE kept (x)').close();
    copyFileSync(join(folder, 'norv.db'), box.path(`${DATA}/norv.db`));
    rmSync(folder, { recursive: true });
    box.write('/opt/norv/package-0.39.0/bin/norvd', '');
    await box.run(['ln', '-s', 'package-0.39.0', '/opt/norv/package']);
    box.write(`${box.home}/running`, '0.39.0');
    const servers = box.start([process.execPath, '-e', SERVERS, releases(), `${box.home}/running`]);
    let said = '';
    servers.stdout?.on('data', (text) => {
      said += text;
    });
    await until(() => said.includes('ready'));
  });

  /** Publishes a release whose command is the given script. */
  function publish(version: string, command = '#!/bin/sh\nexit 1\n'): void {
    const source = mkdtempSync(join(tmpdir(), 'norv-release-'));
    mkdirSync(join(source, 'norvd/bin'), { recursive: true });
    writeFileSync(join(source, 'norvd/bin/norvd'), command, { mode: 0o755 });
    const archive = join(source, 'package.tar.gz');
    execFileSync('tar', ['-czf', archive, '--owner=1000', '-C', source, 'norvd']);
    const content = readFileSync(archive);
    rmSync(source, { recursive: true });
    box.write(`${releases()}/stable/latest`, `${version}\n`);
    const file = `${releases()}/${version}/${packageName(version)}`;
    box.write(file, '');
    writeFileSync(box.path(file), content);
    const hash = createHash('sha256').update(content).digest('hex');
    box.write(
      `${releases()}/${version}/SHA256SUMS`,
      `${'0'.repeat(64)}  other\n${hash} *${packageName(version)}\n`,
    );
  }

  /** Replaces a stand-in by a script, with which a call can change the version of the played daemon. */
  const onCall = async (program: string, script: string) => {
    await box.run(['mv', `${box.home}/bin/${program}`, `${box.home}/bin/${program}.log`]);
    box.write(
      `${box.home}/bin/${program}`,
      `#!/bin/sh\ncase "$*" in ${script}\nesac\nexec ${box.home}/bin/${program}.log "$@"\n`,
      0o755,
    );
  };
  const norvd = (...args: string[]) => box.norvd(args, { env: { NORV_RELEASES: RELEASES } });
  const link = async () => (await box.run(['readlink', '/opt/norv/package'])).out.trim();
  const backups = async () => (await box.run(['ls', `${DATA}/backups`])).out;

  test('is recorded by the timer, and installed only on request', async () => {
    // A copy off-site would fail here, with a warning. Where it succeeds, it can take hours.
    box.write(
      ENV,
      `NORV_MODE=local\nNORV_VERSION=0.39.0\nNORV_RELEASES=${RELEASES}/\nNORV_COMPUTER_IMAGE=x/norv-computer:v0.39.0\nNORV_BACKUP_TARGET=/nowhere\n`,
    );
    publish('0.40.0');
    const before = box.read(ENV);
    // Clear the variable, because the timer runs without it.
    expect(await box.norvd(['update', '--auto'], { env: { NORV_RELEASES: '' } })).toEqual({
      code: 0,
      out: '',
      err: '',
    });
    const recorded = `${DATA}/update-available.json`;
    expect(JSON.parse(box.read(recorded))).toMatchObject({ version: '0.40.0', channel: 'stable' });
    expect([box.read(ENV), await link(), await backups()]).toEqual([before, 'package-0.39.0', '']);

    // An older version can't restore what this one is about to write.
    const earlier = 'norv-2020-12-27T03-39-27.tar.gz';
    box.write(`${DATA}/backups/${earlier}`, '');
    box.write(`${box.home}/next`, '0.40.0');
    await onCall('systemctl', `"restart norvd") cp ${box.home}/next ${box.home}/running;;`);
    expect((await norvd('update')).out).toBe(
      [
        '· Update 0.39.0 → 0.40.0',
        '✓ Backup vor dem Update erstellt',
        '✓ Paket 0.40.0 geladen und geprüft',
        '✓ norvd neu gestartet',
        '✓ norvd 0.40.0 läuft\n',
      ].join('\n'),
    );
    expect((await backups()).trim().split('\n')).toEqual([earlier, expect.stringMatching(/^norv-/)]);
    expect(await link()).toBe('package-0.40.0');
    expect(box.read(ENV)).toContain('NORV_COMPUTER_IMAGE=x/norv-computer:0.40.0\n');
    expect(box.exists(recorded)).toBe(false);
    const owner = await box.run(['stat', '-c', '%u', '/opt/norv/package/bin/norvd']);
    expect(owner.out).toBe('0\n');
    expect((await norvd('update', '--version')).out).toBe('✓ Norvd ist aktuell (0.40.0, Kanal stable).\n');

    // Somebody regrets the update, and the timer would install it again.
    box.write(`${box.home}/next`, '0.39.0');
    box.write(ENV, `${box.read(ENV)}NORV_AUTO_UPDATE=on\n`);
    expect((await norvd('update', '--version', '0.39.0')).out).toMatch(
      /✓ norvd 0\.39\.0 läuft\n! Heute Nacht kommt die neueste Version wieder\. .* NORV_AUTO_UPDATE=off in \S+ ein\.\n$/,
    );
  });

  test('notes at night that the sign-in to Tailscale ends within a month', async () => {
    box.write(ENV, 'NORV_MODE=server\nNORV_VERSION=0.39.0\nNORV_TAILSCALE=on\n');
    publish('0.39.0');
    const note = `${DATA}/backups/tailscale-sign-in.json`;
    const notes = [];
    for (const days of [100, 20, undefined]) {
      const KeyExpiry = days && new Date(Date.now() + days * 86_400_000);
      box.answer([
        { call: '^docker inspect', out: 'running\n' },
        { call: '^tailscale status', out: JSON.stringify({ Self: { KeyExpiry } }) },
      ]);
      await norvd('update', '--auto');
      notes.push(box.exists(note) && JSON.parse(box.read(note)).reason);
    }
    expect(notes).toEqual([
      false,
      expect.stringMatching(/ Tailscale läuft am .*„Disable key expiry“\.$/),
      false,
    ]);
  });

  test.each([
    ['server', 'NORV_MODE=server\nCOMPOSE_PROFILES=\n', 'norvd'],
    ['relay server', 'NORV_ROLE=relay\n', 'norv-guard'],
  ])('never starts a %s at night that somebody has stopped', async (_kind, settings, container) => {
    box.write(ENV, `${settings}NORV_VERSION=0.39.0\nNORV_AUTO_UPDATE=on\n`);
    box.write('/opt/norv/compose.yml', '');
    publish('0.40.0');
    const before = box.read(ENV);
    const inspect = `inspect .* ${container}$`;
    box.answer([{ call: inspect, out: 'exited\n' }]);
    for (const interrupted of [false, true]) {
      if (interrupted) box.write('/opt/norv/.update.json', '{"from":"0.38.0","to":"0.39.0"}');
      expect(await norvd('update', '--auto')).toEqual({ code: 0, out: '', err: '' });
      expect([box.read(ENV), await link(), await backups()]).toEqual([before, 'package-0.39.0', '']);
      expect(box.calls().filter((call) => !call.startsWith('docker inspect'))).toEqual([]);
      expect(JSON.parse(box.read(`${DATA}/update-available.json`))).toMatchObject({ version: '0.40.0' });
    }
    expect(box.exists('/opt/norv/.update.json')).toBe(true);
  });

  test('is installed at night on a server whose daemon keeps crashing, unless it is stopped meanwhile', async () => {
    box.write(ENV, 'NORV_MODE=server\nNORV_VERSION=0.39.0\nNORV_AUTO_UPDATE=on\n');
    box.write('/opt/norv/compose.yml', '');
    publish('0.40.0');
    const before = box.read(ENV);
    const inspect = 'inspect .* norvd$';
    box.answer([
      { call: inspect, out: 'exited\n', from: 2 },
      { call: inspect, out: 'restarting\n' },
    ]);
    expect((await norvd('update', '--auto')).err).toBe(
      '✗ Norvd wurde inzwischen angehalten. Es bleibt bei 0.39.0.\n',
    );
    expect([box.read(ENV), await link()]).toEqual([before, 'package-0.39.0']);
    box.answer([{ call: inspect, out: 'restarting\n' }]);
    await onCall('docker', `*" up -d --remove-orphans") echo 0.40.0 > ${box.home}/running;;`);
    expect((await norvd('update', '--auto')).out).toContain('✓ norvd 0.40.0 läuft\n');
  });

  test('goes back when the new version cannot be started, and names the backup when the old one cannot either', async () => {
    box.write(ENV, 'NORV_MODE=local\nNORV_VERSION=0.39.0\n# von Hand\n');
    publish('0.40.0');
    const before = box.read(ENV);
    box.answer([{ call: '^systemctl restart', code: 1, err: 'Failed' }]);
    const { code, err } = await norvd('update');
    expect([code, err]).toEqual([
      1,
      expect.stringMatching(
        /^✗ Update auf 0\.40\.0 zurückgerollt, aber auch 0\.39\.0 .* norvd restore \/var\/lib\/norv\/backups\/norv-\S+\.tar\.gz\n.*\/help\/d211/,
      ),
    ]);
    expect([box.read(ENV), await link()]).toEqual([before, 'package-0.39.0']);

    box.calls();
    box.answer([
      { call: '^systemctl restart', from: 2 },
      { call: '^systemctl restart', code: 1, err: 'Failed' },
    ]);
    expect((await norvd('update')).err).toMatch(
      /^✗ Update auf 0\.40\.0 zurückgerollt\. Details: norvd logs\n/,
    );
    expect([box.read(ENV), await link()]).toEqual([before, 'package-0.39.0']);
  });

  test('goes back when it is interrupted while the new version starts', async () => {
    box.write(ENV, 'NORV_MODE=local\nNORV_VERSION=0.39.0\n');
    publish('0.40.0');
    const before = box.read(ENV);
    const update = norvd('update');
    await until(() => box.calls().includes('systemctl restart norvd'));
    box.answer([{ call: '^systemctl start', code: 1, err: 'Failed' }]);
    expect((await norvd('start')).err).toBe('✗ systemctl start norvd: Failed\n');
    // Send SIGHUP, as a lost terminal connection does.
    const { pid } = JSON.parse(box.read('/opt/norv/.update.lock'));
    await box.run(['kill', '-HUP', String(pid)]);
    const { code, out } = await update;
    expect([code, out]).toEqual([
      1,
      expect.stringMatching(/· Warte auf norvd 0\.40\.0, .*\n.*\(abgebrochen\) — zurück auf 0\.39\.0/),
    ]);
    expect([box.read(ENV), await link()]).toEqual([before, 'package-0.39.0']);
  });

  test('that a power cut has ended is not taken for a finished one', async () => {
    box.write(ENV, 'NORV_MODE=local\nNORV_VERSION=0.39.0\n');
    publish('0.40.0');
    const update = norvd('update');
    await until(() => box.calls().includes('systemctl restart norvd'));
    const { pid } = JSON.parse(box.read('/opt/norv/.update.lock'));
    await box.run(['kill', '-KILL', String(pid)]);
    await update;
    box.write(ENV, `${box.read(ENV)}NORV_OWN=later\n`);

    // The new version cannot be started, for example because a server has not loaded its image yet.
    box.answer([{ call: '^systemctl start', code: 1, err: 'Failed' }]);
    expect((await norvd('start')).err).toContain('Zurück auf 0.39.0: norvd update\n');

    await onCall('systemctl', `"restart norvd") echo 0.40.0 > ${box.home}/running;;`);
    const { out, err } = await norvd('update');
    expect(out + err).toContain('Das Update auf 0.40.0 wurde unterbrochen — erst einmal zurück auf 0.39.0\n');
    expect(out).toContain('✓ norvd 0.40.0 läuft\n');
    expect(box.read(ENV)).toContain('NORV_OWN=later\n');
    expect((await norvd('update')).out).toBe('✓ Norvd ist aktuell (0.40.0, Kanal stable).\n');
  });

  test('that was interrupted is reverted only if nothing was installed since, and then the old version answers', async () => {
    const restarted = `rm -f ${box.home}/running; (sleep 1; echo 0.39.0 > ${box.home}/running) >/dev/null 2>&1 &`;
    await onCall('systemctl', `"restart norvd") ${restarted} ;;`);
    publish('0.39.0');
    const isCurrent = '✓ Norvd ist aktuell (0.39.0, Kanal stable).\n';
    box.write(ENV, 'NORV_MODE=local\nNORV_VERSION=0.39.0\n');
    box.write('/opt/norv/.update.json', '{"from":"0.37.0","to":"0.38.0"}');
    expect((await norvd('update')).out).toBe(isCurrent);

    box.write(ENV, 'NORV_MODE=local\nNORV_VERSION=0.40.0\n');
    box.write('/opt/norv/.update.json', '{"from":"0.39.0","to":"0.40.0"}');
    expect((await norvd('update')).out).toBe(
      `! Das Update auf 0.40.0 wurde unterbrochen — erst einmal zurück auf 0.39.0\n✓ norvd neu gestartet\n· Warte auf norvd, höchstens 30 s …\n${isCurrent}`,
    );
    expect(box.read(`${box.home}/running`)).toBe('0.39.0\n');

    // `install.sh --package-only` leaves the settings unchanged.
    box.write(ENV, 'NORV_MODE=local\nNORV_VERSION=0.40.0\n');
    box.write('/opt/norv/.update.json', '{"from":"0.39.0","to":"0.40.0"}');
    await box.run(['ln', '-sfn', 'package-0.41.0', '/opt/norv/package']);
    expect((await norvd('update')).out).toBe('✓ Norvd ist aktuell (0.40.0, Kanal stable).\n');
  });

  test('lets the new release write the stack, and puts the old files back when it fails', async () => {
    box.write(ENV, 'NORV_MODE=server\nNORV_VERSION=0.39.0\nCOMPOSE_PROFILES=web\n');
    const files = { '/opt/norv/compose.yml': 'old stack', '/opt/norv/Caddyfile': 'old routes' };
    for (const [file, text] of Object.entries(files)) box.write(file, text);
    publish(
      '0.40.0',
      '#!/bin/sh\n[ "$1" = refresh-stack ] && echo "new stack" > "$(dirname "$NORV_CONFIG")/compose.yml"\n',
    );
    // Without this image, all agents would lose their computers.
    box.answer([{ call: '^docker pull .*/norv-computer:0.40.0$', code: 1, err: 'no space left on device' }]);
    const before = box.read(ENV);
    const failed = await norvd('update');
    expect(await backups(), 'left on the full disk').toBe('');
    expect(failed.out + failed.err).toContain('no space left on device) — zurück auf 0.39.0\n');
    expect(failed.err).toContain('✗ Update auf 0.40.0 zurückgerollt. Details');
    expect(box.read(ENV)).toBe(before);
    for (const [file, text] of Object.entries(files)) expect(box.read(file)).toBe(text);

    box.answer([]);
    await onCall('docker', `*" up -d --remove-orphans") echo 0.40.0 > ${box.home}/running;;`);
    expect((await norvd('update')).out).toContain('✓ norvd 0.40.0 läuft\n');
    expect(box.read('/opt/norv/compose.yml')).toBe('new stack\n');

    // A release that doesn't have that command yet gets the files of this one.
    publish('0.41.0');
    box.write(
      `${box.home}/bin/docker`,
      box.read(`${box.home}/bin/docker`).replace('0.40.0', '0.41.0'),
      0o755,
    );
    box.answer([{ call: 'images .*/norvd$', out: 'latest\n0.41.0\n0.40.0\n0.39.0\n0.38.0\n' }]);
    box.write('/opt/norv/.laden-0.38.0/part', '');
    box.calls();
    expect((await norvd('update')).out).toContain('✓ norvd 0.41.0 läuft\n');
    expect(box.read('/opt/norv/compose.yml')).toContain('name: norv\n');
    // The running release and the one before stay.
    const { out: left } = await box.run(['sh', '-c', 'cd /opt/norv; ls -dA package-* .laden-* 2>/dev/null']);
    expect(left).toBe('package-0.40.0\npackage-0.41.0\n');
    expect(box.calls().flatMap((call) => /image rm .*$/.exec(call)?.[0] ?? [])).toEqual([
      expect.stringMatching(/^image rm \S+\/norvd:0\.39\.0$/),
      expect.stringMatching(/^image rm \S+\/norvd:0\.38\.0$/),
    ]);
    box.answer([]);
    box.write('/opt/norv/compose.yml', 'old stack');
    expect((await norvd('refresh-stack')).code).toBe(0);
    expect(box.read('/opt/norv/compose.yml')).toContain('name: norv\n');
  });

  test('of a relay server is rolled back when its guard keeps restarting', async () => {
    box.write(ENV, 'NORV_ROLE=relay\nNORV_VERSION=0.39.0\n');
    box.write('/opt/norv/compose.yml', '');
    publish('0.40.0');
    const guard = (version: string, since: string) => `x/norvd:${version} true ${since}\n`;
    box.answer([
      { call: '^docker inspect', out: guard('0.39.0', 'later'), from: 3 },
      { call: '^docker inspect', out: guard('0.40.0', 'again'), from: 2 },
      { call: '^docker inspect', out: guard('0.40.0', 'noon') },
    ]);
    // The rollback to the old version succeeds, because its guard keeps running.
    expect((await norvd('update')).err).toContain('✗ Update auf 0.40.0 zurückgerollt. Details');
  });

  test('of a Mac that only has the tool changes package and version, also for the service that lends it', async () => {
    const base = `${box.home}/Library/Application Support/Norv/norvd`;
    box.write(`${base}/norv.env`, 'NORV_ROLE=client\nNORV_VERSION=0.39.0\n');
    const agent = `${box.home}/Library/LaunchAgents/io.ostrel.norvd-node.plist`;
    box.write(agent, '');
    box.answer([{ call: '^launchctl print', code: 113 }]);
    publish('0.40.0');
    const NODE_OPTIONS = `--import ${join(import.meta.dirname, '../fakes/macos.mjs')}`;
    const { out, err } = await box.norvd(['update'], { env: { NORV_RELEASES: RELEASES, NODE_OPTIONS } });
    expect([err, out]).toEqual([
      '',
      '· Update 0.39.0 → 0.40.0\n✓ Paket 0.40.0 geladen und geprüft\n✓ norvd 0.40.0 ist installiert\n✓ Knoten-Dienst neu gestartet\n',
    ]);
    expect(box.read(`${base}/norv.env`)).toContain('NORV_VERSION=0.40.0\n');
    expect((await box.run(['readlink', `${base}/package`])).out).toBe('package-0.40.0\n');
    expect(box.calls()).toEqual([
      'launchctl bootout gui/0/io.ostrel.norvd-node',
      'launchctl print gui/0/io.ostrel.norvd-node',
      `launchctl bootstrap gui/0 ${agent}`,
    ]);
  });

  test('refuses a package without a valid signature and checksum', async () => {
    box.write(ENV, 'NORV_MODE=local\nNORV_VERSION=0.39.0\n');
    publish('0.40.0');
    const list = `${releases()}/0.40.0/SHA256SUMS`;
    const refusal = async (env = {}, ...args: string[]) =>
      (await box.norvd(['update', ...args], { env: { NORV_RELEASES: RELEASES, ...env } })).err.split('\n')[0];

    expect(await refusal({}, '--version', '../x')).toContain('--version braucht eine Versionsnummer');
    expect(await refusal({}, '--version', '0.50.0')).toBe('✗ SHA256SUMS für 0.50.0 nicht gefunden.');
    const key = 'RWQf6LRCGA9i53mlYecO4IzT51TGPpvWucNSCh1CBM0QTaLn73Y7GFO3';
    expect(await refusal({ NORV_MINISIGN_PUB: key })).toBe('✗ Signatur fehlt.');
    box.write(`${list}.minisig`, 'untrusted comment: x\nAA==\ntrusted comment: x\nAA==\n');
    expect(await refusal({ NORV_MINISIGN_PUB: key })).toBe('✗ Signatur ungültig — Abbruch.');
    box.write(list, `${'0'.repeat(64)}  ${packageName('0.40.0')}\n`);
    expect(await refusal()).toBe(`✗ Prüfsumme von ${packageName('0.40.0')} stimmt nicht — Abbruch.`);
    box.write(list, '');
    expect(await refusal()).toBe(`✗ Kein Paket ${packageName('0.40.0')} in Version 0.40.0.`);
    expect((await box.run(['ls', '-A', '/opt/norv'])).out.split('\n').sort()).toEqual([
      '',
      'norv.env',
      'package',
      'package-0.39.0',
    ]);
    expect(await backups(), 'left by failed attempts').toBe('');
  });
});
