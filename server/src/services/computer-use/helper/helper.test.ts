/*
 * Runs the real bridge against fake helpers on the loopback interface and checks who may connect,
 * how answers find their calls, and what happens on replacement, state changes and closing. A test
 * first waits for the token file, which supplies port and token, and then, where it needs a usable
 * helper, for that helper's hello. Messages cross a real socket, so their effects are polled for,
 * while calls without a helper, commands and closing give their result directly.
 */
import { once } from 'node:events';
import { existsSync, mkdtempSync, readFileSync, rmSync, statSync, writeFileSync } from 'node:fs';
import { connect } from 'node:net';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { setTimeout as wait } from 'node:timers/promises';
import { UNKNOWN_OUTCOME } from '@norv/shared/errors';
import { expect, onTestFinished, test, vi } from 'vitest';
import { WebSocket } from 'ws';
import { startHelper } from '../../../../../test/fakes/helper.ts';
import { HelperBridge } from './index.ts';

async function startBridge() {
  const folder = mkdtempSync(join(tmpdir(), 'norv-helper-'));
  // The folder `new` does not exist yet, so the bridge has to create it, and its mode can be
  // checked later.
  const tokenFile = join(folder, 'new', 'helper.json');
  const lines: string[] = [];
  const bridge = new HelperBridge({ port: 0, tokenFile, platform: 'mac', log: (line) => lines.push(line) });
  onTestFinished(() => {
    bridge.close();
    rmSync(folder, { recursive: true, force: true });
  });
  // The server begins to listen asynchronously, so "ready" cannot fire before this listener is
  // attached. After it the file exists and contains the actual port instead of 0.
  await once(bridge, 'ready');
  return { bridge, tokenFile, lines, access: JSON.parse(readFileSync(tokenFile, 'utf8')) };
}

/** Starts a helper and waits until the bridge knows its capabilities. */
async function connected(tokenFile: string, bridge: HelperBridge) {
  const helper = await startHelper(tokenFile);
  // An open connection is not enough: until the hello is processed, the bridge answers calls with
  // `NOT_RUNNING`.
  await vi.waitFor(() => expect(bridge.capabilities().helper.running).toBe(true));
  return helper;
}

const errorOf = (text: string) => ({ content: [{ type: 'text', text }], isError: true });
const NOT_RUNNING = errorOf('Der Norvd-Helfer läuft auf diesem Rechner nicht. Norvd-App öffnen.');

test('a helper needs the token, and a refused one that resets its connection causes no error', async () => {
  const { access, tokenFile } = await startBridge();
  // The mask removes the bits for the file type and leaves the permissions: the owner alone can
  // read and write.
  expect(statSync(tokenFile).mode & 0o777).toBe(0o600);
  expect(statSync(join(tokenFile, '..')).mode & 0o777).toBe(0o700);
  const url = `ws://127.0.0.1:${access.port}/helper`;
  const outcome = async (authorization?: string) => {
    const socket = new WebSocket(url, { headers: authorization === undefined ? {} : { authorization } });
    // `once` rejects when the socket emits "error", so a refused handshake ends up as the error's
    // message instead of an exception.
    const opened = once(socket, 'open').then(() => 'open');
    const result = await opened.catch((error: Error) => error.message);
    socket.terminate();
    return result;
  };
  const refused = 'Unexpected server response: 401';
  expect(await outcome()).toBe(refused);
  expect(await outcome('Bearer short')).toBe(refused);
  // This token has the same number of characters, but more bytes.
  expect(await outcome(`Bearer ${'ü'.repeat(access.token.length)}`)).toBe(refused);
  // The scheme is matched without regard to case, so a lowercase `bearer` is accepted too.
  expect(await outcome(`bearer ${access.token}`)).toBe('open');

  // A plain TCP socket can be reset right after the request, which has no token. The pause gives
  // the server time to meet the broken connection, and the last check shows that it still accepts
  // helpers.
  const raw = connect(access.port, '127.0.0.1');
  await once(raw, 'connect');
  raw.write(
    'GET /helper HTTP/1.1\r\nHost: x\r\nConnection: Upgrade\r\nUpgrade: websocket\r\n' +
      'Sec-WebSocket-Version: 13\r\nSec-WebSocket-Key: dGhlIHNhbXBsZSBub25jZQ==\r\n\r\n',
  );
  raw.resetAndDestroy();
  await wait(50);
  expect(await outcome(`Bearer ${access.token}`)).toBe('open');
});

