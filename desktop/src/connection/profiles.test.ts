import { mkdtempSync, readFileSync, rmSync, statSync, writeFileSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { expect, onTestFinished, test } from 'vitest';
import { Profile, sealedBy } from './profiles.ts';

/** Inverts all bits, in place of real encryption. */
const flip = (bytes: Uint8Array) => Uint8Array.from(bytes, (byte) => byte ^ 0xff);
/**
 * Only canEncrypt depends on the flag. Inverting twice gives the original bytes (0x0f, 0xf0,
 * 0x0f), so flip serves both directions.
 */
const keyStore = (works: boolean) => ({
  canEncrypt: () => works,
  encrypt: (text: string) => flip(Buffer.from(text)),
  decrypt: (bytes: Uint8Array) => Buffer.from(flip(bytes)).toString(),
});

/**
 * The subfolder "Norv" doesn't exist yet, so the store has to create it when it first writes.
 */
function setup() {
  const folder = mkdtempSync(join(tmpdir(), 'norv-profiles-'));
  onTestFinished(() => rmSync(folder, { recursive: true }));
  const file = join(folder, 'Norv', 'connections.json');
  const open = (works = true) => new Profile(file, sealedBy(keyStore(works)));
  return { file, open, content: () => readFileSync(file, 'utf8') };
}

/**
 * The default token contains the host, which lets a test tell whose token it got back.
 */
function server(host: string, token = `token of ${host}`) {
  return {
    name: host,
    kind: 'server' as const,
    address: `https://${host}`,
    route: 'direct' as const,
    relay: null,
    norvdPub: null,
    deviceId: 'dev_1',
    pairedAt: '2026-01-01T00:00:00.000Z',
    token,
    sk: 'ab'.repeat(32),
  };
}

test('connections and their secrets are stored in a file that only its owner can read', () => {
  const { file, open, content } = setup();
  // The first connection is stored without encryption and the second with it. One store must then
  // read both.
  const first = open(false).create(server('a.example'));
  const second = open().create(server('b.example'));
  const store = open(true);
  expect([first, second].map((profile) => store.token(profile))).toEqual([
    'token of a.example',
    'token of b.example',
  ]);
  expect(store.sk(second)).toBe('ab'.repeat(32));
  expect(content()).toContain('"tokenSecret": "plain:');
  // The secrets must not appear literally, not even in the entry marked "plain:".
  expect(content()).not.toMatch(/token of|abab/);
  expect(statSync(file).mode & 0o777).toBe(0o600);
});

test('a new pairing replaces the earlier one, and removing the active connection activates the first', () => {
  const { open } = setup();
  const store = open();
  const [a, b] = [store.create(server('a.example')), store.create(server('b.example'))];
  // The other path doesn't make it another server: this replaces a, so b and the new one remain.
  const again = store.create({ ...server('a.example', 'new'), address: 'https://a.example/x' });
  expect(
    open()
      .list()
      .map(({ id }) => id),
  ).toEqual([b.id, again.id]);
  expect(new Set([a.id, b.id, again.id]).size).toBe(3);
  // The newest connection is the active one here, so removing it has to pass that role to b.
  store.remove(again.id);
  expect(open().active()).toMatchObject({ id: b.id });
  store.remove(b.id);
  expect(open().active()).toBeNull();
  expect(() => store.activate(b.id)).toThrow('Profil nicht gefunden');
});

test('removing a connection that was made for a data move restores the one that it replaced', () => {
  const { open } = setup();
  const store = open();
  const old = store.create(server('a.example', 'old'));
  const other = store.create(server('b.example'));
  store.create(server('a.example', 'first try'), { activate: false });
  // The second try replaces the first, yet restoring must lead back to "old", not to "first try".
  const { id } = store.create(server('a.example', 'second try'), { activate: false });
  expect(store.active()).toMatchObject({ id: other.id });

  // A new instance has to know the replaced connection from the file.
  const later = open();
  expect(later.restoreReplaced(id)).toMatchObject({ id: old.id });
  expect(later.token(old)).toBe('old');
  expect(later.list()).toHaveLength(2);

  const moved = later.create(server('a.example', 'moved'), { activate: false });
  // Activating settles the move and gives up the replaced connection. Restoring then finds nothing
  // and just removes the moved one, so only b.example is left.
  later.activate(moved.id);
  expect(later.restoreReplaced(moved.id)).toBeNull();
  expect(
    open()
      .list()
      .map(({ id }) => id),
  ).toEqual([other.id]);
});

test('the token of an import takes effect only when it is committed', () => {
  const { open } = setup();
  const store = open();
  const profile = store.create(server('a.example', 'old'));
  // Without a pending token, a commit must leave the token "old" as it is.
  store.commitPendingToken(profile.id);
  store.setPendingToken(profile.id, 'new', 'imp_1');
  expect([store.token(profile), open().pendingToken(profile)]).toEqual(['old', 'new']);
  store.commitPendingToken(profile.id);
  expect([open().token(profile), store.pendingToken(profile)]).toEqual(['new', null]);
  store.setPendingToken(profile.id, 'failed', 'imp_2');
  store.clearPendingToken(profile.id);
  expect(open().token(profile)).toBe('new');
});

test('a damaged file gives no connections, and unknown fields are kept', () => {
  const { file, open, content } = setup();
  open().create(server('a.example'));
  const values = JSON.parse(content());
  // The null entry must be dropped while "later" survives the next write: a, null and the new b
  // become two profiles.
  writeFileSync(file, JSON.stringify({ ...values, later: 1, profiles: [...values.profiles, null] }));
  open().create(server('b.example'));
  expect(JSON.parse(content())).toMatchObject({ later: 1, profiles: [{}, {}] });
  // Cutting the text after 50 characters leaves invalid JSON, which must give an empty list
  // instead of an error.
  writeFileSync(file, content().slice(0, 50));
  expect(open().list()).toEqual([]);
});
