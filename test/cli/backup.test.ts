/*
 * Runs the real command line tool in a box that is opened anew for each test, and checks what
 * backup, export, restore, move and doctor print, leave on the disk and return as exit code.
 * Usually a short start and stop of the daemon creates the data folder, then the test adds files,
 * mounts or settings, and then the commands run. Where the moment or a failure matters, a script
 * in the `bin` folder of the box takes the place of `tar`, `scp` or `ssh` and interferes. The last
 * test needs no box and interrupts an export directly on this machine.
 */
import { spawn } from 'node:child_process';
import { randomBytes } from 'node:crypto';
import { once } from 'node:events';
import {
  existsSync,
  linkSync,
  mkdirSync,
  readdirSync,
  readFileSync,
  rmSync,
  symlinkSync,
  writeFileSync,
} from 'node:fs';
import { join } from 'node:path';
import Database from 'better-sqlite3';
import { beforeEach, describe, expect, test } from 'vitest';
import { decrypt } from '../../server/src/base/encryption.ts';
import { filesIn, writeFiles } from '../../server/src/services/installation/import/testing.ts';
import { decodeMasterKey } from '../../server/src/services/vault/material.ts';
import { isolatedEnv } from '../daemon/environment.ts';
import { COMMAND_LINE_TOOL } from '../daemon/start.ts';
import { hasPrograms } from '../programs.ts';
import { scratchFolder } from '../scratch-folder.ts';
import { type Box, canBox, openBox, playDaemon, until } from './box.ts';

/**
 * Paths as the programs in the box see them. Node functions of the test itself need them
 * translated by `box.path`.
 */
const DATA = '/var/lib/norv';
const ENV = '/opt/norv/norv.env';
const DAEMON = 'http://127.0.0.1:4317';
/**
 * Compared as a whole, line break included, so a command that prints anything else to its error
 * output fails as well.
 */
const NO_ROOM = `✗ Kein Backup geschrieben: Der Platz reicht nicht. Lösch alte Backups in ${DATA}/backups, oder vergrößere die Platte.\n`;
const SECRET = 'sk-GUTERSCHLUESSEL0123456789';
/** The settings of a daemon with a relay key. No relay runs at this address. */
const WITH_RELAY_KEY = { NORV_NOSTR: 'on', NORV_RELAY_URL: 'ws://127.0.0.1:9' };

