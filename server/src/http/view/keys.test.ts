/*
 * Checks how key presses on the person's device become X11 key events, by running the same script
 * text that the page gets. The script runs once in a separate context, and the tests share the
 * resulting `keys`, which holds no state between calls. Short texts are turned into key presses,
 * and the expected chords are compared with what the script returns.
 */
import { runInNewContext } from 'node:vm';
import { expect, it } from 'vitest';
import { COMPUTER_KEYS_JS, type KeyPress, type Mapping, type NorvKeys } from './keys.ts';

/** The global object of the page, in which the script defines `norvKeys`. */
const page: { norvKeys?: NorvKeys } = {};
// The new context has no imports or module constants, so a `norvKeys` that used anything outside
// itself would fail here.
runInNewContext(COMPUTER_KEYS_JS, page);
const keys = page.norvKeys as NorvKeys;
const { K } = keys;

/** The key press for a text such as "Meta+Shift+z". */
function press(text: string): KeyPress {
  const parts = text.split('+');
  const key = parts.pop() || '';
  const held = (name: string) => parts.includes(name);
  // Named keys keep their spelling, because `map` matches them exactly: "Meta+Shift+z" gives `Z`,
  // but "Meta+Shift+ArrowDown" keeps `ArrowDown`.
  return {
    key: held('Shift') && key.length === 1 ? key.toUpperCase() : key,
    shiftKey: held('Shift'),
    ctrlKey: held('Control'),
    altKey: held('Alt'),
    metaKey: held('Meta'),
  };
}

// Null leaves the key to the VNC client. Characters from 0x100 up get an offset: ж is 0x436, so
// its keysym is 0x1000436.
it.each<[string, Mapping]>([
  ['Meta+q', { skip: true }],
  ['Meta+h', { skip: true }],
  ['Meta+m', { skip: true }],
  ['Meta+Meta', { skip: true }],
  ['Meta+F5', { skip: true }],
  ['Meta+Shift+Shift', null],
  ['Meta+Enter', { steps: [[K.ctrl, K.enter]] }],
  ['Meta+ArrowLeft', { steps: [[K.home]] }],
  ['Meta+Shift+ArrowDown', { steps: [[K.ctrl, K.shift, K.end]] }],
  ['Meta+Backspace', { steps: [[K.shift, K.home], [K.back]] }],
  ['Meta+Shift+z', { steps: [[K.ctrl, K.shift, 0x5a]] }],
  ['Meta+v', { steps: [[K.ctrl, 0x76]], paste: true }],
  ['Meta+x', { steps: [[K.ctrl, 0x78]], copy: true, cut: true }],
  ['Meta+ж', { steps: [[K.ctrl, 0x1000436]] }],
  ['Meta+Control+v', null],
  ['Alt+ArrowLeft', { steps: [[K.ctrl, K.left]] }],
  ['Alt+Delete', { steps: [[K.ctrl, K.del]] }],
  ['Alt+e', null],
  ['a', null],
])('on a Mac, %s', (pressed, mapping) => {
  expect(keys.map(press(pressed), true)).toEqual(mapping);
});

it.each<[string, Mapping]>([
  ['Control+v', { steps: [[K.ctrl, 0x76]], paste: true }],
  ['Control+Shift+v', { steps: [[K.ctrl, K.shift, 0x56]], paste: true }],
  ['Control+c', { steps: [[K.ctrl, 0x63]], copy: true }],
  ['Control+Alt+v', null],
  ['Control+s', null],
  ['Meta+v', null],
])('elsewhere, %s', (pressed, mapping) => {
  expect(keys.map(press(pressed), false)).toEqual(mapping);
});

it('does not press modifier keys that the person already holds down', () => {
  const none = { shift: false, ctrl: false, alt: false };
  // The held Shift is left out of both the presses and the releases, so it stays down afterwards.
  expect(keys.sequence([[K.ctrl, K.shift, 0x5a]], { ...none, shift: true }, true)).toEqual([
    [K.ctrl, true],
    [0x5a, true],
    [0x5a, false],
    [K.ctrl, false],
  ]);
  expect(keys.sequence([[K.ctrl, 0x76]], { ...none, ctrl: true }, false)).toEqual([
    [0x76, true],
    [0x76, false],
  ]);
  // Option is released first and pressed again last, so the computer's state matches the held key
  // again.
  expect(keys.sequence([[K.ctrl, K.left]], { ...none, alt: true }, true)).toEqual([
    [0xff7e, false],
    [K.ctrl, true],
    [K.left, true],
    [K.left, false],
    [K.ctrl, false],
    [0xff7e, true],
  ]);
});

it('uses the paste and copy shortcuts of the active window', () => {
  expect(keys.chord('paste', 'Xfce4-terminal', false)).toEqual([[K.ctrl, K.shift, 0x56]]);
  // The class is trimmed and compared without regard to case, so this still counts as a terminal.
  expect(keys.chord('copy', ' XTerm\n', true)).toEqual([[K.ctrl, K.shift, 0x43]]);
  expect(keys.chord('copy', 'XTerm', false)).toBeNull();
  expect(keys.chord('cut', 'Chromium', true)).toEqual([[K.ctrl, 0x78]]);
});

it('sends a shortcut without translation if there is none', () => {
  expect(keys.raw(press('Control+Alt+Shift+t'))).toEqual({ steps: [[K.ctrl, 0xffe9, K.shift, 0x54]] });
  expect(keys.raw(press('F5'))).toBeNull();
});
