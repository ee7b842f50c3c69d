import { expect, it, vi } from 'vitest';
import { testAgent } from '#db/store/testing.ts';
import { MockAdapter } from '#runtime/mock/index.ts';
import type { NodeConnection } from '#services/node/hub/connection.ts';
import { FakeComputers } from '../../../../test/fakes/computers.ts';
import { whenIdle } from '../chats/queue.ts';
import { standInClaude, talkingChat } from '../turn/testing.ts';
import { closeWarm } from './warm-close.ts';

it('answers the second message in the same process, and replaces the process when the model changes', async () => {
  const { runtime, starts } = standInClaude();
  const { engine, chat, agent, ask } = await talkingChat({ runtime });
  expect(await ask('Eins')).toMatchObject({ text: 'Du schreibst „Eins“.', status: 'done' });
  expect((await ask('Zwei')).text).toBe('Du schreibst „Zwei“, davor „Eins“.');
  expect(starts()).toHaveLength(1);
  expect(engine.store.runTimings().map(({ warm }) => warm)).toEqual([true, false]);

  engine.store.updateAgent(agent.id, { model: 'opus' });
  expect((await ask('Drei')).text).toBe('Du schreibst „Drei“, davor „Zwei“.');
  expect(starts()).toHaveLength(2);
  // The count belongs to the process, so it begins again with the new one, although the session
  // goes on.
  expect(engine.warmChats.get(chat.id)?.turns).toBe(1);
});

it('starts the process before it builds the tools', async () => {
  const runtime = new MockAdapter(0);
  const { engine, ask } = await talkingChat({ runtime });
  const started = vi.spyOn(runtime, 'warm');
  const built = vi.spyOn(engine.projectProposals, 'tool');
  await ask('Hallo');
  await whenIdle(engine);
  // On a first turn no process is kept, so `warmChat` starts one without comparing tool
  // fingerprints. Computing one earlier would read `built.tools`, which builds the tools and
  // delays the start.
  expect(built).toHaveBeenCalledAfter(started);
});

it('replaces the process once its spending cap no longer fits what is left this month', async () => {
  const { runtime, starts } = standInClaude();
  const { engine, ask } = await talkingChat({ runtime });
  let leftEur = 4;
  engine.norvRemaining = () => leftEur;
  const startsAt = async (eur: number, text = 'Hallo') => {
    leftEur = eur;
    await ask(text);
    return starts().length;
  };
  // Each amount is compared with what was left when the current process started, not with the turn
  // before. The first process starts with 4 and still serves at 3.1, but not at 2.9. The second
  // starts with 2.9 and serves at 2.8, but a rise to 3 replaces it. A process started without a
  // limit serves as long as there is none, and is replaced at 10.
  const steps = [4, 3.1, 2.9, 2.8, 3, Number.POSITIVE_INFINITY, Number.POSITIVE_INFINITY, 10];
  const seen: number[] = [];
  for (const eur of steps) seen.push(await startsAt(eur));
  expect(seen).toEqual([1, 1, 2, 2, 3, 4, 4, 5]);
  // A turn that has reached the cap leaves nothing for the next one, whatever the month says.
  expect(await startsAt(10, 'Hallo\n#fail budget')).toBe(5);
  expect(await startsAt(10)).toBe(6);
});

it('starts a new session in the same bubble if the old one is lost', async () => {
  vi.spyOn(console, 'warn').mockImplementation(() => {});
  const { runtime } = standInClaude();
  const { engine, agent, chat, ask } = await talkingChat({ runtime });
  // This message is only in the store, not in a session, so it can reach the answer only through
  // the history excerpt.
  engine.store.addMessage({ chatId: chat.id, author: 'agent', agentId: agent.id, text: 'Du heißt Mia' });
  engine.store.setSessionRef(chat.id, '00000000-0000-4000-8000-000000000000');
  const text = expect.stringMatching(/^Du schreibst „Hallo“, davor „\[.*\] Ada: Du heißt Mia“\.$/);
  expect(await ask('Hallo')).toMatchObject({ text });
  // The message added above, the question and one answer: the failed attempt leaves no bubble of
  // its own.
  expect(engine.store.messages(chat.id)).toHaveLength(3);
});

