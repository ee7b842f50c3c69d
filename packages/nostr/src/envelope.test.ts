/*
 * Tests `Keyring` and `Unpacker` without a relay. `phone` packs a payload into signed events,
 * `daemon` verifies and decrypts them, and an `Unpacker` joins the envelopes by sender and message
 * id. The keyrings are shared, while each test that joins parts creates its own `Unpacker`,
 * because that one remembers unfinished messages. `Date` is faked, so a test can let a message
 * expire by moving the clock.
 */
import { afterEach, beforeEach, expect, test, vi } from 'vitest';
import { unb64 } from './base64.ts';
import { type Envelope, Keyring, type KindName } from './envelope.ts';
import { codeKey, newSecretKey, pairingKey } from './keys.ts';
import { Unpacker } from './unpacker.ts';

const phone = new Keyring(newSecretKey());
const daemon = new Keyring(newSecretKey());

beforeEach(() => void vi.useFakeTimers({ toFake: ['Date'] }));
afterEach(() => void vi.useRealTimers());

/** A payload whose JSON text has this many bytes. */
const payloadOf = (bytes: number) => 'x'.repeat(bytes - 2);

function send(payload: unknown, kind: KindName = 'request'): Envelope[] {
  return [...phone.pack(kind, daemon.pubkey, payload)].map((event) => {
    // The conversion to JSON removes the mark by which nostr-tools skips the verification of events that it has signed
    // itself.
    const unpacked = daemon.unpack(JSON.parse(JSON.stringify(event)));
    expect(unpacked).toMatchObject({ kind, sender: phone.pubkey });
    return unpacked!.envelope;
  });
}

// A payload of exactly 60,000 bytes still fits into one event. Bytes count, not characters: 30,001
// `ü` and two quotes are 60,004 bytes. The cut at 45,000 then falls inside a letter, so parts have
// to be joined before they are decoded as text. `null` must stay distinct from `undefined`, which
// means that nothing is complete yet.
test.each([
  ['60,000 bytes', payloadOf(60_000), 1],
  ['one byte more', payloadOf(60_001), 2],
  ['letters of two bytes', 'ü'.repeat(30_001), 2],
  ['null', null, 1],
])('%s arrive whole', (_name, payload, parts) => {
  const envelopes = send(payload);
  expect(envelopes).toHaveLength(parts);
  const unpacker = new Unpacker();
  // `last` is the part with index 0. It is added at the end, so the parts arrive in reverse order.
  const [last, ...others] = envelopes;
  for (const envelope of others.reverse()) {
    expect(unpacker.add('a', envelope)).toBeUndefined();
    // A repeated part must not count as the missing one.
    expect(unpacker.add('a', envelope)).toBeUndefined();
  }
  // Parts from sender `a` must not complete a message of sender `b`, even under the same id.
  expect(unpacker.add('b', last!)).toEqual(parts === 1 ? payload : undefined);
  expect(unpacker.add('a', last!)).toEqual(payload);
});

test('more than 18,000,000 bytes are refused before anything is signed', () => {
  // 400 parts of 45,000 bytes are exactly 18,000,000; one byte more needs a 401st part. `pack`
  // checks this when called, and the events it returns are never requested here, so none is
  // signed.
  phone.pack('request', daemon.pubkey, payloadOf(18_000_000));
  expect(() => phone.pack('request', daemon.pubkey, payloadOf(18_000_001))).toThrow(
    'Nachricht zu groß für Nostr (18 MB)',
  );
});

test('events that are forged, too long or addressed to another key are ignored', () => {
  const [event] = [...phone.pack('request', daemon.pubkey, 1)];
  const forged = (change: object) => daemon.unpack(JSON.parse(JSON.stringify({ ...event, ...change })));
  // The unchanged copy is accepted, so the refusals below come from the changes and not from the
  // copying.
  expect(forged({})).toBeDefined();
  // The signature covers the time, so a shift by one second invalidates it.
  expect(forged({ created_at: event!.created_at + 1 })).toBeUndefined();
  expect(forged({ kind: 21322 })).toBeUndefined();
  expect(forged({ content: 'x'.repeat(200_001) })).toBeUndefined();
  expect(forged({ tags: [['p', phone.pubkey]] })).toBeUndefined();
  // No point of the curve has this coordinate.
  expect(daemon.unpack({ ...event!, pubkey: 'f'.repeat(64) }, { verified: true })).toBeUndefined();
});

