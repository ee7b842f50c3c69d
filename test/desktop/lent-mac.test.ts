/** A working day with a hidden server: a lent Mac, a phone that decides, and the server's restore from a package. */
import { execFile } from 'node:child_process';
import { existsSync, mkdirSync, renameSync, writeFileSync } from 'node:fs';
import { join } from 'node:path';
import { promisify } from 'node:util';
import { pair, parseInvitation } from '@norv/nostr/invitation';
import type { Agent } from '@norv/shared/records/agent';
import type { Chat } from '@norv/shared/records/chat';
import type { PairingCode } from '@norv/shared/records/pairing';
import type { Project, ProjectDetails } from '@norv/shared/records/project';
import { afterAll, expect, inject, onTestFinished, test } from 'vitest';
import { holdRequest } from '../browser/support/held-requests.ts';
import { blankPage, SIZES } from '../browser/support/page.ts';
import { isolatedEnv } from '../daemon/environment.ts';
import { COMMAND_LINE_TOOL, WITH_COMMAND_LINE } from '../daemon/start.ts';
import { startExpo } from '../fakes/services/expo.ts';
import { delegateStep, ownToolStep, toolStep } from '../fakes/steps.ts';
import { newComputer } from './computer.ts';
import { startBridge, startServerBehindCaddy } from './hidden-server.ts';
import { stopBrowser } from './platform.ts';

afterAll(stopBrowser);