// Where no box can be opened, these tests are skipped instead of failing. The test behind the
// block runs anyway.
describe.runIf(canBox())('backups', () => {
  let box: Box;
  beforeEach(async () => {
    box = await openBox();
    // Tests that need other settings overwrite the whole file, which is why they repeat
    // `NORV_MODE`.
    box.write(ENV, 'NORV_MODE=local\n');
  });

  // Gives the outside path of an entry in the data folder, for Node's file functions. Commands
  // that run in the box get `${DATA}/…` instead.
  const data = (...names: string[]) => box.path(join(DATA, ...names));
  /** The files in the folder of the backups, except the note about entries that are missing in the newest one. */
  const backups = () =>
    readdirSync(data('backups'))
      .filter((name) => name !== 'left-out.json')
      .sort();

  // Reads the token of the command line anew for each call, because it changes when the daemon
  // starts again. Any status but 200 throws with the path and the answer, so a failed preparation
  // shows up here and not in a later expectation.
  async function ask<T>(method: string, path: string, body: object, headers = {}): Promise<T> {
    const reply = await box.ask(`${DAEMON}${path}`, {
      method,
      headers: {
        'content-type': 'application/json',
        'x-norv-cli': box.read(`${DATA}/cli.token`),
        ...headers,
      },
      body: JSON.stringify(body),
    });
    if (reply.status !== 200) throw new Error(`${path}: ${reply.status} ${reply.body}`);
    return JSON.parse(reply.body);
  }

  /** Stores a secret, pairs a phone and returns the phone's token. */
  async function useDaemon(): Promise<string> {
    await ask('PUT', '/api/harness/codex/api-key', { key: SECRET });
    const { code } = await ask<{ code: string }>('POST', '/api/devices/pairing-code', {});
    const values = { code, deviceName: 'Handy', platform: 'ios' };
    return (await ask<{ token: string }>('POST', '/api/devices/pair', values)).token;
  }

  /** Returns the stored secrets, opened with the key in the data folder. */
  function storedSecrets(): string[] {
    // SQLite cannot open a file of the box by its outside path.
    const db = new Database(readFileSync(data('norv.db')));
    // `pluck` returns the bare column, here one JSON text for each secret. Only the main file was
    // read, not `norv.db-wal` beside it, so this is meant for a moment when no daemon is writing,
    // such as right after a restore.
    const materials = db.prepare<[], string>('SELECT material FROM secret_versions').pluck().all();
    db.close();
    const key = decodeMasterKey(box.read(`${DATA}/master.key`)) ?? Buffer.alloc(32);
    return materials.map((material) => decrypt(key, JSON.parse(material)));
  }

  /** Waits for the relay's public key, because the bridge to the relay starts a little later than the daemon. */
  const relayKey = () =>
    until(async () => /norvd-Pubkey: (\w{10,})/.exec((await box.norvd(['relay'])).out)?.[1]);

  // The phases build on each other: fill and back up, wipe and restore with the same key, restore
  // on a server with a key of its own, and finally put the right key back. `token`, `pubkey` and
  // `key` come from the first phase and are the measure for the later ones.
  test('a used data folder comes back, and on a new server only with its own key', async () => {
    let daemon = await box.startDaemon(WITH_RELAY_KEY);
    const token = await useDaemon();
    const pubkey = await relayKey();

    // An `ü` takes two bytes, so the path has 11 + 2 × 121 + 60 = 313 bytes. That is more than the
    // plain name fields of a tar header can hold.
    const long = `projects/p/${`${'ü'.repeat(60)}/`.repeat(2)}${'n'.repeat(60)}`;
    // `README` and `Readme` in one folder would be the same file on a disk that ignores case, so
    // the second is left out and reported. The `Readme` in `projects/q` has no such twin and
    // stays. The star in `Übung*.txt` must count as a character of the name and not as a pattern.
    writeFiles(box.path(DATA), {
      'projects/p/README': 'first',
      'projects/p/Readme': 'second',
      'projects/p/Übung*.txt': 'ü',
      'projects/q/Readme': 'another',
      'work/relay/.secret': 'of an agent',
      [long]: 'long',
      // The work of a deleted agent and an archived project, beside what only this installation may keep.
      'archive/ada-2026/members/usr_1/contract.pdf': 'contract',
      'archive/projects/house-2026/invoice.pdf': 'invoice',
      'archive/norv.env-2026': 'NORV_SECRETS_MASTER_KEY=x',
      'archive/before-import-2026/master.key': 'x',
    });
    // Opening a named pipe blocks until somebody writes to it, so a backup that tried to read this
    // one would hang.
    await box.run(['mkfifo', `${DATA}/projects/p/fifo`]);
    // Three links with different fates: the relative one comes back, the one with an absolute
    // target is packed but refused by the restore, and the hard link comes back with the content
    // of `README`.
    symlinkSync('README', data('projects/p/link'));
    symlinkSync('/etc/passwd', data('projects/p/outside'));
    linkSync(data('projects/p/README'), data('projects/p/hard'));
    // The backup is written while the answer streams.
    const { chat } = await ask<{ chat: { id: string } }>('POST', '/api/agents', {
      name: 'Ada',
      role: 'Rechnet',
    });
    await ask('POST', `/api/chats/${chat.id}/messages`, { text: 'Erzähl mir etwas Langes' });
    const { out, err, code } = await box.norvd(['backup', '--auto']);
    expect([code, err, out]).toEqual([
      0,
      '',
      '! Nicht im Backup, weil es sich so nicht einspielen ließe: projects/p/fifo, projects/p/Readme\n',
    ]);
    await daemon.stop();
    const [name = ''] = backups();
    expect(backups()).toEqual([expect.stringMatching(/^norv-[\dT-]{19}\.tar\.gz$/)]);
    // The output of a nightly backup goes unread, so `doctor` repeats what the backup lacks.
    expect((await box.norvd(['doctor'])).out).toMatch(
      /! D601 {2}letztes Backup vor .*, aber ohne projects\/p\/fifo, projects\/p\/Readme /,
    );
    // The copy lies outside the data folder, because `wipe` empties that folder together with its
    // backups.
    await box.run(['cp', `${DATA}/backups/${name}`, `${box.home}/saved.tar.gz`]);
    const { out: listed } = await box.run(['tar', '-tzf', `${box.home}/saved.tar.gz`]);
    // Nothing here may be listed. The pattern hits files directly in `archive`, such as
    // `archive/norv.env-2026`, but not `archive/ada-2026/members/usr_1/contract.pdf`, because
    // another slash follows. The work of deleted agents is thus allowed to travel along, and old
    // settings and keys are not.
    expect(
      listed.match(/^.*(?:archive\/[^/]*|before-import.*|project-git.*|norv\.env.*|master\.key)$/gm),
    ).toBeNull();
    // The pipe is not in the backup, so it must not be part of the state that is expected back.
    rmSync(data('projects/p/fifo'));
    const without = ['backups', 'archive', 'import-pending', 'norv.db', 'norv.db-wal', 'norv.db-shm'];
    // `before` is what the restore has to bring back. `Readme` was left out of the backup and
    // `outside` is refused on the way in, so both are taken out. The database is compared by its
    // secrets and messages further down and not by its bytes.
    const {
      'projects/p/Readme': _twin,
      'projects/p/outside': _link,
      ...before
    } = filesIn(box.path(DATA), without);

    const key = box.read(`${DATA}/master.key`);
    const wipe = () => {
      for (const entry of readdirSync(box.path(DATA))) rmSync(data(entry), { recursive: true, force: true });
    };
    wipe();
    // The backup holds no master key, so only the key is put back by hand. With it the stored
    // secrets can be opened, which is the condition for code 0 and for the start of the service.
    box.write(`${DATA}/master.key`, key, 0o600);
    // Called for its effect alone: the list that is read after the restore is expected to hold the
    // calls of the restore, whatever ran before.
    box.calls();
    // From here on, the call `systemctl start norvd` brings up a daemon, which has to be ended
    // before the test starts one itself.
    const endDaemon = await playDaemon(box, 'systemctl start norvd');
    const restored = await box.norvd(['restore', `${box.home}/saved.tar.gz`]);
    // The service runs when the command says so.
    expect((await box.ask(`${DAEMON}/api/health`)).status).toBe(200);
    await endDaemon();
    expect([restored.code, restored.err]).toEqual([0, '']);
    expect(restored.out).toContain(
      '! Verknüpfung nicht übernommen: projects/p/outside -> /etc/passwd (absolutes Ziel)\n',
    );
    // This machine has never known the phone.
    expect(restored.out).toMatch(
      /\n✓ Eingespielt\. Vorheriger Stand: .*\/archive\/before-import-.*\n! Diese Geräte dürfen wieder herein\. .*: norvd devices remove <gerät>\nID .*\ndev_\w+ +Handy +\d.*\n✓ norvd läuft\n$/,
    );
    // The order is part of the check: the service has to stand still before its data is exchanged,
    // and starts once the data is in place.
    expect(box.calls().filter((call) => call.startsWith('systemctl'))).toEqual([
      'systemctl stop norvd',
      'systemctl start norvd',
    ]);
    expect(box.read(`${DATA}/archive/ada-2026/members/usr_1/contract.pdf`)).toBe('contract');
    expect(box.read(`${DATA}/archive/projects/house-2026/invoice.pdf`)).toBe('invoice');
    const after = filesIn(box.path(DATA), without);
    // Ignore files that belong to one installation or change with every start.
    const { 'norvd.log': _log, 'cli.token': _token, ...expected } = before;
    // `toMatchObject` allows the folder to hold more files than before, but none of the expected
    // ones may be missing or differ.
    expect(after).toMatchObject(
      Object.fromEntries(Object.entries(expected).filter(([path]) => !/^(?:relay|\.git)\//.test(path))),
    );
    expect(storedSecrets()).toContain(SECRET);
    daemon = await box.startDaemon(WITH_RELAY_KEY);
    expect(await relayKey()).toBe(pubkey);
    // The header names a sender from elsewhere, so the request depends on the token of the phone.
    // The phone was paired before the backup and must get in again without a new pairing.
    const outside = { authorization: `Bearer ${token}`, 'x-forwarded-for': '203.0.113.7' };
    const messages = await box.ask(`${DAEMON}/api/chats/${chat.id}/messages`, { headers: outside });
    expect([messages.status, messages.body]).toEqual([
      200,
      expect.stringContaining('Erzähl mir etwas Langes'),
    ]);

    // A restore is refused while the daemon runs.
    expect((await box.norvd(['restore', `${box.home}/saved.tar.gz`])).err).toMatch(/^✗ norvd läuft noch/);
    await daemon.stop();

    // Changes the version that the backup states and packs it again, so the restore meets a backup
    // from a newer Norvd and has to point to the update.
    const newer = `cd $(mktemp -d) && tar -xzf ${box.home}/saved.tar.gz &&
      sed -i 's/"version": .*,/"version": "99.0.0",/' BACKUP.json && tar -czf ${box.home}/newer.tar.gz *`;
    await box.run(['sh', '-c', newer]);
    expect((await box.norvd(['restore', `${box.home}/newer.tar.gz`])).err).toMatch(
      /^✗ Das Backup ist von Norvd 99\.0\.0, .*: norvd update\n$/,
    );

    // A new server has made a key of its own.
    wipe();
    await (await box.startDaemon()).stop();
    // This mark belongs to the key of the new server. After the restore the data needs another
    // key, so the mark must be gone, as is checked below.
    box.write(`${DATA}/.master-key-backed-up`, '');
    const ownKey = box.read(`${DATA}/master.key`);
    box.calls();
    const foreign = await box.norvd(['restore', `${box.home}/saved.tar.gz`]);
    // The data has been exchanged, as `Vorheriger Stand` in the output shows. Still the command
    // ends with 1 and does not start the service, because the key does not fit and the former
    // server may still be running with the same agents.
    expect([foreign.code, foreign.err]).toEqual([
      1,
      `✗ Die gespeicherten Zugänge gehören zu einem anderen Master-Key. Läuft Norvd noch dort, woher das Backup kommt, halte es an. Sonst gehen Mails zweimal hinaus. Schreib den gesicherten Schlüssel nach ${DATA}/master.key, dann: norvd start\n`,
    ]);
    expect(box.calls()).not.toContain('systemctl start norvd');
    expect(box.exists(`${DATA}/.master-key-backed-up`)).toBe(false);
    // The new server's own data can only come back with their own key, which is about to be overwritten.
    const replaced = /Vorheriger Stand: (\S+)\n/.exec(foreign.out)?.[1];
    expect(box.read(`${replaced}/master.key`)).toBe(ownKey);
    // The machine may start the daemon anyway, for example after a power cut.
    daemon = await box.startDaemon(WITH_RELAY_KEY);
    // With the wrong key the daemon cannot use the stored relay key and shows up under another
    // public key. It must not overwrite the stored one while doing so: once the right key is back,
    // the former `pubkey` is expected again.
    expect(await relayKey()).not.toBe(pubkey);
    const keyFinding = async () => /^. D501 .*/m.exec((await box.norvd(['doctor'])).out)?.[0];
    expect(await keyFinding()).toContain('✗ D501  Ein gespeicherter Zugang gehört zu einem anderen');
    await daemon.stop();
    // A key that is cut off is another case than a whole key that does not fit, and the doctor has
    // to tell the two apart.
    box.write(`${DATA}/master.key`, key.slice(0, 40), 0o600);
    expect(await keyFinding()).toContain(`✗ D501  Der Master-Key in ${DATA}/master.key ist ungültig`);
    // An unusable key does not stop an export. The package is written, but the output must say
    // that the key is not in it.
    expect((await box.norvd(['export', `${box.home}/incomplete.tar.gz`])).out).toMatch(
      /^✓ Backup: .* MB\)\n! Das Paket enthält keinen Master-Key/,
    );
    box.write(`${DATA}/master.key`, key, 0o600);
    daemon = await box.startDaemon(WITH_RELAY_KEY);
    expect(await relayKey()).toBe(pubkey);
    // Either sign will do here, since only the error about the key has to be gone.
    expect(await keyFinding()).toMatch(/^[✓!] /);

    // After a power cut during a restore, the daemon has started by itself.
    const reverted = { id: 'imp_1', at: new Date().toISOString(), error: 'Unterbrochen' };
    box.write(`${DATA}/import-pending/last.json`, JSON.stringify(reverted));
    expect((await box.norvd(['status'])).out).toMatch(/\n {2}Einspielen +Unterbrochen\n/);
    await daemon.stop();
  });

  test.runIf(hasPrograms('bsdtar'))('with macOS tar, only unrestorable files are left out', async () => {
    await (await box.startDaemon()).stop();
    // The first file has the name and place of the description that the backup adds itself, so it
    // has to give way. The same name one folder deeper is in nobody's way and stays.
    writeFiles(box.path(DATA), {
      'BACKUP.json': 'of an agent',
      'work/BACKUP.json': 'kept',
      'work/a\\b': 'x',
    });
    // The link puts the archiver of macOS under the name `tar`, so the tool works with it without
    // knowing.
    await box.run(['ln', '-s', '/usr/bin/bsdtar', `${box.home}/bin/tar`]);
    const { code, out } = await box.norvd(['backup']);
    expect([code, out]).toEqual([0, expect.stringMatching(/ließe: work\/a\\b, BACKUP\.json\n✓ Backup: /)]);
    const { out: listed } = await box.run(['tar', '-tzf', `${DATA}/backups/${backups()[0]}`]);
    // The entry without `./` is the backup's own description. A third entry would mean that the
    // agent's file had been packed too, and that one would overwrite the other when unpacked.
    expect(listed.match(/^.*BACKUP\.json$/gm)).toEqual(['./work/BACKUP.json', 'BACKUP.json']);
  });

  test('backups that run at the same time do not disturb each other', async () => {
    await (await box.startDaemon()).stop();
    // The three runs can end in one, two or three files, depending on how many seconds they cover.
    // Each of them has to succeed without a message, even if another run writes to the same name.
    const results = await Promise.all([1, 2, 3].map(() => box.norvd(['backup'])));
    expect(results.map(({ code, err }) => [code, err])).toEqual(Array(3).fill([0, '']));
    // Backups of the same second have the same name.
    expect(backups().join()).toMatch(/^norv-[\dT-]{19}\.tar\.gz(?:,norv-[\dT-]{19}\.tar\.gz){0,2}$/);
  });

  test('somebody who notices a loss, saves first and restores a day later still has the last good state', async () => {
    const daemon = await box.startDaemon();
    const finding = async () => /[✓!] D601 .*/.exec((await box.norvd(['doctor'])).out)?.[0];
    expect(await finding()).toMatch(/^! D601 {2}noch kein Backup\. .*\/guides\/backup {2}/);
    await daemon.stop();
    // The disk was full, so the projects have moved to a larger one.
    box.write('/var/lib/large/p/letter', 'written');
    // `projects` is now a relative link that leads out of the data folder. A backup that stored
    // just the link would lose the letter.
    await box.run(['sh', '-c', `cd ${DATA}; rmdir projects; ln -s ../large projects`]);
    const clock = `${box.home}/clock`;
    const NODE_OPTIONS = `--import=${join(import.meta.dirname, '../daemon/clock.mjs')}`;
    // Runs the tool at another time. The clock file holds the hour in milliseconds, so 24 becomes
    // 86,400,000, and the module that `NODE_OPTIONS` loads finds the file through `CLOCK_FILE`.
    const at = (hour: number, ...args: string[]) => {
      box.write(clock, String(hour * 3_600_000));
      return box.norvd(args, { env: { NODE_OPTIONS, CLOCK_FILE: clock } });
    };
    await at(0, 'backup', '--auto');
    // The only backup that still has the letter, which is deleted in the next step.
    const [good = ''] = backups();
    rmSync(data('projects/p/letter'));
    await at(1, 'backup');
    // With the backups of hours 0 and 1 this makes four. The three later ones lack the letter, so
    // clearing out old backups must not touch the first one yet.
    for (const night of [24, 48]) await at(night, 'backup', '--auto');
    expect(backups()).toHaveLength(4);
    expect(await at(49, 'restore', `${DATA}/backups/${good}`, '--no-start')).toMatchObject({ err: '' });
    // The letter was deleted from the larger disk, so its content can only come from the archive.
    // It is read through the link `projects`.
    expect(box.read(`${DATA}/projects/p/letter`)).toBe('written');
    expect(await finding()).toMatch(/^✓ /);

    // A restore was killed while it exchanged the data.
    box.write(`${DATA}/import-pending/marker.json`, '{"id":"imp_1","state":"applying"}');
    // While a marker is there, the data may be half old and half new. A backup of that state is
    // refused, and the number of backups stays at four.
    expect((await box.norvd(['backup'])).err).toMatch(/^✗ Im Datenordner wartet noch ein Import /);
    // A rollback that failed is worse than an import that waits: the data folder is incomplete,
    // and the message has to lead to the guide.
    box.write(`${DATA}/import-pending/marker.json`, '{"id":"imp_1","error":"x","rollbackFailed":true}');
    expect((await box.norvd(['backup'])).err).toMatch(/^✗ Der Datenordner ist .* unvollständig\.\n.*d602\n$/);
    expect(backups()).toHaveLength(4);
    rmSync(data('import-pending/marker.json'));
    // The link now points to nothing, as if a disk were not plugged in. This must not be mistaken
    // for an installation without any backup, so both the command and the doctor say that the
    // folder is not readable.
    await box.run(['sh', '-c', `cd ${DATA}; mv backups ../saved; ln -s /mnt/stick/backups backups`]);
    expect((await box.norvd(['backup'])).err).toMatch(/^✗ \S+\/backups ist nicht lesbar\. Ist die Platte /);
    expect(await finding()).toMatch(/^! D601 {2}\S+\/backups ist nicht lesbar\./);
  });

  test.runIf(hasPrograms('script', 'bsdtar'))(
    'an export asks before it replaces a file, and says when a stick is full or takes no such large file',
    async () => {
      await (await box.startDaemon()).stop();
      const stick = `${box.home}/stick`;
      const tar = `${box.home}/bin/tar`;
      // 8 KB are too little for any package, so the archiver runs out of room on the stick while
      // the data folder has plenty.
      await box.run(['sh', '-c', `mkdir ${stick}; mount -t tmpfs -o size=8k stick ${stick}`]);
      // The archiver of macOS does not say why it could not write.
      for (const archiver of ['/usr/bin/tar', '/usr/bin/bsdtar']) {
        await box.run(['ln', '-sf', archiver, tar]);
        expect(await box.norvd(['export', stick])).toMatchObject({
          code: 1,
          out: '',
          err: `✗ Kein Paket geschrieben: In ${stick} reicht der Platz nicht. Lösch dort etwas, oder nimm einen anderen Datenträger.\n`,
        });
        // The half-written file must be removed after the failure. Otherwise the stick would stay
        // full, and the second archiver would start under other conditions.
        expect(readdirSync(box.path(stick))).toEqual([]);
      }
      await box.run(['mount', '-o', 'remount,ro', stick]);
      // A stick without write access and a folder that does not exist both mean that nothing can
      // be written there, and get the same kind of message.
      for (const file of [stick, `${stick}/missing/alles.tar.gz`]) {
        expect((await box.norvd(['export', file])).err).toMatch(
          /^✗ Kein Paket geschrieben: .* lässt sich nichts/,
        );
      }
      await box.run(['sh', '-c', `umount ${stick}; rm ${tar}`]);
      // The stand-in for the archiver ends as if its file had reached the largest size on FAT32.
      const limited = `#!/bin/sh\ncase $1 in -czf) truncate -s 4294967295 "$2"; exit 2 ;; esac\nexec /usr/bin/tar "$@"\n`;
      // Only the call with `-czf` is changed: it makes a file of 4,294,967,295 bytes, which is
      // 2^32 − 1, and ends with code 2 without a word. The tool therefore has to find the reason
      // in the size of the file. `truncate` writes no data, so the file takes up hardly any room.
      box.write(tar, limited, 0o755);
      expect((await box.norvd(['export', stick])).err).toMatch(/ höchstens 4 GB groß sein\. .* exFAT /);
      rmSync(box.path(tar));

      const file = `${box.home}/alles.tar.gz`;
      box.write(file, 'earlier');
      const typed = `stty cols 100; ${process.execPath} ${box.tool} export ${file}`;
      /** Presses a key at the question on a terminal. */
      const answer = async (key: string) => {
        // `script` gives the tool a terminal of its own, since it asks only there. What it prints
        // arrives in the standard output of `script`.
        const terminal = box.start(['script', '-qec', typed, '/dev/null']);
        let said = '';
        // The key is pressed when „Nein“ appears for the first time, because the question has to
        // be on the screen first. `said` grows only after the check, so the text with the question
        // triggers the key and later output does not press it again.
        terminal.stdout?.on('data', (text) => {
          if (!said.includes('Nein') && String(text).includes('Nein')) terminal.stdin?.write(key);
          said += text;
        });
        await once(terminal, 'close');
        return said;
      };
      // Enter takes the preselected answer, which has to be the harmless one: the file keeps its
      // content.
      expect(await answer('\r')).toMatch(/alles\.tar\.gz gibt es schon\. Ersetzen\?.*Nichts exportiert\./s);
      expect(box.read(file)).toBe('earlier');
      expect(await answer('y')).toContain('✓');
      expect(box.read(file)).not.toBe('earlier');
      // Without a terminal, nobody can be asked.
      expect(await box.norvd(['export', file])).toMatchObject({ code: 0, err: '' });
      // An empty argument, such as a script's empty variable, counts as no target.
      await box.run(['sh', '-c', `cd ${stick}/..; ${process.execPath} ${box.tool} export ""`]);
      // The command ran in `${stick}/..`, which is the home folder of the box. Without a target
      // the package lands in the working folder under a name with the time.
      expect(readdirSync(box.path(box.home)).join()).toMatch(/norv-export-[\d-]+\.tar\.gz/);
      // None of these exports may leave anything in the folder of the backups, where it would
      // count as one of them.
      expect(backups()).toEqual([]);
    },
  );

  test('a project has its whole history in a backup, although an agent goes on committing', async () => {
    await (await box.startDaemon()).stop();
    const project = `${DATA}/projects/p`;
    // Name and mail are passed with each call, so no settings of git are needed.
    // `safe.directory=*` lets git work in a folder that belongs to another user.
    const git = 'git -c user.name=Ida -c user.email=ida@example.test -c safe.directory=*';
    // `date +%N` writes the nanoseconds, so that the note differs each time. With an unchanged
    // file git would refuse to commit.
    const commit = `cd ${project} && date +%N > note.txt && ${git} add note.txt && ${git} commit -qm Notiz`;
    const start = `${git} init -q ${project}; for i in $(seq 30); do ${commit}; done`;
    expect((await box.run(['sh', '-ec', start])).err).not.toContain('fatal');
    // Commits again and again while the archiver reads.
    const archiver = `#!/bin/sh
      case $1 in -czf) set -- "$@" --checkpoint=5 --checkpoint-action=exec=${box.home}/commit ;; esac
      exec /usr/bin/tar "$@"`;
    // GNU tar runs this script after every 5 records, which are 50 KB at its usual 10 KB each, so
    // that commits fall into the middle of the reading.
    box.write(`${box.home}/commit`, `#!/bin/sh\n${commit}`, 0o755);
    box.write(`${box.home}/bin/tar`, archiver, 0o755);
    expect(await box.norvd(['backup'])).toMatchObject({ code: 0, err: '' });

    const count = `${git} rev-list --count HEAD`;
    // `fsck` goes through the unpacked repository and complains about objects that are missing or
    // damaged. Its output comes before the number, so an output of just `30` means that it found
    // nothing.
    const restore = `mkdir ${box.home}/restored; tar -xzf ${DATA}/backups/${backups()[0]} -C ${box.home}/restored
      cd ${box.home}/restored/projects/p; ${git} fsck --no-dangling; ${count}`;
    const [restored, present] = [restore, `cd ${project}; ${count}`].map((command) =>
      box.run(['sh', '-c', command]),
    );
    // The 30 commits from before the backup are all there, and the empty error output shows that
    // nothing they refer to is missing.
    expect(await restored).toEqual({ code: 0, err: '', out: '30\n' });
    // Proves that commits were in fact made during the backup. Without this the test would also
    // pass if the script had never run.
    expect(Number((await present)?.out)).toBeGreaterThan(30);
  });

  test('a backup holds each file with its own content, although git moves objects into packs meanwhile', async () => {
    await (await box.startDaemon()).stop();
    const objects = `${DATA}/work/p/.git/objects`;
    // Thirty folders with one object each. The content is random so that it does not shrink when
    // packed and the archiver has enough to do.
    const start = `mkdir -p ${objects}; cd ${objects}
      for i in $(seq 10 39); do mkdir $i; head -c 100000 /dev/urandom > $i/object$i; done; mkdir pack`;
    await box.run(['sh', '-c', start]);
    // Each call moves the first and the last object that still lie in a numbered folder. An
    // archiver that simply walks through the folders could thus meet an object in both places, or
    // in neither.
    box.write(
      `${box.home}/pack`,
      `#!/bin/sh\ncd ${objects}; mv $(ls -d [0-9]*/* | sed -n '1p;$p') pack`,
      0o755,
    );
    const archiver = `#!/bin/sh
      case $1 in -czf) set -- "$@" --checkpoint=20 --checkpoint-action=exec=${box.home}/pack ;; esac
      exec /usr/bin/tar "$@"`;
    box.write(`${box.home}/bin/tar`, archiver, 0o755);
    // The archiver would also store a new file as a link if it has the inode number of one that was just deleted.
    writeFiles(box.path(DATA), { 'agents/a': 'x' });
    // Two names for one file that were there from the start. They too must arrive as two files
    // with their own content, as the next check shows.
    linkSync(data('agents/a'), data('agents/b'));
    expect(await box.norvd(['backup'])).toMatchObject({ code: 0, err: '' });
    // Prints each unpacked file that has more than one name, and then the number of different
    // object names. An output of just `30` therefore means that no file was stored as a link to
    // another, not even `agents/b`, and that no object is missing.
    const unpack = `mkdir ${box.home}/unpacked; cd ${box.home}/unpacked
      tar -xzf ${DATA}/backups/${backups()[0]}; find . -type f -links +1
      find work/p -type f -printf '%f\\n' | sort -u | wc -l`;
    expect((await box.run(['sh', '-c', unpack])).out).toBe('30\n');
  });

  test.runIf(hasPrograms('bsdtar'))(
    'with macOS tar, nothing is missing, although git removes folders meanwhile',
    async () => {
      await (await box.startDaemon()).stop();
      const objects = `${DATA}/work/p/.git/objects`;
      // The two digits of the folder and the 38 of the file make 40 characters, which is the form
      // of a git object's name.
      const start = `mkdir -p ${objects}/pack; cd ${objects}
        for i in $(seq 10 39); do mkdir $i; head -c 100000 /dev/urandom > $i/$(printf %038d $i); done`;
      await box.run(['sh', '-c', start]);
      // One folder comes before `p` and one after it. If `z` were missing, the walk would have
      // ended at the folders that vanished.
      writeFiles(box.path(DATA), { 'work/a/first': 'x', 'work/z/last': 'x' });
      // Moves the objects of the folders 20 to 39 and removes these folders, so 20 of the 30
      // disappear from their old place. The folders 10 to 19 stay as they are.
      box.write(`${box.home}/pack`, `#!/bin/sh\ncd ${objects}; mv [23]?/* pack; rmdir [23]?`, 0o755);
      // Git packs the objects once the archiver has written a third of them.
      const archiver = `#!/bin/bash
        [ "$1" = -czf ] || exec /usr/bin/bsdtar "$@"
        file=$2; shift 2; set -o pipefail
        /usr/bin/bsdtar -czf - "$@" | { head -c 1000000; ${box.home}/pack >/dev/null 2>&1; cat; } > "$file"`;
      // `bsdtar` is given no checkpoints here, so its output is held up instead: 1,000,000 bytes
      // pass, the objects move, and the rest follows. `pipefail` makes the script end with the
      // code of the archiver, which the pipe would hide.
      box.write(`${box.home}/bin/tar`, archiver, 0o755);
      const { code, out } = await box.norvd(['backup']);
      // The pattern allows a single line, so a warning about the folders that vanished would fail
      // the test too.
      expect([code, out]).toEqual([0, expect.stringMatching(/^✓ Backup: [^\n]*\n$/)]);
      const unpack = `mkdir ${box.home}/unpacked; cd ${box.home}/unpacked; tar -xzf ${DATA}/backups/${backups()[0]}
        find work/p -type f -printf '%f\\n' | sort -u | wc -l; ls work`;
      expect((await box.run(['sh', '-c', unpack])).out).toBe('30\na\np\nz\n');
    },
  );

  test('a backup is written again if git has replaced a pack meanwhile', async () => {
    await (await box.startDaemon()).stop();
    const packs = 'work/p/.git/objects/pack';
    writeFiles(box.path(DATA), { [`${packs}/pack-0c.pack`]: 'objects' });
    // 5 MB of random bytes keep the archiver busy between listing the folder and reaching
    // `pack-0c.pack`.
    await box.run(['sh', '-c', `head -c 5000000 /dev/urandom > ${DATA}/${packs}/pack-0b.pack`]);
    // While the archiver reads the first pack, the second one gets a name that it has not listed.
    const replace = `#!/bin/sh\ncd ${DATA}/${packs}; [ ! -e pack-0c.pack ] || mv pack-0c.pack pack-0a.pack`;
    box.write(`${box.home}/replace`, replace, 0o755);
    const archiver = `#!/bin/sh
      case $1 in -czf) set -- "$@" --checkpoint=200 --checkpoint-action=exec=${box.home}/replace ;; esac
      exec /usr/bin/tar "$@"`;
    // 200 records of 10 KB are about 2 MB, so the renaming falls into the 5 MB of `pack-0b.pack`.
    // The script does nothing once `pack-0c.pack` is gone, so the next attempt runs undisturbed
    // and finds the new name.
    box.write(`${box.home}/bin/tar`, archiver, 0o755);
    expect(await box.norvd(['backup'])).toMatchObject({ code: 0, err: '' });
    const file = `${DATA}/backups/${backups()[0]}`;
    expect((await box.run(['tar', '-xzOf', file, `./${packs}/pack-0a.pack`])).out).toBe('objects');
  });

  test('a file that cannot be read counts as missing', async () => {
    await (await box.startDaemon()).stop();
    // The file belongs to another user and only its owner may read it. For root this is no
    // obstacle until the rights are taken away below.
    await box.run(['install', '-D', '-m', '600', '-o', 'nobody', '/dev/null', `${DATA}/work/Müller.pdf`]);
    // Files of the kernel end before their stated size, like those on a broken part of a disk.
    box.write(`${DATA}/work/Rechnung.pdf`, '');
    await box.run(['mount', '--bind', '/sys/kernel/uevent_seqnum', `${DATA}/work/Rechnung.pdf`]);
    // Without these rights, root can read only its own files.
    const limited = ['setpriv', '--bounding-set=-dac_override,-dac_read_search', process.execPath, box.tool];
    // Unreadable files do not make a nightly backup fail: it ends with 0, and their names have to
    // show up in the doctor's finding.
    expect(await box.run([...limited, 'backup', '--auto'])).toMatchObject({ code: 0 });
    expect((await box.norvd(['doctor'])).out).toMatch(
      /! D601 .*, aber ohne work\/Müller\.pdf, work\/Rechnung\.pdf /,
    );
  });

  test('a disk that fills up leaves the older backups alone', async () => {
    await (await box.startDaemon()).stop();
    await box.run(['mkdir', '-p', `${DATA}/backups`]);
    await box.run(['mount', '-t', 'tmpfs', '-o', 'size=12m', 'small', `${DATA}/backups`]);
    const older = ['norv-2026-01-01T00-00-00.tar.gz', 'norv-2026-01-01T12-00-00.tar.gz'];
    writeFiles(data('backups'), Object.fromEntries(older.map((name) => [name, 'x'])));
    // Random bytes hardly shrink, so 30 MB cannot fit into the 12 MB of the small disk, and the
    // room runs out at the latest during the writing.
    await box.run(['sh', '-c', `head -c 30000000 /dev/urandom > ${DATA}/work/large`]);
    const { code, err } = await box.norvd(['backup']);
    expect([code, err]).toEqual([1, NO_ROOM]);
    // The older backups must not be deleted to make room, and no unfinished file may remain. The
    // note about the failure stands first because the list is sorted by name.
    expect(backups()).toEqual(['backup-failure.json', ...older]);
  });

  test('no backup takes the last 500 MB of the disk, and the doctor tells why there is none', async () => {
    await (await box.startDaemon()).stop();
    // The mount hides what lies in the folder, so the data is moved away first and copied back
    // afterwards.
    await box.run(['sh', '-c', `mv ${DATA} ${box.home}/moved; mkdir ${DATA}`]);
    await box.run(['mount', '-t', 'tmpfs', '-o', 'size=620m', 'small', DATA]);
    const older = ['norv-2026-01-01T03-30-00.tar.gz', 'norv-2026-01-02T03-30-00.tar.gz'];
    // Random bytes take up as much room in the backup as on the disk, so the sums below hold.
    const fill = (file: string, bytes: number) => `head -c ${bytes} /dev/urandom > ${DATA}/${file}`;
    const files = older.map((name) => fill(`backups/${name}`, 20_000_000));
    // The disk has about 650 MB. The large file and the two older backups take 100 MB, so 550 MB
    // are free. A backup of another 60 MB would leave 490 MB, which is just under the limit.
    await box.run([
      'sh',
      '-c',
      `cp -a ${box.home}/moved/. ${DATA}; mkdir -p ${DATA}/backups; ${fill('work/large', 60_000_000)}; ${files.join('; ')}`,
    ]);
    const finding = async () => /D601 .*/.exec((await box.norvd(['doctor'])).out)?.[0];

    expect(await box.norvd(['backup', '--auto'])).toMatchObject({ code: 1, err: NO_ROOM });
    expect(backups()).toEqual(['backup-failure.json', ...older]);
    expect(await finding()).toMatch(
      /letztes Backup vor \d+ h, seitdem reicht der Platz nicht \(.*\/backups\)/,
    );
    // The database alone would not fit.
    await box.run(['sh', '-c', fill('work/more', 55_000_000)]);
    // 55 MB more bring the free room down to about 495 MB, so the limit is already passed before
    // anything is written.
    expect(await box.norvd(['backup', '--auto'])).toMatchObject({ code: 1, err: NO_ROOM });

    // Without these files about 590 MB are free, and a backup of 60 MB leaves 530 MB.
    for (const path of ['work/more', ...older.map((name) => `backups/${name}`)]) rmSync(data(path));
    expect(await box.norvd(['backup', '--auto'])).toMatchObject({ code: 0, err: '' });
    // One entry means that the new backup is there and that the note about the failure is gone.
    expect(backups()).toHaveLength(1);
    expect(await finding()).toMatch(/letztes Backup vor weniger als 1 h$/);
    // The disk is now so full that SQLite can't even open the database.
    await box.run(['sh', '-c', fill('work/rest', 700_000_000)]);
    // The target lies on another disk with enough room. The message is the same because the export
    // already fails at the database in the full data folder.
    expect(await box.norvd(['export', `${box.home}/all.tar.gz`])).toMatchObject({ code: 1, err: NO_ROOM });
  });

  test('the data folder of a checkout is not taken for that of the daemon, which was started with another', async () => {
    // Without the settings file the tool picks the data folder by itself, unless `NORV_DATA_DIR`
    // names another one.
    rmSync(box.path(ENV));
    const env = { NORV_DATA_DIR: `${box.home}/large/norv` };
    await (await box.startDaemon()).stop();
    await box.norvd(['backup']);
    const finding = async (options = {}) =>
      /[✓!] D601 .*/.exec((await box.norvd(['doctor'], options)).out)?.[0];
    expect(await finding()).toMatch(/^✓ /);
    const daemon = await box.startDaemon(env);
    // The backup of the checkout's own folder is as fresh as before, but it says nothing about the
    // data of the daemon that runs. Doctor and backup therefore warn until they get the same
    // `NORV_DATA_DIR` as the daemon.
    expect(await finding()).toMatch(/^! D601 {2}Norvd läuft mit einem anderen Datenordner als .*\/\.norv\./);
    expect((await box.norvd(['backup'])).out).toMatch(/^! Norvd läuft mit einem anderen Datenordner /);
    expect(await box.norvd(['backup'], { env })).toMatchObject({
      err: '',
      out: expect.stringMatching(/^✓ /),
    });
    expect(await finding({ env })).toMatch(/^✓ /);
    await daemon.stop();

    // A checkout's daemon leaves the agents' containers running, and these have mounted the folders that are replaced.
    box.answer([{ call: '^docker ps', out: 'aaa\t\n' }]);
    const folder = `${env.NORV_DATA_DIR}/backups`;
    const [name] = (await box.run(['ls', folder])).out.split('\n');
    expect(await box.norvd(['restore', `${folder}/${name}`], { env })).toMatchObject({ code: 0, err: '' });
    expect(box.calls()).toContain('docker stop aaa');
  });

  test('empty space in files costs neither space nor time', async () => {
    await (await box.startDaemon()).stop();
    await box.run(['sh', '-c', `mv ${DATA} ${box.home}/moved; mkdir ${DATA}`]);
    await box.run(['mount', '-t', 'tmpfs', '-o', 'size=700m', 'small', DATA]);
    const sparse = `${DATA}/work/sparse.img`;
    // `sparse.img` is 200 MB long but has data only at 100 MB, and `huge.img` claims 1 TB, so both
    // fit on a disk of 700 MB. `notrunc` matters: without it `dd` would cut off the empty half
    // behind the data.
    const prepare = `cp -a ${box.home}/moved/. ${DATA}; truncate -s 200M ${sparse}
      printf data | dd of=${sparse} bs=1M seek=100 conv=notrunc; truncate -s 1T ${DATA}/work/huge.img`;
    await box.run(['sh', '-c', prepare]);
    const sum = async () => (await box.run(['md5sum', sparse])).out;
    const before = await sum();
    // The export stops at such a file, while the backup below leaves it out, names it and goes on.
    expect((await box.norvd(['export', `${box.home}/alles.tar.gz`])).err).toBe(
      '✗ Fast leer und zu groß zum Einpacken: work/huge.img. Lösch die Datei oder leg sie woanders hin.\n',
    );
    const { code, out } = await box.norvd(['backup']);
    expect([code, out]).toEqual([0, expect.stringMatching(/ließe: work\/huge\.img\n✓ Backup: /)]);
    rmSync(data('work'), { recursive: true });
    const restored = await box.norvd(['restore', `${DATA}/backups/${backups()[0]}`, '--no-start']);
    expect(restored).toMatchObject({ code: 0, err: '' });
    expect(await sum()).toBe(before);
    // The sum proves the content, and the room on the disk proves the holes: less than 100 KB for
    // a file of 200 MB means that the empty space was not written out.
    expect(Number((await box.run(['du', '-k', sparse])).out.split('\t')[0])).toBeLessThan(100);
  });

  test.runIf(hasPrograms('restic'))(
    'copies in the repository are deleted like the backups here, also after nights with a wrong clock',
    async () => {
      const repository = `${box.home}/restic`;
      // No repository exists at this place yet. The first backup has to create it and says so with
      // „neu“.
      box.write(ENV, `NORV_MODE=local\nNORV_BACKUP_TARGET=${repository}\nNORV_BACKUP_PASSWORD=geheim\n`);
      await (await box.startDaemon()).stop();
      const { out } = await box.norvd(['backup']);
      expect(out).toMatch(
        /^✓ Backup: .* \(\d+\.\d MB\)\n· In .* neu\.\n✓ Außer Haus gesichert \(.*\/restic\)\n$/,
      );
      const env = { RESTIC_REPOSITORY: repository, RESTIC_PASSWORD: 'geheim' };
      const copies = async () => JSON.parse((await box.run(['restic', 'snapshots', '--json'], { env })).out);
      // Copies from a time with a wrong clock would be the newest ones for years.
      const wrong = [1, 2, 3, 4, 5, 6, 7].map((month) => `2099-0${month}-01 03:30:00`);
      // Two copies of one past day, of which only one may be left after the clearing.
      const sameDay = ['2026-01-01 03:30:00', '2026-01-01 10:00:00'];
      const added = [...wrong, ...sameDay].map((time) =>
        box.run(['restic', 'backup', '--tag', 'norv', '--time', time, '/etc/hostname'], { env }),
      );
      for (const { code } of await Promise.all(added)) expect(code).toBe(0);
      // A power cut during a copy leaves the repository locked.
      const cutOff = `mkfifo ${box.home}/pipe; restic backup --stdin <${box.home}/pipe & exec 3>${box.home}/pipe
        until ls ${repository}/locks | grep -q .; do sleep 0.05; done; kill -9 $!; wait $!`;
      // Restic waits at a pipe that brings nothing and holds its lock meanwhile. `kill -9` gives
      // it no chance to remove the lock, so the next backup has to get past it.
      await box.run(['sh', '-c', cutOff], { env });
      await box.norvd(['backup']);
      // Copies dated 2099 are not counted, and the test says nothing about how many of them
      // remain.
      const isPresent = ({ time }: { time: string }) => Date.parse(time) < Date.now();
      // Both of today, and one of the day in January.
      expect((await copies()).filter(isPresent)).toHaveLength(3);
      // The options come from the published guide, so the guide and the tool cannot drift apart
      // unnoticed. If the guide no longer had this command, the list would be empty and the
      // restored path would not appear.
      const guide = readFileSync(join(import.meta.dirname, '../../docs/guides/backup.mdx'), 'utf8');
      const options = /restic -r \S+ (restore latest .*)/.exec(guide)?.[1]?.split(' ') ?? [];
      const { out: restored } = await box.run(['restic', ...options], { env });
      expect(restored).toContain(`${DATA}/backups/${backups().at(-1)}]`);
    },
  );

  test.runIf(hasPrograms('restic'))(
    'a copy off-site that fails is reported until one succeeds, and never with the password',
    async () => {
      const repository = `${box.home}/restic`;
      await (await box.startDaemon()).stop();
      await box.run(['restic', 'init'], {
        env: { RESTIC_REPOSITORY: repository, RESTIC_PASSWORD: 'geheim' },
      });
      const finding = async () => /D601 .*/.exec((await box.norvd(['doctor'])).out)?.[0];
      // The repository was created with another password, so restic cannot open it. The local
      // backup succeeds nevertheless, which is why the doctor reports a fresh backup and a missing
      // copy in one line.
      box.write(ENV, `NORV_MODE=local\nNORV_BACKUP_TARGET=${repository}\nNORV_BACKUP_PASSWORD=falsch\n`);
      expect((await box.norvd(['backup'])).out).toContain('! restic: NORV_BACKUP_PASSWORD gehört nicht zu');
      expect(await finding()).toMatch(
        /1 h, aber seit \d+\.\d+\. keines außer Haus: restic: NORV_BACKUP_PASS/,
      );

      // No server listens at this address, whose password must never be shown.
      const address = 'rest:http://name:p@ssw%6Frt@127.0.0.1:9/';
      box.write(ENV, `NORV_MODE=local\nNORV_BACKUP_TARGET=${address}\nNORV_BACKUP_PASSWORD=geheim\n`);
      const said = (await box.norvd(['backup'])).out + (await finding());
      expect(said).toMatch(/! restic: Fatal: .*127\.0\.0\.1:9.*keines außer Haus: restic: Fatal/s);
      // `ssw` is in the password as it is written and as it is decoded, and it comes after the
      // first `@`. Hiding that ended at this sign, or covered only one of the two forms, would be
      // noticed.
      expect(said).not.toMatch(/ssw/);
      // Restic takes the part before the slash for a port.
      const unreadable = 'rest:http://name:gehe/im@127.0.0.1:9/';
      box.write(ENV, `NORV_MODE=local\nNORV_BACKUP_TARGET=${unreadable}\nNORV_BACKUP_PASSWORD=geheim\n`);
      // Restic's own message would quote the supposed port, which is the first part of the
      // password. The pattern demands the message but forbids that part after „Fatal:“.
      expect((await box.norvd(['backup'])).out).toMatch(/! restic: Fatal: (?!.*gehe).*invalid port/);

      box.write(ENV, `NORV_MODE=local\nNORV_BACKUP_TARGET=${repository}\nNORV_BACKUP_PASSWORD=geheim\n`);
      await box.norvd(['backup']);
      // One copy that succeeds is enough to end the report.
      expect(await finding()).toMatch(/D601 {2}letztes Backup vor weniger als 1 h$/);

      // The disk with the copies is not mounted.
      await box.run(['sh', '-c', `mv ${repository} ${repository}-away; mkdir ${repository}`]);
      // In the test above, a plain backup creates the missing repository. Here the nightly one
      // finds an empty folder and has to report it instead of starting a new repository there.
      await box.norvd(['backup', '--auto']);
      expect(await finding()).toMatch(/ keines außer Haus: In \S+\/restic liegen keine Kopien\. /);
      // Such a disk leaves its empty mount point, which is often on the disk with the data.
      // A path without its first slash would otherwise lead to wherever the command was started.
      for (const target of ['/var/lib/nas/norv', 'var/lib/nas/norv']) {
        // The finding names the path with its first slash in both passes, although the second
        // setting lacks it.
        box.write(ENV, `NORV_MODE=local\nNORV_BACKUP_TARGET=${target}\nNORV_BACKUP_PASSWORD=geheim\n`);
        expect((await box.norvd(['backup'])).out).not.toContain('Außer Haus gesichert');
        expect(await finding()).toContain(' /var/lib/nas/norv liegt auf derselben Platte wie deine Daten');
      }
    },
  );

  test.runIf(hasPrograms('restic') && existsSync('/dev/fuse'))(
    'a network drive that never answers holds up no further backup, and is reported',
    async () => {
      await (await box.startDaemon()).stop();
      box.write(ENV, 'NORV_MODE=local\nNORV_BACKUP_TARGET=/var/lib/nas/norv\nNORV_BACKUP_PASSWORD=geheim\n');
      // The file system waits for answers from this program, which gives none.
      const drive = `$^F = 99; open(F, '+<', '/dev/fuse'); $| = 1; mkdir '/var/lib/nas';
        system('mount', '-i', '-t', 'fuse', '-o', 'rootmode=40000,user_id=0,group_id=0,fd=' . fileno(F), 'nas', '/var/lib/nas');
        print 'ready'; sleep`;
      // `$^F = 99` keeps the opened device from being closed when `mount` is started, which needs
      // its number in the option `fd`. `$| = 1` sends „ready“ at once instead of holding it back.
      const off = box.start(['perl', '-e', drive]);
      // The word „ready“ is printed after the mount, so the backup cannot start before the drive
      // hangs.
      if (off.stdout) await once(off.stdout, 'data');
      // Code 0 shows that the backup on this disk is finished and the command returns, although
      // the drive never answers.
      expect(await box.norvd(['backup', '--auto'])).toMatchObject({ code: 0 });
      expect((await box.norvd(['doctor'])).out).toContain(
        'keines außer Haus: In /var/lib/nas/norv liegen keine',
      );
    },
  );

  test.runIf(hasPrograms('restic'))(
    'a server that somebody has stopped copies its old data off-site only by hand',
    async () => {
      const env = { RESTIC_REPOSITORY: `${box.home}/restic`, RESTIC_PASSWORD: 'geheim' };
      await (await box.startDaemon()).stop();
      await box.run(['restic', 'init'], { env });
      box.write(
        ENV,
        `NORV_MODE=server\nNORV_BACKUP_TARGET=${env.RESTIC_REPOSITORY}\nNORV_BACKUP_PASSWORD=geheim\n`,
      );
      // Lets the container report the given state, makes a backup and returns how many copies the
      // repository then holds. The backup on this machine has to succeed in each state.
      const copiesAfter = async (state: string, ...options: string[]) => {
        box.answer([{ call: 'inspect .* norvd$', out: `${state}\n` }]);
        expect(await box.norvd(['backup', ...options])).toMatchObject({ code: 0, err: '' });
        return JSON.parse((await box.run(['restic', 'snapshots', '--json'], { env })).out).length;
      };
      expect(await copiesAfter('running', '--auto')).toBe(1);
      // The number stays at 1, since the nightly run makes no copy for a stopped server. Called by
      // hand, the next one raises it to 2.
      expect(await copiesAfter('exited', '--auto')).toBe(1);
      expect(await copiesAfter('exited')).toBe(2);
    },
  );

  test('an export moves to another machine over ssh, and takes everything along', async () => {
    await (await box.startDaemon()).stop();
    // People keep the master key on another disk than the data, and copy backups off-site.
    await box.run(['mv', `${DATA}/master.key`, '/etc/norv.key']);
    // The export has to fetch the key from its place outside the data folder, and the move has to
    // remind of the target for the copies.
    const settings = ['NORV_SECRETS_MASTER_KEY_FILE=/etc/norv.key', 'NORV_BACKUP_TARGET=/mnt'];
    box.write(ENV, ['NORV_MODE=local', ...settings].join('\n'));
    writeFiles(box.path(DATA), { 'work/README': 'a', 'work/Readme': 'b' });
    // Names that differ only in case do not stop an export: both files are packed, as the list
    // below shows, and the output warns that the package cannot be imported like this. The move,
    // which would import it right away, refuses.
    expect((await box.norvd(['export', `${box.home}/alles.tar.gz`])).out).toMatch(
      /^! Das Paket lässt sich so nicht einspielen\. .*: work\/Readme\n✓ Backup: .*, mit Master-Key\)\n! Das Paket enthält den Master-Key — wie ein Passwort behandeln\.\n$/,
    );
    const { out: listed } = await box.run(['tar', '-tzf', `${box.home}/alles.tar.gz`]);
    expect(listed).toContain('./work/README\n');
    expect(listed).toContain('./work/Readme\n');

    // The other machine is a second data folder. Both machines have temporary folders of their own.
    const tmp = { here: `${box.home}/tmp`, there: `${box.home}/other/tmp` };
    await box.run(['mkdir', '-p', tmp.here, tmp.there]);
    // Places a program in the box that first writes its name and arguments to a log. The former
    // entry is removed first, so that nothing is written through an existing link.
    const program = (name: string, script: string) => {
      rmSync(box.path(`${box.home}/bin/${name}`), { force: true });
      box.write(
        `${box.home}/bin/${name}`,
        `#!/bin/sh\necho "${name} $*" >> ${box.home}/log\n${script}\n`,
        0o755,
      );
    };
    // The third argument is the package and the fourth the target. The script cuts the target off
    // up to `:/tmp/`, so `norv-umzug.tar.gz` remains and lands in the temporary folder of the
    // other machine.
    program('scp', `cp "$3" "${tmp.there}/\${4#*:/tmp/}"`);
    // The empty loop leaves the last argument in `command`, which is what the other machine should
    // run. `sed` turns `/tmp/` into that machine's folder, and `NORV_CONFIG` leads the tool to its
    // settings and thus to the second data folder.
    program(
      'ssh',
      `export NORV_CONFIG=${box.home}/other/norv.env\nfor command; do :; done\nsh -c "$(echo "$command" | sed 's#/tmp/#${tmp.there}/#g')"`,
    );
    program('norvd', `exec ${process.execPath} ${COMMAND_LINE_TOOL} "$@"`);
    box.write(`${box.home}/other/norv.env`, `NORV_MODE=local\nNORV_DATA_DIR=${box.home}/other/data\n`);
    // The target is given as a web address with a path. `scp` and `ssh` must get only the name of
    // the machine from it, as the log shows.
    const move = () =>
      box.norvd(['move', 'https://ziel.example/pfad', '--port', '2222'], { env: { TMPDIR: tmp.here } });
    expect((await move()).err).toMatch(/^✗ Das Paket lässt sich so nicht einspielen\. .*: work\/Readme\n$/);
    // No log means that the refusal came before anything was sent to the other machine.
    expect(box.exists(`${box.home}/log`)).toBe(false);
    rmSync(data('work/Readme'));
    const packages = () =>
      Object.values(tmp).flatMap((folder) =>
        readdirSync(box.path(folder)).filter((name) => name.startsWith('norv-umzug')),
      );
    const endDaemon = await playDaemon(box, 'systemctl start norvd');
    const { code, out } = await move();
    await endDaemon();
    expect([code, out]).toEqual([
      0,
      expect.stringMatching(
        /✓ Umzug fertig\. Norvd läuft jetzt auf ziel\.example\.\n! Dieselben Agenten .* zweimal hinausgehen\.\n {2}Entferne Norvd hier, .*: sudo norvd uninstall --keep-data\n! Trag NORV_BACKUP_TARGET .* außer Haus an\.\n$/,
      ),
    ]);
    expect(box.read(`${box.home}/log`)).toMatch(
      /^scp -P 2222 \S+norv-umzug-\d+\.tar\.gz root@ziel\.example:\/tmp\/norv-umzug\.tar\.gz\nssh -t -p 2222 root@ziel\.example norvd import/,
    );
    expect(readFileSync(box.path(`${box.home}/other/data/work/README`), 'utf8')).toBe('a');
    // The key lay outside the data folder here and arrives as `master.key` in the data folder
    // there.
    expect(box.read(`${box.home}/other/data/master.key`)).toBe(box.read('/etc/norv.key'));
    // The package has the master key, so none is left, whatever fails on the other machine.
    expect(packages()).toEqual([]);
    // The import on the other machine now fails at its last step. Its message and the exit code of
    // `ssh` both have to come through.
    box.answer([{ call: '^systemctl start', code: 1, err: 'Failed' }]);
    expect((await move()).err).toMatch(
      /✗ systemctl start norvd: Failed\n.*✗ ssh -t -p 2222 root@ziel\.example … → Code 1\n$/s,
    );
    expect(packages()).toEqual([]);
    box.write(`${box.home}/other/data/import-pending/marker.json`, '{"id":"imp_1"}');
    expect((await move()).err).toContain('wartet noch ein Import');
    expect(packages()).toEqual([]);
    // A target that begins with a dash would be read by `ssh` as an option, so it is not accepted
    // as a machine.
    expect((await box.norvd(['move', '--to', '-oProxyCommand=x'])).code).toBe(1);
    expect((await box.norvd(['move', 'root@ziel /tmp'])).err).toMatch(
      /^✗ Ziel „root@ziel \/tmp“ verstehe ich nicht\./,
    );

    // The script ends its caller in the middle of the copying and then goes on for 20 s through
    // `exec`, as a slow transfer would. The tool still has to report the abort and remove the
    // package on both machines.
    program('scp', `touch "${tmp.there}/\${4#*:/tmp/}"\nkill $PPID\nexec sleep 20`);
    expect(await move()).toMatchObject({ code: 1, err: '✗ scp: abgebrochen\n' });
    expect(packages()).toEqual([]);
  });
});

