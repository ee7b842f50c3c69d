import { type ComponentType, type ReactNode, use } from 'react';

export interface LazyView<Props> {
  (props: Props): ReactNode;
  /** Loads it before it is needed. */
  preload(): void;
}

/** The daemon serves a newer page than this one, and no longer has its code. Only a reload helps. */
export class OutdatedPage extends Error {}

const ASK_AGAIN_MS = 1000;
const MOST_FAILURES = 3;
const preloads: (() => void)[] = [];
let preloading = false;
let asking: Promise<string | null> | undefined;

/**
 * A view in a chunk of its own, loaded when it is first drawn. Once it is there it is drawn at once, without a
 * placeholder in between. Called once per view, at the top of a module.
 */
export function lazyView<Props extends object>(load: () => Promise<ComponentType<Props>>): LazyView<Props> {
  let loading: Promise<ComponentType<Props>> | undefined;
  const begin = () => {
    loading ??= readable(loadPatiently(load));
    return loading;
  };
  // biome-ignore lint/correctness/noComponentHookFactories: made once, as with React's own `lazy`
  function Lazy(props: Props) {
    const View = use(begin());
    return <View {...props} />;
  }
  // A failure here is nobody's yet: drawing the view tries again.
  const preload = () =>
    void begin().catch(() => {
      loading = undefined;
    });
  // Views that came with a preloaded chunk follow it.
  if (preloading) queueMicrotask(preload);
  else preloads.push(preload);
  return Object.assign(Lazy, { preload });
}

/** Loads all of them, once the page has what it needs: they open at once, also when the daemon is gone by then. */
export function preloadViews(): void {
  preloading = true;
  for (const preload of preloads.splice(0)) preload();
}

/** Marked like this, React reads the promise at once; otherwise a settled one, too, shows the placeholder first. */
function readable<T>(promise: Promise<T>): Promise<T> {
  // Without `void` the callbacks would return the promise itself, and a failure would count as unhandled.
  promise.then(
    (value) => void Object.assign(promise, { status: 'fulfilled', value }),
    (reason) => void Object.assign(promise, { status: 'rejected', reason }),
  );
  return promise;
}

/**
 * Imports code, and tries again for as long as the daemon is gone or the connection breaks. Rejects with `OutdatedPage`
 * after an update of the daemon, and otherwise only when the code fails several times while the daemon answers.
 */
export async function loadPatiently<T>(load: () => Promise<T>): Promise<T> {
  for (let failures = 0; ; ) {
    try {
      return await load();
    } catch (error) {
      asking ??= askForPage();
      const page = await asking;
      const script = document.querySelector('script[src]')?.getAttribute('src');
      if (page && script && !page.includes(script)) throw new OutdatedPage();
      failures = page ? failures + 1 : 0;
      if (failures === MOST_FAILURES) throw error;
    }
    await new Promise((resolve) => setTimeout(resolve, ASK_AGAIN_MS));
  }
}

/** The page as the daemon serves it now, or null without an answer. All views that wait share one request. */
async function askForPage(): Promise<string | null> {
  try {
    const response = await fetch(location.pathname);
    return response.ok ? await response.text() : null;
  } catch {
    return null;
  } finally {
    asking = undefined;
  }
}
