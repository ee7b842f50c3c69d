/*
 * Exercises projects whose folder lies on another device, using a daemon, a browser page and a
 * `TestMachine` that plays a person's computer. The first test picks a folder through the page,
 * the second keeps the device's folder and the daemon's copy in step, and the third lets agents
 * work through git while the device is offline. In each one the machine must be paired and
 * connected before the page opens. Files are changed directly on disk, and the result is read from
 * the page, the API or the copy.
 */
import { execFileSync } from 'node:child_process';
import { existsSync, mkdirSync, readdirSync, renameSync, rmSync, writeFileSync } from 'node:fs';
import { join } from 'node:path';
import type { Chat } from '@norv/shared/records/chat';
import type { PairingCode } from '@norv/shared/records/pairing';
import type { Project, ProjectDetails } from '@norv/shared/records/project';
import type { Page } from 'playwright-core';
import { expect, onTestFinished, test, vi } from 'vitest';
import { addRoot } from '../../server/src/services/node/project-folders/index.ts';
import { TestMachine } from '../daemon/node-process.ts';
import { hire } from '../daemon/requests.ts';
import { type TestDaemon, WITH_COMMAND_LINE } from '../daemon/start.ts';
import { cloneOfTask } from '../daemon/task-clone.ts';
import { startGitHost } from '../fakes/services/git-host.ts';
import { delegateStep, pauseAt } from '../fakes/steps.ts';
import { hasPrograms } from '../programs.ts';
import { holdAnswer } from './support/held-requests.ts';
import { blankPage, openPage, startWithPage } from './support/page.ts';

const button = (page: Page, name: string) => page.getByRole('button', { name, exact: true });

/** Pairs a person's machine with the daemon, and returns the function that connects it. */
async function pair(daemon: TestDaemon, machine: TestMachine) {
  // The daemon issues a code, `pair` trades it for a token and a device, and the node later starts
  // with that token. Callers get `device` too, because a project created over the API names it as
  // `deviceId`.
  const { code } = (await daemon.api<PairingCode>('POST', '/api/devices/pairing-code')).body;
  const { token, device } = await daemon.pair({ code });
  const connect = async () => {
    const node = await machine.startNode(daemon.url, { token, name: 'MacBook' });
    // A started process is not yet a connected one, so this waits until the daemon lists it. The
    // poll expects exactly one node, so a second machine on the same daemon would make it fail.
    await expect.poll(async () => (await daemon.api<unknown[]>('GET', '/api/nodes')).body).toHaveLength(1);
    return node;
  };
  return { device, connect };
}

test('a folder of another device is found step by step, and chosen only on purpose', async () => {
  const machine = new TestMachine();
  const website = join(machine.code, 'website');
  execFileSync('git', ['init', '-q', website]);
  // This folder is registered before the node starts and deleted only after the page has listed
  // its neighbour. The page therefore still offers a folder that can no longer be opened.
  const gone = join(machine.home, 'Umzug');
  mkdirSync(gone);
  addRoot(join(machine.folder, 'roots.json'), gone);
  const daemon = await startWithPage({ env: { NORV_COMPUTER: 'on' } });
  await (await pair(daemon, machine)).connect();
  const page = await openPage(`${daemon.url}/#/projects`);
  await page.getByRole('main').getByRole('button', { name: 'Erstes Projekt anlegen' }).click();
  await page.getByRole('button', { name: /^Eigenen Ordner wählen/ }).click();
  const folder = (name: string) => page.getByRole('listitem').getByRole('button', { name });
  await folder('Code').waitFor();
  // The starting list has no button for choosing, so a folder has to be opened before it can be
  // taken.
  expect(await button(page, 'Diesen wählen').count()).toBe(0);
  rmSync(gone, { recursive: true });
  await folder('Umzug').click();
  await page.getByRole('alert').filter({ hasText: 'Umzug' }).waitFor();

  // The late answer for one folder must not replace the folder that was opened after it.
  const slow = await holdAnswer(page, /\/api\/projects\/list-folder$/);
  // The answer to this first click is held back. The second click on "Code" and the one on
  // "website" are answered normally, so the old answer for "Code" comes in last.
  await folder('Code').click();
  await slow.arrived;
  await folder('Code').click();
  await folder('website').click();
  await page.getByText('Keine Unterordner.').waitFor();
  // Start waiting before the release, or the response could pass unnoticed. If the late answer did
  // replace the view, going up from "Code" would lead to the starting list, and the next click on
  // "website" would find nothing.
  const answered = page.waitForResponse(/\/api\/projects\/list-folder$/);
  slow.release();
  await answered;
  await page.getByRole('button', { name: 'Eine Ebene höher' }).click();
  await folder('website').click();
  await button(page, 'Diesen wählen').click();
  await page.getByText('✓ gefunden auf MacBook').waitFor();
  expect(await page.getByRole('textbox', { name: 'Pfad des Ordners' }).inputValue()).toMatch(
    /Code\/website$/,
  );
});

