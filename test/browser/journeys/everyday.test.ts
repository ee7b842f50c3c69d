/*
 * Walks through the ordinary features in one long session: files, a voice memo, reactions, a
 * round, the inbox, deleting a chat and keeping conversations. Every step drives the same
 * `TestPerson`, whose `press` and `write` stand in for direct clicks so that one script serves
 * different input devices. The steps build on each other and can't be reordered freely. `reaction`
 * counts the messages that the two steps before it left in Paula's chat, and `deleteChat` later
 * waits for the first of them to vanish.
 */
import { buffer } from 'node:stream/consumers';
import type { Locator } from 'playwright-core';
import { expect } from 'vitest';
import { hasFocus } from '../support/page.ts';
import { type Journey, journey } from './journey.ts';
import { aPdf, attach, goToChat, LONG_NAME, openSettings, search, sidebar } from './steps.ts';
import type { TestPerson } from './test-person.ts';

journey('a day with the agents', 'tablet-light-keyboard', async (journey) => {
  const daemon = await journey.start();
  await daemon.api('POST', '/api/agents', { name: 'Paula', role: 'Buchhaltung' });
  await daemon.api('POST', '/api/agents', { name: LONG_NAME, role: 'Recherche' });
  const person = await journey.open();
  await person.page.getByRole('heading', { level: 1 }).waitFor();

  await goToChat(person, 'Paula');
  // On a touch screen the text field has no focus at first, because the keyboard would cover the chat.
  await expect
    .poll(() => hasFocus(person.page.locator('textarea')))
    .toBe(journey.setup.inputDevice !== 'touch');
  await pictureAndPdf(person);
  await voiceMemo(person);
  await reaction(person);
  await aRound(person);
  await inbox(journey, person);
  await deleteChat(person);
  await keepConversations(person);
});

async function pictureAndPdf(person: TestPerson): Promise<void> {
  const { page } = person;
  const pdf = aPdf('Jahresabschluss für das Finanzamt, endgültige Fassung.pdf');
  // A screenshot of the page serves as the picture, so its expected width is known without a
  // fixture.
  await attach(person, [
    { name: 'Kassenbon.png', mimeType: 'image/png', buffer: await page.screenshot() },
    pdf,
  ]);
  await person.check('files in the composer');
  await person.sendMessage('Was ist das?');
  await page.getByText('Verstanden: „Was ist das?“. (Antwort zur Probe)').waitFor();

  const small = button(person, 'Kassenbon.png groß anzeigen');
  await person.press(small);
  const large = page.getByRole('dialog').getByRole('img', { name: 'Kassenbon.png' });
  // `naturalWidth` is 0 until the image has loaded, hence the poll. Matching the viewport's width
  // shows that the dialog has the picture in full size and not a reduced preview.
  await expect
    .poll(() => large.evaluate((image: HTMLImageElement) => image.naturalWidth))
    .toBe(page.viewportSize()?.width);
  await person.check('picture');
  await person.press(page.getByRole('dialog').getByRole('button', { name: 'Schließen' }));
  // Closing the dialog must give the focus back to the button that opened it.
  await expect.poll(() => hasFocus(small)).toBe(true);

  // The wait for the download starts before the press, because an event that fires earlier would
  // be missed.
  const [download] = await Promise.all([
    page.waitForEvent('download'),
    person.press(page.getByRole('link', { name: 'Herunterladen' })),
  ]);
  expect(await buffer(await download.createReadStream())).toEqual(pdf.buffer);
}

async function voiceMemo(person: TestPerson): Promise<void> {
  const { page } = person;
  await person.press(button(person, 'Sprachmemo aufnehmen'));
  await person.check('question for a key');
  await person.press(button(person, 'Ohne Abschrift aufnehmen'));
  // Matches from 0:01 on but not 0:00, so at least a second has been recorded before the memo is
  // sent.
  await page.getByText(/^0:(?!00)\d\d$/).waitFor();
  await person.check('recording');
  await person.press(button(person, 'Sprachmemo senden'));
  await page.getByText('Ohne Abschrift — kein OpenAI-Key hinterlegt.').waitFor();
  await page.getByText(/^Verstanden: „sprachmemo-.*\(Antwort zur Probe\)$/).waitFor();
  await person.press(button(person, 'Abspielen'));
  // `played` holds the time ranges that were really played. It is empty until playback starts, so
  // a length of 1 proves more than a pressed button.
  const played = () => page.locator('audio').evaluate((audio: HTMLAudioElement) => audio.played.length);
  await expect.poll(played).toBe(1);
}

async function reaction(person: TestPerson): Promise<void> {
  const { page, setup } = person;
  const picker = button(person, 'Reaktion hinzufügen');
  // There are four messages. The last one shows its buttons once it is complete.
  await picker.nth(3).waitFor();
  const underQuestion = picker.nth(1);
  await person.press(underQuestion);
  await person.press(button(person, 'Mit 👍 reagieren'));
  const given = button(person, '👍 1 — Du');
  await given.waitFor();
  await page.getByText('Agenten lesen keine Reaktionen.').waitFor();
  if (setup.inputDevice === 'keyboard') await expect.poll(() => hasFocus(underQuestion)).toBe(true);

  // The reload shows that the reaction was stored and not just drawn on the page.
  await page.reload();
  await given.waitFor();
  await person.check('all of it after a reload');
  // Pressing one's own reaction takes it back.
  await person.press(given);
  await given.waitFor({ state: 'detached' });
}

