/*
 * Checks the side panel of a round from two positions: the owner, who may change it, and an
 * invited person, who may just leave. Clicks go through the page, while the results are mostly
 * read from the daemon's state, so a panel that merely looks right does not pass. The invited
 * person's page reaches the same daemon through a proxy that is given the headers of their phone.
 */
import type { Chat } from '@norv/shared/records/chat';
import type { AppState } from '@norv/shared/records/state';
import type { Page } from 'playwright-core';
import { expect, test } from 'vitest';
import { FROM_OUTSIDE } from '../daemon/start.ts';
import { holdRequest } from './support/held-requests.ts';
import { openPage } from './support/page.ts';
import { startRecordingProxy } from './support/recording-proxy.ts';
import { shareDaemon } from './support/shared-daemon.ts';

const norvd = shareDaemon();
const panel = (page: Page) => page.getByRole('complementary', { name: 'Mitglieder & Grenzen' });

test('whoever began a round renames it, changes who takes part, and lets it work', async () => {
  const hired = [await norvd.hire('Paula'), await norvd.hire('Emil'), await norvd.hire('Ida')];
  const [paula, emil, ida] = hired.map(({ agent }) => agent.id) as [string, string, string];
  const values = { title: 'Messe', memberIds: [paula, emil, ida], leadId: paula };
  const { id } = await norvd.ask<Chat>('POST', '/api/groups', values);
  // Ida begins muted, so that the menu has something to lift for her while Emil is muted in the
  // same run.
  await norvd.ask('PATCH', `/api/groups/${id}/members/${ida}`, { muted: true });
  const page = await openPage(`${norvd.url}/#/chats/${id}`);
  // Asks the daemon anew on each call, which lets `expect.poll` wait until a click has had its
  // effect.
  const round = async () =>
    (await norvd.ask<AppState>('GET', '/api/state')).chats.find((chat) => chat.id === id);
  const members = async () =>
    (await round())?.group?.members.map(({ agentId, role, muted }) => [agentId, role, muted]);

  const title = panel(page).getByRole('textbox', { name: 'Name der Runde' });
  await title.fill('  Messe   Hannover ');
  await title.press('Enter');
  // Spaces at the ends are gone and those inside are reduced to one.
  await expect.poll(async () => (await round())?.title).toBe('Messe Hannover');
  // Escape has to drop the new text, or the Enter after it would save it. The title is compared
  // once more after the round has started to work.
  await title.fill('Verworfen');
  await title.press('Escape');
  await title.press('Enter');

  const choose = async (agent: string, entry: string) => {
    await panel(page)
      .getByRole('button', { name: `${agent}: Optionen` })
      .click();
    await page.getByRole('menuitem', { name: entry }).click();
  };
  // Before these three steps Paula leads, Emil may speak and Ida is muted. Afterwards nobody
  // leads, and the order of the members is unchanged.
  await choose('Emil', 'Stumm — nur bei @');
  await choose('Ida', 'Wieder mitreden lassen');
  await choose('Paula', 'Leitung abgeben');
  await expect.poll(members).toEqual([
    [paula, 'member', false],
    [emil, 'member', true],
    [ida, 'member', false],
  ]);
  await choose('Ida', 'Zur Leitung machen');
  await choose('Emil', 'Aus der Runde nehmen');
  // The new lead moves to the front: Ida was third before.
  await expect.poll(members).toEqual([
    [ida, 'lead', false],
    [paula, 'member', false],
  ]);

  await panel(page).getByRole('radio', { name: 'Arbeitsrunde' }).click();
  const start = panel(page).getByRole('button', { name: 'Arbeitsrunde starten' });
  await panel(page).getByText('Eine Arbeitsrunde braucht ein Ziel.').waitFor();
  expect(await start.isDisabled()).toBe(true);
  await panel(page).getByLabel('Ziel der Arbeitsrunde').fill('Moodboard steht');
  // The goal is typed but not yet sent when the person leaves the chat. It is not typed again
  // after the return, so the goal found in the daemon later proves that the draft was kept.
  await page.goto(`${norvd.url}/#/agents`);
  await panel(page).waitFor({ state: 'detached' });
  await page.goto(`${norvd.url}/#/chats/${id}`);
  await panel(page).getByRole('radio', { name: 'Arbeitsrunde' }).click();
  // The comma is the German decimal sign: 1.5 × 3,600,000 ms puts the deadline 5,400,000 ms ahead.
  // `latest` is taken just before the click, and a minute of difference is allowed.
  await panel(page).getByLabel('Zeitgrenze in Stunden').fill('1,5');
  const latest = Date.now() + 1.5 * 3_600_000;
  await start.click();
  await expect.poll(async () => (await round())?.group?.mode).toBe('work');
  const chat = await round();
  expect(chat?.title).toBe('Messe Hannover');
  expect(chat?.group?.goal).toBe('Moodboard steht');
  // Without a deadline `Date.parse('')` gives NaN, which is not less than 60,000, so the check
  // fails then too.
  expect(Math.abs(Date.parse(chat?.group?.work?.deadline ?? '') - latest)).toBeLessThan(60_000);

  await panel(page)
    .getByText(/^\d\d\.\d\d\., \d\d:\d\d$/)
    .waitFor();
  await choose('Ida', 'Leitung abgeben Die Arbeitsrunde arbeitet dann nicht von selbst weiter');
  await panel(page).getByText('Arbeitet nicht von selbst weiter.').waitFor();
});

