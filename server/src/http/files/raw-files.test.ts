/*
 * Fetches and uploads files over HTTP and checks status, headers, bytes and access: attachments,
 * task files, files of approval cards, artifacts and screenshots. `withChat` starts a server with
 * an agent and a chat, and `raw` sends the requests, with `as` choosing the person. Several tests
 * change files or access behind the server's back, between two requests or in the middle of one.
 * The server runs in the test's own process, so `openBelow` can also tell whether it has closed
 * its files. That helper reads `/proc` and therefore needs Linux.
 */
import { once } from 'node:events';
import { mkdirSync, readdirSync, readlinkSync, writeFileSync } from 'node:fs';
import { request as send } from 'node:http';
import { connect } from 'node:net';
import { dirname, join } from 'node:path';
import type { Card } from '@norv/shared/records/cards';
import { ARTIFACT_CSP_HEADER } from '@norv/shared/sandbox';
import { OWNER_ID } from '@norv/shared/team/people';
import { expect, it, vi } from 'vitest';
import { sha256Hex } from '#base/sha256.ts';
import { putMessage, testAgent, testRound } from '#db/store/testing.ts';
import { createAgent } from '#engine/agents/agents.ts';
import { archiveAgent } from '#engine/agents/archive-agent.ts';
import { deleteChat } from '#engine/chats/delete-chat.ts';
import { approvalFilesKey } from '#services/approval/policy/planned-files.ts';
import { writeDataset } from '#services/live/datasets/write.ts';
import { configureHook } from '#services/live/share/hook.ts';
import { saveLivePage } from '#services/live/testing.ts';
import { type Person, startWithPeople } from '../../../../test/fakes/people.ts';
import { as, raw } from '../testing.ts';
import { byteRange } from './ranges.ts';

/**
 * Starts a server with one agent and its chat. `upload` returns the address of the new attachment,
 * not its id, and fails the test at once if the upload is refused.
 */
async function withChat(options: Parameters<typeof startWithPeople>[0] = {}) {
  const server = await startWithPeople(options);
  const { agent, chat } = testAgent(server.engine.store);
  const upload = async (name: string, type: string, body: string) => {
    const path = `/api/chats/${chat.id}/attachments`;
    const answer = await raw(server, path, {
      method: 'POST',
      body,
      'content-type': type,
      'x-filename': name,
    });
    expect(answer).toMatchObject({ status: 200, body: { id: expect.any(String) } });
    return `/api/attachments/${(answer.body as { id: string }).id}`;
  };
  return { server, agent, chat, upload };
}

/** The files below a folder that this process has open. */
function openBelow(folder: string): string[] {
  return readdirSync('/proc/self/fd').flatMap((fd) => {
    try {
      const path = readlinkSync(`/proc/self/fd/${fd}`);
      return path.startsWith(folder) ? [path] : [];
    } catch {
      // A descriptor can be closed between the listing and this read, as is the one that
      // `readdirSync` used itself. It no longer counts as open.
      return [];
    }
  });
}

// Null stands for the whole file: no header, no positions, several parts, or a space that the
// pattern does not allow. `bytes=-50` asks for the last 50 of 200 bytes, so it starts at 200 - 50
// = 150 and ends at 199. `bytes=-500` would start at -300 and is raised to 0. `bytes=-0` starts at
// 200, which is already past the end, and in an empty file even position 0 is.
it.each<[string | undefined, number, ReturnType<typeof byteRange>]>([
  [undefined, 200, null],
  ['bytes=-', 200, null],
  ['bytes=0-1,5-6', 200, null],
  ['bytes= 0-1', 200, null],
  ['bytes=0-0', 200, { first: 0, last: 0 }],
  ['bytes=150-', 200, { first: 150, last: 199 }],
  ['bytes=150-999', 200, { first: 150, last: 199 }],
  ['bytes=-50', 200, { first: 150, last: 199 }],
  ['bytes=-500', 200, { first: 0, last: 199 }],
  ['bytes=-0', 200, 'unsatisfiable'],
  ['bytes=5-3', 200, 'unsatisfiable'],
  ['bytes=200-', 200, 'unsatisfiable'],
  ['bytes=0-', 0, 'unsatisfiable'],
])('the range %s of %i bytes', (header, size, range) => {
  expect(byteRange(header, size)).toEqual(range);
});

