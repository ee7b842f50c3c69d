/*
 * Runs `migrateUserData` against real files in a throwaway home folder, then checks what it
 * returns, what it logs and what lies on disk. `oldHome` lays out the old folders and returns a
 * `migrate` closure, so a second call acts as a second start of the app. All calls log into the
 * same `lines` array, and each test writes its own JSON files before the first call.
 */
import { existsSync, mkdirSync, mkdtempSync, readFileSync, rmSync, statSync, writeFileSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { expect, onTestFinished, test } from 'vitest';
import { Profile, sealedBy } from './profiles.ts';
import { migrateUserData } from './user-data.ts';

/** Creates a home folder with files of an early version of the app. */
function oldHome() {
  const home = mkdtempSync(join(tmpdir(), 'norv-user-data-'));
  onTestFinished(() => rmSync(home, { recursive: true }));
  const userData = join(home, 'app');
  const dataDir = join(home, '.norv');
  // `.norv-archiv` is `stashDir` without its last letter, which is how the migration derives the
  // old name.
  for (const folder of ['app/zuruf-aufnahmen', '.norv/knoten/spiegel', '.norv-archiv'])
    mkdirSync(join(home, folder), { recursive: true });
  writeFileSync(join(dataDir, 'knoten/knoten.log'), 'x');
  const lines: string[] = [];
  const migrate = () =>
    migrateUserData({
      userData,
      dataDir,
      stashDir: join(home, '.norv-archive'),
      log: (line) => lines.push(line),
    });
  return { home, userData, migrate, lines, app: (name: string) => join(userData, name) };
}

test('German names and fields get their current names, and a second start changes nothing', () => {
  const { home, migrate, lines, app } = oldHome();
  const token = Buffer.from('geheim').toString('base64');
  const server = {
    id: 'p_1',
    name: 'Firma',
    art: 'server',
    adresse: 'https://norv.example.com',
    weg: 'direkt',
    relay: null,
    geraetId: 'dev_1',
    tokenGeheim: `klar:${token}`,
    gekoppelt: '2026-01-01T08:00:00.000Z',
  };
  // `aktiv` wins over `activeId` when both are strings, so `p_1` must end up active. The entry
  // `kaputt` is dropped because it is not a record.
  const file = { aktiv: 'p_1', activeId: 'p_2', profile: [server, 'kaputt', { id: 'p_2', art: 'lokal' }] };
  writeFileSync(app('verbindungen.json'), JSON.stringify(file));
  writeFileSync(
    app('zuruf.json'),
    JSON.stringify({ shortcut: 'Alt+K', lastAgentIds: { ohne: 'ada', p_1: 'ben' } }),
  );

  // Two JSON files, the recordings, the archive, and three moves for the node folder: the folder
  // itself, its log and its mirror.
  expect(migrate()).toHaveLength(7);
  const keyStore = { canEncrypt: () => false, encrypt: () => Buffer.of(), decrypt: () => '' };
  const profiles = new Profile(app('connections.json'), sealedBy(keyStore));
  const active = profiles.active();
  expect(active).toMatchObject({ kind: 'server', route: 'direct', deviceId: 'dev_1' });
  // The token comes back through the `plain:` branch of `sealedBy`, which works only if the
  // migration has replaced the `klar:` prefix.
  expect(active && profiles.token(active)).toBe('geheim');
  // Read from the file itself, because `Profile` leaves out entries without an address, such as
  // `p_2`.
  expect(JSON.parse(readFileSync(app('connections.json'), 'utf8')).profiles[1]).toEqual({
    id: 'p_2',
    kind: 'local',
  });
  expect(statSync(app('connections.json')).mode & 0o777).toBe(0o600);
  expect(JSON.parse(readFileSync(app('quick-call.json'), 'utf8'))).toEqual({
    shortcut: 'Alt+K',
    lastAgentIds: { none: 'ada', p_1: 'ben' },
  });
  const moved = ['app/quick-call-recordings', '.norv/node/node.log', '.norv/node/mirror', '.norv-archive'];
  expect(moved.filter((name) => !existsSync(join(home, name)))).toEqual([]);
  // The first run renamed its sources, so the second finds nothing to do. `lines` covers both
  // runs.
  expect([migrate(), lines]).toEqual([[], []]);
});

test('a file that can’t be read or whose new name is taken is kept, and the other files are converted', () => {
  const { migrate, lines, app } = oldHome();
  writeFileSync(app('verbindungen.json'), '{"profile":[');
  // This content is never parsed, because the existing `quick-call.json` ends the step first.
  writeFileSync(app('zuruf.json'), 'null');
  writeFileSync(app('quick-call.json'), '{"shortcut":""}');
  // The seven changes of a full run less the two JSON files.
  expect(migrate()).toHaveLength(5);
  expect(lines).toEqual([
    expect.stringMatching(/verbindungen\.json ist kein gültiges JSON .* — bleibt liegen$/),
    expect.stringMatching(/gibt es beide — .*quick-call\.json gilt, .*zuruf\.json bleibt liegen$/),
  ]);
  expect(existsSync(app('connections.json'))).toBe(false);
  expect(readFileSync(app('quick-call.json'), 'utf8')).toBe('{"shortcut":""}');
});
