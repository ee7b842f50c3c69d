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

/** Formats a shortcut such as `Control+Alt+Space` with the key names of the platform, which is `darwin` on a Mac. */
export function shortcutLabel(accelerator: string, platform: string): string {
  const isMac = platform === 'darwin';
  const names = isMac ? MAC_KEYS : OTHER_KEYS;
  const keys = accelerator.split('+').map((key) => (Object.hasOwn(names, key) ? names[key] : key));
  return keys.join(isMac ? ' ' : '+');
}

export type PressedKey = Pick<KeyboardEvent, 'code' | 'metaKey' | 'ctrlKey' | 'altKey' | 'shiftKey'>;

/** The shortcut for a key press, or null if the keys can't be used as one. */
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
  // Only function keys may be used alone. Any other key would no longer work in other programs.
  if (modifiers.length === 0 && !name.startsWith('F')) return null;
  return [...modifiers, letter ?? digit ?? name].join('+');
}
