import { HARNESSES, type HarnessOrderState, type HarnessStatus, pickHarness } from '@norv/shared/harness';
import type { Agent } from '@norv/shared/records/agent';
import { useEffect } from 'react';
import {
  loadHarness,
  loadHarnessOrder,
  setHarnessOrderState,
  setHarnessState,
} from '../../client/loading/loaders.ts';
import { pendingKeys, runRequest } from '../../client/loading/pending-requests.ts';
import { useAppStore } from '../../client/store.ts';

/** Returns the state of all harnesses, or null until it is loaded. Loads it if the store doesn't have it. */
export function useHarnessStatus(): readonly HarnessStatus[] | null {
  const harness = useAppStore((state) => state.harness);
  useCurrent(harness === null, 'harness', loadHarness);
  return harness;
}

/** Returns the order in which the harnesses are tried. Loads it if the store doesn't have it. */
export function useHarnessOrder(): HarnessOrderState | null {
  const order = useAppStore((state) => state.harnessOrder);
  useCurrent(order === null, 'harness/order', loadHarnessOrder);
  return order;
}

/** Loads both again when a page about them opens, because programs are also installed and signed in elsewhere. */
export function useNewestHarnessState(): void {
  useEffect(() => {
    void loadHarness();
    void loadHarnessOrder();
  }, []);
}

/** The number of reconnects when the data were requested last, by key. */
const requestedAt = new Map<string, number>();

/**
 * Loads missing data with one request for all components that need it, and loads them again after each reconnect: the
 * daemon may have started anew, and events were missed.
 */
function useCurrent(isMissing: boolean, key: string, request: () => Promise<unknown>): void {
  const reconnects = useAppStore((state) => state.reconnects);
  useEffect(() => {
    const isOld = requestedAt.get(key) !== reconnects;
    if (!isOld && (!isMissing || pendingKeys().includes(key))) return;
    requestedAt.set(key, reconnects);
    void request();
  }, [isMissing, key, request, reconnects]);
}

/**
 * Stores the answer of a change. Requests that began before may still return the old state, so their answers are
 * ignored and the state is loaded again.
 */
export function showHarnessAnswer(answer: HarnessStatus[]): Promise<void> {
  return showAnswer('harness', answer, setHarnessState, loadHarness);
}

export function showHarnessOrderAnswer(answer: HarnessOrderState): Promise<void> {
  return showAnswer('harness/order', answer, setHarnessOrderState, loadHarnessOrder);
}

async function showAnswer<T>(
  key: string,
  answer: T,
  apply: (answer: T) => void,
  loadAgain: () => Promise<unknown>,
): Promise<void> {
  const isLoading = pendingKeys().includes(key);
  // This load is newer than all running ones, so their answers are ignored.
  await runRequest(key, async () => answer, { apply });
  if (isLoading) void loadAgain();
}

/** Returns why an agent runs on another harness than its own or on none, or null while its own is available. */
export function useHarnessFallbackText({ harness }: Pick<Agent, 'harness'>): string | null {
  const order = useHarnessOrder();
  if (!order || order.available[harness]) return null;
  const reason = order.reasons[harness] ?? `${HARNESSES[harness].name} ist gerade nicht verfügbar`;
  const substitute = pickHarness(harness, order);
  return substitute
    ? `${reason} — arbeitet gerade über ${HARNESSES[substitute].name}`
    : `${reason} — und kein anderes KI-Programm ist verfügbar`;
}