test('the folder of another device becomes a project, and its page shows how the copy stands', async () => {
  const machine = new TestMachine();
  const app = join(machine.code, 'app');
  mkdirSync(join(app, 'viele'), { recursive: true });
  // Six files are changed on both sides later, so that the message about conflicts has to shorten
  // its list: it must name f.txt and end with "und 1 weitere".
  const offers = ['a.txt', 'b.txt', 'c.txt', 'd.txt', 'e.txt', 'f.txt'];
  for (const name of offers) writeFileSync(join(app, name), 'eins');
  // Seventy files, so that removing them is a large enough deletion to need a confirmation.
  for (let number = 0; number < 70; number++) writeFileSync(join(app, `viele/${number}.txt`), 'x');
  const daemon = await startWithPage({ env: { NORV_COMPUTER: 'on' } });
  await (await pair(daemon, machine)).connect();

  const page = await blankPage();
  /** When true, the page receives the start of the next sync and nothing after it. */
  let hidesEnd = false;
  // While true, messages from the server are dropped. The handler below sets it, and the test must
  // reset it by hand.
  let isDeaf = false;
  let cut = () => {};
  // The route has to be in place before `goto`, since it only catches sockets that are opened
  // after it.
  await page.routeWebSocket(/\/ws$/, (socket) => {
    const server = socket.connectToServer();
    server.onMessage((message) => {
      // Forward first, then go deaf. The other way round, the message that starts the sync would
      // be lost too, and "Gleicht ab…" would not appear.
      if (!isDeaf) socket.send(message);
      if (hidesEnd && String(message).includes('"syncing":true')) isDeaf = true;
    });
    // The handler runs again for a new socket, so `cut` closes the latest connection.
    cut = () => void socket.close();
  });

  await page.goto(`${daemon.url}/#/projects`);
  await page.getByRole('main').getByRole('button', { name: 'Erstes Projekt anlegen' }).click();
  await page.getByRole('button', { name: /^Eigenen Ordner wählen/ }).click();
  await page.getByRole('button', { name: 'Code' }).click();
  await page.getByRole('button', { name: 'app' }).click();
  await button(page, 'Diesen wählen').click();
  await page.getByText('✓ gefunden auf MacBook').waitFor();
  await button(page, 'Projekt anlegen').click();
  await page.getByRole('heading', { name: 'app', level: 2 }).waitFor();
  await page.getByText(/^Spiegel .* abgeglichen\.$/).waitFor();

  const [project] = (await daemon.api<Project[]>('GET', '/api/projects')).body;
  const details = async () => (await daemon.api<ProjectDetails>('GET', `/api/projects/${project?.id}`)).body;
  const { folder } = await details();
  // Both sides now differ from the "eins" that was synced before: "vom Agenten" in the daemon's
  // copy and "von mir" on the device. Without the finished first sync there would be no common
  // state to conflict with.
  for (const name of offers) writeFileSync(join(folder, name), 'vom Agenten');
  for (const name of offers) writeFileSync(join(app, name), 'von mir');
  await button(page, 'Jetzt abgleichen').click();
  await page.getByText(/^Konflikte .*f\.txt.* und 1 weitere$/).waitFor();

  // Move the mouse away. A toast over the button stays for as long as the mouse is on it.
  await page.mouse.move(0, 0);
  // Remove all files at once. A sync in between would see only a few deletions at a time, which need no question.
  renameSync(join(app, 'viele'), join(machine.home, 'viele'));
  const confirm = button(page, 'Löschen bestätigen und abgleichen');
  await button(page, 'Jetzt abgleichen').click();
  await confirm.waitFor();
  // The question is on screen and the copy still holds all 70 files, so nothing is deleted before
  // the answer.
  expect(readdirSync(join(folder, 'viele'))).toHaveLength(70);
  await confirm.click();
  await confirm.waitFor({ state: 'detached' });
  expect(existsSync(join(folder, 'viele/0.txt'))).toBe(false);

  // The page lists what has come since it was opened.
  writeFileSync(join(app, 'skizze.txt'), 'x');
  await page.getByRole('link', { name: 'skizze.txt' }).waitFor();

  hidesEnd = true;
  // Read this before writing the file. Read afterwards, it could already be the new time, and the
  // poll below would wait for a change that has happened.
  const syncedAt = (await details()).device?.mirror?.syncedAt;
  writeFileSync(join(app, 'neu.txt'), 'x');
  await button(page, 'Gleicht ab…').waitFor();
  await expect.poll(async () => (await details()).device?.mirror?.syncedAt).not.toBe(syncedAt);
  // The daemon has finished by now, but the page has not heard of it and still shows the sync as
  // running.
  expect(await button(page, 'Gleicht ab…').isDisabled()).toBe(true);
  // Both flags must be reset before the cut, or the new connection would be silenced as well. The
  // click below waits until the button is enabled again, which needs the page to catch up after
  // reconnecting.
  hidesEnd = false;
  isDeaf = false;
  cut();
  await button(page, 'Jetzt abgleichen').click();
  await page.getByText('Spiegel ist aktuell').first().waitFor();
});

