import { helperOutdatedText } from '@norv/shared/computer-use/capabilities';
import { expect, test, vi } from 'vitest';
import { type Card, FakeHelper, startHelper } from '../../../../test/fakes/helper.ts';
import { serverScene, testMac } from './testing.ts';

const DONE = ['erledigt', false];
const STOPPED = ['Lauf wurde gestoppt.', true];
const SEND: Card = { title: 'Drückt „Senden“ in Mail', effect: 'communicate' };
const TARGET_CHANGED = [
  'Das Ziel hat sich geändert, seit du es freigegeben hast. Schau nach und versuch es noch einmal.',
  true,
];

/** A promise that the test settles. */
function decision<T>() {
  let decide: (value: T) => void = () => {};
  const decided = new Promise<T>((resolve) => {
    decide = resolve;
  });
  return { decided, decide };
}

test('a missing level and a missing app are requested in turn, and the agent cannot set server arguments', async () => {
  const scene = await serverScene(
    { level: 'see', apps: [], dirs: [] },
    { agentMascot: { id: '04', color: '#FAA9AF', image: () => 'data:image/webp;base64,AA' } },
  );
  scene.request = async ({ kind, value }) => {
    if (kind === 'level') scene.settings = { ...scene.settings, level: 'operate' };
    else scene.settings = { ...scene.settings, apps: [value] };
    return true;
  };
  const agentArguments = { app: 'Mail', x: 3, y: 4, _allowedApps: ['*'], _confirmed: 'n', _agent: 'Anna' };
  expect(await scene.call('click', agentArguments)).toEqual(DONE);
  expect(scene.needs).toEqual(['click: level operate', 'click: app Mail']);
  expect(scene.checks).toEqual([{ tool: 'mcp__computer_use__click', input: { app: 'Mail', x: 3, y: 4 } }]);
  expect(scene.helper.calls).toEqual([
    {
      tool: 'click',
      args: {
        app: 'Mail',
        x: 3,
        y: 4,
        _agent: 'Mia',
        _allowedApps: ['Mail'],
        _allowedDirs: [],
        _autonomy: 'careful',
        _mode: 'background',
        _run: 'run_1',
        _cards: ['relaunch', 'visible', 'space', 'session'],
        _agentMascot: '04',
        _agentPalette: '#FAA9AF',
        _agentAvatar: 'data:image/webp;base64,AA',
      },
    },
  ]);

  // The image is sent again only if the helper has lost it.
  scene.helper.answer = { avatar: 'missing' };
  await scene.call('screenshot');
  await scene.call('screenshot');
  const withImage = scene.helper.calls.map(({ args }) => '_agentAvatar' in args);
  expect(withImage).toEqual([true, false, true]);
});

test.each([
  [
    'a refusal',
    false,
    'Nicht freigegeben: die App „Notizen“. Frag nicht noch einmal, mach ohne weiter.',
    true,
  ],
  ['new words', { instead: 'Nimm Mail.' }, 'Nicht freigegeben: die App „Notizen“. Nimm Mail.', false],
])('%s on an access card ends the call', async (_name, answer, text, isError) => {
  const scene = await serverScene();
  scene.request = async () => answer;
  expect(await scene.call('open_app', { app: 'Notizen' })).toEqual([text, isError]);
  expect([scene.checks, scene.helper.calls]).toEqual([[], []]);
});

test('nobody is asked about a name that no app can have', async () => {
  const scene = await serverScene({ level: 'operate', apps: [], dirs: [] });
  expect(await scene.call('click', { app: 'x'.repeat(1001), x: 1, y: 1 })).toEqual([
    'Der Name der App oder des Ordners ist zu lang.',
    true,
  ]);
  expect(scene.needs).toEqual([]);
});

