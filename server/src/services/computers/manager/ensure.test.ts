/*
 * Exercises `ensure`, the run hold and the four endings against a simulated Docker whose commands
 * can be counted, made to fail or held halfway. A test usually starts a computer, changes the
 * facts, the container or the record directly, and calls `ensure` again to see whether the
 * container is reused, replaced or refused. Comparing container objects by identity shows a
 * replacement, because a new container takes the same name. Race tests hold a command, start the
 * competing call, and only then release the command.
 */
import { existsSync, mkdirSync, rmSync } from 'node:fs';
import { join } from 'node:path';
import { afterEach, describe, expect, test, vi } from 'vitest';
import { scratchFolder } from '../../../../../test/scratch-folder.ts';
import { ComputerRefusedError } from '../errors.ts';
import { checkIdle, holdComputer } from './idle.ts';
import { removeComputer, resetComputerFiles, resetComputerProfile, stopComputer } from './stop.ts';
import { readyManager, type TestManager } from './testing.ts';

afterEach(() => {
  vi.useRealTimers();
  vi.restoreAllMocks();
});

/**
 * Must equal the idle time that the test manager uses: the idle test below expects a stop at
 * exactly 1,200,000 ms and none one millisecond earlier.
 */
const IDLE_MS = 20 * 60_000;

describe('starting', () => {
  test('ten parallel calls create one container, and a later call needs no docker command', async () => {
    const { manager, docker } = await readyManager();
    // The first call to get past the reuse check begins the start. The other nine then find
    // `state.start` set and wait for it instead of starting their own.
    await Promise.all(Array.from({ length: 10 }, () => manager.ensure('ada')));
    expect(docker.count(/^run/)).toBe(1);
    const { vncSecret = '' } = manager.runtime('ada');
    expect(vncSecret).toMatch(/^[\w-]{43}$/);
    // Command arguments can be read in process lists, so the secret must reach the container by
    // another way.
    expect(docker.calls.join()).not.toContain(vncSecret);

    // Empties the log so that the check below covers the second call alone. That call gets by with
    // asking the browser, because the configuration hash is unchanged.
    docker.calls.length = 0;
    expect(await manager.ensure('ada')).toMatchObject({ agentId: 'ada', status: 'running' });
    expect(docker.calls).toEqual([]);
  });

  test('a failed start reports its reason, and the next call tries again', async () => {
    const { manager, docker } = await readyManager();
    const repair = docker.fail(/^run/, 'x'.repeat(300));
    await expect(manager.ensure('ada')).rejects.toThrow('xxx');
    // The reason of 300 characters is cut to 200: 199 times "x" plus the ellipsis.
    expect(manager.info('ada')).toMatchObject({ status: 'error', hint: `${'x'.repeat(199)}…` });
    repair();
    expect(await manager.ensure('ada')).toMatchObject({ status: 'running', hint: null });
  });

  test.each([
    ['stopped', ['stop'], { browser: false }],
    ['removed', ['rm', '-f'], { lazyBrowser: true }],
    ['restarted with new ports', ['start'], { lazyBrowser: true }],
  ])("notices a container that was %s behind the daemon's back", async (_, command, options) => {
    const { manager, docker } = await readyManager();
    await manager.ensure('ada');
    // Bypasses the manager, so its record still says `running` with the old port. Only the
    // unanswered request to the browser reveals the change, which is why `ensure` asks even when
    // `browser` is false.
    await docker.exec([...command, 'norv-ada']);
    await manager.ensure('ada', options);
    expect(docker.container('norv-ada')).toMatchObject({
      running: true,
      port: manager.runtime('ada').cdpPort,
    });
  });

  test('creates the folders of a stopped container that a restored backup lacks', async () => {
    const { manager, docker, root } = await readyManager();
    await manager.ensure('ada');
    await docker.exec(['stop', 'norv-ada']);
    const folder = join(root, 'work', 'ada');
    rmSync(folder, { recursive: true });
    const atStart: boolean[] = [];
    // Looks at the folder at the moment of `docker start`. A check after `ensure` could not tell
    // whether the folder was created in time. The single entry also shows that the container was
    // started just once.
    docker.before(/^start/, () => atStart.push(existsSync(folder)));
    await manager.ensure('ada');
    expect(atStart).toEqual([true]);
  });

  test('replaces a stopped container whose ports another program has taken', async () => {
    const { manager, docker } = await readyManager();
    await manager.ensure('ada');
    await docker.exec(['stop', 'norv-ada']);
    // This failure is never lifted, so another `start` cannot succeed and only a second `run`
    // leads to a running computer.
    docker.fail(/^start/, 'rootlessport listen tcp 127.0.0.1:39373: bind: address already in use');
    expect(await manager.ensure('ada')).toMatchObject({ status: 'running', hint: null });
    expect(docker.count(/^run/)).toBe(2);
  });

  test('reopens a closed browser in the same container, in the background if the run is lazy', async () => {
    const { manager, docker } = await readyManager();
    await manager.ensure('ada');
    // Switches to fake time only after the first start, so that the delayed reopening is the part
    // under the test's control.
    vi.useFakeTimers();
    const container = docker.container('norv-ada');
    container.browserOpen = false;
    await manager.ensure('ada', { lazyBrowser: true });
    // Still closed here, because the lazy path returns true without waiting for the browser.
    expect(container.browserOpen).toBe(false);
    await vi.advanceTimersByTimeAsync(4000);
    expect([container.browserOpen, docker.count(/norv-chrome/), docker.count(/^run/)]).toEqual([true, 1, 1]);
  });
});

