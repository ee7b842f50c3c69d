import { useLayoutEffect, useState, useSyncExternalStore } from 'react';
import { onServerEvent } from '../../client/events/dispatch.ts';
import { getAppState, subscribeAppState } from '../../client/store.ts';
import { toast } from '../../ui/layers/toast.tsx';
import { BridgeHost, type BridgeState } from './bridge-host.ts';

const hosts = new Set<BridgeHost>();

/** Whether somebody has entered something in a live page on the screen that would be lost if the page were closed. */
export const hasUnsavedInput = (): boolean => [...hosts].some((host) => host.hasUnsavedInput);

/**
 * Creates the host of a page bridge for as long as the calling view is mounted, and connects it to the daemon's events.
 * Returns null for the first render.
 */
export function useBridgeHost(): BridgeHost | null {
  const [host, setHost] = useState<BridgeHost | null>(null);
  // Created in the effect and not during render, because React may run the effect twice and the host has to be closed.
  useLayoutEffect(() => {
    const created = new BridgeHost(showProblem);
    const stopEvents = onServerEvent(created.onServerEvent);
    // Events that were missed while the connection was down aren't replayed.
    let { connected } = getAppState();
    const stopConnection = subscribeAppState(() => {
      const before = connected;
      connected = getAppState().connected;
      if (connected && !before) void created.load();
    });
    hosts.add(created);
    setHost(created);
    return () => {
      hosts.delete(created);
      stopEvents();
      stopConnection();
      created.close();
    };
  }, []);
  return host;
}

/** A page may save at each key press, and each attempt can fail for the same reason, so equal problems share a toast. */
function showProblem(message: string, lostInPage?: string): void {
  if (lostInPage === undefined) {
    toast.error(message, { id: `live/${message}` });
    return;
  }
  // The person may have put the phone away, and may have entered more than one thing without a line.
  const title = `Eingaben in „${lostInPage}“ kamen vielleicht nicht an`;
  toast.error(title, { id: `live/${title}`, description: message, duration: Number.POSITIVE_INFINITY });
}

/**
 * Subscribes to one part of the host's state. The selector must return a stored value and not create a new one, so
 * that the component renders only when its part changes: datasets can change many times per second.
 */
export function useBridgeState<T>(host: BridgeHost, selector: (state: BridgeState) => T): T {
  return useSyncExternalStore(host.subscribe, () => selector(host.getState()));
}