// With 0, `warmChat` returns null and the turns run without a warm process; with ten minutes, one
// is kept. Both ways must supply the excerpt.
it.each([0, 600_000])(
  'includes the earlier messages of a chat that has no session (idle for %i ms)',
  async (warmChatIdleMs) => {
    const { runtime } = standInClaude();
    const { engine, agent, chat, ask } = await talkingChat({ runtime, daemonOptions: { warmChatIdleMs } });
    const text = 'Soll ich anfangen?';
    engine.store.addMessage({ chatId: chat.id, author: 'agent', agentId: agent.id, text });
    expect((await ask('Ja')).text).toMatch(/^Du schreibst „Ja“, davor „\[.*\] Ada: Soll ich anfangen\?“\.$/);
    expect((await ask('Und?')).text).toBe('Du schreibst „Und?“, davor „Ja“.');
  },
);

it('does not repeat a turn if the process dies after a tool call', async () => {
  vi.spyOn(console, 'warn').mockImplementation(() => {});
  const { runtime, starts } = standInClaude();
  const { engine, chat, ask } = await talkingChat({ runtime });
  const pay = vi.fn(async () => 'bezahlt');
  const chatTools = engine.chatTools.bind(engine);
  engine.chatTools = (...turn) => {
    const built = chatTools(...turn);
    const tool = { name: 'pay', description: '', inputSchema: {}, handler: pay };
    return { ...built, tools: [...built.tools, tool], allowed: [...built.allowed, 'pay'] };
  };
  const answer = await ask('Los\n---\n#tool mcp__norv__pay\n#fail crash');
  expect(answer.status).toBe('error');
  expect(answer.text).toMatch(/^Fehler: CLI beendet/);
  // The tool has already acted, so a repeat in a new process would pay a second time. The person
  // gets the error instead, and only the next message starts another process.
  expect(pay).toHaveBeenCalledTimes(1);
  expect(starts()).toHaveLength(1);
  expect(await ask('Und jetzt?')).toMatchObject({ status: 'done' });
  expect(engine.warmChats.get(chat.id)?.session.open).toBe(true);
});

it('has tools only during a turn', async () => {
  const { runtime } = standInClaude();
  const { engine, ask, clock } = await talkingChat({ runtime });
  const register = vi.spyOn(engine.mcp, 'registerLazy');
  await ask('Eins');
  const promise = { what: 'Anrufen', when: new Date(clock.now.getTime() + 3_600_000).toISOString() };
  // The process keeps one registration of its tools across turns. Calling a handler from it here
  // imitates a call that arrives between turns, which must be refused and store nothing.
  const commit = register.mock.calls[0]?.[0]().find(({ name }) => name === 'commit');
  const meta = { signal: new AbortController().signal };
  expect(await commit?.handler(promise, meta)).toBe('Lauf wurde gestoppt.');
  expect(engine.store.commitments({})).toEqual([]);

  await ask(`Zwei\n#tool mcp__norv__commit ${JSON.stringify(promise)}`);
  expect(engine.store.commitments({})).toHaveLength(1);
  expect(register).toHaveBeenCalledTimes(1);
});

it('keeps at most three processes, and closes those that have been idle longest', async () => {
  const { engine, clock } = await talkingChat({ runtime: new MockAdapter(0) });
  const chats = Array.from({ length: 5 }, () => testAgent(engine.store).chat.id);
  for (const id of chats) {
    // Distinct times give `lastUsed` a definite order.
    clock.now = new Date(clock.now.getTime() + 1000);
    engine.sendMessage(id, 'Hallo');
    await whenIdle(engine);
    // Keep the first chat's process busy, so that it cannot be closed.
    const first = engine.warmChats.get(chats[0] ?? '');
    if (first) first.busy = true;
  }
  // The fourth chat makes four processes. The first is busy, so the second, idle longest, is
  // closed. The fifth chat closes the third in the same way. If the first were idle, the last
  // three would be left.
  expect([...engine.warmChats.keys()]).toEqual([chats[0], chats[3], chats[4]]);
});

it('starts no process for a turn that was stopped while its computer started', async () => {
  // Use another name than `mock`, because the mock runtime needs no computer.
  const runtime = Object.assign(new MockAdapter(0), { name: 'claude-cli' as const });
  const started = [vi.spyOn(runtime, 'warm'), vi.spyOn(runtime, 'start')];
  const computer = new FakeComputers();
  const daemonOptions = { claudeLocation: 'container' } as const;
  const { engine, agent, chat, ask } = await talkingChat({ runtime, daemonOptions, with: { computer } });
  const open = computer.hold();
  engine.sendMessage(chat.id, 'Eins');
  // Waits until the turn is held up by the computer's start, so that the stop arrives during it
  // and not before.
  await vi.waitFor(() => expect(computer.log.join()).toContain('ensure'));
  expect(engine.sendMessage(chat.id, '/stopp').text).toBe('Gestoppt.');
  open();
  await whenIdle(engine);
  for (const start of started) expect(start).not.toHaveBeenCalled();
  expect(engine.store.messages(chat.id)[1]).toMatchObject({ text: '', status: 'cancelled' });
  expect(computer.inUse(agent.id)).toBe(0);
  expect(await ask('Zwei')).toMatchObject({ status: 'done' });
});

