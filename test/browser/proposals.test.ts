import type { CardOf, CardType } from '@norv/shared/records/cards';
import type { Message } from '@norv/shared/records/message';
import type { RoutineEvent } from '@norv/shared/records/routine';
import type { BrowserContextOptions, Page } from 'playwright-core';
import { expect, test } from 'vitest';
import { approvals } from '../../web/gallery/samples/approvals.ts';
import { missions } from '../../web/gallery/samples/missions.ts';
import { people } from '../../web/gallery/samples/people.ts';
import { proposals } from '../../web/gallery/samples/proposals.ts';
import { routines } from '../../web/gallery/samples/routines.ts';
import { taskQuestion } from '../../web/gallery/samples/tasks.ts';
import {
  type CardSample,
  emil,
  ida,
  paula,
  paulaChat,
  workforce,
} from '../../web/gallery/samples/workforce.ts';
import type { FakeDaemon, FakeOptions } from '../fakes/daemon.ts';
import { aChat, anAgent, aTask } from '../fakes/records.ts';
import { openPage, startFakeWithPage, startWithPage } from './page.ts';

const CHAT = paulaChat.id;

/** Starts a fake daemon with these cards in the chat with Paula. */
async function withCards(messages: Message[], options: FakeOptions = {}): Promise<FakeDaemon> {
  return startFakeWithPage({
    messages: { [CHAT]: structuredClone(messages) },
    ...options,
    app: { ...structuredClone(workforce), ...options.app },
  });
}

async function openChat(daemon: FakeDaemon, options?: BrowserContextOptions): Promise<Page> {
  const page = await openPage(`${daemon.url}/#/chats/${CHAT}`, options);
  await page.locator('[data-card]').first().waitFor();
  return page;
}

function sample<T extends CardType>(type: T, samples: CardSample[], name: string) {
  const message = samples.find((one) => one.name === name)?.message;
  if (message?.card?.type !== type) throw new Error(`There is no card "${name}"`);
  return { message, card: message.card as CardOf<T> };
}

const bodies = (daemon: FakeDaemon, end: string) =>
  daemon.requests
    .filter(({ method, path }) => method === 'POST' && path.endsWith(end))
    .map(({ body }) => body);
const place = (page: Page) => new URL(page.url()).hash;
const button = (page: Page, name: string) => page.getByRole('button', { name, exact: true });

test("a newcomer's first agent starts from its card, under the name that the person gave it", async () => {
  const daemon = await startWithPage();
  const page = await openPage(daemon.url);
  await page.locator('textarea').fill('Erstell mir einen Agenten, der Rechnungen prüft.');
  await page.keyboard.press('Enter');
  await button(page, 'Ändern').click();
  await page.getByRole('textbox', { name: 'Name' }).fill('Rosa');
  await button(page, 'Fertig').click();
  await button(page, 'Anlegen').click();

  const field = page.getByPlaceholder('Nachricht oder Aufgabe an Rosa…');
  await expect.poll(() => field.evaluate((element) => element === document.activeElement)).toBe(true);
});

test('a project is created as it was proposed once its form is closed, and its chat opens as soon as it is known', async () => {
  const { message, card } = sample('project-proposal', proposals, 'Projekt');
  const daemon = await withCards([message]);
  const chat = aChat({ agentId: emil.id, projectId: 'prj_new', topic: 'Los geht es' });
  daemon.on('POST /api/messages/:id/project', () => {
    const created = { ...card, status: 'created' as const, projectId: 'prj_new', targetChatId: chat.id };
    daemon.emit({ type: 'message.updated', message: { ...message, card: created } });
    return { ...message, card: created };
  });
  const page = await openChat(daemon);
  await daemon.connected();
  await button(page, 'Ändern').click();
  await page.getByRole('textbox', { name: 'Name' }).fill('Anderer Name');
  await button(page, 'Fertig').click();
  await page.getByText(card.name).waitFor();
  await button(page, 'Anlegen').click();
  await page.getByText('angelegt', { exact: true }).waitFor();
  expect(bodies(daemon, '/project')).toEqual([{ decision: 'create', departmentId: null }]);

  expect(place(page)).toBe(`#/chats/${CHAT}`);
  daemon.emit({ type: 'chat.updated', chat });
  await expect.poll(() => place(page)).toBe(`#/chats/${chat.id}`);
});