it('sends the requested part of an attachment', async () => {
  const { server, upload } = await withChat();
  // Makes 200 bytes in which each position's last digit is its content, so the last four, 196 to
  // 199, read 6789.
  const path = await upload('ton.mp3', 'audio/mpeg', '0123456789'.repeat(20));
  expect(await raw(server, path, { range: 'bytes=-4' })).toMatchObject({
    status: 206,
    body: '6789',
    headers: { 'content-range': 'bytes 196-199/200', 'content-length': '4', 'accept-ranges': 'bytes' },
  });
  const refused = await raw(server, path, { range: 'bytes=200-' });
  expect(refused).toMatchObject({ status: 416, body: '', headers: { 'content-range': 'bytes */200' } });
  // A 416 carries only the range information, none of the headers that describe the file.
  expect(refused.headers).not.toHaveProperty('content-disposition');
  // Several parts in one request are not supported, so the whole file comes with 200 instead of an
  // error.
  expect(await raw(server, path, { range: 'bytes=0-1,3-4' })).toMatchObject({
    status: 200,
    headers: { 'content-length': '200', 'cache-control': 'private, max-age=86400' },
  });
  // The agent can empty the file at any time.
  writeFileSync(server.engine.attachments.path(path.slice(path.lastIndexOf('/') + 1)).path, '');
  // The size is taken from the opened file, not from the upload. For an empty file the last
  // position would be -1, so the answer is written without a stream.
  expect(await raw(server, path)).toMatchObject({
    status: 200,
    body: '',
    headers: { 'content-length': '0' },
  });
  // With a range the same empty file gives 416, because position 0 is not below the size 0.
  expect(await raw(server, path, { range: 'bytes=0-' })).toMatchObject({
    status: 416,
    headers: { 'content-range': 'bytes */0' },
  });
});

// In windows-1252 the byte 0xFC is ü and 0x80 is the euro sign. Neither forms valid UTF-8 here,
// which lets the server tell the two encodings apart.
it.each([
  ['utf-8', Buffer.from('Müller: 1.250,50 €')],
  ['windows-1252', Buffer.from('M\xfcller: 1.250,50 \x80', 'latin1')],
])('a browser tab shows the umlauts of a text in %s', async (charset, text) => {
  const { server, agent, chat, upload } = await withChat();
  const { attachments, daemonOptions, store } = server.engine;
  const attachment = await upload('Angebot.txt', 'text/plain', 'x');
  const { path } = attachments.path(attachment.slice(attachment.lastIndexOf('/') + 1));
  // Replaces the uploaded content on disk, so the charset can only come from the bytes read at the
  // request.
  writeFileSync(path, text);
  const place = { field: 'attachments', value: path, path, anchor: daemonOptions.dataDir };
  // Size and checksum have to fit the text, because a file of a card that differs from its record
  // is refused.
  const file = {
    ...place,
    name: 'Angebot.txt',
    mime: 'text/plain',
    size: text.length,
    sha256: sha256Hex(text),
  };
  store.writeSetting(approvalFilesKey('apr_1'), JSON.stringify([file]));
  const card = { type: 'approval', approvalId: 'apr_1', taskId: null, status: 'open' };
  const message = putMessage(store, chat.id, { author: 'agent', agentId: agent.id, card });
  // Both routes have to find the charset: the attachment itself, and the same file as part of an
  // approval card.
  for (const address of [attachment, `/api/messages/${message}/file?n=0`]) {
    const { status, headers } = await raw(server, address);
    expect([status, headers['content-type']]).toEqual([200, `text/plain; charset=${charset}`]);
  }
});

