/*
 * Drives a running daemon over HTTP, with fake computers in place of real ones, and checks the
 * live view from its page to the reset of a computer. Each test starts its own server through one
 * helper, asks with raw requests or as a named person, and then compares the answers with what the
 * fake computer recorded. Requests without credentials count as the owner's, so other people have
 * to be added through headers. The paste tests depend on timing: they wait until the fake has
 * begun to paste before they hand back or break off, because a hand-back waits only for writes
 * that have already started.
 */
import { mkdirSync, writeFileSync } from 'node:fs';
import { request as send } from 'node:http';
import { dirname } from 'node:path';
import { OWNER_ID } from '@norv/shared/team/people';
import { generateSecretKey, getPublicKey } from 'nostr-tools/pure';
import { expect, it, vi } from 'vitest';
import { testAgent, testDevice } from '#db/store/testing.ts';
import { stateFile } from '#services/node/hub/sync/state.ts';
import { noteDocker } from '#services/node/lent-machines.ts';
import { FakeComputers } from '../../../../test/fakes/computers.ts';
import { type Person, startWithPeople } from '../../../../test/fakes/people.ts';
import { as, raw, signer } from '../testing.ts';
import { VIEW_SESSION_MS } from './sessions.ts';

/** The header that only the daemon's own pages can send. */
const OWN = { 'x-norv-clipboard': '1' };

/**
 * Returns two base paths for the same agent: `view` for the page and what it loads, and `api` for
 * actions such as a takeover or a reset. Both hold the plain agent id, although the computer
 * behind them depends on who asks.
 */
async function withComputer() {
  const computers = new FakeComputers();
  const server = await startWithPeople({ with: { computer: computers } });
  const { agent } = testAgent(server.engine.store);
  return { server, computers, agent, view: `/computer/${agent.id}`, api: `/api/computer/${agent.id}` };
}

it('serves the page and its scripts, and no other files', async () => {
  const { server, agent, view } = await withComputer();
  const { agent: hidden } = testAgent(server.engine.store, { visibility: 'private' }, server.mia.id);
  // The 404 cases fail for different reasons. LICENSE lies under an accepted folder name but does
  // not end in .js, the path with %2f must not lead out of the client's folder, and `websockify`
  // and the empty rest match no branch at all.
  const cases: [path: string, status: number, type: string][] = [
    [`${view}/view`, 200, 'text/html; charset=utf-8'],
    [`${view}/keys.js`, 200, 'text/javascript; charset=utf-8'],
    [`${view}/core/rfb.js`, 200, 'text/javascript; charset=utf-8'],
    [`${view}/vendor/pako/lib/zlib/inflate.js`, 200, 'text/javascript; charset=utf-8'],
    [`${view}/vendor/pako/LICENSE`, 404, 'application/json; charset=utf-8'],
    [`${view}/core/..%2f..%2f..%2fws/index.js`, 404, 'application/json; charset=utf-8'],
    [`${view}/core/none.js`, 404, 'application/json; charset=utf-8'],
    [`${view}/core/`, 404, 'application/json; charset=utf-8'],
    [`${view}/websockify`, 404, 'application/json; charset=utf-8'],
    [`${view}/`, 404, 'application/json; charset=utf-8'],
  ];
  for (const [path, status, type] of cases) {
    const answer = await raw(server, path);
    // The path is part of the compared array so that a failure names the case that broke.
    expect([path, answer.status, answer.headers['content-type']]).toEqual([path, status, type]);
  }
  expect((await raw(server, `${view}/view`)).headers).toMatchObject({
    'content-security-policy': "frame-ancestors 'self'",
    'x-frame-options': 'SAMEORIGIN',
    'cache-control': 'no-store',
  });
  // An agent that is private to Mia, a computer key used as an agent id, and an unknown id get the
  // same answer, so the owner cannot tell from it that the private agent exists.
  for (const id of [hidden.id, `${agent.id}.${server.mia.id}`, 'none']) {
    expect(await raw(server, `/computer/${id}/view`)).toMatchObject({
      status: 404,
      body: { error: 'Computer nicht gefunden' },
    });
  }
});

// The token is repeated in a cookie because the files that the page loads come without the
// Authorization header. The path limits it to this one agent's view.
it("a phone's page gets a cookie that is valid only for this computer", async () => {
  const { server, view } = await withComputer();
  const page = await raw(server, `${view}/view`, as(server.mia));
  expect(page.headers['set-cookie']).toEqual([
    `norv_device=${server.mia.token}; Path=${view}/; HttpOnly; SameSite=Strict`,
  ]);
  // Neither request has a bearer token in its Authorization header. The second one proves that a
  // token that arrives as a cookie is not set again.
  const others: Record<string, string>[] = [
    {},
    { cookie: `norv_device=${server.mia.token}`, 'x-forwarded-for': '1.2.3.4' },
  ];
  for (const headers of others) {
    const { status, headers: sent } = await raw(server, `${view}/view`, headers);
    expect([status, sent['set-cookie']]).toEqual([200, undefined]);
  }
});

