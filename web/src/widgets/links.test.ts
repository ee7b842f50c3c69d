import type { MouseEvent } from 'react';
import { beforeEach, expect, test, vi } from 'vitest';
import { handleInAppLink, isSafeLink } from './links.ts';

const opened = vi.hoisted(() => vi.fn());
vi.mock('../client/loading/loaders.ts', () => ({ openViewer: opened }));

const PAGE = 'http://127.0.0.1:4317/#/chats';

beforeEach(() => {
  opened.mockClear();
  vi.stubGlobal('location', new URL(PAGE));
});

/**
 * Returns the effect of a click on a link: the id of the opened artifact, the new hash, or `browser` if the browser
 * handles it.
 */
function click(href: string, keys: Partial<MouseEvent> = {}): string {
  const preventDefault = vi.fn();
  const event = { defaultPrevented: false, button: 0, ...keys, preventDefault } as unknown as MouseEvent;
  handleInAppLink(event, href);
  if (preventDefault.mock.calls.length === 0) return 'browser';
  return opened.mock.calls[0]?.[0].id ?? location.hash;
}

test.each<[string, string, Partial<MouseEvent>?]>([
  ['#/agents/agt_1', '#/agents/agt_1'],
  ['http://127.0.0.1:4317/#/tasks', '#/tasks'],
  ['#/agents/agt_1', 'browser', { ctrlKey: true }],
  ['#/agents/agt_1', 'browser', { metaKey: true }],
  ['#/agents/agt_1', 'browser', { button: 1 }],
  ['#/agents/agt_1', 'browser', { defaultPrevented: true }],
  // Another local port may belong to the same daemon. Its artifacts are opened here, but not its screens.
  ['http://localhost:5173/#/artifacts/art_0123456789abcdef', 'art_0123456789abcdef'],
  ['http://localhost:5173/#/tasks', 'browser'],
  ['https://example.org/art_0123456789abcdef', 'browser'],
  ['/api/artifacts/art_0123456789abcdef/raw', 'browser'],
  ['/file/art_0123456789abcdef', 'browser'],
  ['http://[', 'browser'],
  ['', 'browser'],
])('a click on %s: %s', (href, what, keys) => {
  expect(click(href, keys)).toBe(what);
});

test.each([
  ['https://example.org', true],
  ['mailto:ada@example.org', true],
  ['#/chats/chat_1', true],
  ['/api/attachments/att_1', true],
  ['javascript:alert(1)', false],
  [' JavaScript:alert(1)', false],
  ['data:text/html,x', false],
  ['file:///etc/passwd', false],
  ['vscode://open', false],
  ['', false],
])('%s may be a link: %s', (href, safe) => {
  expect(isSafeLink(href)).toBe(safe);
  // On a page without a host, addresses without a host must not count as links within the page.
  vi.stubGlobal('location', new URL('file:///app/index.html'));
  if (!safe) expect(isSafeLink(href)).toBe(false);
});
