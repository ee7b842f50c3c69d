import { once } from 'node:events';
import { afterEach, beforeEach, describe, expect, it, vi } from 'vitest';
import type { Engine } from '#engine/index.ts';
import { type TestEngineOptions, testEngine } from '#engine/testing.ts';
import { MockAdapter } from '#runtime/mock/index.ts';
import { FakeComputers } from '../../../../test/fakes/computers.ts';
import { computersFinding, containersWithClis, SIGNED_IN } from '../../../../test/fakes/logins.ts';

// The tests start real processes, which take longer on a busy machine.
vi.setConfig({ testTimeout: 30_000 });

beforeEach(() => {
  vi.spyOn(console, 'warn').mockImplementation(() => {});
});

afterEach(() => {
  vi.restoreAllMocks();
  vi.useRealTimers();
});

/** Starts an engine whose containers have the command lines of Codex and Grok, both signed out. */
function signedOut() {
  const clis = containersWithClis();
  const { engine } = testEngine({ with: { computer: clis.computers } });
  return { ...clis, engine, harness: engine.harness, changed: () => nextChange(engine) };
}

function nextChange({ bus }: Engine): Promise<void> {
  return new Promise((resolve) => {
    const stop = bus.on('event', ({ type }) => {
      if (type !== 'harness.updated') return;
      stop();
      resolve();
    });
  });
}

describe('the sign-in with a code', () => {
  it('shows link and code, and ends when the code has been confirmed', async () => {
    const { engine, harness, started, confirm, changed } = signedOut();
    const asked = await harness.signIn('codex');
    expect(asked.signIn).toEqual({
      url: 'https://auth.example.com/codex/device',
      code: 'AB3D-CODEX9',
      status: 'running',
      message: null,
    });
    expect(await harness.signIn('codex')).toEqual(asked);
    expect(started.filter(({ command }) => command.includes('--device-auth'))).toHaveLength(1);

    engine.harnessOrder.markExhausted('codex', { resetAt: null, kind: 'usage' });
    const done = changed();
    confirm();
    await done;
    const [, codex, grok] = await harness.status();
    expect(codex).toMatchObject({
      exhaustedUntil: null,
      installed: true,
      version: 'codex-cli 1.2.3',
      login: 'subscription',
      ready: true,
      hint: null,
      signIn: { status: 'done', message: 'Codex ist angemeldet.' },
    });
    expect(grok).toMatchObject({
      login: null,
      ready: false,
      hint: 'Noch nicht angemeldet: Mit deinem Grok/X-Konto anmelden (Code im Browser bestätigen). Oder xAI-API-Key — wird pro Token abgerechnet.',
      signIn: null,
    });
  });

  it('does not sign in after it was cancelled', async () => {
    const { harness, started, confirm, changed } = signedOut();
    await harness.signIn('grok');
    const [{ process } = expect.fail()] = started;
    const gone = once(process as never, 'close');
    const checked = changed();
    harness.cancelSignIn('grok');
    await gone;
    confirm();
    await checked;
    const [, , grok] = await harness.status();
    expect(grok).toMatchObject({ installed: true, login: null, signIn: null });
  });

  it('ends a container that was still starting when it was cancelled', async () => {
    const { harness, computers, started, changed } = signedOut();
    const { oneTime } = computers;
    let start = () => {};
    const built = new Promise<void>((resolve) => {
      start = resolve;
    });
    computers.oneTime = async (command) => {
      await built;
      return oneTime(command);
    };
    const answer = harness.signIn('codex');
    harness.cancelSignIn('codex');
    expect((await answer).signIn).toBeNull();
    const checked = changed();
    start();
    await checked;
    expect(started[0]?.command).toContain('--device-auth');
    expect((await harness.status())[1]).toMatchObject({ installed: true, login: null });
  });

  it('reports a failure with the message of the command line or of Docker', async () => {
    const { engine, harness, computers, changed } = signedOut();
    const { oneTime } = computers;
    const failed = changed();
    computers.oneTime = ([, ...args]) =>
      oneTime(['sh', '-c', args[0] === '-c' ? 'true' : 'printf "a\\n\\nb\\nc\\n" >&2; exit 3']);
    await harness.signIn('codex');
    await failed;
    expect((await harness.status())[1]?.signIn).toMatchObject({ status: 'error', message: 'b c' });

    computers.oneTime = async () => {
      throw new Error('kein Platz');
    };
    expect((await harness.signIn('codex')).signIn).toMatchObject({
      status: 'error',
      message: 'Konnte nicht starten: kein Platz',
    });
    engine.computer = undefined;
    await expect(harness.signIn('codex')).rejects.toMatchObject({ status: 409 });
    await expect(harness.signIn('claude')).rejects.toMatchObject({ status: 400 });
  });
});

