/** The person's own computer in an agent's chat and profile. */

import type { Agent } from '@norv/shared/records/agent';
import type { Chat } from '@norv/shared/records/chat';
import { expect, inject, test } from 'vitest';
import { startOnMac } from '../daemon/own-mac.ts';
import { Refusal } from '../fakes/daemon.ts';
import { openPage, startFakeWithPage } from './page.ts';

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
  helper.state({ activity });
  await page.getByRole('textbox').first().waitFor();
  expect(await banner.count()).toBe(0);
  await daemon.api('PATCH', `/api/agents/${agent.id}`, { computerUse: 'operate' });
  await banner.getByText('Ada bedient Mail').waitFor();
  await banner.getByRole('button', { name: 'Stopp' }).click();
  await expect.poll(() => helper.controls).toContain('stop');

  helper.state({ activity: { agent: 'Ben', app: 'Mail' } });
  await banner.waitFor({ state: 'detached' });
  helper.state({ activity: undefined, locked: true });
  await banner.getByText('gesperrt — Agenten warten, bis du ihn entsperrst').waitFor();
  helper.state({ locked: false, paused: true });
  await banner.getByRole('button', { name: 'Weiter' }).waitFor();
});

test('apps released by a card can be taken back beside "Alle Apps", and a refused folder can be corrected', async () => {
  const daemon = await startFakeWithPage();
  const saved: unknown[] = [];
  const apps = [{ name: 'iTerm', running: true }, { name: 'Mail' }, { name: '1Password', blocked: true }];
  daemon.on('GET /api/computer-use/apps', () => ({ source: 'helper', device: 'Annas Mac', apps }));
  daemon.on('PATCH /api/agents/:id', ({ body }) => {
    saved.push(body);
    if (JSON.stringify(body).includes('..')) throw new Refusal(400, 'Pfade mit „..“ gehen nicht.');
    return {};
  });
  const page = await openPage(`${daemon.url}/gallery/index.html?section=computers`);
  const sample = (name: string) => page.locator('.ui-card').filter({ has: page.getByText(name) });

  const autopilot = sample('Was Paula auf deinem echten Mac');
  await autopilot.getByText('Löschen und Kaufen brauchen immer eine Freigabe.').waitFor();
  await autopilot.getByRole('button', { name: 'Terminal entfernen' }).click();
  await expect.poll(() => saved).toEqual([{ computerUseApps: ['*'] }]);
  await autopilot.getByRole('button', { name: 'Apps wählen' }).click();
  await page.getByPlaceholder('App suchen…').fill('iter');
  await page.keyboard.press('Enter');
  await expect.poll(() => saved.at(-1)).toEqual({ computerUseApps: ['*', 'iTerm'] });
  await page.keyboard.press('Escape');

  const full = sample('Was Emil auf deinem echten Mac');
  const folder = full.getByPlaceholder('z. B. ~/Buchhaltung');
  await folder.fill('~/../etc');
  await folder.press('Enter');
  await page.getByText('Pfade mit „..“ gehen nicht.').waitFor();
  expect(await folder.inputValue()).toBe('~/../etc');
  await folder.fill('~/Steuer');
  await folder.press('Enter');
  await expect.poll(() => folder.inputValue()).toBe('');
  expect(saved.at(-1)).toEqual({ computerUseDirs: [expect.any(String), expect.any(String), '~/Steuer'] });
});
