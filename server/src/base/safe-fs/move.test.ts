/*
 * Runs moves and removals in a scratch tree that changes while they are under way. The callbacks
 * play the other process: they rename, delete or relink entries at a fixed step, so a race comes
 * out the same in each run. The moving tests run once for each way of reaching a folder, the
 * removing tests with the default one. Results are judged by the returned status and by what is
 * left on disk.
 */
import { execFileSync } from 'node:child_process';
import {
  existsSync,
  lstatSync,
  mkdirSync,
  mkdtempSync,
  readdirSync,
  readFileSync,
  renameSync,
  rmSync,
  symlinkSync,
  writeFileSync,
} from 'node:fs';
import { basename, dirname, join } from 'node:path';
import { describe, expect, onTestFinished, test, vi } from 'vitest';
import { hostileFolder } from '../../../../test/fakes/hostile-folder.ts';
import { handleAccess, workingFolderAccess } from './handles.ts';
import { moveInside, purge, removeInside } from './move.ts';

/** Replaces a folder by a link to another folder. */
function swap(folder: string, target: string): void {
  // The rename must come first, because `symlinkSync` fails on a taken name. A folder opened
  // before the swap is still the one now called `.away`, while its old path leads to `target`.
  renameSync(folder, `${folder}.away`);
  symlinkSync(target, folder);
}

describe.each([
  ['by handle', handleAccess],
  ['by working folder', workingFolderAccess],
])('moving %s', (_, access) => {
  function start() {
    const world = hostileFolder();
    const { at, mount, trash } = world;
    const cwd = process.cwd();
    // Runs after the test whatever the outcome, so refused and failed moves must restore the
    // working folder too. It belongs to the whole process, and a changed one would affect
    // unrelated relative paths.
    onTestFinished(() => expect(process.cwd()).toBe(cwd));
    return {
      ...world,
      move: (from: string, to: string, callbacks = {}) =>
        moveInside(at(from), at(to), mount, mount, trash, callbacks, access),
    };
  }

  test('moves files, folders and links', () => {
    const { at, move } = start();
    symlinkSync(at('host'), at('mount/link'));
    expect(move('mount/a', 'mount/new/deep/a')).toEqual({ status: 'moved' });
    expect(move('mount/sub', 'mount/new/sub')).toEqual({ status: 'moved' });
    expect(move('mount/link', 'mount/new/link')).toEqual({ status: 'moved' });
    expect(readdirSync(at('mount'))).toEqual(['new']);
    expect(lstatSync(at('mount/new/link')).isSymbolicLink()).toBe(true);
  });

  // The sources have to exist, because `moveInside` reports a missing one before it checks the
  // paths.
  test.each([
    ['a link on the way to the source', 'mount/out/a', 'mount/new'],
    ['a source outside', 'host/a', 'mount/new'],
    ['a link on the way to the destination', 'mount/a', 'mount/out/new'],
    ['a destination outside', 'mount/a', 'host/new'],
    ['a taken destination', 'mount/a', 'mount/sub'],
    ['a dangling link as the destination', 'mount/a', 'mount/dangling'],
  ])('refuses %s', (_name, from, to) => {
    const { at, move } = start();
    symlinkSync(at('host'), at('mount/out'));
    symlinkSync(at('host/none'), at('mount/dangling'));
    // `link` is also the reason for places outside the anchor and for taken destinations, since
    // all of these return the same `LINK`.
    expect(move(from, to)).toEqual({ status: 'refused', reason: 'link' });
    expect(existsSync(at('mount/a'))).toBe(true);
  });

  test('reports a source that is missing or vanishes just before the move', () => {
    const { at, move } = start();
    expect(move('mount/none', 'mount/new')).toEqual({ status: 'missing' });
    // The callback runs after the source was examined, so the rename itself fails with ENOENT.
    // That counts as `missing` only because the source is gone; if it still existed, the answer
    // would be a refusal.
    expect(move('mount/a', 'mount/new', { beforeMove: () => rmSync(at('mount/a')) })).toEqual({
      status: 'missing',
    });
  });

  test('moves the examined entry even if its folder is replaced just before the move', () => {
    const { at, move } = start();
    // By now `mount/sub` is already open, so the rename takes `a` from the original folder.
    // Resolving the path again would lead to `host/sub`.
    const beforeMove = () => swap(at('mount/sub'), at('host/sub'));
    expect(move('mount/sub/a', 'mount/new', { beforeMove })).toEqual({ status: 'moved' });
    expect(readFileSync(at('mount/new'), 'utf8')).toBe('gehört dem Agenten');
  });

  test('keeps an entry that was put in place of the examined one in the trash', () => {
    const { at, move, trash } = start();
    // The name stays the same but the file behind it is a new one. The rename therefore succeeds,
    // and only the comparison at the destination notices the difference.
    const beforeMove = () => {
      renameSync(at('mount/a'), at('mount/b'));
      writeFileSync(at('mount/a'), 'untergeschoben');
    };
    const result = move('mount/a', 'mount/new', { beforeMove });
    // Throwing narrows the type, so that `kept` can be read below, and shows the unexpected
    // status.
    if (result.status !== 'swapped') throw new Error(result.status);
    expect(dirname(result.kept)).toBe(trash);
    expect(basename(result.kept)).toMatch(/^keep-[0-9a-f]{16}$/);
    expect(readFileSync(result.kept, 'utf8')).toBe('untergeschoben');
  });

  test('refuses a destination that was replaced before the move, and reports one replaced after it', () => {
    const { at, move } = start();
    // `mount/new` exists at both moments, because `moveInside` creates the destination's folders
    // before it calls `beforeMove`.
    const swapped = () => swap(at('mount/new'), at('host'));
    expect(move('mount/a', 'mount/new/x', { beforeMove: swapped })).toEqual({
      status: 'refused',
      reason: 'link',
    });
    // Removes only the link. `new.away` stays behind empty, as the refused move put nothing in it,
    // so the second swap can rename a folder over it.
    rmSync(at('mount/new'));
    expect(move('mount/a', 'mount/new/x', { afterMove: swapped })).toEqual({ status: 'lost' });
  });
});

