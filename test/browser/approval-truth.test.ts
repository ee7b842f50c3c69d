/*
 * Checks that an approval card shows what a tool call really contains, and that exactly the
 * approved or edited input reaches the connector or the file. The tests share one helper, which
 * starts a daemon, creates an agent and opens its chat. A test then sends a scripted tool call,
 * works on the card, waits for the agent's closing words and reads what was carried out. That wait
 * matters, because the log or the file can be read reliably only after the call has run.
 */
import { existsSync, readFileSync } from 'node:fs';
import { join } from 'node:path';
import type { Agent } from '@norv/shared/records/agent';
import type { Chat } from '@norv/shared/records/chat';
import type { Message } from '@norv/shared/records/message';
import { expect, test } from 'vitest';
import { WITH_COMMAND_LINE } from '../daemon/start.ts';
import { scratchFolder } from '../scratch-folder.ts';
import { openPage, SIZES, startWithPage } from './support/page.ts';

/** Opens the chat of an agent that must ask before every change. */
async function openChat() {
  // `sent` is only a path at first. The file appears with the first connector call that is carried
  // out, so its absence proves that nothing has been sent.
  const scratch = scratchFolder('norv-truth-');
  const sent = join(scratch, 'sent');
  const daemon = await startWithPage({ env: { ...WITH_COMMAND_LINE, FAKE_CONNECTOR_LOG: sent } });
  const values = { name: 'Paula', role: 'Erledigt die Post', level: 'L0' };
  const { agent, chat } = (await daemon.api<{ agent: Agent; chat: Chat }>('POST', '/api/agents', values))
    .body;
  await daemon.api('PATCH', `/api/agents/${agent.id}`, { connectors: ['Mail', 'Bank'] });
  const page = await openPage(`${daemon.url}/#/chats/${chat.id}`, { viewport: SIZES.phone });
  // A locator is looked up again at each use, so `card` means the newest card at that moment, also
  // after a new one has arrived or the page has changed.
  const card = page.locator('[data-card]').last();
  return {
    daemon,
    page,
    chat,
    card,
    sent,
    folder: join(daemon.dataDir, 'work', agent.id, 'chat'),
    call(tool: string, input: object) {
      // The lines after `---` are the agent's script: one tool call, then the closing word that
      // `finished` waits for. The input is stringified onto a single line, because each step takes
      // one line.
      const text = `Los\n---\n#tool ${tool} ${JSON.stringify(input)}\n#say Erledigt.`;
      return daemon.api('POST', `/api/chats/${chat.id}/messages`, { text });
    },
    // Press buttons with the keyboard, because a button that has just moved ignores the pointer for a moment.
    press: (name: string) => card.getByRole('button', { name, exact: true }).press('Enter'),
    // The match is exact, so the user's own message, which contains the same word inside the
    // script, does not count as the end.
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
  // The second body and the importance are not in the summary line, so they are looked for among
  // the details. Each text must match exactly, which rules out a shortened value.
  for (const text of [mail.body, mail.htmlBody, 'konkurrenz@example.org', 'high']) {
    await card.getByText(text, { exact: true }).waitFor();
  }

  await press('Ändern');
  // The field of a list is emptied here. The call must then carry an empty list, not a list with
  // one empty text in it.
  await card.getByLabel('bccRecipients').fill('');
  await card.getByLabel('htmlBody').fill('<p>Bis Donnerstag.</p>');
  await press('Geändert freigeben');
  await finished();
  // Spreading the original mail checks both directions: the two edited fields have their new
  // values, and the untouched ones, such as `importance`, arrive unchanged.
  expect(JSON.parse(readFileSync(sent, 'utf8')).input).toEqual({
    ...mail,
    htmlBody: '<p>Bis Donnerstag.</p>',
    bccRecipients: [],
  });
});

test('an edited file card is refused until the person replaces the mask of the secret in it', async () => {
  const { daemon, card, folder, call, press, finished } = await openChat();
  await daemon.api('POST', '/api/vault', { key: 'TOKEN', value: 'geheim-4711' });
  // The file name contains the value of the secret, so the card can show the path only with a mask
  // in it. The vault entry is created before the call for that reason.
  const file_path = join(folder, 'geheim-4711.env');
  await call('Write', { file_path, content: 'PORT=1' });
  await press('Ändern');
  await card.getByLabel('Inhalt').fill('PORT=2');
  await press('Geändert freigeben');
  // Only the content was edited, so the path field still holds the mask. Approving it as it stands
  // would write to a file with dots in its name, and the card refuses that until the real path is
  // typed.
  await card.getByRole('alert').getByText('steht noch •••').waitFor();

  await card.getByLabel('file_path').fill(file_path);
  await press('Geändert freigeben');
  await finished();
  expect(readFileSync(file_path, 'utf8')).toBe('PORT=2');
});

