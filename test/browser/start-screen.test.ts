/*
 * Drives the start screen in a real browser against a daemon that the tests here share. The screen
 * asks for a new CEO conversation before anything is sent, and the recorded requests tell a test
 * which chat that is. Most of the cases then let something disturb the writer: a late answer, or
 * another window that uses the conversation first, played by calling the API directly. Text,
 * files, recordings and photos have to survive this and end in the right chat. The last cases
 * archive the CEO, so that the page must explain itself or fall back to the main chat.
 */
import { basename } from 'node:path';
import type { Chat } from '@norv/shared/records/chat';
import type { AppState } from '@norv/shared/records/state';
import { CEO_ID } from '@norv/shared/team/people';
import type { Page, Request } from 'playwright-core';
import { expect, test } from 'vitest';
import { holdAnswer, holdRequest, recordRequests } from './support/held-requests.ts';
import { blankPage, type PageOptions, SIZES } from './support/page.ts';
import { shareDaemon } from './support/shared-daemon.ts';

/**
 * The end anchor limits the match to the collection itself, so requests to a path below it aren't
 * counted as new conversations.
 */
const NEW_CHAT = /\/api\/ceo\/chats$/;
const norvd = shareDaemon();

/** Opens the start screen. `asked` holds its requests for a new conversation. */
async function openStart(options: PageOptions = {}): Promise<{ page: Page; asked: Request[] }> {
  const page = await blankPage(options);
  // Recording has to begin before the page loads, because the page can ask for a conversation
  // without any typing. Tests that call `newConversation` right after opening rely on that.
  const asked = recordRequests(page, NEW_CHAT);
  await page.goto(norvd.url);
  return { page, asked };
}

/**
 * Takes the latest request, not the first. After one request it gives the id of the original
 * conversation, after two that of its replacement.
 */
async function newConversation(asked: Request[]): Promise<string> {
  await expect.poll(() => asked.length).toBeGreaterThan(0);
  const response = await asked.at(-1)?.response();
  const chat: Chat = await response?.json();
  return chat.id;
}

const place = (page: Page) => new URL(page.url()).hash;
const messages = (page: Page) => page.getByRole('region', { name: 'Nachrichten' });

test('the first sentence ends in the chat it was written to, also when its event comes long before the answer', async () => {
  // The reply is prepared before the sentence is sent; 'Gern.' is the text awaited in the chat
  // below.
  norvd.answer('Hilf mir mit der Messe', '#say Gern.');
  const { page, asked } = await openStart();
  const field = page.locator('textarea');
  await field.fill('Hilf mir mit der Messe');
  const fresh = await newConversation(asked);
  // The hold must be in place before Enter, or the answer could get through first.
  const answer = await holdAnswer(page, /\/messages$/);
  await field.press('Enter');
  await answer.arrived;
  // The event alone opens the chat.
  const sentence = messages(page).getByText('Hilf mir mit der Messe', { exact: true });
  await sentence.waitFor();
  expect(place(page)).toBe(`#/chats/${fresh}`);
  await messages(page).getByText('Gern.', { exact: true }).waitFor();

  answer.release();
  // The new name shows that the page has also handled what came before it.
  await norvd.ask('PUT', '/api/owner', { name: 'Mia' });
  await page.getByText(/^Mia/).first().waitFor();
  // The sentence reached the page twice, by its event and by the answer, but may stand there only
  // once.
  expect(await sentence.count()).toBe(1);
  // Using one's own conversation must not make the page ask for another one.
  expect(asked).toHaveLength(1);
});

