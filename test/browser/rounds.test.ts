import type { Page } from 'playwright-core';
import { expect, test } from 'vitest';
import type { GroupInfo } from '../../shared/src/records/round.ts';
import { emil, ida, paula, roundChat, workforce } from '../../web/gallery/samples/workforce.ts';
import type { FakeDaemon } from '../fakes/daemon.ts';
import { aMessage, anAgent } from '../fakes/records.ts';
import { openPage, startFakeWithPage } from './page.ts';

const JONAS = 'usr_jonas';

/** Opens the round as another person, whom the fake daemon recognises by a header. */
function openRoundAs(daemon: FakeDaemon, person: string): Promise<Page> {
  return openPage(`${daemon.url}/#/chats/${roundChat.id}`, {
    extraHTTPHeaders: { 'x-person': person },
  });
}

test('two people see who speaks and whom the round waits for, and either of them steps in for both', async () => {
  const daemon = await startFakeWithPage({ app: structuredClone(workforce) });
  daemon.on('GET /api/state', ({ headers }, { state: { app } }) =>
    headers['x-person'] === JONAS ? { ...app, me: { userId: JONAS, role: 'member' } } : app,
  );
  const goOn = (round: Partial<GroupInfo>) => {
    const group = daemon.state.app.chats.find(({ id }) => id === roundChat.id)?.group as GroupInfo;
    daemon.emit({ type: 'group.state', chatId: roundChat.id, group: { ...group, ...round } });
  };
  const ada = await openRoundAs(daemon, 'usr_owner');
  const jonas = await openRoundAs(daemon, JONAS);
  await daemon.connected(2);

  goOn({ status: 'running', speaker: paula.id, next: [emil.id, ida.id] });
  for (const page of [ada, jonas]) {
    await page.getByText('Paula denkt nach').waitFor();
    await page.getByText('· als Nächstes: Emil, Ida').waitFor();
  }
  goOn({ speaker: emil.id, next: [] });
  for (const page of [ada, jonas]) await page.getByText('Emil denkt nach').waitFor();

  goOn({ status: 'waiting', speaker: null, waitingFor: [JONAS] });
  await ada.getByText('Die Runde wartet auf Jonas Weber').waitFor();
  await jonas.getByText('Die Runde wartet auf dich').waitFor();
  const withoutMe = { name: 'Weiter ohne mich' };
  expect(await ada.getByRole('button', withoutMe).count()).toBe(0);
  await jonas.getByRole('button', withoutMe).first().click();
  for (const page of [ada, jonas]) await page.getByText('Moderator überlegt, wer dran ist').waitFor();

  await ada.getByRole('button', { name: 'Stopp' }).click();
  for (const page of [ada, jonas]) {
    await page.getByRole('button', { name: 'Stopp' }).waitFor({ state: 'detached' });
  }

  // Another person has already answered, but the page has not received the event yet.
  goOn({ status: 'waiting', waitingFor: [JONAS] });
  await jonas.getByRole('button', { name: 'Nicht nötig' }).first().waitFor();
  const chat = daemon.state.app.chats.find(({ id }) => id === roundChat.id);
  if (chat?.group) chat.group = { ...chat.group, status: 'idle' };
  await jonas.getByRole('button', { name: 'Nicht nötig' }).first().click();
  await jonas.getByText('Die Runde wartet gerade auf niemanden.').waitFor();
});

test('a round whose agents are gone says so, and only its owner brings in another', async () => {
  const answer = aMessage({ chatId: roundChat.id, agentId: paula.id, text: 'Halle 4 ist frei.' });
  const daemon = await startFakeWithPage({
    app: structuredClone(workforce),
    messages: { [roundChat.id]: [answer] },
  });
  daemon.on('GET /api/state', ({ headers }, { state: { app } }) =>
    headers['x-person'] === JONAS ? { ...app, me: { userId: JONAS, role: 'member' } } : app,
  );
  const { app } = daemon.state;
  const group = app.chats.find(({ id }) => id === roundChat.id)?.group as GroupInfo;
  const ada = await openRoundAs(daemon, 'usr_owner');
  const jonas = await openRoundAs(daemon, JONAS);
  await daemon.connected(2);
  const hint = 'Hier antwortet kein Agent mehr';
  expect(await ada.getByText(hint).count()).toBe(0);

  daemon.emit({
    type: 'group.state',
    chatId: roundChat.id,
    group: { ...group, members: [], status: 'idle' },
  });
  for (const page of [ada, jonas]) await page.getByText(hint).waitFor();
  const bringIn = { name: 'Agent dazuholen' };
  const composer = ada.locator('div', { has: ada.getByText(hint) }).last();
  await composer.getByRole('button', bringIn).click();
  await ada.getByRole('menuitem', { name: emil.name }).click();
  await expect
    .poll(() => daemon.requests.map(({ method, path }) => `${method} ${path}`))
    .toContain(`POST /api/groups/${roundChat.id}/members`);
  expect(await jonas.getByRole('button', bringIn).count()).toBe(0);
});

