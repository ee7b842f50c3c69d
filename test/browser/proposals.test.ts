/*
 * Checks the cards through which agents propose agents, projects, plans and routines, from the
 * tool call to what exists after the person's decision. Most tests share one daemon with the
 * agents Paula and Emil, so projects, departments and routines left by one test are still there in
 * the next, and some expectations rely on the order of the tests. A message carries the steps that
 * its agent plays, or the steps are registered beforehand for the CEO. Where timing matters,
 * events or answers are held back so that the page can be observed in between.
 */
import type { Chat } from '@norv/shared/records/chat';
import type { Project } from '@norv/shared/records/project';
import type { AppState } from '@norv/shared/records/state';
import type { Task } from '@norv/shared/records/task';
import type { Page } from 'playwright-core';
import { beforeAll, expect, test } from 'vitest';
import { ownToolStep } from '../fakes/steps.ts';
import { holdableEvents } from './support/held-events.ts';
import { holdAnswer, recordRequests } from './support/held-requests.ts';
import { blankPage, openPage, startWithPage } from './support/page.ts';
import { type Hired, shareDaemon } from './support/shared-daemon.ts';

const norvd = shareDaemon();
let paula: Hired;
let emil: Hired;
// Both agents are hired once and reused, so their chats grow from test to test.
beforeAll(async () => {
  paula = await norvd.hire('Paula');
  emil = await norvd.hire('Emil');
});

/**
 * The part after the # names the open page, without the daemon's changing port.
 */
const place = (page: Page) => new URL(page.url()).hash;
const button = (page: Page, name: string) => page.getByRole('button', { name, exact: true });
const openChat = ({ id }: Chat, options = {}) => openPage(`${norvd.url}/#/chats/${id}`, options);
const state = () => norvd.ask<AppState>('GET', '/api/state');

/** Starts a conversation with the CEO, who answers this message with these steps. */
async function askCeo(text: string, ...steps: string[]): Promise<Chat> {
  // The steps are registered before the message is sent, or the CEO could answer without them.
  norvd.answer(text, ...steps);
  const chat = await norvd.ask<Chat>('POST', '/api/ceo/chats');
  await norvd.say(chat, text);
  return chat;
}

test("a newcomer's first agent starts from its card, under the name that the person gave it", async () => {
  // Needs a daemon of its own, because a newcomer has no agents and the shared daemon already has
  // two.
  const daemon = await startWithPage();
  const page = await openPage(daemon.url);
  await page.locator('textarea').fill('Erstell mir einen Agenten, der Rechnungen prüft.');
  await page.keyboard.press('Enter');
  await button(page, 'Ändern').click();
  await page.getByRole('textbox', { name: 'Name' }).fill('Rosa');
  await button(page, 'Fertig').click();
  // The new name is not yet saved as an agent at this point, so the card itself has to keep it
  // across the reload.
  await page.reload();
  await button(page, 'Anlegen').click();

  const field = page.getByPlaceholder('Nachricht oder Aufgabe an Rosa…');
  // The person can write to the new agent at once: its chat is open and the cursor stands in its
  // field.
  await expect.poll(() => field.evaluate((element) => element === document.activeElement)).toBe(true);
});

test('a project is created as it was proposed once its form is closed, and its chat opens as soon as it is known', async () => {
  const proposal = { name: 'Umzug', goal: 'Alles steht im neuen Büro', lead: 'Emil', kickoff: 'Los geht es' };
  await norvd.say(paula.chat, `Hilf mir\n---\n${ownToolStep('propose_project', proposal)}\n#say Bitte sehr.`);
  // The page starts blank because the event stream must be made holdable before the app connects
  // to it.
  const page = await blankPage();
  const events = await holdableEvents(page);
  await page.goto(`${norvd.url}/#/chats/${paula.chat.id}`);
  await button(page, 'Ändern').click();
  await page.getByRole('textbox', { name: 'Name' }).fill('Anderer Name');
  // Closing the form of a project drops the typed name, so the project must be created as Umzug
  // and not as "Anderer Name".
  await button(page, 'Fertig').click();
  await page.getByText('Umzug', { exact: true }).first().waitFor();
  // From here on the page gets the answer to its own request but no news of the chat that was
  // created, which separates the two moments.
  events.hold();
  const answered = page.waitForResponse(/\/project$/);
  await button(page, 'Anlegen').click();
  await answered;
  const projects = (await norvd.ask<Project[]>('GET', '/api/projects')).map(({ name }) => name);
  // Expects exactly one project on the shared daemon, so this has to run before the test that
  // creates Messe.
  expect(projects).toEqual(['Umzug']);

  // The answer alone must not lead to a chat that the page does not know yet.
  expect(place(page)).toBe(`#/chats/${paula.chat.id}`);
  events.release();
  // Emil also has the chat from his hiring. The project id tells the new one apart.
  const chat = (await state()).chats.find(({ agentId, projectId }) => agentId === emil.agent.id && projectId);
  await expect.poll(() => place(page)).toBe(`#/chats/${chat?.id}`);
});

