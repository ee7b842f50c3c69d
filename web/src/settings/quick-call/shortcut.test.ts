/*
 * Checks both directions of the shortcut code: the label shown for a stored shortcut on each
 * platform, and the shortcut made from a key press.
 */
import { expect, test } from 'vitest';
import { type PressedKey, shortcutFromKey, shortcutLabel } from './shortcut.ts';

// The last row shows that a part without a name of its own for the platform stays as it is.
test.each([
  ['Alt+Space', 'darwin', '⌥ Leertaste'],
  ['Control+Alt+Space', 'darwin', '⌃ ⌥ Leertaste'],
  ['Control+Alt+Space', 'win32', 'Strg+Alt+Leertaste'],
  ['Super+Shift+K', 'linux', 'Win+Umschalt+K'],
  ['Option+F9', 'win32', 'Option+F9'],
])('%s on %s is called %s', (accelerator, platform, label) => {
  expect(shortcutLabel(accelerator, platform)).toBe(label);
});

// F9 may stand alone, but a letter or Space needs a modifier. A modifier by itself and an arrow
// key give null.
test.each<[Partial<PressedKey>, boolean, string | null]>([
  [{ code: 'Space', ctrlKey: true, altKey: true }, false, 'Control+Alt+Space'],
  [{ code: 'KeyK', metaKey: true, shiftKey: true }, true, 'Command+Shift+K'],
  [{ code: 'Digit1', metaKey: true }, false, 'Super+1'],
  [{ code: 'F9' }, false, 'F9'],
  [{ code: 'KeyK' }, false, null],
  [{ code: 'Space' }, true, null],
  [{ code: 'ControlLeft', ctrlKey: true }, false, null],
  [{ code: 'ArrowUp', ctrlKey: true }, false, null],
])('the key press %o gives the right shortcut', (pressed, isMac, shortcut) => {
  // Each row names only what is pressed; the rest counts as released.
  const released = { code: '', metaKey: false, ctrlKey: false, altKey: false, shiftKey: false };
  expect(shortcutFromKey({ ...released, ...pressed }, isMac)).toBe(shortcut);
});