test('after a card for an outward effect, the call is repeated once and only for that target', async () => {
  const scene = await serverScene();
  scene.helper.stopBefore(SEND);
  expect(await scene.call('click', { id: 'e7' })).toEqual(DONE);
  const [first, second] = scene.helper.calls;
  expect(first?.args).not.toHaveProperty('_confirmed');
  expect(second?.args).toEqual({ ...first?.args, _confirmed: expect.stringMatching(/^[0-9a-f-]{36}$/) });
  expect(scene.checks.map(({ card }) => card?.title)).toEqual([undefined, SEND.title]);

  scene.helper.stopBefore(SEND, { title: 'Drückt „Löschen“ in Mail', effect: 'delete' });
  expect(await scene.call('click', { id: 'e7' })).toEqual(TARGET_CHANGED);
  expect(scene.checks).toHaveLength(4);
});

test('a restart, a missing desktop and a question of the app can create three cards in one call', async () => {
  const scene = await serverScene();
  const relaunch: Card = {
    kind: 'relaunch',
    app: 'com.spotify.client',
    title: 'Spotify neu starten',
    effect: 'modify-external',
  };
  scene.helper.answer = { foreground: 'Spotify kam kurz nach vorn' };
  scene.helper.stopBefore(relaunch, { ...relaunch, kind: 'space' }, { ...relaunch, wait: true });
  expect(await scene.call('open_app', { app: 'Mail' })).toEqual(DONE);
  expect(scene.checks).toHaveLength(4);
  expect(scene.notices).toEqual(['Spotify kam kurz nach vorn']);
});

test('arguments that a person edits on a card are checked like those of the agent', async () => {
  const scene = await serverScene();
  const edited = (updatedInput: object) => {
    scene.check = async () => ({ behavior: 'allow', updatedInput });
  };
  edited({
    app: 'Mail',
    applescript: 'tell application "Mail" to do shell script "rm x"',
    _allowedApps: ['*'],
  });
  const harmless = { app: 'Mail', applescript: 'tell application "Mail" to get name -- Namen' };
  expect(await scene.call('automation', harmless)).toEqual([
    expect.stringMatching(/^Das Skript ist hier nicht erlaubt: „do shell script“/),
    true,
  ]);
  edited({ app: 'Mail', applescript: 'tell application "Notizen" to get name' });
  expect(await scene.call('automation', harmless)).toEqual(['Nicht freigegeben: die App „Notizen“.', true]);
  expect(scene.helper.calls).toEqual([]);

  edited({ app: 'Mail', applescript: 'tell application "Mail" to get version (* neu *)', _keepFront: false });
  expect(await scene.call('automation', harmless)).toEqual(DONE);
  expect(scene.checks[0]?.input).toEqual({
    app: 'Mail',
    applescript: 'tell application "Mail" to get name ',
  });
  expect(scene.helper.calls[0]?.args).toMatchObject({
    applescript: 'tell application "Mail" to get version  ',
    _keepFront: true,
  });
});

test.each([
  [{ applescript: 'do shell script "ls"', app: 'Mail' }, /^Das Skript ist hier nicht erlaubt/],
  [{ applescript: 'tell application "Mail" to activate', app: 'Mail' }, /^Das Skript ist hier nicht erlaubt/],
  [{ applescript: 'get 1' }, /^shortcut oder applescript \+ app fehlt\.$/],
  [{ applescript: 'tell application "Terminal" to get name', app: 'Mail' }, /^Terminals steuert AppleScript/],
  [{ applescript: 'tell application "1Password" to get name', app: 'Mail' }, /für Agenten gesperrt\.$/],
])('the script call %o is refused without a card', async (args, text) => {
  const scene = await serverScene();
  expect(await scene.call('automation', args)).toEqual([expect.stringMatching(text), true]);
  expect([scene.needs, scene.checks, scene.helper.calls]).toEqual([[], [], []]);
});

test('a list in place of a text is refused before any card, and after an edit on one', async () => {
  const scene = await serverScene();
  const refused = (name: string) => [`„${name}“ muss ein Text sein.`, true];
  const script = ['do shell script "id"'];
  expect(await scene.call('automation', { app: 'Mail', applescript: script })).toEqual(
    refused('applescript'),
  );
  expect(await scene.call('shell', { command: ['id'], cwd: '~/Norv' })).toEqual(refused('command'));
  expect(await scene.call('click', { id: { e: 7 } })).toEqual(refused('id'));
  expect([scene.needs, scene.checks]).toEqual([[], []]);
  scene.check = async () => ({ behavior: 'allow', updatedInput: { app: 'Mail', applescript: script } });
  const harmless = { app: 'Mail', applescript: 'tell application "Mail" to get name' };
  expect(await scene.call('automation', harmless)).toEqual(refused('applescript'));
  expect(scene.helper.calls).toEqual([]);
  scene.check = async ({ input }) => ({ behavior: 'allow', updatedInput: input });
  expect(await scene.call('click', { app: 'Mail', x: '3', y: '4', id: null })).toEqual(DONE);
});

