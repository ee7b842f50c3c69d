/*
 * Runs real child processes through `runChild` and compares how each run ends, what it logs and
 * whether its process is gone. Most cases start a fake entry that receives the wanted behaviour as
 * its input, and the last group starts an entry from source. Warnings are captured for each test,
 * and live children are counted in one set for the whole module, so every test has to leave that
 * set empty.
 */
import { spawnSync } from 'node:child_process';
import { afterEach, beforeEach, describe, expect, it, vi } from 'vitest';
import { type ChildEnd, type ChildRun, childCount, runChild, stopChildren } from './index.ts';

const fake = (name: string) => new URL(`../../../../test/fakes/${name}`, import.meta.url);
const NEVER_READY = fake('child-never-ready.mjs');

let logged: string[];
beforeEach(() => {
  logged = [];
  vi.spyOn(console, 'warn').mockImplementation((line) => logged.push(line));
});
// A stopped child is counted until its exit event arrives, so the count is polled before the next
// test starts.
afterEach(async () => {
  stopChildren();
  await expect.poll(() => childCount()).toBe(0);
  vi.restoreAllMocks();
});

/**
 * The changes are spread last and replace the defaults. Without `startMs`, the 50 seconds count
 * from the start of the process.
 */
function start(behaviour: string, changes: Partial<ChildRun> = {}) {
  const input = { markdown: behaviour };
  return runChild({
    entry: fake('child.mjs'),
    input,
    heapMb: 64,
    timeoutMs: 50_000,
    label: 'Office',
    ...changes,
  });
}

const unreadable = (why: string): ChildEnd => ({ kind: 'unreadable', why });
/**
 * Both patterns are anchored at the end, so `NO_ANSWER` also proves that the child left no error
 * output to quote.
 */
const DISCARDED = /^\[norvd\] Office: Antwort des Kindprozesses unlesbar \(.+\) — verworfen$/;
const NO_ANSWER = /^\[norvd\] Office: Kindprozess beendet \(.+\) ohne Antwort$/;

