/*
 * Checks the attachment service from upload to hand-over, on real files in a test engine's folders
 * and with the engine's own store. The first half covers a file's life: where it is written, what
 * is refused, how it is bound to a message, and when it is cleaned up. The second half calls
 * `inTask`, which picks files for a task, copies them into the task's folder and returns a note
 * that lists them. Its tests first build a chat history, because the choice depends on the order
 * of messages, their authors and the words of the brief. The expected notes are exact German
 * texts, so a change of wording there breaks tests here.
 */
import {
  existsSync,
  lstatSync,
  mkdirSync,
  readdirSync,
  readFileSync,
  renameSync,
  symlinkSync,
  writeFileSync,
} from 'node:fs';
import { dirname, join } from 'node:path';
import { setTimeout } from 'node:timers/promises';
import { OWNER_ID } from '@norv/shared/team/people';
import { expect, it, vi } from 'vitest';
import { statement } from '#db/statements.ts';
import { putMessage, testAgent, testProject, testRound } from '#db/store/testing.ts';
import { whenIdle } from '#engine/chats/queue.ts';
import { testEngine } from '#engine/testing.ts';
import { markCopy } from '#services/approval/handed-over.ts';
import { writeAttachment } from './index.ts';
import { copyToTask } from './task-copy.ts';
import { upload } from './testing.ts';

/**
 * Gives each test its own engine with one agent, that agent's chat and its work folder. The folder
 * is created here because several tests put links or files into it before the first upload. `read`
 * goes through `attachments.path`, so it also checks that the recorded path leads to the written
 * file.
 */
function chatting(options: Parameters<typeof testEngine>[0] = {}) {
  const { engine, clock } = testEngine(options);
  const { agent, chat } = testAgent(engine.store);
  const work = engine.config.keyWorkDir(agent.id);
  mkdirSync(work, { recursive: true });
  const { attachments, store } = engine;
  const read = (id: string) => readFileSync(attachments.path(id).path, 'utf8');
  return { engine, clock, agent, chat, work, attachments, store, read };
}

it('a file is stored in the work folder of its chat, in a separate folder', async () => {
  const { engine, agent, chat, attachments, store, work } = chatting();
  const mia = store.addUser('Mia');
  store.ensureDirectChats(agent.id);
  const mias = store.chatForAgent(agent.id, mia)?.id ?? '';
  const round = testRound(store, OWNER_ID, [mia], [agent.id]);
  const places = [];
  for (const chatId of [chat.id, mias, round]) {
    // The type arrives in mixed case and with a parameter, and the expectation below is plain
    // `image/png`, so both have to be normalized before the kind is derived from it.
    const file = await upload(engine, chatId, 'a.png', 'Bild', { mime: 'image/PNG; x=1' });
    // An upload belongs to a chat at once but to no message, and `messageId` stays null until the
    // file is sent.
    expect(file).toMatchObject({ id: expect.stringMatching(/^att_[0-9a-f]{16}$/), chatId, messageId: null });
    expect(file).toMatchObject({
      name: 'a.png',
      mime: 'image/png',
      size: 4,
      kind: 'image',
      durationMs: null,
    });
    // The folder is named after the random id, so the id is replaced by a constant to make the
    // three paths comparable.
    places.push(attachments.path(file.id).path.replace(file.id, 'ID'));
  }
  // The owner's chat uses the agent's work folder, another member's chat has a folder per member
  // and agent, and a round with several people belongs to no single agent and uses a common
  // folder.
  expect(places).toEqual([
    join(work, 'attachments/ID/a.png'),
    join(engine.config.root, 'members', mia, agent.id, 'attachments/ID/a.png'),
    join(engine.config.root, 'norv/attachments/ID/a.png'),
  ]);
});

it('takes the type of a file from its name if the browser does not know it', async () => {
  const { engine, chat } = chatting();
  // An empty type and `application/octet-stream` both count as unknown, and only then does the
  // extension decide, in upper or lower case. `Seite.pdf` keeps `text/plain` because the browser
  // did name a type. An extension without a known type ends as `application/octet-stream`.
  for (const [name, sent, mime] of [
    ['Vertrag.PDF', 'application/octet-stream', 'application/pdf'],
    ['Foto.jpg', '', 'image/jpeg'],
    ['Daten.xyz', '', 'application/octet-stream'],
    ['Seite.pdf', 'text/plain', 'text/plain'],
  ] as const)
    expect(await upload(engine, chat.id, name, 'Inhalt', { mime: sent })).toMatchObject({ mime });
});

it('refuses empty and oversized files, and unknown chats', async () => {
  const { engine, chat } = chatting();
  // One byte above 25 MiB. Rounded to one decimal, the size reads the same as the limit, which is
  // why the message below names 25,0 MB twice.
  const large = new Uint8Array(25 * 1024 * 1024 + 1);
  await expect(upload(engine, 'cht_none', 'a', 'a')).rejects.toMatchObject({ status: 404 });
  await expect(upload(engine, chat.id, 'a', '')).rejects.toThrow('Leere Datei');
  await expect(upload(engine, chat.id, 'a', large)).rejects.toMatchObject({
    status: 413,
    message: 'Zu groß (25,0 MB, max. 25,0 MB).',
  });
});

