/*
 * Drives the attachment API of a running daemon over HTTP and compares the answers with what lies
 * on disk. The helpers create an agent with its chat, upload a file into that chat and fetch it
 * again by its id. The tests cover names and folders that could lead a file astray, two messages
 * that claim the same file, and the clearing of unsent files at a start. The last test also
 * changes the database directly, which it does only while no daemon runs on that data folder.
 */
import { mkdirSync, readdirSync, symlinkSync } from 'node:fs';
import { join } from 'node:path';
import type { Chat } from '@norv/shared/records/chat';
import type { Attachment, Message } from '@norv/shared/records/message';
import Database from 'better-sqlite3';
import { expect, test } from 'vitest';
import { startDaemon, type TestDaemon } from './start.ts';

async function newChat(daemon: TestDaemon): Promise<Chat> {
  const { body } = await daemon.api<{ chat: Chat }>('POST', '/api/agents', { name: 'Ada', role: 'Rechnet' });
  return body.chat;
}

/**
 * The name travels percent-encoded because a header value can't hold characters such as 文. The
 * status is checked here, so a failed upload ends the test at its cause.
 */
async function upload(daemon: TestDaemon, { id }: Chat, name: string, data: string): Promise<Attachment> {
  const response = await fetch(`${daemon.url}/api/chats/${id}/attachments`, {
    method: 'POST',
    headers: { 'x-filename': encodeURIComponent(name) },
    body: Buffer.from(data),
  });
  expect(response.status).toBe(200);
  return (await response.json()) as Attachment;
}

const download = async (daemon: TestDaemon, { id }: Attachment) =>
  (await fetch(`${daemon.url}/api/attachments/${id}`)).text();

test('a file comes back as it went in, whatever its name and whatever the agent did to its folder', async () => {
  const daemon = await startDaemon();
  const chat = await newChat(daemon);
  const work = join(daemon.dataDir, 'work', chat.agentId ?? '');
  const elsewhere = join(daemon.dataDir, 'anderswo');
  mkdirSync(elsewhere);
  mkdirSync(work, { recursive: true });
  // The folder for attachments is now a link that leads out of the agent's work folder. The last
  // check of this test reads the link's target, which must stay empty although all three uploads
  // succeed.
  symlinkSync(elsewhere, join(work, 'attachments'));
  const names = [];
  for (const name of ['../../etc/passwd', ' ..', `${'文'.repeat(100)}.jpeg`]) {
    const file = await upload(daemon, chat, name, `Inhalt von ${name}`);
    expect(await download(daemon, file)).toBe(`Inhalt von ${name}`);
    names.push(file.name);
  }
  // The first name keeps only its last path segment, and the second leaves nothing usable, so a
  // default takes its place. The third shrinks from 305 bytes in UTF-8 to 200: 65 characters of
  // three bytes each, and five bytes for the extension, which survives.
  expect(names).toEqual(['passwd', 'datei', `${'文'.repeat(65)}.jpeg`]);
  expect(readdirSync(elsewhere)).toEqual([]);
});

test('of two messages that take the same file along at once, one is sent', async () => {
  const daemon = await startDaemon();
  const chat = await newChat(daemon);
  const { id } = await upload(daemon, chat, 'plan.txt', 'Plan');
  const messages = `/api/chats/${chat.id}/messages`;
  const send = (text: string) => daemon.api('POST', messages, { text, attachments: [id] });
  const answers = await Promise.all([send('Eins'), send('Zwei')]);
  // Either request may win, so the statuses are sorted before the comparison.
  expect(answers.map(({ status }) => status).sort()).toEqual([200, 409]);
  expect(answers.find(({ status }) => status === 409)?.body).toEqual({
    error: '„plan.txt“ wurde schon verschickt',
  });
  const { body } = await daemon.api<Message[]>('GET', messages);
  // The filter drops the agent's own answers. The expected array has one element, so a second
  // message from the person would fail the test even if it had no attachment.
  expect(body.filter(({ author }) => author === 'human')).toMatchObject([{ attachments: [{ id }] }]);
});

test('what was never sent is gone after a restart a month later', async () => {
  const first = await startDaemon();
  const chat = await newChat(first);
  const [draft, sent, removed] = [
    await upload(first, chat, 'entwurf.txt', 'a'),
    await upload(first, chat, 'gesendet.txt', 'b'),
    await upload(first, chat, 'verworfen.txt', 'c'),
  ];
  await first.api('POST', `/api/chats/${chat.id}/messages`, { text: '', attachments: [sent.id] });
  await first.api('DELETE', `/api/attachments/${removed.id}`);
  const folder = join(first.dataDir, 'work', chat.agentId ?? '', 'attachments');
  expect(readdirSync(folder).sort()).toEqual([draft.id, sent.id].sort());
  // The daemon has to be gone before the test writes to its database and starts another one on the
  // same folder.
  await first.kill();
  const db = new Database(join(first.dataDir, 'norv.db'));
  const created = new Date(Date.now() - 31 * 86_400_000).toISOString();
  // Every row gets the same age of 31 days. What separates the draft from the sent file afterwards
  // is therefore only that one of them belongs to a message.
  db.prepare('UPDATE attachments SET created = ?').run(created);
  db.close();

  const second = await startDaemon({ dataDir: first.dataDir });
  // The count is 1 because the third file was already deleted through the API before the restart.
  expect(second.log()).toContain('[norvd] 1 nicht verschickten Anhang aufgeräumt');
  expect(readdirSync(folder)).toEqual([sent.id]);
  expect((await second.api('GET', `/api/attachments/${draft.id}/meta`)).status).toBe(404);
  expect(await download(second, sent)).toBe('b');
});
