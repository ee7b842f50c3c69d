/** Push notifications of a running daemon, which it sends to a stand-in for Expo. */

import type { ServerEvent } from '@norv/shared/events';
import type { Agent } from '@norv/shared/records/agent';
import type { Chat } from '@norv/shared/records/chat';
import type { Device } from '@norv/shared/records/devices';
import type { Message } from '@norv/shared/records/message';
import type { PairingCode } from '@norv/shared/records/pairing';
import { expect, onTestFinished, test, vi } from 'vitest';
import { startExpo } from '../fakes/services/expo.ts';
import { delegateStep } from '../fakes/steps.ts';
import { startDaemon, type TestDevice, WITH_COMMAND_LINE } from './start.ts';

/**
 * The same options serve vi.waitUntil and expect.poll. A notification comes only after an agent's
 * run, with no call that could be awaited for it, so the tests look again every 20 ms for up to 30
 * seconds.
 */
const PATIENCE = { timeout: 30_000, interval: 20 };

/**
 * The push service must run before the daemon, which gets its address through the environment at
 * the start. Each call starts a pair of its own, so one test's notifications don't count in
 * another.
 */
async function startWithExpo() {
  const expo = await startExpo();
  onTestFinished(() => expo.close());
  const env = { ...WITH_COMMAND_LINE, NORV_PUSH: '', NORV_PUSH_URL: expo.url };
  const daemon = await startDaemon({ env });
  return {
    expo,
    daemon,
    hire: async (name: string, level = 'L1') =>
      (await daemon.api<{ agent: Agent; chat: Chat }>('POST', '/api/agents', { name, role: 'Hilft', level }))
        .body,
    invite: async () => (await daemon.api<PairingCode>('POST', '/api/devices/pairing-code')).body,
    /** Pairs a phone and lets it report its push token, as the app does. */
    async phone(name: string, invitation: { secret: string }): Promise<TestDevice & { pushToken: string }> {
      const phone = await daemon.pair(invitation);
      // The tests sort notifications by this token, so phones of one test need different names.
      const pushToken = `ExponentPushToken[${name}]`;
      // The phone's own access makes "me" the phone. Without quiet hours, the result doesn't hang
      // on the time of day at which the test runs.
      await phone.api('PUT', '/api/devices/me', { pushToken, push: { quietHours: null } });
      return { ...phone, pushToken };
    },
  };
}

test('phones hear of replies and decisions, and their badge follows the inbox', async () => {
  const { expo, daemon, hire, invite, phone } = await startWithExpo();
  const { agent, chat } = await hire('Ada', 'L0');
  // The awaits in the array run in order, and each phone uses up an invitation of its own.
  const [mine, other] = [
    await phone('my-own-phone', await invite()),
    await phone('my-other-phone', await invite()),
  ];
  const events = await daemon.socket();
  const write = async ({ api }: Pick<typeof daemon, 'api'>, steps: string) => {
    const text = `Los\n---\n${steps}`;
    expect((await api('POST', `/api/chats/${chat.id}/messages`, { text })).status).toBe(200);
  };
  // The text must match exactly: the person's message also holds the words, but within its script.
  // The status rules out updates of a reply that is still being written.
  const finished = (text: string) =>
    events.next<ServerEvent>(
      (event) =>
        event.type === 'message.updated' && event.message.status === 'done' && event.message.text === text,
    );

  await write(mine, '#say Vom Handy.');
  await vi.waitUntil(() => expo.notifications().length > 0, PATIENCE);
  await write(daemon, '#say Vom Rechner.');
  await finished('Vom Rechner.');
  // Ada was hired at level L0, so this step leads to a decision card, and "Geschrieben." follows
  // only after the approval.
  const input = { file_path: `${daemon.dataDir}/work/${agent.id}/chat/a.txt`, content: 'neu' };
  await write(daemon, `#tool Write ${JSON.stringify(input)}\n#say Geschrieben.`);
  // Four are two phones times one reply and one decision.
  await vi.waitUntil(() => expo.notifications().length >= 4, PATIENCE);
  // The badge counts what waits in the inbox: nothing at the reply, one card at the decision.
  const reply = { title: 'Ada', body: 'Vom Handy.', badge: 0 };
  const decision = { title: 'Ada', body: expect.stringMatching(/^Freigabe: /), badge: 1 };
  const sentTo = ({ pushToken }: typeof mine) => expo.notifications().filter(({ to }) => to === pushToken);
  // No page has the first reply, but an open one on the computer has the second.
  expect(sentTo(mine)).toMatchObject([reply, decision]);
  // toMatchObject also compares the length of arrays, so a third notification for "Vom Rechner."
  // would fail here.
  expect(sentTo(other)).toMatchObject([reply, decision]);

  const [card] = (await daemon.api<Message[]>('GET', '/api/needs-you')).body;
  await daemon.api('POST', `/api/messages/${card?.id}/approve`, {});
  await finished('Geschrieben.');
  await vi.waitUntil(() => expo.badgeUpdates().length > 0, PATIENCE);
  // Approving empties the inbox, and each phone must get exactly one update that takes its badge
  // from 1 back to 0.
  expect(expo.badgeUpdates()).toMatchObject(
    [mine, other].map(({ pushToken }) => ({ to: pushToken, badge: 0 })),
  );
  expect((await daemon.api('GET', '/api/needs-you')).body).toEqual([]);

  // From here on the service refuses one of the two tokens. The daemon must then switch push off
  // for that phone alone.
  expo.refusedTokens.set(mine.pushToken, 'DeviceNotRegistered');
  expect((await mine.api('POST', '/api/devices/me/push-test')).body).toMatchObject({ ok: false });
  const devices = (await daemon.api<Device[]>('GET', '/api/devices')).body;
  expect(devices.map(({ id, push }) => [id, push])).toEqual(
    expect.arrayContaining([
      [mine.device.id, false],
      [other.device.id, true],
    ]),
  );
  // One refused token leaves push as a whole active, and the last result still shows the failure.
  expect((await daemon.api('GET', '/api/push')).body).toMatchObject({ active: true, last: { ok: false } });
  expect(daemon.complaints()).toBe('');
});

