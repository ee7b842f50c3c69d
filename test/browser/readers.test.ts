/** Before people create, remember or invite, the page says who will read it. */

import type { Chat } from '@norv/shared/records/chat';
import type { Project } from '@norv/shared/records/project';
import type { AppState } from '@norv/shared/records/state';
import { expect, test } from 'vitest';
import { FROM_OUTSIDE } from '../daemon/start.ts';
import { ownToolStep } from '../fakes/steps.ts';
import { openPage, SIZES } from './support/page.ts';
import { startRecordingProxy } from './support/recording-proxy.ts';
import { openSettings } from './support/settings.ts';
import { shareDaemon } from './support/shared-daemon.ts';

/**
 * All tests share this handle. The first one matches the full list of names, so it relies on
 * nobody else having been invited before it; the later ones use patterns that leave room for more
 * names.
 */
const norvd = shareDaemon();

// Two browser pages are compared: one goes through the proxy and acts as Ines, the other opens the
// daemon's own address and acts as the owner.
test('an employee reads who sees a sentence, a project and a department, and the owner what a newcomer sees', async () => {
  // The member's page prints this name in its list of readers, so it has to be set before that
  // page is opened.
  await norvd.ask('PUT', '/api/owner', { name: 'Renate' });
  const { agent } = await norvd.hire('Paula');
  const { phone } = await norvd.invite('Ines');
  // The browser itself holds no login here. The proxy adds the token of Ines and the outside
  // headers to what it forwards, so a page opened at its address is hers.
  const { url } = await startRecordingProxy(norvd.url, {
    ...FROM_OUTSIDE,
    authorization: `Bearer ${phone.token}`,
  });
  // Read with the token of Ines, so the chat found below is the one that she sees with Paula.
  const { chats } = (await phone.api<AppState>('GET', '/api/state')).body;
  const chat = chats.find(({ agentId }) => agentId === agent.id);
  const fact = { fact: 'Ines verdient 3.100 €', scope: 'agent' };
  // The part below the dashes scripts the fake agent: first the tool call that puts the card into
  // the chat, then its spoken reply.
  await phone.api('POST', `/api/chats/${chat?.id}/messages`, {
    text: `Merk dir das.\n---\n${ownToolStep('remember', fact)}\n#say Mach ich.`,
  });

  const page = await openPage(`${url}/#/chats/${chat?.id}`);
  // Names match as substrings and without regard to case by default, so "Projekt anlegen" could
  // also hit "Erstes Projekt anlegen".
  const button = (name: string) => page.getByRole('button', { name, exact: true });
  // This wait must come before the count below. Counting doesn't wait, so on a page that is still
  // loading it would find zero and pass without proving anything.
  await page.getByText('Nur du kannst das lesen.').waitFor();
  // A member can't write into the memory of a shared agent, but can propose a sentence for everybody.
  expect(await page.getByRole('radio', { name: /merkt es sich/ }).count()).toBe(0);
  // The choice changes the audience: the sentence about being the only reader gives way to one
  // that names the owner as the one who decides.
  await page.getByRole('radio', { name: 'Für alle vorschlagen' }).click();
  await page.getByText('Der Besitzer liest den Satz und entscheidet').waitFor();

  await page.goto(`${url}/#/projects`);
  await page.getByRole('main').getByRole('button', { name: 'Erstes Projekt anlegen' }).click();
  // The list names the others and leaves out the person reading it: Ines sees Renate here, and the
  // owner sees Ines further down.
  await page.getByRole('dialog').getByText('Alle im Team können das lesen: Renate.').waitFor();
  await page.getByRole('textbox', { name: 'Name' }).fill('Meine Sachen');
  await button('Projekt anlegen').click();
  await page.getByRole('heading', { name: 'Meine Sachen' }).first().waitFor();
  const departments = await openSettings(page, 'Abteilungen');
  await departments.getByText('Alle im Team können das lesen: Renate.').waitFor();

  const owners = await openPage(`${norvd.url}/#/chats`);
  await owners.goto(`${norvd.url}/#/agents/${agent.id}`);
  await owners.getByRole('tab', { name: 'Gedächtnis' }).click();
  await owners.getByText('Alle im Team können das lesen: Ines.').waitFor();
  await owners.getByRole('tab', { name: 'Anweisungen' }).click();
  // An enclosing section contains the same text and would match as well. The last match in
  // document order is the innermost one if sections are nested.
  const forAllAgents = owners.locator('section', { hasText: 'Für alle Agenten' }).last();
  await forAllAgents.getByText('Alle im Team können das lesen: Ines.').waitFor();
  await owners.goto(`${norvd.url}/#/projects`);
  await owners.getByRole('main').getByRole('button', { name: 'Neues Projekt' }).click();
  await owners.getByRole('button', { name: /^Eigenen Ordner wählen/ }).click();
  await owners
    .getByText('Auch für die anderen ändern und löschen Agenten Dateien in diesem Ordner.')
    .waitFor();
  // Leaving the dialog here means that the own folder was only looked at, and no project is made
  // from it.
  await owners.getByRole('button', { name: 'Abbrechen' }).click();
  const people = await openSettings(owners, 'Menschen');
  await people.getByRole('button', { name: 'Mensch einladen' }).click();
  // A colleague with a new phone would get a second, empty account.
  await owners.getByRole('textbox', { name: 'Name' }).fill('ines');
  // The typed name is in lower case while the member is called Ines, so this also shows that case
  // makes no difference when names are compared.
  await owners.getByText('ines ist schon in deinem Team.').waitFor();
  // Filling replaces the earlier name, and the sentences below must follow it while the invitation
  // has not been created yet.
  await owners.getByRole('textbox', { name: 'Name' }).fill('Lena');
  await owners.getByText('Lena sieht alle Projekte und ihre Dateien.').waitFor();
  await owners.getByText('das gemeinsame Wissen, alle Anweisungen an die gemeinsamen Agenten').waitFor();
  await owners.getByText('in den Konten von Apps, die „Für alle“ freigegeben sind').waitFor();
  await owners.getByText('Soll Lena einen Agenten nicht sehen').waitFor();
  // This page was opened on the daemon's own machine, and needed no code to become the owner's.
  await owners.getByText('Wer Norvd dort öffnet, ist als du angemeldet').waitFor();
  // Without the exact match, "Mensch einladen" would fit this name too.
  await owners.getByRole('button', { name: 'Einladen', exact: true }).click();
  await owners.getByText('dort ist jeder ohne Code der Besitzer').waitFor();

  // The successor of a colleague must not get the colleague's account.
  await owners.getByRole('button', { name: 'Fertig' }).click();
  await people.getByRole('button', { name: 'Ines: Menü' }).click();
  await owners.getByRole('menuitem', { name: 'Umbenennen' }).click();
  await owners.getByText('Sonst sieht er alle bisherigen Chats').waitFor();
  // Cancelling keeps the name as it was, which the next step needs to find the menu button of Ines
  // again.
  await owners.getByRole('button', { name: 'Abbrechen' }).click();
  await people.getByRole('button', { name: 'Ines: Menü' }).click();
  await owners.getByRole('menuitem', { name: 'Weiteres Gerät koppeln' }).click();
  await owners.getByText('Wer diesen Code eingibt, sieht alle bisherigen Chats von Ines.').waitFor();
});

