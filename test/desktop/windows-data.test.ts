/** Resetting and moving the data of a PC, with the real tool in a box that stands for the WSL distribution. */
import { existsSync, mkdirSync, mkdtempSync, readdirSync, rmSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { describe, expect, onTestFinished, test } from 'vitest';
import { checkLocalPackage } from '../../desktop/src/connection/move-client.ts';
import { windowsInstallation } from '../../desktop/src/data-actions/move.ts';
import { resetLocalWindows } from '../../desktop/src/data-actions/reset.ts';
import type { RunCommand } from '../../desktop/src/data-actions/wsl.ts';
import { canBox, openBox } from '../cli/box.ts';

const DATA = '/var/lib/norv';

/**
 * Creates a PC with an installation. Its drive is the folder `C:` in the test's working folder, which changes to a
 * new one.
 */
async function openPc() {
  const folder = mkdtempSync(join(tmpdir(), 'norv-pc-'));
  const previous = process.cwd();
  // Registered before the box opens, so that the working folder is restored even if a later step
  // of the setup fails. The process leaves the folder before the folder is removed.
  onTestFinished(() => {
    process.chdir(previous);
    rmSync(folder, { recursive: true, force: true, maxRetries: 10 });
  });
  mkdirSync(join(folder, 'C:'));
  // From here on, a path such as `C:/Norv-Archiv` is a relative path that ends up in the new
  // folder. The working folder belongs to the whole process, so these tests can't run side by side
  // in it.
  process.chdir(folder);
  const box = await openBox();
  // The bind mount shows the same folder inside the box at `/mnt/c`, where WSL has drive C. A file
  // that the box writes to `/mnt/c/package.tar.gz` is then `C:/package.tar.gz` for the test.
  const mounts = `mount -t tmpfs drives /mnt && mkdir /mnt/c && mount --bind '${folder}/C:' /mnt/c`;
  expect((await box.run(['sh', '-c', mounts])).err).toBe('');
  box.write('/opt/norv/norv.env', `NORV_MODE=local\nNORV_DATA_DIR=${DATA}\n`);
  box.write('/usr/local/bin/norvd', `#!/bin/sh\nexec ${process.execPath} ${box.tool} "$@"\n`, 0o755);
  // One start and stop leaves the daemon's data, such as `norv.db`, for the tests to work on.
  await (await box.startDaemon({ NORV_DATA_DIR: DATA })).stop();
  box.calls();
  const run: RunCommand = async (command, args) => {
    // Commands must go to the distribution `norv` as root. The five arguments after `wsl` are cut
    // off and the rest runs in the box: `wsl -d norv -u root -e rm x` becomes `rm x`.
    expect([command, ...args.slice(0, 5)]).toEqual(['wsl', '-d', 'norv', '-u', 'root', '-e']);
    const { code, ...output } = await box.run(args.slice(5));
    // A command that ended without an exit code counts as failed.
    return { code: code ?? 1, ...output };
  };
  return { box, run };
}

describe.runIf(canBox())('a PC', () => {
  test('is reset only when its archive is complete', async () => {
    const { box, run } = await openPc();
    // The archive can't take a named pipe, so this one makes it incomplete.
    await box.run(['sh', '-c', `mkdir -p ${DATA}/work/ada ${DATA}/backups && mkfifo ${DATA}/work/ada/pipe`]);
    const reset = () =>
      resetLocalWindows({ archiveDir: 'C:/Norv-Archiv', run, confirmSkipped: async () => {}, log: () => {} });
    await expect(reset()).rejects.toThrow(/lässt sich so nicht einspielen\. .*work\/ada\/pipe/);
    // The failed reset leaves no partial archive behind and has not touched the database. Its last
    // call starts the daemon again.
    expect([readdirSync('C:/Norv-Archiv'), box.exists(`${DATA}/norv.db`)]).toEqual([[], true]);
    expect(box.calls().at(-1)).toBe('systemctl start norvd');

    await box.run(['rm', `${DATA}/work/ada/pipe`]);
    await box.run(['sh', '-c', `mkdir ${DATA}/archiv && touch ${DATA}/archiv/old`]);
    // The folder `archiv` is kept beside the archive under a name made from it: `x.tar.gz` gives
    // `x-archiv`.
    const { archive, keptDirs } = await reset();
    // The folder for backups is empty.
    expect(keptDirs).toEqual([archive.replace('.tar.gz', '-archiv')]);
    expect([archive, `${keptDirs[0]}/old`].map((path) => existsSync(path))).toEqual([true, true]);
    expect(['/opt/norv', DATA].filter(box.exists)).toEqual([]);
  });

  test('keeps its data after they have moved to a server', async () => {
    const { box, run } = await openPc();
    const installation = windowsInstallation(async () => false, { run });
    await installation.stop();
    await installation.writePackage('C:/package.tar.gz', new AbortController().signal);
    expect(await checkLocalPackage('C:/package.tar.gz')).toMatchObject({ skippedLinks: [] });
    const hint = `Die alten Daten liegen weiter in der WSL-Distribution „norv“ unter ${DATA}.`;
    expect(await installation.putAside()).toEqual({ archive: null, hint });
    expect([box.exists(`${DATA}/norv.db`), box.exists('/opt/norv/norv.env')]).toEqual([true, false]);
    // With the installation already put aside, a second attempt fails, but it reports this in the
    // hint instead of throwing.
    expect((await installation.putAside()).hint).toMatch(/ließ sich nicht entfernen \(.+\) — dort läuft/);
  });
});
