import type { DesktopBridge } from '@norv/shared/installation/desktop-bridge';

declare global {
  interface Window {
    norvDesktop?: DesktopBridge;
  }
}

/** Returns the bridge to the desktop app, or null in a plain browser. */
export function desktopBridge(): DesktopBridge | null {
  return (typeof window !== 'undefined' && window.norvDesktop) || null;
}
