/*
 * Exercises the lock with real files and processes: a live process's lock is refused, a stale one
 * is replaced, and of several simultaneous takers a single one wins. `lockFile` gives a lock a
 * temporary folder of its own, which is deleted when the test ends. Stale locks are forged by
 * writing JSON to that file, some with the id of a child process that has ended before the first
 * test.
 */
import { type ChildProcess, fork } from 'node:child_process';
import { once } from 'node:events';
import {
  existsSync,
  mkdtempSync,
  readdirSync,
  readFileSync,
  renameSync,
  rmSync,
  statSync,
  writeFileSync,
} from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { beforeAll, expect, onTestFinished, test } from 'vitest';
import { bootTime } from './identity.ts';
import { acquireLock } from './lock.ts';

const TAKER = join(import.meta.dirname, '../../../../test/fakes/processes/lock-taker.ts');
const REFUSALS = { held: (pid: number) => `held by ${pid}`, contested: 'contested' };

/** The id of a process that has ended. */
let deadPid = 0;

beforeAll(async () => {
  const child = fork('-', { execArgv: ['-e', ''], stdio: 'ignore' });
  deadPid = child.pid ?? 0;
  // Until the child has exited, its id would still count as running.
  await once(child, 'exit');
});

function lockFile(content?: object | string): string {
  const folder = mkdtempSync(join(tmpdir(), 'norv-lock-'));
  onTestFinished(() => rmSync(folder, { recursive: true, force: true }));
  const file = join(folder, 'norvd.lock');
  // Without `content` there is no file at all, while an empty string creates an empty lock file.
  if (content !== undefined) {
    writeFileSync(file, typeof content === 'string' ? content : JSON.stringify(content));
  }
  return file;
}

test("a lock belongs to one living process, whose release never removes another one's lock", () => {
  const file = lockFile();
  const release = acquireLock(file, REFUSALS);
  expect(JSON.parse(readFileSync(file, 'utf8'))).toMatchObject({
    pid: process.pid,
    boot: expect.any(Number),
  });
  expect(statSync(file).mode & 0o777).toBe(0o600);
  expect(readdirSync(join(file, '..'))).toEqual(['norvd.lock']);

  // The parent process lives at least as long as this test.
  writeFileSync(`${file}.other`, JSON.stringify({ pid: process.ppid, boot: bootTime() + 30 }));
  // Renaming puts another inode at the path. A file written in place would keep the inode that
  // `release` compares, and would be deleted.
  renameSync(`${file}.other`, file);
  release();
  expect(() => acquireLock(file, REFUSALS)).toThrow(`held by ${process.ppid}`);
  expect(existsSync(file)).toBe(true);
});

// A lock is stale if its id is this process's own, if `mayBeRunning` denies its holder, or if the
// content is no valid identity, such as id 0 or an empty file that `JSON.parse` rejects.
test.each([
  ['of this very process id', () => ({ pid: process.pid, boot: bootTime() })],
  ['of a process that ended', () => ({ pid: deadPid, boot: bootTime() })],
  ['from before the last boot', () => ({ pid: process.ppid, boot: bootTime() - 3600 })],
  [
    'of another boot at the same time',
    () => ({ pid: process.ppid, boot: process.platform === 'linux' ? bootTime() : 0, bootId: 'other' }),
  ],
  ['without content', () => ''],
  ['without a process', () => ({ pid: 0, boot: bootTime() })],
])('a lock %s can be taken over', (_name, content) => {
  const file = lockFile(content());
  acquireLock(file, REFUSALS)();
  // The lock, the temporary file and the `.takeover` lock must all be gone.
  expect(readdirSync(join(file, '..'))).toEqual([]);
});

test.runIf(process.platform === 'linux')('a lock whose process id was reused can be taken over', () => {
  const start = () => JSON.parse(readFileSync(file, 'utf8')).start;
  const file = lockFile();
  const release = acquireLock(file, REFUSALS);
  expect(start()).toMatch(/^\d+$/);
  // The parent process is running, so only the different `start` can show that its id was reused.
  writeFileSync(file, JSON.stringify({ pid: process.ppid, boot: bootTime(), start: '1' }));
  acquireLock(file, REFUSALS)();
  // The lock file is already gone, so this release meets ENOENT and must not throw.
  release();
});

test('only one of several simultaneous takers gets the lock', async () => {
  const takers = Array.from({ length: 4 }, () =>
    fork(TAKER, { execArgv: ['--conditions=norv-source', '--import', 'tsx'] }),
  );
  onTestFinished(() => {
    for (const taker of takers) taker.kill('SIGKILL');
  });
  // Take one message from each taker before the first round, or it would be counted as an answer.
  await Promise.all(takers.map(answer));

  for (let round = 0; round < 50; round++) {
    // A stale lock makes the takers compete in the takeover, where one could delete the lock that
    // another has just taken if the file weren't checked again.
    const file = lockFile({ pid: deadPid, boot: bootTime() });
    const answers = Promise.all(takers.map(answer));
    for (const taker of takers) taker.send(file);
    expect((await answers).filter((text) => text === 'taken')).toHaveLength(1);
  }
}, 90_000);

async function answer(taker: ChildProcess): Promise<unknown> {
  const [message] = await once(taker, 'message');
  return message;
}
