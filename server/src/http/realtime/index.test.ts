/*
 * Drives the event sockets end to end: most tests start a server, connect real WebSocket clients,
 * emit events on the engine and compare the frames that arrive. Arrival is asynchronous, so tests
 * first wait for `hello` and often emit one more event as an end mark, because only a later frame
 * proves that an earlier one was left out. Sequence numbers link the tests to replay: a client
 * reconnects with the last number it saw and the `boot` value. The last test instead uses a fake
 * socket and fake timers to measure silence.
 */
import { EventEmitter, once } from 'node:events';
import { connect } from 'node:net';
import type { ServerEvent } from '@norv/shared/events';
import { expect, onTestFinished, test, vi } from 'vitest';
import { WebSocket } from 'ws';
import { testAgent, testRound } from '#db/store/testing.ts';
import { testEngine } from '#engine/testing.ts';
import { type PeopleServer, startWithPeople } from '../../../../test/fakes/people.ts';
import { Realtime } from './index.ts';

interface Frame {
  type: string;
  seq: number;
  boot?: string;
}

/**
 * Replay includes this event, unlike `chat.typing`, so tests of missed events depend on it.
 */
const KEPT: ServerEvent = { type: 'harness.updated' } as ServerEvent;

/** Connects a client and returns the frames that it gets before the next new event. */
async function greeting(server: PeopleServer, query = ''): Promise<Frame[]> {
  const socket = await server.machine.socket(`/ws${query}`);
  await socket.next<Frame>(({ type }) => type === 'hello');
  // Serves as the end mark and is cut off again below. It also takes a number, so each call of
  // `greeting` raises `events.current` by one.
  server.engine.emit({ type: 'users.updated' });
  await socket.next<Frame>(({ type }) => type === 'users.updated');
  await socket.close();
  return (socket.messages as Frame[]).slice(0, -1);
}

const types = (frames: Frame[]) => frames.map(({ type }) => type);

test('a client that reconnects gets the missed events, or is told to reload', async () => {
  const server = await startWithPeople();
  const { engine } = server;
  const { boot } = engine.events;
  for (let i = 0; i < 3; i++) engine.emit(KEPT);
  const { current } = engine.events;
  expect(await greeting(server)).toEqual([
    { type: 'hello', version: expect.any(String), boot, seq: current },
  ]);

  const missed = await greeting(server, `?since=${current - 1}&boot=${boot}`);
  expect(types(missed)).toEqual(['hello', 'harness.updated', 'users.updated']);
  // If `current` was 3, the first `greeting` added its mark as 4. A client that has seen 2
  // therefore gets 3 and 4.
  expect(missed.slice(1).map(({ seq }) => seq)).toEqual([current, current + 1]);
  expect(types(await greeting(server, `?since=${engine.events.current}`))).toEqual(['hello']);
  // An empty `since` replays from the first event. `events.current` is read after the greeting and
  // so counts the new end mark, hence the minus one: at 7, `hello` and events 1 to 6 make 7
  // frames.
  expect(await greeting(server, '?since=')).toHaveLength(1 + engine.events.current - 1);

  // Not a number, negative, from another `boot`, and ahead of the server: none can be continued,
  // so the client gets only `reload` after `hello`, with the same `seq`. The query is part of the
  // comparison to show which case failed.
  for (const query of ['?since=x', '?since=-1', '?since=0&boot=another', '?since=999']) {
    const [hello, reload, ...rest] = await greeting(server, query);
    expect([query, reload, rest]).toEqual([query, { type: 'reload', seq: hello?.seq }, []]);
  }
});

test('a client that reconnects often gets every event exactly once', async () => {
  const server = await startWithPeople();
  const { engine } = server;
  const seen: number[] = [];
  let emitting = true;
  // Emits at most one event per pass of the event loop, so events keep coming while sockets
  // connect and drop. It reschedules itself even when it skips one, and resumes once `seen` has
  // caught up.
  const loop = () => {
    // Stay close enough to the client that its next events are still buffered.
    if (engine.events.current - seen.length < 1000) engine.emit(KEPT);
    if (emitting) setImmediate(loop);
  };
  loop();

  for (let i = 0; i < 200; i++) {
    const last = seen.at(-1) ?? 0;
    const socket = new WebSocket(
      `${server.url.replace('http', 'ws')}/ws?since=${last}&boot=${engine.events.boot}`,
    );
    await new Promise<void>((away) => {
      let events = 0;
      socket.on('message', (data) => {
        const { type, seq }: Frame = JSON.parse(String(data));
        expect(type).not.toBe('reload');
        // Frames after the sixth are ignored, not recorded: the next connection asks from the last
        // recorded number and gets them again.
        if (type === 'hello' || events > 5) return;
        seen.push(seq);
        events += 1;
        if (events > 5) {
          socket.terminate();
          away();
        }
      });
    });
  }
  emitting = false;
  // A lost, repeated or swapped event would shift the numbers away from 1, 2, 3 and so on. The
  // total is 200 connections with 6 events each.
  expect(seen).toEqual(Array.from(seen, (_, i) => i + 1));
  expect(seen).toHaveLength(1200);
});