test('only the chosen agents of a proposed team are created, in the departments that were kept', async () => {
  const { message, card } = sample('team-proposal', people, 'Neues Team');
  const daemon = await withCards([message]);
  const made = ['Mia', 'Ben'].map((name) => anAgent({ name }));
  const chats = made.map((agent) => aChat({ agentId: agent.id, title: agent.name }));
  daemon.on('POST /api/messages/:id/accept-team', ({ body }) => {
    const { proposals: chosen, departments } = body as Pick<typeof card, 'proposals' | 'departments'>;
    for (const agent of made) daemon.emit({ type: 'agent.updated', agent });
    for (const chat of chats) daemon.emit({ type: 'chat.updated', chat });
    const accepted = {
      ...card,
      status: 'accepted' as const,
      proposals: chosen,
      departments,
      agentIds: made.map(({ id }) => id),
    };
    daemon.emit({ type: 'message.updated', message: { ...message, card: accepted } });
    return { agents: made, departments };
  });
  const page = await openChat(daemon);
  await daemon.connected();

  const [, second] = card.departments;
  // Remove the first department, to which Mia and Ben were assigned.
  await button(page, 'Abteilung entfernen').first().click();
  const member = (name: string) => page.getByRole('listitem').filter({ hasText: name });
  await member('Ben').getByRole('combobox', { name: 'Abteilung' }).click();
  await page.getByRole('option', { name: `${second?.name} · neu` }).click();
  await page.getByRole('checkbox', { name: 'Ole anlegen' }).click();
  await button(page, '2 anlegen').click();

  await page.getByText('2 Agenten angelegt, 1 Abteilung').waitFor();
  const [mia, ben] = card.proposals;
  expect(bodies(daemon, '/accept-team')).toEqual([
    {
      proposals: [
        { ...mia, department: null },
        { ...ben, department: second?.key },
      ],
      departments: [second],
    },
  ]);
  await button(page, 'Chat mit Mia').waitFor();
  await button(page, 'Chat mit Ben').click();
  await expect.poll(() => place(page)).toBe(`#/chats/${chats[1]?.id}`);
});

test('an accepted plan shows its progress in every browser, leads to the waiting step, and ends only after a confirmation', async () => {
  const { message, card } = sample('mission', missions, 'Plan');
  const daemon = await withCards([message]);
  const task = aTask({ id: 'tsk_halls', agentId: paula.id, status: 'waiting', costEur: 0.5 });
  const running = {
    ...card.mission,
    status: 'running' as const,
    steps: card.mission.steps.map((step, index) =>
      index === 0 ? { ...step, status: 'running' as const, taskId: task.id } : step,
    ),
  };
  daemon.on('POST /api/messages/:id/plan', () => {
    const accepted = { ...message, card: { ...card, status: 'applied' as const, mission: running } };
    daemon.emit({ type: 'message.updated', message: accepted });
    return accepted;
  });
  daemon.on('POST /api/missions/:id/stop', () => running);
  const pages = await Promise.all([openChat(daemon), openChat(daemon)]);
  const [page] = pages;
  await daemon.connected(2);
  await button(page, 'Übernehmen').click();
  for (const each of pages) await each.getByText('läuft', { exact: true }).first().waitFor();

  const { message: asks, card: approval } = sample('approval', approvals, 'Mail, offen');
  daemon.emit({ type: 'task.updated', task });
  daemon.emit({
    type: 'message.new',
    message: { ...asks, chatId: 'cht_elsewhere', taskId: task.id, card: { ...approval, taskId: task.id } },
  });
  for (const each of pages) await each.getByText('wartet auf dich · Freigabe').waitFor();

  await button(page, 'Beenden').click();
  await page.getByRole('alertdialog').getByText('Laufende Schritte werden abgebrochen.').waitFor();
  await button(page, 'Abbrechen').click();
  await page.getByRole('alertdialog').waitFor({ state: 'detached' });
  expect(bodies(daemon, '/stop')).toEqual([]);
  await button(page, 'Beenden').click();
  await page.getByRole('alertdialog').getByRole('button', { name: 'Beenden' }).click();
  await expect.poll(() => bodies(daemon, '/stop').length).toBe(1);

  await page.getByRole('button', { name: 'Wartet auf dich: Freigabe' }).click();
  await expect.poll(() => place(page)).toBe(`#/tasks/${task.id}`);
});

