/**
 * On a card with which an agent asks for an app or a new sign-in, a person can do the same as on the tools screen.
 */
import type { Connection } from '@norv/shared/records/apps';
import type { Page } from 'playwright-core';
import { expect, onTestFinished, test } from 'vitest';
import { hire } from '../daemon/requests.ts';
import { WITH_COMMAND_LINE } from '../daemon/start.ts';
import { agreeInBrowser, startOAuthServer, startOAuthToolServer } from '../fakes/services/oauth-server.ts';
import { startRegistry } from '../fakes/services/registry.ts';
import { delegateStep, ownToolStep, toolStep } from '../fakes/steps.ts';
import { scratchFolder } from '../scratch-folder.ts';
import { openPage, startWithPage } from './support/page.ts';

/**
 * Starts the services in the order in which they depend on each other: the tool server needs the
 * provider, and the daemon needs the address of the registry. The registry has no entries, so the
 * app has to be entered by hand.
 */
async function start() {
  const sessions = scratchFolder('norv-app-cards-');
  const [provider, registry] = await Promise.all([startOAuthServer(), startRegistry([])]);
  const server = await startOAuthToolServer(provider, {
    tools: [{ name: 'list_notes', annotations: { readOnlyHint: true }, run: () => 'Einkaufen' }],
  });
  onTestFinished(async () => {
    registry.close();
    await Promise.all([server.close(), provider.close()]);
  });
  const env = { ...WITH_COMMAND_LINE, FAKE_HOME: sessions, NORV_MCP_REGISTRY: registry.url };
  const daemon = await startWithPage({ env });
  return { daemon, provider, server, registry };
}

/** Clicks a button that opens a popup, and resolves to it. */
async function popupOf(page: Page, click: () => Promise<void>): Promise<Page> {
  // The wait begins before the click, because a popup that opens at once would otherwise be
  // missed.
  const opened = page.context().waitForEvent('page');
  await click();
  return opened;
}

test('an app that an agent asks for is connected on its card, and the agent goes on', async () => {
  const { daemon, server } = await start();
  const [ben, paula] = [await hire(daemon, 'Ben'), await hire(daemon, 'Paula')];
  const request = { service: 'Zettelkasten', reason: 'um deine Notizen zu lesen', scope: 'read' };
  // The agent asks for "Zettelkasten", but the tool's name contains `zettel`. It follows the name
  // that the person gives the connection in `fillIn`, so the two have to be changed together.
  const brief = [
    ownToolStep('request_app', request),
    '#next',
    toolStep('mcp__apps__zettel__list_notes', {}),
    ownToolStep('report_result', { title: 'Notizen gelesen', content: 'Du wolltest einkaufen.' }),
  ].join('\n');
  const order = delegateStep('Paula', 'Notizen lesen', brief);
  const page = await openPage(`${daemon.url}/#/chats/${paula.chat.id}`);
  await daemon.api('POST', `/api/chats/${ben.chat.id}/messages`, { text: order });
  const card = page.locator('[data-card]').filter({ hasText: 'Paula möchte Zettelkasten benutzen' });
  const dialog = page.getByRole('dialog');
  // This runs twice, once for the attempt that is cancelled and once for the one that succeeds. It
  // resolves to the provider's popup.
  const fillIn = async () => {
    await card.getByRole('button', { name: 'Eigene App…' }).click();
    await dialog.getByRole('radio', { name: 'URL' }).click();
    await dialog.getByLabel('MCP-URL').fill(server.url);
    await dialog.getByLabel('Name', { exact: true }).fill('Zettel');
    await dialog.getByRole('radio', { name: 'Anmeldung (OAuth)' }).click();
    return popupOf(page, () => dialog.getByRole('button', { name: 'Mit Zettel anmelden' }).click());
  };

  // The login form must be on screen before the dialog is cancelled, so that a sign-in which is
  // really under way is given up.
  const cancelled = await fillIn();
  await cancelled.locator('[name=login]').waitFor();
  await dialog.getByRole('button', { name: 'Abbrechen' }).click();
  await dialog.waitFor({ state: 'detached' });
  // The card can still be refused, so cancelling the dialog has not answered the agent's request.
  await card.getByRole('button', { name: 'Ablehnen' }).waitFor();

  await agreeInBrowser(await fillIn());
  await card.getByText('freigeschaltet', { exact: true }).waitFor();
  await page.getByText('Du wolltest einkaufen.').first().waitFor();
  // Exactly one call arrives, so the cancelled attempt did not let the agent go on as well.
  expect(server.calls).toEqual([{ name: 'list_notes', args: {} }]);
});

test('one click on the card of an expired sign-in leads to a working app again', async () => {
  const { daemon, provider, server } = await start();
  const { agent, chat } = await hire(daemon, 'Paula');
  const values = { name: 'Zettel', url: server.url, auth: 'oauth' };
  const { id } = (await daemon.api<Connection>('POST', '/api/apps/connections', values)).body;
  const path = `/api/apps/connections/${id}`;
  // Let tokens expire after a second, so that each call needs a new one.
  provider.accessTokenSeconds = 1;
  const started = await daemon.api<{ url: string }>('POST', `${path}/oauth/start`, { base: daemon.url });
  // This first sign-in goes through plain requests, without a page. Only the renewed one further
  // down is the subject of the test.
  await (await fetch(await provider.approve(started.body.url))).text();
  await daemon.api('POST', `${path}/check`);
  await daemon.api('PUT', `/api/agents/${agent.id}/apps/${id}`, { scope: 'all' });

  const page = await openPage(daemon.url);
  const call = () =>
    daemon.api('POST', `/api/chats/${chat.id}/messages`, {
      text: `Los\n---\n${toolStep('mcp__apps__zettel__list_notes', {})}`,
    });
  // The provider no longer knows the daemon as a client, so an expired token cannot be renewed.
  // The next call therefore fails and brings up the card for a new sign-in.
  provider.forgetClients();
  await call();
  await page.getByText('Zettel: neu anmelden').click();
  const card = page.locator('[data-card]').filter({ hasText: 'Zettel: Anmeldung abgelaufen' });
  // Taken before the click, so that the later comparison counts only registrations that the new
  // sign-in causes.
  const registrations = provider.count('/reg');
  const popup = await popupOf(page, () => card.getByRole('button', { name: 'Neu anmelden' }).click());
  await agreeInBrowser(popup, 'bert');
  await page.getByText('Zettel läuft jetzt über').waitFor();
  await card.getByText('wieder angemeldet').waitFor();
  // One click has to cover this too: the daemon registers itself again, exactly once, instead of
  // going on with the forgotten client.
  expect(provider.count('/reg')).toBe(registrations + 1);
  await expect.poll(() => popup.isClosed()).toBe(true);

  // The failed call may or may not have left a trace on the server, so the count is taken anew.
  // One more entry proves that the tool works again with the new account.
  const before = server.calls.length;
  await call();
  await expect.poll(() => server.calls.length).toBe(before + 1);
});
