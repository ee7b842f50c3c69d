/*
 * Plays a whole app request in a browser against a running daemon: one agent delegates a scripted
 * task to another, the second asks for an app, and a person answers on the cards in the chat. The
 * app is connected and signed in through the API beforehand, so the first card only has to grant
 * access to it. A second card then approves the single tool call, and the tool server's list of
 * calls proves that nothing runs before that approval.
 */
import { mkdtemp, rm } from 'node:fs/promises';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import type { Connection } from '@norv/shared/records/apps';
import { expect, onTestFinished, test } from 'vitest';
import { hire } from '../daemon/requests.ts';
import { WITH_COMMAND_LINE } from '../daemon/start.ts';
import { startOAuthServer, startOAuthToolServer } from '../fakes/services/oauth-server.ts';
import { delegateStep, ownToolStep, toolStep } from '../fakes/steps.ts';
import { openPage, SIZES, startWithPage } from './support/page.ts';

const TICKET = { title: 'Rechnungsexport bricht bei Umlauten ab', team: 'Buchhaltung', priority: 2 };

// The sizes are a const tuple so that `size` keeps its literal type and can index SIZES without a
// cast.
test.each(['phone', 'desktop'] as const)(
  'an app is granted on a %s, and the agent goes on with it',
  async (size) => {
    const sessions = await mkdtemp(join(tmpdir(), 'norv-app-request-'));
    const provider = await startOAuthServer();
    const server = await startOAuthToolServer(provider, {
      tools: [{ name: 'create_issue', title: 'Ticket anlegen' }],
    });
    // Sessions may still be written to while the folder is removed, so `rm` retries up to ten
    // times instead of failing on a busy or refilled folder.
    onTestFinished(async () => {
      await Promise.all([
        server.close(),
        provider.close(),
        rm(sessions, { recursive: true, force: true, maxRetries: 10 }),
      ]);
    });
    const daemon = await startWithPage({ env: { ...WITH_COMMAND_LINE, FAKE_HOME: sessions } });

    const values = { name: 'Linear', url: server.url, auth: 'oauth' };
    const path = `/api/apps/connections/${(await daemon.api<Connection>('POST', '/api/apps/connections', values)).body.id}`;
    const started = await daemon.api<{ url: string }>('POST', `${path}/oauth/start`, { base: daemon.url });
    // Following the approved link ends the sign-in without a browser. The body is read to its end,
    // so the check below starts after the whole answer has arrived.
    await (await fetch(await provider.approve(started.body.url))).text();
    await daemon.api('POST', `${path}/check`);

    const [ben, paula] = [await hire(daemon, 'Ben'), await hire(daemon, 'Paula')];
    // The tool step stands behind `#next`, because the tool can only be used once the request
    // before it has been granted.
    const brief = [
      ownToolStep('request_app', {
        service: 'Linear',
        reason: 'um den Fehler als Ticket anzulegen',
        scope: 'all',
      }),
      '#next',
      toolStep('mcp__apps__linear__create_issue', TICKET),
      ownToolStep('report_result', { title: 'Ticket steht', content: 'Die Buchhaltung weiß Bescheid.' }),
    ].join('\n');
    const order = delegateStep('Paula', 'Fehler melden', brief);
    const page = await openPage(`${daemon.url}/#/chats/${paula.chat.id}`, { viewport: SIZES[size] });
    await daemon.api('POST', `/api/chats/${ben.chat.id}/messages`, { text: order });
    const cards = page.locator('[data-card]');
    // Press buttons with the keyboard, because a button that has just moved ignores the pointer for a moment.
    const ready = page.locator(':not([aria-busy])');
    const press = (name: string) =>
      cards.getByRole('button', { name, exact: true }).and(ready).press('Enter');

    await cards.getByText('Paula möchte Linear benutzen').waitFor();
    await cards.getByText('anna@firma.example', { exact: true }).waitFor();
    await press('Freischalten');
    const approval = cards.filter({ hasText: 'Freigabe · Paula möchte' });
    await approval.getByText('Linear (anna@firma.example): Ticket anlegen').waitFor();
    await approval.getByRole('img', { name: 'Linear' }).waitFor();
    await approval.getByText(TICKET.title, { exact: true }).waitFor();
    // The card already shows the arguments of the call, but the server must not have seen it yet.
    // Without this line, a call that runs before its approval would go unnoticed.
    expect(server.calls).toEqual([]);
    await press('Erlauben');
    await cards.getByText('Die Buchhaltung weiß Bescheid.').waitFor();
    expect(server.calls).toEqual([{ name: 'create_issue', args: TICKET }]);
  },
);