// The Office limit is 26 * 1024 * 1024 = 27262976 bytes, so the announced size is one byte too
// many. A crash signal outranks a half-written frame, which is why the same half frame ends once
// as `unreadable` and once as `memory`. In the last words, each of the three control characters
// becomes one space.
it.each<[behaviour: string, end: ChildEnd, line?: RegExp]>([
  ['byte-by-byte', { kind: 'answer', message: 'ganz' }],
  ['announce-too-much', unreadable('27262977 Bytes angekündigt, höchstens 27262976'), DISCARDED],
  ['write-too-much', unreadable('mehr Bytes als angekündigt'), DISCARDED],
  ['garbage', unreadable('unbekanntes Format'), DISCARDED],
  ['huge-lists', unreadable('zu viele Werte'), DISCARDED],
  ['unclosed-object', unreadable(expect.stringContaining('deserialize')), DISCARDED],
  ['deep-frame', unreadable(expect.any(String)), DISCARDED],
  ['half-frame', unreadable('Antwort abgeschnitten'), NO_ANSWER],
  ['half-frame SIGABRT', { kind: 'memory', why: 'SIGABRT' }, NO_ANSWER],
  ['exit 0', { kind: 'ended', why: 'Code 0' }, NO_ANSWER],
  ['signal SIGTERM', { kind: 'ended', why: 'SIGTERM' }, NO_ANSWER],
  ['signal SIGXCPU', { kind: 'timeout' }, NO_ANSWER],
  ['signal SIGKILL', { kind: 'killed' }, NO_ANSWER],
  ['last-words a\x1b[2J\u009b\u202eb', { kind: 'ended', why: 'Code 0' }, /ohne Antwort — a \[2J {2}b$/],
  ['fatal-line', { kind: 'memory', why: 'Code 1' }, / — FATAL ERROR: JavaScript heap out of memory$/],
  ['fill-heap', { kind: 'memory', why: 'SIGABRT' }, / — FATAL ERROR: .* out of memory$/],
  ['grandchild-silent', { kind: 'ended', why: 'Code 0' }, NO_ANSWER],
  ['grandchild-stalls', unreadable('Antwort abgeschnitten'), NO_ANSWER],
  ['grandchild-trickles', unreadable('Antwort-Pipe 5 s nach dem Ende des Kinds noch offen'), DISCARDED],
])('a child that does %j ends with at most one log line', async (behaviour, end, line) => {
  const child = start(behaviour);
  expect(await child.done).toEqual(end);
  // An answer can settle `done` while the process still lives, so the count is zero only after
  // `exited`.
  await child.exited;
  expect(logged).toEqual(line ? [expect.stringMatching(line)] : []);
  expect(child.stderr().length).toBeLessThanOrEqual(3000);
  expect(childCount()).toBe(0);
});

// Only the missing entry logs a line, because it alone ends through the child's own exit. The
// others end in the supervisor or before one exists. With both limits given, the 50 ms begin at
// "ready", so loading may take longer than that.
it.each<[name: string, changes: Partial<ChildRun>, end: ChildEnd, line?: string]>([
  ['a missing entry', { entry: fake('fehlt.cjs') }, { kind: 'start', why: 'Code 1' }, 'Cannot find module'],
  [
    'an input with a function',
    { input: { call() {} } },
    { kind: 'start', why: expect.stringContaining('cloned') },
  ],
  [
    'arguments that Node refuses',
    { execPath: 'a\0b' },
    { kind: 'start', why: expect.stringContaining('null') },
  ],
  ['no "ready" within the start limit', { entry: NEVER_READY, startMs: 500 }, { kind: 'start-timeout' }],
  ['no "ready" within the only limit', { entry: NEVER_READY, timeoutMs: 500 }, { kind: 'timeout' }],
  ['no answer after "ready"', { startMs: 50_000, timeoutMs: 50 }, { kind: 'timeout' }],
  ['a signal that has fired', { signal: AbortSignal.abort() }, { kind: 'aborted' }],
])('%s ends the run and leaves no child', async (_name, changes, end, line) => {
  const child = start('hang', changes);
  expect(await child.done).toEqual(end);
  await child.exited;
  expect(logged).toEqual(line ? [expect.stringContaining(line)] : []);
  expect(childCount()).toBe(0);
});

// On Linux the shell would start and then fail with an exit code. Another platform name makes
// `spawn` run the executable directly, so its ENOENT arrives as an error event and no exit
// follows.
it('reports a missing executable where no shell starts the child', async () => {
  vi.spyOn(process, 'platform', 'get').mockReturnValue('darwin');
  const child = start('hang', { execPath: '/nonexistent/node' });
  expect(await child.done).toEqual({ kind: 'start', why: expect.stringContaining('ENOENT') });
  await child.exited;
});

it('stops the children of one label, and settles `exited` only when the process is gone', async () => {
  const office = start('hang');
  const preview = start('file x', { label: 'Vorschau' });
  stopChildren('Office');
  expect(await office.done).toEqual({ kind: 'aborted' });
  // `done` settles as soon as SIGKILL is sent, while the child stays counted until its exit is
  // reported.
  expect(childCount('Office')).toBe(1);
  await office.exited;
  expect(childCount('Office')).toBe(0);
  expect(await preview.done).toMatchObject({ kind: 'answer' });
});

describe('a child from source that uses serveChild', () => {
  const serve = (input: string) =>
    start('', { entry: fake('processes/served-child.ts'), input, heapMb: 256 });

  // 25 MB plus the envelope still fits into the 26 MB that the Office label allows.
  it('delivers 25 MB whole after waiting with a closed channel', async () => {
    const end = await serve('large').done;
    const { data } = (end as { message: { data: Buffer } }).message;
    expect(data.equals(Buffer.alloc(25 * 1024 * 1024, 7))).toBe(true);
  });

  // An error reported by the child is an ordinary answer for the runner. A throw leaves no frame,
  // so the exit code decides.
  it.each<[string, ChildEnd]>([
    ['deep', { kind: 'answer', message: { error: 'Antwort zu tief verschachtelt.' } }],
    ['function', { kind: 'answer', message: { error: 'Antwort nicht übertragbar.' } }],
    ['throws', { kind: 'ended', why: 'Code 1' }],
  ])('reports the handler %j', async (input, end) => {
    expect(await serve(input).done).toEqual(end);
  });

  // These children are started without `runChild`, so they have no message channel and their bare
  // exit status can be read.
  it.each([
    ['without a channel', `await import('${fake('processes/served-child.ts')}')`, 2],
    [
      'when its watchdog fails',
      `(await import('${new URL('watchdog.ts', import.meta.url)}')).startWatchdog('throw 1', () => {})`,
      70,
    ],
  ])('exits %s', (_name, code, status) => {
    const args = ['--conditions=norv-source', '--import', 'tsx', '--input-type=module', '-e', code];
    expect(spawnSync(process.execPath, args).status).toBe(status);
  });
});
