/*
 * Calls the command with many argument lists and checks what it prints, how it ends and which
 * outside programs it starts. The cases are tables of arguments and expected text, and the
 * arguments are part of each comparison so that a failure shows which call it was. One box serves
 * all tests, and each test that depends on norv.env writes it first. Reading `box.calls()` also
 * empties the record, which one test does on behalf of the next.
 */
import { newSecretKey, pubkeyOf } from '@norv/nostr/keys';
import { VERSION } from '@norv/shared/version';
import { beforeAll, describe, expect, test } from 'vitest';
import { type Box, canBox, openBox, until } from './box.ts';

describe.runIf(canBox())('the entry', () => {
  let box: Box;
  beforeAll(async () => {
    box = await openBox();
  });

  test('calls are understood, also those of older versions, and others are refused in a sentence', async () => {
    // Each case holds the arguments, the exit code and the start of the output. `--version` alone
    // prints the version, but followed by a number it leads to the help text. `constructor` is a
    // name that ordinary objects inherit, so looking commands up in a plain object without care
    // would find it.
    const cases: [string[], number, string][] = [
      [['-v'], 0, `${VERSION}\n`],
      [['--', '--version'], 0, `${VERSION}\n`],
      [['--version', '0.20.1'], 0, `norvd ${VERSION} — Norvd`],
      [[], 0, `norvd ${VERSION} — Norvd`],
      [['status', '--help'], 0, `norvd ${VERSION} — Norvd`],
      [['--kanal=beta', '--help'], 1, '✗ --kanal heißt jetzt --channel\n'],
      [['setup', '--automatisch'], 1, '✗ --automatisch heißt jetzt --auto\n'],
      [['constructor'], 1, '✗ Unbekannter Befehl „constructor“. norvd help zeigt alle.\n'],
    ];
    for (const [args, code, text] of cases) {
      const { out, err, code: ended } = await box.norvd(args);
      // Both streams are joined and cut to the length of the expected text, so only the beginning
      // counts. The long help text therefore needs just its first words here.
      expect([args, ended, `${out}${err}`.slice(0, text.length)]).toEqual([args, code, text]);
    }
  });

  test('parts of a call that the command does not read are named on standard error', async () => {
    box.write('/opt/norv/norv.env', 'NORV_MODE=server\nCOMPOSE_PROFILES=web\n');
    // Keeps only the lines that start with `!`. Other messages on standard error do not matter to
    // these cases.
    const warnings = async (...args: string[]) =>
      (await box.norvd(args)).err.split('\n').filter((line) => line.startsWith('!'));
    // An empty list means that the call must pass without a warning. Each ignored word gets its
    // own line: `devices rmove dev_1` gives two. A repeated `--open` is reported with the value
    // that counts, a repeated `--setup-code` without it, and `sk-1` after the misspelt option is
    // not printed either.
    const cases: [string[], string[]][] = [
      [
        ['home', '--json', 'x'],
        ['! norvd home beachtet „--json“ nicht.', '! norvd home beachtet „x“ nicht.'],
      ],
      [['backup', 'foo.tar.gz'], ['! norvd backup beachtet „foo.tar.gz“ nicht.']],
      [
        ['devices', 'rmove', 'dev_1'],
        ['rmove', 'dev_1'].map((word) => `! norvd devices beachtet „${word}“ nicht.`),
      ],
      [['status', '--json=ja'], ['! norvd status beachtet „--json=ja“ nicht.']],
      [
        ['visibility', '--open', 'hook:a', '--open', 'oauth'],
        ['! --open steht mehrmals da. Es zählt nur „oauth“.'],
      ],
      // The values may be secret.
      [
        ['setup', '--claude-tokn', 'sk-1', '--setup-code=a', '--setup-code=b'],
        [
          '! norvd setup beachtet „--claude-tokn“ nicht.',
          '! --setup-code steht mehrmals da. Es zählt nur die letzte Angabe.',
        ],
      ],
      // Timers, the install script and older releases make these calls.
      [['backup', '--automatisch'], []],
      [['setup', '--yes', '--yes', '--auto-update=on', '--version', '0.39.0', '--setup-code', 'kurz'], []],
      [['import', '--allow'], []],
      [['move', '--to=-x', '--port', '1'], []],
    ];
    for (const [args, expected] of cases) expect([args, await warnings(...args)]).toEqual([args, expected]);
    // Empties the record, because the next test expects that its own commands have called nothing.
    box.calls();
  });

  test('without root, a server is recognised, and commands ask for sudo', async () => {
    // Mode 600 keeps the file from anyone but root. `status` then fails on reading it, `backup`
    // asks for sudo, and `version` still works without a complaint.
    box.write('/opt/norv/norv.env', 'NORV_MODE=server\n', 0o600);
    const refusal = async (args: string[]) => (await box.norvd(args, { asUser: true })).err;
    expect(await refusal(['status'])).toBe(
      '✗ Keine Berechtigung für /opt/norv/norv.env — mit sudo ausführen.\n',
    );
    expect(await refusal(['backup'])).toBe('✗ Mit sudo ausführen.\n');
    expect(await refusal(['version'])).toBe('');
    expect(box.calls()).toEqual([]);
  });

  test('root writes no files into the data folder of a person, whose daemon could not read them', async () => {
    // The folder belongs to user 1000 while the commands run as root. That difference is what the
    // refusal is about.
    await box.run(['install', '-d', '-o', '1000', `${box.home}/.norv`]);
    for (const args of [['backup'], ['export'], ['restore', 'backup.tar.gz']]) {
      const { err } = await box.norvd(args, { env: { NORV_DEV: '1' } });
      expect([args, err]).toEqual([args, expect.stringMatching(/^✗ Ohne sudo ausführen\. /)]);
    }
  });

  test('the guard of a relay server writes the list of those who may use the relay', async () => {
    box.write('/opt/norv/norv.env', 'NORV_ROLE=relay\nNORV_DOMAIN=relay.example\nNORV_RELAY_PORT=4\n');
    expect((await box.norvd(['relay-waechter'])).err).toContain('NORV_GUARD_SK und NORV_NORVD_PUB fehlen');
    const pub = pubkeyOf(newSecretKey());
    // Adds the two missing keys to the current content, so the role, domain and port from the
    // first write stay in force.
    box.write(
      '/opt/norv/norv.env',
      `${box.read('/opt/norv/norv.env')}NORV_GUARD_SK=${newSecretKey()}\nNORV_NORVD_PUB=${pub}\n`,
    );
    const settings = '/var/lib/norv/relay/settings.yaml';
    // The guard keeps the list of an earlier start, which a failed try of this test may have left.
    await box.run(['rm', '-f', settings]);
    // Clear the process's own relay address, which would override the one in the settings.
    const guard = box.start([process.execPath, box.tool, 'relay-guard'], { env: { NORV_RELAY_URL: '' } });
    let log = '';
    guard.stderr?.on('data', (text) => {
      log += text;
    });
    // The 4 at the end is the port from NORV_RELAY_PORT. Output may arrive in pieces, so the log
    // is collected and searched as a whole, and the settings file is read only after this line has
    // appeared.
    await until(() => log.includes('[waechter] ws://127.0.0.1:4'));
    expect(box.read(settings)).toContain(pub);
  });
});
