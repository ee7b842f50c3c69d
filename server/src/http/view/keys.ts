import { sourceOf } from '#base/page-script.ts';

/** A pressed key, as browsers describe it. */
export interface KeyPress {
  key: string;
  shiftKey: boolean;
  ctrlKey: boolean;
  altKey: boolean;
  metaKey: boolean;
}

/** Keys that are pressed together, as X11 keysyms. */
export type Chord = number[];

/** The keys to press on the computer for a shortcut, and whether they move the clipboard. */
export interface Shortcut {
  steps: Chord[];
  paste?: boolean;
  copy?: boolean;
  cut?: boolean;
}

/** The shortcut for a key. `skip` leaves the key to the person's own device, and null to the VNC client. */
export type Mapping = Shortcut | { skip: true } | null;

/** The modifier keys that the person holds down. */
export interface Held {
  shift: boolean;
  ctrl: boolean;
  alt: boolean;
}

export type NorvKeys = ReturnType<typeof norvKeys>;

/**
 * Translates the shortcuts of a person's device, in particular of a Mac, for an agent's Linux desktop. The function's
 * source text is inserted into the page of the live view, so it may use nothing outside itself.
 */
export function norvKeys() {
  const K = {
    ctrl: 0xffe3,
    shift: 0xffe1,
    home: 0xff50,
    end: 0xff57,
    left: 0xff51,
    up: 0xff52,
    right: 0xff53,
    down: 0xff54,
    back: 0xff08,
    del: 0xffff,
    enter: 0xff0d,
    tab: 0xff09,
    esc: 0xff1b,
  };
  const ALT = 0xffe9;
  const MODE_SWITCH = 0xff7e;
  const NAMED: Record<string, number | undefined> = {
    Enter: K.enter,
    Tab: K.tab,
    Escape: K.esc,
    Backspace: K.back,
    Delete: K.del,
    ArrowLeft: K.left,
    ArrowRight: K.right,
    ArrowUp: K.up,
    ArrowDown: K.down,
    Home: K.home,
    End: K.end,
  };
  /** The VNC client always handles these keys. Otherwise the computer could believe that one is still held down. */
  const MODIFIERS = ['Shift', 'Alt', 'AltGraph', 'Control', 'CapsLock'];
  /** The letters of the Mac's own shortcuts for quitting, hiding and minimising. */
  const OF_THE_MAC = ['q', 'h', 'm'];

  function isMac({ platform = '', userAgent = '' }: { platform?: string; userAgent?: string }): boolean {
    return /Mac|iPhone|iPad|iPod/.test(platform) || userAgent.includes('Mac OS X');
  }

  /**
   * The X11 keysym of a key. With Shift it must be that of the capital letter, because the VNC server releases Shift
   * when it gets that of a small letter.
   */
  function keysym({ key, shiftKey }: KeyPress): number | null {
    if (!key) return null;
    if ([...key].length !== 1) return NAMED[key] ?? null;
    const cased = shiftKey ? key.toUpperCase() : key.toLowerCase();
    // Some characters have no capital letter, or one that consists of several characters.
    const sign = [...cased].length === 1 ? cased : key;
    const code = sign.codePointAt(0) ?? 0;
    return code < 0x100 ? code : 0x1000000 + code;
  }

  function map(press: KeyPress, mac: boolean): Mapping {
    const { key, shiftKey, ctrlKey, altKey, metaKey } = press;
    const shift = shiftKey ? [K.shift] : [];
    const letter = (key ?? '').toLowerCase();
    const clipboard = {
      ...(letter === 'v' && { paste: true }),
      ...((letter === 'c' || letter === 'x') && { copy: true }),
      ...(letter === 'x' && { cut: true }),
    };
    const sym = keysym(press);
    if (MODIFIERS.includes(key)) return null;

    if (!mac) {
      if (!ctrlKey || altKey || metaKey || sym === null || !['v', 'c', 'x'].includes(letter)) return null;
      return { steps: [[K.ctrl, ...shift, sym]], ...clipboard };
    }
    if (key === 'Meta' || key === 'OS') return { skip: true };

    if (metaKey && !ctrlKey) {
      if (OF_THE_MAC.includes(letter)) return { skip: true };
      switch (key) {
        case 'ArrowLeft':
          return { steps: [[...shift, K.home]] };
        case 'ArrowRight':
          return { steps: [[...shift, K.end]] };
        case 'ArrowUp':
          return { steps: [[K.ctrl, ...shift, K.home]] };
        case 'ArrowDown':
          return { steps: [[K.ctrl, ...shift, K.end]] };
        case 'Backspace':
          return { steps: [[K.shift, K.home], [K.back]] };
        case 'Delete':
          return { steps: [[K.shift, K.end], [K.del]] };
      }
      return sym === null ? { skip: true } : { steps: [[K.ctrl, ...shift, sym]], ...clipboard };
    }

    if (altKey && !metaKey && !ctrlKey) {
      switch (key) {
        case 'ArrowLeft':
          return { steps: [[K.ctrl, ...shift, K.left]] };
        case 'ArrowRight':
          return { steps: [[K.ctrl, ...shift, K.right]] };
        case 'Backspace':
          return { steps: [[K.ctrl, K.back]] };
        case 'Delete':
          return { steps: [[K.ctrl, K.del]] };
      }
    }
    return null;
  }

  /** The shortcut without any translation. */
  function raw(press: KeyPress): Shortcut | null {
    const sym = keysym(press);
    if (sym === null) return null;
    const { ctrlKey, altKey, shiftKey } = press;
    return {
      steps: [[...(ctrlKey ? [K.ctrl] : []), ...(altKey ? [ALT] : []), ...(shiftKey ? [K.shift] : []), sym]],
    };
  }

  /** The key events for a shortcut. Modifier keys that are already held down on the computer are not pressed again. */
  function sequence(
    steps: Chord[],
    held: Held,
    mac: boolean,
    optionSym: number = MODE_SWITCH,
  ): [keysym: number, down: boolean][] {
    const down = new Set<number>();
    if (held.shift) down.add(K.shift);
    if (held.ctrl && !mac) down.add(K.ctrl);
    if (held.alt && !mac) down.add(ALT);
    const keys: [number, boolean][] = [];
    // On a Mac, a held Option key makes the computer type special characters. Release it during the shortcut.
    const option = mac && held.alt;
    if (option) keys.push([optionSym, false]);
    for (const step of steps) {
      const pressed = step.filter((sym) => !down.has(sym));
      for (const sym of pressed) keys.push([sym, true]);
      for (const sym of pressed.reverse()) keys.push([sym, false]);
    }
    if (option) keys.push([optionSym, true]);
    return keys;
  }

  function isTerminal(windowClass: string): boolean {
    return /terminal|^(xterm|uxterm|urxvt|kitty|alacritty)$/i.test(windowClass.trim());
  }

  /** The shortcut for an action in the active window. Null means that the original shortcut works there. */
  function chord(action: 'paste' | 'copy' | 'cut', windowClass: string, mac: boolean): Chord[] | null {
    const terminal = isTerminal(windowClass);
    if (action === 'paste') return [terminal ? [K.ctrl, K.shift, 0x56] : [K.ctrl, 0x76]];
    // In a terminal, Control+C interrupts the running program. Only people with a Mac expect it to copy.
    if (terminal) return mac ? [[K.ctrl, K.shift, 0x43]] : null;
    return [[K.ctrl, action === 'cut' ? 0x78 : 0x63]];
  }

  return { isMac, map, raw, sequence, isTerminal, chord, K };
}

/** Defines the global `norvKeys`. Served by the daemon, because a script from the container could act as the person. */
export const COMPUTER_KEYS_JS = `globalThis.norvKeys = ${sourceOf(norvKeys)}();\n`;