describe('renewing', () => {
  // The callbacks read `facts` on each call, so a test changes the configuration hash by mutating
  // that object. Replacing the object would have no effect. `first` is kept for identity checks.
  async function running() {
    const root = scratchFolder('norv-own-folders-');
    for (const name of ['a', 'b']) mkdirSync(join(root, name, '.norv'), { recursive: true });
    const facts = { name: 'Ada', folders: ['a'], isPageNeeded: false };
    const made = await readyManager({
      identity: () => facts,
      extraFolders: () => facts.folders.map((name) => join(root, name)),
      personParts: (folder) => [join(folder, '.norv')],
      isPageNeeded: () => facts.isPageNeeded,
    });
    await made.manager.ensure('ada');
    return { ...made, facts, first: made.docker.container('norv-ada') };
  }

  // Neither change takes a mount away, so `mountsShrink` gives no reason to replace the container
  // while its page is needed.
  test.each([
    ['a new name', { name: 'Bea' }],
    ['a further folder', { folders: ['a', 'b'] }],
  ])('%s waits for runs, for the hand-back and for the work on the open page', async (_, change) => {
    const { manager, docker, facts, first } = await running();
    Object.assign(facts, change);
    // Raises `active` to 1, which makes `isOutdated` return false before it compares any hash.
    const release = holdComputer(manager, 'ada');
    await manager.ensure('ada');
    release();
    manager.setInfo('ada', { control: 'human' });
    await manager.ensure('ada');
    manager.setInfo('ada', { control: 'agent' });
    facts.isPageNeeded = true;
    await manager.ensure('ada');
    // After a restart of the daemon, the ports may still be unknown.
    manager.runtime('ada').cdpPort = undefined;
    // Without a port, `isReusable` returns false before it reaches `isOutdated`, so the start
    // itself must also spare the needed page.
    await manager.ensure('ada');
    // One identity check covers all four calls since the change, as a replaced container would
    // never come back.
    expect(docker.container('norv-ada')).toBe(first);

    facts.isPageNeeded = false;
    expect(await manager.ensure('ada')).toMatchObject({ status: 'running', hint: null });
    expect([docker.container('norv-ada') === first, first.running]).toEqual([false, false]);
  });

  test("a node keeps a container that a person controls, because its folders are in the node's mirror", async () => {
    const { manager, docker, facts, first } = await running();
    // The container was created on a local Docker, so its mounts are rewritten below to look like
    // those on a node: folder paths get the mirror's prefix, while named volumes stay as they are.
    docker.local = false;
    // A node mounts no parts of own folders.
    first.mounts = first.mounts
      .filter((mount) => !mount.endsWith(':ro'))
      .map((mount) => (mount.startsWith('/') ? `/node/mirror${mount}` : mount));
    facts.name = 'Bea';
    manager.setInfo('ada', { control: 'human' });
    // The new name changes the hash and a person needs the page, so the result rests on
    // `mountsShrink`, which must not take the prefixed paths for lost mounts.
    await manager.ensure('ada');
    expect(docker.container('norv-ada')).toBe(first);
  });

  test('a lost mount or a missing secret is fixed without waiting for the hand-back', async () => {
    const { manager, docker, facts } = await running();
    manager.setInfo('ada', { control: 'human' });
    // The container still mounts folder `a`, which it must no longer have. That outweighs the open
    // page.
    facts.folders = [];
    expect((await manager.ensure('ada')).hint).toContain('Ordner oder Zugänge behalten');
    docker.container('norv-ada').env = [];
    // A record without a secret counts as outdated before the hash or the page is considered.
    manager.runtime('ada').vncSecret = undefined;
    expect((await manager.ensure('ada')).hint).toContain('Der Live-Ansicht fehlte der Schutz');
    // Three runs: the first start, the one for the lost mount and the one for the secret. The
    // person keeps control throughout.
    expect([docker.count(/^run/), manager.info('ada').control]).toEqual([3, 'human']);
  });

  test('a browser that does not start never ends the container of a running run', async () => {
    const { manager, docker, facts, first } = await running();
    vi.useFakeTimers();
    holdComputer(manager, 'ada');
    facts.name = 'Bea';
    first.browserOpen = false;
    docker.fail(/norv-chrome/, 'broken');
    // The expectation is attached before time advances. Otherwise the rejection would arrive
    // without a handler.
    const failed = expect(manager.ensure('ada')).rejects.toThrow(
      'Chromium startet nicht (CDP nicht erreichbar)',
    );
    // Long enough for the reopening to fail and for the start that follows it to give up as well.
    await vi.advanceTimersByTimeAsync(70_000);
    await failed;
    expect(docker.container('norv-ada')).toBe(first);
  });

  test('a failed file move keeps the old container until the files are reset', async () => {
    const { manager, docker, facts, first } = await running();
    vi.spyOn(console, 'warn').mockImplementation(() => {});
    // Without mounts, the files exist only inside the container, so a renewal must first save them
    // with `commit`.
    first.mounts = [];
    facts.name = 'Bea';
    docker.fail(/^commit/, 'no space left');
    // The second round shows that the failure is remembered: `filesMigrationFailed` keeps the
    // container from counting as outdated, so there is still one `commit`.
    for (const _ of [1, 2])
      expect((await manager.ensure('ada')).hint).toContain('läuft vorerst im alten Computer');
    expect([docker.container('norv-ada') === first, docker.count(/^commit/), docker.count(/^rmi/)]).toEqual([
      true,
      1,
      1,
    ]);
    await resetComputerFiles(manager, 'ada');
    expect((await manager.ensure('ada')).hint).toBeNull();
  });

  test.each([
    ['ada', true],
    ['ada.usr_1', false],
  ])('with unreadable mounts, the old container of %s stays: %s', async (key, stays) => {
    const { manager, docker, facts } = await running();
    // For `ada` this reuses the running container; for the other key it is the first start.
    await manager.ensure(key);
    const old = docker.container(`norv-${key}`);
    facts.name = 'Bea';
    docker.fail(/range \.Mounts/, 'timeout');
    await manager.ensure(key);
    expect(docker.container(`norv-${key}`) === old).toBe(stays);
  });

  test('an unclear answer about a legacy profile stops the start, and a failed copy mounts that profile', async () => {
    const { manager, docker } = await readyManager();
    vi.spyOn(console, 'warn').mockImplementation(() => {});
    docker.volumes.add('norv-profil-ada');
    // A timeout does not say that the volume is missing. Taking it for a "no" would start the
    // computer without the existing profile.
    const repair = docker.fail(/^volume inspect/, 'timeout');
    await expect(manager.ensure('ada')).rejects.toThrow('Browser-Profil ließ sich nicht prüfen');
    repair();
    // Matches the helper run that copies the profile, but not the computer's own `run -d`.
    docker.fail(/^run --rm/, 'no space left');
    await manager.ensure('ada');
    // The second call must find the container with the legacy mount up to date; otherwise it would
    // create another one.
    await manager.ensure('ada');
    expect(docker.container('norv-ada').mounts).toContain('norv-profil-ada:/home/norv/profile');
    expect(docker.count(/^run -d/)).toBe(1);
  });
});