test('in private chats people read what the whole team will see of a new team, agent or file', async () => {
  const { agent } = await norvd.hire('Kurt');
  const { phone } = await norvd.invite('Ulla');
  const { url } = await startRecordingProxy(norvd.url, {
    ...FROM_OUTSIDE,
    authorization: `Bearer ${phone.token}`,
  });
  // Everything sent through this helper comes from Ulla, so the chats, the project and the round
  // below are hers and not the owner's.
  const ask = async <T>(path: string, body: object) => (await phone.api<T>('POST', path, body)).body;
  const { chats } = (await phone.api<AppState>('GET', '/api/state')).body;
  const direct = chats.find(({ agentId }) => agentId === agent.id)?.id;
  const ceo = chats.find(({ type }) => type === 'norv')?.id;
  const say = (chat: string | undefined, step: string) =>
    ask(`/api/chats/${chat}/messages`, { text: `Hilf mir.\n---\n${step}\n#say Gern.` });

  // The department of the agent is the same one that the proposal itself asks to create, which is
  // why the card has a part for new departments.
  const team = { name: 'Lars', role: 'Berät Ulla beim Gründen', description: '', department: 'Ausstieg' };
  await say(ceo, ownToolStep('propose_agents', { agents: [team], departments: [{ name: 'Ausstieg' }] }));
  const page = await openPage(`${url}/#/chats/${ceo}`);
  const departments = page.locator('section', { hasText: 'Neue Abteilungen' }).last();
  // A pattern stands for the names, because people from other tests may be in the team as well.
  await departments.getByText(/^Alle im Team können das lesen: .+\.$/).waitFor();
  // The same page has to show both audiences: the whole team for the new department, and only Ulla
  // for what stays with her.
  await page.getByText('Nur du kannst das lesen.').waitFor();

  await say(direct, ownToolStep('propose_setting', { rationale: '', instructions: 'Ulla ist krank.' }));
  await page.goto(`${url}/#/chats/${direct}`);
  await page.getByText(/^Alle im Team können das lesen: .+\.$/).waitFor();

  const project = await ask<Project>('/api/projects', { name: 'Büro' });
  const { chat } = await ask<{ chat: Chat }>(`/api/projects/${project.id}/chat`, { agentId: agent.id });
  await page.goto(`${url}/#/chats/${chat.id}`);
  // A locator is looked up anew at each use, so this one also serves for the round that is opened
  // later.
  const inFolder = page.getByText(
    'Agenten arbeiten im Projektordner, den alle im Team lesen · Briefing gilt',
  );
  await inFolder.waitFor();
  // Only the people in a round read its messages, but everybody in the team reads the project's files.
  const { agent: lea } = await norvd.hire('Lea');
  // The round is opened through the id in the answer, not through the id of the chat it was
  // started from.
  const round = await ask<Chat>(`/api/chats/${chat.id}/round`, { agentId: lea.id });
  await page.goto(`${url}/#/chats/${round.id}`);
  await page.getByText('Agent dazuholen').waitFor();
  await inFolder.waitFor();
  // The narrow screen gets a shorter sentence. The size stays in force, so the project page and
  // its dialog below are checked at phone width too.
  await page.setViewportSize(SIZES.phone);
  await page.getByText('Dateien lesen alle im Team').waitFor();
  await page.goto(`${url}/#/projects/${project.id}`);
  // The first message is sent here, before the chat says so.
  await page.getByText('Dateien, die dabei im Projekt entstehen, lesen alle im Team.').waitFor();
  await page.getByRole('button', { name: 'Gedächtnis bearbeiten' }).click();
  await page.getByText('Gelöschte Notizen von Agenten stehen weiter im Verlauf des Projekts.').waitFor();
  // Limited to the dialog, so that the same sentence elsewhere on the page can't satisfy the
  // check.
  await page
    .getByRole('dialog')
    .getByText(/^Alle im Team können das lesen: .+\.$/)
    .waitFor();
});

