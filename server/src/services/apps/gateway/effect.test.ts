import { expect, test } from 'vitest';
import { grantFor } from '#services/approval/policy/grants.ts';
import { classifyCall } from './classification.ts';
import { callEffect } from './effect.ts';
import type { VisibleTool } from './visibility.ts';

const CHANGE = {
  appId: null,
  name: 'update_page',
  risk: 'write',
  effect: 'modify-external',
  effectManual: 0,
} as const;
const READ = { appId: null, name: 'search', risk: 'read', effect: 'read', effectManual: 0 } as const;

test.each([
  [CHANGE, { archived: true }, 'delete'],
  [CHANGE, { in_trash: 'true' }, 'delete'],
  [CHANGE, { in_trash: false, archived: 'false' }, 'modify-external'],
  [CHANGE, { page_id: 'p', body: { archived: true } }, 'delete'],
  [CHANGE, { replace_content: '{"new_str":"","allow_deleting_content":true}' }, 'delete'],
  [CHANGE, { type: '"{\\"archived\\":true}"' }, 'delete'],
  // A column of this name.
  [CHANGE, { properties: { archived: { checkbox: true } } }, 'modify-external'],
  [{ ...CHANGE, effect: 'money' } as const, { archived: true }, 'money'],
  [READ, { in_trash: true }, 'read'],
  // A person has said that these tools read.
  [{ ...READ, effectManual: 1 } as const, { in_trash: true }, 'read'],
  [{ ...READ, name: 'update_page', effectManual: 1 } as const, { in_trash: true }, 'delete'],
  [READ, { pipeline: [{ $match: {} }, { $merge: 'kunden' }] }, 'production'],
  // The guests of an appointment get an invitation, except from the built-in calendar.
  [CHANGE, { event: '{"guest_emails":["a@example.com"]}' }, 'communicate'],
  // People say that such a tool changes something, and still expect to see whom it invites.
  [{ ...CHANGE, effectManual: 1 } as const, { attendees: ['a@example.com'] }, 'communicate'],
  [{ ...CHANGE, appId: 'google-calendar' } as const, { attendees: ['a@example.com'] }, 'modify-external'],
  [{ ...CHANGE, name: 'create_draft' } as const, { to: 'a@example.com' }, 'modify-external'],
  [CHANGE, { email: 'a@example.com', participants: 3 }, 'modify-external'],
  [CHANGE, { archived: `${' '.repeat(200_000)}x`, ids: Array(300_000).fill(1) }, 'delete'],
  [CHANGE, { ids: Array(300_000).fill(1) }, 'modify-external'],
])('call %# of a tool with %j counts by its input', (tool, input, effect) => {
  expect(callEffect(tool, input)).toBe(effect);
});

test('a lasting permission for a tool that changes something does not cover the mails that it sends', () => {
  const tool: VisibleTool = {
    ...{
      ...CHANGE,
      name: 'send_note',
      effectManual: 1 as const,
      rule: 'ask' as const,
      title: null,
      description: '',
      inputSchema: '{}',
    },
    ...{ id: 't', connectionId: 'c', annotations: '{}', slug: 'acme', connectionName: 'Acme', url: null },
    ...{ account: null, userId: null },
  };
  const keyFor = (input: object) =>
    grantFor('mcp__apps__acme__send_note', input, classifyCall(tool, input)).key;
  const mail = { to: 'ada@example.com', subject: 'Angebot', body: 'Text' };
  expect(keyFor(mail)).not.toBe(keyFor({ body: 'Text' }));
});