it('a link in place of the folder is removed, and nothing is written to its target', async () => {
  const { engine, chat, work, read } = chatting();
  const elsewhere = join(engine.config.root, 'anderswo');
  mkdirSync(elsewhere);
  // The second target does not exist. Such a link must be replaced too, and the missing folder
  // must not be created through it, so `elsewhere` has to stay empty in both rounds.
  for (const target of [elsewhere, join(elsewhere, 'fehlt')]) {
    symlinkSync(target, join(work, 'attachments'));
    const { id } = await upload(engine, chat.id, 'a.txt', 'von Anna');
    expect(read(id)).toBe('von Anna');
    expect(readdirSync(elsewhere)).toEqual([]);
    // Moves the real folder that the upload has created out of the way, because `symlinkSync`
    // fails in the next round if the name is taken.
    renameSync(join(work, 'attachments'), join(work, `alt-${id}`));
  }
});

it('a failed write says whether a link, another file or the disk is the cause', () => {
  const { engine, work } = chatting();
  const warn = vi.spyOn(console, 'warn').mockImplementation(() => {});
  symlinkSync(engine.config.root, join(work, 'link'));
  symlinkSync('nirgends', join(work, 'dangling'));
  writeFileSync(join(work, 'file'), 'alt');
  // Returns the outcome as text, so that success and each kind of failure can be compared in the
  // same way.
  const write = (path: string, exclusive = false) => {
    try {
      writeAttachment(work, join(work, path), 'neu', { exclusive });
      return 'geschrieben';
    } catch (error) {
      return (error as Error).message;
    }
  };
  expect(write('link/x')).toBe('Der Ordner für Anhänge ist eine Verknüpfung — nichts geschrieben.');
  // The target of this link does not exist, but the link itself occupies the name. An exclusive
  // write has to refuse it instead of creating the target.
  expect(write('dangling', true)).toBe('dangling gibt es schon.');
  // Here a regular file stands where a folder is needed. This is neither a link nor a taken name,
  // so it ends in the general message.
  expect(write('file/x')).toBe('„x“ ließ sich nicht speichern — ist die Platte voll?');
  expect(write('file')).toBe('geschrieben');
  // Four writes, three of them failed, but one warning: the refusals whose cause is known are not
  // logged.
  expect(warn).toHaveBeenCalledOnce();
  warn.mockRestore();
});

it('a voice memo has its transcript, or the reason why there is none', async () => {
  const { engine, chat, store } = chatting();
  // The memo has no name, so one is built from the time of the engine's clock and the extension of
  // its type. The fractional duration is rounded, from 1499.6 to 1500.
  const memo = () => upload(engine, chat.id, '', 'Ton', { mime: 'audio/webm', durationMs: 1499.6 });
  expect(await memo()).toMatchObject({
    name: 'sprachmemo-2026-09-23-10-00.webm',
    kind: 'voice',
    durationMs: 1500,
    transcript: null,
    transcriptStatus: 'missing',
    transcriptHint: 'Kein OpenAI-API-Key hinterlegt — das Memo liegt als Audiodatei vor.',
  });
  // Replaced only now, so that the first memo meets the engine without a key and the second one
  // gets a transcript.
  vi.spyOn(engine.speech, 'transcript').mockResolvedValue({ status: 'ok', text: 'Ruf an' });
  const heard = await memo();
  expect(heard).toMatchObject({ transcript: 'Ruf an', transcriptStatus: 'ok', transcriptHint: null });
  // The audit entry holds the status and the size of the audio, 3 bytes for "Ton", but not the
  // words that were spoken. The newest entry is read, since the first memo may have left one as
  // well.
  const audit = "SELECT object, data FROM audit WHERE action = 'speech.transcript' ORDER BY rowid DESC";
  expect(store.db.prepare(audit).get()).toEqual({ object: heard.id, data: '{"status":"ok","bytes":3}' });
});

it('a memo for an agent is refused while nobody can transcribe it, and one for people is not', async () => {
  const { engine, agent, chat, store } = chatting();
  // `isUnavailable` marks a failure of the service and not of this recording. For a chat with an
  // agent it turns the whole upload into an error, because the agent would get a memo that it
  // can't understand.
  const away = { status: 'error', hint: 'Keine Verbindung (ENOTFOUND)', isUnavailable: true } as const;
  vi.spyOn(engine.speech, 'transcript').mockResolvedValue(away);
  const memo = (chatId: string) => upload(engine, chatId, '', 'Ton', { mime: 'audio/webm', voice: true });
  await expect(memo(chat.id)).rejects.toMatchObject({
    status: 424,
    message: 'Die Abschrift geht gerade nicht: Keine Verbindung (ENOTFOUND)',
  });
  // The refusal must leave no unsent record behind, or the person would have a draft that never
  // appeared in the chat.
  expect(store.looseAttachments('9999')).toEqual([]);
  // The round contains the agent as well, but people can listen to the memo themselves. The same
  // failure is therefore only noted in the status and the hint.
  const round = testRound(store, OWNER_ID, [store.addUser('Mia')], [agent.id]);
  expect(await memo(round)).toMatchObject({ transcriptStatus: 'error', transcriptHint: away.hint });
});

