/*
 * Builds a small signed package, serves it on the box's loopback and runs the real install script
 * through a pipe from curl. `publish` fills the release folder with the archive, its checksum list
 * and the signature, and `install` then downloads from there. Tests choose what to publish, intact
 * or spoiled, before each run. The refusal test comes first because it ends by checking that
 * /opt/norv does not exist, which the second test creates.
 */
import { execFileSync } from 'node:child_process';
import { createHash } from 'node:crypto';
import { mkdirSync, mkdtempSync, readFileSync, rmSync, writeFileSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { beforeAll, describe, expect, test } from 'vitest';
import { hasPrograms } from '../programs.ts';
import { type Box, canBox, openBox } from './box.ts';

const INSTALLER = join(import.meta.dirname, '../../ops/install/install.sh');
/**
 * The port must be the one on which SERVER listens.
 */
const RELEASES = 'http://127.0.0.1:8099';
const NAME = `norvd-1.2.3-linux-${process.arch}.tar.gz`;
/**
 * Runs through `node -e`, where `process.argv[1]` is the first extra argument, here the release
 * folder. The file is read on every request, so newly published content is served without a
 * restart. Whatever cannot be read becomes a 404.
 */
const SERVER = `
  const { createServer } = require('node:http');
  const { readFileSync } = require('node:fs');
  createServer((request, response) => {
    try { response.end(readFileSync(process.argv[1] + request.url)); } catch { response.writeHead(404).end(); }
  }).listen(8099, '127.0.0.1', () => console.log('ready'));
`;
/** The `norvd` command of the test package. It prints how the installer has called it. */
const COMMAND = '#!/bin/sh\n[ -t 0 ] && echo "asks: $*" || echo "unattended: $*"\n';

test.runIf(hasPrograms('shellcheck'))('the installer passes shellcheck for any POSIX sh', () => {
  execFileSync('shellcheck', ['--shell=sh', INSTALLER], { stdio: 'inherit' });
});

describe.runIf(canBox() && hasPrograms('curl', 'minisign', 'script'))('the installer', () => {
  let box: Box;
  let archive: Buffer;
  let key: string;

  beforeAll(async () => {
    box = await openBox();
    const work = mkdtempSync(join(tmpdir(), 'norv-installer-'));
    mkdirSync(join(work, 'norvd/bin'), { recursive: true });
    writeFileSync(join(work, 'norvd/bin/norvd'), COMMAND, { mode: 0o755 });
    // The files in the archive belong to user 1000, so that the second test can show that the
    // installed ones belong to root.
    execFileSync('tar', ['-czf', join(work, NAME), '--owner=1000', '-C', work, 'norvd']);
    archive = readFileSync(join(work, NAME));
    rmSync(work, { recursive: true });
    box.write(`${box.home}/releases/stable/latest`, '1.2.3\n');
    box.write(`${box.home}/releases/install.sh`, readFileSync(INSTALLER, 'utf8'));
    // `-W` creates the key without a password, so signing never waits for input.
    await box.run(['minisign', '-G', '-W', '-p', `${box.home}/key.pub`, '-s', `${box.home}/key`]);
    // The first line of a minisign public key file is a comment, and the second is the key itself.
    key = box.read(`${box.home}/key.pub`).split('\n')[1] ?? '';
    // Makes the folder for TMPDIR exist. Its only file is hidden, so `ls` prints nothing as long
    // as the installer cleans up.
    box.write(`${box.home}/tmp/.keep`, '');
    const server = box.start([process.execPath, '-e', SERVER, `${box.home}/releases`]);
    await new Promise((resolve) => server.stdout?.once('data', resolve));
  });

  /** `TMPDIR` is a folder of the test's own, because other runs on this machine use /tmp at the same time. */
  const environment = () => ({ NORV_RELEASES: RELEASES, NORV_MINISIGN_PUB: key, TMPDIR: `${box.home}/tmp` });
  const folder = () => `${box.home}/releases/1.2.3`;
  // The checksum is taken from the good `archive`, not from `content`, so publishing changed bytes
  // gives a mismatch under a valid signature. `name` alters only the entry in the list, not the
  // file.
  const publish = async (content: Buffer, name = NAME) => {
    box.write(`${folder()}/${NAME}`, '');
    writeFileSync(box.path(`${folder()}/${NAME}`), content);
    const hash = createHash('sha256').update(archive).digest('hex');
    // The first entry ends in the same file name but carries another checksum. A search that
    // compares only the end of the line would pick the wrong one.
    box.write(`${folder()}/SHA256SUMS`, `${'0'.repeat(64)}  other-${NAME}\n${hash} *${name}\n`);
    await box.run(['minisign', '-S', '-s', `${box.home}/key`, '-m', `${folder()}/SHA256SUMS`]);
  };
  const piped = (options: string) => `curl -fsSL ${RELEASES}/install.sh | sh -s -- ${options}`;
  // `setsid` starts the installer in a new session without a controlling terminal, even if the
  // tests run in one. `-w` waits for it, so output and exit code are complete.
  const install = (options = '', env: Record<string, string> = {}) =>
    box.run(['setsid', '-w', 'sh', '-c', piped(options)], {
      env: { ...environment(), ...env },
    });

  test('refuses what it cannot trust, and leaves nothing behind', async () => {
    const refusal = async (options?: string, env?: Record<string, string>) =>
      (await install(options, env)).err;
    expect(await refusal('--kanal beta')).toBe('✗ --kanal heißt jetzt --channel\n');
    expect(await refusal('--version 1.2.3/../../x')).toBe('✗ Unerwartete Version: 1.2.3/../../x\n');
    const changed = Buffer.from(archive);
    // Flips one bit in the last byte: the size stays the same and only the checksum can tell.
    changed[changed.length - 1] = (changed.at(-1) ?? 0) ^ 1;
    await publish(changed);
    expect(await refusal()).toBe('✗ Prüfsumme stimmt nicht — Abbruch.\n');
    await publish(archive, `x${NAME}`);
    expect(await refusal()).toBe(`✗ ${NAME} steht nicht in SHA256SUMS.\n`);
    await publish(archive);
    // An extra newline after signing leaves every checksum correct, so nothing but the signature
    // can fail.
    box.write(`${folder()}/SHA256SUMS`, `${box.read(`${folder()}/SHA256SUMS`)}\n`);
    expect(await refusal()).toContain('✗ Signatur ungültig — Abbruch.\n');
    // A script whose download broke off does nothing.
    const script = readFileSync(INSTALLER, 'utf8');
    // The download can also break off after `{ main` or before the closing brace.
    for (const missing of [20, 9, 3]) {
      expect(await box.run(['sh'], { input: script.slice(0, -missing) })).toMatchObject({ out: '' });
    }
    expect(box.exists('/opt/norv')).toBe(false);
  });

  test('installs the package, and starts an interactive setup only on a terminal', async () => {
    await publish(archive);
    const { out, err } = await install('--domain norv.example.org');
    // The first line of output is left out of the comparison. `unattended` comes from the test
    // command and shows that its standard input was no terminal, and `--yes` was added by the
    // installer.
    expect([err, out.split('\n').slice(1)]).toEqual([
      '',
      [
        'Lade norvd 1.2.3…',
        '✓ Paket geprüft (Signatur ok)',
        '✓ norvd 1.2.3 nach /opt/norv',
        'unattended: setup --yes --domain norv.example.org',
        '',
      ],
    ]);
    expect((await box.run(['stat', '-c', '%u', '/opt/norv/package/bin/norvd'])).out).toBe('0\n');
    // The command link goes through `package`, which in turn names the folder of one version, so
    // the command follows wherever `package` points.
    expect((await box.run(['readlink', '/opt/norv/package', '/usr/local/bin/norvd'])).out).toBe(
      'package-1.2.3\n/opt/norv/package/bin/norvd\n',
    );
    // The output ends with the line about unpacking, so the setup was not started.
    expect((await install('--package-only')).out).toMatch(/nach \/opt\/norv\n$/);
    // `script` provides a terminal, but the shell still reads the installer from curl's pipe.
    // `asks` can only appear if the installer connects the command to the terminal itself.
    const onTerminal = await box.run(['script', '-qec', piped('--server'), '/dev/null'], {
      env: environment(),
    });
    expect(onTerminal.out).toContain('asks: setup --server');
    expect((await box.run(['ls', `${box.home}/tmp`])).out).toBe('');
  });
});
