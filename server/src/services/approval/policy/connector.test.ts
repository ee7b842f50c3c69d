import type { Effect } from '@norv/shared/records/approval';
import { expect, test } from 'vitest';
import { classifyConnector, connectorPrefixes, connectorUncertain, mailPreview } from './connector.ts';

test('a tool name tells the effect, and whether it does so surely', () => {
  const cases: [string, Effect, boolean?][] = [
    ['list_files', 'read'],
    ['crm_search', 'read'],
    ['contact_info', 'read'],
    ['mark_as_read', 'read'],
    // A reading word behind a writing verb is what it writes.
    ['create_list', 'modify-external'],
    ['add_task_to_list', 'modify-external'],
    ['update_contact_info', 'modify-external'],
    ['set_balance', 'modify-external', true],
    ['update_issue', 'modify-external'],
    ['add', 'modify-external'],
    ['update_issue_status', 'modify-external', true],
    ['update_user', 'modify-external', true],
    ['do_something', 'modify-external', true],
    ['remove_background', 'internal'],
    ['remove_label', 'delete'],
    ['delete_draft', 'delete'],
    ['create_draft', 'internal'],
    ['list_orders', 'money'],
    ['get_access_token', 'permissions'],
    ['merge_pull_request', 'production'],
    ['create_post', 'publish'],
    ['search_posts', 'publish', true],
    ['generate_image', 'internal'],
    ['generate_and_upload_image', 'modify-external', true],
    ['read_messages', 'communicate'],
    // A chat with a model is a generator, one with people is not.
    ['chat_with_model', 'internal'],
    ['create_chat_message', 'communicate'],
    ['transcribe_voice_message', 'internal'],
  ];
  for (const [name, effect, uncertain = false] of cases) {
    const k = classifyConnector('Acme', name, {});
    expect([k.effect, k.uncertain ?? false], name).toEqual([effect, uncertain]);
  }
  expect(connectorUncertain('Acme', 'update_issue', 'read')).toBe(true);
  expect(connectorUncertain('Acme', 'update_issue', 'modify-external')).toBe(false);
});

test('mails are recognised by their server or their fields', () => {
  const mail = { to: 'Ada <ada@example.com>, bo@example.com', subject: 'Hallo', body: 'Text' };
  const cases: [string, string, object, string, string][] = [
    ['My_Mail', 'send_message', {}, 'communicate', 'Mail senden an …'],
    ['Acme', 'send_email', mail, 'communicate', 'Mail senden an Ada <ada@example.com>, bo@example.com'],
    ['Acme', 'send_email', { to: 'ada@example.com' }, 'communicate', 'Acme: send_email'],
    ['Outlook', 'reply_all', { to: 'a@example.com' }, 'communicate', 'Antwort senden an a@example.com'],
    ['Outlook', 'reply_all', {}, 'communicate', 'Antwort senden'],
    ['Outlook', 'forward_email', {}, 'communicate', 'Mail weiterleiten an …'],
    ['Outlook', 'send_draft', { draftId: 'd1' }, 'communicate', 'Entwurf senden'],
    ['My_Mail', 'create_draft', mail, 'internal', 'Entwurf in My Mail anlegen'],
  ];
  for (const [server, name, input, effect, title] of cases) {
    expect(classifyConnector(server, name, input), name).toMatchObject({ effect, title });
  }
  expect(mailPreview('Acme', 'send_email', { to: 'ada@example.com' })).toBeNull();
});

test('the card of a mail shows everybody who gets it and everything in it', () => {
  const input = {
    to: [],
    recipients: ['ada@example.com'],
    cc: 'bo@example.com; cy@example.com',
    bcc: ['dee@example.com'],
    subject: 'Rechnung',
    body: '',
    htmlBody: '<p>Anbei</p>',
    threadId: 't1',
    attachments: ['/work/out/rechnung.pdf'],
  };
  expect(mailPreview('Mail', 'send', input)?.preview).toEqual({
    kind: 'mail',
    account: 'Mail',
    to: ['ada@example.com'],
    cc: ['bo@example.com', 'cy@example.com'],
    bcc: ['dee@example.com'],
    subject: 'Rechnung',
    text: '<p>Anbei</p>',
    inReplyTo: 't1',
    attachments: ['rechnung.pdf'],
  });
});

test('connector names become tool prefixes', () => {
  expect(connectorPrefixes([' Google  Drive ', ' '])).toEqual([
    'mcp__claude_ai_Google_Drive__',
    'mcp__Google_Drive__',
  ]);
});
