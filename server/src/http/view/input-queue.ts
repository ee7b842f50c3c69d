import type { ClipboardContent, Pasted, PasteKind } from '#services/computers/control/types.ts';
import type { Chord, KeyPress, NorvKeys, Shortcut } from './keys.ts';

/** Content from the person's own device: a text, a picture or files. Empty if all of them are missing. */
export interface DeviceContent {
  text?: string;
  image?: NamedBlob;
  files?: readonly NamedBlob[];
  /** The files were dropped onto the screen. They are only stored, and no key is pressed. */
  dropped?: boolean;
}

export type NamedBlob = Blob & { readonly name?: string };

/** The services that the page provides to the queue. */
export interface ViewHost {
  keys: NorvKeys;
  mac: boolean;
  /** Whether the person controls the computer and the view is connected. */
  live(): boolean;
  focused(): boolean;
  press(steps: Chord[]): void;
  /**
   * Sends a request to the daemon's endpoints for this view. Rejects with the daemon's message and status, or without
   * them if the daemon can't be reached.
   */
  ask<T>(path: string, body?: string | Blob): Promise<T>;
  /** Reads the device's clipboard. A browser may refuse this. */
  readDevice(): Promise<DeviceContent>;
  toDevice(content: ClipboardContent): void;
  note(text: string, error?: boolean): void;
}

/** The one that handles a pressed key: the VNC client as usual, only the browser, or nobody. */
export type KeyHandler = 'client' | 'browser' | 'nobody';

/**
 * Copies and pastes between the person's device and the computer. Input that follows a copy or paste waits until that
 * has ended. The function's source text is inserted into the page of the live view, so it may use only its parameters.
 */
