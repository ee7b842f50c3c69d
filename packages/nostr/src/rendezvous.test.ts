/*
 * Runs `receiveRendezvous` against two fake relays and a stopped one, while a `Keyring` plays the
 * phone and publishes every event to both live relays. Decrypted messages collect in one array,
 * which is polled because delivery is asynchronous. The link builder needs no relay and is
 * compared as a plain string.
 */
import { expect, onTestFinished, test } from 'vitest';
import { startRelay } from '../../../test/fakes/services/relay.ts';
import { Keyring } from './envelope.ts';
import { newSecretKey, pubkeyOf } from './keys.ts';
import { RelayLink } from './link.ts';
import { encrypt } from './nip44.ts';
import { KIND_RENDEZVOUS, receiveRendezvous, rendezvousKey, rendezvousLink } from './rendezvous.ts';

test('a desktop receives an invitation once, even if several relays deliver it', async () => {
  const relays = [await startRelay(), await startRelay()];
  // Opening a link to this one fails, yet listening has to succeed through the other two.
  const closed = await startRelay();
  await closed.stop();
  onTestFinished(async () => {
    for (const relay of relays) await relay.stop();
  });
  const sk = rendezvousKey();
  const messages: unknown[] = [];
  const urls = [...relays, closed].map(({ url }) => url);
  const stop = await receiveRendezvous({ relays: urls, sk, onMessage: (message) => messages.push(message) });

  const phone = new Keyring(newSecretKey());
  /** The phone's clock may be off. */
  const send = async (content: string, aheadS = 0) => {
    const created_at = Math.floor(Date.now() / 1000) + aheadS;
    const event = phone.sign({ kind: KIND_RENDEZVOUS, created_at, tags: [['p', pubkeyOf(sk)]], content });
    for (const { url } of relays) {
      const link = new RelayLink(url);
      await link.open();
      await link.publish(event);
      link.close();
    }
  };
  const key = phone.conversationKey(pubkeyOf(sk));
  await send('unlesbar');
  // Ten minutes behind, then ten ahead: the subscription filter sets no time limits, so both have
  // to arrive.
  await send(encrypt('{"link":"norv://pair?a"}', key), -600);
  await send(encrypt('{"link":"norv://pair?b"}', key), 600);
  // Two valid events over two relays make four deliveries, but the links share one
  // `ReceivedEvents`.
  await expect.poll(() => messages).toEqual([{ link: 'norv://pair?a' }, { link: 'norv://pair?b' }]);
  stop();
  // The phone closed its own links, so any socket left would be the listener's.
  await expect.poll(() => relays.map((relay) => relay.sockets())).toEqual([0, 0]);
  await expect(receiveRendezvous({ relays: [closed.url], sk, onMessage: () => {} })).rejects.toThrow(
    'Keiner der Treffpunkt-Relays ist erreichbar.',
  );
});

test('the link for the phone contains the key, the computer and the relays', () => {
  // Encoding the commas and slashes keeps all relays in the single parameter `t`.
  expect(rendezvousLink('ab', 'Mias PC', 'windows', ['wss://a', 'wss://b'])).toBe(
    'norv://add-device?pub=ab&name=Mias+PC&platform=windows&t=wss%3A%2F%2Fa%2Cwss%3A%2F%2Fb',
  );
});