test('a page that asks whether its socket works gets an answer', async () => {
  const server = await startWithPeople();
  const socket = new WebSocket(`${server.url.replace('http', 'ws')}/ws`);
  await once(socket, 'message');
  // Gets no answer and must not end the socket: the next message has to be the reply to the ping.
  socket.send('nonsense');
  socket.send('{"type":"ping"}');
  const [answer] = await once(socket, 'message');
  expect(String(answer)).toBe('{"type":"pong"}');
  socket.terminate();
});

test('each person gets their own version of an event, or a gap in the numbers', async () => {
  const server = await startWithPeople();
  const { engine, mia, tom, owner } = server;
  const round = testRound(engine.store, mia.id, [tom.id]);
  const sockets = await Promise.all([mia.socket(), tom.socket(), owner.socket()]);
  await Promise.all(sockets.map((socket) => socket.next<Frame>(({ type }) => type === 'hello')));
  const typing: ServerEvent = { type: 'chat.typing', chatId: round, userId: mia.id, on: true };
  const { current } = engine.events;
  engine.emit(typing);
  // Reaches all three people, so once it has arrived, a typing event that is absent was really
  // withheld.
  engine.emit({ type: 'devices.updated' });
  await Promise.all(sockets.map((socket) => socket.next<Frame>(({ type }) => type === 'devices.updated')));
  const frames = sockets.map((socket) => (socket.messages as Frame[]).slice(1));
  const both = [
    { ...typing, seq: current + 1 },
    { type: 'devices.updated', seq: current + 2 },
  ];
  // In the order mia, tom, owner: only tom sees the typing event. The others go straight to
  // `current + 2`, so a client must not take a gap for a loss.
  expect(frames).toEqual([both.slice(1), both, both.slice(1)]);
  // Typing events are not replayed.
  const later = await tom.socket(`/ws?since=${current}`);
  expect(await later.next<Frame>(({ type }) => type !== 'hello')).toEqual(both[1]);
});

test('for a streamed word, access is checked once per person and the frame is built once', async () => {
  const server = await startWithPeople();
  const { engine, mia } = server;
  const { agent } = testAgent(engine.store);
  const chatId = engine.store.chatForAgent(agent.id, mia.id)?.id ?? '';
  const sockets = await Promise.all([mia.socket(), mia.socket(), mia.socket(), server.owner.socket()]);
  await Promise.all(sockets.map((socket) => socket.next<Frame>(({ type }) => type === 'hello')));
  const delta: ServerEvent = { type: 'message.delta', messageId: 'msg_1', chatId, delta: 'Wort' };
  // A first run before the spies are set, so that statements prepared only once are not counted.
  engine.emit(delta);
  const look = vi.spyOn(engine.store, 'canSee');
  const prepare = vi.spyOn(engine.store.db, 'prepare');
  const write = vi.spyOn(JSON, 'stringify');
  engine.emit(delta);
  // Two looks for two people, although mia has three sockets; one frame shared by all four
  // sockets; no new database statement. The counts are read in the same pass, so they cover only
  // what `emit` does synchronously.
  expect([look.mock.calls.length, write.mock.calls.length, prepare.mock.calls.length]).toEqual([2, 1, 0]);
  vi.restoreAllMocks();
});

test('a person’s device counts as showing an event when a page there has received it or connected since', async () => {
  const { engine, mia } = await startWithPeople();
  const connect = async () => {
    const socket = await mia.socket();
    await socket.next<Frame>(({ type }) => type === 'hello');
    return socket;
  };
  const ask = () => engine.openPages!.ask(mia.device.id, mia.id);
  const page = await connect();
  const open = ask();
  // The page connected before the question and its ping has not even been sent, so neither
  // condition of `ask` holds yet.
  expect([open(), engine.openPages!.ask('local', mia.id)()]).toEqual([false, false]);
  await vi.waitFor(() => expect(open()).toBe(true));
  await page.close();
  const closed = ask();
  await new Promise((resolve) => setTimeout(resolve, 50));
  // An answer stays valid after the page has closed, because `ask` keeps the clients it asked. The
  // second question found no page to ask.
  expect([open(), closed()]).toEqual([true, false]);
  await connect();
  // Connecting after the question is enough, without any pong.
  expect(closed()).toBe(true);
});

