/*
 * Sets up an installation with German names in its settings, links, services and node folder, and
 * checks how commands move it to the English ones. The tests are steps of one story in a shared
 * box: first nothing may change, then a failed copy keeps the old state, then the conversion
 * succeeds. Later tests rely on the converted files, so they can be neither reordered nor run
 * alone.
 */
import { beforeAll, describe, expect, test } from 'vitest';
import { CALLS } from '../fakes/outside-program.ts';
import { type Box, canBox, openBox } from './box.ts';

const ENV = '/opt/norv/norv.env';
const UNITS = '/etc/systemd/system';
/**
 * With the `g` flag, `match` gives all notes or null, so null means that no note was printed.
 */
const NOTE = /^· .*$/gm;

describe.runIf(canBox())('an installation with German names', () => {
  let box: Box;
  beforeAll(async () => {
    box = await openBox();
    // The password contains a quote, double quotes and `$HOME`, none of which may be altered or
    // expanded. The file is readable for all, which matters later for the mode of its backup.
    box.write(
      ENV,
      `NORV_MODUS=server\nNORV_SICHTBARKEIT=offen\nNORV_DOMAIN=norv.example\nCOMPOSE_PROFILES=web,gedaechtnis\nNORV_BACKUP_PASSWORT=it's"$HOME"\n`,
      0o644,
    );
    box.write('/opt/norv/compose.yml', 'volumes:\n  caddy-daten:\n');
    box.write('/opt/norv/Caddyfile', 'handle /datei/* {\n}\n');
    box.write('/opt/norv/paket-0.24.0/bin/norvd', '');
    await box.run(['ln', '-s', 'paket-0.24.0', '/opt/norv/paket']);
    await box.run(['ln', '-sf', '/opt/norv/paket/bin/norvd', '/usr/local/bin/norvd']);
    box.write(`${UNITS}/norv-backup.service`, 'ExecStart=norvd backup --automatisch\n');
    box.write(
      `${box.home}/.norv-knoten/knoten.json`,
      '{"adresse":"https://norv.example","weg":"relay","token":"t","sk":"s","geraetId":"dev_1","name":"K"}',
    );
    box.write(`${box.home}/.norv-knoten/spiegel/file`, 'x');
    box.write(
      `${UNITS}/norvd-knoten.service`,
      `Environment=NORV_KNOTEN_DIR=${box.home}/.norv-knoten\nExecStart=/opt/norv/paket/bin/norvd node run\n`,
    );
  });

  // A fingerprint of the files: path, time of change and link target. Two equal listings mean that
  // nothing was rewritten in between, even with the same content. The record of outside calls is
  // left out because the commands themselves add to it, as are numbered hidden folders in the home
  // folder.
  const listing = async () =>
    (
      await box.run([
        ...['find', '/opt/norv', UNITS, '/usr/local/bin', box.home, '-name', CALLS, '-prune', '-o'],
        ...['-path', `${box.home}/.*-[0-9]`, '-prune', '-o', '-printf', '%p %T@ %l\\n'],
      ])
    ).out;

  test('without root, the names are translated for the running command and no file changes', async () => {
    const before = await listing();
    const { out, err } = await box.norvd(['visibility'], { asUser: true });
    // The file says `offen`, and the command already reports `open`.
    expect([out, err]).toEqual(['Sichtbarkeit: open\n', '']);
    expect(await listing()).toBe(before);
  });

  test('keeps its files and names while Docker cannot copy its certificates', async () => {
    // The old volumes exist, the new ones do not, and every copy fails. The error has two lines,
    // of which the message quotes the last one, `no space left`.
    box.answer([
      { call: '^docker volume inspect norv_caddy-(daten|konfig)' },
      { call: '^docker volume inspect', code: 1, err: 'Error: no such volume' },
      { call: '^docker run', code: 1, err: 'pulling\nno space left' },
    ]);
    const { err } = await box.norvd(['version']);
    expect(err).toContain('norv_caddy-daten → norv_caddy-data ließ sich nicht kopieren (no space left)');
    expect(box.read('/opt/norv/compose.yml')).toContain('caddy-daten');
    // Keep the old names, because the old stack still reads them.
    expect(box.read(ENV)).toContain('NORV_MODUS=server');
    // The new volume is removed after the failed copy, so a later attempt does not take it for a
    // finished one.
    expect(box.calls()).toContain('docker volume rm norv_caddy-data');
  });

  test('is converted by the first command as root, and the second one changes nothing', async () => {
    // The same volumes as before, but now no entry makes `docker run` fail. The old names left by
    // the previous test are what gets converted here.
    box.answer([
      { call: '^docker volume inspect norv_caddy-(daten|konfig)' },
      { call: '^docker volume inspect', code: 1, err: 'Error: no such volume' },
    ]);
    await box.norvd(['status']);
    const copies = box.calls().filter((call) => call.startsWith('docker run'));
    expect(copies).toEqual([
      expect.stringContaining('norv_caddy-daten:/from:ro'),
      expect.stringContaining('norv_caddy-konfig:/from:ro'),
    ]);

    // Values are translated as well as names: `web,gedaechtnis` becomes `web,memory` and `offen`
    // becomes `open`. The last element is empty because the file ends with a newline.
    expect(box.read(ENV).split('\n').slice(-6)).toEqual(
      [
        `NORV_BACKUP_PASSWORD=it's"$HOME"`,
        'NORV_DOMAIN=norv.example',
        'NORV_MODE=server',
        'NORV_VISIBILITY=open',
        '',
      ].toSpliced(0, 0, 'COMPOSE_PROFILES=web,memory'),
    );
    // The pattern must match exactly one backup, since a second would add a line. Its mode is 600
    // although the original had 644, because it holds the password.
    const modes = (await box.run(['sh', '-c', `stat -c %a ${ENV}.bak-*`])).out;
    expect(modes).toBe('600\n');
    expect(box.read('/opt/norv/compose.yml')).toContain('caddy-data:');
    // This line was not in the old file, so the Caddyfile is written anew and not merely renamed
    // word by word.
    expect(box.read('/opt/norv/Caddyfile')).toContain('norv.example {');
    // Only the links get new names. The folder they lead to is still called `paket-0.24.0`.
    expect((await box.run(['readlink', '/opt/norv/package', '/usr/local/bin/norvd'])).out).toBe(
      'paket-0.24.0\n/opt/norv/package/bin/norvd\n',
    );
    expect(box.read(`${UNITS}/norv-backup.service`)).toContain('backup --auto\n');
    // Here too a value changes with its key: `weg: relay` turns into `route: direct`.
    expect(JSON.parse(box.read(`${box.home}/.norv-node/node.json`))).toEqual({
      ...{ address: 'https://norv.example', route: 'direct', token: 't', sk: 's' },
      ...{ deviceId: 'dev_1', name: 'K' },
    });
    expect(box.exists(`${box.home}/.norv-node/mirror/file`)).toBe(true);
    expect(box.read(`${UNITS}/norvd-node.service`)).toBe(
      `Environment=NORV_NODE_DIR=${box.home}/.norv-node\nExecStart=/opt/norv/package/bin/norvd node run\n`,
    );

    const before = await listing();
    const { err } = await box.norvd(['status']);
    expect(err.match(NOTE)).toBe(null);
    expect(await listing()).toBe(before);
    // The record was emptied when the copies were read, so this covers the second run alone.
    expect(box.calls()).toEqual([]);
  });

  test('has its settings translated for a daemon that cannot reach the file', async () => {
    // The settings file has been converted by now, so the old name is only in the environment of
    // this call.
    const { err } = await box.norvd(['home'], { env: { NORV_KONFIG: ENV } });
    expect(err).toContain('· Umgebung mit alten Namen übernommen (NORV_KONFIG → NORV_CONFIG)');
  });

  test('a node folder whose move was interrupted is finished, and a damaged pairing kept as it is', async () => {
    await box.run(['rm', '-r', `${box.home}/.norv-node`]);
    // Both files exist, as after a move that stopped halfway. The one with the new name must win.
    // Its content is not even JSON, so it has to be moved without being parsed.
    box.write(`${box.home}/.norv-knoten/node.json`, 'new');
    box.write(`${box.home}/.norv-knoten/knoten.json`, '{}');
    await box.norvd(['version']);
    expect(box.read(`${box.home}/.norv-node/node.json`)).toBe('new');

    await box.run(['rm', '-r', `${box.home}/.norv-node`]);
    // Broken JSON cannot be translated. The file gets its new name and keeps its content, so
    // nothing of the pairing is lost.
    box.write(`${box.home}/.norv-knoten/knoten.json`, '{"adresse":');
    await box.norvd(['version']);
    expect(box.read(`${box.home}/.norv-node/node.json`)).toBe('{"adresse":');
  });
});
