import { type RefCallback, useCallback, useEffect, useId, useState, useSyncExternalStore } from 'react';

/** Thumbnails are running pages, so only this many of them exist at the same time. */
export const LIVE_THUMBNAIL_LIMIT = 12;

const VISIBLE_MARGIN = '120px';
/** Boxes that scroll through the view faster than this ask for nothing. */
const REQUEST_DELAY_MS = 250;

const running = new Set<string>();
/** The boxes that wait, in the order in which they asked. */
const queue = new Set<string>();
const listeners = new Set<() => void>();

export function requestThumbnailSlot(key: string): void {
  if (running.has(key) || queue.has(key)) return;
  queue.add(key);
  fillSlots();
}

export function releaseThumbnailSlot(key: string): void {
  const wasWaiting = queue.delete(key);
  if (!running.delete(key) && !wasWaiting) return;
  fillSlots();
}

function fillSlots(): void {
  for (const key of queue) {
    if (running.size >= LIVE_THUMBNAIL_LIMIT) break;
    queue.delete(key);
    running.add(key);
  }
  for (const notify of [...listeners]) notify();
}

function subscribe(notify: () => void): () => void {
  listeners.add(notify);
  return () => listeners.delete(notify);
}

export interface ThumbnailSlot {
  /** For the element that holds the thumbnail. */
  ref: RefCallback<HTMLElement>;
  /** Whether the thumbnail may render its page now. */
  show: boolean;
}

/** A slot for one thumbnail, kept while its box is in view. The same page may stand in several boxes. */
export function useLiveThumbnailSlot(): ThumbnailSlot {
  const key = useId();
  const [isVisible, setIsVisible] = useState(false);
  const show = useSyncExternalStore(subscribe, () => running.has(key));

  const ref = useCallback((box: HTMLElement | null) => {
    if (!box) return undefined;
    const observer = new IntersectionObserver(
      (entries) => setIsVisible(entries.at(-1)?.isIntersecting ?? false),
      { rootMargin: VISIBLE_MARGIN },
    );
    observer.observe(box);
    return () => observer.disconnect();
  }, []);

  useEffect(() => {
    if (!isVisible) return;
    const timer = setTimeout(() => requestThumbnailSlot(key), REQUEST_DELAY_MS);
    return () => {
      clearTimeout(timer);
      releaseThumbnailSlot(key);
    };
  }, [isVisible, key]);

  return { ref, show };
}