describe('signing out', () => {
  it('removes the key and the login, each even if removing the other fails', async () => {
    const { engine, harness, confirm, changed } = signedOut();
    confirm();
    const done = changed();
    await harness.signIn('codex');
    await done;
    harness.setApiKey('codex', 'sk-123456');
    vi.spyOn(engine.vault, 'setSystem').mockImplementation(() => {
      throw new Error('Tresor zu');
    });
    const [, codex] = await harness.signOut('codex');
    expect(codex).toMatchObject({ login: 'api-key', signIn: null });
    vi.mocked(engine.vault.setSystem).mockRestore();

    engine.computer = undefined;
    await harness.signOut('codex');
    expect(harness.apiKeySet('codex')).toBe(false);
  });
});

describe('an API key', () => {
  it('is stored in the vault and handed to runs, with an entry in the access log', () => {
    const { engine } = testEngine();
    const { harness, vault } = engine;
    expect(() => harness.setApiKey('codex', 'xai-123456')).toThrow(
      'Das sieht nicht nach einem OpenAI-API-Key aus.',
    );
    expect(() => harness.setApiKey('claude', 'sk-ant-1')).toThrow(expect.objectContaining({ status: 400 }));
    harness.setApiKey('grok', ' xai-123456 ');
    expect(vault.perKey('XAI_API_KEY')).toMatchObject({ name: 'Grok-API-Key' });
    expect(harness.loginEnv('grok', { agentId: 'agt_a', isOnNode: false })).toEqual({
      XAI_API_KEY: 'xai-123456',
    });
    expect(vault.accesses(null)).toMatchObject([
      { consumerId: 'grok-login', agentId: 'agt_a', result: 'ok' },
    ]);
    expect(harness.loginEnv('codex', { agentId: null, isOnNode: false })).toEqual({});
    expect(harness.loginEnv('claude', { agentId: null, isOnNode: false })).toEqual({});
    harness.setApiKey('grok', '  ');
    expect(harness.apiKeySet('grok')).toBe(false);
    expect(vault.perKey('XAI_API_KEY')).toBeNull();
  });

  it('beside an account is for nodes only, because this machine has the account', async () => {
    const { harness } = testEngine({ with: { computer: computersFinding(...SIGNED_IN) } }).engine;
    harness.setApiKey('codex', 'sk-123456');
    expect((await harness.status(true))[1]).toMatchObject({ login: 'subscription', hasApiKey: true });
    expect(harness.loginEnv('codex', { agentId: 'agt_a', isOnNode: false })).toEqual({});
    expect(harness.loginEnv('codex', { agentId: 'agt_a', isOnNode: true })).toEqual({
      CODEX_API_KEY: 'sk-123456',
    });
  });
});

