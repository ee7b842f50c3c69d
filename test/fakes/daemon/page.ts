import { WebSocket } from 'ws';

/**
 * Plays the parts of a browser that the client core needs: an address with its history, requests and sockets to one
 * daemon, and frames that are drawn when the test says so. Call it before the client is imported. Each test file has
 * its own process and so its own page.
 */
export interface FakePage {
  /** Draws a frame, as a visible page does sixty times a second. */
  frame(): void;
  /** The number of animation frames that were requested and not drawn yet. */
  readonly frames: number;
  /** How often the page was loaded again. */
  readonly reloads: number;
  /** Resolves when the browser has announced every change of the address. */
  settled(): Promise<void>;
  /** Moves to another daemon, or to the same one at another address. */
  visit(url: string): void;
}

interface Entry {
  hash: string;
  state: unknown;
}

export function openFakePage(url = 'http://127.0.0.1:1', hash = ''): FakePage {
  let base = new URL(url);
  let reloads = 0;
  let entries: Entry[] = [{ hash, state: null }];
  let index = 0;
  const target = new EventTarget();
  const frames = new Map<number, FrameRequestCallback>();
  let frameId = 0;
  const entry = () => entries[index] as Entry;

  // Run history changes later and one after the other, each in its own task, as browsers do.
  let tasks = Promise.resolve();
  const later = (work: () => void) => {
    tasks = tasks.then(() => new Promise((done) => setTimeout(() => done(work()))));
  };
  const announce = () => later(() => target.dispatchEvent(new Event('hashchange')));
  const go = (steps: number) =>
    later(() => {
      if (!entries[index + steps]) return;
      const before = entry().hash;
      index += steps;
      if (entry().hash !== before) announce();
    });

  const location = {
    get hash() {
      return entry().hash;
    },
    set hash(value: string) {
      const next = value && !value.startsWith('#') ? `#${value}` : value;
      if (next === entry().hash) return;
      entries = [...entries.slice(0, index + 1), { hash: next, state: null }];
      index += 1;
      announce();
    },
    get host() {
      return base.host;
    },
    get hostname() {
      return base.hostname;
    },
    get origin() {
      return base.origin;
    },
    get protocol() {
      return base.protocol;
    },
    reload() {
      reloads += 1;
    },
  };
  const history = {
    get state() {
      return entry().state;
    },
    get length() {
      return entries.length;
    },
    back: () => go(-1),
    forward: () => go(1),
    replaceState(state: unknown, _title: string, address?: string) {
      entries[index] = { state: structuredClone(state), hash: address ?? entry().hash };
    },
  };

  const request = globalThis.fetch;
  Object.assign(globalThis, {
    window: Object.assign(target, { location, history, navigator: {}, open: () => null }),
    location,
    history,
    WebSocket: PageSocket,
    fetch: (path: string, options?: RequestInit) => request(new URL(path, base), options),
    requestAnimationFrame(callback: FrameRequestCallback) {
      frameId += 1;
      frames.set(frameId, callback);
      return frameId;
    },
    cancelAnimationFrame: (id: number) => frames.delete(id),
  });

  return {
    frame() {
      const due = [...frames.values()];
      frames.clear();
      for (const callback of due) callback(performance.now());
    },
    get frames() {
      return frames.size;
    },
    get reloads() {
      return reloads;
    },
    async settled() {
      let seen: Promise<void>;
      do {
        seen = tasks;
        await seen;
      } while (seen !== tasks);
    },
    visit(next) {
      base = new URL(next);
    },
  };
}

/** Ignores errors that nobody listens for, as in a browser. Node would end the process. */
class PageSocket extends WebSocket {
  constructor(url: string) {
    super(url);
    this.on('error', () => {});
  }
}
