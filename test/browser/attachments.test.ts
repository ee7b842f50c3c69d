import type { Chat } from '@norv/shared/records/chat';
import type { Page } from 'playwright-core';
import { expect, test } from 'vitest';
import { openPage, startWithPage } from './page.ts';

/** A new agent's chat, on a daemon that really keeps and sends files. */
async function openNewChat(): Promise<Page> {
  const daemon = await startWithPage();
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
  await page.locator('textarea').press('Enter');
  await page.getByText('Verstanden: „Was ist das?“. (Mock-Antwort)', { exact: true }).waitFor();

  await page.reload();
  await page.getByText('bericht.pdf').waitFor();
  const picture = page.locator('img[src^="/api/attachments/"]');
  const width = () => picture.evaluate((image) => (image as HTMLImageElement).naturalWidth);
  await expect.poll(width).toBe(1440);
});

test('a voice memo plays, and says why nobody wrote it down', async () => {
  const page = await openNewChat();
  await page.getByRole('button', { name: 'Sprachnachricht' }).click();
  await page.getByText('0:01').waitFor();
  await page.getByRole('button', { name: 'Sprachmemo senden' }).click();
  await page.getByText('Abschrift fehlgeschlagen: Abschriften gibt es in diesem norvd noch nicht').waitFor();
  await page.getByText(/^Verstanden: „sprachmemo-[\d-]+\.webm“\. \(Mock-Antwort\)$/).waitFor();
  await page.getByRole('button', { name: 'Abspielen' }).click();
  const played = () => page.locator('audio').evaluate((audio) => (audio as HTMLAudioElement).played.length);
  await expect.poll(played).toBe(1);
});
