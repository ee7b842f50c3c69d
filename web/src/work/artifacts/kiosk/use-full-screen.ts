import { useSyncExternalStore } from 'react';

export interface FullScreen {
  /** An iPhone shows no page in full screen. */
  isSupported: boolean;
  isFull: boolean;
  toggle: () => Promise<void>;
  leave: () => Promise<void>;
}

/** The document's full-screen state, also when the browser's own keys change it. Refusals are ignored. */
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
