import { useEffect } from 'react';

/**
 * Keeps the screen on while the component is mounted. Browsers release the lock when the page is hidden, so it is
 * requested again when the page becomes visible. Has no effect without https.
 */
export function useScreenWakeLock(): void {
  useEffect(() => {
    let isMounted = true;
    let lock: WakeLockSentinel | undefined;
    const release = (held: WakeLockSentinel | undefined) => void held?.release().catch(() => {});

    async function request(): Promise<void> {
      if (document.visibilityState !== 'visible' || !('wakeLock' in navigator)) return;
      const next = await navigator.wakeLock.request('screen').catch(() => undefined);
      if (!isMounted) return release(next);
      release(lock);
      lock = next;
    }

    const listen = () => void request();
    listen();
    document.addEventListener('visibilitychange', listen);
    return () => {
      isMounted = false;
      document.removeEventListener('visibilitychange', listen);
      release(lock);
    };
  }, []);
}