describe('ending', () => {
  test('stops after the idle time unless a run, a person or a start is using it', async () => {
    const { manager } = await readyManager();
    vi.useFakeTimers();
    const statusAfter = async (ms: number) => {
      await vi.advanceTimersByTimeAsync(ms);
      return manager.info('ada').status;
    };
    await manager.ensure('ada');
    const [first, second] = [holdComputer(manager, 'ada'), holdComputer(manager, 'ada')];
    first();
    // A repeated release must not count: `active` goes from 2 to 1 and stays there, so the second
    // run still holds the computer.
    first();
    expect(await statusAfter(2 * IDLE_MS)).toBe('running');
    // Set before the last release, so that the idle check in `second` already sees the person and
    // sets no timer.
    manager.setInfo('ada', { control: 'human' });
    second();
    expect(await statusAfter(2 * IDLE_MS)).toBe('running');
    manager.setInfo('ada', { control: 'agent' });
    // `setInfo` does not touch the idle timer, so the check has to be called by hand after the
    // hand-back.
    checkIdle(manager, 'ada');
    await statusAfter(IDLE_MS - 1);
    // Restarts the full idle time one millisecond before its end. The computer therefore survives
    // another `IDLE_MS - 1` and stops with the next millisecond.
    await manager.ensure('ada');
    expect(await statusAfter(IDLE_MS - 1)).toBe('running');
    expect(await statusAfter(1)).toBe('off');
  });

  test('stays awake while its page is needed', async () => {
    let isPageNeeded = true;
    const { manager } = await readyManager({ isPageNeeded: () => isPageNeeded });
    vi.useFakeTimers();
    await manager.ensure('ada');
    await vi.advanceTimersByTimeAsync(5 * IDLE_MS);
    expect(manager.info('ada').status).toBe('running');
    isPageNeeded = false;
    // By now the timer only repeats every 60 seconds, so the next recheck stops the computer well
    // within this time.
    await vi.advanceTimersByTimeAsync(IDLE_MS);
    expect(manager.info('ada').status).toBe('off');
  });

  const ENDINGS = [stopComputer, removeComputer, resetComputerFiles, resetComputerProfile].map(
    (ending) => [ending.name, ending] as const,
  );

  test.each(ENDINGS)('a run that starts during %s gets a running container', async (_, ending) => {
    const { manager, docker } = await readyManager();
    await manager.ensure('ada');
    const slow = docker.hold(/^(stop|rm)/);
    const ended = ending(manager, 'ada');
    await slow.reached;
    const ensured = manager.ensure('ada');
    // Lets `ensure` advance until it waits for the ending. Released earlier, the ending could be
    // over before the two overlap.
    await new Promise(setImmediate);
    slow.release();
    await Promise.all([ended, ensured]);
    expect([manager.info('ada').status, docker.container('norv-ada').running]).toEqual(['running', true]);
  });

  test.each(ENDINGS)('%s resolves the calls that wait for control', async (_, ending) => {
    const { manager } = await readyManager();
    await manager.ensure('ada');
    manager.setInfo('ada', { control: 'human' });
    // Reads the control at the moment of the call, which shows that the agent had it back before
    // the waiter was woken. The single result also rules out a second call.
    const waiter = vi.fn(() => manager.info('ada').control);
    manager.runtime('ada').waitForAgent.add(waiter);
    await ending(manager, 'ada');
    expect(waiter.mock.results).toEqual([{ type: 'return', value: 'agent' }]);
  });

  test.each([
    [
      'files',
      resetComputerFiles,
      'Dateien geleert',
      ['norv-profile-ada', 'norv-claude-ada', 'norv-profil-ada'],
    ],
    [
      'profile',
      resetComputerProfile,
      'Profil zurückgesetzt',
      ['norv-claude-ada', 'norv-downloads-ada', 'norv-desktop-ada'],
    ],
  ] as const)(
    'resetting %s reports success only after its volumes are gone',
    async (_, reset, hint, kept) => {
      const { manager, docker } = await readyManager();
      await manager.ensure('ada');
      // Added last, and a set keeps insertion order, so the legacy volume comes last in the
      // expected list.
      docker.volumes.add('norv-profil-ada');
      const repair = docker.fail(/^volume rm/, 'volume is in use');
      await expect(reset(manager, 'ada')).rejects.toThrow('volume is in use');
      // The container is already off at this point, but the hint must not claim success while a
      // volume remains.
      expect(manager.info('ada')).toMatchObject({ status: 'off', hint: null });
      repair();
      await reset(manager, 'ada');
      expect(manager.info('ada').hint).toBe(hint);
      expect([...docker.volumes].filter((volume) => volume.endsWith('-ada'))).toEqual(kept);
    },
  );

  function expectNothingLeft({ manager, docker }: TestManager): void {
    expect([manager.status().list, docker.containers.size]).toEqual([[], 0]);
  }

  // Each pattern halts the start at a different docker command, from the first inspection to
  // reading the ports of the created container.
  test.each([/^inspect/, /^volume inspect/, /^run/, /Ports/])(
    'a removal during %s leaves no container',
    async (call) => {
      const made = await readyManager();
      const slow = made.docker.hold(call);
      const refused = expect(made.manager.ensure('ada')).rejects.toThrow(ComputerRefusedError);
      await slow.reached;
      const removed = removeComputer(made.manager, 'ada');
      slow.release();
      await Promise.all([refused, removed]);
      expectNothingLeft(made);
    },
  );

  test('a removal waits neither for the image nor for folder permissions', async () => {
    const made = await readyManager();
    const { docker } = made;
    docker.hasImage = false;
    const build = docker.hold(/^build/);
    // Holds only the folders of `bea`. `ada` gets past this step and waits for the image, so each
    // key is stuck at a different place.
    const grant = docker.hold(/^grant .*bea/);
    const manager = made.restarted({
      prepareFolders: async (folders) => void (await docker.exec(['grant', ...folders])),
    });
    await manager.init();
    const starts = Promise.allSettled([manager.ensure('ada'), manager.ensure('bea')]);
    // The status `starting` shows that `ada` has left the folder step behind.
    await vi.waitFor(() => expect(manager.info('ada').status).toBe('starting'));
    // Both removals must finish while the build and the grant are still held; if they waited for
    // either, the test would hang here.
    await Promise.all([removeComputer(manager, 'ada'), removeComputer(manager, 'bea')]);

    build.release();
    grant.release();
    const refusal = { status: 'rejected', reason: expect.any(ComputerRefusedError) };
    expect(await starts).toEqual([refusal, refusal]);
    expectNothingLeft({ ...made, manager });
  });

  test('refuses the key of a deleted agent', async () => {
    const made = await readyManager({ keyExists: () => false });
    // The key is refused before `ensure` creates a record, which is why the list stays empty.
    await expect(made.manager.ensure('ada')).rejects.toThrow(ComputerRefusedError);
    expectNothingLeft(made);
  });

  test('a stop during the start leaves the computer off and refuses the run', async () => {
    const { manager, docker } = await readyManager();
    const slow = docker.hold(/^run/);
    const refused = expect(manager.ensure('ada')).rejects.toThrow(ComputerRefusedError);
    await slow.reached;
    const stopped = stopComputer(manager, 'ada');
    slow.release();
    await Promise.all([refused, stopped]);
    // Unlike a removal, a stop keeps the container, so it still exists here but does not run.
    expect([manager.info('ada').status, docker.container('norv-ada').running]).toEqual(['off', false]);
  });
});
