/*
 * Covers who controls a computer, the clipboard calls that depend on it, and pastes. Control is
 * taken and handed back on a manager from `readyManager`, and the tests watch the waiting agent
 * calls, the idle timer and the recorded docker calls. The paste tests swap the docker client for
 * a local shell, so that real pipes, exit codes and back pressure are involved.
 */
import { spawn } from 'node:child_process';
import { PassThrough, Readable } from 'node:stream';
import { describe, expect, test, vi } from 'vitest';
import { removeComputer, resetComputerFiles, resetComputerProfile, stopComputer } from '../manager/stop.ts';
import { readyManager } from '../manager/testing.ts';
import { clipboardContent, clipboardStamp, clipboardText, windowClass } from './clipboard.ts';
import { safeFileName } from './paste.ts';
import { handBackComputer, takeOverComputer, waitOnControl } from './takeover.ts';
import { PASTE_MAX } from './types.ts';

const KEY = 'ada';
const NEVER = new AbortController().signal;

// The long names show a limit of 200 bytes in UTF-8, not characters, that spares the extension:
// 196 letters plus `.pdf` make 200. An emoji takes 4 bytes, so 49 of them plus `.gz` make 199 and
// a fiftieth would not fit. In the last case the extension itself is cut, and one letter of the
// stem remains.
test.each([
  ['../../etc/pass\\wd.txt', 'wd.txt'],
  ['Mu\u0308ller\n\0\x7f.pdf ', 'Müller.pdf'],
  [' .- -rf', 'rf'],
  ['.. -\t', 'Datei'],
  [undefined, 'Datei'],
  [`${'a'.repeat(246)}.pdf`, `${'a'.repeat(196)}.pdf`],
  [`${'😀'.repeat(60)}.tar.gz`, `${'😀'.repeat(49)}.gz`],
  ['ä'.repeat(200_000), 'ä'.repeat(100)],
  [`ab.${'x'.repeat(300)}`, `a.${'x'.repeat(198)}`],
])('safeFileName, case %#', (name, expected) => {
  expect(safeFileName(name)).toBe(expected);
});

describe('control', () => {
  test.each([handBackComputer, stopComputer, removeComputer, resetComputerFiles, resetComputerProfile])(
    '%o resolves all waiting calls',
    async (operation) => {
      const { manager } = await readyManager();
      await manager.ensure(KEY);
      expect(takeOverComputer(manager, KEY, 'usr_mia')).toMatchObject({
        control: 'human',
        controlledBy: 'usr_mia',
      });
      // Two waits, because the operation must release all waiting calls and not just the first.
      const waits = [1, 2].map(() => waitOnControl(manager, KEY, NEVER, 60_000));
      await operation(manager, KEY);
      expect(await Promise.all(waits)).toEqual(['ok', 'ok']);
      expect(manager.info(KEY).control).toBe('agent');
    },
  );

  test.each([handBackComputer, stopComputer, removeComputer])(
    'a person keeps control after a restart, also if the image has changed, until %o',
    async (operation) => {
      // Lives outside the managers, so it plays the storage that survives a restart.
      const controllers = new Map<string, string>();
      const { manager, restarted } = await readyManager({
        controller: (key) => controllers.get(key) ?? null,
        saveController: (key, userId) =>
          void (userId === null ? controllers.delete(key) : controllers.set(key, userId)),
      });
      await manager.ensure(KEY);
      // The second takeover replaces the first, so `usr_mia` is expected below.
      for (const person of ['usr_ben', 'usr_mia']) takeOverComputer(manager, KEY, person);
      manager.shutdown();

      const next = restarted({ image: 'x/norv-computer:2' });
      // Before the containers are adopted, the agent must already wait.
      const wait = waitOnControl(next, KEY, NEVER, 60_000);
      await next.init();
      expect(next.info(KEY)).toMatchObject({
        ...{ status: 'running', control: 'human', controlledBy: 'usr_mia' },
      });
      expect(next.runtime(KEY).idle).toBeUndefined();
      await operation(next, KEY);
      // The third value comes from yet another manager, which shows that the return of control was
      // also saved and not just changed in memory.
      expect([await wait, next.info(KEY).control, restarted().info(KEY).control]).toEqual([
        ...['ok', 'agent', 'agent'],
      ]);
    },
  );

  test('a wait ends after its time limit or with its signal, and leaves no waiter behind', async () => {
    const { manager } = await readyManager();
    // Nobody has control yet, so the answer is `ok` even though the signal has already fired.
    expect(await waitOnControl(manager, KEY, AbortSignal.abort(), 1)).toBe('ok');
    takeOverComputer(manager, KEY);
    expect(await waitOnControl(manager, KEY, AbortSignal.abort(), 1)).toBe('aborted');
    expect(await waitOnControl(manager, KEY, NEVER, 1)).toBe('timeout');
    // Here the signal fires during the wait, unlike the one above that was aborted beforehand.
    expect(await waitOnControl(manager, KEY, AbortSignal.timeout(1), 60_000)).toBe('aborted');
    // Both aborts and the time-out must have removed their waiter from the set.
    expect(manager.runtime(KEY).waitForAgent.size).toBe(0);
  });

  test('the idle stop is off while a person has control', async () => {
    const { manager } = await readyManager();
    await manager.ensure(KEY);
    takeOverComputer(manager, KEY);
    expect(manager.runtime(KEY).idle).toBeUndefined();
    handBackComputer(manager, KEY);
    expect(manager.runtime(KEY).idle).toBeDefined();
  });

  test('no command reaches the container unless a person has control', async () => {
    const { manager, docker } = await readyManager();
    const calls = [
      clipboardText(manager, KEY),
      clipboardText(manager, KEY, 'x'),
      manager.paste(KEY, 'text', '', Readable.from([]), 0),
      clipboardContent(manager, KEY),
      clipboardStamp(manager, KEY),
      windowClass(manager, KEY),
    ];
    // Taking control is the precondition of each call, with or without a running container.
    await Promise.all(
      calls.map((call) => expect(call).rejects.toThrow('Nur während du den Computer steuerst.')),
    );
    expect(docker.calls).toEqual([]);
  });

  test('overlapping requests for the checksum share one call, unless a write comes between them', async () => {
    const { manager, docker } = await readyManager();
    takeOverComputer(manager, KEY);
    const { release } = docker.hold(/cksum/);
    const stamps = [clipboardStamp(manager, KEY), clipboardStamp(manager, KEY)];
    // The first request stores its promise before it awaits anything, so the second one already
    // finds it.
    expect(docker.count(/cksum/)).toBe(1);
    // The write clears the stored promise, so the next request starts a new call although the
    // first is still pending. Otherwise it could get a checksum from before the write.
    await clipboardText(manager, KEY, 'neu');
    stamps.push(clipboardStamp(manager, KEY));
    release();
    await Promise.all(stamps);
    await clipboardStamp(manager, KEY);
    // One call shared by the first two requests, one after the write, and one after all of those
    // had settled.
    expect(docker.count(/cksum/)).toBe(3);
  });
});