describe('the status', () => {
  const codexWith = async (options: TestEngineOptions['with']) =>
    (await testEngine({ with: options }).engine.harness.status())[1];

  it('names what is missing for Codex', async () => {
    const off = Object.assign(new FakeComputers(), { available: false });
    const hints = [
      await codexWith({}),
      await codexWith({ computer: off }),
      await codexWith({ computer: new FakeComputers() }),
      await codexWith({ computer: computersFinding('CODEX_VERSION=') }),
      await codexWith({ computer: computersFinding(...SIGNED_IN) }),
    ].map((status) => status?.hint);
    expect(hints).toEqual([
      'Läuft nur im Computer des Agenten, und die Computer sind abgeschaltet.',
      'Docker nicht verfügbar.',
      'wird geprüft…',
      'CLI fehlt im Computer-Image — norvd neu starten, dann wird es neu gebaut.',
      null,
    ]);
  });

  it('shows for Claude where its login comes from, and what the order says', async () => {
    const runtime = Object.assign(new MockAdapter(0), {
      name: 'claude-cli' as never,
      hasOwnLogin: () => false,
    });
    const { engine, clock } = testEngine({ runtime });
    const until = clock.now.getTime() + 60_000;
    engine.harnessOrder.markExhausted('claude', { resetAt: until, kind: 'five_hour' });
    engine.harnessOrder.update({ disabled: ['claude'] });
    expect((await engine.harness.status())[0]).toMatchObject({
      login: null,
      ready: false,
      hint: 'Noch nicht angemeldet: `claude setup-token` im Terminal, Token hier hinterlegen.',
      enabled: false,
      exhaustedUntil: new Date(until).toISOString(),
    });
    engine.vault.setSystem('claude-login', 'CLAUDE_CODE_OAUTH_TOKEN', 'sk-ant-oat01-abc');
    expect((await engine.harness.status())[0]).toMatchObject({
      login: 'subscription',
      ready: true,
      hint: 'Die Computer der Agenten sind abgeschaltet',
    });
    const missing = { ready: false, hint: 'Claude Code ist nicht installiert.' };
    runtime.check = async () => missing;
    expect((await engine.harness.status())[0]).toMatchObject({ installed: false, ...missing });
  });

  it('can be read without waiting, and stays the same after a failed check', async () => {
    const computer = computersFinding(...SIGNED_IN);
    const { engine, clock } = testEngine({ with: { computer } });
    const { harness } = engine;
    expect([harness.known('codex'), harness.known('claude')]).toEqual([null, null]);
    await vi.waitUntil(() => harness.known('codex'));
    expect(harness.known('codex')).toMatchObject({ login: 'subscription' });
    expect(harness.known('claude')).toBeNull();

    computer.oneTime = vi.fn(async () => {
      throw new Error('weg');
    });
    clock.now = new Date(clock.now.getTime() + 300_000);
    await harness.status();
    expect(computer.oneTime).not.toHaveBeenCalled();
    clock.now = new Date(clock.now.getTime() + 1);
    expect((await harness.status())[1]).toMatchObject({ login: 'subscription' });
    expect(console.warn).toHaveBeenCalledWith('[norvd] Harness-Prüfung fehlgeschlagen: weg');

    computer.oneTime = computersFinding('docker: cannot fork').oneTime;
    expect((await harness.status(true))[1]).toMatchObject({ installed: true, login: 'subscription' });
  });

  it('ends a check that hangs', async () => {
    const { harness, computers, started } = signedOut();
    const { oneTime } = computers;
    vi.useFakeTimers({ toFake: ['setTimeout', 'clearTimeout'] });
    computers.oneTime = () => oneTime(['sleep', '600']);
    const status = harness.status();
    await vi.waitUntil(() => vi.getTimerCount() > 0, { interval: 1 });
    vi.advanceTimersByTime(60_000);
    expect((await status)[1]).toMatchObject({ hint: 'wird geprüft…', isChecking: true });
    expect(console.warn).toHaveBeenCalledWith('[norvd] Harness-Prüfung fehlgeschlagen: Zeitüberschreitung');
    const [{ process } = expect.fail()] = started;
    await once(process as never, 'close');
  });
});
