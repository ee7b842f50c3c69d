import type { Page } from 'playwright-core';
import { expect, test } from 'vitest';
import { roundChat, workforce } from '../../web/gallery/samples/workforce.ts';
import { type FakeDaemon, Refusal } from '../fakes/daemon.ts';
import { openPage, startFakeWithPage } from './page.ts';

const MINE = 'Gespräch, selbst angelegt';

/** Opens the round panels in the gallery. Their requests reach the fake daemon, but they don't receive its events. */
async function openPanels(): Promise<{ daemon: FakeDaemon; page: Page }> {
  const daemon = await startFakeWithPage({ app: structuredClone(workforce) });
  const page = await openPage(`${daemon.url}/gallery/index.html?section=rounds`);
  await page.getByRole('complementary', { name: MINE }).waitFor();
  return { daemon, page };
}

const panel = (page: Page, name = MINE) => page.getByRole('complementary', { name });

/** Returns the requests about rounds, as "method path" and body. */
function calls({ requests }: FakeDaemon): unknown[] {
  return requests
    .filter(({ path }) => path.startsWith('/api/groups/'))
    .map(({ method, path, body }) => [`${method} ${path.replace(`/api/groups/${roundChat.id}`, '')}`, body]);
}

test('whoever began a round renames it, changes who takes part, and lets it work', async () => {
  const { daemon, page } = await openPanels();
  const title = panel(page).getByRole('textbox', { name: 'Name der Runde' });
  await title.fill('  Messe   Hannover ');
  await title.press('Enter');
  await title.fill('Verworfen');
  await title.press('Escape');
  await title.press('Enter');

  const choose = async (agent: string, entry: string) => {
    await panel(page)
      .getByRole('button', { name: `${agent}: Optionen` })
      .click();
    await page.getByRole('menuitem', { name: entry }).click();
  };
  await choose('Emil', 'Stumm — nur bei @');
  await choose('Ida', 'Wieder mitreden lassen');
  await choose('Paula', 'Leitung abgeben');
  await choose('Emil', 'Aus der Runde nehmen');

  await panel(page).getByRole('radio', { name: 'Arbeitsrunde' }).click();
  const start = panel(page).getByRole('button', { name: 'Arbeitsrunde starten' });
  await panel(page).getByText('Eine Arbeitsrunde braucht ein Ziel.').waitFor();
  expect(await start.isDisabled()).toBe(true);
  await panel(page).getByLabel('Ziel der Arbeitsrunde').fill('Moodboard steht');
  await panel(page).getByLabel('Zeitgrenze in Stunden').fill('1,5');
  await start.click();
  await expect.poll(() => calls(daemon).length).toBe(6);

  const deadline = expect.any(String);
  expect(calls(daemon)).toEqual([
    ['PATCH ', { title: 'Messe Hannover' }],
    ['PATCH /members/agt_emil', { muted: true }],
    ['PATCH /members/agt_ida', { muted: false }],
    ['PATCH ', { leadId: null }],
    ['DELETE /members/agt_emil', undefined],
    ['PATCH ', { mode: 'work', goal: 'Moodboard steht', deadline }],
  ]);
});

test('somebody who was invited can leave, and change nothing', async () => {
  const { daemon, page } = await openPanels();
  const invited = panel(page, 'Eingeladen');
  expect(await invited.getByRole('textbox').count()).toBe(0);
  expect(await invited.getByRole('button', { name: /Optionen|dazuholen|aus der Runde/ }).count()).toBe(0);
  daemon.on('DELETE /api/groups/:id/people/:userId', () => {
    throw new Refusal(409, 'Die Runde ist gerade dabei, dich zu brauchen.');
  });
  await invited.getByRole('button', { name: 'Verlassen' }).click();
  const question = page.getByRole('alertdialog', { name: 'Runde verlassen?' });
  await question.getByText('wenn Jonas Weber dich wieder dazuholt').waitFor();
  await question.getByRole('button', { name: 'Verlassen' }).click();
  await page.getByText('Die Runde ist gerade dabei, dich zu brauchen.').waitFor();
  expect(calls(daemon)).toEqual([['DELETE /people/usr_owner', undefined]]);
});
