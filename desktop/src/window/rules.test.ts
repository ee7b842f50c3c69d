import { expect, test } from 'vitest';
import type { KeyInput, PermissionRequest, PlatformName } from '../platform/index.ts';
import { decideKey } from './key-capture.ts';
import {
  decideFrameNavigation,
  decideMainNavigation,
  decideOtherNavigation,
  decideSignInPopup,
  decideWindowOpen,
  mayUse,
  oauthRedirectTarget,
  secretRule,
} from './rules.ts';

const SERVER = 'https://norvd.firma.de';

test.each([
  ['https://example.org', '', '', 'outside'],
  ['mailto:a@b.de', '', '', 'outside'],
  ['file:///etc/passwd', '', '', 'refused'],
  ['javascript:alert(1)', '', '', 'refused'],
  [`${SERVER}/#/chats`, '', '', 'app with bridge'],
  [`${SERVER}/file/a.html`, '', '', 'app without bridge'],
  [`${SERVER}/share-page/art_1/a`, '', '', 'app without bridge'],
  ['https://login.example', 'secret', '', 'sign-in'],
  ['https://login.example', 'norv-oauth', `${SERVER}/`, 'sign-in'],
  ['https://login.example', 'norv-oauth', `${SERVER}/api/artifact`, 'outside'],
  ['https://login.example', 'norv-oauth', '', 'outside'],
])('a page opens %s in the frame "%s" from "%s": %s', (address, frameName, referrer, decision) => {
  const names = { targetOrigin: SERVER, frameName: 'secret' };
  expect(decideWindowOpen({ address, frameName, referrer }, names)).toBe(decision);
});

test('pages can navigate only to allowed addresses', () => {
  const frames = {
    [`${SERVER}/api/artifact`]: 'allowed',
    'blob:null/1': 'allowed',
    'chrome-extension://mhjfbmdgcfjbbpaeojofohoefgiehjai/index.html': 'allowed',
    'chrome-extension://aaaaaaaaaaaaaaaaaaaaaaaaaaaaaaaa/index.html': 'refused',
    'https://a.example/?stolen': 'refused',
  };
  for (const [address, decision] of Object.entries(frames))
    expect([address, decideFrameNavigation(address, SERVER)]).toEqual([address, decision]);
  expect(decideMainNavigation('http://norvd.firma.de/', SERVER)).toBe('outside');
  expect(decideMainNavigation('data:text/html,a', SERVER)).toBe('allowed');
  expect(decideMainNavigation('smb://share', SERVER)).toBe('refused');
  expect(decideOtherNavigation('https://a.example', `${SERVER}/file/a.html`, SERVER)).toBe('outside');
  expect(decideOtherNavigation('mailto:a@b.de', `${SERVER}/file/a.html`, SERVER)).toBe('refused');
  expect(decideOtherNavigation('https://a.example', 'https://login.example', SERVER)).toBe('allowed');
  expect(
    ['', 'about:blank', 'https://a.example', 'http://a.example', 'file:///a'].map(decideSignInPopup),
  ).toEqual(['sign-in', 'sign-in', 'sign-in', 'outside', 'refused']);
});

test.each([
  ['http://127.0.0.1:4317/oauth/callback?code=a%2Fb', `${SERVER}/oauth/callback?code=a%2Fb`],
  ['http://[::1]:9/oauth/callback', `${SERVER}/oauth/callback`],
  ['https://127.0.0.1:4317/oauth/callback?code=a', null],
  ['http://127.0.0.1:4317/oauth/callback/?code=a', null],
  ['http://127.example.com/oauth/callback?code=a', null],
])('a provider that returns to %s reaches %s', (address, target) => {
  expect(oauthRedirectTarget(address, SERVER)).toBe(target);
  expect(oauthRedirectTarget(address, new URL(address).origin)).toBeNull();
});

test('only the app may use the microphone, and only the computer view may paste in a frame', () => {
  const ask = (change: Partial<PermissionRequest>, isOwnPage = true) =>
    mayUse(
      {
        kind: 'request',
        permission: 'media',
        page: null,
        isMainFrame: true,
        address: `${SERVER}/`,
        media: [],
        ...change,
      },
      SERVER,
      isOwnPage,
    );
  const view = { isMainFrame: false, address: `${SERVER}/computer/ada/view` };
  expect(ask({})).toBe(true);
  expect(ask({}, false)).toBe(false);
  expect(ask({ address: 'https://a.example/' })).toBe(false);
  expect(ask({ permission: 'geolocation' })).toBe(false);
  expect(ask(view)).toBe(false);
  expect(ask({ ...view, permission: 'clipboard-read' })).toBe(true);
  expect(ask({ ...view, permission: 'clipboard-read', address: `${SERVER}/api/artifact` })).toBe(false);
});

test('the interface secret is sent only to the local daemon, also over sockets', () => {
  const needsSecret = secretRule(['http://127.0.0.1:4317', null]);
  const ask = (address: string, kind: 'data' | 'socket' | 'other' = 'data') =>
    needsSecret({ address, kind, page: null, isMainFrame: true });
  expect(ask('ws://127.0.0.1:4317/ws', 'socket')).toBe(true);
  expect(ask('http://127.0.0.1:4317/api/a', 'other')).toBe(false);
  expect(ask('http://127.0.0.1:43170/api/a')).toBe(false);
  expect(ask('http://127.0.0.1:4317@a.example/')).toBe(false);
});

test.each<[PlatformName, string, Partial<KeyInput>, string]>([
  ['darwin', '⌘R', { key: 'r', meta: true }, 'send'],
  ['darwin', '⌘V', { key: 'v', meta: true }, 'paste'],
  ['darwin', '⌘C released', { key: 'c', meta: true, type: 'keyUp' }, 'withhold'],
  ['darwin', '⌘Q', { key: 'Q', meta: true, shift: true }, 'pass'],
  ['darwin', '⌃⌘F', { key: 'f', meta: true, control: true }, 'pass'],
  ['darwin', 'Control+C', { key: 'c', control: true }, 'pass'],
  ['win32', 'Control+Shift+C', { key: 'C', control: true, shift: true }, 'send'],
  ['win32', 'AltGr+E', { key: '€', control: true, alt: true }, 'pass'],
  ['win32', 'Control', { key: 'Control', control: true }, 'pass'],
])('on %s, %s in the view of a computer: %s', (platform, _name, change, decision) => {
  const input = {
    type: 'keyDown' as const,
    key: '',
    code: '',
    shift: false,
    alt: false,
    control: false,
    meta: false,
  };
  expect(decideKey({ ...input, ...change }, platform)).toBe(decision);
});