test('an amount is paid as people in Germany read it, and a wrong one is not approved', async () => {
  const { card, sent, call, press, finished } = await openChat();
  const payment = { iban: 'DE02120300000000202051', payee: 'Stadtwerke', amount: 950, due: '2031-01-17' };
  await call('mcp__claude_ai_Bank__create_payment', payment);
  await card.getByText('Stadtwerke · Betrag 950 · Fällig Fr., 17.01.31 — Bank: create_payment').waitFor();
  await press('Ändern');
  const approve = card.getByRole('button', { name: 'Geändert freigeben' });
  // The last character is the letter o, not a zero. The card must not cut the text down to 1.25
  // but report it and block the approval.
  await card.getByLabel('Betrag').fill('1.25o');
  await card.getByText('Das ist keine Zahl').waitFor();
  expect(await approve.isDisabled()).toBe(true);
  // In German notation the dot groups thousands and the comma starts the decimals, so `1.250,5` is
  // 1250.5. The card repeats its reading as 1.250,50 before anything is approved.
  await card.getByLabel('Betrag').fill('1.250,5');
  await card.getByText('Gelesen als 1.250,50').waitFor();
  // The first press only shows what else might have to change.
  await press('Geändert freigeben');
  await card.getByText('Unverändert: Fällig Fr., 17.01.31').waitFor();
  // The due date was left as it was, so the first press only points it out. The missing log proves
  // that this press did not approve the payment.
  expect(existsSync(sent)).toBe(false);
  await press('So freigeben');
  await finished();
  // The amount came in as a number and has to leave as one: 1250.5, not the typed text.
  expect(JSON.parse(readFileSync(sent, 'utf8')).input).toEqual({ ...payment, amount: 1250.5 });
});

test('the sum of a payment is a field, also if the app takes it with its currency', async () => {
  const { card, sent, call, press, finished } = await openChat();
  const payment = { creditor: { name: 'Krause' }, amount: { value: '950.00', currency: 'EUR' } };
  await call('mcp__claude_ai_Bank__create_payment', payment);
  await card.getByText('Krause · 950,00 € — Bank: create_payment').waitFor();
  await press('Ändern');
  await card.getByLabel('Betrag (€)').fill('1.250,50');
  await press('Geändert freigeben');
  await finished();
  // Here the app sent its amount as text with two decimals, so the edit goes back in the same
  // form: `1.250,50` becomes '1250.50', and the currency stays beside it.
  const amount = { value: '1250.50', currency: 'EUR' };
  expect(JSON.parse(readFileSync(sent, 'utf8')).input).toEqual({ ...payment, amount });
});

test('the payments of a list have fields like a single one, and can be taken out', async () => {
  const { card, sent, call, press, finished } = await openChat();
  const payments = [
    { payee: 'Huth', amount: '95.00' },
    { payee: 'Krause', amount: '1250.50' },
    { payee: 'Abt', amount: '10.00' },
  ];
  // The currency stands once beside the list and applies to each payment in it. The total is 95.00
  // + 1250.50 + 10.00 = 1355.50.
  await call('mcp__claude_ai_Bank__create_payments', { account: 'Giro', currency: 'EUR', payments });
  await card.getByText('1.355,50 € in 3 Zahlungen: Huth 95,00 €, Krause 1.250,50 €, Abt 10,00 €').waitFor();
  await card.getByText('Zahlungen · 3 Einträge · zusammen 1.355,50 €').waitFor();
  await card.getByText('1.250,50 €', { exact: true }).waitFor();

  await press('Ändern');
  const approve = card.getByRole('button', { name: 'Geändert freigeben' });
  // The three payments have amount fields with the same label, so the field is looked up inside
  // the list item of one payee.
  const krause = card.getByRole('listitem').filter({ hasText: 'Krause' });
  await krause.getByLabel('Betrag (€)').fill('1.25o');
  await krause.getByText('Das ist keine Zahl').waitFor();
  expect(await approve.isDisabled()).toBe(true);
  await krause.getByLabel('Betrag (€)').fill('900,5');
  await press('Herausnehmen: 3. Abt · 10,00 €');
  // Both edits count at once: 95.00 + 900.50 = 995.50, with the third payment gone.
  await card.getByText('Zahlungen · 2 Einträge · zusammen 995,50 €').waitFor();
  // Payments do not depend on each other, so nothing has to be looked at again.
  await press('Geändert freigeben');
  await finished();
  expect(JSON.parse(readFileSync(sent, 'utf8')).input.payments).toEqual([
    { payee: 'Huth', amount: '95.00' },
    { payee: 'Krause', amount: '900.50' },
  ]);
  // That notice is for a decision made elsewhere. It must not stay on the card when the edits
  // themselves were approved.
  await card.getByText('ohne deine Änderungen entschieden').waitFor({ state: 'detached' });
});

test('an edit survives second thoughts and a look into another chat, and a decision on another device says that it was not used', async () => {
  const { daemon, page, chat, card, call, press } = await openChat();
  await call('mcp__claude_ai_Bank__create_payment', { payee: 'Stadtwerke', amount: 950 });
  await press('Ändern');
  await card.getByLabel('Betrag').fill('900,50');
  // Starting to refuse and then going back must not discard what was typed.
  await press('Ablehnen');
  await press('Zurück');
  expect(await card.getByLabel('Betrag').inputValue()).toBe('900,50');
  await page.goto(`${daemon.url}/#/agents`);
  // The card has to be gone before the way back. Otherwise the next check could read the field
  // that was never removed, and would prove nothing about keeping the edit.
  await card.waitFor({ state: 'detached' });
  await page.goto(`${daemon.url}/#/chats/${chat.id}`);
  await expect.poll(() => card.getByLabel('Betrag').inputValue()).toBe('900,50');

  const messages = (await daemon.api<Message[]>('GET', `/api/chats/${chat.id}/messages`)).body;
  const open = messages.find((message) => message.card?.type === 'approval');
  // Approving through the API with an empty body acts as the other device: the original 950 is
  // approved while this page still holds the edit to 900,50.
  await daemon.api('POST', `/api/messages/${open?.id}/approve`, {});
  await card.getByText('ohne deine Änderungen entschieden').waitFor();
  // The unused edit stays readable until the person discards it, so that the typed values are not
  // lost without a word.
  await card.getByText('900,50').waitFor();
  await card.getByText('freigegeben', { exact: true }).waitFor();
  await press('Verwerfen');
  await card.getByText('900,50').waitFor({ state: 'detached' });
});
