/*
 * Runs the restore command against a daemon in a box and checks which data is left afterwards. A
 * state is stored twice, as an agent in the database and as a file in the data folder: enterState
 * writes both, and presentState compares them, so that a half-applied restore is noticed. The
 * tests save the state Ada first and enter Ben after that, so Ada at the end means that the backup
 * was applied, and Ben that it was not or that the archived state is back. Each test gets its own
 * box, as a restore replaces the data of the whole installation.
 */
import { once } from 'node:events';
import { readdirSync, readFileSync } from 'node:fs';
import { join } from 'node:path';
import { newSecretKey, pubkeyOf } from '@norv/nostr/keys';
import { beforeEach, describe, expect, test } from 'vitest';
import { bootTime } from '../../server/src/base/processes/identity.ts';
import { type Box, canBox, openBox, until } from './box.ts';

const DATA = '/var/lib/norv';
const DAEMON = 'http://127.0.0.1:4317';
/**
 * The test takes its commands from this guide and runs them, so a change to the guide's code
 * blocks can fail here.
 */
const GUIDE = join(import.meta.dirname, '../../docs/guides/backup.mdx');

/** Stands in for systemd, which starts and stops the real daemon. */
const systemctl = ({ home, tool }: Box) => `#!/bin/sh
is_running() { grep -q '^State:.[^Z]' /proc/$(cat ${home}/daemon.pid)/status; }
case "$*" in
  "start norvd")
    is_running && exit 0
    NORV_RUNTIME=mock NORV_COMPUTER=off NORV_RELAY_URL=ws://127.0.0.1:9 NORV_PUSH=off setsid ${process.execPath} ${tool} run \\
      >>${home}/daemon.log 2>&1 </dev/null &
    echo $! >${home}/daemon.pid ;;
  "stop norvd")
    kill $(cat ${home}/daemon.pid)
    while is_running; do sleep 0.05; done ;;
esac 2>/dev/null
exit 0
`;

