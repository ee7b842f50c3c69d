import { useSyncExternalStore } from 'react';

export interface FullScreen {
  /** False on iPhones, whose browsers have no full screen for pages. */
  isSupported: boolean;
  isFull: boolean;
  toggle: () => Promise<void>;
  leave: () => Promise<void>;
}

/**
 * The document's full-screen state, which also follows changes by the browser's own keys. Refused requests are
 * ignored.
 */
export function useFullScreen(): FullScreen {
  const isFull = useSyncExternalStore(subscribe, isDocumentFull);
  return {
    isSupported: document.fullscreenEnabled === true,
    isFull,
    toggle: () => (isDocumentFull() ? leave() : document.documentElement.requestFullscreen().catch(() => {})),
    leave,
  };
}

async function leave(): Promise<void> {
  if (isDocumentFull()) await document.exitFullscreen().catch(() => {});
}

function isDocumentFull(): boolean {
  return Boolean(document.fullscreenElement);
}

function subscribe(notify: () => void): () => void {
  document.addEventListener('fullscreenchange', notify);
  return () => document.removeEventListener('fullscreenchange', notify);
}
