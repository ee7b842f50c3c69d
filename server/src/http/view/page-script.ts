/// <reference lib="dom" />
import type { ClipboardContent } from '#services/computers/control/types.ts';
import type { DeviceContent, inputQueue } from './input-queue.ts';
import type { Held, NorvKeys } from './keys.ts';

/** The part of the VNC client that the page uses. */
interface VncClient extends EventTarget {
  viewOnly: boolean;
  scaleViewport: boolean;
  clipViewport: boolean;
  dragViewport: boolean;
  background: string;
  focus(options?: FocusOptions): void;
  sendKey(keysym: number, code: string | null, down: boolean): void;
}

type VncClientClass = new (target: Element, url: string, options: { shared: boolean }) => VncClient;

declare global {
  interface Window {
    norvKeys: NorvKeys;
    /** Present in the phone app. Sends messages to the app around the page. */
    ReactNativeWebView?: { postMessage(text: string): void };
    /** The functions that the phone's app calls. */
    norvNative?: object;
  }
}

/**
 * The script of the live view. It shows the screen and passes on keys, clipboard and files. `base` is the page's
 * address without the last part. The function's source text is inserted into the page, so it may use only its
 * parameters.
 */
export function viewScript(RFB: VncClientClass, makeQueue: typeof inputQueue, base: string): void {
  const NOTE_MS = 2600;
  const ERROR_NOTE_MS = 5000;
  const WATCH_MS = 1500;
  const RECONNECT_MS = 800;
  const RECONNECT_MAX_MS = 10_000;
  /** How long the desktop app around the page may take to write to the device's clipboard. */
  const HOST_TEXT_MS = 1500;
  const HOST_IMAGE_MS = 5000;
  const RIGHT_ALT = 0xfe03;
  const LEFT_ALT = 0xff7e;

  const keys = window.norvKeys;
  const mac = keys.isMac(navigator);
  const framed = window.parent !== window;
  const phone = window.ReactNativeWebView;
  const part = (id: string) => document.getElementById(id) ?? document.body;
  const [screen, status, note, dropHint] = [part('screen'), part('status'), part('note'), part('drop')];

  let viewer: VncClient | null = null;
  let viewOnly = new URLSearchParams(location.search).get('view_only') !== '0';
  let zoomed = false;
  let attempts = 0;
  let held: Held = { shift: false, ctrl: false, alt: false };
  let altSym = LEFT_ALT;
  let noteTimer = 0;

  const live = () => viewer !== null && !viewOnly;

  const queue = makeQueue({
    keys,
    mac,
    live,
    focused: () => document.hasFocus(),
    press,
    ask,
    readDevice,
    toDevice,
    note: showNote,
  });

  // The screen.

  function connect(): void {
    const { protocol, host } = location;
    const address = `${protocol === 'https:' ? 'wss:' : 'ws:'}//${host}${base}/websockify`;
    const client = new RFB(screen, address, { shared: true });
    client.background = 'transparent';
    client.viewOnly = true;
    client.addEventListener('connect', () => {
      attempts = 0;
      viewer = client;
      client.viewOnly = viewOnly;
      zoom(client);
      status.hidden = true;
      report('connected');
      // Take the focus only if the person is in this window, because they may be typing elsewhere.
      if (!viewOnly && document.hasFocus()) client.focus();
      void queue.watch();
    });
    client.addEventListener('disconnect', () => {
      viewer = null;
      status.textContent = 'Getrennt — verbinde neu…';
      status.hidden = false;
      report('disconnected');
      setTimeout(connect, Math.min(RECONNECT_MAX_MS, RECONNECT_MS * 2 ** attempts));
      attempts += 1;
    });
  }

  function zoom(client: VncClient): void {
    client.scaleViewport = !zoomed;
    client.clipViewport = zoomed;
    client.dragViewport = zoomed;
  }

  function report(state: 'connected' | 'disconnected'): void {
    const message = { norv: 'status', status: state };
    if (framed) window.parent.postMessage(message, '*');
    phone?.postMessage(JSON.stringify(message));
  }

  function showNote(text: string, error = false): void {
    clearTimeout(noteTimer);
    note.textContent = text;
    note.classList.toggle('error', error);
    noteTimer = window.setTimeout(
      () => {
        note.textContent = '';
      },
      error ? ERROR_NOTE_MS : NOTE_MS,
    );
  }

  async function ask<T>(path: string, body?: string | Blob): Promise<T> {
    const type = { 'content-type': 'application/octet-stream' };
    const answer = await fetch(`${base}/${path}`, {
      method: body === undefined ? 'GET' : 'POST',
      headers: { 'x-norv-clipboard': '1', ...(body !== undefined && type) },
      body,
      // With its cache enabled, the browser would delay a request until an earlier one for the same address has ended.
      cache: 'no-store',
    }).catch(() => {
      throw new Error('');
    });
    const result = await answer.json().catch(() => ({}));
    if (answer.ok) return result;
    throw Object.assign(new Error(result.error || String(answer.status)), { status: answer.status });
  }

  // Keys. Those that the queue does not handle go to the VNC client.

  function press(steps: number[][]): void {
    // On Windows the VNC client delays Control for a moment, because it may turn out to be AltGr. Press it now.
    if (held.ctrl && navigator.platform.startsWith('Win')) viewer?.sendKey(keys.K.ctrl, 'ControlLeft', true);
    for (const [keysym, down] of keys.sequence(steps, held, mac, altSym)) viewer?.sendKey(keysym, null, down);
  }

  function noteHeld(event: KeyboardEvent): void {
    held = { shift: event.shiftKey, ctrl: event.ctrlKey, alt: event.altKey };
    if (event.type === 'keydown' && event.key.startsWith('Alt')) {
      altSym = event.location === KeyboardEvent.DOM_KEY_LOCATION_RIGHT ? RIGHT_ALT : LEFT_ALT;
    }
  }

  window.addEventListener(
    'keydown',
    (event) => {
      if (!live()) return;
      noteHeld(event);
      const taker = queue.keyDown(event);
      if (taker === 'client') return;
      event.stopImmediatePropagation();
      if (taker === 'nobody') event.preventDefault();
    },
    true,
  );
  // Pass every release on to the VNC client, which ignores those of keys that it did not press. Otherwise a key that
  // was pressed just before a paste would stay down on the computer.
  window.addEventListener('keyup', (event) => live() && noteHeld(event), true);
  window.addEventListener('blur', () => {
    held = { shift: false, ctrl: false, alt: false };
  });
  window.addEventListener('focus', () => live() && viewer?.focus());

  // From the device to the computer.

  window.addEventListener('paste', (event) => {
    if (!live() || !event.clipboardData) return;
    event.preventDefault();
    queue.pasted(contentOf(event.clipboardData));
  });

  function contentOf(data: DataTransfer): DeviceContent {
    const files = [...data.files];
    const text = data.getData('text/plain');
    const [first] = files;
    if (!first) return { text };
    // A copied picture has no text or a default name. A copied picture file comes with its name as text.
    const picture = files.length === 1 && first.type.startsWith('image/');
    return picture && (!text || first.name === 'image.png') ? { image: first } : { files };
  }

  async function readDevice(): Promise<DeviceContent> {
    const { clipboard } = navigator;
    if (!clipboard.read) return { text: await clipboard.readText() };
    for (const item of await clipboard.read()) {
      if (item.types.includes('text/plain')) {
        return { text: await (await item.getType('text/plain')).text() };
      }
      const picture = item.types.find((type) => type.startsWith('image/'));
      if (picture) return { image: await item.getType(picture) };
    }
    return {};
  }

  window.addEventListener('dragover', (event) => {
    if (!event.dataTransfer?.types.includes('Files')) return;
    event.preventDefault();
    event.dataTransfer.dropEffect = live() ? 'copy' : 'none';
    dropHint.hidden = !live();
  });
  window.addEventListener('dragleave', (event) => {
    if (!event.relatedTarget) dropHint.hidden = true;
  });
  window.addEventListener('drop', (event) => {
    dropHint.hidden = true;
    const files = [...(event.dataTransfer?.files ?? [])];
    if (files.length === 0) return;
    event.preventDefault();
    if (live()) queue.dropped(files);
    else showNote('Erst übernehmen, dann Dateien ablegen', true);
  });

  // From the computer to the device.

  function toDevice(content: ClipboardContent): void {
    switch (content.kind) {
      case 'text':
        void textToDevice(content.text);
        break;
      case 'image':
        void imageToDevice(content.b64, content.type);
        break;
      case 'too-big':
        showNote('Bild ist zu groß für die Zwischenablage (höchstens 12 MB)', true);
    }
  }

  async function textToDevice(text: string): Promise<void> {
    if (phone) {
      phone.postMessage(JSON.stringify({ norv: 'clipboard', text }));
      return;
    }
    const browser = async () => navigator.clipboard.writeText(text);
    if (await either(browser(), askHost({ text }, HOST_TEXT_MS))) return;
    showNote('Text konnte nicht auf dein Gerät kopiert werden — dein Browser erlaubt es hier nicht', true);
  }

  async function imageToDevice(image: string, type: string): Promise<void> {
    const browser = async () => {
      const bytes = Uint8Array.from(atob(image), (sign) => sign.charCodeAt(0));
      await navigator.clipboard.write([new ClipboardItem({ [type]: new Blob([bytes], { type }) })]);
    };
    if (await either(browser(), askHost({ image, type }, HOST_IMAGE_MS))) showNote('Bild kopiert');
    else showNote('Bild konnte nicht auf dein Gerät kopiert werden', true);
  }

  async function either(...ways: Promise<void>[]): Promise<boolean> {
    return Promise.any(ways).then(
      () => true,
      () => false,
    );
  }

  const hostAnswers = new Map<number, (ok: boolean) => void>();
  let asked = 0;

  /** Asks the desktop app around the page to write to the clipboard, because the browser may not allow that. */
  async function askHost(content: object, ms: number): Promise<void> {
    if (!framed) throw new Error('No app around the page');
    asked += 1;
    const id = asked;
    const written = await new Promise<boolean>((resolve) => {
      hostAnswers.set(id, resolve);
      setTimeout(resolve, ms, false);
      window.parent.postMessage({ norv: 'clipboard', id, ...content }, location.origin);
    });
    hostAnswers.delete(id);
    if (!written) throw new Error('Not written');
  }

  // Messages from the apps that embed the page.

  window.addEventListener('message', ({ source, origin, data }) => {
    if (source !== window.parent || origin !== location.origin || typeof data !== 'object' || !data) return;
    if (data.norv === 'clipboard-done') hostAnswers.get(data.id)?.(data.ok === true);
    if (data.norv === 'viewOnly') setViewOnly(data.value === true);
    if (data.norv === 'key' && live()) queue.keyMessage(data, data.clipboard);
  });

  function setViewOnly(value: boolean): void {
    viewOnly = value;
    if (!viewer) return;
    viewer.viewOnly = value;
    if (!value) viewer.focus();
  }

  if (phone) {
    window.norvNative = {
      text: (text: string) => live() && queue.phoneText(text),
      key: (key: string, ctrl: boolean) => live() && queue.phoneKey(key, ctrl),
      copy: () => live() && queue.phoneCopy(),
      zoom(on: boolean) {
        zoomed = on;
        if (viewer) zoom(viewer);
      },
    };
  }

  setInterval(() => void queue.watch(), WATCH_MS);
  connect();
}