test('malformed parts are ignored without an error', () => {
  const unpacker = new Unpacker();
  const d = Buffer.from('1').toString('base64');
  const malformed: object[] = [
    { t: 1, n: 1, d },
    { t: -1, n: 1, d },
    { t: 0.5, n: 1, d },
    { t: 0, n: 401, d },
    { t: 0, n: 0, d },
    { t: 0, n: 1 },
    { t: 0, n: 1, d: 7 },
    { t: '0', n: 1, d },
    { t: 0, n: 1, d: 'ew==' },
  ];
  for (const part of malformed) expect(unpacker.add('a', { i: 'x', ...part } as Envelope)).toBeUndefined();
  expect(unpacker.add('a', { i: 'y', t: 0, n: 2, d })).toBeUndefined();
  // Contradicts the count of 2 from the first part. It is dropped without harming the message,
  // which the next line completes: the bytes `1` and `1` join to the JSON text `11`.
  expect(unpacker.add('a', { i: 'y', t: 1, n: 3, d })).toBeUndefined();
  expect(unpacker.add('a', { i: 'y', t: 1, n: 2, d })).toBe(11);
});

test('a message whose next part takes longer than a minute is discarded and can be sent again', () => {
  const [first, second] = send(payloadOf(60_001));
  const unpacker = new Unpacker();
  const slow = send(payloadOf(100_000));
  // 100,000 bytes make three parts. The last comes 80 s after the first, but no gap exceeds 40 s,
  // so the limit has to count from the latest part.
  for (const part of slow.splice(0, 2)) {
    expect(unpacker.add('a', part)).toBeUndefined();
    vi.setSystemTime(Date.now() + 40_000);
  }
  expect(unpacker.add('a', slow[0]!)).toBe(payloadOf(100_000));
  unpacker.add('a', first!);
  vi.setSystemTime(Date.now() + 60_001);
  // The first part has expired, so this one begins a new collection, which the repeated first part
  // then completes.
  expect(unpacker.add('a', second!)).toBeUndefined();
  expect(unpacker.add('a', first!)).toBe(payloadOf(60_001));
});

test('one sender cannot fill the memory with unfinished messages', () => {
  const unpacker = new Unpacker();
  const d = Buffer.alloc(45_000, 'x').toString('base64');
  const begin = (sender: string, i: string) => {
    // Sends 399 of 400 parts, so no message is ever complete. Each holds 17,955,000 bytes, and the
    // eight together about 144 MB.
    for (let t = 0; t < 399; t++) unpacker.add(sender, { i, t, n: 400, d });
  };
  for (let i = 0; i < 8; i++) begin('a', `${i}`);
  // This message is complete in one part and valid JSON, so only the memory already taken by `a`
  // can be the reason for its refusal. Sender `b` is not affected.
  expect(
    unpacker.add('a', { i: 'z', t: 0, n: 1, d: Buffer.alloc(45_000, '1').toString('base64') }),
  ).toBeUndefined();
  expect(unpacker.add('b', { i: 'z', t: 0, n: 1, d: Buffer.from('1').toString('base64') })).toBe(1);
});

test('a code has the same key in each spelling, and never the key of a secret', () => {
  // Case and hyphens don't matter, `o` counts as `0`, and `i` and `l` count as `1`.
  expect(codeKey('k7qo-zlm4-i9xs')).toEqual(codeKey('K7Q0Z1M419XS'));
  expect(codeKey('K7Q0Z1M419XS').pubkey).not.toBe(pairingKey('K7Q0Z1M419XS').pubkey);
});

test.each(['eA==eA==', 'e A=\n=', 'e-_A', 'eAxyz', ''])(
  'base64 %j is decoded without foreign characters',
  (text) => {
    // Node's decoder would read `-` and `_` as digits of the URL-safe alphabet, so they are
    // removed first: `e-_A` has to give the same bytes as `eA`.
    expect(unb64(text)).toEqual(Buffer.from(text.replace(/[^A-Za-z0-9+/]/g, ''), 'base64'));
  },
);
