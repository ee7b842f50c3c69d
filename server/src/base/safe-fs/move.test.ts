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
import { byHandle, byWorkingFolder } from './handles.ts';
import { moveInside, purge, removeInside } from './move.ts';

/** Puts a link to another folder in the place of a folder. */
function swap(folder: string, target: string): void {
  renameSync(folder, `${folder}.away`);
  symlinkSync(target, folder);
}

describe.each([
  ['by handle', byHandle],
  ['by working folder', byWorkingFolder],
])('moving %s', (_, way) => {
  function start() {
    const world = hostileFolder();
    const { at, mount, trash } = world;
    const cwd = process.cwd();
    onTestFinished(() => expect(process.cwd()).toBe(cwd));
    return {
      ...world,
      move: (from: string, to: string, callbacks = {}) =>
        moveInside(at(from), at(to), mount, mount, trash, callbacks, way),
    };
  }

  test('brings files, folders and links themselves to a new place', () => {
    const { at, move } = start();
    symlinkSync(at('host'), at('mount/link'));
    expect(move('mount/a', 'mount/new/deep/a')).toEqual({ status: 'moved' });
    expect(move('mount/sub', 'mount/new/sub')).toEqual({ status: 'moved' });
    expect(move('mount/link', 'mount/new/link')).toEqual({ status: 'moved' });
    expect(readdirSync(at('mount'))).toEqual(['new']);
    expect(lstatSync(at('mount/new/link')).isSymbolicLink()).toBe(true);
  });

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
    expect(move(from, to)).toEqual({ status: 'refused', reason: 'link' });
    expect(existsSync(at('mount/a'))).toBe(true);
  });

  test('tells a source that is missing, or goes right before', () => {
    const { at, move } = start();
    expect(move('mount/none', 'mount/new')).toEqual({ status: 'missing' });
    expect(move('mount/a', 'mount/new', { beforeMove: () => rmSync(at('mount/a')) })).toEqual({
      status: 'missing',
    });
  });

  test('takes the entry it saw although its folder is swapped right before', () => {
    const { at, move } = start();
    const beforeMove = () => swap(at('mount/sub'), at('host/sub'));
    expect(move('mount/sub/a', 'mount/new', { beforeMove })).toEqual({ status: 'moved' });
    expect(readFileSync(at('mount/new'), 'utf8')).toBe('gehört dem Agenten');
  });

  test('keeps what was put in place of the entry', () => {
    const { at, move, trash } = start();
    const beforeMove = () => {
      renameSync(at('mount/a'), at('mount/b'));
      writeFileSync(at('mount/a'), 'untergeschoben');
    };
    const result = move('mount/a', 'mount/new', { beforeMove });
    if (result.status !== 'swapped') throw new Error(result.status);
    expect(dirname(result.kept)).toBe(trash);
    expect(basename(result.kept)).toMatch(/^keep-[0-9a-f]{16}$/);
    expect(readFileSync(result.kept, 'utf8')).toBe('untergeschoben');
  });

  test('refuses a destination swapped before and reports one swapped after', () => {
    const { at, move } = start();
    const swapped = () => swap(at('mount/new'), at('host'));
    expect(move('mount/a', 'mount/new/x', { beforeMove: swapped })).toEqual({
      status: 'refused',
      reason: 'link',
    });
    rmSync(at('mount/new'));
    expect(move('mount/a', 'mount/new/x', { afterMove: swapped })).toEqual({ status: 'lost' });
  });
});

describe('removing', () => {
  test('deletes a tree and the links in it, not what they lead to', () => {
    const { at, mount, trash } = hostileFolder();
    symlinkSync(at('host'), at('mount/sub/link'));
    execFileSync('mkfifo', [at('mount/sub/fifo')]);
    mkdirSync(Buffer.concat([Buffer.from(at('mount/sub/')), Buffer.from([0xff, 0xfe])]));
    expect(removeInside(at('mount/sub'), mount, trash)).toEqual({ status: 'removed' });
    expect(removeInside(at('mount/sub'), mount, trash)).toEqual({ status: 'missing' });
    expect(readdirSync(mount)).toEqual(['a']);
    expect(readdirSync(trash)).toEqual([]);
  });

  test('deletes nothing that arrives in place of the entry', () => {
    const { at, mount, trash } = hostileFolder();
    const result = removeInside(at('mount/sub'), mount, trash, {
      beforeMove() {
        renameSync(at('mount/sub'), at('mount/away'));
        mkdirSync(at('mount/sub/other'), { recursive: true });
      },
    });
    if (result.status !== 'kept') throw new Error(result.status);
    expect(readdirSync(result.kept)).toEqual(['other']);
    expect(readdirSync(at('mount/away'))).toEqual(['a']);
  });

  test('lets a large tree go in slices, between other work', async () => {
    const { at, mount, trash } = hostileFolder();
    for (let i = 0; i < 2_500; i++) writeFileSync(at(`mount/sub/${i}`), '');
    expect(removeInside(at('mount/sub'), mount, trash)).toEqual({ status: 'removed' });
    expect(readdirSync(trash)).not.toEqual([]);
    await vi.waitFor(() => expect(readdirSync(trash)).toEqual([]), { timeout: 20_000 });
  });

  test('follows no link that a process inside plants while the trash is emptied', () => {
    const { at, trash } = hostileFolder();
    mkdirSync(at('trash/entry/sub/a'), { recursive: true });
    mkdirSync(at('trash/entry/other'));
    let reads = 0;
    const beforeRead = (folder: string) => {
      // What a shell in this folder could do at that moment.
      if (existsSync(join(folder, 'sub'))) swap(join(folder, 'sub'), at('host'));
      reads++;
    };
    expect(purge(trash, 'entry', { beforeRead })).toBe(true);
    expect(reads).toBe(4);
    expect(readdirSync(trash)).toEqual([]);
  });

  test('stops at its budget and leaves the rest in the trash', () => {
    const { at, trash } = hostileFolder();
    for (const entry of ['entry', 'again']) {
      for (let i = 0; i < 10; i++) mkdirSync(at('trash', entry, `${i}`), { recursive: true });
    }
    expect(purge(trash, 'entry', {}, 9)).toBe(false);
    expect(purge(trash, 'again', {}, 10)).toBe(true);
    expect(readdirSync(trash)).toContain('entry');
  });
});

test('another file system is told apart from a link', () => {
  const { at, mount } = hostileFolder();
  const trash = mkdtempSync('/dev/shm/norv-trash-');
  onTestFinished(() => rmSync(trash, { recursive: true }));
  expect(removeInside(at('mount/sub'), mount, trash)).toEqual({ status: 'refused', reason: 'device' });
  expect(existsSync(at('mount/sub/a'))).toBe(true);
});
