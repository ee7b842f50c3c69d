/** Notices about failed, waiting and lost work reach their person in the sidebar of another chat, and on the phone. */

import { writeFileSync } from 'node:fs';
import { join } from 'node:path';
import type { Chat } from '@norv/shared/records/chat';
import type { Message } from '@norv/shared/records/message';
import type { PairingCode } from '@norv/shared/records/pairing';
import type { AppState, User } from '@norv/shared/records/state';
import type { Page } from 'playwright-core';
import { expect, inject, onTestFinished, test } from 'vitest';
import { answered, expectAnswer, Installation, promiseStep, script } from '../daemon/installation.ts';
import { hire, ok } from '../daemon/requests.ts';
import { type Caller, FROM_OUTSIDE } from '../daemon/start.ts';
import { startExpo } from '../fakes/services/expo.ts';
import { ownToolStep } from '../fakes/steps.ts';
import { openPage, SIZES } from './support/page.ts';
import { startRecordingProxy } from './support/recording-proxy.ts';

/**
 * Passed to the polls whose result has to come through the daemon or the push service first. Polls
 * without it keep vitest's much shorter default timeout.
 */
const PATIENCE = { timeout: 60_000 };
/**
 * The fixed offset keeps these instants the same in whatever time zone the tests run: at(22,
 * '07:30') is 06:30 UTC on 22 January 2031. The day is inserted without padding, so it must have
 * two digits.
 */
const at = (day: number, time: string) => new Date(`2031-01-${day}T${time}:00+01:00`);

/** The law office of Anna, with her employee Emil. Both have a phone, and Anna's page shows the chat with Kai. */
async function office(scenes: object[]) {
  const expo = await startExpo();
  // Registered right after the start, so the fake service is closed even if a later step of the
  // setup throws.
  onTestFinished(() => expo.close());
  const installation = new Installation();
  const clock = installation.clock(at(22, '07:30'));
  const file = join(installation.root, 'scenes');
  writeFileSync(file, JSON.stringify(scenes));
  const daemon = await installation.start({
    env: {
      ...clock.options.env,
      NORV_ROOT: inject('installation'),
      NORV_PUSH: '',
      NORV_PUSH_URL: expo.url,
      FAKE_SCENES: file,
    },
  });
  await ok(daemon, 'PUT', '/api/owner', { name: 'Anna' });
  // The awaits in the array run one after the other, so Paula is hired before Kai.
  const [paula, kai] = [await hire(daemon, 'Paula'), await hire(daemon, 'Kai')];
  const invited = await ok<{ user: User; code: PairingCode }>(daemon, 'POST', '/api/users', { name: 'Emil' });
  // Emil pairs with the secret from his invitation, while Anna's phone below uses a pairing code
  // that she requests for herself. Both results carry an api that acts as that person.
  const emil = await daemon.pair({ secret: invited.code.secret });
  const phone = await daemon.pair({
    secret: (await ok<PairingCode>(daemon, 'POST', '/api/devices/pairing-code')).secret,
  });
  // The person's name is part of the push token, which is how rang later tells the two phones
  // apart. Quiet hours are null for both, so no such setting applies to the notifications that the
  // tests count.
  for (const [name, { api }] of [
    ['Anna', phone],
    ['Emil', emil],
  ] as const) {
    await ok({ api } as Caller, 'PUT', '/api/devices/me', {
      pushToken: `ExponentPushToken[phone-of-${name}]`,
      push: { quietHours: null },
    });
  }
  // Emil's browser reaches the daemon through this proxy, which is given his token as a header.
  // Anna's page opens the daemon's own URL, so the two pages belong to different people.
  const proxy = await startRecordingProxy(daemon.url, {
    ...FROM_OUTSIDE,
    authorization: `Bearer ${emil.token}`,
  });
  // Each person has a direct chat of their own with the same agent, so the id depends on whose
  // state is asked. The cast hides a missing chat, which would then fail at the first use of its
  // id.
  const chatOf = async (caller: Caller, agentId: string) =>
    (await ok<AppState>(caller, 'GET', '/api/state')).chats.find(
      (chat) => chat.agentId === agentId && chat.type === 'direct',
    ) as Chat;
  return {
    ...{ installation, clock, daemon, paula, kai, emil, chatOf, emilId: invited.user.id },
    /** The texts of the notifications that a person's phone has shown. */
    rang: (name: string) =>
      expo
        .notifications()
        .flatMap(({ to, body }) => (to === `ExponentPushToken[phone-of-${name}]` ? (body ?? '') : [])),
    annas: await openPage(`${daemon.url}/#/chats/${kai.chat.id}`),
    emils: await openPage(`${proxy.url}/#/chats/${(await chatOf(emil, kai.agent.id)).id}`),
  };
}