test('when another window uses the new conversation first, the text typed here moves to another new one', async () => {
  const { page, asked } = await openStart();
  const field = page.locator('textarea');
  await field.fill('Halb fertig');
  const taken = await newConversation(asked);
  await norvd.ask('POST', `/api/chats/${taken}/messages`, { text: 'Aus einem anderen Fenster' });
  // The first request is for the conversation now taken, the second for its replacement.
  await expect.poll(() => asked.length).toBe(2);
  // Once the other window's sentence is visible, the page has handled the event, so the checks
  // below don't just see the state before it.
  await page.getByRole('main').getByText('Aus einem anderen Fenster').first().waitFor();
  await expect.poll(() => field.inputValue()).toBe('Halb fertig');
  await field.press('Enter');
  await messages(page).getByText('Halb fertig', { exact: true }).waitFor();
  // Two requests are recorded by now, so this gives the second id. The next line rules out that
  // both requests led to the same chat.
  expect(place(page)).toBe(`#/chats/${await newConversation(asked)}`);
  expect(place(page)).not.toBe(`#/chats/${taken}`);
});

test('files that wait in the new conversation go out with their text, although another window uses it', async () => {
  const { page, asked } = await openStart();
  const taken = await newConversation(asked);
  await page.locator('input[type=file]').setInputFiles({
    name: 'Vertrag.txt',
    mimeType: 'text/plain',
    buffer: Buffer.from('Miete'),
  });
  const files = page.getByRole('list', { name: 'Anhänge' });
  // 'Miete' is five bytes long. The wait makes sure that the file is attached before the other
  // window takes the conversation.
  await files.getByText('5 B').waitFor();
  await norvd.ask('POST', `/api/chats/${taken}/messages`, { text: 'Vom Handy' });
  const field = page.locator('textarea');
  await field.fill('Prüf den Anhang');
  await norvd.atRest();
  // Exactly one entry is expected: the file may be neither lost nor attached a second time during
  // the move.
  await expect.poll(() => files.getByText('Vertrag.txt').count(), { timeout: 3000 }).toBe(1);
  await field.press('Enter');
  await messages(page).getByText('Prüf den Anhang', { exact: true }).waitFor();
  await messages(page).getByText('Vertrag.txt').first().waitFor();
});

test.each(['the first message arrives', 'another window uses the conversation'])(
  'a voice memo on the start screen goes on when %s',
  async (event) => {
    // The title doubles as the switch: 'the first message arrives' gives true, the other title
    // false.
    const isOwn = event.startsWith('the first');
    const { page, asked } = await openStart();
    const id = await newConversation(asked);
    // In the first case this keeps the page's own message back until the recording runs. In the
    // second the page has sent nothing yet, and the direct API call isn't held.
    const message = await holdRequest(page, /\/messages$/);
    if (isOwn) {
      await page.locator('textarea').fill('Das Diktat folgt');
      await page.locator('textarea').press('Enter');
      await message.arrived;
    }
    await page.getByRole('button', { name: 'Sprachmemo aufnehmen' }).click();
    await page.getByRole('button', { name: 'Ohne Abschrift aufnehmen' }).click();
    // The pattern leaves out 0:00, so at least one second has been recorded before the
    // disturbance.
    await page.getByText(/^0:0[1-9]/).waitFor();
    message.release();
    if (!isOwn) await norvd.ask('POST', `/api/chats/${id}/messages`, { text: 'Vom Handy' });
    // The screen would change long before that.
    await page.getByText(/^0:0[3-9]/).waitFor({ timeout: 10_000 });
    await page.getByRole('button', { name: 'Sprachmemo senden' }).click();
    // In both cases the memo belongs to the original conversation, even if another window has
    // written there meanwhile.
    await expect.poll(() => place(page)).toBe(`#/chats/${id}`);
    await messages(page).getByRole('button', { name: 'Abspielen' }).waitFor();
  },
);