test('the owner reads that the whole team will see a proposed agent, until it becomes private', async () => {
  await norvd.invite('Murat');
  const { chats } = await norvd.ask<AppState>('GET', '/api/state');
  const ceo = chats.find(({ type }) => type === 'norv') as Chat;
  const agent = { name: 'Lea', role: 'Bereitet die Kündigung von Murat vor', description: '' };
  const step = ownToolStep('propose_agents', { agents: [agent] });
  await norvd.say(ceo, `Hilf mir.\n---\n${step}\n#say Gern.`);
  const page = await openPage(`${norvd.url}/#/chats/${ceo.id}`);
  // Murat must be in the list, with room for others around him. The anchor at the start keeps the
  // agent's role, which also mentions him, from matching.
  await page.getByText(/^Alle im Team können das lesen: .*Murat.*\.$/).waitFor();
  // Switching is enough to change the sentence; the proposal has not been accepted at this point.
  await page.getByRole('switch', { name: /^Privat/ }).click();
  await page.getByText('Nur du kannst das lesen.').waitFor();
});

test('before a proposal makes an own folder a project, the owner reads that agents change it for all', async () => {
  const { agent, chat } = await norvd.hire('Ute');
  await norvd.invite('Kai');
  // Agents only propose folders where the daemon runs on a Mac.
  const project = { name: 'Steuer', goal: 'Belege', parentId: null, lead: null, members: [], briefing: '' };
  // The constant assertion keeps the type and the status as literals; as plain strings they would
  // no longer identify the kind of card.
  const card = {
    type: 'project-proposal',
    agentId: agent.id,
    ...project,
    kickoff: '',
    rationale: '',
  } as const;
  const proposal = { ...card, macFolder: '~/Dokumente/Steuer', status: 'open' } as const;
  // The card is written straight into the store instead of being proposed by a tool call, and
  // before the page opens, so that it is there on the first load.
  norvd.write((store) =>
    store.addMessage({ chatId: chat.id, author: 'agent', agentId: agent.id, text: '', card: proposal }),
  );
  const page = await openPage(`${norvd.url}/#/chats/${chat.id}`);
  await page.getByText('Auch für die anderen ändern und löschen Agenten Dateien in diesem Ordner.').waitFor();
});

