/*
 * Covers the small helpers around a run: whose session a stored reference names, how a cancelled
 * end is read, who can read a secret file, and how events reach their reader. No CLI is started,
 * but the secret file is really written to disk.
 */
import { existsSync, statSync } from 'node:fs';
import { dirname } from 'node:path';
import { expect, it } from 'vitest';
import { abortedEnd, isAborted, limitOf } from './adapter.ts';
import { EventQueue } from './event-queue.ts';
import { hostSecretFile } from './secret-file.ts';
import {
  endedSessionRef,
  ownSession,
  type SessionHarness,
  sessionRefWith,
  withContext,
} from './session-ref.ts';

// A reference without a harness prefix counts as Claude's, so `0b7a` gives Grok nothing. A bare
// `codex:` has no id after the prefix and is therefore taken as a plain Claude id.
it.each<[string | null, SessionHarness, string | null]>([
  ['0b7a', 'claude', '0b7a'],
  ['0b7a', 'grok', null],
  [sessionRefWith('claude', '0b7a'), 'claude', '0b7a'],
  [sessionRefWith('codex', 't1'), 'codex', 't1'],
  [sessionRefWith('codex', 't1'), 'claude', null],
  [endedSessionRef('0b7a'), 'claude', null],
  [endedSessionRef(sessionRefWith('codex', 't1')), 'codex', null],
  ['codex:', 'claude', 'codex:'],
  ['', 'claude', null],
  [null, 'claude', null],
])('the stored reference %s gives %s the session %s', (ref, harness, expected) => {
  expect(ownSession(ref, harness)).toBe(expected);
});

it('puts a context before the prompt only if there is one', () => {
  expect(withContext('Hallo', ' \n')).toBe('Hallo');
  expect(withContext('Hallo', '\nBisher\n')).toBe('Bisher\n\n---\n\nHallo');
});

it('treats a cancelled run neither as failed nor as an exhausted quota', () => {
  const limit = { resetAt: null, kind: 'rejected' };
  // `abortedEnd` sets `aborted` after spreading the extras, so the `false` passed here loses. The
  // limit stays in the event, and `limitOf` hides it.
  const cancelled = abortedEnd({ aborted: false, limit });
  expect(isAborted(cancelled)).toBe(true);
  expect(limitOf(cancelled)).toBeNull();
  expect(limitOf({ type: 'error', message: 'Kontingent', limit })).toBe(limit);
});

it('lets only its owner read a secret file, and removes it with its folder', () => {
  const file = hostSecretFile('{}');
  const folder = dirname(file.path);
  expect([folder, file.path].map((path) => statSync(path).mode & 0o777)).toEqual([0o700, 0o600]);
  file.remove();
  // The second call must not throw although the folder is already gone.
  file.remove();
  expect(existsSync(folder)).toBe(false);
});

it('delivers all events pushed before the end, even to a reader that starts later', async () => {
  const read = async (queue: EventQueue<{ n: number }>, into: number[]) => {
    for await (const { n } of queue) into.push(n);
    return into;
  };
  const queue = new EventQueue<{ n: number }>();
  const seen: number[] = [];
  const waiting = read(queue, seen);
  queue.push({ n: 1 });
  queue.push({ n: 2 });
  await expect.poll(() => seen).toEqual([1, 2]);
  queue.close();
  // An event pushed after the close is dropped, so the reader ends with 1 and 2.
  queue.push({ n: 3 });
  expect(await waiting).toEqual([1, 2]);

  // `failedRun` depends on this order: it pushes its error and closes before anyone can read.
  const late = new EventQueue<{ n: number }>();
  late.push({ n: 1 });
  late.push({ n: 2 });
  late.close();
  expect(await read(late, [])).toEqual([1, 2]);
});
