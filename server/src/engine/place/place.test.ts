import type { Agent } from '@norv/shared/records/agent';
import { afterEach, describe, expect, it, vi } from 'vitest';
import { testAgent, testRound } from '#db/store/testing.ts';
import { abortedEnd, type RunEvent, type RunInput, type RuntimeAdapter } from '#runtime/adapter.ts';
import { ComputerDispatcher } from '#services/computers/index.ts';
import { ComputerManager } from '#services/computers/manager/index.ts';
import { readyManager } from '#services/computers/manager/testing.ts';
import type { LlmLeaseInfo } from '#services/harness/llm-proxy/index.ts';
import { nodeScene } from '#services/node/hub/testing.ts';
import { FakeComputers, localContainer } from '../../../../test/fakes/computers.ts';
import { computersFinding, SIGNED_IN } from '../../../../test/fakes/logins.ts';
import type { DaemonOptions } from '../config.ts';
import type { Engine } from '../index.ts';
import { testEngine } from '../testing.ts';
import type { ChatWarm } from '../types.ts';
import { checkClaudeRun } from './login.ts';

afterEach(() => {
  vi.restoreAllMocks();
  vi.unstubAllEnvs();
});

/** Creates a fake Claude adapter. Each run emits these events, or with `silent` waits until it is cancelled. */
function claude(answer: RunEvent[] | 'silent' = []) {
  const started: RunInput[] = [];
  const adapter: RuntimeAdapter = {
    name: 'claude-cli',
    check: async () => ({ ready: true }),
    hasOwnLogin: () => false,
    start(input) {
      started.push(input);
      let cancel = () => {};
      const cancelled = new Promise<void>((resolve) => (cancel = resolve));
      async function* events(): AsyncGenerator<RunEvent> {
        if (answer !== 'silent') return yield* answer;
        await cancelled;
        yield abortedEnd();
      }
      return { events: events(), cancel };
    },
  };
  return { adapter, started };
}

/** Creates an engine with Claude, computers and a model proxy that records its leases. */
function placing(options: { token?: string; cfg?: Partial<DaemonOptions>; with?: Partial<Engine> } = {}) {
  const computer = new FakeComputers();
  const leases: LlmLeaseInfo[] = [];
  const wrapped = localContainer();
  const llm = {
    handle: async () => {},
    stop() {},
    wrap(_execution: unknown, lease: LlmLeaseInfo) {
      leases.push(lease);
      return wrapped;
    },
  };
  const { engine } = testEngine({
    runtime: claude().adapter,
    daemonOptions: { containerUrl: 'http://host.docker.internal:4317', ...options.cfg },
    with: { computer, llm, ...options.with },
  });
  const { agent } = testAgent(engine.store);
  const setToken = (token: string | null) =>
    engine.vault.setSystem('claude-login', 'CLAUDE_CODE_OAUTH_TOKEN', token);
  if (options.token) setToken(options.token);
  return { engine, agent, setToken, computer, leases, wrapped };
}

describe('where Claude runs', () => {
  it('depends on settings, computers and login, without reading the login', () => {
    const { engine, computer, setToken } = placing({ token: 'geheim' });
    expect(engine.claudeLocation()).toEqual({ location: 'container', reason: null });
    setToken(null);
    expect(engine.claudeLocation().reason).toContain('claude setup-token');
    computer.available = false;
    expect(engine.claudeLocation().reason).toBe('Docker nicht verfügbar');
    computer.hint = 'OrbStack schläft';
    expect(engine.claudeLocation().reason).toBe('OrbStack schläft');
    engine.computer = undefined;
    expect(engine.claudeLocation().reason).toBe('Die Computer der Agenten sind abgeschaltet');
    engine.daemonOptions.claudeLocation = 'host';
    expect(engine.claudeLocation().reason).toBe('NORV_CLAUDE_LOCATION=host');
    expect(engine.vault.accesses(null)).toEqual([]);
  });

  it('is this machine for the mock runtime, which needs no login', () => {
    const { engine } = testEngine({ with: { computer: new FakeComputers() } });
    expect(engine.claudeLocation()).toEqual({ location: 'host', reason: null });
    expect(engine.claudeLoginMissing()).toBe(false);
  });

  it('reports a missing login only if there is none anywhere', () => {
    const { engine, setToken } = placing();
    expect(engine.claudeLoginMissing()).toBe(true);
    setToken('geheim');
    expect(engine.claudeLoginMissing()).toBe(false);
    setToken(null);
    engine.runtime.hasOwnLogin = undefined;
    expect(engine.claudeLoginMissing()).toBe(false);
  });
});

