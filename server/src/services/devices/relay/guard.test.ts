/*
 * Runs the guard against a fake relay and checks the settings file that it writes into a temporary
 * folder. `setUp` prepares the relay and the guard's options; a test then starts the guard and,
 * where it needs lists from the daemon, the bridge as well. The bridge publishes its list on the
 * relay, the guard takes it over into the file, and the test polls that file.
 */
import { mkdtempSync, readFileSync, rmSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { newSecretKey, pubkeyOf } from '@norv/nostr/keys';
import { afterEach, expect, onTestFinished, test, vi } from 'vitest';
import { parse } from 'yaml';
import { rootPath } from '#base/root.ts';
import { eventFor } from '#engine/events/filter.ts';
import { startWithPeople } from '../../../../../test/fakes/people.ts';
import { startRelay } from '../../../../../test/fakes/services/relay.ts';
import { type GuardOptions, startGuard, writeList } from './guard.ts';
import { NostrBridge } from './index.ts';
import { relayKey } from './relay-key.ts';

const template = rootPath('relay', 'settings.yaml');
const relayPublic = 'wss://relay.example/relay';

afterEach(() => void vi.restoreAllMocks());

function temporaryFolder(): string {
  const folder = mkdtempSync(join(tmpdir(), 'norv-guard-'));
  onTestFinished(() => rmSync(folder, { recursive: true, force: true }));
  return folder;
}

function fileIn(folder: string) {
  return parse(readFileSync(join(folder, 'settings.yaml'), 'utf8'));
}

/** Starts a relay as on another server, and prepares the options of its guard and the start of the daemon's bridge. */
async function setUp() {
  vi.spyOn(console, 'log').mockReturnValue();
  const warn = vi.spyOn(console, 'warn').mockReturnValue();
  const people = await startWithPeople();
  const { engine } = people;
  const relayDir = temporaryFolder();
  const relay = await startRelay({ settings: join(relayDir, 'settings.yaml') });
  onTestFinished(() => relay.stop());
  const options: GuardOptions = {
    relay: relay.url,
    relayPublic,
    sk: newSecretKey(),
    norvdPub: pubkeyOf(relayKey(engine)),
    relayDir,
    template,
  };
  const startBridge = () => {
    // The bridge writes its own settings file below the data folder, so a device's key in the
    // guard's `relayDir` can only have come through the relay.
    const bridge = new NostrBridge(engine, {
      relayLocal: relay.url,
      relayPublic,
      relayDir: join(engine.daemonOptions.dataDir, 'relay'),
      template,
      port: () => 0,
      host: '127.0.0.1',
      version: '1',
      guard: pubkeyOf(options.sk),
      eventFor: (event, person) => eventFor(engine.store, event, person),
    });
    onTestFinished(() => bridge.stop());
    bridge.start();
    return bridge;
  };
  return { ...people, relay, options, startBridge, warn };
}

test('the first file admits the daemon and the guard alone, and keeps the rest of the template', () => {
  const relayDir = temporaryFolder();
  const sk = newSecretKey();
  const norvdPub = pubkeyOf(newSecretKey());
  const options = { relay: 'ws://127.0.0.1:7447', sk, norvdPub, relayDir, template };
  // `writeList` sorts the keys and drops duplicates: the daemon's key goes in twice here, as
  // `norvdPub` and in the list, and comes out once.
  const both = [norvdPub, pubkeyOf(sk)].sort();
  expect(writeList(options, [norvdPub])).toEqual(both);
  const defaults = parse(readFileSync(template, 'utf8'));
  expect(fileIn(relayDir)).toEqual({
    ...defaults,
    info: { ...defaults.info, pubkey: norvdPub },
    limits: { ...defaults.limits, event: { pubkey: { whitelist: both }, whitelists: { pubkeys: both } } },
  });
  writeList({ ...options, relayPublic }, []);
  expect(fileIn(relayDir).info.relay_url).toBe(relayPublic);
});

test('two devices that are revoked within one second both leave the relay’s list', async () => {
  const { devices, mia, tom, options, startBridge } = await setUp();
  const keys = [mia, tom].map(({ id }) => {
    const pubkey = pubkeyOf(newSecretKey());
    return { id: devices.add({ name: 'PC', platform: 'mac', userId: id, pubkey }).device.id, pubkey };
  });
  const stop = await startGuard(options);
  onTestFinished(stop);
  startBridge();
  const allowed = () => fileIn(options.relayDir).limits.event.pubkey.whitelist;
  // Wait for the devices' keys first. The file that the guard starts with already holds just
  // daemon and guard, so the check after the revocations would otherwise pass at once.
  await expect.poll(allowed).toEqual(expect.arrayContaining(keys.map(({ pubkey }) => pubkey)));
  // Each revocation publishes a list. If the first is dated to second 1000, the next gets 1001
  // even within the same second, so the relay can tell which is newer.
  for (const { id } of keys) devices.revoked(id);
  await expect.poll(allowed).toEqual([options.norvdPub, pubkeyOf(options.sk)].sort());

  // A restarted guard gets the list from the relay, without the daemon.
  stop();
  // The stray key makes three entries, so a length of two below proves that a list replaced this
  // file. The bridge doesn't resend an unchanged list within 30 minutes, so it is the one that the
  // relay kept.
  writeList(options, ['ab'.repeat(32)]);
  const onList = vi.fn();
  onTestFinished(await startGuard({ ...options, onList }));
  await expect.poll(() => onList.mock.calls.length).toBe(1);
  expect(allowed()).toHaveLength(2);
});

test('a guard that the relay refuses has at most one open socket, however often it tries', async () => {
  const { relay, options, warn } = await setUp();
  relay.admits = false;
  vi.useFakeTimers({ toFake: ['setTimeout', 'clearTimeout'] });
  onTestFinished(() => void vi.useRealTimers());
  onTestFinished(await startGuard(options));
  // Each round begins after `tries` failed attempts. Advancing by the guard's retry delay of 5 s
  // starts the next one, which brings the warnings to `tries + 1`, so to 12 after the last round.
  for (let tries = 1; tries < 12; tries++) {
    expect(relay.opened()).toBe(tries);
    vi.advanceTimersByTime(5000);
    await vi.waitFor(() => expect(warn).toHaveBeenCalledTimes(tries + 1));
    expect(relay.sockets()).toBeLessThanOrEqual(1);
  }
  relay.admits = true;
  vi.advanceTimersByTime(5000);
  await vi.waitFor(() => expect(console.log).toHaveBeenCalledWith(expect.stringContaining('verbunden mit')));
});
