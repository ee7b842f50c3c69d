/*
 * Checks the pure cleaning functions with literal values, and reading and writing with a real file
 * in a temporary folder.
 */
import { mkdtempSync, rmSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { expect, onTestFinished, test } from 'vitest';
import { clampSeconds, cleanWakeword, readSettings, writeSettings } from './settings.ts';

// Text that isn't a number and `undefined` both become `NaN`, so they give the fallback 8, while
// 100 is cut to 60.
test.each([
  [2, 3],
  [2.6, 3],
  [100, 60],
  ['12', 12],
  ['bald', 8],
  [undefined, 8],
])('a follow-up time of %s becomes %s', (given, expected) => {
  expect(clampSeconds(given, 8)).toBe(expected);
});

test('one invalid template makes the whole list invalid', () => {
  const frame = Array(24).fill(0.5);
  const template = Array(20).fill(frame);
  expect(cleanWakeword({ templates: [template, template], confirm: false })).toEqual({
    templates: [template, template],
    confirm: false,
  });
  // In order: four templates where three are allowed, 19 frames where 20 are needed, a last frame
  // with 23 values instead of 24, and a `NaN` among 24 values.
  const bad = [
    Array(4).fill(template),
    [template, template.slice(1)],
    [[...template, frame.slice(1)]],
    [[...template, [...frame.slice(1), Number.NaN]]],
  ];
  for (const templates of bad) expect(cleanWakeword({ enabled: true, templates })).toEqual({ enabled: true });
});

test('settings are read as they were written, and a missing file gives the defaults', () => {
  const folder = mkdtempSync(join(tmpdir(), 'norv-quick-call-'));
  onTestFinished(() => rmSync(folder, { recursive: true }));
  const file = join(folder, 'quick-call.json');
  const settings = readSettings(file, 'darwin');
  expect(settings).toMatchObject({ shortcut: 'Alt+Space', agent: 'last', followUpSeconds: 8 });
  // An empty shortcut is still a string, so reading must keep it and not put the default back.
  settings.shortcut = '';
  settings.lastAgentIds.p_1 = 'ada';
  settings.wakeword.confirm = false;
  writeSettings(file, settings);
  expect(readSettings(file, 'darwin')).toEqual(settings);
});