describe.runIf(canBox())('a restore', () => {
  let box: Box;
  beforeEach(async () => {
    box = await openBox();
    box.write('/opt/norv/norv.env', 'NORV_MODE=local\n');
    await box.run(['rm', `${box.home}/bin/systemctl`]);
    // Has to be in place before the start below, which needs a real daemon behind it. The script
    // starts the daemon in its own session, so a signal to the group of a restore does not reach
    // it. Its stop returns only once the process is gone or a zombie.
    box.write(`${box.home}/bin/systemctl`, systemctl(box), 0o755);
    expect((await box.norvd(['start'])).err).toBe('');
  });

  // Any status but 200 throws, even 201 or 204, so a failed preparation ends the test at once. The
  // type T is only claimed by the caller and not checked.
  async function ask<T>(method: string, path: string, body?: object, headers = {}): Promise<T> {
    const reply = await box.ask(`${DAEMON}${path}`, {
      method,
      headers: {
        'content-type': 'application/json',
        'x-norv-cli': box.read(`${DATA}/cli.token`),
        ...headers,
      },
      ...(body && { body: JSON.stringify(body) }),
    });
    if (reply.status !== 200) throw new Error(`${path}: ${reply.status} ${reply.body}`);
    return JSON.parse(reply.body);
  }

  /** Changes the database and the files, so that both belong to the same state. */
  async function enterState(name: string): Promise<void> {
    await ask('POST', '/api/agents', { name, role: 'Rechnet' });
    // The file is overwritten while agents add up: after Ada and Ben, the database holds both
    // names and the file only Ben.
    box.write(`${DATA}/projects/state`, name);
  }

  /** The state of the running installation. Throws if its database and its files differ. */
  async function presentState(): Promise<string> {
    const { agents } = await ask<{ agents: { name: string }[] }>('GET', '/api/state');
    const names = agents.map(({ name }) => name);
    const state = box.read(`${DATA}/projects/state`);
    expect(names).toContain(state);
    // The check above is not enough. With Ada and Ben in the database and Ada in the file, it
    // would pass, though the database is new and the file old. Here that gives true against false
    // and fails.
    expect(names.includes('Ben')).toBe(state === 'Ben');
    return state;
  }

  const run = (...args: string[]) => box.norvd(args);
  // The prefix leaves out the .tmp- folders of backups that are still being written.
  const backups = () => readdirSync(box.path(`${DATA}/backups`)).filter((name) => name.startsWith('norv-'));

  /** Writes a backup outside the data folder and returns its path. */
  async function save(): Promise<string> {
    const file = `${box.home}/saved.tar.gz`;
    expect(await run('backup')).toMatchObject({ code: 0, err: '' });
    // Taking the first entry is right only while the folder holds no other backup. Moving it away
    // leaves the folder without one again.
    await box.run(['mv', `${DATA}/backups/${backups()[0]}`, file]);
    return file;
  }

  test('that is interrupted leaves all of the old data or all of the new, and Norvd answers', async () => {
    await enterState('Ada');
    // The restore has to take long enough to be interrupted while it unpacks.
    await box.run(['sh', '-c', `head -c 50000000 /dev/urandom > ${DATA}/projects/large`]);
    const saved = await save();
    await enterState('Ben');
    // Each row holds the output that triggers the signal, the signal, and the state that must
    // remain. The rows share one box, so the one that ends in Ada has to be last: after it, Ben
    // would no longer be there to be kept.
    const cases = [
      ['norvd angehalten', 'INT', 'Ben'],
      ['spiele Paket ein', 'HUP', 'Ben'],
      ['Vorheriger Stand', 'TERM', 'Ada'],
    ] as const;
    for (const [moment, signal, expected] of cases) {
      // Like Ctrl-C on a terminal, the signal also reaches the programs that the command has started.
      const command = `echo $$ > ${box.home}/pid; exec ${process.execPath} ${box.tool} restore ${saved}`;
      // Wait in a shell that already runs. On a busy machine, the restore could end before a new one has started.
      const interrupt = box.start(['sh', '-c', `echo; read _; kill -${signal} -$(cat ${box.home}/pid)`]);
      // The empty line from echo shows that the shell is running. From here on, a line on its
      // input is enough to send the signal.
      await once(interrupt.stdout!, 'data');
      // The shell leads a new process group, and exec keeps its pid, so the number in the pid file
      // also names the group that kill addresses with the minus. With -w, setsid passes on the
      // exit code of the command.
      const restore = box.start(['setsid', '-w', 'sh', '-c', command]);
      let said = '';
      for (const stream of [restore.stdout, restore.stderr]) {
        stream?.on('data', (text) => {
          // Output is gathered before the search, because the awaited words can be split over two
          // chunks.
          said += text;
          if (said.includes(moment)) interrupt.stdin?.end('\n');
        });
      }
      // Listen before waiting for the other process. The restore may close in the meantime, and
      // its event would be missed.
      const closed = once(restore, 'close');
      // Exit code 0 proves that kill still found the group, so the signal did not come after the
      // end of the restore.
      expect(await once(interrupt, 'close')).toEqual([0, null]);
      const [code] = await closed;
      const isApplied = expected === 'Ada';
      expect([moment, code, await presentState()]).toEqual([moment, isApplied ? 0 : 1, expected]);
      expect(said.endsWith('✗ Abgebrochen. Es wurde nichts eingespielt.\n')).toBe(!isApplied);
    }
  });

  test('keeps a stolen phone out, names who is back, and the archived state comes back as the guide says', async () => {
    await enterState('Ada');
    const { user } = await ask<{ user: { id: string } }>('POST', '/api/users', { name: 'Tom' });
    // Mia is a member before and after the backup, so the restore must not name her beside Tom.
    await ask('POST', '/api/users', { name: 'Mia' });
    const { code } = await ask<{ code: string }>('POST', '/api/devices/pairing-code', {});
    const pubkey = pubkeyOf(newSecretKey());
    const values = { code, deviceName: 'Handy', platform: 'ios', pubkey };
    const { token, device } = await ask<{ token: string; device: { id: string } }>(
      'POST',
      '/api/devices/pair',
      values,
    );
    // Does not use ask, which would add the token of the command line tool and throw on the 401
    // that is expected later.
    const visit = async () => {
      const headers = { authorization: `Bearer ${token}`, 'x-forwarded-for': '203.0.113.7' };
      return (await box.ask(`${DAEMON}/api/state`, { headers })).status;
    };
    /** Whether the relay admits the phone. The bridge to the relay starts a little later than the daemon. */
    const isAdmitted = async () => {
      await until(async () => /norvd-Pubkey: \w{10,}/.test((await run('relay')).out));
      return box.read(`${DATA}/relay/settings.yaml`).includes(pubkey);
    };
    // Shows that the phone had access when the backup was made. Otherwise the 401 after the
    // restore would prove nothing.
    expect([await visit(), await isAdmitted()]).toEqual([200, true]);
    const saved = await save();
    await enterState('Ben');
    // Both removals come after the backup, which therefore still contains the phone and Tom. The
    // restore brings Tom back but keeps the phone out.
    expect((await run('devices', 'remove', device.id)).err).toBe('');
    await ask('DELETE', `/api/users/${user.id}`);

    const { out, err } = await run('restore', saved);
    expect(out).toContain('\n! Seit dem Backup entfernt und jetzt wieder dabei: Tom. ');
    expect([err, out]).toEqual(['', expect.not.stringContaining('dürfen wieder herein')]);
    expect([await presentState(), await visit(), await isAdmitted()]).toEqual(['Ada', 401, false]);

    const archive = /Vorheriger Stand: (\S+)/.exec(out)?.[1] ?? '';
    expect((await run('restore', archive)).err).toMatch(/ist ein Ordner\. .*\/guides\/backup\n$/);
    box.write(`${box.home}/bin/norvd`, `#!/bin/sh\nexec ${process.execPath} ${box.tool} "$@"\n`, 0o755);
    const lines = /```sh\n(\s*cd \S+before-import[^`]*)```/.exec(readFileSync(GUIDE, 'utf8'))?.[1] ?? '';
    // Puts the real archive and the box's home in place of the guide's examples. If the guide no
    // longer matches, the script is empty and succeeds, but the state below is then still Ada and
    // fails the test.
    const typed = lines.replace(/\S+before-import-\S+/, archive).replaceAll('~/', `${box.home}/`);
    expect(await box.run(['sh', '-ec', typed])).toMatchObject({ code: 0, err: '' });
    expect([await presentState(), await visit()]).toEqual(['Ben', 401]);
  });

  test('says before it begins how to detach a folder on another disk, and then succeeds', async () => {
    await enterState('Ada');
    const saved = await save();
    await enterState('Ben');
    const disk = 'mount -t tmpfs -o size=1m small';
    // Two ways to be on another disk: archive becomes a link to a mounted folder, and projects is
    // a mount itself. The new mount hides the old files, so the state has to be written again.
    const moves = {
      archive: `mkdir ../large; ${disk} ../large; rm -rf archive; ln -s ../large archive`,
      projects: `${disk} projects; printf Ben > projects/state`,
    };
    for (const [folder, move] of Object.entries(moves)) {
      await box.run(['sh', '-ec', `cd ${DATA}; ${move}`]);
      const { err } = await run('restore', saved);
      expect(await presentState()).toBe('Ben');
      const advice = /^✗ (\S+) liegt auf einer anderen Platte\. .*: sudo (.*)\n$/.exec(err);
      expect(advice?.[1]).toBe(`${DATA}/${folder}`);
      if (err.includes('Halte Norvd vorher an')) await run('stop');
      // Runs the advised command just as it was printed. Without advice, false makes the step
      // fail.
      expect(await box.run(['sh', '-c', advice?.[2] ?? 'false'])).toMatchObject({ code: 0, err: '' });
    }
    expect((await run('restore', saved)).err).toBe('');
    expect(await presentState()).toBe('Ada');
  });

  test('spoils no backup that is being written, and is refused during an update', async () => {
    await enterState('Ada');
    const saved = await save();
    await run('backup');
    const [earlier] = backups();
    await enterState('Ben');
    // The archiver ends only after the restore.
    const archiver = `#!/bin/sh\n/usr/bin/env -i PATH=/usr/bin:/bin tar "$@"\ncase $1 in -czf) until [ -e ${box.home}/go ]; do sleep 0.05; done ;; esac\n`;
    // The script packs with the real tar, which it finds through a fresh PATH that leaves out this
    // one. Only calls that begin with -czf then wait for the file go, so the unpacking of the
    // restore is not held up.
    box.write(`${box.home}/bin/tar`, archiver, 0o755);
    const backup = run('backup');
    const folder = await until(() =>
      readdirSync(box.path(`${DATA}/backups`)).find((name) => name.startsWith('.tmp-')),
    );
    // Once this file exists, the backup is in the middle of its work, which is when the restore
    // has to run.
    await until(() => box.exists(`${DATA}/backups/${folder}/package.tar.gz`));
    expect((await run('restore', saved)).err).toBe('');
    box.write(`${box.home}/go`, '');
    expect(await backup).toMatchObject({
      code: 1,
      err: '✗ Währenddessen wurde ein Paket eingespielt. Bitte noch einmal versuchen.\n',
    });
    expect(backups()).toEqual([earlier]);

    // Process 1 is running and the boot time is the present one, so the lock names a living
    // holder.
    box.write('/opt/norv/.update.lock', JSON.stringify({ pid: 1, boot: bootTime() }));
    expect((await run('restore', saved)).err).toBe(
      '✗ Gerade läuft ein Update. Danach noch einmal versuchen.\n',
    );
  });
});
