/**
 * Resetting the local installation and moving it to a server, in the whole app, with real daemons and the real tool.
 */
import { execFileSync } from 'node:child_process';
import { randomBytes } from 'node:crypto';
import { once } from 'node:events';
import {
  existsSync,
  mkdirSync,
  readdirSync,
  readFileSync,
  rmSync,
  symlinkSync,
  writeFileSync,
} from 'node:fs';
import { dirname, join } from 'node:path';
import Database from 'better-sqlite3';
import type { Page } from 'playwright-core';
import { afterAll, expect, test } from 'vitest';
import { Profile, sealedBy } from '../../desktop/src/connection/profiles.ts';
import { packageFolder } from '../../desktop/src/data-actions/move.ts';
import { decrypt } from '../../server/src/base/encryption.ts';
import { startWithPage } from '../browser/support/page.ts';
import { isolatedEnv } from '../daemon/environment.ts';
import { COMMAND_LINE_TOOL, callerAt, startDaemon, type TestDaemon } from '../daemon/start.ts';
import { loggedCalls, OUTSIDE_PROGRAM, writeAnswers } from '../fakes/outside-program.ts';
import { scratchFolder } from '../scratch-folder.ts';
import { newComputer } from './computer.ts';
import { startServerBehindCaddy } from './hidden-server.ts';
import { KEY_STORE, type PlayedApp, stopBrowser } from './platform.ts';

afterAll(stopBrowser);

/**
 * Tests spread these values first and then set their own, so later keys win: `route: 'nostr'`
 * replaces `direct` here.
 */
const NO_PAIRING = {
  route: 'direct',
  relay: null,
  norvdPub: null,
  deviceId: null,
  token: null,
  sk: null,
  pairedAt: '',
} as const;

/** The app's stored connections. */
function connectionsIn(home: string): Profile {
  // Each call builds a new `Profile` from the file, so a polling test sees what the app has
  // written in the meantime.
  return new Profile(join(home, 'apps/Norv/connections.json'), sealedBy(KEY_STORE));
}

/** Starts the app of a Mac with its own daemon and the agent Ada. */
async function openMac() {
  const computer = await newComputer();
  const { home } = computer;
  // Replace system programs by stand-ins that only log their calls.
  mkdirSync(join(home, 'bin'));
  for (const name of ['docker', 'launchctl']) symlinkSync(OUTSIDE_PROGRAM, join(home, 'bin', name));
  process.env.PATH = `${join(home, 'bin')}:${process.env.PATH}`;
  process.env.NORV_DOCKER_BIN = join(home, 'bin/docker');
  const answers = [
    { call: '^launchctl print', code: 113 },
    { call: '^docker ps', out: 'own\tdefault\nforeign\tabcd1234\n' },
  ];
  writeAnswers(home, answers);
  // The connection has to exist before the app opens, so that the window goes straight to this
  // computer's own daemon.
  connectionsIn(home).create({ ...NO_PAIRING, name: 'Dieser Mac', kind: 'local', address: computer.url });
  const app = await computer.openApp({ name: 'darwin', packaged: true });
  const page = await app.page();
  await page.getByText('Hallo, ich bin dein CEO.').waitFor();
  const { api } = callerAt(computer.url);
  // Ada marks this data folder. The tests look for her name later to tell that a daemon runs
  // again, or that the data arrived elsewhere.
  expect((await api('POST', '/api/agents', { name: 'Ada', role: 'Rechnet' })).status).toBe(200);
  const calls = () => loggedCalls(home).map(({ call }) => call);
  return { computer, home, app, page, api, calls, dataDir: join(home, '.norv') };
}

async function openConnectionSettings(page: Page): Promise<void> {
  await page.keyboard.press('Control+,');
  await page.getByRole('button', { name: 'Verbindung & Daten' }).click();
}

async function answerQuestion(app: PlayedApp, button: string): Promise<void> {
  // Answered dialogs stay in the list, so the newest entry may be an old one until the next
  // question appears. Waiting for `isOpen` keeps the answer from going to the wrong dialog.
  await expect.poll(() => app.dialogs.at(-1)?.isOpen).toBe(true);
  app.dialogs.at(-1)?.answer(button);
}

/**
 * The promise rejects while the daemon is down. Callers that poll across a restart turn this into
 * an empty list and try again.
 */
const agentNames = async ({ api }: Pick<TestDaemon, 'api'>) =>
  (await api<{ agents: { name: string }[] }>('GET', '/api/state')).body.agents.map(({ name }) => name);