it("shows only attachments that can't run scripts in the app's origin", async () => {
  const { server, upload } = await withChat();
  // The body is the same in each case, so only name, type, query and `sec-fetch-dest` decide. An
  // SVG stays a sandboxed download even if it is sent as `image/png`. An HTML page is shown only
  // inside an iframe and only if it was uploaded as `text/html`; opened as a document of its own,
  // it is downloaded.
  const cases: [name: string, type: string, headers: Record<string, string>, query: string, shown: string][] =
    [
      ['bild.png', 'image/png', {}, '', 'inline'],
      ['bild.png', 'image/png', {}, '?download', 'attachment'],
      ['clip.webp', 'application/octet-stream', {}, '', 'inline'],
      ['seite.svg', 'image/svg+xml', {}, '', 'attachment sandboxed'],
      ['seite.svg', 'image/png', {}, '', 'attachment sandboxed'],
      ['seite.html', 'text/html', { 'sec-fetch-dest': 'iframe' }, '', 'inline sandboxed'],
      ['seite.html', 'text/html', { 'sec-fetch-dest': 'document' }, '', 'attachment sandboxed'],
      ['seite.html', 'text/plain', { 'sec-fetch-dest': 'iframe' }, '', 'attachment sandboxed'],
    ];
  for (const [name, type, headers, query, shown] of cases) {
    const { status, headers: sent } = await raw(server, (await upload(name, type, '<b>')) + query, headers);
    const policy = sent['content-security-policy'];
    // The policy is either missing or exactly the one for artifacts, so the word "sandboxed" below
    // can stand for it.
    expect([undefined, ARTIFACT_CSP_HEADER]).toContain(policy);
    const how = String(sent['content-disposition']).split(';')[0];
    // Name and type are compared as well, so that a failure shows which case it was.
    expect([name, type, status, `${how}${policy ? ' sandboxed' : ''}`]).toEqual([name, type, 200, shown]);
    // The answer depends on `sec-fetch-dest`. Without `vary`, a cache could give the inline page
    // meant for an iframe to a request for a document.
    expect(sent).toMatchObject({ 'x-content-type-options': 'nosniff', vary: 'sec-fetch-dest' });
  }
});

it('refuses uploads to a deleted chat and to the chat of a deleted agent', async () => {
  const { engine, owner } = await startWithPeople();
  const { agent, chat } = createAgent(engine, { name: 'Ida', role: 'Rechnet' });
  // Only the agent is archived here. Its chat must refuse uploads too, with a text that names the
  // agent as the reason.
  await archiveAgent(engine, agent.id);
  const round = testRound(engine.store, owner.id, [], []);
  await deleteChat(engine, round);
  for (const [id, error] of [
    [chat.id, 'Dieser Agent wurde gelöscht.'],
    [round, 'Dieser Chat wurde gelöscht.'],
  ]) {
    // 410 tells the sender that the chat is gone for good, unlike the 404 for a chat that they
    // can't see.
    expect(await owner.api('POST', `/api/chats/${id}/attachments`, 'x')).toMatchObject({
      status: 410,
      body: { error },
    });
  }
});

it('accepts attachments from people who can see the chat, and from no page of another origin', async () => {
  const { server, chat } = await withChat();
  const path = `/api/chats/${chat.id}/attachments`;
  const post = (headers: Record<string, string>, body = 'abc') =>
    raw(server, path, { method: 'POST', body, ...headers });
  // `%E0` alone is not valid percent-encoded UTF-8, so decoding it fails. The upload must still
  // succeed and keep the name in some form. Without a content type, the file counts as
  // `application/octet-stream`.
  expect(await post({ 'x-filename': '%E0', ...as(server.owner) })).toMatchObject({
    body: { name: expect.stringContaining('E0'), mime: 'application/octet-stream', size: 3 },
  });
  // Mia can't see this chat, and the answer does not reveal that it exists.
  expect(await post(as(server.mia))).toMatchObject({ status: 404, body: { error: 'Chat nicht gefunden' } });
  expect(await post({ origin: 'http://evil.example' })).toMatchObject({
    status: 403,
    body: { error: 'Fremder Ursprung' },
  });
  // One byte above 25 MB, that is 26,214,401 bytes.
  expect(await post({}, 'x'.repeat(25 * 1024 * 1024 + 1))).toMatchObject({
    status: 413,
    body: { error: 'Zu groß (max. 25,0 MB)' },
  });
});

