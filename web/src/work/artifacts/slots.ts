import { type RefCallback, useCallback, useEffect, useId, useState, useSyncExternalStore } from 'react';

/** Thumbnails are running pages, so only this many of them exist at the same time. */
const LIVE_THUMBNAIL_LIMIT = 12;

const VISIBLE_MARGIN = '120px';
/** A box must stay in view for this long before it requests a slot, so that fast scrolling starts no pages. */
const REQUEST_DELAY_MS = 250;

const thumbnailsRunning = new Set<string>();
/** Keys of the boxes that wait for a slot, in the order of their requests. */
const thumbnailQueue = new Set<string>();
const thumbnailListeners = new Set<() => void>();

function requestThumbnailSlot(key: string): void {
  if (thumbnailsRunning.has(key) || thumbnailQueue.has(key)) return;
  thumbnailQueue.add(key);
  fillSlots();
}

function releaseThumbnailSlot(key: string): void {
  const wasWaiting = thumbnailQueue.delete(key);
  if (!thumbnailsRunning.delete(key) && !wasWaiting) return;
  fillSlots();
}

function fillSlots(): void {
  for (const key of thumbnailQueue) {
    if (thumbnailsRunning.size >= LIVE_THUMBNAIL_LIMIT) break;
    thumbnailQueue.delete(key);
    thumbnailsRunning.add(key);
  }
  for (const notify of [...thumbnailListeners]) notify();
}

function subscribe(notify: () => void): () => void {
  thumbnailListeners.add(notify);
  return () => thumbnailListeners.delete(notify);
}

export interface ThumbnailSlot {
  /** Ref for the element that contains the thumbnail. */
  ref: RefCallback<HTMLElement>;
  /** Whether the thumbnail may render its page now. */
  show: boolean;
}

/**
 * Requests a slot for one thumbnail while its box is in view. Slots belong to boxes and not to pages, because a page
 * can be shown in several boxes.
 */
export function useLiveThumbnailSlot(): ThumbnailSlot {
  const key = useId();
  const [isVisible, setIsVisible] = useState(false);
  const show = useSyncExternalStore(subscribe, () => thumbnailsRunning.has(key));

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
