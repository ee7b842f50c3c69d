/*
 * Runs `McpClient` against a tool server over HTTP and checks what callers get from good, bad,
 * endless and missing answers. `setUp` returns a client that is not yet connected, while
 * `answering` connects it first and only then replaces the server's answers, so a fault hits the
 * call under test and not the handshake. Many tests compare whole messages, since these may be
 * shown and must not contain access values.
 */
import type { ServerResponse } from 'node:http';
import { expect, it, onTestFinished, vi } from 'vitest';
import { BlockedTarget, guardedFetch } from '#base/net-guard/index.ts';
import { startToolServer, type ToolServerSettings } from '../../../../../test/fakes/services/tool-server.ts';
import { McpClient } from './index.ts';
import type { HttpTarget } from './types.ts';

const TOKEN = 'q7Zr2mXv9LpT4wKd8NbY3hFs';
const STREAM = { 'content-type': 'text/event-stream' };

/**
 * `target` is spread last, so a test can replace the URL, the headers or `fetch`. The server
 * closes after the test, but the client is left as it is.
 */
async function setUp(
  settings: Partial<ToolServerSettings> = {},
  target: Partial<HttpTarget> = {},
  ms?: number,
) {
  const server = await startToolServer(settings);
  const client = new McpClient({ transport: 'http', url: server.url, headers: {}, ...target }, ms);
  onTestFinished(server.close);
  return { server, client };
}

/** Creates a connected client. All its further requests get this answer. */
async function answering(answer: (response: ServerResponse) => void, target?: Partial<HttpTarget>) {
  const { server, client } = await setUp({}, target);
  await client.connect();
  // Set after `connect`, or the bad answer would already meet the initialisation. `answer` runs
  // anew for each request, so a test can change its answer between calls.
  server.intercept = (_request, response) => {
    answer(response);
    return true;
  };
  return client;
}

/**
 * Writes 1 MiB and then another whenever the buffer has drained, so the body ends only when the
 * client hangs up. It has no line breaks, hence no end of an event either.
 */
function writeForever(response: ServerResponse): void {
  const chunk = Buffer.alloc(1 << 20, 'x ');
  response.on('drain', () => response.write(chunk)).write(chunk);
}

/**
 * Turns the rejection into a value, so that message, code and identity can be checked. If the
 * promise resolves, `unreachable` throws, and the second handler of the same `then` does not catch
 * that.
 */
function failure(promise: Promise<unknown>): Promise<Error> {
  return promise.then(
    () => expect.unreachable(),
    (error) => error,
  );
}

it.each(['json', 'stream'] as const)('initialises once, pages and ends its session (%s)', async (answers) => {
  const tools = ['a', 'b', 'c'].map((name) => ({ name }));
  // The server expects `TOKEN`, so the token from `auth` has to win over the old `Authorization`
  // header given here. The `Accept` header is kept as given.
  const headers = { Accept: 'text/event-stream, application/json', Authorization: 'Bearer alt' };
  const auth = { token: async () => TOKEN };
  const { server, client } = await setUp({ answers, tools, pageSize: 2, token: TOKEN }, { headers, auth });

  // Both calls start before there is a connection and must share one initialisation. With two
  // tools a page, the three tools need a second page.
  const [listed, result] = await Promise.all([client.tools(), client.invoke('b', { text: 'Grüße' })]);
  expect(listed.map(({ name }) => name)).toEqual(['a', 'b', 'c']);
  expect(result).toEqual({ content: [{ type: 'text', text: '{"text":"Grüße"}' }], isError: false });
  expect(server.requests.filter(({ rpc }) => rpc === 'initialize')).toHaveLength(1);
  expect(server.requests.at(-1)?.headers).toMatchObject({
    accept: headers.Accept,
    'mcp-protocol-version': '2025-06-18',
  });

  await client.close();
  expect([client.open, server.sessions.size]).toEqual([false, 0]);
  // Closing is not final: the next call works again.
  expect(await client.tools()).toHaveLength(3);
});

it('repeats a request once after a 401, with a renewed token', async () => {
  const token = vi.fn(async (renew: boolean) => (renew ? `${TOKEN}-neu` : TOKEN));
  const { server, client } = await setUp({ token: TOKEN }, { auth: { token }, secrets: ['kurz'] });
  await client.connect();
  // The client still holds the old token, so its next request meets a 401.
  server.token = `${TOKEN}-neu`;
  await client.invoke('echo');
  expect(server.calls).toHaveLength(1);
  // The replaced token still counts as a leak after the renewal. "kurz" does not, although it is
  // listed in `secrets`.
  expect([client.leaks(`a ${TOKEN}`), client.leaks('kurz')]).toEqual([true, false]);
  // The renewed token begins with the old one. Masking the shorter value first would leave
  // "•••-neu".
  expect(client.clean(`a ${TOKEN}-neu`)).toBe('a •••');

  server.token = 'gesperrt';
  token.mockClear();
  expect(await failure(client.invoke('echo'))).toMatchObject({
    message: 'Zugang abgelehnt (HTTP 401) — Anmeldung prüfen. invalid_token',
    code: 401,
  });
  // One attempt with the current token and one with a renewed one, then the client gives up.
  expect(token.mock.calls).toEqual([[false], [true]]);

  const signInRequired = new Error('Anmeldung nötig');
  token.mockRejectedValue(signInRequired);
  // `toBe` asks for the same object: an error from the token callback is not wrapped in an
  // `McpError`.
  expect(await failure(client.invoke('echo'))).toBe(signInRequired);
});

