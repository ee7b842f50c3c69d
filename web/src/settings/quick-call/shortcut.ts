const MAC_KEYS: Readonly<Record<string, string>> = {
  Command: '⌘',
  Cmd: '⌘',
  CommandOrControl: '⌘',
  Control: '⌃',
  Ctrl: '⌃',
  Alt: '⌥',
  Option: '⌥',
  Shift: '⇧',
  Space: 'Leertaste',
};

const OTHER_KEYS: Readonly<Record<string, string>> = {
  Command: 'Win',
  CommandOrControl: 'Strg',
  Control: 'Strg',
  Ctrl: 'Strg',
  Alt: 'Alt',
  Shift: 'Umschalt',
  Space: 'Leertaste',
  Super: 'Win',
};

/** A shortcut such as `Control+Alt+Space` as the keys are called on the platform, which is `darwin` on a Mac. */
export function shortcutLabel(accelerator: string, platform: string): string {
  const isMac = platform === 'darwin';
  const names = isMac ? MAC_KEYS : OTHER_KEYS;
  const keys = accelerator.split('+').map((key) => (Object.hasOwn(names, key) ? names[key] : key));
  return keys.join(isMac ? ' ' : '+');
}

export type PressedKey = Pick<KeyboardEvent, 'code' | 'metaKey' | 'ctrlKey' | 'altKey' | 'shiftKey'>;

/** The shortcut of a key press; null when it can't be one. */
export function shortcutFromKey(event: PressedKey, isMac: boolean): string | null {
  const key = /^(?:Key([A-Z])|Digit(\d)|(F(?:[1-9]|1\d|2[0-4])|Space))$/.exec(event.code);
  if (!key) return null;
  const [, letter, digit, name = ''] = key;
  const modifiers = [
    event.metaKey && (isMac ? 'Command' : 'Super'),
    event.ctrlKey && 'Control',
    event.altKey && 'Alt',
    event.shiftKey && 'Shift',
  ].filter((modifier) => modifier !== false);
  // Any other key alone would be missing in all programs.
  if (modifiers.length === 0 && !name.startsWith('F')) return null;
  return [...modifiers, letter ?? digit ?? name].join('+');
}