test.each(['the first message arrives', 'another window uses the conversation'])(
  'a photo that is being taken on the start screen is attached although %s',
  async (event) => {
    const { page, asked } = await openStart();
    const id = await newConversation(asked);
    // Playwright itself gives files only to inputs that the page still contains.
    const devtools = await page.context().newCDPSession(page);
    await devtools.send('Page.enable');
    // With interception on, the browser opens no native dialog, which nobody could operate here,
    // and reports an event instead.
    await devtools.send('Page.setInterceptFileChooserDialog', { enabled: true });
    // The listener is set before the click, so that the event can't be missed.
    const camera = new Promise<number | undefined>((resolve) => {
      devtools.on('Page.fileChooserOpened', ({ backendNodeId }) => resolve(backendNodeId));
    });
    await page.getByRole('button', { name: 'Datei anhängen' }).click();
    const backendNodeId = await camera;
    if (event.startsWith('the first')) {
      await page.locator('textarea').fill('Das Foto folgt');
      await page.locator('textarea').press('Enter');
      await expect.poll(() => place(page)).toBe(`#/chats/${id}`);
    } else {
      await norvd.ask('POST', `/api/chats/${id}/messages`, { text: 'Vom Handy' });
      // The replacement has been requested and the foreign message is shown, so the screen has
      // changed while the file chooser is still open.
      await expect.poll(() => asked.length).toBe(2);
      await page.getByRole('main').getByText('Vom Handy').first().waitFor();
    }
    // The input is addressed by its node id, not by a selector, so this also works after it has
    // left the page. The test file itself plays the photo, hence its name is expected among the
    // attachments.
    await devtools.send('DOM.setFileInputFiles', { files: [import.meta.filename], backendNodeId });
    await page
      .getByRole('list', { name: 'Anhänge' })
      .getByText(basename(import.meta.filename))
      .waitFor();
  },
);

test('a CEO who can take no conversation says why', async () => {
  // The page knows only the state from before the CEO was archived.
  const json = await norvd.ask<AppState>('GET', '/api/state');
  norvd.write((store) => store.archiveAgent(CEO_ID));
  const page = await blankPage();
  // The old state is served from the first load on, so the page still believes in an active CEO
  // and learns of the archiving only from the refusal.
  await page.route(/\/api\/state$/, (route) => route.fulfill({ json }));
  await page.goto(norvd.url);
  await page.getByRole('alert').getByText('Der CEO ist archiviert').waitFor();
});

/** Opens the start screen of an installation whose CEO is archived. */
async function openWithoutCeo(options: PageOptions = {}) {
  norvd.write((store) => store.archiveAgent(CEO_ID));
  // Clears the owner's name, which the first test sets to Mia, so that the greeting starts without
  // one.
  await norvd.ask('PUT', '/api/owner', { name: null });
  const { chats } = await norvd.ask<AppState>('GET', '/api/state');
  // The main chat is the one of type 'norv' without an agent. It is returned as a hash, in the
  // form that `place` gives.
  const main = chats.find(({ type, agentId }) => type === 'norv' && !agentId);
  return { ...(await openStart(options)), main: `#/chats/${main?.id}` };
}

test('without a CEO the reception greets and answers in the main chat', async () => {
  const { page, asked, main } = await openWithoutCeo();
  await page.getByRole('heading', { name: 'Hallo, ich bin Norvd.' }).waitFor();
  expect(await page.getByRole('main').getByText('CEO').count()).toBe(0);
  await page.getByRole('button', { name: 'Jemand, der Rechnungen vorbereitet' }).click();
  await messages(page).getByText('Jemand, der Rechnungen').first().waitFor();
  expect(place(page)).toBe(main);
  // No conversation with the CEO may be requested when there is none to hold it.
  expect(asked).toEqual([]);
});

test('on a phone without a CEO, the first agent begins with a sentence to the reception', async () => {
  const { page, asked, main } = await openWithoutCeo({ viewport: SIZES.phone });
  await page.getByRole('button', { name: 'Mehr', exact: true }).click();
  await page.getByText('Ersten Agenten anlegen').click();
  await page.waitForURL(`**/${main}`);
  const field = page.locator('textarea');
  // Polled because the focus may arrive later than the new address.
  await expect.poll(() => field.evaluate((element) => element === document.activeElement)).toBe(true);
  expect(asked).toEqual([]);
});