test('a created project does not take its person away from the page to which they have gone on', async () => {
  const proposal = { name: 'Messe', goal: 'Der Stand steht', lead: 'Emil', kickoff: 'Los geht es' };
  await norvd.say(
    paula.chat,
    `Noch eins\n---\n${ownToolStep('propose_project', proposal)}\n#say Bitte sehr.`,
  );
  const page = await openChat(paula.chat);
  const answer = await holdAnswer(page, /\/project$/);
  await button(page, 'Anlegen').click();
  await answer.arrived;
  const emils = `#/chats/${emil.chat.id}`;
  // Only the part after the # changes, so the document is not loaded again and the held request
  // stays alive.
  await page.goto(`${norvd.url}/${emils}`);
  // The wait begins before the release, because the request may finish immediately.
  const finished = page.waitForEvent('requestfinished', (request) => /\/project$/.test(request.url()));
  answer.release();
  await finished;
  // The new project in the page proves that the news has been handled. Checking the place earlier
  // could pass merely because nothing had happened yet.
  await page.getByRole('button', { name: 'Messe' }).first().waitFor();
  expect(place(page)).toBe(emils);
});

test('only the chosen agents of a proposed team are created, in the departments that were kept', async () => {
  // The role contains the name, as in "Mia hilft", and serves below as the text by which a row of
  // the card is found.
  const colleague = (name: string, department: string) => {
    return { name, role: `${name} hilft`, description: 'Hilft.', level: 'L1', first_message: '', department };
  };
  const chat = await askCeo(
    'Ich brauche ein Messeteam',
    ownToolStep('propose_agents', {
      departments: [
        { key: 'werbung', name: 'Werbung' },
        { key: 'messen', name: 'Messen' },
      ],
      agents: [colleague('Mia', 'werbung'), colleague('Ben', 'werbung'), colleague('Ole', 'messen')],
    }),
    '#say Drei Kollegen.',
  );
  const page = await openChat(chat);
  // Remove the first department, to which Mia and Ben were assigned.
  await button(page, 'Abteilung entfernen').first().click();
  const member = (name: string) => page.getByRole('listitem').filter({ hasText: `${name} hilft` });
  // Ben lost his department with the removed one and is put into the other by hand. Mia is left
  // without, so both outcomes are covered.
  await member('Ben').getByRole('combobox', { name: 'Abteilung' }).click();
  await page.getByRole('option', { name: 'Messen · neu' }).click();
  await page.getByRole('checkbox', { name: 'Ole anlegen' }).click();
  // The card keeps these changes while its person looks into another chat.
  await page.goto(`${norvd.url}/#/chats/${paula.chat.id}`);
  // Two of the three remain after Ole is unticked. Waiting for this button to go makes sure that
  // the card has really left the page.
  await button(page, '2 anlegen').waitFor({ state: 'detached' });
  await page.goBack();
  await button(page, '2 anlegen').click();

  await page.getByText('2 Agenten angelegt, 1 Abteilung').waitFor();
  const { agents, departments, chats } = await state();
  const messen = departments?.find(({ name }) => name === 'Messen');
  // The removed department must not exist at all, not just be empty. The comparison also fails if
  // any other test leaves a department behind.
  expect(departments).toEqual([messen]);
  const find = (name: string) => agents.find((agent) => agent.name === name);
  // Mia is created although her department was dropped, with null in its place.
  expect([find('Mia')?.departmentId, find('Ben')?.departmentId]).toEqual([null, messen?.id]);
  expect(find('Ole')).toBeUndefined();
  await button(page, 'Chat mit Mia').waitFor();
  await button(page, 'Chat mit Ben').click();
  const chatOfBen = chats.find(({ agentId }) => agentId === find('Ben')?.id);
  await expect.poll(() => place(page)).toBe(`#/chats/${chatOfBen?.id}`);
});

