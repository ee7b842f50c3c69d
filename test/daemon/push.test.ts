/** Push notifications of a running daemon, which it sends to a stand-in for Expo. */

import type { ServerEvent } from '@norv/shared/events';
import type { Agent } from '@norv/shared/records/agent';
import type { Chat } from '@norv/shared/records/chat';
import type { Device } from '@norv/shared/records/devices';
import type { Message } from '@norv/shared/records/message';
import type { PairingCode } from '@norv/shared/records/pairing';
import { expect, onTestFinished, test, vi } from 'vitest';
import { startExpo } from '../fakes/expo.ts';
import { startDaemon, WITH_COMMAND_LINE } from './start.ts';

const PATIENCE = { timeout: 30_000, interval: 20 };

test('phones hear of replies and decisions, and their badge follows the inbox', async () => {
  const expo = await startExpo();
  onTestFinished(() => expo.close());
  const env = { ...WITH_COMMAND_LINE, NORV_PUSH: '', NORV_PUSH_URL: expo.url };
  const daemon = await startDaemon({ env });
  const values = { name: 'Ada', role: 'Schreibt', level: 'L0' };
  const { agent, chat } = (await daemon.api<{ agent: Agent; chat: Chat }>('POST', '/api/agents', values))
    .body;
  const phone = async (name: string) => {
    const { code } = (await daemon.api<PairingCode>('POST', '/api/devices/pairing-code')).body;
    const paired = await daemon.pair({ code });
    const pushToken = `ExponentPushToken[${name}]`;
    await paired.api('PUT', '/api/devices/me', { pushToken, push: { quietHours: null } });
    return { ...paired, pushToken };
  };
  const [mine, other] = [await phone('my-own-phone'), await phone('my-other-phone')];
  const events = await daemon.socket();
  const write = async ({ api }: Pick<typeof daemon, 'api'>, steps: string) => {
    const text = `Los\n---\n${steps}`;
    expect((await api('POST', `/api/chats/${chat.id}/messages`, { text })).status).toBe(200);
  };
  const finished = (text: string) =>
    events.next<ServerEvent>(
      (event) =>
        event.type === 'message.updated' && event.message.status === 'done' && event.message.text === text,
    );

  await write(mine, '#say Vom Handy.');
  await vi.waitUntil(() => expo.notifications().length > 0, PATIENCE);
  await write(daemon, '#say Vom Rechner.');
  await finished('Vom Rechner.');
  const input = { file_path: `${daemon.dataDir}/work/${agent.id}/chat/a.txt`, content: 'neu' };
  await write(daemon, `#tool Write ${JSON.stringify(input)}\n#say Geschrieben.`);
  await vi.waitUntil(() => expo.notifications().length >= 3, PATIENCE);
  const reply = { title: 'Ada', body: 'Vom Handy.', badge: 0 };
  const decision = { title: 'Ada', body: expect.stringMatching(/^Freigabe: /), badge: 1 };
  expect(expo.notifications()).toMatchObject([
    { to: mine.pushToken, ...reply },
    { to: mine.pushToken, ...decision },
    { to: other.pushToken, ...decision },
  ]);

  const [card] = (await daemon.api<Message[]>('GET', '/api/needs-you')).body;
  await daemon.api('POST', `/api/messages/${card?.id}/approve`, {});
  await finished('Geschrieben.');
  await vi.waitUntil(() => expo.badgeUpdates().length > 0, PATIENCE);
  expect(expo.badgeUpdates()).toMatchObject(
    [mine, other].map(({ pushToken }) => ({ to: pushToken, badge: 0 })),
  );
  expect((await daemon.api('GET', '/api/needs-you')).body).toEqual([]);

  expo.refusedTokens.set(mine.pushToken, 'DeviceNotRegistered');
  expect((await mine.api('POST', '/api/devices/me/push-test')).body).toMatchObject({ ok: false });
  const devices = (await daemon.api<Device[]>('GET', '/api/devices')).body;
  expect(devices.map(({ id, push }) => [id, push])).toEqual(
    expect.arrayContaining([
      [mine.device.id, false],
      [other.device.id, true],
    ]),
  );
  expect((await daemon.api('GET', '/api/push')).body).toMatchObject({ active: true, last: { ok: false } });
  expect(daemon.complaints()).toBe('');
});
