import { useEffect, useRef, useState } from 'react';
import { useAppStore } from '../../client/store.ts';

/** Minimum time between reloads. Agents may add many facts within a second, and each search needs an embedding. */
const MIN_INTERVAL_MS = 2000;

/**
 * The store's `memoryVersion`, for lists that load again when it changes. It changes at most every two seconds and
 * only while the page is visible.
 */
export function useMemoryVersion(): number {
  const newest = useAppStore((state) => state.memoryVersion);
  const [followed, setFollowed] = useState(newest);
  const followedAt = useRef(0);

  useEffect(() => {
    if (newest === followed) return;
    let timer: ReturnType<typeof setTimeout> | undefined;
    const follow = () => {
      clearTimeout(timer);
      if (document.hidden) return;
      timer = setTimeout(
        () => {
          followedAt.current = Date.now();
          setFollowed(newest);
        },
        Math.max(0, followedAt.current + MIN_INTERVAL_MS - Date.now()),
      );
    };
    follow();
    document.addEventListener('visibilitychange', follow);
    return () => {
      clearTimeout(timer);
      document.removeEventListener('visibilitychange', follow);
    };
  }, [newest, followed]);

  return followed;
}
