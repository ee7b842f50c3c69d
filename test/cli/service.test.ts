/*
 * Checks how the command line tool stops, starts and uninstalls the service on Linux and on a Mac.
 * Programs in the box take the place of systemctl, launchctl and docker: box.answer sets what they
 * reply, and box.calls returns the commands since it was last called, so a bare call to it clears
 * the list. All tests share one box and leave files in it, so each writes the settings that it
 * needs. Where a start has to find a running daemon, playDaemon provides one.
 */
import { once } from 'node:events';
import { join } from 'node:path';
import { beforeAll, describe, expect, test } from 'vitest';
import { hasPrograms } from '../programs.ts';
import { type Box, canBox, openBox, playDaemon } from './box.ts';

const LABEL = 'io.ostrel.norvd';

describe.runIf(canBox())('the service', () => {
  let box: Box;
  beforeAll(async () => {
    box = await openBox();
  });

  test('on local Linux is a unit of systemd, whose complaint is passed on', async () => {
    box.write('/opt/norv/norv.env', 'NORV_MODE=local\nNORV_INSTANCE=zweite\n');
    // The entry with from: 2 stands first and applies from the second docker ps on; until then the
    // next one answers. Of its three containers only aaa belongs to the instance zweite, so bbb,
    // which has no instance, and ccc must keep running.
    box.answer([
      // An agent's container is started again while the service ends.
      { call: '^docker ps', out: 'ddd\tzweite\n', from: 2 },
      { call: '^docker ps', out: 'aaa\tzweite\nbbb\t\nccc\tdefault\n' },
      { call: '^systemctl restart', code: 5, err: 'Unit norvd.service not found.\n' },
    ]);
    expect((await box.norvd(['stop'])).out).toBe('✓ norvd angehalten\n');
    // Containers are listed again after the service has stopped, which is how ddd is found.
    expect(box.calls()).toEqual([
      expect.stringContaining('docker ps'),
      'docker stop aaa',
      'systemctl stop norvd',
      expect.stringContaining('docker ps'),
      'docker stop ddd',
    ]);
    expect(await box.norvd(['restart'])).toMatchObject({
      code: 1,
      err: '✗ systemctl restart norvd: Unit norvd.service not found.\n',
    });
    expect((await box.norvd(['stop'], { asUser: true })).err).toBe('✗ Mit sudo ausführen.\n');
  });

  test('on a Mac is loaded again only once it has ended', async () => {
    await box.run(['rm', '/opt/norv/norv.env']);
    const base = `${box.home}/Library/Application Support/Norv/norvd`;
    box.write(`${base}/norv.env`, '');
    box.calls();
    // Node loads this module before the tool's own code, so the tool already finds the conditions
    // of a Mac when it starts.
    const env = { NODE_OPTIONS: `--import ${join(import.meta.dirname, '../fakes/macos.mjs')}` };
    const agent = `${box.home}/Library/LaunchAgents/${LABEL}.plist`;
    const print = `launchctl print gui/0/${LABEL}`;
    const endDaemon = await playDaemon(box);

    // At the first check, the old daemon is still ending.
    box.answer([{ call: '^launchctl print', code: 113, from: 2 }]);
    expect((await box.norvd(['restart'], { env })).out).toBe('✓ norvd neu gestartet\n');
    // The first print still finds the old service, and the second gets code 113. Only then may
    // bootstrap follow.
    expect(box.calls()).toEqual([
      `launchctl bootout gui/0/${LABEL}`,
      print,
      print,
      `launchctl bootstrap gui/0 ${agent}`,
    ]);

    // The same refusal is used twice. While print still finds the service, the start counts as
    // done; when print answers 113, the complaint of launchctl is passed on.
    const refused = { call: '^launchctl bootstrap', code: 37, err: 'Bootstrap failed: 37\n' };
    box.answer([refused]);
    expect((await box.norvd(['start'], { env })).out).toBe('✓ norvd läuft\n');
    box.answer([refused, { call: '^launchctl print', code: 113 }]);
    expect((await box.norvd(['start'], { env })).err).toBe('✗ launchctl: Bootstrap failed: 37\n');

    // Launchd has started a daemon that has ended again.
    await endDaemon();
    box.answer([]);
    // Every launchctl call succeeds now, but nothing answers at the daemon's address, so the start
    // must not report success.
    expect((await box.norvd(['start'], { env })).err).toContain('✗ norvd antwortet noch nicht.');
  });

  test('uninstalling keeps the data folder below the base, and the settings in it', async () => {
    const base = `${box.home}/eigen`;
    const config = `${base}/norv.env`;
    const env = { NORV_CONFIG: config };
    box.write(config, `NORV_MODE=local\nNORV_DATA_DIR=${base}/daten\n`);
    // The name package-lock.json begins like the folder of a package but is not one, so it has to
    // stay while package-0.39.0 goes.
    for (const name of ['daten/norv.db', 'package-lock.json', 'package-0.39.0/bin/norvd']) {
      box.write(`${base}/${name}`, 'x');
    }
    const { out } = await box.norvd(['uninstall', '--keep-data', '--yes'], { env });
    const kept = /liegen jetzt in (\S+)/.exec(out)?.[1] ?? '';
    expect(box.read(kept)).toContain('NORV_MODE=local');
    const left = ['daten/norv.db', 'package-lock.json', 'package-0.39.0', 'norv.env'];
    // The settings have left the base as well. They are now at the path that the output names,
    // which was read above.
    expect(left.filter((name) => box.exists(`${base}/${name}`))).toEqual([
      'daten/norv.db',
      'package-lock.json',
    ]);

    box.write(config, `NORV_MODE=local\nNORV_DATA_DIR=${box.home}\n`);
    box.calls();
    expect((await box.norvd(['uninstall', '--yes'], { env })).err).toBe(
      `✗ Datenordner ${box.home} wird nicht gelöscht (zu weit oben).\n`,
    );
    // The refusal comes before any program is called, so the service is not even stopped.
    expect(box.calls()).toEqual([]);
  });

  test.runIf(hasPrograms('script'))(
    'people read that the backups go, too, before they uninstall',
    async () => {
      box.write('/opt/norv/norv.env', 'NORV_MODE=local\n');
      box.write('/var/lib/norv/backups/norv-2026-12-27T03-39-27.tar.gz', 'x');
      // Runs in a terminal made by script, since the question is meant for people. The width of
      // 150 columns keeps the sentence on one line for the pattern below.
      const typed = `stty cols 150; ${process.execPath} ${box.tool} uninstall`;
      const terminal = box.start(['script', '-qec', typed, '/dev/null']);
      let said = '';
      terminal.stdout?.on('data', (text) => {
        // Sends Enter once, when the choice first appears, and so accepts the preselected answer.
        // The text is added only afterwards, or the first condition would already fail on this
        // chunk.
        if (!said.includes('Nein') && String(text).includes('Nein')) terminal.stdin?.write('\r');
        said += text;
      });
      await once(terminal, 'close');
      expect(said).toMatch(
        /samt allen Daten und Backups in \/var\/lib\/norv entfernen\?.*Nichts entfernt\./s,
      );
      expect(box.exists('/var/lib/norv/backups/norv-2026-12-27T03-39-27.tar.gz')).toBe(true);
    },
  );

  test('a misspelled option removes nothing', async () => {
    const config = '/opt/norv/norv.env';
    box.write(config, 'NORV_MODE=local\n');
    box.write('/var/lib/norv/norv.db', 'x');
    box.calls();
    // Each row holds the arguments and the word that must be named. After a bare --, even the
    // correct --keep-data is only a word and is refused. In the last row -k is named and not --ja,
    // which is a known option.
    const calls: [string[], string][] = [
      [['--yes', '--keepdata'], '--keepdata'],
      [['--yes', '--keep-date'], '--keep-date'],
      [['--yes', '--keep_data'], '--keep_data'],
      [['--yes', '--keep-data=ja'], '--keep-data=ja'],
      [['--yes', '--keep-data='], '--keep-data='],
      [['--yes', 'keep-data'], 'keep-data'],
      [['--yes', '—keep-data'], '—keep-data'],
      [['--yes', '--', '--keep-data'], '--keep-data'],
      [['--dry-run', '--yes'], '--dry-run'],
      [['--ja', '-k'], '-k'],
    ];
    for (const [args, word] of calls) {
      expect(await box.norvd(['uninstall', ...args])).toEqual({
        code: 1,
        out: '',
        err: `✗ „${word}“ kennt norvd uninstall nicht. Es wurde nichts entfernt. Daten behalten: norvd uninstall --keep-data\n`,
      });
    }
    // The valid --yes in most rows must have no effect: no program was called, and settings and
    // database are still there.
    expect([box.calls(), box.exists(config), box.exists('/var/lib/norv/norv.db')]).toEqual([[], true, true]);
    // The Windows app of older releases calls it like this.
    expect(await box.norvd(['uninstall', '--keep-data', '--ja'])).toMatchObject({ code: 0, err: '' });
    expect(box.exists('/var/lib/norv/norv.db')).toBe(true);
  });

  test('uninstalling removes a data folder with its settings, but never the home folder of the person behind sudo', async () => {
    const data = `${box.home}/alles`;
    const config = `${data}/norv.env`;
    box.write(config, `NORV_MODE=local\nNORV_DATA_DIR=${data}\n`);
    // SUDO_UID names the person who called sudo. The line added to /etc/passwd makes the data
    // folder that person's home, so the tool has to look there and not only at its own home.
    const person = { NORV_CONFIG: config, SUDO_UID: '1234' };
    const accounts = box.read('/etc/passwd');
    box.write('/etc/passwd', `${accounts}mia:x:1234:1234::${data}:/bin/sh\n`);
    expect((await box.norvd(['uninstall', '--yes'], { env: person })).err).toContain('zu weit oben');
    expect(box.exists(config)).toBe(true);

    box.write('/etc/passwd', accounts);
    const { out, err } = await box.norvd(['uninstall', '--yes'], { env: person });
    // Without that line, the same command removes the folder, together with the settings file
    // inside it.
    expect([out, err, box.exists(data)]).toEqual(['✓ Norvd entfernt.\n', '', false]);
  });

  test('says at a start that an interrupted restore was reverted', async () => {
    box.write('/opt/norv/norv.env', 'NORV_MODE=local\n');
    const result = '/var/lib/norv/import-pending/last.json';
    box.write(result, '');
    // The restore was killed a moment ago, and a daemon would still wait for its end.
    const running = '/var/lib/norv/import-pending/running';
    box.write(running, '');
    // Plays the daemon, which reverts the restore before it answers.
    const systemctl = `${box.home}/bin/systemctl`;
    await box.run(['rm', systemctl]);
    // Writes the outcome only if the file running is gone. The tool therefore has to remove it
    // before it calls systemctl, or the result stays empty and the first start has nothing to
    // report.
    box.write(
      systemctl,
      `#!/bin/sh\n[ -e ${running} ] || echo '{"id":"imp_1","error":"Unterbrochen"}' > ${result}\n`,
      0o755,
    );
    await playDaemon(box);
    expect((await box.norvd(['start'])).out).toBe('✓ norvd läuft\n! Unterbrochen\n');
    // An outcome is reported once, so the second start does not mention it.
    expect((await box.norvd(['start'])).out).toBe('✓ norvd läuft\n');
  });
});