test('a phone approves what a task writes into a folder of the lent Mac, also after the server was restored', async () => {
  const computer = await newComputer();
  const expo = await startExpo();
  onTestFinished(() => expo.close());
  const push = { NORV_PUSH: '', NORV_PUSH_URL: expo.url };
  const server = await startServerBehindCaddy({ ...WITH_COMMAND_LINE, ...push, NORV_COMPUTER: 'on' });

  const app = await computer.openApp({ name: 'darwin', packaged: true });
  const page = await app.page();
  await page.getByRole('button', { name: 'Los geht’s' }).click();
  await page.getByRole('button', { name: 'Weiter' }).click();
  await page.getByLabel('Einladungscode oder Link').fill(server.invitation);
  await page.keyboard.press('Enter');
  await page.getByRole('button', { name: 'Norvd öffnen' }).click();
  await page.getByText('Hallo, ich bin dein CEO.').waitFor();

  // The code is requested inside the page, so the call carries the window's own sign-in and the
  // new device is invited by the desktop.
  const { link } = await page.evaluate(async (): Promise<PairingCode> => {
    const answer = await fetch('/api/devices/pairing-code', { method: 'POST' });
    return answer.json();
  });
  // The new link supplies the secret, while the direct address comes from the server's first
  // invitation.
  const invitation = { ...parseInvitation(link), directUrl: parseInvitation(server.invitation).directUrl };
  // Left pending on purpose: the pairing ends only when someone in the window clicks the button
  // below. An `await` here would wait forever.
  const pairing = pair(invitation, { name: 'Handy', platform: 'ios' }, () => {});
  await page.getByRole('button', { name: 'Zulassen' }).click();
  const phone = await startBridge(await pairing, { webDir: join(inject('installation'), 'web/dist') });
  // The notifications that `orderFile` waits for go to this token, so it has to be registered
  // before the first order.
  await phone.call('PUT', '/api/devices/me', { pushToken: 'ExponentPushToken[a-persons-phone]' });
  const screen = await blankPage({ viewport: SIZES.phone });
  // The cookie must be set before the first page load, so that this screen acts as the paired
  // phone.
  await screen.context().addCookies([phone.cookie]);
  const hire = async (name: string, level: string) =>
    (await phone.call<{ agent: Agent }>('POST', '/api/agents', { name, role: 'Rechnet', level })).agent;
  // Only Ada's record is needed, because the chat is opened with her. Ben is found by his name
  // when she delegates, and his writing is what the phone has to approve.
  const [ada] = [await hire('Ada', 'L3'), await hire('Ben', 'L0')];

  const folder = join(computer.home, 'Code/angebote');
  mkdirSync(folder, { recursive: true });
  writeFileSync(join(folder, 'kunden.csv'), 'Ada;12\n');
  app.chosenFolder = folder;
  // A failed call counts as an empty list. Polling can therefore go on while the server is away or
  // restarting.
  const nodes = () => phone.call<unknown[]>('GET', '/api/nodes').catch(() => []);
  await expect.poll(nodes).toHaveLength(1);
  // The folder dialog also opens when the devices are known only after the click, unless the form is closed by then.
  for (const isClosed of [true, false]) {
    // The request is held before the click that triggers it. In the first round the form is closed
    // while the answer is outstanding, in the second it stays open.
    const devices = await holdRequest(page, /folder-devices/);
    await page.getByRole('button', { name: 'Erstes Projekt anlegen' }).click();
    await page.getByRole('button', { name: /^Eigenen Ordner wählen/ }).click();
    if (isClosed) {
      await page.keyboard.press('Escape');
      await page.getByRole('dialog').waitFor({ state: 'detached' });
    }
    // The wait starts before the release, otherwise the response could pass unnoticed.
    const answered = page.waitForResponse(/folder-devices/);
    devices.release();
    await answered;
  }
  await page.getByText(/^✓ gefunden auf/).waitFor();
  // Two rounds, one question: the late answer of the closed form opened no folder dialog.
  expect(app.folderQuestions).toHaveLength(1);
  await page.getByRole('button', { name: 'Projekt anlegen', exact: true }).click();
  await page.getByText(/^Spiegel .* abgeglichen\.$/).waitFor();
  const [project] = await phone.call<Project[]>('GET', '/api/projects');
  // This is the folder as the server knows it. The task writes into this mirror, while the test
  // looks for the result in the real folder on the Mac.
  const { folder: mirror } = await phone.call<ProjectDetails>('GET', `/api/projects/${project?.id}`);
  const chat = await phone.call<Chat>('POST', `/api/projects/${project?.id}/chats`, { agentId: ada.id });

  /** Has a colleague write a file. The phone gets a notification and approves it. */
  const orderFile = async (name: string) => {
    // The orders are nested: the message makes Ada delegate, and the brief inside holds the steps
    // that Ben then carries out, first the writing, then his report.
    const brief = [
      toolStep('Write', { file_path: join(mirror, name), content: 'neu' }),
      ownToolStep('report_result', { title: name, content: 'Fertig.' }),
    ].join('\n');
    const order = delegateStep('Ben', name, brief);
    const text = `Bitte\n---\n${order}`;
    await phone.call('POST', `/api/chats/${chat.id}/messages`, { text });
    // The file name at the end identifies the notification, so the second order cannot take the
    // first one's for its own.
    const pushed = () => expo.notifications().find(({ body }) => body?.endsWith(`schreiben: ${name}`));
    await expect.poll(pushed).toBeTruthy();
    await screen.goto(`${phone.bridge.origin}/#/chats/${pushed()?.data?.chatId}`);
    await screen.getByRole('button', { name: 'Erlauben', exact: true }).click();
    // The approval lets the task write into the mirror. The file reaches the Mac a little later,
    // hence the poll.
    await expect.poll(() => existsSync(join(folder, name))).toBe(true);
  };
  await orderFile('summe.csv');

  const { dataDir } = server.daemon;
  const saved = join(computer.home, 'saved.tar.gz');
  // The command line works on the data folder of the running server, but with the isolated
  // environment of this test.
  const env = { ...isolatedEnv(computer.home), NORV_DEV: '1', NORV_DATA_DIR: dataDir, NORV_PORT: '4' };
  const norvd = (...args: string[]) =>
    promisify(execFile)(process.execPath, [COMMAND_LINE_TOOL, ...args], { env });
  await norvd('export', saved);
  await server.daemon.kill('SIGKILL');
  // The old folder is moved away, so the server can only come back with what the package contains.
  renameSync(dataDir, join(computer.home, 'lost'));
  await norvd('import', saved);
  await server.restart();
  // Nobody pairs again. The Mac has to return as a node by itself, and the phone's calls still use
  // its earlier sign-in.
  await expect.poll(nodes).toHaveLength(1);
  // The same project, chat and colleagues are used as before, so this succeeds only if they
  // survived the restore.
  await orderFile('danach.csv');
  await page.getByText('danach.csv').first().waitFor();
});