/** Decrypts a secret of the vault in a data folder with the master key there. */
function readSecret(dataDir: string, key: string): string {
  const db = new Database(join(dataDir, 'norv.db'), { readonly: true });
  const query = 'SELECT material FROM secret_versions JOIN secrets ON secrets.id = secret_id WHERE key = ?';
  // `pluck` returns the column's value instead of a row. For an unknown key it yields undefined,
  // and `JSON.parse` throws on the text "undefined", so a missing secret fails loudly.
  const material = JSON.parse(String(db.prepare(query).pluck().get(key)));
  db.close();
  // The key file holds Base64 text, while `decrypt` takes the raw bytes.
  const masterKey = Buffer.from(readFileSync(join(dataDir, 'master.key'), 'utf8'), 'base64');
  return decrypt(masterKey, material);
}

test('a reset deletes nothing that could not be restored, and leaves an archive that brings everything back', async () => {
  const { app, page, api, home, dataDir, calls } = await openMac();
  const archiveDir = join(home, 'Documents/Norv-Archiv');
  const pipe = join(dataDir, 'work/ada/pipe');
  mkdirSync(dirname(pipe), { recursive: true });
  // A named pipe is something the archive could not bring back, so the first reset has to refuse
  // and name its path.
  execFileSync('mkfifo', [pipe]);
  await openConnectionSettings(page);
  await page.getByRole('button', { name: 'Zurücksetzen…' }).click();
  const dialog = page.getByRole('dialog', { name: 'Norvd zurücksetzen?' });
  await dialog.getByRole('textbox').fill('zurücksetzen');
  // A reset needs two confirmations: the button in the page, then the app's own dialog. The typed
  // word stays in the field, so the same steps serve for the second attempt.
  const reset = async () => {
    await dialog.getByRole('button', { name: 'Zurücksetzen', exact: true }).click();
    await answerQuestion(app, 'Zurücksetzen');
  };
  await reset();
  await dialog.getByText(/lässt sich so nicht einspielen\. .*work\/ada\/pipe/).waitFor();
  // After the refusal the daemon must serve its old data again. It may be down for a moment, hence
  // the `catch`.
  await expect.poll(() => agentNames({ api }).catch(() => [])).toContain('Ada');
  // The folder exists but is empty, so the refused attempt left no partial archive behind.
  expect(readdirSync(archiveDir)).toEqual([]);
  rmSync(pipe);

  // Add an installed daemon that uses another data folder.
  const other = join(home, 'Work/norv');
  // These settings send the installed daemon to `other`. The reset must leave that folder alone
  // although it archives the daemon's plist.
  const settings = join(home, 'Library/Application Support/Norv/norvd/norv.env');
  const plist = join(home, 'Library/LaunchAgents/io.ostrel.norvd.plist');
  for (const folder of [other, dirname(settings), dirname(plist), join(dataDir, 'backups')])
    mkdirSync(folder, { recursive: true });
  writeFileSync(join(other, 'norv.db'), 'other');
  writeFileSync(settings, `NORV_DATA_DIR=${other}\n`);
  writeFileSync(plist, '<plist/>');
  // The Mac is also lent to a server.
  const lent = join(dataDir, 'node/roots.json');
  mkdirSync(dirname(lent));
  writeFileSync(lent, '[]');
  // From here on, the command line tool finds the installation of a Mac.
  process.env.NODE_OPTIONS = `--import ${join(import.meta.dirname, '../fakes/macos.mjs')}`;

  await reset();
  const done = page.getByRole('dialog', { name: 'Zurückgesetzt' });
  await done.waitFor();
  // The recursive listing names folders too, so this equality proves that nothing but the lending
  // data is left in the data folder.
  expect(readdirSync(dataDir, { recursive: true })).toEqual(['node', 'node/roots.json']);
  expect(readFileSync(join(other, 'norv.db'), 'utf8')).toBe('other');
  expect(calls()).toEqual(expect.arrayContaining(['docker stop own', 'docker rm -f own']));
  // Sorting makes the positions predictable: `io` comes before `norv`, and after an equal time
  // stamp `-backups` comes before `.tar.gz`, because `-` sorts before `.`. The default value makes
  // a missing archive fail the pattern below.
  const [agent, backups, archive = ''] = readdirSync(archiveDir).sort();
  expect([agent, backups, archive]).toEqual([
    expect.stringMatching(/^io\.ostrel\.norvd\.plist\.2/),
    expect.stringMatching(/^norv-2.*-backups$/),
    expect.stringMatching(/^norv-2.*\.tar\.gz$/),
  ]);
  // The path is passed as an argument because the function runs in the page, where the test's
  // variables don't exist. The app reveals the archive but refuses the settings file, so the page
  // cannot have just any path shown.
  const reveal = (path: string) => page.evaluate((one) => norvDesktop.showInFolder(one), path);
  expect([await reveal(join(archiveDir, archive)), await reveal(settings)]).toEqual([true, false]);
  await done.getByRole('button', { name: 'Weiter zum Start' }).click();
  await page.getByRole('heading', { name: /Willkommen|Wo läuft/ }).waitFor();

  const restored = scratchFolder('norv-restored-');
  const env = { ...isolatedEnv(home), NORV_DEV: '1', NORV_DATA_DIR: restored, NORV_PORT: '4' };
  // A failed import exits with an error code, which makes `execFileSync` throw and ends the test
  // here.
  execFileSync(process.execPath, [COMMAND_LINE_TOOL, 'import', join(archiveDir, archive)], { env });
  // The lending data belong to this Mac and stayed in place, so the archive must not carry them to
  // another folder.
  expect(readdirSync(restored)).not.toContain('node');
  const daemon = await startDaemon({ dataDir: restored });
  expect(await agentNames(daemon)).toContain('Ada');
  await daemon.kill();
});