test('a script that would take seconds to parse is refused before parsing', async () => {
  const scene = await serverScene();
  const since = performance.now();
  const refused = [expect.stringMatching(/^Das Skript ist zu lang/), true];
  expect(await scene.call('automation', { app: 'Mail', applescript: 'a '.repeat(2_000_000) })).toEqual(
    refused,
  );
  expect(performance.now() - since).toBeLessThan(200);
});

test('a call asks for access to at most six apps', async () => {
  const scene = await serverScene();
  const names = ['Eins', 'Zwei', 'Drei', 'Vier', 'Fünf', 'Sechs', 'Sieben'];
  scene.request = async ({ value }) => {
    scene.settings = { ...scene.settings, apps: [...scene.settings.apps, value] };
    return true;
  };
  const applescript = names.map((name) => `tell application "${name}" to get name`).join('\n');
  const result = await scene.call('automation', { app: 'Mail', applescript });
  expect(result).toEqual(['Nicht freigegeben: die App „Sieben“.', true]);
  expect(scene.needs).toHaveLength(6);
});

test('a call waits while the computer is locked, and continues as soon as it is unlocked', async () => {
  const scene = await serverScene();
  scene.helper.state({ locked: true });
  await vi.waitFor(() => expect(scene.device.hello.capabilities.locked).toBe(true));
  // There are more parallel calls than listeners that Node allows without a warning.
  const warned = vi.fn();
  process.on('warning', warned);
  const calls = Array.from({ length: 12 }, () => scene.call('click', { id: 'e1' }));
  await vi.waitFor(() => expect(scene.states).toHaveLength(12));
  expect(scene.states[0]).toBe('wartet auf deinen Rechner: Annas MacBook ist gesperrt');
  const since = Date.now();
  scene.helper.state({ locked: false });
  expect(await Promise.all(calls)).toEqual(calls.map(() => DONE));
  expect(Date.now() - since).toBeLessThan(1000);
  expect(scene.states.slice(12)).toEqual(calls.map(() => null));
  expect(scene.device.listenerCount('capabilities')).toBe(1);
  expect(warned).not.toHaveBeenCalled();
  process.off('warning', warned);
});

test('a run goes on with a machine that was away for a moment', async () => {
  const back = await testMac();
  const reconnected = vi.fn<() => typeof back.device | null>(() => null);
  const scene = await serverScene({}, { reconnected });
  Object.assign(scene.device, { closed: true });
  const away = ['Annas MacBook ist nicht mehr verbunden.', true];
  expect(await scene.call('click', { id: 'e1' })).toEqual(away);
  reconnected.mockReturnValue(back.device);
  expect(await scene.call('click', { id: 'e1' })).toEqual(DONE);
  expect(back.helper.calls).toHaveLength(1);
  scene.server?.signOut();
  await vi.waitFor(() => expect(back.helper.controls).toEqual(['end run_1']));
});

test('no call is sent to the helper if the level was lowered during a wait or a card', async () => {
  const scene = await serverScene();
  scene.helper.state({ locked: true });
  await vi.waitFor(() => expect(scene.device.hello.capabilities.locked).toBe(true));
  const waiting = scene.call('shell', { command: 'ls', cwd: '~/Norv' });
  await vi.waitFor(() => expect(scene.states).toHaveLength(1));
  scene.settings = { ...scene.settings, level: 'off' };
  scene.helper.state({ locked: false });
  expect(await waiting).toEqual(['Nicht freigegeben: Stufe „Voll“ auf deinem Rechner.', true]);
  expect([scene.helper.calls, scene.needs]).toEqual([[], []]);

  scene.settings = { ...scene.settings, level: 'full' };
  scene.helper.stopBefore(SEND);
  scene.check = async ({ card, input }) => {
    if (card) scene.settings = { ...scene.settings, level: 'see' };
    return { behavior: 'allow', updatedInput: input };
  };
  const refused = ['Nicht freigegeben: Stufe „Bedienen“ auf deinem Rechner.', true];
  expect(await scene.call('click', { id: 'e1' })).toEqual(refused);
  expect(scene.helper.calls).toHaveLength(1);
});