const sidebar = (page: Page) => page.getByRole('navigation', { name: 'Norvd' });
/**
 * A string matches as a part of the link's accessible name, regardless of case, so a notice can be
 * found by a fragment. Chats and notices are both links here, hence the anchored patterns in some
 * calls.
 */
const row = (page: Page, text: string | RegExp) => sidebar(page).getByRole('link', { name: text });

test('a daily list that fails leaves one line, which stays until it is read', async () => {
  const { daemon, clock, paula, annas, rang, installation } = await office([
    { system: 'Paula', prompt: 'Fristenliste', runs: [['#say Denk', '#fail crash']] },
  ]);
  const routine = {
    title: 'Fristenliste',
    kind: 'agent',
    text: 'Schreib die Fristen',
    schedule: 'täglich 08:00',
  };
  // The scripted step makes Paula only propose the routine. It exists after the card in her chat
  // has been answered with 'create' below.
  await expectAnswer(daemon, paula.chat.id, 'Bitte', ownToolStep('propose_routine', routine));
  const messages = () => ok<Message[]>(daemon, 'GET', `/api/chats/${paula.chat.id}/messages`);
  const card = (await messages()).find((message) => message.card?.type === 'routine');
  await ok(daemon, 'POST', `/api/messages/${card?.id}/routine`, { decision: 'create' });
  // With nothing to report, the sidebar shows this text. It is the baseline for its absence after
  // the failures and its return after reading.
  await sidebar(annas).getByText('Alles erledigt').waitFor();
  const anchors = () => installation.column("SELECT key FROM heartbeat WHERE key LIKE 'routine:%'");
  // The clock must not jump while the daemon is still taking up the new routine, so this waits for
  // its row in heartbeat first.
  await expect.poll(anchors, PATIENCE).toHaveLength(1);

  const failed = () => installation.column("SELECT id FROM routine_runs WHERE status = 'error'");
  // Each failure is awaited before the clock moves on, so five separate runs fail: day 22 expects
  // 22 - 21 = 1 failed run, day 26 expects 5.
  for (const day of [22, 23, 24, 25, 26]) {
    clock.set(at(day, '08:00'));
    await expect.poll(failed, PATIENCE).toHaveLength(day - 21);
  }
  const line = /Routine „Fristenliste“ ist fehlgeschlagen/;
  await row(annas, line).waitFor();
  expect(await sidebar(annas).getByText('Alles erledigt').count()).toBe(0);
  // Five failed runs leave a single message in the chat, and below a single notification on the
  // phone.
  expect((await messages()).filter(({ text }) => line.test(text))).toHaveLength(1);
  await expect.poll(() => rang('Anna').filter((text) => line.test(text)), PATIENCE).toHaveLength(1);

  // Opening the chat from the notice is what counts as reading it, and the sidebar returns to its
  // empty state.
  await row(annas, line).click();
  await annas.waitForURL(`**/#/chats/${paula.chat.id}`);
  await sidebar(annas).getByText('Alles erledigt').waitFor();
  // Anna goes back to Kai's chat, so that Paula's row is checked while her chat is closed. The
  // mark for new messages must stay away there too.
  await row(annas, /^Kai/).first().click();
  await expect.poll(() => row(annas, /Paula.*neue Nachricht/).count()).toBe(0);
});

