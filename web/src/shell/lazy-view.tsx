import { type ComponentType, type ReactNode, use } from 'react';

export interface LazyView<Props> {
  (props: Props): ReactNode;
  /** Loads it before it is needed. */
  preload(): void;
}

/**
 * A view in a chunk of its own, loaded when it is first drawn. Once it is there it is drawn at once, without a
 * placeholder in between. Called once per view, at the top of a module.
 */
export function lazyView<Props extends object>(load: () => Promise<ComponentType<Props>>): LazyView<Props> {
  let View: ComponentType<Props> | undefined;
  let loading: Promise<void> | undefined;
  const begin = () => {
    loading ??= load().then((loaded) => {
      View = loaded;
    });
    return loading;
  };
  // biome-ignore lint/correctness/noComponentHookFactories: made once, as with React's own `lazy`
  function Lazy(props: Props) {
    if (!View) use(begin());
    return View && <View {...props} />;
  }
  return Object.assign(Lazy, { preload: () => void begin().catch(() => {}) });
}
