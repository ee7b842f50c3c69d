/*
 * Checks the memory page and the dialog that splits a MEMORY.md, in a real browser against a real
 * daemon. Every test starts its own daemon, prepares facts, chats or files through the HTTP API or
 * the data folder, and then drives the page. Daemon and page work at their own pace, so the tests
 * wait for a text, a response or a polled value before they go on. Results are read where they
 * matter: on screen, from the API, or from the requests that the page sends.
 */
import { writeFile } from 'node:fs/promises';
import { join } from 'node:path';
import type { Chat } from '@norv/shared/records/chat';
import type { MemoryEntry, MemoryHit } from '@norv/shared/records/memory';
import type { Message } from '@norv/shared/records/message';
import type { PairingCode } from '@norv/shared/records/pairing';
import { expect, test } from 'vitest';
import { hire, ok } from '../daemon/requests.ts';
import { FROM_OUTSIDE, WITH_COMMAND_LINE } from '../daemon/start.ts';
import { ownToolStep } from '../fakes/steps.ts';
import { scratchFolder } from '../scratch-folder.ts';
import { openPage, startWithPage } from './support/page.ts';

test('half-typed facts and corrections stay during a search and while agents note facts', async () => {
  const daemon = await startWithPage();
  const note = (text: string) => daemon.api('POST', '/api/memory/facts', { text });
  await note('Das Sommerfest ist am 12. Juni');
  const page = await openPage(`${daemon.url}/#/memory`);
  const search = page.getByRole('textbox', { name: 'Gedächtnis durchsuchen' });
  const own = page.getByRole('textbox', { name: 'Selbst etwas festhalten' });
  // Typed but not sent. This draft has to outlive the search, the correction and the reloads
  // below.
  await own.fill('Das Sommerfest zahlt die Firma');
  // The person looks first whether that is known already.
  await search.fill('Sommerfest');
  const row = page.getByText('Das Sommerfest ist am 12. Juni');
  await page.getByRole('radiogroup', { name: 'Wo gesucht wird' }).waitFor();
  await row.waitFor();
  // Only one fact has been noted so far, so the first menu belongs to it.
  await page.getByRole('button', { name: 'Aktionen' }).first().click();
  await page.getByRole('menuitem', { name: 'Stimmt nicht…' }).click();
  const field = page.getByRole('textbox', { name: 'Was stattdessen stimmt' });
  // The sentence stops halfway, so that the hits reload in the middle of a correction.
  await field.fill('Das Sommerfest ist am 19');

  // The wait is set up before the notes are sent, because a response that came earlier would be
  // missed. All five notes contain the searched word, so they concern the hits on screen.
  const reloaded = page.waitForResponse(/\/api\/memory\/search/);
  for (const index of [1, 2, 3, 4, 5]) await note(`Notiz ${index} zum Sommerfest`);
  await reloaded;
  // The rest is typed behind what is already there. Calling fill again would replace the whole
  // text and hide that the draft had been lost.
  await field.press('End');
  await field.pressSequentially('. Juni');
  await page.getByRole('button', { name: 'Korrigieren' }).click();
  await page.getByText('Das Sommerfest ist am 19. Juni').first().waitFor();
  // The daemon is asked as well, because a correction has to replace the old fact, not stand
  // beside it.
  const facts = (await daemon.api<MemoryEntry[]>('GET', '/api/memory/facts')).body.map(({ text }) => text);
  expect(facts).toContain('Das Sommerfest ist am 19. Juni');
  expect(facts).not.toContain('Das Sommerfest ist am 12. Juni');
  // Leaving the search changes the page once more, and the draft still has to be there.
  await search.fill('');
  expect(await own.inputValue()).toBe('Das Sommerfest zahlt die Firma');
  await own.press('Enter');
  await page.getByText('Gemerkt', { exact: true }).waitFor();
  await expect.poll(() => own.inputValue()).toBe('');

  // A second person has no facts and must not learn of the first one's, not even their number.
  const { code } = (await daemon.api<{ code: PairingCode }>('POST', '/api/users', { name: 'Mia' })).body;
  const { token } = await daemon.pair(code);
  const headers = { ...FROM_OUTSIDE, authorization: `Bearer ${token}` };
  const members = await openPage(`${daemon.url}/#/memory`, { extraHTTPHeaders: headers });
  await members.getByText('Noch keine Fakten').waitFor();
  // A count of zero would also hold before late answers arrive, so the page has to come to rest
  // first.
  await members.waitForLoadState('networkidle');
  expect(await members.getByText(/\d (Fakten|Dinge)/).count()).toBe(0);
});