test('phones hear of a round that waits for their person, and of a finished task with its file', async () => {
  const { expo, daemon, hire, invite, phone } = await startWithExpo();
  const { agent } = await hire('Paula');
  const member = await daemon.api<{ user: { id: string }; code: { secret: string } }>('POST', '/api/users', {
    name: 'Mia',
  });
  // The code decides whose phone it is: the owner's invitation makes the first one theirs, and the
  // code made along with Mia makes the second one hers.
  const owners = await phone('phone-of-owner', await invite());
  const mias = await phone('phone-of-mia', member.body.code);
  const round = await daemon.api<Chat>('POST', '/api/groups', {
    title: 'Umzug',
    memberIds: [agent.id],
    peopleIds: [member.body.user.id],
  });
  // The owner addresses Paula, and her scripted reply addresses Mia, so the round then waits for
  // Mia and not for the owner.
  const text = '@Paula wann?\n---\n#say @Mia Reicht Freitag?';
  await daemon.api('POST', `/api/chats/${round.body.id}/messages`, { text });
  // Gives one line of "title: body" per notification, so a pattern with the m flag can match any
  // single one of them.
  const bodies = (phone: typeof mias) =>
    expo
      .notifications()
      .filter(({ to }) => to === phone.pushToken)
      .map(({ title, body }) => `${title}: ${body}`)
      .join('\n');
  await expect.poll(() => bodies(mias), PATIENCE).toMatch(/^Umzug: .*Paula: @Mia Reicht Freitag\?$/m);
  expect(bodies(owners)).toBe('');

  // An agent with tools creates no task for itself, so it asks a colleague.
  const { chat } = await hire('Ben');
  // This script is the task's text, which Paula plays. The notification draws on three of its
  // steps: the result's title, the closing words and the name of the written file.
  const brief = [
    'Los',
    '#tool Write {"file_path":"outputs/plan.txt","content":"Freitag"}',
    '#tool mcp__norv__report_result {"title":"Umzugsplan","content":"Freitag."}',
    '#say Der Plan liegt bei.',
  ].join('\n');
  const steps = delegateStep('Paula', 'Plan', brief);
  await daemon.api('POST', `/api/chats/${chat.id}/messages`, { text: `Los\n---\n${steps}` });
  await expect
    .poll(() => bodies(owners), PATIENCE)
    .toMatch(/Umzugsplan .*Der Plan liegt bei\. · „plan\.txt“/);
  // The comparison heeds case, and both "Umzugsplan" and "plan.txt" contain "plan", so either of
  // them would show up here.
  expect(bodies(mias)).not.toContain('plan');
});