test('somebody who was invited can leave, and change nothing', async () => {
  const memberIds = [(await norvd.hire('Vera')).agent.id, (await norvd.hire('Otto')).agent.id];
  const { user, phone } = await norvd.invite('Jonas Weber');
  const values = { title: 'Standbau', memberIds, peopleIds: [user.id] };
  const { id } = await norvd.ask<Chat>('POST', '/api/groups', values);
  const token = { ...FROM_OUTSIDE, authorization: `Bearer ${phone.token}` };
  const { url } = await startRecordingProxy(norvd.url, token);
  const page = await openPage(`${url}/#/chats/${id}`);
  await panel(page).getByText('Jonas Weber · du').waitFor();
  // `count` does not wait. The person's own row has been awaited above, so the panel is drawn and
  // a 0 means that the controls are absent.
  expect(await panel(page).getByRole('textbox').count()).toBe(0);
  const changes = { name: /Optionen|dazuholen|aus der Runde/ };
  expect(await panel(page).getByRole('button', changes).count()).toBe(0);

  const leave = async () => {
    await panel(page).getByRole('button', { name: 'Verlassen' }).click();
    const question = page.getByRole('alertdialog', { name: 'Runde verlassen?' });
    await question.getByText('dich wieder dazuholt').waitFor();
    await question.getByRole('button', { name: 'Verlassen' }).click();
  };
  // Has to be in place before the click, or the request would already have passed.
  const late = await holdRequest(page, /\/people\/\w+$/);
  await leave();
  await late.arrived;
  // The owner takes him out before his request arrives, so the daemon refuses it.
  await norvd.ask('DELETE', `/api/groups/${id}/people/${user.id}`);
  // The panel goes away because of the owner's step, while the person's own request is still held.
  await panel(page).waitFor({ state: 'detached' });
  late.release();
  await page
    .getByText(/nicht gefunden/i)
    .first()
    .waitFor();

  // Back in the round, the same person leaves a second time, now with nothing held up, and the
  // owner alone remains.
  await norvd.ask('POST', `/api/groups/${id}/people`, { userId: user.id });
  await page.goto(`${url}/#/chats/${id}`);
  await leave();
  await panel(page).waitFor({ state: 'detached' });
  const people = async () =>
    (await norvd.ask<AppState>('GET', '/api/state')).chats.find((chat) => chat.id === id)?.group?.people;
  await expect.poll(async () => (await people())?.map(({ userId }) => userId)).toEqual(['usr_owner']);
});
