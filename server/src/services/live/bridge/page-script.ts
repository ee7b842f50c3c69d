/**
 * The script with which a live page reaches its data. The daemon inserts it when it serves the page.
 *
 * Keep in mind:
 * - `web/src/work/live/bridge-host.ts` is the other side of the bridge.
 * - A page with an app source is sealed; `appBound` in `shared/src/live/rules.ts` says which of its values count as app
 *   data, and those reach only a frame whose nonce the daemon confirms.
 * - Functions that run in a page are written as typed functions and served with `sourceOf` (`base/page-script.ts`).
 */

import type { amountReader } from '@norv/shared/amounts';
import type { PageMeta } from '@norv/shared/live/rules';
import type { LiveActivity } from '@norv/shared/records/live';

type Theme = 'light' | 'dark' | null;
type Activity = Omit<LiveActivity, 'agentName' | 'reply'> & { agent: string | null };
type Listener = (...given: unknown[]) => void;

/** A message from the viewer. Only its type was checked. */
interface Incoming {
  norv?: unknown;
  type?: unknown;
  name?: string;
  dataset?: (PageMeta & { value: unknown; rev?: number }) | null;
  data?: Record<string, unknown>;
  meta?: Record<string, PageMeta>;
  revs?: Record<string, number>;
  theme?: unknown;
  activities?: Activity[];
  activity?: Activity | null;
  reqId?: number;
  ok?: boolean;
  value?: unknown;
  error?: string;
}

/**
 * Gives a live page the object `window.norv`. This function is inserted into the page as text and runs before the
 * page's own scripts, so it must not use anything outside itself but what it is given.
 *
 * The page exchanges messages with the window around it, first through `postMessage` and then through its own message
 * channel. That channel ends with the document, so a later document in the same frame can neither read nor send this
 * page's messages.
 */