it('refuses an attachment if its sender loses access during the upload', async () => {
  const server = await startWithPeople();
  const { store, devices } = server.engine;
  const round = testRound(store, server.owner.id, [server.mia.id, server.tom.id]);
  const check = vi.spyOn(devices, 'check');
  // Runs `meanwhile` in the middle of an upload and returns the status of the answer. The request
  // announces two bytes and first sends one, so the server can't finish before the change has been
  // made.
  const during = async (person: Person, meanwhile: () => unknown) => {
    // Calls from an earlier upload would otherwise end the wait below too soon.
    check.mockClear();
    const sent = send(`${server.url}/api/chats/${round}/attachments`, {
      method: 'POST',
      headers: { ...as(person), 'content-length': 2 },
    });
    sent.write('a');
    // The server has started to check the sender once this was called. A change made before that
    // would test only the first check, not the one after the body.
    await vi.waitFor(() => expect(check).toHaveBeenCalled());
    meanwhile();
    sent.end('b');
    const [response] = await once(sent, 'response');
    // Discards the body, because an unread response would keep its connection busy.
    response.resume();
    return response.statusCode;
  };
  // The undisturbed upload shows that Mia has access at first, so the 404 in the next line comes
  // from her removal.
  expect(await during(server.mia, () => {})).toBe(200);
  expect(await during(server.mia, () => store.setRoundPerson(round, server.mia.id, false))).toBe(404);
  // A revoked device gives 401, because the sender is no longer known at all. Losing only the chat
  // gives 404.
  expect(await during(server.tom, () => devices.revoked(server.tom.device.id))).toBe(401);
});

it('passes on the length of a voice memo, and reports why the upload failed', async () => {
  const { server, chat } = await withChat();
  // The rejected upload stores nothing, but the spy still records its arguments. One request can
  // therefore check both the values passed on and the report of the error.
  const upload = vi.spyOn(server.engine.attachments, 'upload').mockRejectedValue(new Error('Platte voll'));
  const log = vi.spyOn(console, 'error').mockImplementation(() => {});
  const answer = await raw(server, `/api/chats/${chat.id}/attachments`, {
    method: 'POST',
    body: 'abc',
    'content-type': 'audio/webm',
    'x-filename': 'M%C3%A4rz.webm',
    'x-voice-memo': '1',
    'x-duration-ms': '1500',
  });
  expect(answer).toMatchObject({ status: 500, body: { error: 'Platte voll' } });
  expect(log).toHaveBeenCalledWith('[norvd] anhang', expect.stringContaining('Platte voll'));
  // The headers arrive as text: the name is percent-decoded, `1` becomes true and `1500` a number.
  expect(upload).toHaveBeenCalledWith(chat.id, {
    name: 'März.webm',
    mime: 'audio/webm',
    data: Buffer.from('abc'),
    voice: true,
    durationMs: 1500,
  });
});

it('closes the file if the client disconnects in the middle', async () => {
  const { server, chat } = await withChat();
  const { engine } = server;
  const { id } = await engine.attachments.upload(chat.id, {
    name: 'film.mp4',
    mime: 'video/mp4',
    data: Buffer.alloc(20_000_000),
    voice: false,
    durationMs: null,
  });
  const folder = dirname(engine.attachments.path(id).path);
  const { port } = new URL(server.url);
  // Plain sockets give control over reading. Each one pauses after its first data, which leaves
  // its answer unfinished and the file open.
  const readers = Array.from({ length: 10 }, () => {
    const socket = connect(Number(port), '127.0.0.1');
    socket.write(`GET /api/attachments/${id} HTTP/1.1\r\nHost: 127.0.0.1\r\n\r\n`);
    return new Promise<typeof socket>((resolve) => socket.once('data', () => resolve(socket.pause())));
  });
  const sockets = await Promise.all(readers);
  // Without this check, the test would also pass if the files had been sent completely and closed
  // before the disconnect.
  expect(openBelow(folder)).toHaveLength(10);
  for (const socket of sockets) socket.destroy();
  // The server notices a disconnect only after a while, so the descriptors are polled instead of
  // checked once.
  await vi.waitFor(() => expect(openBelow(folder)).toEqual([]), 10_000);
  // Answers without a body must close the file as well.
  await raw(server, `/api/attachments/${id}`, { range: 'bytes=5-3' });
  await vi.waitFor(() => expect(openBelow(folder)).toEqual([]), 10_000);
});

