/*
 * Checks `isEnter` against partial key events and `keyNames` against a stubbed `navigator`, so
 * neither needs a browser.
 */
import type { KeyboardEvent } from 'react';
import { afterEach, expect, test, vi } from 'vitest';
import { isEnter, keyNames } from './keys.ts';

afterEach(() => vi.unstubAllGlobals());

test.each([
  ['Enter', { isComposing: false, keyCode: 13 }, true],
  ['a', { isComposing: false, keyCode: 65 }, false],
  ['Enter during an input-method composition', { isComposing: true, keyCode: 229 }, false],
  ['Enter that ends a composition, reported after its end', { isComposing: false, keyCode: 229 }, false],
])('%s', (name, nativeEvent, expected) => {
  // The row's name doubles as the key only for "a"; the other names are descriptions of an Enter
  // press.
  const key = name === 'a' ? 'a' : 'Enter';
  expect(isEnter({ key, nativeEvent } as KeyboardEvent)).toBe(expected);
});

test.each([
  ['MacIntel', ['⌘K', '⌘⇧A', '⇧↵', 'Tab']],
  ['Linux x86_64', ['Strg+K', 'Strg+Umschalt+A', 'Umschalt+↵', 'Tab']],
  ['Win32', ['Strg+K', 'Strg+Umschalt+A', 'Umschalt+↵', 'Tab']],
])('shortcuts have the key names of %s', (platform, names) => {
  // `isMacPlatform` reads `navigator` on each call, so stubbing it after the import still works.
  vi.stubGlobal('navigator', { platform });
  expect(['⌘K', '⌘⇧A', '⇧↵', 'Tab'].map(keyNames)).toEqual(names);
});
