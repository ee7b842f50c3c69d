/** The person's own computer in an agent's chat and profile. */

import { ALL_APPS } from '@norv/shared/computer-use/apps';
import type { Agent } from '@norv/shared/records/agent';
import type { Chat } from '@norv/shared/records/chat';
import type { PairingCode } from '@norv/shared/records/pairing';
import { expect, inject, test } from 'vitest';
import { startOnMac } from '../daemon/own-mac.ts';
import { hire, ok } from '../daemon/requests.ts';
import { FROM_OUTSIDE } from '../daemon/start.ts';
import { openPage, startWithPage } from './support/page.ts';
import { startRecordingProxy } from './support/recording-proxy.ts';

test("an agent's chat shows that it operates the computer, stops it, and follows locks and pauses", async () => {
  const { daemon, helper } = await startOnMac({ NORV_ROOT: inject('installation') });
  const hired = await daemon.api<{ agent: Agent; chat: Chat }>('POST', '/api/agents', {
    name: 'Ada',
    role: 'Hilft im Büro',
  });
  const { agent, chat } = hired.body;
  const page = await openPage(`${daemon.url}/#/chats/${chat.id}`);
  const banner = page.getByRole('complementary', { name: 'Mein Rechner' });
  const activity = { agent: 'Ada', app: 'Mail' };
  // The activity is reported before Ada may use the computer, so that the missing banner below is
  // due to her setting and not to a lack of activity.
  helper.state({ activity });
  // An absent banner proves something only after the chat has rendered, so the text box is awaited
  // first.
  await page.getByRole('textbox').first().waitFor();
  expect(await banner.count()).toBe(0);
  // The open page has to follow the new permission without a reload.
  await daemon.api('PATCH', `/api/agents/${agent.id}`, { computerUse: 'operate' });
  await banner.getByText('Ada bedient Mail').waitFor();
  await banner.getByRole('button', { name: 'Stopp' }).click();
  // The click travels from the page through the daemon to the helper, so the command is polled
  // for.
  await expect.poll(() => helper.controls).toContain('stop');

  // The same app is in use, but by another agent, so the banner must leave Ada's chat.
  helper.state({ activity: { agent: 'Ben', app: 'Mail' } });
  await banner.waitFor({ state: 'detached' });
  // No agent is active now: the lock alone brings the banner back, and below the pause alone
  // offers 'Weiter'.
  helper.state({ activity: undefined, locked: true });
  await banner.getByText('gesperrt — Agenten warten, bis du ihn entsperrst').waitFor();
  helper.state({ locked: false, paused: true });
  await banner.getByRole('button', { name: 'Weiter' }).waitFor();
});

test('apps released by a card can be taken back beside "Alle Apps", and a refused folder can be corrected', async () => {
  const { daemon, helper } = await startOnMac({ NORV_ROOT: inject('installation') });
  helper.installedApps = [{ name: 'iTerm', running: true }, { name: 'Mail' }, { name: '1Password' }];
  const { agent } = (
    await daemon.api<{ agent: Agent }>('POST', '/api/agents', { name: 'Ada', role: 'Hilft im Büro' })
  ).body;
  // The list holds the entry for all apps together with a named one, so removing 'Terminal' has to
  // leave the other entry untouched.
  await daemon.api('PATCH', `/api/agents/${agent.id}`, {
    computerUse: 'full',
    computerUseAutonomy: 'autopilot',
    computerUseApps: [ALL_APPS, 'Terminal'],
    computerUseDirs: ['~/Buchhaltung'],
  });
  // Reads the agent back from the daemon, so the checks cover what was stored and not just what
  // the page displays.
  const saved = async () => (await daemon.api<Agent>('GET', `/api/agents/${agent.id}`)).body;
  const apps = async () => (await saved()).computerUseApps;
  const page = await openPage(`${daemon.url}/#/agents/${agent.id}`);

  await page.getByText('Löschen und Kaufen brauchen immer eine Freigabe.').waitFor();
  await page.getByRole('button', { name: 'Terminal entfernen' }).click();
  await expect.poll(apps).toEqual([ALL_APPS]);
  await page.getByRole('button', { name: 'Apps wählen' }).click();
  await page.getByPlaceholder('App suchen…').fill('iter');
  // Enter takes the option that the search has found, so it must not be pressed before the list
  // shows it.
  await page.getByRole('option', { name: 'iTerm' }).waitFor();
  await page.keyboard.press('Enter');
  await expect.poll(apps).toEqual([ALL_APPS, 'iTerm']);
  // Closes the picker, so that the following input goes to the folder field.
  await page.keyboard.press('Escape');

  const folder = page.getByPlaceholder('z. B. ~/Buchhaltung');
  // The path climbs out of the home folder: '~/..' is its parent. The page has to refuse it with a
  // message that begins with the path.
  await folder.fill('~/../etc');
  await folder.press('Enter');
  await page.getByText(/^~\/\.\.\/etc: /).waitFor();
  // The refused text stays in the field to be corrected, whereas an accepted folder empties it.
  expect(await folder.inputValue()).toBe('~/../etc');
  await folder.fill('~/Steuer');
  await folder.press('Enter');
  await expect.poll(() => folder.inputValue()).toBe('');
  // The emptied field signals that the folder was accepted, so one read is enough. The refused
  // path must not appear in the list.
  expect((await saved()).computerUseDirs).toEqual(['~/Buchhaltung', '~/Steuer']);
});

test('a member who lets an agent see her computer can take that back in her browser, and nobody else is locked', async () => {
  const daemon = await startWithPage();
  const { agent } = await hire(daemon, 'Ada');
  const { code } = await ok<{ code: PairingCode }>(daemon, 'POST', '/api/users', { name: 'Mia' });
  const browser = { secret: code.secret, platform: 'web', deviceName: 'Browser' };
  // A browser gets its token only as a cookie.
  const { headers } = await daemon.api('POST', '/api/devices/pair', browser);
  // Keeps the name=value pair and cuts attributes such as Path, which belong in a response and not
  // in a Cookie header.
  const cookie = headers.get('set-cookie')?.split(';')[0] ?? '';
  // With her cookie on the proxied requests, the page acts as Mia, while daemon.api stays with the
  // owner.
  const proxy = await startRecordingProxy(daemon.url, { ...FROM_OUTSIDE, cookie });
  const page = await openPage(`${proxy.url}/#/agents/${agent.id}`);
  const access = page.getByRole('radiogroup', { name: 'Zugriff auf meinen Rechner' });

  await access.getByRole('radio', { name: 'Sehen' }).click();
  await page.getByText('Mein Rechner: Sehen').waitFor();
  // The chat 'none' does not exist, so this write changes nothing and only shows how far it gets:
  // 403 means refused because of the access, 404 means it got as far as looking for the chat.
  const write = () => page.request.post(`${proxy.url}/api/chats/none/read`).then((answer) => answer.status());
  expect(await write()).toBe(403);
  // The owner's write succeeds while Mia's browser is refused, so the lock does not extend to
  // other people.
  expect((await daemon.api('PATCH', `/api/agents/${agent.id}`, { role: 'Rechnet' })).status).toBe(200);
  // This change has to go through although other writes from the same browser are refused.
  // Otherwise she could not lift the lock there.
  await access.getByRole('radio', { name: 'Aus' }).click();
  await page.getByText('Mein Rechner: Aus').waitFor();
  expect(await write()).toBe(404);
});