it('a message takes only unsent attachments of its own chat, and each only once', async () => {
  const { engine, chat, attachments, store } = chatting();
  const { chat: other } = testAgent(store, { name: 'Ben' });
  const { id } = await upload(engine, chat.id, 'a.txt', 'a');
  const foreign = await upload(engine, other.id, 'b.txt', 'b');
  const refusal = (ids: unknown) => {
    try {
      return attachments.check(chat.id, ids).length;
    } catch (error) {
      return (error as Error).message;
    }
  };
  // Null, undefined and an empty list all mean no attachments. An id that is given twice counts
  // once.
  expect([null, undefined, [], [id, id]].map(refusal)).toEqual([0, 0, 0, 1]);
  expect(refusal('att')).toBe('attachments muss eine Liste sein');
  // The limit applies to the list as it was sent: eleven times the same id is refused, although
  // only one file would remain without the duplicates.
  expect(refusal(Array(11).fill(id))).toBe('Höchstens 10 Anhänge pro Nachricht.');
  // The last value is an object whose `toString` is no function, so turning it into a string would
  // throw a TypeError. It has to get the same answer as any unknown id.
  expect([[foreign.id], [{ toString: 1 }]].map(refusal)).toEqual([
    'Unbekannter Anhang',
    'Unbekannter Anhang',
  ]);

  // An empty text is accepted because the message has an attachment.
  const sent = engine.sendMessage(chat.id, '', [id, id]);
  expect(sent.attachments).toMatchObject([{ id, messageId: sent.id }]);
  expect(() => engine.sendMessage(chat.id, 'Noch mal', [id])).toThrow('„a.txt“ wurde schon verschickt');
  await whenIdle(engine);
  // The refused second message must not have been stored, so one message by a human remains.
  expect(store.messages(chat.id).filter(({ author }) => author === 'human')).toHaveLength(1);
});

it('an unsent attachment is removed after 30 days, and a discarded draft at once', async () => {
  const { engine, clock, chat, attachments, store } = chatting();
  const round = testRound(store, OWNER_ID);
  const drafts = [await upload(engine, chat.id, 'a', 'a'), await upload(engine, round, 'b', 'b')];
  const sent = await upload(engine, chat.id, 'c', 'c');
  const fresh = await upload(engine, chat.id, 'd', 'd');
  const draft = await upload(engine, chat.id, 'e', 'e');
  const folder = ({ id }: { id: string }) => dirname(attachments.path(id).path);
  // The folders are looked up before the clean-up, since the paths come from records that are gone
  // afterwards.
  const folders = [...drafts, draft].map(folder);
  const kept = [sent, fresh].map(folder);
  engine.sendMessage(chat.id, 'Hier', [sent.id]);
  const date = (id: string, created: Date) =>
    statement(store.db, 'UPDATE attachments SET created = ? WHERE id = ?').run(created.toISOString(), id);
  const day = 24 * 3_600_000;
  // These are one millisecond past the limit of 30 days, while `fresh` is set to exactly 30 days
  // and must stay. `sent` is as old as the drafts, which shows that being bound to a message
  // protects a file at any age.
  for (const { id } of [...drafts, sent]) date(id, new Date(clock.now.getTime() - 30 * day - 1));
  date(fresh.id, new Date(clock.now.getTime() - 30 * day));

  attachments.removeDraft(draft.id);
  // Only the two old drafts count, because `removeDraft` has already deleted the third one
  // together with its folder.
  expect(attachments.cleanUp()).toBe(2);
  expect(folders.map(existsSync)).toEqual([false, false, false]);
  expect([...drafts, draft].map(({ id }) => store.attachment(id))).toEqual([null, null, null]);
  expect(kept.map(existsSync)).toEqual([true, true]);
  expect(attachments.cleanUp()).toBe(0);
  await whenIdle(engine);
});

it('a clean-up keeps other files that share a folder with one of an old release', async () => {
  const { engine, chat, work, attachments, store, read } = chatting();
  const round = testRound(store, OWNER_ID);
  for (const [chatId, root] of [
    [chat.id, work],
    [round, join(engine.config.root, 'norv')],
  ] as const) {
    // A sent file in its own folder inside the same `attachments` folder. It is the neighbour that
    // must survive when the old file beside it is deleted.
    const sent = await upload(engine, chatId, 'a', 'a');
    attachments.bind([sent], store.addMessage({ chatId, author: 'human' }).id);
    const path = join(root, 'attachments/alt.pdf');
    writeFileSync(path, 'alt');
    // The record is written directly to the store, because an upload would give the file a folder
    // of its own. Deleting the parent folder, which is right for newer files, would here take the
    // whole `attachments` folder along.
    const old = { chatId, name: 'alt.pdf', mime: 'application/pdf', size: 3, kind: 'file', path } as const;
    store.addAttachment({ ...old, id: `att_${chatId}` });
    // The date lies far in the future, so that every unsent attachment counts as old without
    // changing its record.
    expect(attachments.cleanUp(new Date('2100-01-01'))).toBe(1);
    expect([existsSync(path), read(sent.id)]).toEqual([false, 'a']);
  }
});

it('a clean-up follows no link, but still deletes the record', async () => {
  const { engine, chat, work, attachments, store } = chatting();
  const { id } = await upload(engine, chat.id, 'a', 'a');
  const elsewhere = join(engine.config.root, 'anderswo');
  // The target of the link has a folder with the id of the attachment. It is exactly what would be
  // deleted if the clean-up went through the link.
  mkdirSync(join(elsewhere, id), { recursive: true });
  renameSync(join(work, 'attachments'), join(work, 'weg'));
  symlinkSync(elsewhere, join(work, 'attachments'));
  expect(attachments.cleanUp(new Date('2100-01-01'))).toBe(1);
  expect(store.attachment(id)).toBeNull();
  expect(existsSync(join(elsewhere, id))).toBe(true);
});