test('an accepted plan shows its progress in every browser, leads to the waiting step, and ends only after a confirmation', async () => {
  // Paula gets the connector whose send tool her step of the plan calls.
  await norvd.ask('PATCH', `/api/agents/${paula.agent.id}`, { connectors: ['Mail'] });
  const mail = { to: 'messe@example.com', subject: 'Hallen', body: 'Welche ist frei?' };
  // The brief doubles as the script of the step. Sending a mail needs approval, so the step stops
  // there and keeps the mission running for the rest of the test.
  const brief = `Frag nach.\n#tool mcp__claude_ai_Mail__send ${JSON.stringify(mail)}\n#say Fertig.`;
  const chat = await askCeo(
    'Plane unseren Stand',
    ownToolStep('propose_plan', {
      goal: 'Der Stand ist gebucht',
      criteria: ['Eine Halle ist bestätigt'],
      steps: [{ key: 'a', title: 'Hallen vergleichen', brief, agent: 'Paula' }],
    }),
    '#say Paula fragt nach.',
  );
  // Two browsers show the same chat, and only the first one acts. The second has to follow through
  // the daemon's events.
  const pages = await Promise.all([openChat(chat), openChat(chat)]);
  const [page] = pages;
  // Recording starts before any click, so that a stop request sent too early would be noticed.
  const stops = recordRequests(page, /\/api\/missions\/\w+\/stop$/);
  // A half-written wish for another plan outlives the page, but not "Abbrechen".
  const wish = page.getByRole('textbox', { name: 'Was soll anders werden?' });
  await button(page, 'Ändern').click();
  await wish.fill('Nur Halle 4');
  await page.reload();
  expect(await wish.inputValue()).toBe('Nur Halle 4');
  // Discards the wish. After the next reload the card offers "Übernehmen" directly, without the
  // form in between.
  await button(page, 'Abbrechen').click();
  await page.reload();
  await button(page, 'Übernehmen').click();
  for (const each of pages) {
    await each.getByText('läuft', { exact: true }).first().waitFor();
    await each.getByText('wartet auf dich · Freigabe').waitFor();
  }

  await button(page, 'Beenden').click();
  await page.getByRole('alertdialog').getByText('Laufende Schritte werden abgebrochen.').waitFor();
  await button(page, 'Abbrechen').click();
  await page.getByRole('alertdialog').waitFor({ state: 'detached' });
  // Cancelling the question must leave the mission alone, so no stop request may have been sent.
  expect(stops).toEqual([]);

  const task = (await norvd.ask<Task[]>('GET', '/api/tasks')).find(
    ({ title }) => title === 'Hallen vergleichen',
  );
  // The hint on the card leads to the waiting task itself, not just to a list.
  await page.getByRole('button', { name: 'Wartet auf dich: Freigabe' }).click();
  await expect.poll(() => place(page)).toBe(`#/tasks/${task?.id}`);
  await page.goBack();

  // A new plan does not replace the running mission, and says so until that has ended.
  const steps = [{ key: 'a', title: 'Flyer drucken', brief: 'Drucke sie.', agent: 'Paula' }];
  const next = { goal: 'Die Flyer sind da', criteria: ['Gedruckt'], steps };
  await norvd.say(chat, `Und Flyer\n---\n${ownToolStep('propose_plan', next)}\n#say Bitte sehr.`);
  const note = page.getByText('läuft weiter. Willst du es nicht mehr, beende es auf seiner Karte.');
  // The name of the running goal in the note is a button that leads back to the older card further
  // up in the chat.
  await note.getByRole('button', { name: '„Der Stand ist gebucht“' }).click();
  await expect
    .poll(() =>
      button(page, 'Beenden').evaluate((element) => {
        const { top, bottom } = element.getBoundingClientRect();
        // The button must lie completely within the window's height. Its mere presence would say
        // nothing, since the old card is part of the page anyway.
        return top >= 0 && bottom <= innerHeight;
      }),
    )
    .toBe(true);

  await button(page, 'Beenden').click();
  // Card and dialog have a button with the same name, so the search is limited to the dialog.
  await page.getByRole('alertdialog').getByRole('button', { name: 'Beenden' }).click();
  for (const each of pages) await each.getByText('wartet auf dich · Freigabe').waitFor({ state: 'detached' });
  await note.waitFor({ state: 'detached' });
  // Once the first mission has ended, the note is gone and the new plan can be accepted.
  await button(page, 'Übernehmen').waitFor();
  const stopped = async () => (await norvd.ask<{ task: Task }>('GET', `/api/tasks/${task?.id}`)).task.status;
  // Ending a mission also cancels the task that was waiting for approval, instead of leaving it
  // open.
  await expect.poll(stopped).toBe('cancelled');
});