test('of many lines, the older ones are a click away', async () => {
  const { daemon, clock, paula, annas } = await office([
    { system: '', prompt: 'Frist', runs: [['#fail crash']] },
  ]);
  // Promise.all keeps the order of the names whatever order the requests finish in, so the minutes
  // below belong to Paula, Ida, Jan and Lea in turn.
  const others = await Promise.all(['Ida', 'Jan', 'Lea'].map((name) => hire(daemon, name)));
  // The index serves as the last digit of the time: Paula's promise is due at 09:00 and Lea's at
  // 09:03. The pattern holds for up to ten agents.
  for (const [minute, { agent, chat }] of [paula, ...others].entries()) {
    const promise = promiseStep(`Frist ${agent.name}`, at(22, `09:0${minute}`));
    await expectAnswer(daemon, chat.id, 'Mach ich', promise);
  }
  // Waiting for each notice before the next minute fixes their order, with Paula's as the oldest.
  for (const [minute, { agent }] of [paula, ...others].entries()) {
    clock.set(at(22, `09:0${minute}`));
    await row(annas, `„Frist ${agent.name}“`).waitFor();
  }
  // Of four notices three stay visible, so the button names 4 - 3 = 1 more. Lea's row was awaited
  // just before, so the list is complete when this count is taken.
  expect(await row(annas, '„Frist Paula“').count()).toBe(0);
  await sidebar(annas).getByRole('button', { name: '1 weiterer Hinweis' }).click();
  await row(annas, '„Frist Paula“').waitFor();
});