it("sends a task's files with their types, to people who can see its chat", async () => {
  const { server, agent, chat } = await withChat();
  const { engine } = server;
  const task = engine.store.createTask({
    workspaceId: engine.workspaceId,
    title: 'Bericht',
    description: '',
    agentId: agent.id,
    chatId: chat.id,
  });
  const folder = engine.tasks.folder(agent.id, task.id);
  mkdirSync(folder, { recursive: true });
  // In Latin-1, ü and ß are single bytes that are not valid UTF-8 here, so any conversion on the
  // way would change them.
  const latin1 = Buffer.from('<p>Grüße</p>', 'latin1');
  writeFileSync(join(folder, 'alt.html'), latin1);
  writeFileSync(join(folder, 'Ü & b.md'), '# Ü');
  writeFileSync(join(folder, 'index.HTML'), '<p>');
  writeFileSync(join(folder, 'groß.html'), 'x'.repeat(4_000_001));
  // The name must be encoded, since the `&` in `Ü & b.md` would otherwise end the parameter.
  const file = (name: string, more = '') =>
    `/api/tasks/${task.id}/file?name=${encodeURIComponent(name)}${more}`;

  // Markdown is sent as plain text. The file name in the header is encoded as UTF-8, so Ü becomes
  // `%C3%9C` and the space `%20`.
  expect(await raw(server, file('Ü & b.md', '&download'))).toMatchObject({
    status: 200,
    body: '# Ü',
    headers: {
      'content-type': 'text/plain; charset=utf-8',
      'content-disposition': "attachment; filename*=UTF-8''%C3%9C%20%26%20b.md",
      'cross-origin-resource-policy': 'same-origin',
      'x-content-type-options': 'nosniff',
    },
  });
  // The ending is in capitals, and the page must still get the sandbox policy.
  expect(await raw(server, file('index.HTML'))).toMatchObject({
    headers: { 'content-type': 'application/octet-stream', 'content-security-policy': ARTIFACT_CSP_HEADER },
  });
  expect((await raw(server, file('groß.html'))).body).toHaveLength(4_000_001);
  // Uses `fetch` to compare the raw bytes, because reading the body as text would replace the
  // invalid ones.
  const page = await fetch(server.url + file('alt.html'));
  expect(Buffer.from(await page.arrayBuffer())).toEqual(latin1);
  expect(await raw(server, file('alt.html'), as(server.mia))).toMatchObject({
    status: 404,
    body: { error: 'Datei nicht gefunden' },
  });
  // Covers all requests above, including the refused one: none may leave a file open.
  await vi.waitFor(() => expect(openBelow(folder)).toEqual([]), 10_000);
});