it('answers in a new process if the warm one has just died', async () => {
  vi.spyOn(console, 'warn').mockImplementation(() => {});
  const { runtime } = standInClaude();
  const launch = vi.spyOn(runtime, 'launch');
  const { engine, chat, ask } = await talkingChat({ runtime });
  await ask('Eins');
  const { session } = engine.warmChats.get(chat.id)!;
  const turn = session.turn.bind(session);
  // The kill comes after `warmChat` has found the session open, so that check can't notice it. The
  // turn itself fails and is repeated in a new process. No tool has run yet, so nothing happens
  // twice.
  session.turn = (prompt) => {
    process.kill(launch.mock.results[0]?.value.pid, 'SIGKILL');
    return turn(prompt);
  };
  expect(await ask('Zwei')).toMatchObject({ text: 'Du schreibst „Zwei“, davor „Eins“.', status: 'done' });
});

it('replaces the process when the token changes, and closes it if the login is refused', async () => {
  vi.spyOn(console, 'warn').mockImplementation(() => {});
  const { runtime, starts } = standInClaude();
  const { engine, ask } = await talkingChat({ runtime });
  for (const token of ['erstes-token', 'zweites-token']) {
    engine.vault.setSystem('claude-login', 'CLAUDE_CODE_OAUTH_TOKEN', token);
    await ask('Hallo');
  }
  // The token's version is part of the restart key, so the second token forces a new process. The
  // first was set before any process ran and costs no restart.
  expect(starts()).toHaveLength(2);

  vi.spyOn(runtime, 'hasOwnLogin').mockReturnValue(false);
  const text = expect.stringMatching(/^Claude ist nicht angemeldet: Einstellungen › Modelle & Anmeldung/);
  expect(await ask('Hallo\n#fail login')).toMatchObject({ text, status: 'error' });
  expect(engine.warmChats.size).toBe(0);
});

it('reports in chat and log that the computer did not start, and keeps no process on the host', async () => {
  const warn = vi.spyOn(console, 'warn').mockImplementation(() => {});
  const computer = new FakeComputers();
  computer.failure = new Error('kein Platz');
  const { runtime } = standInClaude();
  const daemonOptions = { claudeLocation: 'container' } as const;
  const { engine, chat, ask } = await talkingChat({ runtime, daemonOptions, with: { computer } });
  expect(await ask('Hallo')).toMatchObject({ status: 'done' });

  const text = 'Computer konnte nicht starten: kein Platz';
  expect(engine.store.messages(chat.id).filter(({ author }) => author === 'system')).toMatchObject([
    { text },
  ]);
  expect(warn).toHaveBeenCalledWith(expect.stringContaining(text));
  expect(engine.warmChats.size).toBe(0);
  // Leaving `warmChats` doesn't mean that the process has exited. If it is still ending, this
  // waits for it through `closingWarm`.
  await closeWarm(engine, chat.id);
});

it('ends once the machine is there on which the agent should work, or when another run starts there', async () => {
  const computer = new FakeComputers();
  const { runtime, starts } = standInClaude();
  const { engine, agent, chat, ask } = await talkingChat({ runtime, with: { computer } });
  computer.location = 'mac';
  await ask('Eins');
  await ask('Zwei');
  // The wanted machine isn't connected yet, so both turns share a process. Its arrival below
  // changes the machine in the restart key, and the next turn starts another one.
  expect(starts()).toHaveLength(1);
  computer.nodes.push({ deviceId: 'dev_mac', hello: { name: 'MacBook' } } as NodeConnection);
  await ask('Drei');
  expect(starts()).toHaveLength(2);
  // The process uses the computer on the server.
  computer.use(agent.id);
  const own = engine.store.agent(agent.id) ?? agent;
  // No message follows here: the other run on the agent's computer closes the process itself,
  // without waiting for the chat's next turn.
  await engine.runLocation(own, { key: agent.id, browser: true });
  expect(engine.warmChats.has(chat.id)).toBe(false);
});