test('reminders that wait, come late, fail or are lost reach both people', async () => {
  const { daemon, clock, paula, kai, emil, emilId, chatOf, annas, emils, rang, installation } = await office([
    { system: 'Paula', prompt: 'Zahnarzt', runs: [['#say Denk', '#fail crash']] },
    { system: 'Paula', prompt: 'Frist Weber', runs: [['#say Heute ist die Frist.']] },
  ]);
  const both = (text: string | RegExp) =>
    Promise.all([annas, emils].map((page) => row(page, text).waitFor()));
  /** How often the text was part of a notification, which may stand for several. */
  const rings = (name: string, text: string) => rang(name).filter((body) => body.includes(text)).length;
  // Exactly one notification per person is expected, so a missing one keeps the poll going until
  // it times out, and so does a second one that is already there.
  const ringsBoth = (text: string) =>
    expect.poll(() => [rings('Anna', text), rings('Emil', text)], PATIENCE).toEqual([1, 1]);

  // A round waits for Emil for three days.
  const round = await ok<Chat>(daemon, 'POST', '/api/groups', {
    ...{ title: 'Kanzlei', memberIds: [paula.agent.id], peopleIds: [emilId] },
  });
  // Paula makes the promise first and then asks Emil, so the round is already waiting for him when
  // the promise falls due.
  const steps = [promiseStep('Frist Weber', at(22, '09:00')), '#say @Emil Passt dir Montag?'];
  await ok(daemon, 'POST', `/api/chats/${round.id}/messages`, { text: script('@Paula frag', ...steps).text });
  // The clock may move only once the round really waits. Otherwise the reminder could run at 09:00
  // without having to wait.
  await row(emils, /Kanzlei.*wartet auf dich/)
    .first()
    .waitFor();
  clock.set(at(22, '09:00'));
  const waits = 'Zusage wartet: „Frist Weber“ — die Runde wartet auf Emil';
  await both(waits);
  await ringsBoth(waits);
  // The first screen on phones is the list of chats, where the round's row only says for whom it waits.
  const phone = await openPage(`${daemon.url}/#/chats`, { viewport: SIZES.phone });
  await phone.getByRole('main').getByRole('link', { name: waits }).waitFor();
  // Three days later Emil's answer frees the round, and the overdue reminder runs with the scene
  // for 'Frist Weber'.
  clock.set(at(25, '10:00'));
  await ok(emil, 'POST', `/api/chats/${round.id}/messages`, { text: 'Ja, passt' });
  await ringsBoth('Paula: Heute ist die Frist.');
  // Counted again after the three days: the long wait has not caused a second notification. The
  // notice itself leaves the sidebar below.
  expect([rings('Anna', waits), rings('Emil', waits)]).toEqual([1, 1]);
  await expect.poll(() => row(annas, waits).count()).toBe(0);

  // Kai works for longer than until the hearing, in the chat that Anna has open.
  const pause = installation.pause('file');
  // The pause holds Kai between 'Moment' and 'Fertig', so his turn is still running when his own
  // promise falls due at 10:05.
  const work = [promiseStep('Termin um 9:45', at(25, '10:05')), '#say Moment', pause.step, '#say Fertig'];
  await ok(daemon, 'POST', `/api/chats/${kai.chat.id}/messages`, script('Fass die Akte zusammen', ...work));
  await annas.getByText('Moment').waitFor();
  clock.set(at(25, '10:05'));
  const due = () =>
    installation.column(
      "SELECT ref FROM waiting_turns WHERE cause = 'commitment' AND chat_id = ?",
      kai.chat.id,
    );
  // The reminder must be queued behind the running turn before the clock goes on to 10:08, when
  // the notice about the wait is expected.
  await expect.poll(due, PATIENCE).toHaveLength(1);
  clock.set(at(25, '10:08'));
  const busy = 'Zusage wartet: „Termin um 9:45“ — Kai arbeitet gerade';
  await annas.getByText(busy).waitFor();
  await expect.poll(() => rings('Anna', busy), PATIENCE).toBe(1);
  // Anna has this chat open, so the notice stands in the page and not in her sidebar as well. The
  // text was awaited above, so the count does not come too early.
  expect(await row(annas, busy).count()).toBe(0);
  pause.release();
  await answered(daemon, kai.chat.id, 'Fertig');
  // Kai's turn and the reminder queued behind it have to finish before the clock moves again.
  await installation.expectAtRest();

  // A reminder that breaks off, and those that end with their agent.
  const emilsPaula = await chatOf(emil, paula.agent.id);
  // One promise falls due and crashes by its scene, the other lies four days ahead and is still
  // open when Paula is deleted.
  const promises = [promiseStep('Zahnarzt', at(25, '11:00')), promiseStep('Berufung', at(29, '09:00'))];
  await expectAnswer(emil, emilsPaula.id, 'Mach ich', ...promises);
  clock.set(at(25, '11:00'));
  await row(emils, /^Zusage nicht eingelöst: „Zahnarzt“/).waitFor();
  await expect.poll(() => rings('Emil', 'Zusage nicht eingelöst: „Zahnarzt“'), PATIENCE).toBe(1);
  // The promise was made in Emil's own chat with Paula, so Anna's phone stays silent. This is
  // checked after Emil's has rung.
  expect(rings('Anna', 'Zahnarzt')).toBe(0);
  await ok(daemon, 'DELETE', `/api/agents/${paula.agent.id}`);
  const gone = 'Paula wurde gelöscht. Das kommt nicht mehr: „Berufung“ (Mi., 29.01., 09:00).';
  // The notice leads to the page 'Hinweise' instead of a chat, as Paula no longer exists.
  await row(emils, gone).click();
  await emils.getByRole('heading', { name: 'Hinweise' }).waitFor();
  await expect.poll(() => rings('Emil', gone), PATIENCE).toBe(1);
  expect(rings('Anna', 'gelöscht')).toBe(0);
});