it('sends the files of a mail card unchanged to those who may decide it, until they change', async () => {
  const { server, agent } = await withChat();
  const { store, daemonOptions } = server.engine;
  // The round belongs to Mia, and Tom is only a member. He can see the card but may not decide it,
  // hence his 403 below.
  const round = testRound(store, server.mia.id, [server.tom.id], [agent.id]);
  // The placeholder and the stylesheet link must arrive as written, since the person decides about
  // exactly these bytes.
  const page = '<p>{{norv}}</p><link rel="stylesheet" href="norv.css">';
  // Both files have the same name but lie in different folders and end in 0 or 1. Only the
  // position `n` can tell them apart.
  const files = ['alt', 'neu'].map((folder, number) => {
    const path = join(daemonOptions.dataDir, folder, 'Angebot Weber.html');
    const text = page + number;
    mkdirSync(dirname(path));
    writeFileSync(path, text);
    // The text is pure ASCII, so its length in characters is also its size in bytes.
    const { length: size } = text;
    const place = { field: 'attachments', value: path, path, anchor: daemonOptions.dataDir };
    return { ...place, name: 'Angebot Weber.html', mime: 'text/html', size, sha256: sha256Hex(text) };
  });
  store.writeSetting(approvalFilesKey('apr_1'), JSON.stringify(files));
  const card = { type: 'approval', approvalId: 'apr_1', taskId: null, status: 'open' };
  const message = putMessage(store, round, { author: 'agent', card });
  const get = (number: number, person = server.mia) =>
    raw(server, `/api/messages/${message}/file?n=${number}`, as(person));

  expect(await get(0)).toMatchObject({ status: 200, body: `${page}0` });
  expect(await get(1)).toMatchObject({
    body: `${page}1`,
    headers: { 'content-security-policy': ARTIFACT_CSP_HEADER },
  });
  // There are two files, 0 and 1, so 2 is the first number without one.
  expect((await get(2)).status).toBe(404);
  expect((await get(0, server.tom)).status).toBe(403);

  // The content no longer fits the recorded checksum. While the card is open, the text warns that
  // the file won't be sent this way.
  writeFileSync(files[0]!.path, 'anders');
  const changed = { error: 'Die Datei wurde inzwischen geändert. So geht sie nicht raus.' };
  expect(await get(0)).toMatchObject({ status: 409, body: changed });
  // Once the card has been decided, that warning makes no sense, so the answer only says that the
  // file has changed.
  store.updateMessage(message, { card: { ...card, status: 'approved' } as Card });
  expect(await get(0)).toMatchObject({ body: { error: 'Die Datei wurde seitdem geändert.' } });
});

it('sends artifacts as sandboxed pages, or as source text', async () => {
  const { server, agent, chat } = await withChat();
  const { store } = server.engine;
  // Stands in for reading from disk. Version 3 is used if the route asks for none, so `v3` in a
  // file name shows that the current version was requested.
  const read = vi.fn((id: string, version = 3) => {
    const artifact = store.artifact(id);
    if (!artifact) throw new Error(`No ${id}`);
    return { artifact, version, path: '', content: '# Text' };
  });
  Object.assign(server.engine.artifacts, { read });
  for (const kind of ['html', 'markdown'] as const) {
    // The title contains characters that are not allowed in file names. Each run of them becomes
    // one hyphen, so `"?` at the end gives a single one.
    const values = { id: `art_${kind}`, kind, title: 'A/B: "Plan"?', path: `/${kind}`, bytes: 1 };
    store.createArtifact({ ...values, agentId: agent.id, chatId: chat.id });
  }
  const ask = async (path: string) => {
    const { headers } = await raw(server, `/api/artifacts/${path}`);
    // Splits the header into how the file is shown and its encoded name.
    const [how, name = ''] = String(headers['content-disposition']).split("; filename*=UTF-8''");
    return [headers['content-type'], how, decodeURIComponent(name), headers['content-security-policy']];
  };
  expect(await ask('art_html/raw?v=0')).toEqual([
    'text/html; charset=utf-8',
    'inline',
    'A-B- -Plan--v3.html',
    ARTIFACT_CSP_HEADER,
  ]);
  expect(await ask('art_markdown/raw?v=1')).toEqual([
    'text/plain; charset=utf-8',
    'inline',
    'A-B- -Plan-.md',
    undefined,
  ]);
  expect((await ask('art_markdown/raw?v=abc&download')).slice(0, 2)).toEqual([
    'text/markdown; charset=utf-8',
    'attachment',
  ]);
  // `v=0` and `v=abc` are no versions, so the route asks for the current one. Only `v=1` is passed
  // on.
  expect(read.mock.calls.map(([, version]) => version)).toEqual([undefined, 1, undefined]);
});

it('a page outside of the viewer has all entries of a long list', async () => {
  const { server } = await withChat();
  const { engine } = server;
  const { id } = await saveLivePage(engine, { datasets: { orders: {} } });
  configureHook(engine.share, id, { dataset: 'orders', mode: 'append' }, OWNER_ID);
  const orders = Array.from({ length: 500 }, (_, number) => ({ number }));
  // Writes 500 entries and then one more, which makes the list one longer than what the page in
  // the viewer gets.
  for (const part of [orders, [{ number: 500 }]])
    writeDataset(engine.live, id, 'orders', 'append', part, { origin: 'webhook', actor: 'webhook' });
  // Counts the entries in the JSON that is embedded in the page. If the page has no such data, the
  // result is undefined and the comparison fails.
  const count = async (query: string) => {
    const { body } = await raw(server, `/api/artifacts/${id}/raw?${query}`);
    return JSON.parse(/id="norv-data">(.*?)<\/script>/.exec(String(body))?.[1] ?? '{}').data?.orders.length;
  };
  // A download has no viewer to fetch the rest from, so it needs all 501. The page with `bridge`
  // starts with 500.
  expect([await count('download'), await count('bridge=12345678')]).toEqual([501, 500]);
});

