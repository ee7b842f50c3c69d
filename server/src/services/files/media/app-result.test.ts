/*
 * Feeds results of apps to `Media.fromAppResult` and compares the result that goes back to the
 * agent with the messages posted in the chat and the files on disk. `mediaScene` gives each test
 * its own scene, whose clock decides the time stamp in generated names. Where a test has links to
 * download, it passes its own fetch function, so nothing depends on a network. The note for the
 * agent is the last block of the answer, which is where `noteOf` reads it.
 */
import { readFileSync } from 'node:fs';
import { join } from 'node:path';
import { expect, test, vi } from 'vitest';
import type { McpContent, McpResult } from '#base/mcp/tool.ts';
import { MIB, mediaScene, put } from './testing.ts';

const base64 = (data: string | Buffer) => Buffer.from(data).toString('base64');
/**
 * Without a `mimeType` an image block counts as `image/png`. A picture this small stays in the
 * result as a block, while a sound gives way to the note.
 */
const PICTURE = { type: 'image', data: base64('ein Bild') };
const SOUND = { type: 'audio', data: base64('ein Lied'), mimeType: 'Audio/MP3' };
const noteOf = ({ content }: McpResult) => String(content.at(-1)?.text);

test("the agent gets files in place of a sound's data, also if the person has seen them before", async () => {
  const { media, inTask, runDir, posted, clock } = mediaScene();
  // The structured form repeats the data of both blocks. Because the sound's data is replaced by
  // the note, the whole `structuredContent` has to go, or the agent would still receive the base64
  // text.
  const result = { content: [PICTURE, SOUND], structuredContent: { content: [PICTURE, SOUND] } };
  const call = () => media.fromAppResult(result, inTask, 'Bild Generator 3000!');
  // The source is lowercased and split at everything except letters and digits, so the space and
  // the exclamation mark vanish. The last number is the position among the media found.
  const [png, mp3] = ['1.png', '2.mp3'].map((end) => `bild-generator-3000-20260923-100000-${end}`);
  const text = [
    '[Norvd] 2 Dateien sind schon für den Nutzer im Chat sichtbar (Pfade relativ zu deinem Arbeitsordner):',
    `- ${png} (image/png, 8 B) — Datei: attachments/${png}`,
    `- ${mp3} (audio/mp3, 8 B) — Datei: attachments/${mp3}`,
    'Du musst sie nicht noch einmal zeigen oder beschreiben. Zum Weiterverarbeiten (kopieren nach outputs/, umbenennen) liegen sie hier.',
  ].join('\n');
  // `toStrictEqual` also fails on a key that is present but undefined, so this proves that
  // `structuredContent` is really deleted.
  expect(await call()).toStrictEqual({ content: [PICTURE, { type: 'text', text }] });
  expect(readFileSync(join(runDir, `attachments/${mp3}`), 'utf8')).toBe('ein Lied');

  // A minute later the generated names carry another stamp, yet the content is the same: no second
  // card appears, but the run still gets a file it can read.
  clock.now = new Date(clock.now.getTime() + 60_000);
  const [song] = /attachments\/.*mp3$/m.exec(noteOf(await call())) ?? [];
  expect(readFileSync(join(runDir, song ?? ''), 'utf8')).toBe('ein Lied');
  expect(posted()).toEqual([{ text: '', files: [png, mp3] }]);
});

test('a run in a chat gets a copy, too, and unrelated structured content is kept', async () => {
  const { media, inChat, workDir, store } = mediaScene();
  const dir = join(workDir, 'chat');
  // The name is the last part of the path without the query, here `Plan.pdf`. As the block
  // declares no type, the type follows from that extension.
  const content = [{ type: 'resource', resource: { uri: 'file:///a/Plan.pdf?v=1', blob: base64('%PDF') } }];
  const result = { content, structuredContent: { pages: 1 } };
  // Outside a task the folder for the copy can only come from this last argument. With `absolute`
  // the note gives full paths and drops the remark about relative ones.
  const answer = await media.fromAppResult(result, inChat, 'Ablage', undefined, { dir, absolute: true });
  expect(answer).toMatchObject({ content: [{ type: 'text' }], structuredContent: { pages: 1 } });
  expect(noteOf(answer).split('\n')).toEqual([
    '[Norvd] Die Datei ist schon für den Nutzer im Chat sichtbar:',
    `- Plan.pdf (application/pdf, 4 B) — Datei: ${dir}/attachments/Plan.pdf`,
    'Du musst sie nicht noch einmal zeigen oder beschreiben. Zum Weiterverarbeiten liegen sie unter dem Pfad.',
  ]);
  expect(store.messages(inChat.chatId).at(-1)?.attachments).toMatchObject([{ kind: 'file' }]);
});