test('the helper is told about one wait for two open cards, also when the run is stopped', async () => {
  const scene = await serverScene();
  const [first, second, third] = [decision<boolean>(), decision<boolean>(), decision<boolean>()];
  const answers = [first.decided, second.decided, third.decided];
  scene.request = () => answers.shift() ?? Promise.resolve(false);
  const calls = [scene.call('open_app', { app: 'Notizen' }), scene.call('open_app', { app: 'Karten' })];
  await vi.waitFor(() => expect(scene.helper.controls).toEqual(['wait run_1']));
  first.decide(false);
  await calls[0];
  second.decide(false);
  await calls[1];
  await vi.waitFor(() => expect(scene.helper.controls).toEqual(['wait run_1', 'go run_1']));

  const last = scene.call('open_app', { app: 'Notizen' });
  await vi.waitFor(() => expect(scene.helper.controls).toHaveLength(3));
  scene.server?.signOut();
  third.decide(false);
  await last;
  await vi.waitFor(() =>
    expect(scene.helper.controls.slice(2)).toEqual(['wait run_1', 'go run_1', 'end run_1']),
  );
  expect(scene.device.listenerCount('capabilities')).toBe(0);
});

test('a stop ends a wait for the computer, and a call that the helper never answers', async () => {
  const scene = await serverScene();
  scene.helper.hangs = true;
  const hanging = scene.call('click', { id: 'e1' });
  await vi.waitFor(() => expect(scene.helper.calls).toHaveLength(1));
  scene.helper.state({ paused: true, pausedReason: 'Not-Aus' });
  await vi.waitFor(() => expect(scene.device.hello.capabilities.paused).toBe(true));
  const waiting = scene.call('click', { id: 'e2' });
  const text = 'wartet auf deinen Rechner: pausiert (Not-Aus) — weiter in Norvd (Profil oder Chat)';
  await vi.waitFor(() => expect(scene.states).toEqual([text]));
  scene.server?.signOut();
  expect(await Promise.all([hanging, waiting])).toEqual([STOPPED, STOPPED]);
  expect(scene.helper.calls).toHaveLength(1);
});

test('an outdated helper that connects while a card is open gets no call', async () => {
  const scene = await serverScene();
  const outdated = [helperOutdatedText('Annas MacBook'), true];
  scene.check = async ({ input }) => {
    const helper = await startHelper(scene.tokenFile, { features: ['background'] });
    await vi.waitFor(() => expect(scene.device.hello.capabilities.features).toEqual(['background']));
    expect(helper).toBeInstanceOf(FakeHelper);
    return { behavior: 'allow', updatedInput: input };
  };
  expect(await scene.call('click', { id: 'e1' })).toEqual(outdated);
  expect(scene.helper.calls).toEqual([]);

  const { server } = await serverScene({}, { hello: { features: [] } });
  expect(server).toBeNull();
});

test('the helper can request an app or folder that only it can determine, but only once', async () => {
  const scene = await serverScene();
  scene.helper.needs.push({ kind: 'app', value: 'Notizen' });
  scene.request = async ({ value }) => {
    scene.settings = { ...scene.settings, apps: ['Mail', value] };
    return true;
  };
  expect(await scene.call('type', { text: 'Hallo' })).toEqual(DONE);
  expect(scene.helper.calls.map(({ args }) => args._allowedApps)).toEqual([['Mail'], ['Mail', 'Notizen']]);
  scene.helper.needs.push({ kind: 'dir', value: '~/Bilder' });
  scene.request = async () => false;
  expect(await scene.call('type', { text: 'Hallo' })).toEqual([
    'Nicht freigegeben: der Ordner ~/Bilder.',
    true,
  ]);
});