test('data that the window doesn’t show are neither reset nor moved, and a pairing can be taken back', async () => {
  const computer = await newComputer();
  const firm = { ...NO_PAIRING, route: 'nostr', name: 'Firma', kind: 'server' } as const;
  // Without `activate: false` this connection would become the active one, and the app would try
  // to open it instead of the running daemon.
  const server = connectionsIn(computer.home).create(
    { ...firm, address: 'https://localhost:4' },
    { activate: false },
  );
  const { url } = await startWithPage();
  // The app is led to a daemon whose data folder is not the `.norv` in this computer's home. A
  // reset would therefore delete other data than the window shows.
  const env = { ...process.env, NORV_PORT: new URL(url).port };
  const app = await computer.openApp({ name: 'darwin', packaged: true, env });
  const page = await app.page();
  await page.getByText('Hallo, ich bin dein CEO.').waitFor();
  const refusal = page.evaluate(() => norvDesktop.resetLocal({ forgetServers: false }));
  await expect(refusal).rejects.toThrow(`Der laufende norvd nutzt nicht ${join(computer.home, '.norv')} — `);
  // The refusal comes before the user is asked anything.
  expect(app.dialogs).toEqual([]);
  const cancelled = await page.evaluate((id) => norvDesktop.migrationCancel(id), server.id);
  // The connection is removed on this side, and the warning tells the user that the pairing still
  // exists on the other.
  expect(cancelled).toMatchObject({ status: 'removed', warning: expect.stringContaining('noch gekoppelt') });
  expect(await page.evaluate(() => norvDesktop.dataInfo())).toMatchObject({ serverProfiles: 0 });
});

/** Pairs with the server in the settings and starts the move of the data. */
async function startMove(app: PlayedApp, page: Page, invitation: string): Promise<void> {
  await openConnectionSettings(page);
  await page.getByRole('button', { name: 'Umzug einrichten…' }).click();
  const dialog = page.getByRole('dialog', { name: 'Auf einen Server umziehen' });
  await dialog.getByLabel('Einladungscode oder norv://-Link').fill(invitation);
  await dialog.getByRole('button', { name: 'Koppeln' }).click();
  await dialog.getByRole('switch', { name: 'Daten mitnehmen' }).click();
  // The move is started only after the app has found the server empty.
  await dialog.getByText('Server ist leer').waitFor();
  await dialog.getByRole('button', { name: 'Daten umziehen' }).click();
  await answerQuestion(app, 'Umziehen');
}