test('a hit opens its page, and names no chat that nobody can open', async () => {
  const daemon = await startWithPage({ env: WITH_COMMAND_LINE });
  const { agent, chat } = await hire(daemon, 'Ada');
  const content = '<title>Aushang</title><h1>Zehnerkarte 38 Euro</h1>';
  // The message carries the steps of the faked answer: first a page is made with the tool, then a
  // sentence is said.
  const text = `${ownToolStep('artifact', { title: 'Aushang', content })}\n#say Der Wellenflug hat offen.`;
  await ok(daemon, 'POST', `/api/chats/${chat.id}/messages`, { text });
  const hits = (q: string) => ok<MemoryHit[]>(daemon, 'GET', `/api/memory/search?q=${q}`);
  // The agent may go only after its chat can be found, or the search below would have nothing to
  // show.
  await expect.poll(async () => (await hits('Wellenflug')).length).toBe(1);
  await ok(daemon, 'DELETE', `/api/agents/${agent.id}`);

  const page = await openPage(`${daemon.url}/#/memory`);
  const search = page.getByRole('textbox', { name: 'Gedächtnis durchsuchen' });
  await search.fill('Wellenflug');
  await page.getByText('Der Wellenflug hat offen.').waitFor();
  // Counted only after the hit is visible, since an empty list has no links either.
  expect(await page.getByRole('link', { name: 'Öffnen' }).count()).toBe(0);
  await search.fill('Zehnerkarte');
  // The page made by the agent outlives it. Playwright refuses to click when several elements
  // match, so this also demands a single link.
  await page.getByRole('link', { name: 'Öffnen' }).click();
  await page.frameLocator('iframe').getByRole('heading', { name: 'Zehnerkarte 38 Euro' }).waitFor();
});

test('a hit in a thread opens that thread', async () => {
  const daemon = await startWithPage();
  const team = [await hire(daemon, 'Ada'), await hire(daemon, 'Ben')];
  const memberIds = team.map(({ agent }) => agent.id);
  const { id } = await ok<Chat>(daemon, 'POST', '/api/groups', { title: 'Kirmes', memberIds });
  // Without a threadId the text goes to the group itself; with the id of a message it becomes an
  // answer in that message's thread.
  const say = (text: string, threadId?: string) =>
    ok<Message>(daemon, 'POST', `/api/chats/${id}/messages`, { text, threadId });
  const question = await say('Was ist neu?');
  await say('Der Wellenflug hat offen.', question.id);

  const page = await openPage(`${daemon.url}/#/memory`);
  // The page is searched just once, so the text has to be findable before.
  await expect
    .poll(() => ok<MemoryHit[]>(daemon, 'GET', '/api/memory/search?q=Wellenflug'))
    .not.toHaveLength(0);
  await page.getByRole('textbox', { name: 'Gedächtnis durchsuchen' }).fill('Wellenflug');
  await page.getByRole('link', { name: 'Öffnen' }).first().click();
  const thread = page.getByRole('region', { name: 'Thread' });
  await thread.getByText('Der Wellenflug hat offen.', { exact: true }).waitFor();
});

test('the dialog for splitting the former memory sends nothing until the entries have loaded', async () => {
  const dataDir = scratchFolder('norv-split-');
  // The file has to be there before the daemon starts with this folder. Its two lines become the
  // two entries of the dialog.
  await writeFile(join(dataDir, 'MEMORY.md'), '- Wir duzen uns\n- Mein Arzt heißt Weber\n');
  const daemon = await startWithPage({ dataDir });
  // The page stays blank until the listener and the route are in place; otherwise the first
  // requests of the app would slip past both.
  const page = await openPage('about:blank');
  const sent: unknown[] = [];
  page.on('request', (request) => {
    // The entries are loaded from the same address, so only the method tells sending from loading.
    if (request.method() === 'POST' && request.url().endsWith('/memory/split'))
      sent.push(request.postDataJSON());
  });
  const refuse = /\/api\/memory\/split$/;
  await page.route(refuse, (route) => route.fulfill({ status: 503, json: { error: 'Gerade nicht' } }));
  await page.goto(`${daemon.url}/#/chats`);

  const dialog = page.getByRole('dialog', { name: 'Gedächtnis aufteilen' });
  await dialog.getByText('Gerade nicht').waitFor();
  // From here on the daemon itself answers, so the second try succeeds.
  await page.unroute(refuse);
  await dialog.getByRole('button', { name: 'Noch einmal' }).click();
  // Only one entry is changed. The other keeps its preset, only for me, which gives the count of
  // one and one.
  await dialog
    .getByRole('radiogroup', { name: 'Für wen: Wir duzen uns' })
    .getByRole('radio', { name: 'Für alle' })
    .click();
  await dialog.getByText('1 für alle · 1 nur für mich').waitFor();
  // Neither the failed loading, nor the second try, nor the choice may have sent anything.
  expect(sent).toEqual([]);
  await dialog.getByRole('button', { name: 'Übernehmen' }).click();
  await page.getByText('Gedächtnis aufgeteilt: 1 für alle, 1 nur für dich').waitFor();
  await dialog.waitFor({ state: 'detached' });
  // Exactly one request, and it names only the shared entry, by an id that begins with "line:".
  expect(sent).toEqual([{ shared: [expect.stringMatching(/^line:/)] }]);
});