// Follows one device through the life of its view sessions: opening, replacing, ending, expiring
// and being revoked. The steps build on each other, so their order matters.
it('on a hidden server, the signed page gives access to the rest of its view', async () => {
  const { server, view, api, agent } = await withComputer();
  const key = generateSecretKey();
  const values = { name: 'Handy', platform: 'ios', userId: OWNER_ID, pubkey: getPublicKey(key) };
  const { device, token } = server.devices.add(values);
  const sign = signer(key);
  const path = `/file${view}/view`;
  // Opens the signed page anew and returns only the name and value of the cookie, as a browser
  // would send them back. Each call also creates a new session.
  const open = async () => {
    const { status, body, headers } = await raw(server, path, sign(path));
    expect([status, body]).toEqual([200, expect.stringContaining(`"/file${view}/core/rfb.js"`)]);
    const [cookie = ''] = headers['set-cookie'] ?? [];
    // The secret has 32 characters because 24 random bytes in base64url take 24 / 3 * 4
    // characters. Max-Age is in seconds: 7,200,000 ms / 1000 = 7200.
    expect(cookie).toMatch(
      new RegExp(`^norv_view=[\\w-]{32}; Path=/file${view}/; HttpOnly; .*Max-Age=7200$`),
    );
    return { cookie: cookie.split(';')[0] ?? '' };
  };
  // Asks with nothing but the cookie, without a signature, so a 200 can only come from the view
  // session.
  const opens = async (session: { cookie: string }, rest = 'core/rfb.js', id = agent.id) =>
    (await raw(server, `/file/computer/${id}/${rest}`, session)).status === 200;

  const first = await open();
  expect(await opens(first)).toBe(true);
  // The cookie must not open the page itself. Otherwise it could be used to obtain the next
  // cookie, and access would never run out.
  expect(await opens(first, 'view')).toBe(false);
  expect(await opens(first, 'core/rfb.js', testAgent(server.engine.store, { name: 'Bo' }).agent.id)).toBe(
    false,
  );
  // A new session of the same device for the same computer ends the one before it, so the first
  // cookie stops working at once.
  const second = await open();
  expect([await opens(first), await opens(second)]).toEqual([false, true]);

  await server.withToken(token).api('DELETE', `${api}/view`);
  expect(await opens(second)).toBe(false);
  const third = await open();
  // The session is still valid at exactly its expiry time, because only an earlier expiry is
  // refused. One millisecond later it is over.
  server.clock.now = new Date(server.clock.now.getTime() + VIEW_SESSION_MS);
  expect(await opens(third)).toBe(true);
  server.clock.now = new Date(server.clock.now.getTime() + 1);
  expect(await opens(third)).toBe(false);
  // Sets the clock back to one millisecond after the opening. The session works again, because a
  // request that comes too late is refused without deleting the session. The next refusal can
  // therefore only come from the revoked device.
  server.clock.now = new Date(server.clock.now.getTime() - VIEW_SESSION_MS);
  expect(await opens(third)).toBe(true);
  server.devices.revoked(device.id);
  expect(await opens(third)).toBe(false);
});

it('only the person who controls a computer can use its clipboard', async () => {
  const { server, computers, agent, view } = await withComputer();
  // Reduces an answer to its status and the first value of its body, which is the error text or
  // the clipboard's text.
  const ask = async (headers: Record<string, string>) => {
    const { status, body } = await raw(server, `${view}/clipboard`, headers);
    return [status, Object.values(body as object)[0]];
  };
  // Without the header the request fails before anybody looks at who controls the computer, hence
  // the different message from the next case.
  expect(await ask({})).toEqual([403, 'Nicht erlaubt']);
  expect(await ask(OWN)).toEqual([403, 'Du steuerst den Computer gerade nicht.']);
  computers.takeOver(agent.id, server.tom.id);
  expect(await ask(OWN)).toEqual([403, 'Den Computer steuert gerade jemand anders.']);
  computers.takeOver(agent.id, OWNER_ID);
  computers.copy(agent.id, 'geheim');
  expect(await ask(OWN)).toEqual([200, 'geheim']);
  // Mia has her own computer of this agent.
  expect(await ask({ ...OWN, ...as(server.mia) })).toEqual([403, 'Du steuerst den Computer gerade nicht.']);
  // The computer of anybody but the owner has the key "agent.person". Mia controls that one now
  // and finds it empty, so the owner's text has not crossed over.
  computers.takeOver(`${agent.id}.${server.mia.id}`, server.mia.id);
  expect(await ask({ ...OWN, ...as(server.mia) })).toEqual([200, '']);
});