test('an export that is interrupted leaves no half package behind', async () => {
  const home = scratchFolder('norv-export-');
  const [dataDir, target] = [join(home, 'data'), join(home, 'target')];
  for (const folder of [dataDir, target]) mkdirSync(folder);
  new Database(join(dataDir, 'norv.db')).exec('CREATE TABLE a (b)').close();
  // 100 MB of random bytes keep the export busy long enough to be interrupted.
  writeFileSync(join(dataDir, 'large'), randomBytes(100_000_000));
  const env = { ...isolatedEnv(home), NORV_DEV: '1', NORV_DATA_DIR: dataDir };
  const child = spawn(process.execPath, [COMMAND_LINE_TOOL, 'export', join(target, 'a.tar.gz')], { env });
  // The file with the temporary name shows that the writing has begun. An earlier signal would
  // find nothing to clean up.
  await expect.poll(() => readdirSync(target), { interval: 20 }).toEqual([expect.stringMatching(/^\.tmp-/)]);
  child.kill();
  const [code] = await once(child, 'exit');
  // Code 1 means that the process caught the signal and ended by itself. If the signal had simply
  // ended it, `code` would be null. The folder `backups` has to be empty too, so no intermediate
  // file remains there.
  expect([code, readdirSync(target), readdirSync(join(dataDir, 'backups'))]).toEqual([1, [], []]);
});
