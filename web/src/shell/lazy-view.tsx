import { type ComponentType, type ReactNode, use } from 'react';

export interface LazyView<Props> {
  (props: Props): ReactNode;
  /** Starts loading the view's code before it is needed. */
  preload(): void;
}

/** Thrown when the daemon serves a newer version of the page and no longer has this one's code. Only a reload helps. */
export class OutdatedPage extends Error {}

const ASK_AGAIN_MS = 1000;
const MOST_FAILURES = 3;
const preloads: (() => void)[] = [];
let preloading = false;
let asking: Promise<string | null> | undefined;

/**
 * Creates a component whose code is a separate bundle, loaded when it is first rendered. Once loaded, it renders
 * immediately without a placeholder. Call this once per view, at the top level of a module.
 */
export function lazyView<Props extends object>(load: () => Promise<ComponentType<Props>>): LazyView<Props> {
  let loading: Promise<ComponentType<Props>> | undefined;
  const begin = () => {
    loading ??= readable(loadWithRetry(load));
    return loading;
  };
  // biome-ignore lint/correctness/noComponentHookFactories: made once, as with React's own `lazy`
  function Lazy(props: Props) {
    const View = use(begin());
    return <View {...props} />;
  }
  // Ignore errors: rendering the view tries again.
  const preload = () =>
    void begin().catch(() => {
      loading = undefined;
    });
  // Views that are defined in a preloaded bundle are preloaded, too.
  if (preloading) queueMicrotask(preload);
  else preloads.push(preload);
  return Object.assign(Lazy, { preload });
}

/**
 * Loads the code of all views. Call this when the page is ready, so that views open immediately, even if the daemon
 * is unreachable by then.
 */
export function preloadViews(): void {
  preloading = true;
  for (const preload of preloads.splice(0)) preload();
}

/**
 * Sets `status` and the result on the promise, which React's `use` reads synchronously. Otherwise even a settled
 * promise would briefly show the placeholder.
 */
function readable<T>(promise: Promise<T>): Promise<T> {
  // The callbacks must return nothing: returning the rejected promise would cause an unhandled rejection.
  promise.then(
    (value) => void Object.assign(promise, { status: 'fulfilled', value }),
    (reason) => void Object.assign(promise, { status: 'rejected', reason }),
  );
  return promise;
}

/**
 * Imports code, and retries while the daemon is unreachable or the connection breaks. Rejects with `OutdatedPage`
 * after an update of the daemon, and with the import's error only when the import fails several times although the
 * daemon answers.
 */
export async function loadWithRetry<T>(load: () => Promise<T>): Promise<T> {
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

/** Loads the current HTML of the page, or returns null without an answer. All waiting views share one request. */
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