it('a task gets copies of recently sent files, and transcripts beside voice memos', async () => {
  const { engine, chat, work, attachments, store } = chatting();
  // Answers with a root only for paths below `work`. The project folder at the end of this test
  // gets null and so takes the other way through the copying.
  engine.tasks.mountRoot = (_agent, path) => (path.startsWith(work) ? work : null);
  // Sends one file in a message of its own and lets the agent reply. The replies show that the
  // agent's messages don't use up the range of recent ones. An empty transcript still makes the
  // file a voice memo, but stores no text for it.
  const send = async (name: string, data: string, transcript?: string) => {
    const { id } = await upload(engine, chat.id, name, data, { voice: transcript !== undefined });
    if (transcript) store.attachmentTranscript(id, transcript, 'ok');
    const message = store.addMessage({ chatId: chat.id, author: 'human' });
    attachments.bind(
      [store.attachment(id)].flatMap((found) => found ?? []),
      message.id,
    );
    store.addMessage({ chatId: chat.id, author: 'agent', text: 'Gern' });
    return message.id;
  };
  await send('zu-alt.txt', 'x');
  // A human message without a file separates `zu-alt.txt` from the run of files after it. Counted
  // back from `weg.txt`, the first `bild.png` is then the sixth human message and still included,
  // while `zu-alt.txt` is the eighth.
  store.addMessage({ chatId: chat.id, author: 'human', text: 'Danke' });
  await send('bild.png', '1');
  await send('bild.png', '22');
  await send('memo.webm', 'Ton', 'Ruf an');
  await send('memo.txt', 'Notiz');
  await send('stumm.webm', 'Ton', '');
  const last = await send('weg.txt', 'weg');
  await send('zu-neu.txt', 'x');
  const [gone] = store.message(last)?.attachments ?? [];
  // Index 3 is the first `bild.png`: before it come `zu-alt.txt`, the agent's reply and the
  // "Danke".
  const [picture] = store.messages(chat.id)[3]?.attachments ?? [];
  if (!gone || !picture) throw new Error('Not sent');
  // The record stays but the file is gone, so the copy fails. The note must say so instead of
  // leaving the file out silently.
  renameSync(attachments.path(gone.id).path, join(work, 'weg'));

  const task = join(work, 'tasks/tsk_1');
  const elsewhere = join(engine.config.root, 'anderswo');
  mkdirSync(task, { recursive: true });
  mkdirSync(elsewhere);
  symlinkSync(elsewhere, join(task, 'attachments'));
  // Of two files with one name the newest keeps it, so the first picture, with 1 byte, becomes
  // `bild-2.png`. The transcript of `memo.webm` occupies `memo.txt`, so the person's own file of
  // that name becomes `memo-2.txt`. `stumm.webm` has no transcript and names none.
  expect(attachments.inTask(chat.id, last, task)).toBe(
    [
      'Der Nutzer hat Dateien mitgeschickt, sie liegen in deinem Arbeitsordner, die neueste zuletzt:',
      '- attachments/bild-2.png (image/png, 1 B)',
      '- attachments/bild.png (image/png, 2 B)',
      '- attachments/memo.webm (application/octet-stream, 3 B) — Abschrift in attachments/memo.txt',
      '- attachments/memo-2.txt (text/plain, 5 B)',
      '- attachments/stumm.webm (application/octet-stream, 3 B)',
      '- weg.txt fehlt, denn die Datei ließ sich nicht kopieren',
    ].join('\n'),
  );
  // The link in the task's folder was replaced by a real folder, and nothing was written to its
  // target.
  expect(readdirSync(elsewhere)).toEqual([]);
  expect(lstatSync(join(task, 'attachments')).isDirectory()).toBe(true);
  expect(readFileSync(join(task, 'attachments/memo.txt'), 'utf8')).toBe('Ruf an\n');
  // Without a message as the end, the range reaches up to the newest one and now includes
  // `zu-neu.txt`.
  expect(attachments.inTask(chat.id, null, task)).toContain('attachments/zu-neu.txt');
  // Six more messages fill the range, so that no file is recent any more.
  for (let i = 0; i < 6; i++) store.addMessage({ chatId: chat.id, author: 'human', text: 'Weiter' });
  expect(attachments.inTask(chat.id, null, task)).toBe('');
  // The range that ends at the newest message is empty here, so the picture can only come from the
  // earlier message in the fourth argument.
  expect(attachments.inTask(chat.id, null, join(work, 'tasks/tsk_2'), last)).toContain(
    'attachments/bild.png',
  );

  // The same works for a folder outside all work folders. A dangling link still occupies its name.
  const project = join(engine.config.root, 'projekt');
  mkdirSync(join(project, 'attachments'), { recursive: true });
  symlinkSync('nirgends', join(project, 'attachments/bild.png'));
  // The file that is gone is missing from the map, and the picture evades the link with the number
  // 2.
  expect(copyToTask(engine, project, [gone, picture])).toEqual(
    new Map([[picture, join(project, 'attachments/bild-2.png')]]),
  );
});