test('a routine says how often it would run only as long as its proposed time stands there', async () => {
  // Daily at eight is once a day, which is the rate that the card has to show.
  const routine = { title: 'Lager', kind: 'agent', text: 'Prüf das Lager', schedule: 'täglich 08:00' };
  await norvd.say(emil.chat, `Und nun\n---\n${ownToolStep('propose_routine', routine)}\n#say Bitte sehr.`);
  const page = await openChat(emil.chat);
  const rate = page.getByText('1× am Tag');
  await rate.waitFor();
  await button(page, 'Ändern').click();
  await page.getByRole('textbox', { name: 'Wann' }).fill('alle 5min');
  // Every five minutes would be far more than once a day, so the old rate must vanish as soon as
  // the time is edited.
  await rate.waitFor({ state: 'detached' });
  await button(page, 'Fertig').click();
  // Closing the form brings the proposed time back, and its rate with it.
  await rate.waitFor();
  // Declining leaves no routine behind, which the next test relies on when it takes the first one.
  await button(page, 'Nein').click();
  await page.getByText('abgelehnt').waitFor();
});

test("a webhook's address is masked on the screen but copied in full, and its calls are listed", async () => {
  const routine = { title: 'Bestellungen', trigger: 'webhook', kind: 'agent', text: 'Trag sie ein.' };
  await norvd.say(emil.chat, `Los\n---\n${ownToolStep('propose_routine', routine)}\n#say Bitte sehr.`);
  // Without these permissions the browser refuses to let the test read back what was copied.
  const page = await openChat(emil.chat, { permissions: ['clipboard-read', 'clipboard-write'] });
  await button(page, 'Einrichten').click();
  // Matches only the beginning of the address, which stays readable while the rest is masked.
  const address = page.getByText(`${norvd.url}/hook`);
  await address.waitFor();
  const [{ id }] = await norvd.ask<[{ id: string }]>('GET', '/api/routines');
  const { url } = await norvd.ask<{ url: string }>('GET', `/api/routines/${id}/webhook`);
  // Must be checked before hovering, because the tooltip contains the full address.
  expect(await page.getByText(url).count()).toBe(0);
  await address.hover();
  await page.getByRole('tooltip').getByText(url).waitFor();
  await button(page, 'URL kopieren').click();
  await page.getByLabel('kopiert').waitFor();
  expect(await page.evaluate(() => navigator.clipboard.readText())).toBe(url);
  await button(page, 'Probe senden').click();
  await page.getByText('Probe-Aufruf gesendet').waitFor();

  const body = JSON.stringify({ bestellung: 17 });
  const headers = { 'content-type': 'application/json' };
  // The call comes from outside the browser, as another service would send it. Status 202 means
  // accepted, with the work done later.
  expect((await fetch(url, { method: 'POST', headers, body })).status).toBe(202);
  await page.goto(`${norvd.url}/#/agents/${emil.agent.id}`);
  // The body {"bestellung":17} is 17 characters long. It is plain ASCII, so characters and bytes
  // are the same number.
  const call = page.getByRole('button', { name: `application/json ${body.length} B` });
  await call.click();
  // The sent body has no space after the colon, so this text shows that the page formats the JSON
  // for reading.
  await page.getByText('"bestellung": 17').waitFor();
});

test('questions of an incognito agent are not mentioned in the chat with the CEO', async () => {
  const ida = await norvd.hire('Ida');
  // The question is embedded in the brief, so Ida asks it as part of the delegated task and not in
  // her own chat.
  const question = ownToolStep('ask_question', { question: 'Hotel am Bahnhof oder am See?' });
  const chat = await askCeo(
    'Plant eine Feier',
    ownToolStep('delegate', {
      agent: 'Ida',
      title: 'Überraschung planen',
      brief: `Such ein Hotel.\n${question}`,
    }),
    '#say Mache ich.',
  );
  const page = await openChat(chat);
  // First the question is visible here while Ida is an ordinary agent. Without this step its later
  // absence would prove nothing.
  await page.getByRole('main').getByText('Hotel am Bahnhof').waitFor();
  await norvd.ask('PATCH', `/api/agents/${ida.agent.id}`, { incognito: true });
  const notice = page.locator('[data-card]').filter({ hasText: 'Ein Auftrag wartet auf dich' });
  await notice.waitFor();
  // The notice may say that something waits, but neither who asks nor what the task is called.
  expect(await notice.innerText()).not.toMatch(/Ida|Überraschung/);
  expect(await page.getByRole('main').getByText('Hotel am Bahnhof').count()).toBe(0);
});
