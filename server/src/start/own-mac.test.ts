/*
 * Runs addOwnMac with a given platform and a simulated program runner, so that the tests need no
 * Mac. The first test follows the secret into the key chain and a helper's connection to the
 * owner's device, then starts a second engine on the same folder and key chain. The second test
 * covers a key chain that keeps nothing, and another platform.
 */
import { existsSync, mkdtempSync, rmSync, writeFileSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { OWNER_ID } from '@norv/shared/team/people';
import { expect, onTestFinished, test, vi } from 'vitest';
import { testEngine } from '#engine/testing.ts';
import type { RunProgram } from '#services/computer-use/run-program.ts';
import { startHelper } from '../../../test/fakes/helper.ts';
import { addOwnMac } from './own-mac.ts';

/** Simulates the two programs of macOS that are used, with a key chain in memory. */
function macPrograms({ refuses = false } = {}) {
  const entries = new Map<string, string>();
  const argumentsSeen: string[] = [];
  // Tells the calls apart by program and first argument: scutil asks for the computer's name, -i
  // stores the entry described in the input, and anything else is a lookup.
  const run: RunProgram = (file, args, { input }) => {
    argumentsSeen.push(...args);
    if (file.endsWith('scutil')) return 'Annas MacBook\n';
    if (args[0] === '-i') {
      const [, account = '', label = '', secret = ''] =
        /^add-generic-password -U -a "(.*)" -s (\S+) -w (\S+)\n$/.exec(input ?? '') ?? [];
      // A refusal is silent here: the call returns as usual, and only the next lookup throws
      // because the entry is missing.
      if (!refuses) entries.set(`${account} ${label}`, secret);
      return '';
    }
    // The lookup has the account as its third argument and the label as its fifth, which together
    // form the same key as when storing.
    const found = entries.get(`${args[2]} ${args[4]}`);
    if (!found) throw new Error('The specified item could not be found');
    return `${found}\n`;
  };
  return { run, entries, argumentsSeen };
}

function dataFolder(): string {
  const dataDir = mkdtempSync(join(tmpdir(), 'norv-own-mac-'));
  onTestFinished(() => rmSync(dataDir, { recursive: true, force: true }));
  writeFileSync(join(dataDir, 'ui.secret'), 'old');
  return dataDir;
}

test("on a Mac, the daemon stores the desktop app's secret and offers the machine only to its owner", async () => {
  const { engine, events } = testEngine();
  const mac = macPrograms();
  const dataDir = dataFolder();
  addOwnMac(engine, { dataDir, operatesOwnMac: true }, 'darwin', mac.run);
  onTestFinished(() => engine.localDevice?.close());
  expect(engine.uiSecret).toMatch(/^[\w-]{32}$/);
  expect([...mac.entries]).toEqual([[`${dataDir} aa.gvydoo.jksy.qr`, engine.uiSecret]]);
  // The secret has to travel through the input, because other processes can see the arguments of a
  // program.
  expect(mac.argumentsSeen).not.toContain(engine.uiSecret);
  expect(existsSync(join(dataDir, 'ui.secret'))).toBe(false);

  const tokenFile = join(dataDir, 'helper.json');
  // The helper is started with the path of this file, so wait until the file exists.
  await vi.waitFor(() => expect(existsSync(tokenFile)).toBe(true));
  await startHelper(tokenFile);
  await vi.waitFor(() => expect(engine.computerUseDevice(OWNER_ID)?.hello.name).toBe('Annas MacBook'));
  expect(engine.computerUseDevice(engine.store.addUser('Mia'))).toBeNull();
  expect(events.map(({ type }) => type)).toContain('nodes.updated');

  const next = testEngine().engine;
  // The secret file is gone by now, so an equal secret can only come from the key chain. Without
  // operatesOwnMac the secret is still loaded, but no device is created.
  addOwnMac(next, { dataDir, operatesOwnMac: false }, 'darwin', mac.run);
  expect([next.uiSecret, next.localDevice]).toEqual([engine.uiSecret, undefined]);
});

test('if the key chain stores nothing, the secret stays in memory and is not logged', () => {
  const warn = vi.spyOn(console, 'warn').mockImplementation(() => {});
  const { engine } = testEngine();
  addOwnMac(
    engine,
    { dataDir: dataFolder(), operatesOwnMac: false },
    'darwin',
    macPrograms({ refuses: true }).run,
  );
  // The fallback secret has 24 random bytes, which base64url writes as 24 × 8 / 6 = 32 characters
  // without padding.
  expect(engine.uiSecret).toMatch(/^[\w-]{32}$/);
  expect(warn.mock.calls).toEqual([
    [expect.stringMatching(/^\[norvd\] Schlüsselbund nicht erreichbar — .*anlegen$/)],
  ]);

  const elsewhere = testEngine().engine;
  addOwnMac(elsewhere, { dataDir: dataFolder(), operatesOwnMac: true }, 'linux', macPrograms().run);
  expect([elsewhere.uiSecret, elsewhere.localDevice]).toEqual([undefined, undefined]);
});
