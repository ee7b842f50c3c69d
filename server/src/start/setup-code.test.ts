/*
 * Runs loadSetup on a real folder for each combination of environment code, installer's file and
 * answer of setSetup. It compares the code and time that are passed on, and whether the file
 * survives.
 */
import { existsSync, mkdtempSync, rmSync, writeFileSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { expect, onTestFinished, test, vi } from 'vitest';
import { HttpError } from '#base/http-error.ts';
import { loadSetup } from './setup-code.ts';

const NOW = Date.parse('2026-09-23T10:00:00Z');
/**
 * Two hours before NOW, so that the expected time shows whether it came from the file or from the
 * clock.
 */
const INSTALLED = { code: 'INSTALLED-CODE', since: '2026-09-23T08:00:00Z' };

/**
 * The three possible answers of setSetup: true keeps the file, false deletes it, and an error is
 * caught and keeps it as well.
 */
const accepts = () => true;
const isPaired = () => false;
const refuses = () => {
  throw new HttpError(400, 'zu kurz');
};

test.each([
  ['an installed code', 'stays', null, INSTALLED, accepts, ['INSTALLED-CODE', Date.parse(INSTALLED.since)]],
  ['a code in the environment', 'stays', 'GIVEN-CODE-12', INSTALLED, accepts, ['GIVEN-CODE-12', NOW]],
  ['an undated code', 'stays', null, { ...INSTALLED, since: 'gestern' }, accepts, ['INSTALLED-CODE', NOW]],
  ['a code that is no text', 'stays', null, { code: 123456789012 }, accepts, null],
  ['an unreadable file', 'stays', null, '{"code":', accepts, null],
  ['a code after the pairing', 'goes', 'GIVEN-CODE-12', INSTALLED, isPaired, ['GIVEN-CODE-12', NOW]],
  ['a refused code', 'stays', 'kurz', INSTALLED, refuses, ['kurz', NOW]],
])('with %s, the file %s', (_name, fate, given, file, setSetup, expected) => {
  // Freezes the clock, because a code without a usable date gets the current time, which must
  // equal NOW exactly.
  vi.useFakeTimers({ now: NOW });
  const dataDir = mkdtempSync(join(tmpdir(), 'norv-setup-'));
  onTestFinished(() => {
    vi.useRealTimers();
    rmSync(dataDir, { recursive: true });
  });
  const path = join(dataDir, 'setup-code.json');
  // Text is written as it is, so that a row can supply broken JSON.
  writeFileSync(path, typeof file === 'string' ? file : JSON.stringify(file));

  const asked = vi.fn(setSetup);
  loadSetup({ setSetup: asked }, dataDir, given);
  // A row that expects null demands that setSetup isn't called at all.
  expect(asked.mock.calls).toEqual(expected ? [expected] : []);
  expect(existsSync(path)).toBe(fate === 'stays');
});