test('answers are matched by id, and a late one is ignored', async () => {
  const { bridge, tokenFile } = await startBridge();
  expect(await bridge.call('click', {})).toEqual(NOT_RUNNING);
  const helper = await connected(tokenFile, bridge);
  // The fake now records calls without answering them, so the test decides when and in which order
  // the answers come.
  helper.hangs = true;
  const [first, second] = [bridge.call('click', { x: 1 }), bridge.call('type', { text: 'Hallo' })];
  await vi.waitFor(() => expect(helper.messages).toHaveLength(2));
  const [firstId, secondId] = helper.messages.map(({ id }) => id);
  expect(firstId).toMatch(/^[0-9a-f]{16}$/);
  // None of these may settle a call or break the connection: values that are not objects, an
  // unknown type, an id that is not pending and, below, broken JSON.
  for (const noise of [null, [], 7, { t: 'unknown' }, { t: 'result', id: 'other' }]) helper.send(noise);
  helper.socket.send('{');
  // The second call is answered first, so order cannot replace the id. Content that is not a list
  // becomes an empty one, and the note loses its line break and is cut from 300 characters to 200.
  helper.send({
    t: 'result',
    id: secondId,
    content: 'none',
    foreground: `\n${'a'.repeat(300)}`,
    avatar: 'missing',
  });
  // A note of blanks counts as none and is left out of the answer.
  helper.send({ t: 'result', id: firstId, content: [{ type: 'text', text: 'da' }], foreground: '  ' });
  expect(await second).toMatchObject({ content: [], foreground: 'a'.repeat(200), avatarMissing: true });
  expect(await first).toEqual({ content: [{ type: 'text', text: 'da' }] });

  expect(await bridge.call('click', {}, 20)).toEqual(
    errorOf(`Der Helfer antwortet nicht (click). ${UNKNOWN_OUTCOME}`),
  );
  // The timeout has already removed this id, so the late answer finds no call and cannot settle
  // the next one.
  helper.send({ t: 'result', id: helper.messages.at(-1)?.id });
  const pending = bridge.call('click', {});
  helper.socket.terminate();
  expect(await pending).toEqual(
    errorOf(`Der Norvd-Helfer auf dem Rechner wurde beendet. ${UNKNOWN_OUTCOME}`),
  );
});

test('a second helper replaces the first, and is used only after its own hello', async () => {
  const { bridge, tokenFile } = await startBridge();
  const first = await connected(tokenFile, bridge);
  first.hangs = true;
  const pending = bridge.call('click', {});
  // Listen before the second helper connects, or the close event could be missed.
  const closed = once(first.socket, 'close');
  // A bare socket sends no hello by itself, which keeps the bridge in the state between connection
  // and hello for the checks below.
  const second = new WebSocket(first.socket.url, {
    headers: { authorization: `Bearer ${JSON.parse(readFileSync(tokenFile, 'utf8')).token}` },
  });
  // The helper may have clicked "Bezahlen" before it was replaced.
  expect(await pending).toEqual(errorOf(`Der Norvd-Helfer wurde neu gestartet. ${UNKNOWN_OUTCOME}`));
  const [code, reason] = await closed;
  expect([code, String(reason)]).toEqual([4001, 'ersetzt']);
  expect(bridge.capabilities()).toMatchObject({ helper: { running: false }, tools: [] });
  expect(await bridge.call('click', {})).toEqual(NOT_RUNNING);
  expect(bridge.control('pause')).toBe(false);

  // The first connection closes after the second helper has connected, and must not remove it.
  second.send(JSON.stringify({ t: 'state', locked: true }));
  second.send(JSON.stringify({ t: 'hello', version: '2', platform: 'mac', tools: ['click'], features: [] }));
  await vi.waitFor(() =>
    expect(bridge.capabilities()).toMatchObject({ helper: { running: true, version: '2' } }),
  );
  // The state message came before the hello and was dropped. Had it been kept, `locked` would be
  // true here.
  expect(bridge.capabilities().locked).toBe(false);
});

test('state messages update only the given fields, and commands for a run need its id', async () => {
  const { bridge, tokenFile, lines } = await startBridge();
  const helper = await connected(tokenFile, bridge);
  helper.state({ paused: true, pausedReason: 'Not-Aus', activity: { agent: 'Mia', app: 'Mail' } });
  await vi.waitFor(() =>
    expect(bridge.capabilities()).toMatchObject({ paused: true, activity: { app: 'Mail' } }),
  );
  // JSON omits the undefined reason, and the bridge takes its absence as no reason instead of
  // keeping "Not-Aus". The features come from the hello and stay.
  helper.state({ paused: false, pausedReason: undefined, activity: null });
  await vi.waitFor(() => expect(bridge.capabilities().paused).toBe(false));
  const now = bridge.capabilities();
  expect([now.pausedReason, now.activity, now.features?.includes('norvd-title')]).toEqual([
    undefined,
    undefined,
    true,
  ]);

  expect(bridge.control('end')).toBe(false);
  // The run's id is cut from 100 characters to 64, and "pause" needs no run. The refused "end"
  // above must not show up among the helper's commands.
  expect([bridge.control('end', 'r'.repeat(100)), bridge.control('pause')]).toEqual([true, true]);
  await vi.waitFor(() => expect(helper.controls).toEqual([`end ${'r'.repeat(64)}`, 'pause']));
  // Only the hello is logged; the state messages add no line.
  expect(lines).toEqual(['Helfer verbunden (mac, 1.4.0)']);
});

test('closing removes the token file unless a later bridge has written it', async () => {
  const [own, other] = [await startBridge(), await startBridge()];
  own.bridge.close();
  expect(existsSync(own.tokenFile)).toBe(false);
  // Another token in the file marks it as belonging to a later bridge, so closing this one must
  // leave it. The hook in `startBridge` closes both bridges again, so a second `close` must do no
  // harm.
  writeFileSync(other.tokenFile, JSON.stringify({ port: 1, token: 'later' }));
  other.bridge.close();
  expect(existsSync(other.tokenFile)).toBe(true);
});