// A 400 that mentions the session id, in any case of letters, is reported like a 404 with a lost
// session. The limit of 40 MiB is 41,943,040 bytes, shown as 41943 kB. The endless answer without
// stream headers meets this limit, the one with them the limit for a single event.
it.each<[string, number | undefined, (response: ServerResponse) => void]>([
  ['Zugang abgelehnt (HTTP 403) — Token prüfen.', 403, (r) => r.writeHead(403).end()],
  ['Sitzung beim Server abgelaufen', 404, (r) => r.writeHead(404).end()],
  ['Sitzung beim Server abgelaufen', 404, (r) => r.writeHead(400).end('No valid SESSION ID')],
  ['HTTP 400: kaputt', 400, (r) => r.writeHead(400).end('kaputt')],
  [`HTTP 500: ${'x '.repeat(150).trim()}`, 500, (r) => writeForever(r.writeHead(500))],
  ['Antwort zu groß (über 41943 kB)', undefined, writeForever],
  ['SSE-Ereignis zu groß (über 40 MiB ohne Ende)', undefined, (r) => writeForever(r.writeHead(200, STREAM))],
  [
    'Server hat die Antwort nicht geliefert (SSE-Stream beendet)',
    undefined,
    (r) => r.writeHead(200, STREAM).end('data: {}\n\n'),
  ],
  ['Server nicht erreichbar: UND_ERR_SOCKET', undefined, (r) => r.write('{', () => r.destroy())],
  ['Antwort ist kein gültiges JSON', undefined, (r) => r.end(TOKEN)],
  ['Ungültige Antwort des Servers', undefined, (r) => r.end('null')],
  ['Fehler des Servers', undefined, (r) => r.end('{"error":{}}')],
  ['falsch: •••', -32602, (r) => r.end(`{"error":{"code":-32602,"message":"falsch: ${TOKEN}"}}`)],
])('reports a bad answer as "%s"', async (message, code, answer) => {
  const client = await answering(answer, { secrets: [TOKEN] });
  // Subclasses such as `ConnectionLost` inherit the name "McpError", so the check holds for them
  // too.
  expect(await failure(client.invoke('echo'))).toMatchObject({ name: 'McpError', message, code });
});

it('reports a 404 without a session as an ordinary failure', async () => {
  const { client } = await setUp({
    // `end()` returns the response, which `Boolean` turns into the `true` that an interceptor
    // returns.
    intercept: (_request, response) => Boolean(response.writeHead(404).end()),
  });
  expect(await failure(client.connect())).toMatchObject({ message: 'HTTP 404', code: 404 });
  expect(client.open).toBe(false);
});

it('masks a token that a long error body repeats, even where the text is cut', async () => {
  // The first token takes up characters 287 to 310, so a cut at about 300 falls inside it. If the
  // text were cut before masking, the remaining piece would no longer be recognised.
  const body = `${'x'.repeat(285)} ${`${TOKEN} `.repeat(800)}`;
  const client = await answering((r) => r.writeHead(401).end(body), { auth: { token: async () => TOKEN } });
  const { message } = await failure(client.invoke('echo'));
  expect(message).toContain('x •••');
  // Looks for the first four characters only, so a fragment of the token fails as well.
  expect(message).not.toContain(TOKEN.slice(0, 4));
});

// The header value contains a line break, and the platform's error quotes it without the outer
// white space, so the mask must fit that form too. The last row fails only while the body is read
// and must still give the guard's own message.
it.each<[Partial<HttpTarget>, RegExp]>([
  [{ url: 'http://127.0.0.1:4/mcp' }, /^ECONNREFUSED$/],
  [{ headers: { 'x-key': ` ${TOKEN}\nzwei\n` } }, /"•••" is an invalid header value/],
  [{ fetch: guardedFetch }, /^Ziel nicht erlaubt: /],
  [
    {
      fetch: async () =>
        new Response(
          new ReadableStream({ pull: (body) => body.error(new BlockedTarget('Antwort zu groß')) }),
        ),
    },
    /^Antwort zu groß$/,
  ],
])('says why a server is unreachable: %o', async (target, reason) => {
  const { client } = await setUp({}, target);
  const { message } = await failure(client.connect());
  // Without the expected prefix the second part is undefined, and `toMatch` fails.
  expect(message.split('Server nicht erreichbar: ')[1]).toMatch(reason);
});