test('six of many agents are brought together by keyboard alone, and work only with a lead and a goal', async () => {
  const agents = Array.from({ length: 60 }, (_, index) =>
    anAgent({ id: `agt_${index}`, name: `Agent ${index}`, role: `Rolle ${index}` }),
  );
  const daemon = await startFakeWithPage({ app: { agents } });
  const page = await openPage(daemon.url);
  const { keyboard } = page;
  await page.getByRole('navigation', { name: 'Norvd' }).getByText('Agent 0').waitFor();
  await keyboard.press('Control+k');
  await page.getByRole('dialog', { name: 'Befehlspalette' }).waitFor();
  await keyboard.type('Neue Runde');
  await keyboard.press('Enter');
  const dialog = page.getByRole('dialog', { name: 'Neue Runde' });
  await dialog.waitFor();
  await keyboard.type('Messe');
  await keyboard.press('Tab');
  for (const number of ['7', '42', '51', '10', '15', '59', '3']) {
    await keyboard.type(number);
    await keyboard.press('Enter');
  }
  const chosen = dialog.getByRole('button', { pressed: true });
  expect(await chosen.allInnerTexts()).toEqual([
    'Agent 7',
    'Agent 10',
    'Agent 15',
    'Agent 42',
    'Agent 51',
    'Agent 59',
  ]);
  expect(await dialog.getByRole('button', { name: 'Agent 3', exact: true }).isDisabled()).toBe(true);
  await keyboard.press('Escape');

  // Move on to the chosen agents, the lead and the mode, whose second option is a work round.
  for (const key of ['Tab', 'Tab', 'Tab', 'ArrowRight']) await keyboard.press(key);
  const start = dialog.getByRole('button', { name: 'Arbeitsrunde starten' });
  await dialog.getByText('Eine Arbeitsrunde braucht eine Leitung.').waitFor();
  expect(await start.isDisabled()).toBe(true);
  await keyboard.press('Shift+Tab');
  await keyboard.press('Enter');
  await keyboard.type('Rolle 42');
  await keyboard.press('Enter');
  await dialog.getByText('Eine Arbeitsrunde braucht ein Ziel.').waitFor();
  expect(await start.isDisabled()).toBe(true);
  await keyboard.press('Tab');
  await keyboard.press('Tab');
  await keyboard.type('Der Stand steht');
  await dialog.getByText('7 Teilnehmer, dich eingerechnet').waitFor();
  for (const key of ['Tab', 'Tab', 'Tab', 'Enter']) await keyboard.press(key);

  await dialog.waitFor({ state: 'detached' });
  const round = daemon.state.app.chats.find(({ title }) => title === 'Messe')?.group;
  expect(round).toMatchObject({ leadId: 'agt_42', mode: 'work', goal: 'Der Stand steht' });
  expect(round?.members).toHaveLength(6);
  expect(new URL(page.url()).hash).toMatch(/^#\/chats\/cht_/);
});

test('the dialog keeps what was chosen while it is closed, and two people alone get a direct message', async () => {
  const daemon = await startFakeWithPage({ app: structuredClone(workforce) });
  const page = await openPage(daemon.url);
  const dialog = page.getByRole('dialog', { name: 'Neue Runde' });
  const chip = (name: string) => dialog.getByRole('button', { name });
  const open = () => page.getByRole('button', { name: 'Neue Runde' }).first().click();
  await open();
  await chip('Paula').click();
  await chip('Emil').click();
  await dialog.getByRole('combobox', { name: 'Leitung' }).click();
  await page.getByRole('option', { name: 'Emil' }).click();
  await chip('Emil · Leitung').click();
  await chip('Ida').click();
  await dialog.getByRole('button', { name: 'Abbrechen' }).click();
  await dialog.waitFor({ state: 'detached' });

  await open();
  expect(await dialog.getByRole('button', { pressed: true }).allInnerTexts()).toEqual(['Paula', 'Ida']);
  // Chosen again, Emil leads again.
  await chip('Emil').click();
  await chip('Emil · Leitung').waitFor();

  for (const name of ['Paula', 'Emil', 'Ida']) await chip(name).click();
  await chip('Jonas Weber').click();
  await dialog.getByText('Zu zweit — das wird eine Direktnachricht.').waitFor();
  expect(await dialog.getByText('Modus').count()).toBe(0);
  await dialog.getByRole('button', { name: 'Direktnachricht öffnen' }).click();
  await expect.poll(() => daemon.state.app.chats.some(({ purpose }) => purpose === 'dm')).toBe(true);
});
