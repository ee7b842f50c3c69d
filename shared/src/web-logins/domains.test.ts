/*
 * Checks three rules in turn: how typed text becomes a host name, when a host belongs to a domain,
 * and which hosts the vault refuses. The tables pair each refused form with close neighbours that
 * must pass.
 */
import { expect, test } from 'vitest';
import { hostOnDomain, NEVER_REASON, neverReason, normalizeDomain } from './domains.ts';

test.each([
  ['https://www.Example.com/login', 'example.com'],
  [' ftp://ich:pw@Shop.example.com.:8443/a?b#c ', 'shop.example.com'],
  ['gmx.de', 'gmx.de'],
  ['bücher.example', 'xn--bcher-kva.example'],
  ['ich.github.io', 'ich.github.io'],
])('the domain of %j is %s', (input, domain) => {
  expect(normalizeDomain(input)).toBe(domain);
});

// The long address has 254 characters and fails by its length, although its host is fine. `0x7f.1`
// fails because URL parsing turns it into 127.0.0.1.
test.each<[unknown]>([
  [''],
  [undefined],
  [['example.com']],
  [`example.com/${'a'.repeat(242)}`],
  ['localhost'],
  ['10.0.0.1'],
  ['0x7f.1'],
  ['[::1]'],
  ['a..example'],
  ['-a.example'],
  ['a_b.example'],
  [`${'a'.repeat(64)}.example`],
  ['github.io'],
  ['www.co.uk'],
])('%j is no domain', (input) => {
  expect(normalizeDomain(input)).toBeNull();
});

test.each([
  ['example.com', 'example.com', true],
  ['login.example.com', 'example.com', true],
  ['badexample.com', 'example.com', false],
  ['example.com.evil.example', 'example.com', false],
  ['ich.github.io', 'github.io', false],
  ['github.io', 'github.io', false],
])('%s belongs to %s: %s', (host, domain, expected) => {
  expect(hostOnDomain(host, domain)).toBe(expected);
});

test.each([
  'konto.fidelity.com',
  'WWW.PayPal.co.uk',
  'paypal.shop.example',
  'mein-klarna.example',
  'wise-login.example',
  'visa.example',
  'meine-bank.example',
  'datenbanken.shop.example',
  'top-brokerage-24.example',
  'db.de',
  'db.co.uk',
  'pay.shop.example',
  'www.wallet.shop.example',
  'checkout.google.com',
  'a.applepay.example',
])('%s is on the never-list', (host) => {
  expect(neverReason(host)).toBe(NEVER_REASON);
});

// These are near misses. `db` counts only directly before the public suffix, so `db.de` is refused
// but `db.shop.example` is not, and the last label, as in `verein.bank`, is not checked for
// forbidden words.
test.each([
  '',
  'gmx.de',
  'visa-antrag.example',
  'gls-pakete.de',
  'otherwise.example',
  'verein.bank',
  'db.shop.example',
  'shop.pay.example',
  'accounts.google.com',
])('%j is not on the never-list', (host) => {
  expect(neverReason(host)).toBeNull();
});
