/*
 * Checks what the built-in servers share, mostly with Gmail as the example: connecting, token
 * renewal, error texts, time-outs and aborts. Failures come back in two ways, and the tests keep
 * them apart. A clear refusal is a result with an error text, while a rejected promise means that
 * the connection failed, the call was stopped or the outcome is unknown. The last test covers the
 * argument helpers without a server.
 */
import { expect, it } from 'vitest';
import { clamp, list } from './arguments.ts';
import { BUILTIN_SERVER_IDS, builtinServer, toolContext } from './index.ts';
import { connectBuiltin, TOKEN } from './testing.ts';

const SEARCH = 'GET /gmail/v1/users/me/messages';

it.each(BUILTIN_SERVER_IDS)('%s lists its tools and finds the account', async (id) => {
  const { client, token } = await connectBuiltin(id);
  const server = builtinServer(id)!;
  const tools = await client.tools();
  expect(tools).toHaveLength(server.tools.length);
  // The function that carries out a tool must not show up in the list that clients see.
  expect(tools[0]).not.toHaveProperty('run');
  const answer = await toolContext(server, { token }, new AbortController().signal).request(
    server.account!.path,
  );
  expect(server.account!.pick(answer)).toBe('anna@example.com');
});

it('fails to connect when the probe fails', async () => {
  const { google, client } = await connectBuiltin('google-drive');
  // The first connection succeeded, so the client is closed and connects again, this time against
  // the failing probe.
  await client.close();
  google.routes['GET /drive/v3/about'] = Response.json({ error: { message: 'API aus' } }, { status: 403 });
  await expect(client.connect()).rejects.toMatchObject({ name: 'McpError', message: 'HTTP 403: API aus' });
});

it('renews the token once after a 401, and then fails the connection', async () => {
  const { google, call, token } = await connectBuiltin('google-gmail');
  // The fake now expects another token than the one in use, so the first request gets a 401 and
  // the renewed token succeeds.
  google.token = `${TOKEN}-neu`;
  expect(await call('gmail_search')).toEqual({ messages: [], more: false });
  google.token = 'gesperrt';
  await expect(call('gmail_search')).rejects.toMatchObject({
    name: 'McpError',
    message: 'Zugang abgelehnt (HTTP 401: Invalid Credentials) — Anmeldung prüfen.',
    code: 401,
  });
  // Two calls with two requests each: the refused one and a single repetition. A third attempt in
  // the second call would make it five.
  expect(google.requests).toHaveLength(4);

  const signInRequired = new Error('Anmeldung nötig');
  token.mockRejectedValue(signInRequired);
  // The very same error object must come through, not a wrapped copy, so that the caller can
  // recognise it.
  await expect(call('gmail_search')).rejects.toBe(signInRequired);
});

// The rows show how the message is made: error_description is used, the token is masked, line
// breaks shrink to one space, an empty body leaves the status alone, and an unreadable success is
// quoted up to 120 characters.
it.each([
  [400, '{"error":"invalid","error_description":"Falsch"}', 'HTTP 400: Falsch'],
  [502, `Bad\n\nGateway ${TOKEN}`, 'HTTP 502: Bad Gateway •••'],
  [502, '', 'HTTP 502'],
  [200, 'x'.repeat(200), `Gmail: unerwartete Antwort (${'x'.repeat(120)})`],
])('turns the answer %i into a failed result without repeating the request', async (status, body, error) => {
  const { google, call } = await connectBuiltin('google-gmail');
  google.routes[SEARCH] = new Response(body, { status });
  expect(await call('gmail_search')).toEqual({ error });
  expect(google.requests).toHaveLength(1);
});

// A 400 says that the mail was refused. After a 502 or an unreadable 200 it may have been sent,
// and a plain failure would invite a second sending.
it.each([
  [400, false],
  [502, true],
  [200, true],
])(
  'a mail without a clear answer does not count as failed, because it may be out (%i: %s)',
  async (status, isUnclear) => {
    const { google, client } = await connectBuiltin('google-gmail');
    google.routes['POST /gmail/v1/users/me/messages/send'] = new Response('Oh', { status });
    const sent = client.invoke('gmail_send', { to: 'a@example.com' });
    if (isUnclear) await expect(sent).rejects.toMatchObject({ name: 'McpError', code: undefined });
    else expect(await sent).toMatchObject({ isError: true });
  },
);

it('reports an unknown tool, a time-out, an abort and an unreachable provider', async () => {
  const { google, client, call } = await connectBuiltin('google-gmail');
  expect(await call('gmail_delete')).toEqual({ error: 'Unbekanntes Werkzeug: gmail_delete' });

  google.routes[SEARCH] = () => new Promise(() => {});
  // The limit is 600 ms, and the message rounds it to 1 s.
  await expect(client.invoke('gmail_search', {}, undefined, 600)).rejects.toThrow(
    'Zeitüberschreitung nach 1 s (gmail_search)',
  );
  const stop = new AbortController();
  // Aborting inside the route ensures that the request is already under way when the stop comes.
  google.routes[SEARCH] = () => new Promise(() => stop.abort(new Error('Stopp')));
  await expect(client.invoke('gmail_search', {}, stop.signal)).rejects.toThrow('Stopp');

  // Must stay last, since no route answers after the fake is closed.
  await google.close();
  expect((await call('gmail_search')).error).toMatch(/^Gmail nicht erreichbar: [A-Z_]+$/);
});

it('sends no mail when the run is stopped while the token is fetched', async () => {
  const { google, client, call, token } = await connectBuiltin('google-gmail');
  const stop = new AbortController();
  // The token still arrives after the abort, so only a check of the signal can hold the mail back.
  token.mockImplementationOnce(async () => {
    stop.abort();
    return TOKEN;
  });
  await expect(client.invoke('gmail_send', { to: 'a@example.com' }, stop.signal)).rejects.toThrow();
  // The search shows that the log does record requests. A mail sent despite the stop would appear
  // as a POST before this GET.
  await call('gmail_search');
  expect(google.requests.map(({ method }) => method)).toEqual(['GET']);
});

it('reads counts and lists from arguments of different types', () => {
  // With default 10 and maximum 50, whatever is missing, zero or no number gives 10. Other values
  // are cut to whole numbers from 1 to 50: 0.5 and -3 give 1, '12.9' gives 12.
  const counts = [undefined, 0, 'abc', 0.5, -3, '12.9', 1000].map((value) => clamp(value, 10, 50));
  expect(counts).toEqual([10, 10, 10, 1, 1, 12, 50]);
  // Commas and semicolons separate, but not inside quotes or angle brackets. A quote or bracket
  // that is never closed protects nothing, so the last piece still splits at its comma.
  expect(list('"Berg, Anna" <a;b@x.de>; c@x.de,, "offen, <d')).toEqual([
    '"Berg, Anna" <a;b@x.de>',
    'c@x.de',
    '"offen',
    '<d',
  ]);
  // Items of an array are trimmed but not split; null is dropped and 7 becomes text.
  expect(list([' a, b ', null, 7])).toEqual(['a, b', '7']);
  // Exactly 10,000 characters are still accepted, one more is refused.
  expect(list('"'.repeat(10_000))).toHaveLength(1);
  expect(() => list('a'.repeat(10_001))).toThrow('Liste zu lang (10001 Zeichen, höchstens 10000)');
});
