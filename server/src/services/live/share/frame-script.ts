import type { PageMeta } from '@norv/shared/live/rules';

export interface FrameSettings {
  dataPath: string;
  /** The version of the shown page. */
  version: number;
  pollMs: number;
}

/**
 * Updates the data of a shared page regularly, and answers its attempts to change something with an error. This
 * function is inserted into the frame page as text, so it must not use anything outside itself.
 */
export function frameScript({ dataPath, version, pollMs }: FrameSettings): void {
  interface SharedData {
    version: number;
    /** The former names of each dataset, which pages of earlier versions use. */
    former: Record<string, string[]>;
    /** Whether the page has data that the link does not show. */
    partial: boolean;
    data: Record<string, unknown>;
    meta: Record<string, PageMeta>;
  }

  /** A visitor who comes back to the page after this time gets the new version at once. Visitors can save nothing. */
  const REST_MS = 60 * 60_000;
  /** The width of an A4 sheet between its margins, in pixels. */
  const PAPER_WIDTH = 703;

  const frame = document.querySelector('iframe');
  const status = document.getElementById('status');
  const darkScheme = window.matchMedia('(prefers-color-scheme: dark)');
  /** The last state of each dataset that the page received, as text. */
  const sent = new Map<string, string>();
  let etag: string | null = null;
  let newest = '';
  let timer: ReturnType<typeof setTimeout> | undefined;
  let polling = false;
  let stopped = false;
  /** The time of the visitor's last touch. A touched page may hold choices that a new version would lose. */
  let touched = 0;
  /** Whether there is a newer version than the shown one. */
  let isOld = false;
  /** Whether the visitor has tried to save something. Many pages look afterwards as if that had worked. */
  let isRefused = false;

  function post(message: { type: string; [field: string]: unknown }): void {
    // A sandboxed page has no origin that could be given as the target.
    frame?.contentWindow?.postMessage({ norv: 1, ...message }, '*');
  }

  function sendTheme(): void {
    post({ type: 'theme', theme: darkScheme.matches ? 'dark' : 'light' });
  }

  function show(text: string, isWarning: boolean): void {
    if (!status) return;
    status.textContent = text;
    status.className = isWarning ? 'warning' : '';
  }

  function showStamp(): void {
    const format = { day: '2-digit', month: '2-digit', hour: '2-digit', minute: '2-digit' } as const;
    const stamp = newest && ` · Stand ${new Date(newest).toLocaleString('de-DE', format)}`;
    show(`Nur lesen${stamp}${isRefused ? ' · Deine Eingabe wurde nicht gespeichert' : ''}`, isRefused);
  }

  function end(): void {
    stopped = true;
    for (const id of ['newer', 'page', 'badge']) document.getElementById(id)?.remove();
    document.getElementById('gone')?.removeAttribute('hidden');
    document.title = 'Link ungültig';
  }

  /** The address of the agent's page is valid for one version only, so a new version needs a new frame page. */
  function reload(): void {
    stopped = true;
    location.reload();
  }

  function isLeft(): boolean {
    return Date.now() - touched > REST_MS;
  }

  function apply(shared: SharedData): void {
    isOld = shared.version !== version;
    if (isOld && isLeft()) return;
    document.getElementById('newer')?.toggleAttribute('hidden', !isOld);
    document.getElementById('partial')?.toggleAttribute('hidden', !shared.partial);
    newest = '';
    const shown = new Set<string>();
    for (const [present, meta] of Object.entries(shared.meta)) {
      if (meta.updated > newest) newest = meta.updated;
      const value = shared.data[present];
      const state = JSON.stringify([value, meta.freshness, meta.updated]);
      for (const name of [present, ...((isOld && shared.former[present]) || [])]) {
        shown.add(name);
        if (sent.get(name) === state) continue;
        sent.set(name, state);
        post({ type: 'data', name, dataset: { value, ...meta } });
      }
    }
    const missing = [...sent.keys()].filter((name) => !shown.has(name));
    document.getElementById('outdated')?.toggleAttribute('hidden', missing.length === 0);
    // An old version keeps the last state of what the new one no longer has.
    for (const name of isOld ? [] : missing) {
      sent.delete(name);
      post({ type: 'data', name, dataset: null });
    }
    showStamp();
  }

  async function request(): Promise<void> {
    const response = await fetch(dataPath, {
      cache: 'no-store',
      credentials: 'omit',
      headers: etag ? { 'if-none-match': etag } : {},
      // Without a time limit, one blocked request would stop all further updates.
      signal: AbortSignal.timeout(4 * pollMs),
    });
    if (response.status === 404) end();
    else if (response.status === 304) showStamp();
    else if (response.status === 429) show('Nur lesen · zu viele Abrufe — gleich wieder', true);
    else if (response.status === 200) {
      const shared: SharedData = await response.json();
      apply(shared);
      etag = response.headers.get('etag');
    } else throw new Error(String(response.status));
  }

  async function poll(): Promise<void> {
    if (polling || stopped) return;
    polling = true;
    clearTimeout(timer);
    try {
      await request();
      if (isOld && isLeft() && !stopped) reload();
    } catch {
      show('Nur lesen · keine Verbindung — versuche es weiter', true);
    }
    polling = false;
    if (!stopped) timer = setTimeout(() => void poll(), pollMs);
  }

  /** Stores the page's size for the print styles. A frame does not grow with its content, and so would be cut off. */
  function setSize(width: number, height: number): void {
    const { dataset, style } = document.documentElement;
    style.setProperty('--page-width', String(width));
    style.setProperty('--page-height', String(height));
    style.setProperty('--page-scale', String(Math.min(1, PAPER_WIDTH / width)));
    dataset.sized = '';
  }

  // The page in the frame prints itself with whole lines on each sheet. The browser's menu can only print this window.
  window.addEventListener('keydown', (event) => {
    if (!(event.ctrlKey || event.metaKey) || event.key.toLowerCase() !== 'p') return;
    event.preventDefault();
    post({ type: 'print' });
  });
  window.addEventListener('message', ({ source, data }) => {
    if (!frame || source !== frame.contentWindow || data?.norv !== 1) return;
    if (data.type === 'size' && data.width > 0 && data.height > 0) setSize(data.width, data.height);
    if (data.type === 'ready') sendTheme();
    if (data.type === 'touched') touched = Date.now();
    if (typeof data.reqId === 'number') {
      post({ type: 'result', reqId: data.reqId, ok: false, error: 'Nur lesen — geteilter Link' });
      // Some pages also save by themselves, and the visitor loses nothing then.
      if (!navigator.userActivation?.isActive) return;
      isRefused = true;
      showStamp();
    }
  });
  document.querySelector('#newer button')?.addEventListener('click', reload);
  darkScheme.addEventListener('change', sendTheme);
  document.addEventListener('visibilitychange', () => {
    if (document.visibilityState === 'visible' && document.readyState === 'complete') void poll();
  });
  // After "Back" and in a restored tab, browsers load the frame's former address, which was valid only once.
  const [navigation] = performance.getEntriesByType('navigation');
  if (navigation instanceof PerformanceNavigationTiming && navigation.type === 'back_forward') reload();
  // This window's load event waits for the page in the frame. Messages that are sent before it would be lost.
  if (document.readyState === 'complete') void poll();
  else window.addEventListener('load', () => void poll(), { once: true });
}