const testWithKeys = test.runIf(hasPrograms('ssh-keygen'));
testWithKeys('the owner sets up git, and a branch that was not pushed needs two presses to go', async () => {
  const host = await startGitHost();
  // Programs in `host.bin` are found before the installed ones. This must come before the clone
  // and the start of the daemon, because child processes take over the environment as it is when
  // they start.
  vi.stubEnv('PATH', `${host.bin}:${process.env.PATH}`);
  onTestFinished(() => {
    vi.unstubAllEnvs();
    host.close();
  });
  host.push('firma/app', { 'a.txt': 'v1' });
  const machine = new TestMachine();
  const app = join(machine.code, 'app');
  execFileSync('git', ['clone', '-q', 'git@git.example.test:firma/app.git', app]);
  const daemon = await startWithPage({ env: { ...WITH_COMMAND_LINE, NORV_COMPUTER: 'on' } });
  const { device, connect } = await pair(daemon, machine);
  const node = await connect();
  const values = { name: 'App', macFolder: app, deviceId: device.id };
  const { id } = (await daemon.api<Project>('POST', '/api/projects', values)).body;
  const details = async () => (await daemon.api<ProjectDetails>('GET', `/api/projects/${id}`)).body;
  await expect.poll(async () => (await details()).device?.mirror?.syncedAt).toBeTruthy();

  const page = await openPage(`${daemon.url}/#/projects/${id}`);
  await button(page, 'Projekt-Einstellungen').click();
  const onward = page.getByRole('switch', { name: 'Über Git weiterarbeiten' });
  await button(page, 'Deploy-Key erzeugen').click();
  await button(page, 'Zugang prüfen').click();
  await page.getByText(/^Zugriff verweigert/).waitFor();
  // The host does not know the key yet, so the check fails and the switch stays locked. It opens
  // up only after the key is added and a second check succeeds.
  expect(await onward.isDisabled()).toBe(true);
  host.addKey('firma/app', (await page.getByTitle(/^ssh-ed25519 /).getAttribute('title')) ?? '');
  await button(page, 'Zugang prüfen').click();
  await page.getByText(/^✓ Zugang funktioniert/).waitFor();
  await onward.click();
  await page.getByText(/^An: Aufträge laufen/).waitFor();
  await page.keyboard.press('Escape');

  // Only Ada is needed as a value. Ben must still exist, because the order below is delegated to
  // him by name.
  const [{ agent: ada }] = [
    await hire(daemon, 'Ada', { level: 'L3' }),
    await hire(daemon, 'Ben', { level: 'L3' }),
  ];
  await node.kill();
  await page.getByText('offline', { exact: true }).waitFor();
  // The device is offline and "v2" exists only on the host. From here on the host also refuses,
  // which leaves the finished work on a branch.
  host.push('firma/app', { 'a.txt': 'v2' });
  host.refuse('Geschützt');
  const chat = (await daemon.api<Chat>('POST', `/api/projects/${id}/chats`, { agentId: ada.id })).body;
  const pause = pauseAt(join(machine.folder, 'working'));
  // Ben's step pauses before it says "Fertig", so his task stays open until `pause.release()`.
  // That leaves time to put b.txt into the task's clone as work worth keeping.
  const order = delegateStep('Ben', 'Datei', `${pause.step}\n#say Fertig`);
  const text = `Los\n---\n${order}`;
  await daemon.api('POST', `/api/chats/${chat.id}/messages`, { text });
  writeFileSync(join(await cloneOfTask(daemon, id), 'b.txt'), 'neu');
  pause.release();

  await page.getByText('1 Auftrag liegt auf einem Branch').waitFor();
  await button(page, 'Verwerfen…').click();
  const discard = button(page, 'Arbeit wirklich verwerfen');
  await discard.waitFor();
  // The first press only asks. The branch must still be there.
  expect(
    (await daemon.api<{ branches: unknown[] }>('GET', `/api/projects/${id}/git`)).body.branches,
  ).toHaveLength(1);
  // Press again until it works: the daemon refuses while the run is still ending, and the button then stays as it is.
  const discarded = page.getByText(/^norv\/.* verworfen\.$/);
  await expect
    .poll(async () => {
      // The button can vanish between the check and the key press. The short timeout and the
      // ignored error let the poll simply try again.
      if (await discard.isVisible()) await discard.press('Enter', { timeout: 2000 }).catch(() => {});
      return discarded.count();
    })
    .toBe(1);
  await page.getByText('1 Auftrag liegt auf einem Branch').waitFor({ state: 'detached' });
});