async function aRound(person: TestPerson): Promise<void> {
  const { page } = person;
  await person.press((await search(person, 'neue runde')).getByRole('option', { name: 'Neue Runde' }));
  const dialog = page.getByRole('dialog', { name: 'Neue Runde' });
  // The two members and the start button are all buttons in the dialog, so one loop presses them
  // in order.
  for (const name of ['Paula', LONG_NAME, 'Runde starten'])
    await person.press(dialog.getByRole('button', { name }));
  await dialog.waitFor({ state: 'detached' });
  await person.sendMessage('Was sagt die @Paula dazu?');
  await page.getByText('Verstanden (Paula, zur Probe)').waitFor();
  await person.check('a round');
}

async function inbox(journey: Journey, person: TestPerson): Promise<void> {
  const { page } = person;
  // The inbox is switched on here first; the search below relies on its entry "Braucht dich".
  const settings = await openSettings(person, 'Allgemein');
  await person.press(settings.getByRole('switch', { name: 'Aufträge und Braucht dich anzeigen' }));
  // Waits for the switch to show its new state before Escape closes the settings.
  await settings.getByRole('switch', { name: 'Aufträge und Braucht dich anzeigen', checked: true }).waitFor();
  await person.check('settings');
  await page.keyboard.press('Escape');
  await goToChat(person, LONG_NAME);
  await person.sendMessage('Nimm bitte Opus');
  await page.getByText('du musst nur noch bestätigen.').waitFor();

  await person.press((await search(person, 'braucht')).getByRole('option', { name: 'Braucht dich' }));
  await page.getByText(`Chat mit ${LONG_NAME}`).waitFor();
  await person.check('inbox');
  await person.press(button(person, 'Übernehmen'));
  await page.getByText('Alles erledigt.', { exact: true }).waitFor();
  // The page only says that everything is done. The daemon's state proves that the accepted change
  // reached the agent.
  expect((await journey.daemon.api('GET', '/api/state')).body).toMatchObject({
    agents: expect.arrayContaining([expect.objectContaining({ name: LONG_NAME, model: 'opus' })]),
  });
}

async function deleteChat(person: TestPerson): Promise<void> {
  const { page } = person;
  await goToChat(person, 'Paula');
  await choose(person, 'Chat-Menü', 'Chat löschen…');
  await person.check('asking before deleting');
  await person.press(button(person, 'Löschen'));
  // Exact, because the answer quotes the same words inside a longer text. The heading checked next
  // shows that only the chat was deleted and Paula is still there.
  await page.getByText('Was ist das?', { exact: true }).waitFor({ state: 'detached' });
  await page.getByRole('heading', { name: 'Paula', level: 1 }).waitFor();
}

/** Only conversations with the CEO have names, pins and an archive. */
async function keepConversations(person: TestPerson): Promise<void> {
  const { page } = person;
  await person.press(
    (await search(person, 'neues gespräch')).getByRole('option', { name: 'Neues Gespräch' }),
  );
  await page.getByRole('heading', { name: 'Neues Gespräch', level: 1 }).waitFor();
  await person.sendMessage('Wie planen wir das Quartal?');
  // The first message gives the conversation its name, shortened here from "Wie planen wir das
  // Quartal?" to "Wie planen wir".
  await page.getByRole('heading', { name: 'Wie planen wir', exact: true }).waitFor();
  await page.getByText('Verstanden: „Wie planen wir das Quartal?“').waitFor();
  expect(await page.getByText('Neu', { exact: true }).count()).toBe(0);

  const menu = 'Gespräch: umbenennen, anheften, archivieren, löschen';
  await choose(person, menu, 'Umbenennen');
  await person.write(page.getByRole('textbox', { name: 'Name des Gesprächs' }), 'Quartalsplan');
  await person.check('renaming');
  await person.press(button(person, 'Speichern'));
  await page.getByRole('heading', { name: 'Quartalsplan' }).waitFor();
  await choose(person, menu, 'Anheften');
  await choose(person, menu, 'Archivieren');
  await page.getByText('Archiviert · CEO').waitFor();
  await person.check('archived');

  // The link to the archive stays, also when the only conversation was archived.
  await page.reload();
  await person.press((await sidebar(person)).getByRole('link', { name: 'Alle Gespräche' }));
  await person.press(page.getByRole('radio', { name: 'Archiv 1' }));
  // The link's name includes the pin, so this also checks that archiving and the reload kept it.
  await page.getByRole('main').getByRole('link', { name: 'Quartalsplan angeheftet' }).waitFor();
  await person.check('archive');
  await choose(person, 'Gespräch „Quartalsplan“: Menü', 'Löschen…');
  await person.press(button(person, 'Löschen'));
  await page.getByText('Nichts im Archiv').waitFor();
}

async function choose(person: TestPerson, menu: string, entry: string): Promise<void> {
  await person.press(button(person, menu));
  await person.press(person.page.getByRole('menuitem', { name: entry }));
  // Waits until the menu is gone, so that the next press or the next `choose` doesn't meet the old
  // one.
  await person.page.getByRole('menu').waitFor({ state: 'detached' });
}

/**
 * Without `exact`, Playwright matches parts of a name and ignores case, so a short name such as
 * "Löschen" could hit several buttons and fail the press.
 */
function button({ page }: TestPerson, name: string): Locator {
  return page.getByRole('button', { name, exact: true });
}
