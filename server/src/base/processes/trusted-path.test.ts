/*
 * Builds small program folders in the temporary folder and checks which commands `commandDir`
 * accepts. A test starts from a layout that passes, then changes one thing, such as a mode, an
 * owner or a link, and expects null. Because the user id and the platform are arguments, rules for
 * other users and for a Mac can be checked on one machine.
 */
import { chmodSync, chownSync, mkdirSync, mkdtempSync, rmSync, symlinkSync, writeFileSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { describe, expect, onTestFinished, test } from 'vitest';
import { met } from '../../../../test/programs.ts';
import { commandDir, trustedCommand, trustedPath } from './trusted-path.ts';

const uid = process.getuid?.() ?? 0;
const isRoot = met(uid === 0, 'programs of other users need root');

/** Creates `bin/run`, a link to the program in `cellar`, as package managers install it. */
function start() {
  // The temporary folder itself is writable for everybody, with the sticky bit set.
  const base = mkdtempSync(join(tmpdir(), 'norv-command-'));
  onTestFinished(() => rmSync(base, { recursive: true }));
  const at = (...names: string[]) => join(base, ...names);
  for (const folder of ['bin', 'cellar']) mkdirSync(at(folder), { mode: 0o755 });
  writeFileSync(at('cellar/run'), '', { mode: 0o755 });
  symlinkSync('../cellar/run', at('bin/run'));
  return { at, base, run: at('bin/run') };
}

test("a command's folder is the one in its configured path, with links resolved", () => {
  const { at, base, run } = start();
  // The answer is `bin`, not `cellar`: the link at the command itself is followed only to check
  // the file behind it.
  expect(commandDir(run, uid)).toBe(at('bin'));
  symlinkSync(base, at('current'));
  // `current` leads to `base`, then `bin`, `..` and `bin` are walked one by one, which ends at
  // `base/bin`.
  expect(commandDir(at('current/bin/../bin/run'), uid)).toBe(at('bin'));
  expect(trustedCommand(run, uid)).toBe(true);
  expect(commandDir(at('bin/none'), uid)).toBeNull();
});

describe('a command is refused if others can change it', () => {
  // The sticky bit excuses only folders above. The command's own folder must not be writable for
  // others at all, since they could add files to the search path.
  test.each([
    ['the folder', 'bin', 0o777],
    ['the folder, sticky or not', 'bin', 0o1777],
    ['the file behind the command', 'cellar/run', 0o757],
    ['the folder of that file', 'cellar', 0o757],
    ['a folder above', '.', 0o757],
  ])('%s', (_, name, mode) => {
    const { at, run } = start();
    chmodSync(at(name), mode);
    expect(commandDir(run, uid)).toBeNull();
  });

  test('through a link in its path, even to a trusted folder', () => {
    const { at } = start();
    mkdirSync(at('open'));
    symlinkSync(at('bin'), at('open/bin'));
    expect(commandDir(at('open/bin/run'), uid)).toBe(at('bin'));
    // The target `bin` is unchanged. What counts is the folder that holds the link, because
    // whoever can write there can point the link elsewhere.
    chmodSync(at('open'), 0o777);
    expect(commandDir(at('open/bin/run'), uid)).toBeNull();
  });

  test.runIf(isRoot)('through a group, unless the group has full rights anyway', () => {
    const { at, run } = start();
    // Mode 775 lets the group write, so the result depends on whether the group id counts as one
    // with full rights.
    const trusted = (gid: number, platform: NodeJS.Platform) => {
      chownSync(at('bin'), uid, gid);
      chmodSync(at('bin'), 0o775);
      return commandDir(run, uid, platform) !== null;
    };
    expect(trusted(0, 'linux')).toBe(true);
    expect(trusted(80, 'darwin')).toBe(true);
    expect(trusted(80, 'linux')).toBe(false);
  });

  test.runIf(isRoot)('through its owner', () => {
    const { at, run } = start();
    chownSync(at('bin'), 1234, 0);
    // The folder belongs to 1234, which is neither the user 5678 nor root.
    expect(trustedPath(at('bin'), 5678)).toBe(false);
    expect(commandDir(run, 5678)).toBeNull();
    // The other folders and the program still belong to root, which is accepted for any user.
    expect(commandDir(run, 1234)).toBe(at('bin'));
  });
});

test('at most forty links are followed', () => {
  const { at } = start();
  // `link1` leads to `cellar` and each later link to the one before, so `link40` takes exactly 40
  // steps and `link41` takes one too many.
  for (let i = 1; i <= 40; i++) symlinkSync(i === 1 ? 'cellar' : `link${i - 1}`, at(`link${i}`));
  expect(commandDir(at('link40/run'), uid)).toBe(at('cellar'));
  symlinkSync('link40', at('link41'));
  expect(commandDir(at('link41/run'), uid)).toBeNull();
});

// In a search path, `a:b` would be read as the two entries `a` and `b`.
test('a folder whose name contains the separator of the search path is refused', () => {
  const { at } = start();
  mkdirSync(at('a:b'));
  writeFileSync(at('a:b/run'), '', { mode: 0o755 });
  expect(commandDir(at('a:b/run'), uid)).toBeNull();
});