// The first script names its only dataset literally, so `intern` can be left out of the file. A
// name in a variable or `*` could mean any dataset, so both are embedded.
it.each([
  ["norv.subscribe('prices', draw)", ['prices']],
  ["norv.set('prices', 1); for (const name in LISTS) norv.subscribe(name, draw)", ['prices', 'intern']],
  ["norv.subscribe('*', draw); draw(norv.data('prices'))", ['prices', 'intern']],
])('a downloaded page with %s has only the data that it can show', async (script, expected) => {
  const { server } = await withChat();
  const schema = { datasets: { prices: {}, intern: {} } };
  const { id } = await saveLivePage(server.engine, schema, { content: `<script>${script}</script>` });
  for (const name of ['prices', 'intern'])
    writeDataset(server.engine.live, id, name, 'set', 'Maier zahlt nie', { origin: 'agent', actor: null });
  const { body } = await raw(server, `/api/artifacts/${id}/raw?download`);
  const embedded = JSON.parse(/id="norv-data">(.*?)<\/script>/.exec(String(body))?.[1] ?? '{}');
  expect(Object.keys(embedded.data)).toEqual(expected);
});

it('a deleted artifact is reported as deleted to those who could see it', async () => {
  const { server, agent, chat } = await withChat();
  const { store } = server.engine;
  store.createArtifact({
    id: 'art_1',
    agentId: agent.id,
    chatId: chat.id,
    title: 'Seite',
    kind: 'html',
    path: '/art_1.html',
    bytes: 1,
  });
  store.deleteArtifact('art_1');
  // The answer is a page, not JSON, and carries the same sandbox policy as the artifact did.
  // `no-store` keeps caches from holding on to it.
  expect(await raw(server, '/api/artifacts/art_1/raw')).toMatchObject({
    status: 410,
    body: expect.stringContaining('Dieses Artefakt wurde gelöscht.'),
    headers: { 'content-security-policy': ARTIFACT_CSP_HEADER, 'cache-control': 'no-store' },
  });
  // Mia could not see the artifact before, so she must not learn that it existed.
  expect(await raw(server, '/api/artifacts/art_1/raw', as(server.mia))).toMatchObject({
    status: 404,
    body: { error: 'Artefakt nicht gefunden' },
  });
});

it('proxies must not store screenshots', async () => {
  const { server, agent } = await withChat();
  const { store, daemonOptions } = server.engine;
  const path = join(daemonOptions.dataDir, '1.jpg');
  writeFileSync(path, 'JPEG');
  const shown = store.addScreen({ taskId: null, agentId: agent.id, title: 'Suche', path });
  // This record points to a file that does not exist, like a screenshot that has been removed from
  // disk.
  const gone = store.addScreen({ taskId: null, agentId: agent.id, title: 'Suche', path: `${path}.gone` });
  const ask = (id: string, who: Record<string, string> = {}) => raw(server, `/api/screens/${id}`, who);
  // `private` keeps shared caches out, while the person's own browser may store the image for a
  // day, 86,400 seconds.
  expect(await ask(shown.id)).toMatchObject({
    status: 200,
    body: 'JPEG',
    headers: { 'content-type': 'image/jpeg', 'cache-control': 'private, max-age=86400, immutable' },
  });
  // A missing file and a missing permission give the same answer, so it does not show which
  // screenshots exist.
  const missing = { status: 404, body: { error: 'Bild nicht gefunden' } };
  expect(await ask(gone.id)).toMatchObject(missing);
  expect(await ask(shown.id, as(server.mia))).toMatchObject(missing);
});