test('media that are left out are named with the reason, and not reported as shown', async () => {
  const { media, inChat, workDir, posted } = mediaScene();
  vi.spyOn(console, 'warn').mockImplementation(() => {});
  // A file where the folder should be makes each write fail, which leads to the reason
  // `not-filed`.
  put(join(workDir, 'attachments'), 'eine Datei statt des Ordners');
  const video = { type: 'resource', resource: { uri: 'film.mp4', blob: base64(Buffer.alloc(30 * MIB)) } };
  const note = noteOf(await media.fromAppResult({ content: [video, SOUND] }, inChat, ''));
  // The empty source falls back to the stem `app`. The sound has number 2 because the video before
  // it was found, too, although it is dropped later.
  expect(note.split('\n').slice(1)).toEqual([
    '- film.mp4 (30,0 MB) — nicht gezeigt: zu groß für den Chat',
    '- app-20260923-100000-2.mp3 (8 B) — nicht gezeigt: ließ sich nicht ablegen',
  ]);
  expect(posted()).toEqual([]);
});

const link = (uri: string, more = {}): McpContent => ({ type: 'resource_link', uri, ...more });
const LINK = link('https://example.invalid/a.png?sig=1');
/**
 * Delivers 1 MiB per pull and never closes, so the download ends only because it counts the bytes
 * itself.
 */
const endless = () => new ReadableStream({ pull: (stream) => stream.enqueue(new Uint8Array(MIB)) });

// The rows leave by different exits: an error returns before a block is read, the text file and
// the http link yield no medium without a fetch, and the others are turned down in `download` by
// status, type, final address, declared length or counted bytes.
test.each<[string, McpResult, () => Response]>([
  ['an error', { content: [PICTURE], isError: true }, () => new Response('x')],
  [
    'a text file',
    { content: [{ type: 'resource', resource: { uri: 'a.txt', blob: 'QQ==' } }] },
    () => new Response('x'),
  ],
  ['an http link', { content: [link('http://example.invalid/a.png')] }, () => new Response('x')],
  ['a failed download', { content: [LINK] }, () => new Response('x', { status: 404 })],
  [
    'a login page',
    { content: [LINK] },
    () => new Response('x', { headers: { 'content-type': 'text/html; charset=utf-8' } }),
  ],
  [
    'a redirect to http',
    { content: [LINK] },
    () => Object.defineProperty(new Response('x'), 'url', { value: 'http://example.invalid/' }),
  ],
  [
    'a declared 26 MiB',
    { content: [LINK] },
    () => new Response('x', { headers: { 'content-length': `${26 * MIB}` } }),
  ],
  ['an endless body', { content: [LINK] }, () => new Response(endless())],
])('%s leaves the very same result', async (_name, result, respond) => {
  const { media, inChat, posted } = mediaScene();
  // `toBe` compares identity: without media the caller gets its own object back, not an equal
  // copy.
  expect(await media.fromAppResult(result, inChat, 'App', async () => respond())).toBe(result);
  expect(posted()).toEqual([]);
});

test('links are downloaded and stay in the result, also after one that fails', async () => {
  const { media, inChat, posted } = mediaScene();
  const warn = vi.spyOn(console, 'warn').mockImplementation(() => {});
  // `a.png` keeps its own name. The path `/get` has no extension, so the third name is built from
  // `Logo`, the stamp and the type that the server sends, webp, not the declared png.
  const content = [
    link('https://example.invalid/weg.png'),
    LINK,
    link('HTTPS://example.invalid/get', { mimeType: 'image/png', name: 'Logo' }),
  ];
  const answer = await media.fromAppResult({ content }, inChat, 'App', async (url) => {
    if (String(url).includes('weg')) throw new Error('kein Netz');
    return new Response(String(url), { headers: { 'content-type': 'image/webp' } });
  });
  // Linked blocks carry no replaced data, so `withNote` keeps them all, even the one whose
  // download failed.
  expect(answer.content.slice(0, -1)).toEqual(content);
  expect(posted()).toEqual([{ text: '', files: ['a.png', 'Logo-20260923-100000.webp'] }]);
  expect(warn).toHaveBeenCalledWith('[norvd] Medium aus App-Ergebnis', 'App', 'kein Netz');
});