test("a webhook's address is masked on the screen but copied in full, and its calls are listed", async () => {
  const { message, card } = sample('routine', routines, 'Webhook');
  const daemon = await withCards([message]);
  const url = 'https://norvd.example/hook/rtn_github/4f7c1d9e2b8a60315c7fe2a1';
  const calls: Partial<RoutineEvent>[] = [];
  daemon.on('POST /api/messages/:id/routine', () => {
    const accepted = { ...message, card: { ...card, status: 'applied' as const, routineId: 'rtn_github' } };
    daemon.emit({ type: 'message.updated', message: accepted });
    return accepted;
  });
  daemon.on('GET /api/routines/:id/webhook', () => ({ url, local: false, hint: null }));
  daemon.on('GET /api/routines/:id/events', () => calls);
  daemon.on('POST /api/routines/:id/test', () => {
    const body = '{"probe":true}';
    const call = { id: 'evt_1', method: 'POST', contentType: 'application/json', headers: {}, body };
    calls.push({ ...call, size: body.length, status: 'new', receivedAt: '2026-03-05T08:00:00.000Z' });
    return { ok: true, event: 'evt_1' };
  });
  const page = await openChat(daemon, { permissions: ['clipboard-read', 'clipboard-write'] });
  await daemon.connected();
  await button(page, 'Einrichten').click();

  const address = page.getByText('https://norvd.example/hook');
  await address.waitFor();
  expect(await page.getByText(url).count()).toBe(0);
  await address.hover();
  await page.getByRole('tooltip').getByText(url).waitFor();
  await button(page, 'URL kopieren').click();
  await page.getByLabel('kopiert').waitFor();
  expect(await page.evaluate(() => navigator.clipboard.readText())).toBe(url);
  await button(page, 'Probe senden').click();
  await page.getByText('Probe-Aufruf gesendet').waitFor();

  // The list of calls stands in an agent's profile; here the gallery shows it.
  const gallery = await openPage(`${daemon.url}/gallery/index.html?section=routines`);
  await gallery.getByRole('button', { name: 'application/json' }).click();
  await gallery.getByText('14 B').waitFor();
  await gallery.getByText('"probe": true').waitFor();
});

test('questions of an incognito agent are not mentioned in the chat with the CEO', async () => {
  const { message } = sample('task-news', proposals, 'Frage in einem Auftrag des CEO');
  const task = aTask({ id: 'tsk_waiting', agentId: ida.id, title: 'Überraschung planen' });
  const daemon = await withCards([message], { needsYou: [taskQuestion], app: { tasks: [task] } });
  const page = await openChat(daemon);
  await daemon.connected();
  await page.getByRole('main').getByText('Hotel am Bahnhof').waitFor();
  daemon.emit({ type: 'agent.updated', agent: { ...ida, incognito: true } });
  await page.getByText('Ein Auftrag wartet auf dich').waitFor();
  const shown = await page.locator('[data-card]').allInnerTexts();
  expect(shown.join()).not.toMatch(/Hotel|Ida|Überraschung/);
});
