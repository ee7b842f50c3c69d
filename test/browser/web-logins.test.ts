/** Logins for websites, in the settings. */
import type { Agent } from '@norv/shared/records/agent';
import type { PairingCode } from '@norv/shared/records/pairing';
import type { WebLoginList } from '@norv/shared/web-logins/records';
import { expect, test } from 'vitest';
import { blankPage, startWithPage } from './support/page.ts';
import { openSettings } from './support/settings.ts';

test('a login is stored for one agent, and after a partly refused change the page shows what was stored', async () => {
  const daemon = await startWithPage();
  const agents: Agent[] = [];
  for (const name of ['Ada', 'Ben']) {
    const values = { name, role: 'Gestaltet' };
    agents.push((await daemon.api<{ agent: Agent }>('POST', '/api/agents', values)).body.agent);
  }
  const [ada, ben] = agents.map(({ id }) => id);
  const invited = await daemon.api<{ code: PairingCode }>('POST', '/api/users', { name: 'Mia' });
  // Mia stores a login of her own, so the owner's page has a foreign entry whose user name and
  // password must stay hidden.
  const mia = await daemon.pair(invited.body.code);
  const login = {
    domain: 'zeichnen.example',
    username: 'mia@privat.example',
    password: 'geheim-geheim',
    level: 'free',
    extraHosts: [],
    agentIds: [ada],
  };
  expect((await mia.api('POST', '/api/web-logins', login)).status).toBe(200);

  const page = await blankPage();
  // Gathers the API answers from the first navigation on, to be searched at the end. A body that
  // cannot be read counts as empty, so it does not reject the whole collection.
  const answers: Promise<string>[] = [];
  page.on('response', (response) => {
    if (response.url().includes('/api/')) answers.push(response.text().catch(() => ''));
  });
  await page.goto(daemon.url);
  const settings = await openSettings(page, 'Tresor & Sicherheit');
  await settings.getByText('zeichnen.example · Mia').waitFor();
  await settings.getByText('Frei · 1 Agent · noch nie').waitFor();

  await settings.getByRole('button', { name: 'Login hinzufügen' }).click();
  const dialog = page.getByRole('dialog', { name: 'Web-Login hinzufügen' });
  const save = dialog.getByRole('button', { name: 'Speichern' });
  await dialog.getByLabel('Benutzername oder E-Mail').fill('ada@example.com');
  await dialog.getByLabel('Passwort', { exact: true }).fill('streng-geheim');
  // The domain of a bank brings up a notice and blocks saving, even though user name and password
  // are filled in.
  await dialog.getByLabel('Domain', { exact: true }).fill('www.meine-sparkasse.de');
  await dialog.getByText(/^Bank-, Zahlungs-/).waitFor();
  expect(await save.isDisabled()).toBe(true);
  await dialog.getByLabel('Domain', { exact: true }).fill('https://www.shop.example/konto');
  await dialog.getByRole('button', { name: 'Ada' }).click();
  await dialog.getByText('Erweitert').click();
  // Line breaks, blanks and the trailing comma must not end up in the list, so this text yields
  // two hosts and no empty third.
  await dialog.getByLabel('Weitere Domains').fill('anmeldung.example,\n konto.example , ');
  await save.click();
  await settings.getByText('Frei für Ada · zuletzt genutzt: noch nie').waitFor();
  const mine = async () => (await daemon.api<WebLoginList>('GET', '/api/web-logins')).body.mine;
  // toMatchObject ignores further fields but compares the length of the array, so Mia's login must
  // not be in it. The level was not chosen in the dialog, so this is its default.
  expect(await mine()).toMatchObject([
    {
      domain: 'shop.example',
      level: 'approval',
      extraHosts: ['anmeldung.example', 'konto.example'],
      agentIds: [ada],
    },
  ]);

  // Fakes a refusal for the password alone. The other changes of the same save still reach the
  // daemon, which makes the save succeed in part.
  await page.route('**/api/web-logins/*/password', (route) =>
    route.fulfill({ status: 400, json: { error: 'Dieses Passwort geht nicht' } }),
  );
  await settings.getByRole('button', { name: 'shop.example bearbeiten' }).click();
  const editor = page.getByRole('dialog', { name: 'shop.example bearbeiten' });
  // The buttons toggle: the first click takes Ada off the login, the second puts Ben on it.
  await editor.getByRole('button', { name: 'Ada' }).click();
  await editor.getByRole('button', { name: 'Ben' }).click();
  await editor.getByLabel(/^Neues Passwort/).fill('anders-geheim');
  await editor.getByRole('button', { name: 'Speichern' }).click();
  await page.getByText('Dieses Passwort geht nicht').waitFor();
  // The editor stays open after the refusal and keeps the typed password.
  expect(await editor.getByLabel(/^Neues Passwort/).inputValue()).toBe('anders-geheim');
  await editor.getByRole('button', { name: 'Abbrechen' }).click();
  // Cancelling does not undo what was already stored. The list has to show Ben, as the daemon
  // does, and not the state from before the save.
  await settings.getByText('Frei für Ben').waitFor();
  expect(await mine()).toMatchObject([{ agentIds: [ben] }]);

  const all = (await Promise.all(answers)).join();
  // Proves that the collected answers include the list of logins. Without this the next
  // expectation would also pass on an empty collection.
  expect(all).toContain('zeichnen.example');
  // All three passwords contain "geheim", so one word covers them. Of the user names only Mia's is
  // searched for, as the owner's own may appear.
  expect(all).not.toMatch(/mia@privat|geheim/);

  await settings.getByRole('button', { name: 'Öffnen' }).click();
  await expect.poll(() => page.url()).toContain('#/tools/vault');
  await settings.waitFor({ state: 'detached' });
});