test('a member reads what the owner sees of a login for a website, and the agent then has access to it', async () => {
  const { agent } = await norvd.hire('Rosa');
  const { phone } = await norvd.invite('Nele');
  const { url } = await startRecordingProxy(norvd.url, {
    ...FROM_OUTSIDE,
    authorization: `Bearer ${phone.token}`,
  });
  const { chats } = (await phone.api<AppState>('GET', '/api/state')).body;
  const page = await openPage(`${url}/#/chats/${chats.find(({ agentId }) => agentId === agent.id)?.id}`);
  const settings = await openSettings(page, 'Tresor & Sicherheit');
  await settings.getByRole('button', { name: 'Login hinzufügen' }).click();
  const dialog = page.getByRole('dialog', { name: 'Web-Login hinzufügen' });
  // The notice has to be there before a domain or a password has been typed.
  await dialog.getByText('Der Besitzer sieht, für welche Domain du einen Login hast').waitFor();
  await dialog.getByLabel('Domain', { exact: true }).fill('stellen.example');
  await dialog.getByLabel('Benutzername oder E-Mail').fill('nele@example.com');
  await dialog.getByLabel('Passwort', { exact: true }).fill('streng-geheim');
  await dialog.getByRole('button', { name: 'Rosa' }).click();
  await dialog.getByRole('button', { name: 'Speichern' }).click();
  // Waiting for the saved login matters, because the reload below could otherwise cut off the
  // request that stores it.
  await settings.getByText('Frei für Rosa').waitFor();

  // The owner's agents can also read folders of the owner's Mac.
  const macFolders = [{ id: 'downloads', label: 'Downloads', enabled: true, available: true }];
  // The real state is fetched and only its folders are replaced, so the login that was just saved
  // stays in the answer.
  await page.route('**/api/state', async (route) => {
    const response = await route.fetch();
    await route.fulfill({ response, json: { ...(await response.json()), macFolders } });
  });
  // The page had loaded its state before the route existed; only a new request gets the added
  // folder.
  await page.reload();
  // One line joins both sources: the login stored through the dialog and the folder put in by the
  // route.
  await page
    .getByText('Login für stellen.example, Downloads auf deinem Mac (nur lesen), Web, eigener Ordner')
    .waitFor();
});

test('each field for an OpenAI key says that the texts of old chats go there, too', async () => {
  const { chat } = await norvd.hire('Emil');
  const page = await openPage(`${norvd.url}/#/chats/${chat.id}`);
  // One constant for all three places, so they have to use the same wording.
  const told = 'Die Texte alter Chats gehen dafür an OpenAI.';
  await page.getByRole('button', { name: 'Sprachmemo aufnehmen' }).click();
  const dialog = page.getByRole('dialog', { name: 'Sprachmemos abschreiben' });
  await dialog.getByText(told).waitFor();
  await dialog.getByRole('button', { name: 'Einstellungen › Gedächtnis' }).click();
  // The sentence is looked for within each opened section, so one section can't stand in for the
  // other.
  for (const name of ['Sprachmemos', 'Modelle & Anmeldung']) {
    const settings = await openSettings(page, name);
    await settings.getByText(told).waitFor();
  }
});