describe('a paste', () => {
  /** A paste whose docker client is replaced by a shell script on this machine. */
  async function pasteInto(script: string, body: Readable, size: number) {
    const { manager, docker } = await readyManager();
    // The script gets the body on its standard input, as the shell in the container would.
    docker.start = () => spawn('sh', ['-c', script]);
    takeOverComputer(manager, KEY);
    return manager.paste(KEY, 'file', 'a.bin', body, size);
  }

  // `onRead` runs just before a chunk is produced, so its call count tells how many chunks the
  // consumer has pulled.
  function* megabytes(count: number, onRead = () => {}) {
    for (let sent = 0; sent < count; sent++) {
      onRead();
      yield Buffer.alloc(1_048_576);
    }
  }

  // The first case announces one byte too many and sends nothing. The second announces 10 bytes
  // but sends 51 chunks of 1 MiB, so the announced size alone cannot be relied on.
  test.each([
    ['announced', PASTE_MAX + 1, 0],
    ['sent', 10, 51],
  ])('is refused with 413 when too much is %s', async (_what, size, count) => {
    const pasted = pasteInto('exec cat >/dev/null', Readable.from(megabytes(count)), size);
    await expect(pasted).rejects.toMatchObject({ status: 413, message: 'Zu groß (höchstens 50 MB)' });
  });

  test('reads no faster than the container, and reports why the script ended early', async () => {
    const onRead = vi.fn();
    // `Readable.from` defaults to object mode, which counts buffered chunks. Without it the stream
    // counts bytes, as a request body does.
    const body = Readable.from(megabytes(50, onRead), { objectMode: false });
    // The script never reads its input, so the pipe fills up and the body must stall until the
    // script exits.
    const pasted = pasteInto('sleep 0.5; echo "Platte voll" >&2; exit 3', body, PASTE_MAX);
    await expect(pasted).rejects.toThrow('Einfügen im Computer gescheitert (3): Platte voll');
    // Without back pressure all 50 chunks would have been pulled during the sleep.
    expect(onRead.mock.calls.length).toBeLessThan(6);
  });

  test('fails with the error of its body', async () => {
    const body = new PassThrough();
    // `resume` fires when the body starts to flow, so the error comes only once the paste is
    // reading it.
    body.once('resume', () => body.destroy(new Error('abgerissen')));
    await expect(pasteInto('exec cat >/dev/null', body, 10)).rejects.toThrow('abgerissen');
  });
});