it('accepts pasted content, or reports what is wrong with it', async () => {
  const { server, computers, agent, view } = await withComputer();
  computers.takeOver(agent.id, OWNER_ID);
  const post = async (path: string, body: string, headers: Record<string, string> = {}) => {
    const answer = await raw(server, `${view}/${path}`, { method: 'POST', ...OWN, ...headers, body });
    return [answer.status, answer.body];
  };
  const chunked = { 'transfer-encoding': 'chunked' };
  const length = (size: number) => ({ 'content-length': String(size) });
  expect(await post('clipboard', '{"text":"€"}')).toEqual([200, { ok: true }]);
  // One code unit more than the limit of 1,000,000.
  expect(await post('clipboard', JSON.stringify({ text: 'x'.repeat(1_000_001) }))).toEqual([
    413,
    { error: 'Zu viel Text für die Zwischenablage' },
  ]);
  expect(await post('clipboard', '{')).toEqual([400, { error: 'Ungültiges JSON' }]);
  // The two refused writes have left the earlier text in place.
  expect(await computers.clipboard(agent.id)).toBe('€');

  // Text may come without a length. Only pictures and files need one, since the computer uses it
  // to notice incomplete content.
  expect(await post('paste?kind=text', 'Text', chunked)).toEqual([
    200,
    { windowClass: 'Chromium', path: null },
  ]);
  // An empty file is allowed because its length is announced as 0. With no length at all, as in
  // the next case, the answer is 411.
  expect(await post('paste?kind=file&name=%C3%9C.txt', '', length(0))).toMatchObject([
    200,
    { path: expect.stringMatching(/Ü\.txt$/) },
  ]);
  expect(await post('paste?kind=file&name=a', 'x', chunked)).toEqual([411, { error: 'Größe fehlt' }]);
  expect(await post('paste?kind=folder', 'x')).toEqual([400, { error: 'Unbekannte Art' }]);

  // Imitates a computer that gives up early: it abandons the stream and fails with its own status.
  // The answer keeps that status but cuts the message to 200 characters, which are the 7 of "Zu
  // groß" and 193 spaces.
  vi.spyOn(computers, 'paste').mockImplementation(async (_key, _kind, _name, content) => {
    content.destroy();
    throw Object.assign(new Error(`Zu groß${' '.repeat(300)}`), { status: 413 });
  });
  // The whole body must be read, or browsers ignore the answer.
  expect(await post('paste?kind=text', 'x'.repeat(5_000_000))).toEqual([
    413,
    { error: `Zu groß${' '.repeat(193)}` },
  ]);
});

it('content that is still being pasted during a hand-back never reaches the agent', async () => {
  const { server, computers, agent, view, api } = await withComputer();
  await raw(server, `${api}/takeover`, { method: 'POST' });
  const { port } = new URL(server.url);
  // Stays below the paste limit, yet is large enough to be sent in two halves with the hand-back
  // in between.
  const size = 40_000_000;
  const begun = vi.spyOn(computers, 'paste');
  const paste = send({
    port,
    method: 'POST',
    path: `${view}/paste?kind=text`,
    headers: { ...OWN, 'content-length': size },
  });
  const pasted = new Promise<number | undefined>((resolve, reject) => {
    paste.on('error', reject).on('response', (response) => resolve(response.resume().statusCode));
  });
  paste.write(Buffer.alloc(size / 2, 'x'));
  // From here on the paste counts as an unfinished write, so a hand-back has to wait for it.
  // Without this wait the hand-back could come first and the test would prove nothing.
  await vi.waitFor(() => expect(begun).toHaveBeenCalled(), 10_000);

  const audit = vi.spyOn(server.engine.store, 'audit');
  const handedBack = raw(server, `${api}/hand-back`, { method: 'POST', body: '{"note":""}' });
  // Repeats until the hand-back has reached the daemon and blocks new writes. It cannot finish
  // yet, because half of the paste is still missing.
  await vi.waitFor(async () => {
    const late = { method: 'POST', ...OWN, body: '{"text":"spät"}' };
    expect(await raw(server, `${view}/clipboard`, late)).toMatchObject({
      status: 423,
      body: { error: 'Wird gerade zurückgegeben' },
    });
  }, 60_000);
  expect(computers.info(agent.id).control).toBe('human');
  paste.end(Buffer.alloc(size / 2, 'x'));
  // The computer received the whole paste, but the check after the write finds the hand-back under
  // way and answers 423.
  expect(await pasted).toBe(423);
  expect(await handedBack).toMatchObject({ status: 200, body: { control: 'agent' } });
  expect(await computers.clipboard(agent.id)).toBe('');
  // The log shows that the paste arrived in full before the clipboard was emptied. The two spaces
  // surround the empty name of a pasted text.
  expect(computers.log).toEqual([`ensure ${agent.id}`, `paste ${agent.id} text  ${size}`]);
  expect(audit).toHaveBeenLastCalledWith('human', 'computer.handed_back', agent.id, { note: '' });
});