it('a task reads for whom each of two files with one name was sent, also if one is old', async () => {
  const { engine, chat, attachments, store, work } = chatting();
  const write = (text: string) => store.addMessage({ chatId: chat.id, author: 'human', text }).id;
  for (const text of ['Das Angebot für\n„Lang“', 'Und das für Reis']) {
    // Six messages before each file push the older offer out of the recent range. It is copied
    // only because the brief names `Angebot.pdf`.
    for (let i = 0; i < 6; i++) write('Danke');
    attachments.bind([await upload(engine, chat.id, 'Angebot.pdf', text)], write(text));
    // The pause keeps the two files from sharing a millisecond, because their age decides which
    // one keeps the plain name.
    await setTimeout(5);
  }
  const note = attachments.inTask(chat.id, null, join(work, 'task'), null, 'Schick Lang Angebot.pdf');
  // The quoted words must fit on one line of the note and inside its own quotation marks, so the
  // line break becomes a space and the inner quotation marks become single ones.
  expect(note).toMatch(/Angebot-2\.pdf \(.*, geschickt mit den Worten „Das Angebot für ‚Lang‘“\)\n/);
  expect(note).toMatch(/Angebot\.pdf \(.*, geschickt mit den Worten „Und das für Reis“\)$/);
});

it('a task gets all files that were sent one after another, and learns of those beyond the limit', async () => {
  const { engine, chat, attachments, store, work } = chatting();
  const start = Date.now();
  // Sets the time of the message by hand, because the minutes between messages decide which files
  // belong together.
  const send = async (minute: number, ...names: string[]) => {
    const created = new Date(start + minute * 60_000).toISOString();
    const files = await Promise.all(names.map((name) => upload(engine, chat.id, name, name)));
    attachments.bind(files, putMessage(store, chat.id, { created }));
  };
  const copied = (task: string) => {
    // Drops the heading, then reduces each line to the name of its file. The notice about the
    // limit is no such line and remains as text.
    const lines = attachments.inTask(chat.id, null, join(work, task)).split('\n').slice(1);
    return lines.map((line) => line.replace(/^- attachments\/| \(.*/g, ''));
  };
  await send(0, 'vertrag.pdf');
  const receipts = Array.from({ length: 10 }, (_, i) => `beleg-${i}.jpg`);
  // The receipts are sent from minute 40 to 85, five minutes apart. All ten belong to one run,
  // though the recent range alone would end after six messages. The contract at minute 0 is 40
  // minutes away from the first receipt and stays out.
  for (const [index, name] of receipts.entries()) await send(40 + 5 * index, name);
  await send(90);
  expect(copied('tsk_1')).toEqual(receipts);

  const more = Array.from({ length: 61 }, (_, i) => `foto-${i}.jpg`);
  for (const name of more) await send(100, name);
  // Of 61 photos the oldest is dropped to keep the limit of 60, and one more line tells the agent
  // that there are others.
  expect(copied('tsk_2')).toEqual([...more.slice(1), expect.stringContaining('nur die neuesten 60 Dateien')]);
});

it('a task gets an attachment even if the agent has written many messages since', async () => {
  const { engine, chat, attachments, store, work } = chatting();
  const { id } = store.addMessage({ chatId: chat.id, author: 'human', text: 'Hier' });
  attachments.bind([await upload(engine, chat.id, 'alt.txt', 'Alt')], id);
  // Only human messages count towards the recent range, so the file is still in the newest one,
  // however many messages by the agent follow.
  for (let i = 0; i < 501; i++) store.addMessage({ chatId: chat.id, author: 'agent', text: 'Weiter' });
  expect(attachments.inTask(chat.id, null, join(work, 'task'))).toContain('attachments/alt.txt');
});

it('a task gets the files of the thread in which it was ordered, however old they are', async () => {
  const { engine, chat, attachments, store, work } = chatting();
  const write = (threadId?: string) =>
    store.addMessage({ chatId: chat.id, author: 'human', text: 'Hier', threadId }).id;
  const start = write();
  attachments.bind([await upload(engine, chat.id, 'Inventur.xlsx', 'Alt')], start);
  for (let i = 0; i < 10; i++) write();
  // This order is outside the thread, and ten messages lie between it and the file, so nothing is
  // copied. The next order differs only in that it belongs to the thread which the file has
  // started.
  expect(attachments.inTask(chat.id, write(), join(work, 'tsk_1'))).toBe('');
  expect(attachments.inTask(chat.id, write(start), join(work, 'tsk_2'))).toContain(
    'attachments/Inventur.xlsx',
  );
});

it('a task gets the files of a name that its brief mentions, however old they are', async () => {
  const { engine, chat, attachments, store, work } = chatting();
  const write = () => store.addMessage({ chatId: chat.id, author: 'human', text: 'Hier' }).id;
  for (const text of ['Januar', 'Februar'])
    attachments.bind([await upload(engine, chat.id, 'Inventur.xlsx', text)], write());
  for (let i = 0; i < 10; i++) write();
  // Each call writes a new human message as the order, so the files stay outside the recent range
  // and only the brief can bring them in.
  const copy = (brief: string) => attachments.inTask(chat.id, write(), join(work, 'tsk_1'), null, brief);
  expect(copy('Summiere die Preise')).toBe('');
  expect(copy('Summiere „Inventur.xlsx“').match(/Inventur\S*/g)).toEqual([
    'Inventur-2.xlsx',
    'Inventur.xlsx',
  ]);
  expect(readFileSync(join(work, 'tsk_1/attachments/Inventur.xlsx'), 'utf8')).toBe('Februar');
});

it('a task also gets the version that the agent or a colleague has made of a file since', async () => {
  const { engine, chat, attachments, store, work } = chatting();
  const write = async (author: 'human' | 'agent', text: string, chatId = chat.id, taskId?: string) => {
    const { id } = store.addMessage({ chatId, author, text, taskId });
    attachments.bind([await upload(engine, chatId, 'Bericht.txt', text)], id);
    await setTimeout(5);
  };
  await write('agent', 'Entwurf');
  await write('human', 'von Hand berichtigt');
  const copies = (task: string, brief = '') => {
    const note = attachments.inTask(chat.id, null, join(work, task), null, brief);
    const paths = note.match(/attachments\/\S+/g) ?? [];
    return paths.map((path) => readFileSync(join(work, task, path), 'utf8'));
  };
  // The agent's draft is older than the person's correction and is left out. What the agent makes
  // after that correction is added to it below, and does not replace it.
  expect(copies('tsk_1')).toEqual(['von Hand berichtigt']);
  await write('agent', 'mit Steuer');
  expect(copies('tsk_2')).toEqual(['von Hand berichtigt', 'mit Steuer']);
  // Moves all versions out of the recent range. From here on, the name in the brief selects them,
  // and that includes the first draft.
  for (let nr = 0; nr < 6; nr += 1) store.addMessage({ chatId: chat.id, author: 'human', text: 'Danke' });
  // The brief names all of them.
  const named = ['Entwurf', 'von Hand berichtigt', 'mit Steuer'];
  expect(copies('tsk_3', 'Kürze Bericht.txt')).toEqual(named);

  const { agent, chat: other } = testAgent(store, { name: 'Cora' });
  const order = { title: 'Dank', description: '', agentId: agent.id, chatId: other.id };
  const { id: taskId } = store.createTask({ workspaceId: agent.workspaceId, ...order });
  // The card in the first chat refers to the task of the colleague. It is the connection through
  // which the file that is delivered in the other chat can be found.
  store.addMessage({ chatId: chat.id, author: 'agent', text: '', taskId, card: { type: 'task', taskId } });
  await write('agent', 'mit Dank', other.id, taskId);
  expect(copies('tsk_4', 'Kürze Bericht.txt')).toEqual([...named, 'mit Dank']);
  // The person corrects it where the colleague has delivered it.
  await write('human', 'mit mehr Dank', other.id);
  // The correction has no task id. It is found because it stands in the chat where the colleague
  // has delivered the file, and as the newest version it comes last.
  expect(copies('tsk_5', 'Kürze Bericht.txt').at(-1)).toBe('mit mehr Dank');
});

it('a task gets what the agent has made on the last request, even if its brief has another name for it', async () => {
  const { engine, chat, attachments, store, work } = chatting();
  const write = async (author: 'human' | 'agent', text: string, file?: string) => {
    const { id } = store.addMessage({ chatId: chat.id, author, text });
    if (file) attachments.bind([await upload(engine, chat.id, file, text)], id);
    await setTimeout(5);
    return id;
  };
  await write('human', 'Schreib das intern auf');
  await write('agent', 'Unter uns', 'Kalkulation.txt');
  await write('human', 'Das Angebot vom letzten Jahr, mach es neu', 'Angebot 2027.txt');
  await write('agent', '620 Euro', 'Angebot Wachter.txt');
  // The last request before this order is the one for the offer. The agent's file that followed it
  // is included, whereas `Kalkulation.txt` answered an earlier request and stays out, although
  // that request is also recent.
  const order = await write('human', 'Clara soll es ihr schicken');
  const note = attachments.inTask(chat.id, order, join(work, 'task'), null, 'Schick das neue Angebot');
  // These names contain spaces, so the pattern reads up to the parenthesis that begins the
  // details.
  expect(note.match(/attachments\/[^(]+(?= \()/g)).toEqual([
    'attachments/Angebot 2027.txt',
    'attachments/Angebot Wachter.txt',
  ]);
});

it('a task gets the files of one name for all customers, and reads for whom each one is', async () => {
  const { engine, agent, chat, attachments, store, work } = chatting();
  const say = (text: string) => store.addMessage({ chatId: chat.id, author: 'human', text }).id;
  for (const title of ['Angebot für Nolte', 'Angebot für Ott']) {
    say(title);
    await setTimeout(5);
    const order = { title, description: '', agentId: agent.id, chatId: chat.id };
    const { id: taskId } = store.createTask({ workspaceId: agent.workspaceId, ...order });
    // The task id on the agent's message lets the note name the order from which a file comes.
    // Without it the two offers would differ only by a number.
    const { id } = store.addMessage({ chatId: chat.id, author: 'agent', text: '', taskId });
    attachments.bind([await upload(engine, chat.id, 'Angebot.txt', title)], id);
    await setTimeout(5);
  }
  const order = say('Bau ins Angebot für Nolte noch Skonto ein');
  // The brief concerns Nolte, but the newer offer for Ott has the plain name. The agent can tell
  // them apart only by the titles in the note.
  const note = attachments.inTask(chat.id, order, join(work, 'task'), null, 'Angebot für Nolte mit Skonto');
  expect(note).toMatch(/Angebot-2\.txt \(.*, aus dem Auftrag „Angebot für Nolte“\)\n/);
  expect(note).toMatch(/Angebot\.txt \(.*, aus dem Auftrag „Angebot für Ott“\)$/);
});

it('a task gets the result whose path its brief names, and its corrected version', async () => {
  const { engine, agent, chat, attachments, store, work } = chatting();
  const order = { title: 'Anleitung', description: '', agentId: agent.id, chatId: chat.id };
  const { id: taskId } = store.createTask({ workspaceId: agent.workspaceId, ...order });
  const { chat: mission } = testAgent(store, { name: 'Dina' });
  // The file was delivered in another chat than the one that gives the order. The task id inside
  // this path is the only link to it.
  const brief = `Verschick /agt_1/tasks/${taskId}/outputs/Anleitung.txt`;
  const note = (task: string) => attachments.inTask(mission.id, null, join(work, task), null, brief);
  const deliver = async (text: string, taskId?: string) => {
    const { id } = store.addMessage({ chatId: chat.id, author: 'agent', text: '', taskId });
    attachments.bind([await upload(engine, chat.id, 'Anleitung.txt', text)], id);
    await setTimeout(5);
  };
  await deliver('200 bar', taskId);
  expect(note('tsk_1')).toMatch(/attachments\/Anleitung\.txt \(.*aus dem Auftrag „Anleitung“\)$/);
  store.addMessage({ chatId: chat.id, author: 'human', text: 'Es sind 250 bar' });
  // The corrected file belongs to no task, so the note can't name an order and quotes the human
  // message before it instead.
  await deliver('250 bar');
  expect(note('tsk_2')).toContain('erstellt auf die Worte „Es sind 250 bar“');
  expect(readFileSync(join(work, 'tsk_2/attachments/Anleitung.txt'), 'utf8')).toBe('250 bar');
});

it('a task gets the version of a handed-over file that was corrected in its maker’s chat since', async () => {
  const { engine, chat, attachments, store, work } = chatting();
  const { chat: maker } = testAgent(store, { name: 'Edda' });
  const write = async (author: 'human' | 'agent', text: string, chatId: string) => {
    const { id } = store.addMessage({ chatId, author, text });
    attachments.bind([await upload(engine, chatId, 'Vertrag.txt', text)], id);
    await setTimeout(5);
    return id;
  };
  await write('agent', '1.450 Euro', maker.id);
  // Marks the message as a copy of something from the maker's chat. This lets the search go on
  // there, where the version with the album was made after the hand-over.
  markCopy(engine, await write('human', '1.450 Euro', chat.id), [maker.id]);
  store.addMessage({ chatId: maker.id, author: 'human', text: 'Jetzt mit Album' });
  await write('agent', '1.600 Euro, mit Album', maker.id);
  const note = attachments.inTask(chat.id, null, join(work, 'task'), null, 'Schick den Vertrag');
  expect(note).toMatch(/Vertrag-2\.txt[^\n]*\n.*Vertrag\.txt \(.*„Jetzt mit Album“\)$/);
  expect(readFileSync(join(work, 'task/attachments/Vertrag.txt'), 'utf8')).toBe('1.600 Euro, mit Album');
});

it('the newest of several versions that were handed over together keeps its name', async () => {
  const { engine, chat, attachments, store, work } = chatting();
  const { id } = store.addMessage({ chatId: chat.id, author: 'human', text: 'Gib Ben die Liste' });
  // Both versions go into one message, so its time can't tell which is newer. The one that comes
  // later in the list must keep the plain name.
  const versions = ['60 Kacheln', '64 Kacheln'].map((text) => upload(engine, chat.id, 'Liste.txt', text));
  attachments.bind(await Promise.all(versions), id);
  expect(attachments.inTask(chat.id, id, join(work, 'task'))).toMatch(/Liste-2\.txt[^\n]*\n.*Liste\.txt/);
  expect(readFileSync(join(work, 'task/attachments/Liste.txt'), 'utf8')).toBe('64 Kacheln');
});

it('a task gets the files of one name that the agent has made in the chat for different customers', async () => {
  const { engine, chat, attachments, store, work } = chatting();
  const write = (author: 'human' | 'agent', text: string) =>
    store.addMessage({ chatId: chat.id, author, text }).id;
  for (const text of ['Offerte für Dorn', 'Offerte für Egli']) {
    write('human', text);
    // Two versions for each customer, made on the same human message. They count as one file, of
    // which only the second version is copied, while the other customer's file remains beside it.
    for (const version of [1, 2]) {
      const data = `${text} ${version}`;
      attachments.bind([await upload(engine, chat.id, 'Offerte.pdf', data)], write('agent', 'Hier'));
      await setTimeout(5);
    }
  }
  const note = attachments.inTask(chat.id, null, join(work, 'task'), null, 'Verschick Offerte.pdf');
  // Turns each line into the name of the copy and the quoted words, without the heading and
  // without the full match.
  const files = note
    .split('\n')
    .slice(1)
    .map((line) => line.match(/attachments\/(\S+).*„(.*)“/)?.slice(1));
  expect(files).toEqual([
    ['Offerte-2.pdf', 'Offerte für Dorn'],
    ['Offerte.pdf', 'Offerte für Egli'],
  ]);
  expect(readFileSync(join(work, 'task/attachments/Offerte-2.pdf'), 'utf8')).toBe('Offerte für Dorn 2');
});

it('a task gets the files of one name that other tasks have made for different customers', async () => {
  const { engine, agent, chat, attachments, store, work } = chatting();
  for (const customer of ['Köln', 'München']) {
    const order = { title: `Angebot ${customer}`, description: '', agentId: agent.id, chatId: chat.id };
    const { id: taskId } = store.createTask({ workspaceId: agent.workspaceId, ...order });
    const { id } = store.addMessage({ chatId: chat.id, author: 'agent', text: '', taskId });
    attachments.bind([await upload(engine, chat.id, 'Angebot.txt', customer)], id);
    await setTimeout(5);
  }
  // The brief names the file and Köln, but the plain name goes to the newer one for München. Both
  // have to be copied, with the titles of their orders, so that the agent does not send the wrong
  // offer.
  const note = attachments.inTask(chat.id, null, join(work, 'tsk_1'), null, 'Schick Angebot.txt nach Köln');
  const lines = note.split('\n').slice(1);
  expect(lines).toEqual([
    expect.stringMatching(/Angebot-2\.txt .*aus dem Auftrag „Angebot Köln“/),
    expect.stringMatching(/Angebot\.txt .*aus dem Auftrag „Angebot München“/),
  ]);
  expect(readFileSync(join(work, 'tsk_1/attachments/Angebot-2.txt'), 'utf8')).toBe('Köln');
});

it('a task gets the newest version of a file that the person has downloaded again and corrected', async () => {
  const { engine, chat, attachments, store, work } = chatting();
  const write = async (author: 'human' | 'agent', name: string, text: string) => {
    const { id } = store.addMessage({ chatId: chat.id, author, text });
    attachments.bind([await upload(engine, chat.id, name, text)], id);
    await setTimeout(5);
  };
  const copies = (task: string, brief = '') => {
    const note = attachments.inTask(chat.id, null, join(work, task), null, brief);
    // The names may contain spaces and a number in parentheses, so the pattern reads up to the
    // extension.
    const paths = note.match(/attachments\/.*?\.txt/g) ?? [];
    return paths.map((path) => readFileSync(join(work, task, path), 'utf8'));
  };
  await write('agent', 'Angebot.txt', 'Entwurf');
  // A file that only the agent has made is not copied unless the brief names it, as in the next
  // line.
  expect(copies('tsk_1')).toEqual([]);
  expect(copies('tsk_2', 'Prüf Angebot.txt')).toEqual(['Entwurf']);
  // The folder of a project may hold a colleague's newer version.
  const moveTo = statement(store.db, 'UPDATE chats SET project_id = ? WHERE id = ?');
  // In the chat of a project even a file that the brief names is not copied. The chat is taken out
  // of the project again for the steps below.
  moveTo.run(testProject(store, 'prj_1'), chat.id);
  expect(copies('tsk_3', 'Prüf Angebot.txt')).toEqual([]);
  moveTo.run(null, chat.id);
  await write('human', 'Angebot (1).txt', 'von Hand berichtigt');
  await write('agent', 'Angebot.txt', 'mit Skonto');
  // `Angebot (1).txt` is the name that a browser gives to a second download, so it counts as a
  // version of `Angebot.txt`. The agent's later file is therefore included as what it has made of
  // the correction.
  expect(copies('tsk_4')).toEqual(['von Hand berichtigt', 'mit Skonto']);
  for (let nr = 0; nr < 6; nr += 1) store.addMessage({ chatId: chat.id, author: 'human', text: 'Danke' });
  await write('human', 'Angebot (2).txt', 'noch einmal berichtigt');
  // Six messages on both sides of the last correction keep it and the earlier versions out of the
  // recent range, so only the name without its number can lead to it.
  for (let nr = 0; nr < 6; nr += 1) store.addMessage({ chatId: chat.id, author: 'human', text: 'Danke' });
  expect(copies('tsk_5', 'Prüf Angebot.txt').at(-1)).toBe('noch einmal berichtigt');
  // Two contracts that the browser has named alike are no versions of one file.
  for (const author of ['human', 'agent'] as const) {
    // Both names exist side by side from the same author, which tells two separate files from one
    // file and its later download.
    for (const name of ['Vertrag.txt', 'Vertrag (1).txt']) await write(author, name, `${author}: ${name}`);
  }
  const contracts = [
    'human: Vertrag.txt',
    'human: Vertrag (1).txt',
    'agent: Vertrag.txt',
    'agent: Vertrag (1).txt',
  ];
  expect(copies('tsk_6')).toEqual(expect.arrayContaining(contracts));
  // The next contract of that name does not replace what the agent has made of the first one.
  await write('human', 'Vertrag.txt', 'für jemand anderen');
  // A new file by the person has the name of an earlier one. The agent's files, which are older
  // than it, must still be copied, unlike the draft that was older than a correction at the start.
  expect(copies('tsk_7')).toEqual(expect.arrayContaining(contracts));
});

it('a task whose brief names a file by its full path does not get a newer one of the same name', async () => {
  const { engine, chat, attachments, store, work } = chatting();
  for (const text of ['Köln', 'München']) {
    const { id } = store.addMessage({ chatId: chat.id, author: 'agent', text });
    attachments.bind([await upload(engine, chat.id, 'Plan A.txt', text)], id);
  }
  const copy = (brief: string) => attachments.inTask(chat.id, null, join(work, 'tsk_1'), null, brief);
  // The path names one particular file, so neither of the two that share its name is offered in
  // its place. A relative path, as in the next call, does not settle which one is meant and works
  // like a plain name.
  expect(copy('Schick (/data/agt_1/tasks/tsk_1/outputs/Plan A.txt) nach Köln')).toBe('');
  expect(copy('Schick outputs/Plan A.txt ab')).toContain('attachments/Plan A.txt');
  // A colleague can read a file in the agent's chat folder, but not attach it to a mail.
  expect(copy('Schick /data/agt_1/chat/outputs/Plan A.txt ab')).toContain('attachments/Plan A');
});

it("a MIME type that equals an object's built-in property adds no extension to the name", async () => {
  const { engine, chat } = chatting();
  // A name without an extension gets one from its type. In a plain object, looking up
  // `constructor` finds an inherited function, whose source text would otherwise end up in the
  // file name.
  expect((await upload(engine, chat.id, 'notiz', 'x', { mime: 'constructor' })).name).toBe('notiz');
});