test('revoking a device closes its sockets at once, and no others', async () => {
  const server = await startWithPeople();
  const closed = (token: string) => {
    const socket = new WebSocket(`${server.url.replace('http', 'ws')}/ws?token=${token}`, {
      headers: { 'x-forwarded-for': '1.2.3.4' },
    });
    // The promise for the close is wrapped in an object. Returned directly, it would be awaited
    // along with the first message, and the test would hang before revoking.
    return once(socket, 'message').then(() => ({ end: once(socket, 'close'), socket }));
  };
  const [mia, tom] = [await closed(server.mia.token), await closed(server.tom.token)];
  server.devices.revoked(server.mia.device.id);
  const [code, reason] = await mia.end;
  expect([code, String(reason)]).toEqual([4001, 'Gerät widerrufen']);
  server.engine.emit(KEPT);
  await once(tom.socket, 'message');
  expect(tom.socket.readyState).toBe(WebSocket.OPEN);
  await expect(server.mia.socket()).rejects.toThrow('401');
});

test('a client that does not read is disconnected before it fills the memory', async () => {
  const server = await startWithPeople();
  const socket = new WebSocket(`${server.url.replace('http', 'ws')}/ws`);
  await once(socket, 'message');
  socket.pause();
  const connections = () =>
    new Promise<number>((count) => server.server.getConnections((_error, open) => count(open)));
  const megabyte = { ...KEPT, text: 'x'.repeat(1_000_000) } as ServerEvent;
  let sent = 0;
  // Each pass queues about one megabyte, and the `await` lets the server work in between. The loop
  // ends only when the server has dropped its sole connection.
  for (; (await connections()) > 0; sent++) server.engine.emit(megabyte);
  // The buffers of the operating system hold some data in addition.
  expect(sent).toBeLessThan(100);
  socket.terminate();
});

test('refused and reset connections affect no others', async () => {
  const server = await startWithPeople();
  const { hostname, port } = new URL(server.url);
  // `headers` must bring its own line ends; the last one here closes the request head.
  const upgrade = (path: string, headers: string) =>
    `GET ${path} HTTP/1.1\r\nHost: ${hostname}:${port}\r\nConnection: Upgrade\r\nUpgrade: websocket\r\n${headers}\r\n`;
  const answerTo = async (path: string, headers = '') => {
    const connection = connect(Number(port), hostname);
    connection.write(upgrade(path, headers));
    let answer = '';
    connection.setEncoding('utf8').on('data', (piece) => {
      answer += piece;
    });
    await once(connection, 'close');
    return answer;
  };
  const refused =
    /^HTTP\/1.1 401 Unauthorized\r\nDate: .+ GMT\r\nConnection: close\r\nContent-Length: 0\r\n\r\n$/;
  expect(await answerTo('/ws', 'X-Real-IP: 1.2.3.4\r\n')).toMatch(refused);
  expect(await answerTo('/ws', 'Sec-Fetch-Site: cross-site\r\n')).toBe('');
  expect(await answerTo('/other')).toBe('');

  for (let i = 0; i < 200; i++) {
    const connection = connect(Number(port), hostname).on('error', () => {});
    await once(connection, 'connect');
    // Resets the connection as soon as the request is written, so the server's refusal may meet a
    // connection that is already gone.
    connection.write(upgrade('/ws', 'X-Real-IP: 1.2.3.4\r\n'), () => connection.resetAndDestroy());
  }
  expect((await server.machine.api('GET', '/api/health')).status).toBe(200);
});

test('a call whose page is gone ends within 30 s, also when a minute of the agent’s voice is unsent', () => {
  const { engine } = testEngine();
  vi.useFakeTimers();
  onTestFinished(() => void vi.useRealTimers());
  const socket = Object.assign(new EventEmitter(), {
    bufferedAmount: 60 * 48_000,
    ping: vi.fn(),
    terminate: vi.fn(),
  });
  // `addCall` reads only `socket.bytesRead` from the request, so this object is enough to imitate
  // incoming data.
  const connection = { bytesRead: 0 };
  new Realtime(engine).addCall(socket as never, { socket: connection } as never);
  vi.advanceTimersByTime(11_000);
  connection.bytesRead = 100;
  socket.emit('message');
  vi.advanceTimersByTime(24_000);
  // At 35 s the page has been silent for 24 s, below the limit of 25 s. At 40 s it is 29 s. The
  // 2,880,000 unsent bytes are worth about 2.8 s at 1024 bytes per millisecond, but would be worth
  // 90 s at the rate for event sockets.
  expect(socket.terminate).not.toHaveBeenCalled();
  vi.advanceTimersByTime(5000);
  expect(socket.terminate).toHaveBeenCalledOnce();
});