describe('removing', () => {
  test('deletes a tree and the links in it, but not their targets', () => {
    const { at, mount, trash } = hostileFolder();
    symlinkSync(at('host'), at('mount/sub/link'));
    execFileSync('mkfifo', [at('mount/sub/fifo')]);
    // These two bytes are not valid UTF-8, so the name can only be given as a buffer. Being a
    // folder, it must be renamed into the trash before it is deleted, which fails if listing
    // alters its bytes.
    mkdirSync(Buffer.concat([Buffer.from(at('mount/sub/')), Buffer.from([0xff, 0xfe])]));
    expect(removeInside(at('mount/sub'), mount, trash)).toEqual({ status: 'removed' });
    expect(removeInside(at('mount/sub'), mount, trash)).toEqual({ status: 'missing' });
    expect(readdirSync(mount)).toEqual(['a']);
    // Four entries are far below `AT_ONCE.atLeast`, so the trash is already empty when
    // `removeInside` returns.
    expect(readdirSync(trash)).toEqual([]);
  });

  test('does not delete an entry that was put in place of the examined one', () => {
    const { at, mount, trash } = hostileFolder();
    const result = removeInside(at('mount/sub'), mount, trash, {
      beforeMove() {
        renameSync(at('mount/sub'), at('mount/away'));
        mkdirSync(at('mount/sub/other'), { recursive: true });
      },
    });
    if (result.status !== 'kept') throw new Error(result.status);
    // Neither folder loses its content: the replacement waits in the trash, and the examined one
    // stays where it was renamed to.
    expect(readdirSync(result.kept)).toEqual(['other']);
    expect(readdirSync(at('mount/away'))).toEqual(['a']);
  });

  test('deletes a large tree in slices, without blocking the event loop', async () => {
    const { at, mount, trash } = hostileFolder();
    // With the file `a` that makes 2,501 entries. The first pass stops at the latest when the
    // count reaches 2,001, so at least 501 are left for the timer.
    for (let i = 0; i < 2_500; i++) writeFileSync(at(`mount/sub/${i}`), '');
    expect(removeInside(at('mount/sub'), mount, trash)).toEqual({ status: 'removed' });
    expect(readdirSync(trash)).not.toEqual([]);
    // No slice can run before this line, because the test has not yet given control back to the
    // event loop.
    await vi.waitFor(() => expect(readdirSync(trash)).toEqual([]), { timeout: 20_000 });
  });

  test('follows no link that another process creates while the trash is emptied', () => {
    const { at, trash } = hostileFolder();
    mkdirSync(at('trash/entry/sub/a'), { recursive: true });
    mkdirSync(at('trash/entry/other'));
    let reads = 0;
    const beforeRead = (folder: string) => {
      // Simulates a shell that works in this folder at that moment.
      if (existsSync(join(folder, 'sub'))) swap(join(folder, 'sub'), at('host'));
      reads++;
    };
    expect(purge(trash, 'entry', { beforeRead })).toBe(true);
    // The four folders read are `entry`, `sub.away`, `other` and the `a` from `sub.away`. The new
    // link `sub` is unlinked and never read; following it would add reads.
    expect(reads).toBe(4);
    expect(readdirSync(trash)).toEqual([]);
  });

  test('stops after `budget` entries and leaves the rest in the trash', () => {
    const { at, trash } = hostileFolder();
    for (const entry of ['entry', 'again']) {
      for (let i = 0; i < 10; i++) mkdirSync(at('trash', entry, `${i}`), { recursive: true });
    }
    // The count reaches 10 at the tenth child, and 10 > 9 stops the work before that child is
    // touched. With a budget of 10 the same count passes, so `again` is deleted completely.
    expect(purge(trash, 'entry', {}, 9)).toBe(false);
    expect(purge(trash, 'again', {}, 10)).toBe(true);
    // Nine children of `entry` already lie beside it under random names, so the test looks for
    // `entry` instead of comparing the whole list.
    expect(readdirSync(trash)).toContain('entry');
  });
});

test('the refusal distinguishes another file system from a link', () => {
  const { at, mount } = hostileFolder();
  // `/dev/shm` is a file system in memory. A rename from the scratch folder to it fails with EXDEV
  // and leaves the source untouched. The folder lies outside the scratch tree and needs its own
  // cleanup.
  const trash = mkdtempSync('/dev/shm/norv-trash-');
  onTestFinished(() => rmSync(trash, { recursive: true }));
  expect(removeInside(at('mount/sub'), mount, trash)).toEqual({ status: 'refused', reason: 'device' });
  expect(existsSync(at('mount/sub/a'))).toBe(true);
});
