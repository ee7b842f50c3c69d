/** Secrets on the tools screen: the owner renews them without seeing them, and members keep to their own. */
import type { Connection } from '@norv/shared/records/apps';
import type { PairingCode } from '@norv/shared/records/pairing';
import type { SecretInfo } from '@norv/shared/records/vault';
import { expect, onTestFinished, test } from 'vitest';
import { FROM_OUTSIDE } from '../daemon/start.ts';
import { startToolServer } from '../fakes/services/tool-server.ts';
import { blankPage, startWithPage } from './support/page.ts';

test('a secret is created, used and renewed, and no answer ever holds its value', async () => {
  const server = await startToolServer();
  // Registered right after the start, so the server is closed even when a later expectation fails.
  onTestFinished(() => server.close());
  const daemon = await startWithPage();
  const page = await blankPage();
  // Collects the body of each API answer this page receives. The listener is attached before the
  // first navigation, so the answers that build the screen are included.
  const answers: Promise<string>[] = [];
  page.on('response', (response) => {
    // Some bodies cannot be read, for example after a navigation. An empty text stands in for
    // them, because one rejection would make Promise.all fail at the end.
    if (response.url().includes('/api/')) answers.push(response.text().catch(() => ''));
  });
  await page.goto(`${daemon.url}/#/tools/vault`);

  await page.getByRole('button', { name: 'Neu', exact: true }).click();
  const dialog = page.getByRole('dialog');
  await dialog.getByLabel('Kennung').fill('notiz token');
  await dialog.getByLabel('Wert').fill('erster-geheimer-wert');
  await dialog.getByRole('button', { name: 'Speichern' }).click();
  // The typed "notiz token" is stored as NOTIZ_TOKEN, with capitals and an underscore in place of
  // the space.
  const row = page.getByRole('listitem').filter({ hasText: 'NOTIZ_TOKEN' });
  await row.getByText('noch nie benutzt').waitFor();

  const { secrets } = (await daemon.api<{ secrets: SecretInfo[] }>('GET', '/api/vault')).body;
  // The connection refers to the secret by its id and carries no value, which is why renewing the
  // secret later needs no change to the connection.
  const values = { name: 'Notiz', url: server.url, secrets: { TOKEN: { secretId: secrets[0]?.id } } };
  const { id } = (await daemon.api<Connection>('POST', '/api/apps/connections', values)).body;
  // Makes the daemon call the tool server with the secret, so each check also counts as a use and
  // adds to the history in the row.
  const check = () => daemon.api('POST', `/api/apps/connections/${id}/check`);
  await check();
  await row.getByRole('button', { name: /NOTIZ_TOKEN/ }).click();
  await row
    .getByText(/\d\d\.\d\d\., \d\d:\d\d ok .* · v1$/)
    .first()
    .waitFor();

  const value = row.getByLabel(/^Neuer Wert/);
  const renew = row.getByRole('button', { name: 'Neuen Wert setzen' });
  // Blanks alone do not count as a value, so the button stays disabled.
  await value.fill('   ');
  expect(await renew.isDisabled()).toBe(true);
  await value.fill('zweiter-geheimer-wert');
  await renew.click();
  await row.getByText(/· v2 · zuletzt benutzt .* · für Notiz/).waitFor();
  expect(await value.inputValue()).toBe('');
  await check();
  // The last request that reached the tool server shows that the unchanged connection already
  // sends the renewed value.
  expect(server.requests.at(-1)?.headers.authorization).toBe('Bearer zweiter-geheimer-wert');
  // The first click folds the row that was opened above and the second opens it again. The history
  // then has to contain the use under version 2.
  await row.getByRole('button', { name: /NOTIZ_TOKEN/ }).click();
  await row.getByRole('button', { name: /NOTIZ_TOKEN/ }).click();
  await row
    .getByText(/ok .* · v2$/)
    .first()
    .waitFor();

  // The connection still uses the secret, so even the confirmed deletion is refused, and the row
  // names what has to go first.
  await row.getByRole('button', { name: 'Löschen' }).click();
  await page.getByRole('alertdialog').getByRole('button', { name: 'Löschen' }).click();
  await row.getByText('Wird noch verwendet: Notiz. Erst dort entfernen.').waitFor();
  const stored = await page.evaluate(() => JSON.stringify([localStorage, sessionStorage, location.href]));
  // Both values end in the same words, so one search covers the old and the new one. Filtering
  // rather than counting puts the offending text into the failure message. Browser storage and the
  // address are searched along with the answers.
  expect([...(await Promise.all(answers)), stored].filter((text) => text.includes('geheimer-wert'))).toEqual(
    [],
  );
});

test('a member sees only their own secrets, and is told that the owner renews them', async () => {
  const daemon = await startWithPage();
  // Stored outside Mia's account, so that there is something her page must not show.
  await daemon.api('POST', '/api/vault', { key: 'SHARED_TOKEN', value: 'gehört-allen' });
  const invited = await daemon.api<{ code: PairingCode }>('POST', '/api/users', { name: 'Mia' });
  const mia = await daemon.pair(invited.body.code);
  // The headers go out with each request of this page, so the whole browser session acts as Mia.
  const page = await blankPage({
    extraHTTPHeaders: { ...FROM_OUTSIDE, authorization: `Bearer ${mia.token}` },
  });
  await page.goto(`${daemon.url}/#/tools/vault`);
  await page.getByText('Keine eigenen Secrets').waitFor();

  // The value is given inline here instead of by id, and this creates a secret of Mia's own, which
  // the list shows by the connection that uses it.
  const values = {
    name: 'Notiz',
    url: 'https://notiz.example/mcp',
    secrets: { TOKEN: { value: 'mias-wert' } },
  };
  expect((await mia.api('POST', '/api/apps/connections', values)).status).toBe(200);
  await page.reload();
  const row = page.getByRole('listitem').filter({ hasText: 'für Notiz' });
  await row.getByRole('button').click();
  const value = row.getByLabel(/^Neuer Wert/);
  await value.fill('neuer-wert');
  await row.getByRole('button', { name: 'Neuen Wert setzen' }).click();
  await row.getByText('Das darf nur der Besitzer.').waitFor();
  // A refused renewal leaves the typed value in the field, unlike a successful one, which empties
  // it.
  expect(await value.inputValue()).toBe('neuer-wert');
  // Counting does not wait for anything. The zeros mean something because Mia's own row has
  // already been shown, so the list is known to be loaded.
  expect(await page.getByText(/SHARED_TOKEN|Master-Key/).count()).toBe(0);
  expect(await page.getByRole('button', { name: 'Neu', exact: true }).count()).toBe(0);
});
