import { useSyncExternalStore } from 'react';

/** How long the agent's figure keeps listening after the last key press. */
const SPEAKING_HOLD_MS = 1600;

/** Marks that the person is writing in a chat without an agent. */
const NOBODY = Symbol('nobody');

let current: string | typeof NOBODY | undefined;
let hold: ReturnType<typeof setTimeout> | undefined;
const subscribers = new Set<() => void>();

/** Reports that the person is writing to an agent. `level` is 0 when the field is empty again. */
export function reportSpeaking(agentId: string | null | undefined, level: number): void {
  clearTimeout(hold);
  if (level <= 0) {
    change(undefined);
    return;
  }
  change(agentId ?? NOBODY);
  hold = setTimeout(() => change(undefined), SPEAKING_HOLD_MS);
}

export function stopSpeaking(): void {
  clearTimeout(hold);
  change(undefined);
}

/** Whether the person is writing to this agent right now. */
export function useIsSpeaking(agentId: string | null | undefined): boolean {
  const isCurrent = () => Boolean(agentId) && current === agentId;
  return useSyncExternalStore(subscribe, isCurrent, isCurrent);
}

function change(next: typeof current): void {
  if (next === current) return;
  current = next;
  for (const notify of [...subscribers]) notify();
}

function subscribe(notify: () => void): () => void {
  subscribers.add(notify);
  return () => subscribers.delete(notify);
}
