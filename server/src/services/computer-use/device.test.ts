/*
 * Checks what agents and pages are told about a person's computer: why a wait ended, its status,
 * its apps, the prompt text and the agent's figure. The tests for waits and for the helper's app
 * list connect a fake helper, whose messages arrive over a socket and therefore have to be
 * awaited. The others pass plain values, stubbed environment variables or temporary folders.
 */
import { mkdirSync, mkdtempSync, rmSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { helperOutdatedText } from '@norv/shared/computer-use/capabilities';
import { expect, onTestFinished, test, vi } from 'vitest';
import { startHelper } from '../../../../test/fakes/helper.ts';
import { installedApps } from './installed-apps.ts';
import { mascotDataUrl } from './mascot-image.ts';
import { computerUsePrompt } from './prompt.ts';
import { computerUseStatus } from './status.ts';
import { testDevice, testMac } from './testing.ts';
import { waitForDevice } from './wait.ts';

/**
 * Nothing keeps the controller, so this signal never aborts, and a wait can end only through its
 * time limit or the state of the device.
 */
const signal = new AbortController().signal;

test('a wait ends with the reason that still applies', async () => {
  const { device, tokenFile } = await testDevice();
  const waiting = vi.fn();
  const wait = (waitMs: number) => waitForDevice({ device }, { waiting, waitMs }, signal);
  expect(await wait(50)).toBe('Der Norvd-Helfer läuft auf Annas MacBook gerade nicht.');

  const helper = await startHelper(tokenFile);
  helper.state({ locked: true });
  await vi.waitFor(() => expect(device.hello.capabilities.locked).toBe(true));
  const locked = 'Annas MacBook ist weiter gesperrt oder pausiert. Frag nach, ob du weitermachen sollst.';
  // With no time to wait, the reason comes back at once and `waiting` is not called, so no note
  // flashes up.
  expect(await wait(0)).toBe(locked);
  expect(waiting).not.toHaveBeenCalled();
  expect(await wait(30)).toBe(locked);
  // The final null withdraws the note once the wait is over, even though the computer is still
  // locked.
  expect(waiting.mock.calls).toEqual([['wartet auf deinen Rechner: Annas MacBook ist gesperrt'], [null]]);

  // The limit of 60 s is far longer than the replacement takes, so the text below shows that the
  // new helper's hello ended the wait early.
  const replaced = wait(60_000);
  const outdated = await startHelper(tokenFile, { features: [] });
  expect(await replaced).toBe(helperOutdatedText('Annas MacBook'));
  expect(computerUseStatus(device)).toMatchObject({
    device: 'Annas MacBook',
    blocked: helperOutdatedText('Annas MacBook'),
  });
  outdated.socket.terminate();
});

test('a daemon behind the relay says that no computer can connect to it', () => {
  expect(computerUseStatus(null)).toEqual({ device: null, capabilities: null });
  vi.stubEnv('NORV_MODE', 'server');
  vi.stubEnv('NORV_VISIBILITY', 'invisible');
  onTestFinished(() => void vi.unstubAllEnvs());
  expect(computerUseStatus(null)).toMatchObject({ isRelayOnly: true });
});

test("the list of apps comes from the helper, or otherwise from the folders of the person's own Mac", async () => {
  const folder = mkdtempSync(join(tmpdir(), 'norv-apps-'));
  onTestFinished(() => rmSync(folder, { recursive: true, force: true }));
  // Even `Hilfe.txt` is created as a folder, so only its ending can keep it out of the list.
  for (const name of ['Zoom.app', 'Ärzte.app', '1Password.app', 'Hilfe.txt']) mkdirSync(join(folder, name));
  // A missing folder must not make the listing fail, and a folder given twice must not list its
  // apps twice.
  const folders = [folder, join(folder, 'missing'), folder];
  // Ä sorts as a letter before Z, and the blocked app comes last although its digit would put it
  // first.
  const local = {
    source: 'local',
    apps: [{ name: 'Ärzte' }, { name: 'Zoom' }, { name: '1Password', blocked: true }],
  };
  expect(await installedApps(null, true, folders)).toEqual(local);
  expect(await installedApps(null, false, folders)).toEqual({ source: null, apps: [] });

  const { device, helper } = await testMac();
  const icon = 'data:image/png;base64,AA';
  Object.assign(helper, {
    installedApps: [
      { name: 'Passwörter', running: true },
      { name: 'Ableton', bundleId: 7, icon: icon.replace('png', 'jpeg'), running: 'yes' },
      { name: 'Zoom', bundleId: 'us.zoom.xos', icon, running: true },
      { name: 'Blender', icon: icon.padEnd(40_000, 'A') },
      { bundleId: 'no.name' },
      null,
    ],
  });
  // Running apps come first, then the others by name, and blocked ones last even if they run.
  // Fields of the wrong type and the 40,000-character icon are dropped while their app stays;
  // entries without a name disappear.
  expect(await installedApps(device, false, folders)).toEqual({
    source: 'helper',
    device: 'Annas MacBook',
    apps: [
      { name: 'Zoom', bundleId: 'us.zoom.xos', icon, running: true },
      { name: 'Ableton' },
      { name: 'Blender' },
      { name: 'Passwörter', running: true, blocked: true },
    ],
  });
  // A text instead of a list counts as no answer, so the local folders are read again.
  Object.assign(helper, { installedApps: 'Unbekanntes Werkzeug' });
  expect(await installedApps(device, true, folders)).toEqual(local);
});

test("the prompt describes the agent's rights and the helper's abilities", () => {
  const prompt = (features: string[], apps: string[], dirs: string[]) => {
    const capabilities = {
      platform: 'mac',
      helper: { running: true },
      permissions: { accessibility: true, screenRecording: true },
      locked: false,
      paused: false,
      tools: [],
      features,
    };
    return computerUsePrompt({ hello: { name: 'Annas MacBook', capabilities } }, 'operate', apps, dirs);
  };
  const plain = prompt(['session', 'visible'], [], []);
  expect(plain.split('\n')).toHaveLength(6);
  expect(plain).toMatch(
    /^Mein Rechner: Du hast Zugriff auf den echten Mac .*„Annas MacBook“.*\(Stufe operate\)\.$/m,
  );
  expect(plain).toContain('Bedienen darfst du gerade: noch keine.');
  const full = prompt(['background', 'session', 'visible'], ['*'], ['~/Norv/3D', '~/Bilder']);
  expect(full.split('\n')).toHaveLength(8);
  // The `s` flag lets the apps and the folders stand on different lines, but only in this order.
  expect(full).toMatch(/alle Apps außer Norvd.*\(~\/Norv\/3D, ~\/Bilder\)/s);
});

test('the image of a figure is read from the interface’s files', () => {
  expect(mascotDataUrl('04', '#FAA9AF')).toMatch(/^data:image\/webp;base64,UklGR/);
  expect(mascotDataUrl('../04', '#FAA9AF')).toBeNull();
});