it('an interrupted paste affects neither the daemon nor the hand-back', async () => {
  const { server, computers, agent, view, api } = await withComputer();
  computers.takeOver(agent.id, OWNER_ID);
  const begun = vi.spyOn(computers, 'paste');
  const { port } = new URL(server.url);
  const headers = { ...OWN, 'content-length': 1000 };
  const paste = send({ port, method: 'POST', path: `${view}/paste?kind=text`, headers });
  // Destroying the request below raises an error on it, which would end the test run if nobody
  // listened.
  paste.on('error', () => {});
  paste.write('x');
  await vi.waitFor(() => expect(begun).toHaveBeenCalled(), 10_000);
  paste.destroy();
  // Breaking off the request makes the write fail, and a hand-back waits for writes to settle in
  // either way. If it waited for success only, it would hang or fail here.
  expect(await raw(server, `${api}/hand-back`, { method: 'POST' })).toMatchObject({ status: 200 });
  expect(await computers.clipboard(agent.id)).toBe('');
});

it("starts, stops and resets the person's own computer", async () => {
  const { server, computers, agent, api } = await withComputer();
  const { store } = server.engine;
  const audit = vi.spyOn(store, 'audit');
  const mias = `${agent.id}.${server.mia.id}`;
  const post = (who: Person, action: string) => who.api('POST', `${api}/${action}`);
  expect(await post(server.mia, 'start')).toMatchObject({
    status: 200,
    body: { agentId: agent.id, userId: server.mia.id, status: 'running' },
  });
  expect(await post(server.mia, 'stop')).toMatchObject({ status: 200, body: { status: 'off' } });
  expect(await post(server.mia, 'reset-profile')).toMatchObject({ status: 200 });
  expect(await post(server.owner, 'reset-files')).toMatchObject({ status: 200 });
  expect(computers.log).toEqual([
    `ensure ${mias}`,
    `stop ${mias}`,
    `resetProfile ${mias}`,
    `resetFiles ${agent.id}`,
  ]);
  // Starting and stopping leave no entry in the audit log, only the resets do. The person is named
  // only if the computer is not the owner's.
  expect(audit.mock.calls).toEqual([
    ['human', 'computer.profile_reset', agent.id, { user: server.mia.id }],
    ['human', 'computer.files_reset', agent.id, undefined],
  ]);

  const { config, daemonOptions } = server.engine;
  // Both devices have Docker, but only `dev_away` gets a sync state for this agent's work folder.
  // The 409 still says that the reset is done, and names the device where it is not.
  for (const id of ['dev_away', 'dev_unused']) noteDocker(store, testDevice(store, id), true);
  const synced = stateFile(daemonOptions.dataDir, 'dev_away', config.keyWorkDir(agent.id));
  mkdirSync(dirname(synced), { recursive: true });
  writeFileSync(synced, '{}');
  expect(await post(server.owner, 'reset-profile')).toMatchObject({
    status: 409,
    body: { error: expect.stringMatching(/^Erledigt, aber nicht auf MacBook: /) },
  });

  computers.refuse('Docker läuft nicht');
  expect(await post(server.owner, 'start')).toMatchObject({
    status: 503,
    body: { error: 'Docker läuft nicht' },
  });
});

it('reports that there are no computers', async () => {
  const server = await startWithPeople();
  const { agent } = testAgent(server.engine.store);
  const off = { status: 409, body: { error: 'Computer abgeschaltet' } };
  const none = { status: 409, body: { error: 'Kein Computer verfügbar' } };
  // Starting, stopping and resetting report that computers are turned off, while the two changes
  // of control report that none is available.
  const cases = {
    start: off,
    stop: off,
    'reset-profile': off,
    'reset-files': off,
    takeover: none,
    'hand-back': none,
  };
  for (const [action, answer] of Object.entries(cases)) {
    expect(await server.owner.api('POST', `/api/computer/${agent.id}/${action}`)).toMatchObject(answer);
  }
  // Ending a view succeeds even if there is no computer, so a client can do it without checking
  // first.
  expect(await server.machine.api('DELETE', `/api/computer/${agent.id}/view`)).toMatchObject({
    status: 200,
    body: { ok: true },
  });
  // Without computers the clipboard calls are refused like those without the header, although the
  // header is present here.
  expect(await raw(server, `/computer/${agent.id}/window`, OWN)).toMatchObject({ status: 403 });
});
