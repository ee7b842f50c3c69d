import { type ComponentType, type ReactNode, use } from 'react';

export interface LazyView<Props> {
  (props: Props): ReactNode;
  /** Loads it before it is needed. */
  preload(): void;
}

const ASK_AGAIN_MS = 1000;
const preloads: (() => void)[] = [];
let preloading = false;

/**
 * A view in a chunk of its own, loaded when it is first drawn. Once it is there it is drawn at once, without a
 * placeholder in between. Called once per view, at the top of a module.
 */
export function lazyView<Props extends object>(load: () => Promise<ComponentType<Props>>): LazyView<Props> {
  let loading: Promise<ComponentType<Props>> | undefined;
  const begin = () => {
    loading ??= readable(withPatience(load));
    return loading;
  };
  // biome-ignore lint/correctness/noComponentHookFactories: made once, as with React's own `lazy`
  function Lazy(props: Props) {
    const View = use(begin());
    return <View {...props} />;
  }
  const preload = () => void begin().catch(() => {});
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
  promise.then(
    (value) => Object.assign(promise, { status: 'fulfilled', value }),
    (reason) => Object.assign(promise, { status: 'rejected', reason }),
  );
  return promise;
}

/** Without a daemon there is no code to load either; it comes when the daemon is back. */
async function withPatience<T>(load: () => Promise<T>): Promise<T> {
  try {
    return await load();
  } catch {
    while (!(await daemonAnswers())) await new Promise((resolve) => setTimeout(resolve, ASK_AGAIN_MS));
    // Failing now, it is gone for good: the daemon has been updated since.
    return load();
  }
}

async function daemonAnswers(): Promise<boolean> {
  return fetch('/api/health').then(
    ({ ok }) => ok,
    () => false,
  );
}
