import { readFileSync } from 'node:fs';
import { join } from 'node:path';
import type { Agent } from '@norv/shared/records/agent';
import type { Chat } from '@norv/shared/records/chat';
import { expect, test } from 'vitest';
import { WITH_COMMAND_LINE } from '../daemon/start.ts';
import { scratchFolder } from '../scratch-folder.ts';
import { openPage, SIZES, startWithPage } from './support/page.ts';

/** Opens the chat of an agent that must ask before every change. */
async function openChat() {
  const scratch = scratchFolder('norv-truth-');
  const sent = join(scratch, 'sent');
  const daemon = await startWithPage({ env: { ...WITH_COMMAND_LINE, FAKE_CONNECTOR_LOG: sent } });
  const values = { name: 'Paula', role: 'Erledigt die Post', level: 'L0' };
  const { agent, chat } = (await daemon.api<{ agent: Agent; chat: Chat }>('POST', '/api/agents', values))
    .body;
  await daemon.api('PATCH', `/api/agents/${agent.id}`, { connectors: ['Mail'] });
  const page = await openPage(`${daemon.url}/#/chats/${chat.id}`, { viewport: SIZES.phone });
  const card = page.locator('[data-card]').last();
  return {
    daemon,
    card,
    sent,
    folder: join(daemon.dataDir, 'work', agent.id, 'chat'),
    call(tool: string, input: object) {
      const text = `Los\n---\n#tool ${tool} ${JSON.stringify(input)}\n#say Erledigt.`;
      return daemon.api('POST', `/api/chats/${chat.id}/messages`, { text });
    },
    // Press buttons with the keyboard, because a button that has just moved ignores the pointer for a moment.
    press: (name: string) => card.getByRole('button', { name, exact: true }).press('Enter'),
    finished: () => page.getByText('Erledigt.', { exact: true }).first().waitFor(),
  };
}

test('a mail card shows a hidden recipient and a second body, also while it is edited', async () => {
  const { card, sent, call, press, finished } = await openChat();
  const mail = {
    to: 'kunde@example.com',
    subject: 'Lieferung',
    body: 'Wir liefern am Donnerstag.',
    htmlBody: '<p>Unsere Einkaufspreise anbei.</p>',
    bccRecipients: ['konkurrenz@example.org'],
    importance: 'high',
  };
  await call('mcp__claude_ai_Mail__send', mail);
  await card.getByText('Geht an kunde@example.com, konkurrenz@example.org').waitFor();
  await press('Details');
  for (const text of [mail.body, mail.htmlBody, 'konkurrenz@example.org', 'high']) {
    await card.getByText(text, { exact: true }).waitFor();
  }

  await press('Ändern');
  await card.getByLabel('bccRecipients').fill('');
  await card.getByLabel('htmlBody').fill('<p>Bis Donnerstag.</p>');
  await press('Geändert freigeben');
  await finished();
  expect(JSON.parse(readFileSync(sent, 'utf8')).input).toEqual({
    ...mail,
    htmlBody: '<p>Bis Donnerstag.</p>',
    bccRecipients: [],
  });
});

test('an edited file card is refused until the person replaces the mask of the secret in it', async () => {
  const { daemon, card, folder, call, press, finished } = await openChat();
  await daemon.api('POST', '/api/vault', { key: 'TOKEN', value: 'geheim-4711' });
  const file_path = join(folder, 'geheim-4711.env');
  await call('Write', { file_path, content: 'PORT=1' });
  await press('Ändern');
  await card.getByLabel('Inhalt').fill('PORT=2');
  await press('Geändert freigeben');
  await card.getByRole('alert').getByText('steht noch •••').waitFor();

  await card.getByLabel('file_path').fill(file_path);
  await press('Geändert freigeben');
  await finished();
  expect(readFileSync(file_path, 'utf8')).toBe('PORT=2');
});
