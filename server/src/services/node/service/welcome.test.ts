/*
 * Checks what a node does after connecting to a hub: which old containers and volumes it removes,
 * which data folder it accepts, and how it copes with docker being down or a pairing that ends
 * early. Each test joins a real hub connection to a node on a temporary machine. The results are
 * read from the fake docker's files and call log, the machine's log and the answers to hub
 * requests.
 */
import { existsSync, mkdirSync, readFileSync, symlinkSync, writeFileSync } from 'node:fs';
import { join } from 'node:path';
import { expect, test, vi } from 'vitest';
import { CLOSE_ENDED } from '../messages.ts';
import { testHub, testMachine } from './testing.ts';

const DATA = '/srv/hub';

test('the first welcome message removes old system containers that can reach the mirror', async () => {
  const hub = await testHub();
  const machine = testMachine();
  const { docker, mirror } = machine;
  mkdirSync(mirror);
  symlinkSync(mirror, join(machine.folder, 'link'));
  const bind = (Source: string) => ({ mounts: [{ Type: 'bind', Source }] });
  const volume = (Name: string) => ({ mounts: [{ Type: 'volume', Name }] });
  docker.add('backup', bind('/'));
  docker.add('norv-root', bind('/'));
  // Has no `norv` name and reaches the mirror only through a symbolic link, so it is removed only
  // if labels count and links are resolved.
  docker.add('renamed', { ...bind(join(machine.folder, 'link')), labels: { 'norv.agent': 'a' } });
  docker.add('norv-other', bind(join(machine.folder, 'docker')));
  docker.add('norv-volumes', volume('norv-home'));
  docker.add('norv-plain', volume('norv-profile'));
  // The device lies outside the machine's folder, yet both this volume and the container that uses
  // it are expected to go.
  docker.addVolume('norv-home', { o: 'bind', device: '/srv' });
  docker.addVolume('norv-profile', null);
  docker.addVolume('pictures', { o: 'bind', device: '/' });
  // Must run before the node starts, because the hub listens for the next connection only and
  // would miss an earlier one.
  void hub.accept(DATA);
  const node = await machine.start(hub.url);
  await expect.poll(() => node.connected).toBe(true);

  const names = ['backup', 'norv-root', 'renamed', 'norv-other', 'norv-volumes', 'norv-plain'];
  expect(names.filter((name) => docker.has(name))).toEqual(['backup', 'norv-other', 'norv-plain']);
  expect(docker.calls().filter((call) => call.startsWith('volume rm'))).toEqual(['volume rm norv-home']);
  expect(machine.log).toContain('backup reicht an den Spiegel heran, gehört aber nicht zu Norvd — bleibt');
});

test('another data folder locks the node until it is paired again, even after a restart', async () => {
  const hub = await testHub();
  const machine = testMachine();
  const file = join(machine.folder, 'hub.json');
  const connect = async (dataDir: string, pairing = 'first') => {
    const accepted = hub.accept(dataDir);
    const node = await machine.start(hub.url, { pin: { file, pairing } });
    const connection = await accepted;
    // The node refuses this request until it has applied a welcome message, so the outcome shows
    // whether it accepted the data folder.
    const outcome = await connection.request({ t: 'manifest', folder: dataDir }).then(
      () => 'usable',
      (error: Error) => error.message,
    );
    // Each call starts a new node, so a lock can last from one call to the next only through the
    // pin file.
    await node.stop();
    return outcome;
  };
  const locked = 'vom Knoten abgelehnt: noch nicht angemeldet (welcome fehlt) — keine Ordner';
  expect(await connect(DATA)).toBe('usable');
  expect(await connect(`${DATA}/work`)).toBe(locked);
  expect(machine.log.at(-2)).toContain(
    `anderer Datenordner als beim ersten Verbinden (${DATA}/work statt ${DATA})`,
  );
  // Even the original folder is refused now, because the lock holds for the whole pairing and not
  // just for the wrong folder.
  expect(await connect(DATA)).toBe(locked);
  // A new pairing lifts the lock, but a relative path is refused. It is not pinned either, since
  // the next call uses another folder with the same pairing.
  expect(await connect('relative', 'second')).toBe(locked);
  expect(await connect(`${DATA}/work`, 'second')).toBe('usable');
  // An unreadable pin file counts as no pin: `DATA` is accepted although this pairing was bound to
  // its subfolder.
  writeFileSync(file, '{');
  expect(await connect(DATA, 'second')).toBe('usable');
  expect(JSON.parse(readFileSync(file, 'utf8'))).toEqual({ pairing: 'second', dataDir: DATA, locked: false });
});

test('the hub can use no folders while docker is down, and gets them after docker has answered', async () => {
  const hub = await testHub();
  const machine = testMachine();
  machine.docker.set('down', true);
  const accepted = hub.accept(DATA);
  const node = await machine.start(hub.url, { dockerPollMs: 50 });
  const connection = await accepted;
  expect(connection.hello.docker).toBe(false);
  await expect.poll(() => machine.log.join('\n')).toContain('ältere Container nicht prüfbar');
  machine.docker.set('down', false);
  await expect.poll(() => node.connected).toBe(true);
  // The same connection object changes its value, so the node reports docker's return without
  // connecting again.
  await expect.poll(() => connection.hello.docker).toBe(true);
});

test('a pairing that ends while docker answers the welcome message leaves no folder', async () => {
  const hub = await testHub();
  const { docker, folder, mirror, start } = testMachine();
  // Only the first list of containers, which the welcome message needs, takes long.
  const slow = `[ "$1" = ps ] && mkdir '${join(folder, 'asked')}' 2>/dev/null && sleep 1`;
  // Puts the delay before the script's `exec`. The `$1` stays literal, because a search by plain
  // string has no groups to insert.
  writeFileSync(docker.bin, readFileSync(docker.bin, 'utf8').replace('exec', `${slow}\nexec`));
  const accepted = hub.accept(DATA);
  const onEnded = vi.fn();
  await start(hub.url, { onEnded });
  (await accepted).close(CLOSE_ENDED);
  await expect.poll(() => onEnded.mock.calls.length).toBe(1);
  // The welcome message and the end each look for old containers, and then for volumes.
  await expect.poll(() => docker.calls().filter((call) => call.startsWith('volume ls')).length).toBe(2);
  expect(existsSync(mirror)).toBe(false);
});