export function bridgeScript({ readAmount }: Pick<ReturnType<typeof amountReader>, 'readAmount'>): void {
  const ANSWER_MS = 30_000;
  /** The attribute of elements that must not cut off anything on paper. */
  const WHOLE = 'data-norv-whole';
  /** The attribute of a line below the page that nobody needs on paper. */
  const NOTE = 'data-norv-note';
  const PRINT_STYLE = `@media print { [${NOTE}] { display: none !important; } :root { --norv-vh: var(--norv-screen-vh); } [${WHOLE}] { height: auto !important; max-height: none !important; overflow: visible !important; } [${WHOLE}="wide"] { max-width: none !important; } }`;
  /** The largest width that is still readable when it is reduced to a sheet of paper, in pixels. */
  const PRINT_WIDTH_MAX = 1800;

  const boot = readBoot();
  let data: Record<string, unknown> = { ...boot.data };
  let meta: Record<string, PageMeta> = { ...boot.meta };
  /**
   * The revision of each value in `data`. Only the page knows on which one its changes are based, because a newer value
   * may still be on its way.
   */
  let revs: Record<string, number> = {};
  /**
   * The values that the page is saving, the latest ones last. The page already has them in `norv.data`, so that two
   * quick taps on "−1" take two pieces. `rev` is the revision on which the first of several saves is based.
   */
  const saves: { name: string; value: unknown; rev: number | undefined }[] = [];
  /** Datasets whose subscribers hear of new data only when the page has saved its own value. */
  const delayed = new Set<string>();
  /** Datasets whose newest state the page could not show, for example because an order lacks a field. */
  const failed = new Set<string>();
  /**
   * Datasets in which a person's last entry was not saved, each with the value that was refused. The page may still
   * show the entry, such as a tick on a packing list, until it gets new data, and a typed one even longer.
   */
  const unsaved = new Map<string, { value: unknown; isStillTyped(): boolean }>();
  /** The field in which the person has typed last. */
  let lastField: Partial<HTMLInputElement> | null = null;
  let note: HTMLElement | undefined;
  let theme: Theme = null;
  let connected = false;
  let port: MessagePort | null = null;
  let lastRequest = 0;
  const framed = window.parent !== window;
  /** The datasets that the page never gets, because no viewer is around it. A link's page says so in its frame. */
  const missing = boot.nonce || boot.shared ? [] : (boot.withheld ?? []);
  const working = new Map<string, Activity>();
  const pending = new Map<number, { resolve(value: unknown): void; reject(error: Error): void }>();
  const subscribers = new Set<{ name: string; fn: Listener }>();
  const themeListeners = new Set<{ fn: Listener }>();
  const activityListeners = new Set<{ fn: Listener }>();
  /** The channel that the page has offered to the viewer. It becomes `port` when the viewer uses it. */
  let offered: MessagePort | null = null;
  /** True while a callback of the page runs, which may set fields. */
  let calling = false;

  function readBoot() {
    let boot: {
      artifactId?: string;
      nonce?: string | null;
      stamp?: string;
      data?: Record<string, unknown>;
      withheld?: string[];
      meta?: Record<string, PageMeta>;
      writable?: string[];
      actions?: string[];
      shared?: boolean;
    } | null = null;
    try {
      boot = JSON.parse(document.getElementById('norv-data')?.textContent ?? '');
    } catch {
      // Without a readable state, the page starts without data.
    }
    return boot ?? {};
  }

  function own<T>(entries: Record<string, T>, name: string): T | undefined {
    return Object.hasOwn(entries, name) ? entries[name] : undefined;
  }

  /**
   * Calls a callback of the page, and returns whether it had no error. An error in one callback must not prevent the
   * others from being called.
   */
  function call(fn: Listener, ...given: unknown[]): boolean {
    const outer = calling;
    calling = true;
    try {
      fn(...given);
      return true;
    } catch (error) {
      console.error(error);
      return false;
    } finally {
      calling = outer;
    }
  }

  const lastSave = (name: string) => saves.filter((save) => save.name === name).at(-1);

  function latestValue(name: string): unknown {
    const save = lastSave(name);
    return save ? save.value : own(data, name);
  }

  async function set(name: string, value: unknown): Promise<unknown> {
    // Before the page is connected, and on a shared one, nothing is saved. The page must go on showing what is stored.
    if (!connected) return request({ type: 'set', name, value, rev: own(revs, name) });
    const earlier = lastSave(name);
    // The page may go on changing its own copy.
    const save = { name, value: structuredClone(value), rev: earlier ? earlier.rev : own(revs, name) };
    const isByPerson = navigator.userActivation?.isActive === true;
    const isStillTyped = watchLastField();
    let isLost = false;
    saves.push(save);
    try {
      const stored = (await request({ type: 'set', name, value, rev: save.rev })) as { rev: number };
      // The viewer may send the stored dataset before this answer or after it.
      if (stored.rev > (own(revs, name) ?? 0)) data[name] = save.value;
      // The viewer sends no new data if the person has only taken the entry back.
      if (unsaved.delete(name)) showProblems();
      return stored;
    } catch (error) {
      isLost = isByPerson;
      throw error;
    } finally {
      saves.splice(saves.indexOf(save), 1);
      if (!lastSave(name) && delayed.delete(name)) notify(name);
      // A lost entry is named until later data arrive: a form that has emptied itself no longer shows it.
      if (isLost) {
        unsaved.set(name, { value: save.value, isStillTyped });
        showProblems();
      }
    }
  }

  /** Returns a function that says whether the field in which the person has typed last still shows the same. */
  function watchLastField(): () => boolean {
    const field = lastField;
    const shown = () => JSON.stringify([field?.value, field?.checked, field?.textContent]);
    const before = shown();
    return () => field?.isConnected === true && shown() === before;
  }

  function notify(name: string): void {
    if (lastSave(name)) {
      delayed.add(name);
      return;
    }
    const hadFailed = failed.delete(name);
    for (const subscriber of [...subscribers]) {
      const isAll = subscriber.name === '*';
      if (!isAll && subscriber.name !== name) continue;
      const value = own(data, name);
      const given = isAll ? [name, value] : [value, own(meta, name)];
      // A page that is not prepared for an empty dataset lacks no data.
      if (!call(subscriber.fn, ...given) && (value ?? null) !== null) failed.add(name);
    }
    const entry = unsaved.get(name);
    const isSettled =
      entry && (!entry.isStillTyped() || JSON.stringify(entry.value) === JSON.stringify(own(data, name)));
    if (isSettled) unsaved.delete(name);
    if (isSettled || hadFailed !== failed.has(name)) showProblems();
  }

  const quoted = (names: Iterable<string>) => [...names].map((name) => `„${name}“`).join(', ');

  /** Says below the page what is wrong with it, for as long as that is so. */
  function showProblems(): void {
    if (unsaved.size > 0) showNote(`Letzte Eingabe nicht gespeichert: ${quoted(unsaved.keys())}`);
    else if (failed.size === 0) showNote('');
    else {
      showNote(
        `Fehler auf der Seite: Angaben aus ${quoted(failed)} fehlen hier vielleicht · Ihr Agent kann das beheben`,
      );
    }
  }

  /** Calls the subscribers again on each new day, because pages that stay open draw there what is due "today". */
  function watchDay(): void {
    const today = () => new Date().toDateString();
    let shown = today();
    setInterval(() => {
      if (shown === today()) return;
      shown = today();
      for (const name of Object.keys(data)) notify(name);
    }, 10_000);
  }

  function notifyActivity(activity: Activity | null): void {
    for (const { fn } of [...activityListeners]) call(fn, activity, [...working.values()]);
  }

  /** Adds a listener. Returns a function that removes it. */
  function listen<T>(listeners: Set<T>, listener: T): () => void {
    listeners.add(listener);
    return () => void listeners.delete(listener);
  }

  function showTheme(shown: Theme): void {
    if (!shown) return;
    document.documentElement.dataset.theme = shown;
    document.documentElement.style.colorScheme = shown;
  }

  function applyTheme(given: unknown): void {
    theme = given === 'dark' || given === 'light' ? given : null;
    showTheme(theme);
    for (const { fn } of [...themeListeners]) call(fn, theme);
  }

  /**
   * Tells the viewer that somebody uses the page, which from then on may hold what no new version knows: typed text, a
   * filter, an opened section. Call it also before the page is connected.
   */
  function noteTouch({ type, isTrusted, target }: Event): void {
    // Input aids such as dictation set a field and then only send its "change". A page that sets its own fields while
    // it loads or draws data has not been touched.
    const isByAid = type === 'change' && !calling && document.readyState === 'complete';
    if (!isTrusted && !isByAid) return;
    const isInput = type === 'input' || !isTrusted;
    if (isInput || type === 'change') lastField = target as HTMLInputElement;
    const message = { norv: 1, type: 'touched', nonce: boot.nonce ?? null, input: isInput };
    if (offered && !boot.shared) offered.postMessage(message);
    else window.parent.postMessage(message, '*');
  }

  function receive(message: Incoming): void {
    if (message.type === 'print') {
      window.print();
    } else if (message.type === 'init') {
      const names = Object.keys(message.data ?? {});
      const stateOf = (name: string) => JSON.stringify([own(data, name), own(meta, name)]);
      // Many pages draw all their fields anew for new data, so after a lost connection they get notice only of changes.
      const known = new Map(connected ? names.map((name) => [name, stateOf(name)]) : []);
      connected = framed;
      data = { ...data, ...message.data };
      meta = { ...meta, ...message.meta };
      revs = { ...revs, ...message.revs };
      applyTheme(message.theme);
      for (const name of names) if (known.get(name) !== stateOf(name)) notify(name);
      working.clear();
      for (const activity of message.activities ?? [message.activity]) {
        if (activity?.state === 'working') working.set(activity.agentId, activity);
      }
      notifyActivity(working.values().next().value ?? null);
    } else if (message.type === 'data' && typeof message.name === 'string') {
      const { name, dataset } = message;
      if (dataset) {
        data[name] = dataset.value;
        meta[name] = { freshness: dataset.freshness, updated: dataset.updated, origin: dataset.origin };
        if (dataset.rev === undefined) delete revs[name];
        else revs[name] = dataset.rev;
      } else {
        delete data[name];
        delete meta[name];
        delete revs[name];
      }
      notify(name);
    } else if (message.type === 'activity' && message.activity) {
      const { activity } = message;
      if (activity.state === 'working') working.set(activity.agentId, activity);
      else working.delete(activity.agentId);
      notifyActivity(activity);
    } else if (message.type === 'theme') {
      applyTheme(message.theme);
    } else if (message.type === 'result') {
      const request = pending.get(message.reqId ?? 0);
      pending.delete(message.reqId ?? 0);
      if (message.ok) request?.resolve(message.value);
      else request?.reject(new Error(message.error || 'Fehler'));
    }
  }

  function isMessage(message: unknown): message is Incoming {
    return typeof message === 'object' && message !== null && 'norv' in message && message.norv === 1;
  }

  function request(message: { type: string; [field: string]: unknown }): Promise<unknown> {
    if (!framed) return Promise.reject(new Error('Nur in Norvd geöffnet verfügbar'));
    lastRequest += 1;
    const reqId = lastRequest;
    return new Promise((resolve, reject) => {
      const sent = { ...message, norv: 1, reqId };
      // `postMessage` throws if the page's value cannot be sent, which rejects the promise.
      if (port) port.postMessage(sent);
      else window.parent.postMessage(sent, '*');
      pending.set(reqId, { resolve, reject });
      setTimeout(() => {
        if (pending.delete(reqId)) reject(new Error('Norvd antwortet nicht'));
      }, ANSWER_MS);
    });
  }

  /**
   * Tells the viewer that the page is ready. Call it only after the page has loaded, because the viewer treats any
   * later load of the frame as another document.
   */
  function announce(): void {
    const message = { norv: 1, type: 'ready', nonce: boot.nonce ?? null };
    if (typeof MessageChannel === 'undefined') {
      window.parent.postMessage(message, '*');
      return;
    }
    const channel = new MessageChannel();
    channel.port1.onmessage = ({ data: incoming }) => {
      if (!isMessage(incoming)) return;
      if (incoming.type === 'init') port = channel.port1;
      if (port) receive(incoming);
    };
    offered = channel.port1;
    window.parent.postMessage(message, '*', [channel.port2]);
  }

  /** Says that a page in a tab of its own or in a saved file gets no new data and saves nothing. */
  function showCopyNote(stamp: string): void {
    const time = new Date(stamp).toLocaleString('de-DE', { dateStyle: 'medium', timeStyle: 'short' });
    const rest =
      missing.length > 0 ? `Ohne ${quoted(missing)}: Das steht` : 'Neue Daten und Eingaben gibt es';
    showNote(`Kopie vom ${time} · ${rest} nur in Norvd`);
  }

  /** Shows a line below the page. An empty text removes it. */
  function showNote(text: string, zoom = 1): void {
    note?.remove();
    document.documentElement.style.paddingBottom = '';
    if (!text) return;
    note = document.createElement('div');
    note.textContent = text;
    // On paper, a page without its data would look like one with empty lists, so that note is printed.
    if (missing.length === 0) note.setAttribute(NOTE, '');
    note.style.cssText =
      `all: initial; zoom: ${zoom}; position: fixed; inset: auto 0 0; z-index: 2147483647; padding: 8px 16px; ` +
      'pointer-events: none; background: #2b2b28; color: #fff; font: 14px/1.4 system-ui, sans-serif; text-align: center';
    // Outside the body, the note stays when the page draws itself anew.
    const root = document.documentElement;
    root.append(note);
    // The end of a long page can be scrolled out from under the note.
    root.style.paddingBottom = `${note.offsetHeight}px`;
  }

  /** Tells the page around this one how large it is, which only a shared page's frame needs for printing. */
  function announceSize(): void {
    const { clientWidth, scrollWidth, scrollHeight, style } = document.documentElement;
    style.setProperty('--norv-screen-vh', `${window.innerHeight / 100}px`);
    const grown = openScrollRegions();
    const height = Math.max(scrollHeight, document.body.scrollHeight) + grown.height;
    // Menus that wait beside the window are cut off on paper, too.
    const isCut = getComputedStyle(document.body).overflowX === 'hidden';
    const whole = Math.max(isCut ? 0 : scrollWidth, clientWidth + grown.width);
    const width = Math.max(clientWidth, Math.min(whole, PRINT_WIDTH_MAX));
    window.parent.postMessage({ norv: 1, type: 'size', width, height }, '*');
  }

  /**
   * Makes heights such as `90vh` as large on paper as on the screen. For printing, the frame is as tall as the whole
   * page, and an element that grew with the frame would push the rest off the paper.
   */
  function keepScreenHeights(): void {
    const kept = (css: string) => css.replace(/([\d.]+)([sld]?vh)\b/gi, 'calc($1 * var(--norv-vh, 1$2))');
    for (const sheet of document.querySelectorAll('style')) {
      const css = kept(sheet.textContent);
      if (css !== sheet.textContent) sheet.textContent = css;
    }
    for (const element of document.querySelectorAll('[style*="vh"]')) {
      element.setAttribute('style', kept(element.getAttribute('style') ?? ''));
    }
  }

  /**
   * Marks the regions that scroll by themselves, so that `PRINT_STYLE` shows them whole on paper. Returns by how much
   * the page grows then. Regions side by side grow together.
   */
  function openScrollRegions(): { width: number; height: number } {
    let [grown, growing, end, width] = [0, 0, 0, 0];
    for (const region of document.querySelectorAll('body :not(textarea, select)')) {
      const hidden = region.scrollHeight - region.clientHeight;
      const hiddenWidth = region.scrollWidth - region.clientWidth;
      if (hidden <= 1 && hiddenWidth <= 1) continue;
      const { overflowX, overflowY } = getComputedStyle(region);
      const isTall = hidden > 1 && /auto|scroll/.test(overflowY);
      const isWide = hiddenWidth > 1 && /auto|scroll/.test(overflowX);
      if (!isTall && !isWide) continue;
      for (let part: Element | null = region; part; part = part.parentElement) {
        if (isWide) part.setAttribute(WHOLE, 'wide');
        else part.toggleAttribute(WHOLE, true);
      }
      if (isWide) width = Math.max(width, hiddenWidth);
      if (!isTall) continue;
      const { top, bottom } = region.getBoundingClientRect();
      if (top >= end) {
        grown += growing;
        growing = 0;
      }
      growing = Math.max(growing, hidden);
      end = Math.max(end, bottom);
    }
    return { width, height: grown + growing };
  }

  // The address of a link can come from a customer's order, and a script in it would act as the person who clicks.
  window.addEventListener(
    'click',
    (event) => {
      const link = event.composedPath().find((part) => part instanceof HTMLAnchorElement);
      if (link?.protocol === 'javascript:') event.preventDefault();
    },
    true,
  );
  window.addEventListener('load', () => {
    document.head.append(Object.assign(document.createElement('style'), { textContent: PRINT_STYLE }));
    if (!framed && boot.stamp) showCopyNote(boot.stamp);
    // A thumbnail shows the page at half its size, so the note needs letters of twice the size.
    else if (missing.length > 0) showNote('Daten erst beim Öffnen', 2);
  });
  window.addEventListener('beforeprint', openScrollRegions);
  if (framed && boot.shared) {
    window.addEventListener('load', () => {
      keepScreenHeights();
      const observer = new ResizeObserver(announceSize);
      for (const element of [document.documentElement, document.body]) observer.observe(element);
      // New entries in a region that scrolls by itself don't resize the page.
      let timer: ReturnType<typeof setTimeout> | undefined;
      new MutationObserver(() => {
        clearTimeout(timer);
        timer = setTimeout(announceSize, 200);
      }).observe(document.body, { childList: true, subtree: true });
    });
  }
  if (framed) {
    // The browser would print the window around this page, with only the part of the page that is seen.
    window.addEventListener('keydown', (event) => {
      if (!(event.ctrlKey || event.metaKey) || event.key.toLowerCase() !== 'p') return;
      event.preventDefault();
      window.print();
    });
    // Browsers print no backgrounds, and the light text of a dark page is hard to read on paper.
    window.addEventListener('beforeprint', () => showTheme(theme && 'light'));
    window.addEventListener('afterprint', () => showTheme(theme));
    for (const type of ['pointerdown', 'click', 'wheel', 'keydown', 'input', 'change', 'drop']) {
      window.addEventListener(type, noteTouch, { capture: true, passive: true });
    }
    watchDay();
    window.addEventListener('message', ({ source, data: incoming }) => {
      if (source === window.parent && !port && isMessage(incoming)) receive(incoming);
    });
    if (document.readyState === 'complete') setTimeout(announce, 0);
    else window.addEventListener('load', () => setTimeout(announce, 0), { once: true });
  }

  const norv = {
    artifactId: boot.artifactId,
    live: true,
    get connected() {
      return connected;
    },
    get theme() {
      return theme;
    },
    get activities() {
      return [...working.values()];
    },
    writable: boot.writable ?? [],
    actions: boot.actions ?? [],
    data: (name?: string) =>
      name === undefined
        ? { ...data, ...Object.fromEntries(saves.map((save) => [save.name, save.value])) }
        : latestValue(name),
    freshness: (name?: string) => (name === undefined ? { ...meta } : (own(meta, name) ?? null)),
    subscribe(name: string, fn: Listener) {
      const remove = listen(subscribers, { name, fn });
      if (name !== '*' && Object.hasOwn(data, name)) call(fn, latestValue(name), own(meta, name));
      return remove;
    },
    /** Returns the number that a person has typed or a shop has sent as text, such as "1.250,50 €". */
    readAmount: (given: unknown) =>
      typeof given === 'number' ? given : (readAmount(String(given ?? ''))?.size ?? null),
    onTheme: (fn: Listener) => listen(themeListeners, { fn }),
    activity(fn: Listener) {
      const remove = listen(activityListeners, { fn });
      const [first] = working.values();
      if (first) call(fn, first, [...working.values()]);
      return remove;
    },
    set,
    action: (name: string, args: unknown = null) => request({ type: 'action', name, args }),
    instruct: (text: unknown) => request({ type: 'instruct', text: String(text) }),
  };
  Object.assign(window, { norv });
}
