import { normalizeAddress, normalizeTarget } from '@norv/shared/approvals/approval-rules';
import { expect, onTestFinished, test, vi } from 'vitest';
import { cdpSocketUrl } from '#base/cdp-client.ts';
import { localTarget } from '#base/net-guard/address.ts';
import { linkTarget } from '#services/office/ooxml/link.ts';
import { originAllowed } from '#services/web-logins/filler/origin.ts';
import { classifyBrowser } from './browser.ts';
import type { ClassificationContext } from './record.ts';
import { actionTargets } from './targets.ts';

/** The URL parser drops soft hyphens, so without a length check this host would pass as "example.com". */
const HOST = `exam${'\u00ad'.repeat(5000)}ple.com`;
const PAGE = `https://${HOST}/`;
const OVERLONG = expect.stringContaining('so langem Rechnernamen');

const navigate = (url: string) => classifyBrowser('browser_navigate', { url }, {} as ClassificationContext);

test.each<[string, () => unknown, unknown]>([
  ['the browser', () => navigate(PAGE).blocked, OVERLONG],
  ['the browser, without a scheme', () => navigate(HOST).blocked, OVERLONG],
  ['the browser, padded port', () => navigate(`http://localhost:${'0'.repeat(300)}9222`).blocked, OVERLONG],
  ['the browser, file URL', () => navigate(`fi\tle://${HOST}@a/`).blocked, OVERLONG],
  ['page rules', () => actionTargets('WebFetch', { url: PAGE }, navigate('')).unreadable, true],
  ['mail rules', () => normalizeAddress(`ada@${HOST}`), null],
  ['a typed rule', () => normalizeTarget(PAGE), { refusal: 'Das ist keine gültige Adresse.' }],
  ['web logins', () => originAllowed(PAGE, ['example.com']), false],
  ['the network guard', () => localTarget(PAGE), 'keine gültige Adresse'],
  ['document links', () => linkTarget(PAGE), undefined],
  ['the remote control', () => cdpSocketUrl({ url: 'http://127.0.0.1:1', headers: {} }, PAGE), null],
])('an overlong host is refused without being parsed: %s', (_name, judge, expected) => {
  const parse = vi.spyOn(URL, 'parse');
  onTestFinished(() => parse.mockRestore());
  expect(judge()).toEqual(expected);
  expect(parse.mock.calls.filter(([text]) => String(text).includes(`//${HOST}`))).toEqual([]);
});

test('a long query string does not count as part of the host', () => {
  expect(navigate(`example.com/?q=site:${'a'.repeat(5000)}`).blocked).toBeUndefined();
});
