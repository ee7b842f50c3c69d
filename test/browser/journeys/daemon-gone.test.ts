/*
 * Kills the daemon in the middle of an answer and checks that the open page recovers without a
 * reload and without losing or doubling a message. Three texts are followed through the outage: an
 * answer half streamed, a message queued behind it, and a message sent while no daemon runs. The
 * kill may come only after the first two are in the database, since the daemon gets no chance to
 * save them later.
 */
import { join } from 'node:path';
import type { Chat } from '@norv/shared/records/chat';
import Database from 'better-sqlite3';
import { expect } from 'vitest';
import { WITH_COMMAND_LINE } from '../../daemon/start.ts';
import { journey } from './journey.ts';
import { PAUSE_STEP, pausedAnswer, SESSION_MISSING } from './paused-answer.ts';

const FIRST = 'Von vierzehn Rechnungen sind zwei noch offen.';
const QUEUED = 'Und was ist mit dem November?';
const UNSENT = 'Bist du noch da?';

journey('the daemon goes and comes back', 'tablet-dark-mouse', async (journey) => {
  const daemon = await journey.start({ env: WITH_COMMAND_LINE });
  const paula = { name: 'Paula', role: 'Führt die Bücher' };
  const { chat } = (await daemon.api<{ chat: Chat }>('POST', '/api/agents', paula)).body;
  const person = await journey.open(`/#/chats/${chat.id}`);
  const { page } = person;
  const list = page.getByRole('region', { name: 'Nachrichten' });
  const field = page.locator('main textarea');
  const banner = page.getByText('Verbindung zu norvd unterbrochen — verbinde neu…');
  const halfAnswer = list.getByText(FIRST, { exact: true });
  // Counting starts after the first load, so the zero expected at the end means that the page was
  // never loaded again.
  let loads = 0;
  page.on('domcontentloaded', () => loads++);

  const { request, release } = pausedAnswer(daemon, FIRST, 'Das liest niemand mehr.');
  await person.sendMessage(request);
  await halfAnswer.waitFor();
  await person.sendMessage(QUEUED);
  // The daemon also stores a streamed text when no further word arrives.
  await expect.poll(() => storedTexts(daemon.dataDir)).toEqual(expect.arrayContaining([FIRST, QUEUED]));

  await journey.stop('SIGKILL');
  // Released only after the kill, so the second part can't complete the answer in the daemon.
  release();
  await banner.waitFor();
  await person.sendMessage(UNSENT);
  const waits = page.getByText('Deine Nachricht geht raus, sobald die Verbindung wieder steht.');
  await waits.waitFor();
  expect(await field.inputValue()).toBe('');
  await person.check('gone', [PAUSE_STEP]);

  // `Journey` compares page lines with the expected patterns as they arrive, so the pattern is
  // added before the restart can cause any.
  journey.expectFailure(SESSION_MISSING);
  await journey.startAgain();
  // `startAgain` adds a new daemon, so this goes through `journey.daemon`. The changed role shows
  // that the page fetches fresh data after reconnecting.
  await journey.daemon.api('PATCH', `/api/agents/${chat.agentId}`, { role: 'Führt die Kasse' });
  await banner.waitFor({ state: 'detached' });
  await page.getByText('schläft · Führt die Kasse').waitFor();
  await list.getByText('abgebrochen, weil norvd neu gestartet wurde.').waitFor();
  // The message that was waiting when the daemon was killed is answered now, without the half-answered one.
  // The next answer may quote it.
  const late = list
    .getByRole('article')
    .filter({ hasText: `Du schreibst „${QUEUED}“` })
    .first();
  await late.waitFor();
  expect(await late.getByText('Erzähl mir davon').count()).toBe(0);
  expect(await halfAnswer.count()).toBe(1);
  // The exact match finds the message itself but not the answer that quotes it. One hit means it
  // wasn't stored or shown twice.
  expect(await list.getByText(QUEUED, { exact: true }).count()).toBe(1);
  await waits.waitFor({ state: 'detached' });
  await person.check('back', [PAUSE_STEP]);

  await list
    .getByRole('article')
    .filter({ hasText: `Du schreibst „${UNSENT}“` })
    .waitFor();
  await page.getByText('schläft · Führt die Kasse').waitFor();
  expect(await list.getByText(UNSENT, { exact: true }).count()).toBe(1);
  expect(await page.getByText('Keine Antwort von norvd').count()).toBe(0);
  await person.check('going on', [PAUSE_STEP]);
  expect(loads).toBe(0);
});

/** Reads the messages from the database, because the daemon would answer from its memory. */
function storedTexts(dataDir: string): unknown[] {
  const db = new Database(join(dataDir, 'norv.db'), { readonly: true });
  try {
    // `pluck` returns the bare column value instead of row objects, which gives the flat list that
    // `arrayContaining` needs.
    return db.prepare('SELECT text FROM messages').pluck().all();
  } finally {
    db.close();
  }
}
