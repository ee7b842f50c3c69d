import { expect, test } from 'vitest';
import { helperOutdated, NO_HELPER, normalizeCapabilities } from './capabilities.ts';
import { safeApproval, safeContent, safeForeground, safeRequest } from './helper-result.ts';

test('capabilities with wrong types count as no helper', () => {
  const wrong = {
    platform: 1,
    helper: { running: 'true', version: 2 },
    permissions: [],
    locked: 1,
    paused: 'true',
    pausedReason: {},
    activity: { agent: 'a' },
    tools: 'click',
    features: {},
  };
  for (const value of [null, 'x', wrong]) {
    expect(normalizeCapabilities(value, 'mac')).toStrictEqual({ ...NO_HELPER, platform: 'mac' });
  }
});

test('capabilities are shortened and filtered, and a running helper needs "norvd-title"', () => {
  const given = {
    platform: 'p'.repeat(50),
    helper: { running: true },
    tools: ['click', 'constructor', 3],
    features: ['background', 'x'],
  };
  const capabilities = normalizeCapabilities(given, 'mac');
  expect(capabilities).toMatchObject({
    platform: 'p'.repeat(20),
    tools: ['click'],
    features: ['background'],
  });
  const others = [{ ...capabilities, features: ['norvd-title'] }, { ...NO_HELPER, platform: 'mac' }, null];
  expect([capabilities, ...others].map(helperOutdated)).toEqual([true, false, false, false]);
});

const card = { nonce: 'n', title: 't', effect: 'money' };

test.each([
  [{ nonce: 1, title: 't' }, null],
  [{ ...card, kind: 'visible' }, null],
  [{ ...card, kind: 'visible', app: 'a|b' }, null],
  [{ ...card, kind: 'other', app: 'a.b' }, null],
  [{ ...card, kind: null, app: 'a.b', wait: true, once: 1, detail: 2 }, card],
  [
    { ...card, effect: 'read', once: '1' },
    { ...card, effect: 'modify-external', once: true },
  ],
  [
    { ...card, kind: 'visible', app: 'a.b', wait: true, noMessaging: '1' },
    { ...card, kind: 'visible', app: 'a.b', noMessaging: true },
  ],
])('the approval %j', (given, expected) => {
  expect(safeApproval(given)).toStrictEqual(expected);
});

test('content, requests and the foreground note keep only what is valid', () => {
  const png = { type: 'image', data: 'AA', mimeType: 'image/png' };
  const blocks = [
    null,
    { type: 'text', text: 1 },
    { ...png, mimeType: 'image/svg+xml' },
    { ...png, more: 1 },
  ];
  expect(safeContent([...blocks, { type: 'text', text: 'a' }])).toEqual([png, { type: 'text', text: 'a' }]);
  expect(safeContent('text')).toEqual([]);
  const requests = [
    ['level', 'full'],
    ['app', ' '],
    ['app', ' Mail '],
    ['dir', '~/library'],
    ['dir', ' ~/Norv'],
  ];
  expect(requests.flatMap(([kind, value]) => safeRequest({ kind, value })?.value ?? [])).toEqual([
    'Mail',
    '~/Norv',
  ]);
  expect([1, '\0', ' a\n😀 ', 'x'.repeat(300)].map(safeForeground)).toEqual([
    undefined,
    undefined,
    'a 😀',
    'x'.repeat(200),
  ]);
});