export function inputQueue(host: ViewHost) {
  const PASTE_MAX = 52_428_800;
  const LARGE = 1_048_576;
  const PASTE_WAIT_MS = 8000;
  /** How long the browser may take to deliver the content after a paste shortcut. */
  const PASTE_EVENT_MS = 200;
  /** How long after a paste changes of the computer's clipboard are ignored, because the paste itself causes one. */
  const ECHO_MS = 1500;
  /** The pause after a paste, so that the next key arrives behind the pasted content. */
  const AFTER_PASTE_MS = 30;
  /** A terminal fetches the clipboard in the background, so an Enter could overtake the pasted command. */
  const AFTER_TERMINAL_PASTE_MS = 300;
  const COPY_MS = 3000;
  const COPY_WAIT_MS = 3500;
  /** The time that a program gets to fill the clipboard after a copy. */
  const AFTER_COPY_MS = 250;
  const QUEUE_MAX = 100;
  /** The value of `lastStamp` after a copy by key. No checksum equals it, so `watch` fetches the clipboard again. */
  const AFTER_COPY = 'after-copy';

  const MODIFIERS = ['Shift', 'Control', 'Alt', 'AltGraph', 'Meta', 'CapsLock'];
  const SPACE: Chord = [0x20];

  const { keys, mac } = host;
  const pasteShortcut = ownShortcut('v');
  const copyShortcut = ownShortcut('c');

  /** The number of the latest paste or copy. Late answers of an earlier one are ignored. */
  let runs = 0;
  /** The number of the running paste or copy; 0 if there is none. */
  let pasting = 0;
  let copyRun = 0;
  let queued: { copies: boolean; act(): void }[] = [];
  /** The paste shortcut for which the browser has not delivered the content yet. */
  let pasteWaiting: Shortcut | null = null;
  let copyUntil = 0;
  let echoUntil = 0;
  let lastStamp: string | null = null;
  /** The content that the last copy by key brought to the device, as JSON. */
  let copied = '';
  /** Only one `watch` runs at a time, or its requests would pile up on a slow computer. */
  let isWatching = false;

  // Keys.

  function keyDown(press: KeyPress): KeyHandler {
    if (busy() && !MODIFIERS.includes(press.key)) {
      later(() => actOnKey(press), copiesBy(press));
      return 'nobody';
    }
    const mapping = keys.map(press, mac);
    if (!mapping) return 'client';
    if ('skip' in mapping) return 'browser';
    if (mapping.paste) {
      awaitPaste(mapping);
      return 'browser';
    }
    act(mapping);
    return 'nobody';
  }

  /** Handles a shortcut that the desktop app caught before its own menu. `clipboard` is the text on the device. */
  function keyMessage(press: KeyPress, clipboard?: string): void {
    if (clipboard === undefined) {
      whenFree(() => actOnKey(press), copiesBy(press));
      return;
    }
    const mapping = keys.map(press, mac) ?? keys.raw(press);
    if (!mapping || 'skip' in mapping) return;
    const content = copiesAhead() ? {} : { text: clipboard };
    whenFree(() => act(mapping, content), mapping.copy);
  }

  /** Handles a key of the phone's on-screen keyboard. */
  function phoneKey(key: string, ctrl: boolean): void {
    const press = { key, ctrlKey: ctrl, shiftKey: false, altKey: false, metaKey: false };
    const steps = keys.raw(press)?.steps;
    if (steps) whenFree(() => host.press(steps));
  }

  function actOnKey(press: KeyPress): void {
    // With Option on a Mac, or with AltGr elsewhere, `key` is already the resulting character.
    const sign =
      [...press.key].length === 1 && (mac ? press.altKey && !press.metaKey : press.ctrlKey && press.altKey);
    const typed = sign ? { ...press, altKey: false, ctrlKey: false } : press;
    const mapping = keys.map(typed, mac) ?? keys.raw(typed);
    if (mapping && !('skip' in mapping)) act(mapping);
  }

  function act(mapping: Shortcut, content: DeviceContent = {}): void {
    const items = itemsOf(content);
    if (mapping.paste && items.length > 0) void paste(items, content.dropped === true);
    else if (content.dropped) return;
    else if (mapping.copy) void copy(mapping);
    // This includes a paste without content from the device: the computer then pastes its own clipboard.
    else host.press(mapping.steps);
  }

  function ownShortcut(key: string): Shortcut {
    const press = { key, ctrlKey: !mac, metaKey: mac, shiftKey: false, altKey: false };
    const mapping = keys.map(press, mac);
    return mapping && 'steps' in mapping ? mapping : { steps: [] };
  }

  // The order of pastes, copies and keys.

  function busy(): boolean {
    return pasting !== 0 || pasteWaiting !== null;
  }

  function later(act: () => void, copies = false): void {
    if (queued.length < QUEUE_MAX) queued.push({ copies, act });
  }

  function whenFree(act: () => void, copies = false): void {
    if (busy()) later(act, copies);
    else act();
  }

  /** Whether a copy is still pending. A paste behind it must paste the copied content, not the device's older one. */
  function copiesAhead(): boolean {
    return (pasting !== 0 && pasting === copyRun) || queued.some(({ copies }) => copies);
  }

  function copiesBy(press: KeyPress): boolean {
    const mapping = keys.map(press, mac);
    return mapping !== null && 'copy' in mapping && mapping.copy === true;
  }

  /** Starts a paste or copy. If it has not ended after `ms`, it is abandoned and the queue continues. */
  function begin(ms: number, reason?: string): number {
    runs += 1;
    const run = runs;
    pasting = run;
    setTimeout(() => {
      if (pasting !== run) return;
      if (reason) host.note(reason, true);
      processQueue();
    }, ms);
    return run;
  }

  /** Ends the running paste or copy and processes the queued input. */
  function processQueue(): void {
    pasting = 0;
    const entries = queued;
    queued = [];
    // Drop the input after a hand-back, because the agent controls the computer again.
    if (!host.live()) return;
    for (const [index, entry] of entries.entries()) {
      entry.act();
      if (pasting !== 0) {
        queued = [...entries.slice(index + 1), ...queued];
        return;
      }
    }
  }

  // From the device to the computer.

  /** Waits for the browser's paste event, which needs no permission. Reads the clipboard itself if there is none. */
  function awaitPaste(mapping: Shortcut): void {
    pasteWaiting = mapping;
    setTimeout(() => {
      if (pasteWaiting !== mapping) return;
      pasteWaiting = null;
      if (host.live()) void pasteFromDevice(mapping);
      else processQueue();
    }, PASTE_EVENT_MS);
  }

  async function pasteFromDevice(mapping: Shortcut): Promise<void> {
    const run = begin(PASTE_WAIT_MS);
    try {
      const content = await host.readDevice();
      if (pasting === run) handOver(mapping, content);
    } catch {
      const windowClass = await classInFront();
      if (pasting !== run) return;
      const chord = windowClass === null ? null : keys.chord('paste', windowClass, mac);
      if (host.live()) host.press(chord ?? mapping.steps);
      host.note(
        'Dein Browser gibt die Zwischenablage hier nicht frei — eingefügt wurde, was drüben kopiert war. Die Norvd-App und Chrome können beides.',
        true,
      );
      processQueue();
    }
  }

  /** Handles the browser's paste event, which follows a shortcut or the browser's menu. */
  function pasted(content: DeviceContent): void {
    const mapping = pasteWaiting ?? pasteShortcut;
    pasteWaiting = null;
    if (pasting === 0) handOver(mapping, content);
    else {
      const now = copiesAhead() ? {} : content;
      later(() => act(mapping, now));
    }
  }

  /** Starts the paste. Later input waits until it has ended, or goes on at once if nothing was pasted. */
  function handOver(mapping: Shortcut, content: DeviceContent): void {
    const before = runs;
    if (host.live()) act(mapping, content);
    if (runs === before) processQueue();
  }

  function dropped(files: readonly NamedBlob[]): void {
    whenFree(() => act(pasteShortcut, { files, dropped: true }));
  }

  function phoneText(text: string): void {
    if (text) whenFree(() => act(pasteShortcut, { text }));
  }

  interface Item {
    kind: PasteKind;
    name: string;
    body: string | Blob;
    size: number;
  }

  function itemsOf({ text, image, files = [] }: DeviceContent): Item[] {
    if (image) {
      return [{ kind: 'image', name: image.name || 'Bild.png', body: image, size: image.size }];
    }
    if (text) return [{ kind: 'text', name: '', body: text, size: text.length }];
    return files.map((file) => ({ kind: 'file', name: file.name ?? '', body: file, size: file.size }));
  }

  async function paste(items: Item[], drop: boolean): Promise<void> {
    copyUntil = 0;
    const total = items.reduce((sum, { size }) => sum + size, 0);
    const run = begin(PASTE_WAIT_MS + total / 100, 'Einfügen ging nicht: keine Antwort vom Computer');
    if (total > PASTE_MAX) {
      host.note('Einfügen ging nicht: zu groß (höchstens 50 MB)', true);
      processQueue();
      return;
    }
    if (total > LARGE) {
      const [{ name } = { name: '' }] = items;
      const what = items.length > 1 ? `${items.length} Dateien` : name ? `„${name}“` : 'Inhalt';
      host.note(`Lädt ${what} hoch …`);
    }

    const stored: string[] = [];
    let pathPasted = false;
    let inTerminal = false;
    const noEcho = () => {
      echoUntil = Date.now() + ECHO_MS;
      void knowClipboard();
    };
    try {
      for (const { kind, name, body } of items) {
        const named = name && `&name=${encodeURIComponent(name)}`;
        const { windowClass, path } = await host.ask<Pasted>(`paste?kind=${kind}${named}`, body);
        if (pasting !== run) return;
        if (!host.live()) {
          processQueue();
          return;
        }
        inTerminal = keys.isTerminal(windowClass);
        if (path) stored.push(path.slice(path.lastIndexOf('/') + 1));
        // Paste each path separately, because the next file replaces it in the clipboard.
        if (!drop && (!path || inTerminal)) {
          if (pathPasted) host.press([SPACE]);
          host.press(keys.chord('paste', windowClass, mac) ?? []);
          pathPasted = path !== null;
        }
      }
    } catch (error) {
      if (pasting !== run) return;
      noEcho();
      host.note(`Einfügen ging nicht: ${reasonOf(error)}`, true);
      processQueue();
      return;
    }

    noEcho();
    if (stored.length > 1) host.note(`${stored.length} Dateien liegen in Downloads › Eingefügt`);
    else if (stored[0]) {
      host.note(`„${stored[0]}“ liegt in Downloads › Eingefügt${pathPasted ? ' — Pfad eingefügt' : ''}`);
    } else if (items[0]?.kind === 'image') host.note('Bild eingefügt');
    setTimeout(
      () => pasting === run && processQueue(),
      inTerminal ? AFTER_TERMINAL_PASTE_MS : AFTER_PASTE_MS,
    );
  }

  // From the computer to the device.

  function phoneCopy(): void {
    whenFree(() => act(copyShortcut), true);
  }

  async function copy(mapping: Shortcut): Promise<void> {
    copyUntil = Date.now() + COPY_MS;
    const run = begin(COPY_WAIT_MS);
    copyRun = run;
    try {
      const windowClass = await classInFront();
      if (pasting !== run || !host.live()) return;
      const chord = windowClass === null ? null : keys.chord(mapping.cut ? 'cut' : 'copy', windowClass, mac);
      host.press(chord ?? mapping.steps);
      // In a terminal, Control+C interrupts the running program and copies nothing, so the clipboard has old content.
      const interrupts = windowClass !== null && !chord && !mapping.steps.flat().includes(keys.K.shift);
      if (interrupts) return;
      // A busy computer fills its clipboard only after the fetch below, or answers after this copy was given up.
      lastStamp = AFTER_COPY;
      copied = '';
      await new Promise((resolve) => setTimeout(resolve, AFTER_COPY_MS));
      const content = await host.ask<ClipboardContent>('clipboard-content');
      if (pasting !== run) return;
      copied = JSON.stringify(content);
      host.toDevice(content);
    } catch (error) {
      if (pasting === run) host.note(`Kopieren ging nicht: ${reasonOf(error)}`, true);
    } finally {
      if (pasting === run) {
        copyUntil = 0;
        processQueue();
      }
    }
  }

  async function classInFront(): Promise<string | null> {
    try {
      return (await host.ask<{ windowClass: string }>('window')).windowClass;
    } catch {
      return null;
    }
  }

  /** Remembers the state of the computer's clipboard, so that `watch` reports only later copies. */
  async function knowClipboard(): Promise<void> {
    lastStamp = null;
    const before = runs;
    try {
      const { stamp } = await host.ask<{ stamp: string }>('clipboard-stamp');
      if (runs === before) lastStamp = stamp;
    } catch {
      // Without a known state, the next `watch` only records it.
    }
  }

  /** Finds content that was copied with a menu, which the VNC server does not report. Call this regularly. */
  async function watch(): Promise<void> {
    const resting = () => pasting === 0 && Date.now() >= Math.max(copyUntil, echoUntil);
    if (isWatching || !host.live() || !host.focused() || !resting()) return;
    isWatching = true;
    const before = runs;
    try {
      const { stamp } = await host.ask<{ stamp: string }>('clipboard-stamp');
      if (runs !== before || !resting()) return;
      const previous = lastStamp;
      lastStamp = stamp;
      if (previous === null || previous === stamp) return;
      const content = await host.ask<ClipboardContent>('clipboard-content').catch((error) => {
        if (lastStamp === stamp) lastStamp = previous;
        throw error;
      });
      if (previous !== AFTER_COPY || JSON.stringify(content) !== copied) host.toDevice(content);
    } catch {
      // The next call tries again.
    } finally {
      isWatching = false;
    }
  }

  function reasonOf(error: unknown): string {
    const { status = 0, message = '' }: { status?: number; message?: string } =
      error instanceof Error ? error : {};
    switch (status) {
      case 404:
        return 'bitte die Ansicht neu laden';
      case 413:
        return 'zu groß (höchstens 50 MB)';
      case 423:
        return 'der Computer wird gerade zurückgegeben';
      default:
        return message || 'der Computer ist nicht erreichbar';
    }
  }

  return { keyDown, keyMessage, pasted, dropped, watch, phoneKey, phoneText, phoneCopy };
}
