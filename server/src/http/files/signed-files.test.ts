/*
 * Tests how requests below `/file` are let in by signature. `withPhone` starts a server, registers
 * a device whose public key belongs to a fresh secret key, and uploads a small attachment. The
 * first test follows this device through use, reuse and revocation. The second runs a table of
 * altered requests and expects the refused ones to give nothing away.
 */
import { finalizeEvent, generateSecretKey, getPublicKey } from 'nostr-tools/pure';
import { expect, it } from 'vitest';
import { testAgent } from '#db/store/testing.ts';
import { startWithPeople } from '../../../../test/fakes/people.ts';
import { SIGNED_AT as NOW, raw, signatureHeader, signer } from '../testing.ts';

async function withPhone() {
  const server = await startWithPeople();
  const key = generateSecretKey();
  const phone = { name: 'Handy', platform: 'ios', userId: server.owner.id, pubkey: getPublicKey(key) };
  const { device } = server.devices.add(phone);
  const { agent, chat } = testAgent(server.engine.store);
  const { id } = await server.engine.attachments.upload(chat.id, {
    name: 'a.txt',
    mime: 'text/plain',
    data: Buffer.from('abc'),
    voice: false,
    durationMs: null,
  });
  // The path keeps its `/file` prefix because the signature covers the address as the client
  // requests it. The server compares it before it removes the prefix.
  return { server, device, agent, sign: signer(key), path: `/file/api/attachments/${id}` };
}

it('a device can open a file with a signature, and use each signature only once', async () => {
  const { server, device, sign, path } = await withPhone();
  const signed = sign(path);
  expect(await raw(server, path, signed)).toMatchObject({ status: 200, body: 'abc' });
  expect(server.devices.device(device.id)).toMatchObject({ lastRoute: 'nostr' });
  // The server remembers the id of the event, so the second use fails although its time is still
  // valid.
  expect(await raw(server, path, signed)).toMatchObject({ status: 404, body: '' });
  // The query belongs to the signed address, so it must be signed too. The lower-case method
  // passes because the server converts the tag to upper case.
  expect((await raw(server, `${path}?download`, sign(`${path}?download`, { method: 'get' }))).status).toBe(
    200,
  );
  server.devices.revoked(device.id);
  expect(await raw(server, path, sign(path))).toMatchObject({ status: 404, body: '' });
});

it('all other paths below `/file` look as if nothing existed there', async () => {
  const { server, sign, path } = await withPhone();
  // Kind, time, address and method all fit here. `validateEvent` ignores a missing `sig`, so
  // `isEvent` has to notice it.
  const { sig: _sig, ...unsigned } = finalizeEvent(
    {
      kind: 27235,
      created_at: NOW,
      content: '',
      tags: [
        ['u', `http://x${path}`],
        ['method', 'GET'],
      ],
    },
    generateSecretKey(),
  );
  // The limit of 60 seconds is inclusive in both directions: 60 passes, 61 fails. In the last
  // case, the URL parser resolves `/file/../api/state` to `/api/state`, which no longer has the
  // prefix and is rejected for that.
  const cases: [why: string, path: string, headers: Record<string, string>, status: number][] = [
    ['no signature', path, {}, 404],
    ['a login instead', path, { authorization: `Bearer ${server.owner.token}` }, 404],
    ['a minute old', path, sign(path, { created_at: NOW - 60 }), 200],
    ['a minute ahead', path, sign(path, { created_at: NOW + 60 }), 200],
    ['too old', path, sign(path, { created_at: NOW - 61 }), 404],
    ['too far ahead', path, sign(path, { created_at: NOW + 61 }), 404],
    ['another query', `${path}?download`, sign(path), 404],
    ['another path', path, sign(path, { url: 'https://x/file/api/attachments/att_1' }), 404],
    ['no address', path, sign(path, { url: path }), 404],
    ['another method', path, sign(path, { method: 'POST' }), 404],
    ['kind as text', path, sign(path, { kind: '27235' }), 404],
    ['a stranger', path, sign(path, { key: generateSecretKey() }), 404],
    ['half an event', path, signatureHeader(unsigned), 404],
    ['no event', path, signatureHeader(null), 404],
    ['no JSON', path, { authorization: 'Nostr e30x' }, 404],
    ['not a file', '/file/api/state', sign('/file/api/state'), 404],
    ['nothing', '/file/', sign('/file/'), 404],
    ['a way around', '/file/../api/state', sign('/api/state'), 404],
  ];
  for (const [why, target, headers, status] of cases) {
    const answer = await raw(server, target, headers);
    // The reason is part of the compared value, so that a failure names its case.
    expect([why, answer.status]).toEqual([why, status]);
    if (status === 404) expect([answer.body, answer.headers['content-type']]).toEqual(['', undefined]);
  }
});
