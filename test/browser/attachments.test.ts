/*
 * Sends files and voice memos from a real browser to a daemon and checks what the chat shows
 * afterwards. Each test opens its own daemon, agent and chat through `openNewChat`, so no state is
 * shared between them. Pictures are screenshots of the open page, which gives real PNG data of a
 * known width. Reloading the page separates what the daemon has stored from what the browser still
 * held in memory. Only the last test turns speech into text, with a local service in place of the
 * real one.
 */
import type { Chat } from '@norv/shared/records/chat';
import type { Page } from 'playwright-core';
import { expect, test } from 'vitest';
import { WITH_COMMAND_LINE } from '../daemon/start.ts';
import { startSpeech } from '../fakes/services/speech.ts';
import { openPage, startWithPage } from './support/page.ts';

/** Opens a new agent's chat on a real daemon, which stores and sends files. */
async function openNewChat(env: Record<string, string> = {}): Promise<Page> {
  const daemon = await startWithPage({ env });
  const { body } = await daemon.api<{ chat: Chat }>('POST', '/api/agents', { name: 'Ada', role: 'Rechnet' });
  const page = await openPage(`${daemon.url}/#/chats/${body.chat.id}`);
  await page.locator('textarea').waitFor();
  return page;
}

test('a picture and a PDF go out with a question, and stay in the chat', async () => {
  const page = await openNewChat();
  await page.locator('input[type=file]').setInputFiles([
    { name: 'bild.png', mimeType: 'image/png', buffer: await page.screenshot() },
    { name: 'bericht.pdf', mimeType: 'application/pdf', buffer: Buffer.from('%PDF-1.4') },
  ]);
  await page.locator('textarea').fill('Was ist das?');
  await page.getByRole('button', { name: 'Senden' }).click();
  await page.getByText('Verstanden: „Was ist das?“. (Antwort zur Probe)', { exact: true }).waitFor();

  await page.reload();
  await page.getByText('bericht.pdf').waitFor();
  const picture = page.locator('img[src^="/api/attachments/"]');
  // `naturalWidth` is 0 until the picture has been loaded and decoded. Reaching the screenshot's
  // 1440 px after the reload shows that the daemon returned the picture intact and in full width.
  const width = () => picture.evaluate((image) => (image as HTMLImageElement).naturalWidth);
  await expect.poll(width).toBe(1440);
});

test('the pictures of a chat leave connections to the daemon free while they load', async () => {
  const page = await openNewChat();
  const picture = { mimeType: 'image/png', buffer: await page.screenshot() };
  const names = Array.from({ length: 8 }, (_, index) => `${index}.png`);
  await page.locator('input[type=file]').setInputFiles(names.map((name) => ({ name, ...picture })));
  await page.getByRole('button', { name: 'Senden' }).click();
  await page.getByText('(Antwort zur Probe)').waitFor();

  // Counts the picture requests that are in flight together. Each is held for 200 ms so that
  // parallel ones overlap; without the delay they could finish one by one and hide a burst. The
  // route has to be in place before the reload that triggers them.
  let loading = 0;
  let most = 0;
  await page.route(/\/api\/attachments\//, async (route) => {
    most = Math.max(most, ++loading);
    await new Promise((resolve) => setTimeout(resolve, 200));
    loading -= 1;
    await route.continue();
  });
  await page.reload();
  const loaded = () =>
    page
      .locator('img[src^="/api/attachments/"]')
      .evaluateAll((images) => images.filter((image) => (image as HTMLImageElement).naturalWidth > 0).length);
  await expect.poll(loaded).toBe(8);
  // Browsers keep six connections to a server.
  expect(most).toBeLessThan(6);
});

test('a folder that is dropped into a chat says at once that it cannot be sent', async () => {
  const page = await openNewChat();
  const box = await page.locator('textarea').boundingBox();
  // A script in the page can't create a drop with a real folder from the disk, so the events are
  // sent through the browser's debugging protocol. They follow the order of a real drag, and the
  // path is the folder of this test.
  const devtools = await page.context().newCDPSession(page);
  for (const type of ['dragEnter', 'dragOver', 'drop'] as const) {
    const data = { items: [], files: [import.meta.dirname], dragOperationsMask: 1 };
    await devtools.send('Input.dispatchDragEvent', { type, x: box?.x ?? 0, y: box?.y ?? 0, data });
  }
  await page.getByText('Nicht lesbar.').waitFor();
});

test('a voice memo plays, and says why nobody wrote it down', async () => {
  const page = await openNewChat();
  await page.getByRole('button', { name: 'Sprachmemo' }).click();
  await page.getByRole('button', { name: 'Ohne Abschrift aufnehmen' }).click();
  // Waits until a second has been recorded, so that the memo has sound to play later.
  await page.getByText('0:01').waitFor();
  await page.getByRole('button', { name: 'Sprachmemo senden' }).click();
  await page.getByText('Ohne Abschrift — kein OpenAI-Key hinterlegt.').waitFor();
  await page.getByText(/^Verstanden: „sprachmemo-[\d-]+\.webm“\. \(Antwort zur Probe\)$/).waitFor();
  await page.getByRole('button', { name: 'Abspielen' }).click();
  // `played` lists the time ranges that have been played. It is empty at first and has one entry
  // once playback has begun, even if the memo is already over when the poll looks.
  const played = () => page.locator('audio').evaluate((audio) => (audio as HTMLAudioElement).played.length);
  await expect.poll(played).toBe(1);
});

test('the first voice memo asks for a key, and then the agent reads what was said', async () => {
  const speech = await startSpeech();
  // The stand-in takes its steps from the lines after `---`.
  speech.transcripts = ['Ruf bitte Weber an\n---\n#say Ich rufe Weber an.'];
  const page = await openNewChat({ ...WITH_COMMAND_LINE, NORV_OPENAI_URL: speech.url });
  await page.getByRole('button', { name: 'Sprachmemo' }).click();
  // This key is refused in the dialog, which stays open for another try. The first request to the
  // speech service must then carry the second key, which shows that the refused one was not used
  // for it.
  await page.getByLabel('OpenAI-Key').fill('sk-zu-kurz');
  await page.getByRole('button', { name: 'Hinterlegen' }).click();
  await page.getByText('Das sieht nicht nach einem OpenAI-API-Key aus').waitFor();
  const key = `sk-${'test'.repeat(6)}`;
  await page.getByLabel('OpenAI-Key').fill(key);
  await page.getByRole('button', { name: 'Hinterlegen' }).click();

  // No second click on the microphone: storing the key goes straight on to recording.
  await page.getByText('0:01').waitFor();
  await page.getByRole('button', { name: 'Sprachmemo senden' }).click();
  await page.getByText('Ruf bitte Weber an').waitFor();
  await page.getByText('Ich rufe Weber an.', { exact: true }).waitFor();
  expect(speech.requests[0]?.headers.authorization).toBe(`Bearer ${key}`);
  expect(speech.recordings).toMatchObject([{ name: expect.stringMatching(/\.webm$/), type: 'audio/webm' }]);
  speech.close();
});