test('the data move to a hidden server, which the window then shows', async () => {
  const { app, page, api, home, dataDir } = await openMac();
  // A secret, a project and a chat message are created here, and each is looked up on the server
  // after the move.
  await api('POST', '/api/vault', { key: 'GITHUB', value: 'ghp_ganzgeheim', name: 'GitHub' });
  await api('POST', '/api/projects', { name: 'Umbau' });
  await page.locator('textarea').fill('Guten Morgen');
  await page.locator('textarea').press('Enter');
  // The reply shows that the daemon has processed the message, so it is part of the data that
  // move.
  await page.getByText('Verstanden: „Guten Morgen“').waitFor();
  const server = await startServerBehindCaddy();
  // The server's daemon ends during the move and expects to be started again, which the test does
  // here. The listener has to be in place before the move starts, and it covers only the first
  // exit.
  server.daemon.process.once('exit', () => void server.restart());
  await startMove(app, page, server.invitation);
  await page.getByRole('dialog', { name: 'Umzug fertig' }).waitFor({ timeout: 90_000 });
  // Filtering keeps the paths that still exist, so a failure names the one left behind.
  expect([dataDir, packageFolder(dataDir)].filter(existsSync)).toEqual([]);
  // The old data are set aside rather than deleted. The folder's name isn't known beforehand, so
  // the first entry is taken.
  const [stash = ''] = readdirSync(join(home, '.norv-archive'));
  expect(existsSync(join(home, '.norv-archive', stash, 'norv.db'))).toBe(true);

  const local = new URL(page.url()).origin;
  await page.getByRole('button', { name: 'Zum Server wechseln' }).click();
  await expect.poll(() => page.url()).not.toContain(local);
  await page.getByText('Guten Morgen').first().waitFor();
  // The request runs inside the page and so takes the window's own way to the server, not the
  // test's.
  const { projects } = await page.evaluate(async () => (await fetch('/api/state')).json());
  expect(projects).toMatchObject([{ name: 'Umbau' }]);
  // Reading the secret with the key in the server's folder proves that the sealed value and its
  // master key arrived as a matching pair.
  expect(readSecret(server.daemon.dataDir, 'GITHUB')).toBe('ghp_ganzgeheim');
});

test('a move that fails can be repeated, and is settled later when the app ends before the server', async () => {
  const { app, page, api, computer, home, dataDir } = await openMac();
  // Add a file that is larger than the buffers on the way to the server, so that the upload takes a while.
  writeFileSync(join(dataDir, 'large'), randomBytes(30_000_000));
  const server = await startServerBehindCaddy();
  await startMove(app, page, server.invitation);
  // The upload first waits a moment for a refusal.
  await page.getByText('Wird hochgeladen…').waitFor({ timeout: 90_000 });
  // Stopping the process freezes the upload: the connection stays open, but nothing reads from it.
  // The file is too large for the buffers, so the progress display is still there when the process
  // is killed.
  server.daemon.process.kill('SIGSTOP');
  await page.getByText(/Wird hochgeladen… \d+ %/).waitFor();
  await server.daemon.kill('SIGKILL');
  await page.getByText(/Upload (abgebrochen|abgelehnt)/).waitFor();
  // The failed attempt must bring the local daemon back and delete the package, or a repetition
  // would start from leftovers.
  await expect.poll(() => agentNames({ api }).catch(() => [])).toContain('Ada');
  expect(existsSync(packageFolder(dataDir))).toBe(false);

  const restarted = await server.restart();
  // The exit is awaited from before the click, so it can't be missed. This time nothing restarts
  // the server automatically, which leaves the import open.
  const uploaded = once(restarted.process, 'exit');
  await page.getByRole('button', { name: 'Daten umziehen' }).click();
  await answerQuestion(app, 'Umziehen');
  await uploaded;
  // The first stored connection is „Dieser Mac“ from `openMac`, the second is the paired server.
  const paired = () => connectionsIn(home).list()[1];
  // The import's id has to be in the file before the app quits, since the next start has nothing
  // else to pick up the open move from.
  await expect.poll(() => paired()?.pendingImportId).toBeTruthy();
  const { tokenSecret, pendingTokenSecret, name } = paired() ?? {};
  await app.quit();
  expect(existsSync(packageFolder(dataDir))).toBe(false);
  await server.restart();

  // The same computer means the same home, so the second app finds the connection with its pending
  // import.
  const next = await computer.openApp({ name: 'darwin', packaged: true });
  const again = await next.page();
  await again.getByText('Hallo, ich bin dein CEO.').waitFor();
  const ownAddress = new URL(again.url()).origin;
  next.clickMenu(`${name}  · verborgen`);
  await expect.poll(() => again.url()).not.toContain(ownAddress);
  await again.getByText('Ada').first().waitFor();
  // Settling the move puts the pending token in the place of the old one and clears the pending
  // field: old A and pending B become B and null.
  expect(paired()).toMatchObject({ tokenSecret: pendingTokenSecret, pendingTokenSecret: null });
  // If both secrets were equal, the check above would pass without any exchange.
  expect(pendingTokenSecret).not.toBe(tokenSecret);
  expect(next.dialogs.map(({ message }) => message)).toEqual(['Der Datenumzug ist fertig']);
});