it('drops malformed tools, and stops listing after 50 pages', async () => {
  let result: unknown = null;
  const client = await answering((response) => response.end(JSON.stringify({ result })));
  expect(await client.tools()).toEqual([]);
  // `tools` that is no list counts as empty, unusable content items are dropped, and `isError: 1`
  // becomes `true`.
  result = { tools: 'echo', content: [null, 'text', {}, { type: 'text', text: 'a' }], isError: 1 };
  expect(await client.tools()).toEqual([]);
  expect(await client.invoke('echo')).toEqual({ content: [{ type: 'text', text: 'a' }], isError: true });

  const tool = {
    name: 'a',
    description: 7,
    inputSchema: [],
    annotations: { readOnlyHint: 'false' },
    extra: 1,
  };
  result = { tools: [null, { name: 7 }, { name: '' }, tool], nextCursor: 'weiter' };
  // Fields of the wrong type are dropped one by one, and the unknown `extra` stays. The text
  // 'false' must not survive as a hint, since it would be truthy. The cursor never ends, so 50
  // pages with one usable tool each give 50 equal entries.
  expect(await client.tools()).toEqual(Array(50).fill({ name: 'a', annotations: {}, extra: 1 }));
});

it('times out while the body is read', async () => {
  // Status and a comment arrive at once, then nothing more, so the time limit has to cover the
  // body as well. The 600 ms are rounded to "1 s" in the message.
  const client = await answering((response) => response.writeHead(200, STREAM).write(': still\n\n'));
  await expect(client.invoke('echo', {}, undefined, 600)).rejects.toThrow(
    'Zeitüberschreitung nach 1 s (tools/call)',
  );
});

it('fails to connect when the server never answers the notification', async () => {
  let requests = 0;
  // The first request is answered; later ones get a promise that never settles and ignores the
  // abort signal. Only a deadline that rejects by itself can end the wait.
  const fetch = async () => (requests++ ? new Promise<Response>(() => {}) : Response.json({ result: {} }));
  const { client } = await setUp({}, { fetch }, 1000);
  await expect(client.connect()).rejects.toThrow('Server antwortet nicht (notifications/initialized, 1 s)');
});

it.each(['abgebrochen', 'geschlossen'])('sends no call that was %s while connecting', async (message) => {
  const { server, client } = await setUp();
  const stop = new AbortController();
  // Not awaited, so that the abort or the closing comes while the connection is still being set
  // up.
  const call = client.invoke('echo', {}, stop.signal);
  if (message === 'abgebrochen') stop.abort();
  else await client.close();
  await expect(call).rejects.toThrow(message);
  expect(server.calls).toEqual([]);
  // An abort ends only the call, and the session stays for later ones. Closing ends the session
  // too.
  expect(server.sessions.size).toBe(message === 'abgebrochen' ? 1 : 0);
});

it('masks access values in an error result, also in their escaped forms', async () => {
  // The slash and the plus sign make the URL-encoded and the JSON-escaped form differ from the
  // plain one.
  const secret = `${TOKEN}/a+b`;
  const quoted = `${secret} ${encodeURIComponent(secret)} ${secret.replace('/', '\\/')}`;
  // Builds both the server's answer and the expected result, so the text and the structured
  // content must be masked alike.
  const failed = (text: string) => ({
    content: [{ type: 'text' as const, text }],
    structuredContent: { text },
    isError: true,
  });
  const { client } = await setUp(
    { tools: [{ name: 'a', run: () => failed(quoted) }] },
    { secrets: [secret] },
  );
  expect(await client.invoke('a')).toEqual(failed('••• ••• •••'));

  const refused = await answering((response) => response.writeHead(500).end(quoted), { secrets: [secret] });
  await expect(refused.invoke('a')).rejects.toThrow('HTTP 500: ••• ••• •••');
});

it('keeps the readable part of a result that is nested too deeply', async () => {
  // 20,000 nested objects, which can exhaust the stack of a function that walks them recursively.
  const deep = `${'{"a":'.repeat(20_000)}1${'}'.repeat(20_000)}`;
  const content = `[{"type":"text","text":"Gesendet"},{"type":"resource","resource":${deep}}]`;
  const client = await answering((response) =>
    response.end(`{"result":{"content":${content},"structuredContent":${deep}}}`),
  );
  // The deep resource and the deep structured content are left out, while the text stays and the
  // call counts as successful.
  expect(JSON.stringify(await client.invoke('a'))).toBe(
    '{"content":[{"type":"text","text":"Gesendet"}],"isError":false}',
  );
});

it('refuses a listing of more than 5,000 tools over all pages', async () => {
  // One page is within the limit; the second brings the sum to 6,000. Unlike the limit of 50
  // pages, which returns what it has, this one rejects.
  const tools = Array.from({ length: 3000 }, (_, index) => ({ name: `tool_${index}` }));
  const client = await answering((response) =>
    response.end(JSON.stringify({ result: { tools, nextCursor: 'next' } })),
  );
  await expect(client.tools()).rejects.toThrow('Zu viele Werkzeuge (über 5000)');
});
