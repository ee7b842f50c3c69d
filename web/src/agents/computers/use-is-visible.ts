import { type RefObject, useEffect, useState, useSyncExternalStore } from 'react';

/** Whether the person can see the element: the page is visible, and the element is inside the viewport. */
export function useIsVisible(ref: RefObject<Element | null>): boolean {
  const [inView, setInView] = useState(false);
  const pageVisible = useSyncExternalStore(subscribe, isPageVisible, isPageVisible);
  useEffect(() => {
    if (!ref.current) return;
    const observer = new IntersectionObserver((entries) =>
      setInView(entries.at(-1)?.isIntersecting ?? false),
    );
    observer.observe(ref.current);
    return () => observer.disconnect();
  }, [ref]);
  return inView && pageVisible;
}

function isPageVisible(): boolean {
  return document.visibilityState === 'visible';
}

function subscribe(notify: () => void): () => void {
  document.addEventListener('visibilitychange', notify);
  return () => document.removeEventListener('visibilitychange', notify);
}
