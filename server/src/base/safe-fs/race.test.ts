/*
 * Calls the folder functions in a loop while a forked child process works on the same mount, once
 * for each of two access methods, and checks that the text `MARK` never comes back from a read, a
 * copy or the trash. The calls sit in one ordered table, so later entries work on what earlier
 * ones wrote or moved. Thrown errors are ignored, because only foreign content counts as a
 * failure. The run must also show that reads both went through and were refused.
 */
import { fork } from 'node:child_process';
import { once } from 'node:events';
import { mkdirSync, readdirSync, readFileSync, rmSync } from 'node:fs';
import { join } from 'node:path';
import { expect, test } from 'vitest';
import { hostileFolder, MARK } from '../../../../test/fakes/hostile-folder.ts';
import { copyWorkTree } from '../git/work-files.ts';
import { copyTreeSafely, removeSafely } from './copy.ts';
import {
  createInSafely,
  mkdirSafely,
  moveIntoSafely,
  moveOutSafely,
  readDirSafely,
  rmdirSafely,
  unlinkSafely,
} from './entries.ts';
import { handleAccess, workingFolderAccess } from './handles.ts';
import { moveInside, removeInside } from './move.ts';
import { mkdirInside, readInside, statInside, writeAtAnchor, writeInside } from './open.ts';

/** The duration in seconds. Set NORV_RACE_SECONDS=10 for a thorough run. */
const SECONDS = Number(process.env.NORV_RACE_SECONDS ?? 0.5);

// The limit leaves room for the extra time the loop may take: by default 500 ms plus 60 s, of
// which the loop needs about 20.5 s at most.
test.each([
  ['by handle', handleAccess],
  ['by working folder', workingFolderAccess],
])('no replaced folder leads out, working %s', { timeout: SECONDS * 1_000 + 60_000 }, async (_, access) => {
  const { at, mount, host, trash } = hostileFolder();
  mkdirSync(at('mount/way'));
  mkdirSync(at('mount/files'));
  const swapper = fork(join(import.meta.dirname, '../../../../test/fakes/swapper.mjs'), [mount, host]);
  // The first message has to arrive before the loop starts, or the first passes would run without
  // the child.
  await once(swapper, 'message');

  const nothing = () => false;
  // Empties the destination before a copy, so that whatever lies there afterwards comes from that
  // one call.
  const fresh = () => {
    rmSync(at('copy'), { recursive: true, force: true });
    return at('copy');
  };
  // The order matters: "move out" puts `a` where "move in" takes it from, and "fill again"
  // restores the folder that "remove a tree" took away, so that "remove" has something to do.
  const calls: Record<string, () => unknown> = {
    write: () => writeInside(at('mount/way/a'), mount, mount, 'neu'),
    'write a file': () => writeInside(at('mount/files/a'), mount, mount, 'neu'),
    'write deep': () => writeAtAnchor(at('mount/way/sub/a'), mount, 'neu'),
    mkdir: () => mkdirInside(at('mount/way/sub/x'), mount, access),
    read: () => readInside(at('mount/way/a'), mount, mount, 99),
    'read a file': () => readInside(at('mount/files/a'), mount, mount, 99),
    stat: () => statInside(at('mount/way/sub'), mount, mount),
    copy: () => copyTreeSafely(mount, ['way'], nothing, { dest: fresh() }, access),
    'copy a work tree': () => copyWorkTree(mount, [], fresh(), nothing, access),
    list: () => readDirSafely(mount, ['way', 'sub'], access),
    create: () => createInSafely(mount, ['way', 'a'], { data: 'neu', mode: 0o644 }, access),
    'move out': () => moveOutSafely(mount, ['way', 'a'], at('taken'), access),
    'move in': () => moveIntoSafely(at('taken'), mount, ['way', 'a'], access),
    unlink: () => unlinkSafely(mount, ['way', 'b'], access),
    'make by name': () => mkdirSafely(mount, ['way', 'sub', 'y'], access),
    'remove a folder': () => rmdirSafely(mount, ['way', 'sub', 'y'], access),
    'remove a tree': () => removeSafely(mount, ['way', 'sub'], access),
    'fill again': () => writeAtAnchor(at('mount/way/sub/a'), mount, 'neu'),
    remove: () => removeInside(at('mount/way/sub'), mount, trash),
  };
  if (access === handleAccess) {
    // `workingFolderAccess` has to address the destination by its path, and can only check afterwards where it led.
    calls.move = () => moveInside(at('mount/way/a'), at('mount/way/b'), mount, mount, trash);
    calls['move a file'] = () => moveInside(at('mount/files/a'), at('mount/way/c'), mount, mount, trash);
  }
  const reads = { done: 0, refused: 0 };
  // Both counts need to reach five: 40 reads done and 4 refused are not enough.
  const raced = () => Math.min(reads.done, reads.refused) >= 5;
  const end = performance.now() + SECONDS * 1_000;
  try {
    while (performance.now() < end || (!raced() && performance.now() < end + 20_000)) {
      for (const [name, call] of Object.entries(calls)) {
        let outcome: unknown;
        try {
          outcome = await call();
        } catch {
          // Some functions throw where others return a refusal.
        }
        if (name === 'read') reads[outcome === null ? 'refused' : 'done']++;
        // The checks stand outside the inner `try`, which would otherwise swallow their failure.
        if (Buffer.isBuffer(outcome)) expect(outcome.toString()).not.toBe(MARK);
        if (name.startsWith('copy')) expect(contents(at('copy'))).not.toContain(MARK);
      }
    }
  } finally {
    // Closes the channel and waits for the child to end, even after a failed check, so that it no
    // longer runs when the trash is read.
    swapper.disconnect();
    await once(swapper, 'exit');
  }
  expect(raced()).toBe(true);
  expect(contents(trash)).not.toContain(MARK);
});

/** The contents of all files in a folder that only the daemon writes. */
function contents(folder: string): string[] {
  try {
    return readdirSync(folder, { recursive: true, withFileTypes: true })
      .filter((entry) => entry.isFile())
      .map((entry) => readFileSync(join(entry.parentPath, entry.name), 'utf8'));
  } catch {
    // A refused copy may leave no folder at all, which counts as no contents.
    return [];
  }
}
