import { type ComponentType, type ReactNode, use } from 'react';

export interface LazyView<Props> {
  (props: Props): ReactNode;
  /** Loads it before it is needed. */
  preload(): void;
}

const ASK_AGAIN_MS = 1000;
const preloads: (() => void)[] = [];

/**
 * A view in a chunk of its own, loaded when it is first drawn. Once it is there it is drawn at once, without a
 * placeholder in between. Called once per view, at the top of a module.
 */
export function lazyView<Props extends object>(load: () => Promise<ComponentType<Props>>): LazyView<Props> {
  let View: ComponentType<Props> | undefined;
  let loading: Promise<void> | undefined;
  const begin = () => {
    loading ??= withPatience(load).then((loaded) => {
      View = loaded;
    });
    return loading;
  };
  // biome-ignore lint/correctness/noComponentHookFactories: made once, as with React's own `lazy`
  function Lazy(props: Props) {
    if (!View) use(begin());
    return View && <View {...props} />;
  }
  const preload = () => void begin().catch(() => {});
  preloads.push(preload);
  return Object.assign(Lazy, { preload });
}

/** Loads all of them, once the page has what it needs: they open at once, also when the daemon is gone by then. */
export function preloadViews(): void {
  for (const preload of preloads) preload();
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