describe('the place of a run', () => {
  const place = (engine: Engine, agent: Agent, wish: object = {}) =>
    engine.runLocation(agent, { key: agent.id, ...wish });

  it('in a container hides the login behind the proxy, and releases the computer once', async () => {
    const { engine, agent, computer, leases, wrapped, setToken } = placing({ token: 'geheim' });
    const location = await place(engine, agent, { browser: true, serverOnly: true });
    expect(location).toMatchObject({
      norvUrl: 'http://host.docker.internal:4317',
      browser: true,
      withoutComputer: null,
    });
    expect(location.execution).toBe(wrapped);
    expect(leases).toMatchObject([{ agentId: agent.id, userId: 'usr_owner', kind: 'oauth' }]);
    expect(leases[0]!.credential()).toBe('geheim');
    setToken('neu');
    expect(leases[0]!.credential()).toBe('neu');

    expect(computer.inUse(agent.id)).toBe(2);
    location.free();
    location.free();
    expect(computer.log).toEqual(
      ['pin', 'ensure', 'use', 'free', 'unpin'].map((what) => `${what} ${agent.id}`),
    );
  });

  it('shows the folder of a new project, although a chat waits for a next message in the same computer', async () => {
    vi.spyOn(ComputerManager.prototype, 'cdpOk').mockResolvedValue(true);
    const folders = ['/own/old'];
    const { manager, docker } = await readyManager({ extraFolders: () => folders });
    const options = {
      local: manager,
      base: manager.cfg,
      locationOf: () => 'server' as const,
      emit: () => {},
    };
    const computer = new ComputerDispatcher(options);
    const { engine, agent } = placing({ token: 'geheim', with: { computer } });
    const { free: release } = await place(engine, agent);
    const session = { close: async () => {} };
    const warm = { agentId: agent.id, session, timer: null, busy: false, release };
    engine.warmChats.set('chat_1', warm as unknown as ChatWarm);

    folders.push('/own/new');
    await place(engine, agent, { serverOnly: true });
    expect(docker.container(`norv-${agent.id}`).mounts).toContain('/own/new:/own/new');

    // A run that is at work keeps its container.
    folders.push('/own/later');
    await place(engine, agent, { serverOnly: true });
    const lacks = (folder: string) => computer.lacksFolder(agent.id, folder);
    expect([await lacks('/own/new'), await lacks('/own/later')]).toEqual([false, true]);
  });

  it('of a run that belongs on the server leaves chats alone that wait there', async () => {
    const { engine, agent, computer } = placing({ token: 'geheim' });
    computer.location = 'mac';
    computer.nodes.push((await (await nodeScene()).connect({ docker: true })).connection);
    const closing = vi.spyOn(engine, 'closeIdleChats');
    await place(engine, agent, { serverOnly: true });
    await place(engine, agent, { serverOnly: true });
    expect(closing).not.toHaveBeenCalled();
  });

  it('in a shared round masks only values that are not personal', async () => {
    const { engine, agent, leases } = placing({ token: 'geheim' });
    const member = engine.store.addUser('Mia');
    const round = testRound(engine.store, 'usr_owner', [member]);
    await place(engine, agent, { key: engine.workKey(agent.id, round) });
    await place(engine, agent, { key: `${agent.id}.${member}` });
    expect(leases.map(({ userId }) => userId)).toEqual(['', member]);
  });

  it('uses an allowed API key, and warns once if the login is inside the container', async () => {
    const warn = vi.spyOn(console, 'warn').mockImplementation(() => {});
    vi.stubEnv('ANTHROPIC_API_KEY', 'sk-ant-1');
    const { engine, agent, leases } = placing({ cfg: { containerApiKey: true } });
    await place(engine, agent);
    expect(leases).toMatchObject([{ kind: 'api-key' }]);
    engine.daemonOptions.containerApiKey = false;
    engine.daemonOptions.claudeLocation = 'container';
    for (const _ of [1, 2]) {
      expect((await place(engine, agent)).execution?.location).toBe('container');
    }
    expect(leases).toHaveLength(1);
    expect(warn).toHaveBeenCalledOnce();
    warn.mockRestore();
  });

  it('on a node reaches the daemon and the model proxy through the node, which never gets the login', async () => {
    const { engine, agent, computer, leases, wrapped } = placing({ token: 'geheim' });
    const logins = vi.spyOn(computer, 'execution');
    computer.onNodes.set(agent.id, 'MacBook');
    const location = await place(engine, agent);
    const norvUrl = 'http://host.docker.internal:4318';
    expect(location).toMatchObject({ norvUrl, execution: wrapped });
    expect(leases).toMatchObject([{ baseUrl: norvUrl }]);
    expect(logins).toHaveBeenCalledWith(agent.id, {}, { forwardedLogin: true });
    expect((await place(engine, agent, { serverOnly: true })).withoutComputer).toBe(
      'Der Computer von Ada arbeitet gerade auf dem Mac — dieser Lauf im Geräte-Projekt braucht ihn auf dem Server.',
    );
  });

  it('is this machine if the node is too old to forward model calls, and says so', async () => {
    const { engine, agent, computer } = placing({ token: 'geheim' });
    computer.onNodes.set(agent.id, 'MacBook');
    computer.hasOldNodes = true;
    expect((await place(engine, agent)).withoutComputer).toMatch(
      / — dieser Lauf braucht ihn auf dem Server\.$/,
    );
    computer.keepLocal = async (key) => {
      computer.onNodes.delete(key);
      return () => {};
    };
    const location = await place(engine, agent);
    expect(location).toMatchObject({
      norvUrl: 'http://host.docker.internal:4317',
      note: expect.stringMatching(/^Läuft auf dem Server statt auf „MacBook“: Die Norvd-App dort ist zu alt/),
    });
  });

  it("gives the login of Codex only to the owner's own computers", async () => {
    const { engine, agent, computer } = placing({ with: { moreRuntimes: { codex: claude().adapter } } });
    engine.harness.setApiKey('codex', `sk-${'a'.repeat(40)}`);
    const logins = vi.spyOn(computer, 'execution');
    const codex: Agent = { ...agent, harness: 'codex' };
    const mia = engine.store.addUser('Mia');
    for (const key of [`${agent.id}.${mia}`, `${agent.id}.outside`, `${agent.id}.round:cht_1`]) {
      expect((await place(engine, codex, { key })).refused).toBe(
        'Codex arbeitet bisher nur für den Besitzer.',
      );
    }
    expect([logins.mock.calls, computer.inUse(`${agent.id}.${mia}`)]).toEqual([[], 0]);
    expect((await place(engine, codex)).refused).toBeUndefined();
    expect(JSON.stringify(logins.mock.calls)).toContain('sk-aaaa');
  });

  it('uses the account of Codex rather than the paid key, also in the first run after a start', async () => {
    const computer = computersFinding(...SIGNED_IN);
    const { engine, agent } = placing({ with: { computer, moreRuntimes: { codex: claude().adapter } } });
    engine.harness.setApiKey('codex', `sk-${'a'.repeat(40)}`);
    const logins = vi.spyOn(computer, 'execution');
    expect((await place(engine, { ...agent, harness: 'codex' })).refused).toBeUndefined();
    expect(logins).toHaveBeenCalledOnce();
    expect(JSON.stringify(logins.mock.calls)).not.toContain('sk-aaaa');
  });

  it('can be refused or lack the computer, and then holds no computer', async () => {
    const { engine, agent, computer } = placing({ token: 'geheim' });
    computer.refuse('Der Computer wird gerade zurückgesetzt.');
    const refused = await place(engine, agent, { serverOnly: true });
    expect(refused).toMatchObject({
      refused: 'Der Computer wird gerade zurückgesetzt.',
      withoutComputer: null,
    });
    computer.failure = new Error('kein Platz');
    const without = await place(engine, agent, { serverOnly: true });
    expect(without).toMatchObject({ withoutComputer: 'Computer konnte nicht starten: kein Platz' });
    expect(without.execution).toBeUndefined();
    expect(computer.inUse(agent.id)).toBe(0);
  });

  it.each([
    ['awake', false],
    ['asleep', true],
  ])('after a failed start on a node is known once the node is clearly %s', async (_, sleeps) => {
    const { engine, agent, computer } = placing({ token: 'geheim' });
    const { node, connection } = await (await nodeScene()).connect({ docker: true });
    computer.nodes.push(connection);
    computer.onNodes.set(agent.id, connection.hello.name);
    computer.failure = new Error('keine Antwort');
    if (sleeps) {
      // A paused socket does not answer pings, and the hub ends its connection after a while.
      node.socket.pause();
      setTimeout(() => connection.close(), 50);
    }
    const { machine } = await place(engine, agent);
    expect(machine).toBe(connection);
    expect(machine?.closed).toBe(sleeps);
  });

  it('releases the computer if a later step fails', async () => {
    const { engine, agent, computer } = placing({ token: 'geheim' });
    computer.execution = () => {
      throw new Error('kaputt');
    };
    await expect(place(engine, agent, { serverOnly: true })).rejects.toThrow('kaputt');
    expect(computer.inUse(agent.id)).toBe(0);
  });

  it('is this machine without a computer if no browser is needed', async () => {
    const { engine, agent, computer } = placing();
    expect(await place(engine, agent)).toMatchObject({
      norvUrl: engine.daemonOptions.selfUrl,
      withoutComputer: null,
    });
    await place(engine, { ...agent, computer: 'none' }, { browser: true });
    await place(engine, agent, { browser: true, beforeEnsure: async () => false });
    expect(computer.log).toEqual([]);
    const withBrowser = await place(engine, agent, { browser: true });
    expect(withBrowser).toMatchObject({ browser: true, norvUrl: engine.daemonOptions.selfUrl });
    expect(withBrowser.execution).toBeUndefined();
    computer.available = false;
    expect((await place(engine, agent, { browser: true })).withoutComputer).toBe('Kein Computer verfügbar.');
  });
});

describe('the test of the login', () => {
  const done = { text: ' ok ', sessionRef: null, usage: { tokensIn: 1, tokensOut: 1, usd: 0, model: null } };

  it.each<[string, RunEvent[] | 'silent', { ok: boolean; message: string }]>([
    ['a good answer', [{ type: 'done', ...done }], { ok: true, message: 'ok' }],
    ['an error', [{ type: 'error', message: 'abgelehnt' }], { ok: false, message: 'abgelehnt' }],
    ['no answer', 'silent', { ok: false, message: 'keine Antwort nach 0 s' }],
    ['no end', [], { ok: false, message: 'Lauf ohne Ergebnis beendet' }],
  ])('reports %s, with one run for simultaneous calls', async (_case, answer, result) => {
    const { adapter, started } = claude(answer);
    const { engine } = testEngine({ runtime: adapter });
    const both = await Promise.all([checkClaudeRun(engine, 20), checkClaudeRun(engine, 20)]);
    expect(both).toEqual([result, result]);
    expect(started).toMatchObject([{ model: 'haiku', noLoginFallback: true }]);
    await checkClaudeRun(engine, 20);
    expect(started).toHaveLength(2);
  });
});
